// The level-1 BLAS entries for callers that hold their sizes in 32 bits.
#pragma once

#include "ozr/blas.h"

namespace ozr::spblas {

template <class T>
void scal_shim(const int32_t* n, const T* alpha, T* x, const int32_t* incx) {
  const int64_t wide[] = {*n, *incx};
  entry::scal(&wide[0], alpha, x, &wide[1]);
}

template <class T>
void axpy_shim(const int32_t* n, const T* alpha, const T* x, const int32_t* incx, T* y, const int32_t* incy) {
  const int64_t wide[] = {*n, *incx, *incy};
  entry::axpy(&wide[0], alpha, x, &wide[1], y, &wide[2]);
}

template <class T>
void copy_shim(const int32_t* n, const T* x, const int32_t* incx, T* y, const int32_t* incy) {
  const int64_t wide[] = {*n, *incx, *incy};
  entry::copy(&wide[0], x, &wide[1], y, &wide[2]);
}

}  // namespace ozr::spblas
