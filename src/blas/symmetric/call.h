// A symmetric or Hermitian multiply as its drivers pass it on: C := alpha*A*B + beta*C, or with B*A, and the products
// of its parts. One triangle of A is stored; the other one is read as its mirror image.
#pragma once

#include "blas/gemm/thread_opts.h"
#include "common/splits.h"
#include "core/blas/engine/engine.h"

namespace ozr::blas {

template <class T>
struct SymmetricCall {
  gemm_call_ctxt<T> ctxt;
  blas_matrix a, b, c;
  const gemm_thread_opts* opts;  // the entry's record

  bool left() const { return ctxt.side_code == side_left; }
  int64_t order() const { return a.rows; }
  int64_t vectors() const { return left() ? c.cols : c.rows; }  // which are independent of each other

  // The parts of B and C along A, and those across it.
  blas_matrix along(const blas_matrix& x, Range part) const {
    return left() ? getSubmatrix(part.first, part.count, 0, x.cols, x)
                  : getSubmatrix(0, x.rows, part.first, part.count, x);
  }
  blas_matrix across(const blas_matrix& x, Range part) const {
    return left() ? getSubmatrix(0, x.rows, part.first, part.count, x)
                  : getSubmatrix(part.first, part.count, 0, x.cols, x);
  }
  SymmetricCall diagonal_block(Range part) const {
    return {ctxt, getSubmatrix(part.first, part.count, part.first, part.count, a), along(b, part), along(c, part),
            opts};
  }

  // As one thread does it best.
  void run_serially() const {
    const char *const side = left() ? "L" : "R", *const uplo = (a.flags & flag::lower) != 0 ? "L" : "U";
    const auto element = [](const blas_matrix& x) { return reinterpret_cast<T*>(x.at(0, 0)); };
    const auto run = [&](auto kernel) {
      kernel(side, uplo, &c.rows, &c.cols, &ctxt.alpha, element(a), &a.ld, element(b), &b.ld, &ctxt.beta, element(c),
             &c.ld);
    };
    if constexpr (is_complex<T>)
      if (ctxt.operation == Operation::hemm) return run([](auto... x) { kernel::hemm(x...); });
    run([](auto... x) { kernel::symm(x...); });
  }

  // C[to] := alpha*A[to, from]*B[from] + beta*C[to], or from the right B[from]*A[from, to]. The two don't overlap.
  template <class Gemm>
  void add_product(Range to, Range from, Gemm gemm) const {
    if (to.empty() || from.empty()) return;
    const Range rows = left() ? to : from, columns = left() ? from : to;
    const bool stored = (rows.first > columns.first) == ((a.flags & flag::lower) != 0);
    const char* const letter = stored ? "N" : ctxt.operation == Operation::hemm ? "C" : "T";
    const auto element = [](const blas_matrix& x, int64_t i, int64_t j) { return reinterpret_cast<T*>(x.at(i, j)); };
    const T* const block = stored ? element(a, rows.first, columns.first) : element(a, columns.first, rows.first);
    const blas_matrix source = along(b, from), target = along(c, to);
    const T *const x = element(source, 0, 0), *const alpha = &ctxt.alpha, *const beta = &ctxt.beta;
    T* const y = element(target, 0, 0);
    if (left())
      gemm(letter, "N", &target.rows, &target.cols, &from.count, alpha, block, &a.ld, x, &b.ld, beta, y, &c.ld);
    else gemm("N", letter, &target.rows, &target.cols, &from.count, alpha, x, &b.ld, block, &a.ld, beta, y, &c.ld);
  }
};

}  // namespace ozr::blas
