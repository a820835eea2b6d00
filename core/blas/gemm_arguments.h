// The arguments of a matrix multiply by value, and those of its parts. The letters stay the caller's.
#pragma once

#include "common/letters.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace ozr::blas {

// What the multiply has to do for some rows and columns of C.
template <class Call>
Call tile_of(Call g, Range rows, Range columns) {
  g.m = rows.count;
  g.n = columns.count;
  g.a += rows.first * (is(g.transa, 'N') ? 1 : g.lda);
  g.b += columns.first * (is(g.transb, 'N') ? g.ldb : 1);
  g.c += rows.first + columns.first * g.ldc;
  return g;
}

template <class T, class A = T>  // A: the elements of the first factor
struct GemmArguments {
  const char *transa, *transb;
  int64_t m, n, k;
  T alpha;
  const A* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  void run_serially() const { kernel::gemm(transa, transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc); }
  GemmArguments tile(Range rows, Range columns) const { return tile_of(*this, rows, columns); }
  GemmArguments at_depth(Range depth) const {
    GemmArguments g = *this;
    g.k = depth.count;
    g.a += depth.first * (is(transa, 'N') ? lda : 1);
    g.b += depth.first * (is(transb, 'N') ? 1 : ldb);
    return g;
  }
};

}  // namespace ozr::blas
