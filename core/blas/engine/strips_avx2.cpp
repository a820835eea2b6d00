/*
 * Compiles the shared strip kernels for 32-byte vectors and 16 registers.
 */
#include "core/blas/engine/strips.h"

#pragma GCC target("arch=x86-64-v3")
#define OZR_SET avx2
#define OZR_VECTOR 32
#define OZR_REGISTERS 16
#include "core/blas/engine/strips.inl"
