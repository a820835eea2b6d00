/*
 * The 64-byte kernels with VNNI, which strips.cpp takes for integers only.
 */
#include "core/blas/engine/strips.h"

#pragma GCC target("arch=x86-64-v4,avx512vnni")
#define OZR_SET avx512_vnni
#define OZR_VNNI
#define OZR_VECTOR 64
#define OZR_REGISTERS 32
#include "core/blas/engine/strips.inl"
