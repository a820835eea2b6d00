/*
 * Compiles the shared strip kernels for 16-byte vectors, the fallback in strips.cpp.
 */
#include "core/blas/engine/strips.h"

#pragma GCC target("arch=x86-64")
#define OZR_SET sse
#define OZR_VECTOR 16
#define OZR_REGISTERS 16
#include "core/blas/engine/strips.inl"
