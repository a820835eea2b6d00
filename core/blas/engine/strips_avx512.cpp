/*
 * Compiles the shared strip kernels for 64-byte vectors and 32 registers.
 */
#include "core/blas/engine/strips.h"

#pragma GCC target("arch=x86-64-v4")
#define OZR_SET avx512
#define OZR_VECTOR 64
#define OZR_REGISTERS 32
#include "core/blas/engine/strips.inl"
