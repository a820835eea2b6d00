// Compiles the loops of all formats for an element type. They take long, so src/CMakeLists.txt makes a source of each
// of these lists and each type.
#pragma once

#include "spblas/bsr.h"
#include "spblas/csr.h"
#include "spblas/threaded.h"
#include "spblas/triples.h"

#define OZR_SPBLAS_ROWS(T) OZR_SPBLAS_BOTH(T, Csr<T, int32_t>) OZR_SPBLAS_BOTH(T, Csr<T, int64_t>)
#define OZR_SPBLAS_BLOCKS(T) OZR_SPBLAS_BOTH(T, Bsr<T>)
#define OZR_SPBLAS_OTHERS(T)                 \
  OZR_SPBLAS_PRODUCT(T, Triples<T, int32_t>) \
  OZR_SPBLAS_PRODUCT(T, Triples<T, int64_t>) OZR_SPBLAS_SOLVE(T, SearchedTriples<T>)

#define OZR_SPBLAS_BOTH(T, ...) OZR_SPBLAS_PRODUCT(T, __VA_ARGS__) OZR_SPBLAS_SOLVE(T, __VA_ARGS__)
#define OZR_SPBLAS_PRODUCT(T, ...) \
  template void multiply(Code, const __VA_ARGS__&, bool, T, const T*, int64_t, T, T*, int64_t, int64_t);
#define OZR_SPBLAS_SOLVE(T, ...) \
  template void solve(Code, const __VA_ARGS__&, bool, T, const T*, int64_t, T*, int64_t, int64_t);
