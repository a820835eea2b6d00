// A triangular solve or multiply as its drivers pass it on, and the blocks into which they cut it.
//
// Everything is said in terms of op(A): where it is lower triangular, block k of B depends on (or adds to) those after
// it from the left, and those before it from the right. So one rule gives the order of the blocks for all sides,
// triangles and transpositions.
#pragma once

#include "blas/gemm/thread_opts.h"
#include "common/splits.h"
#include "core/blas/engine/engine.h"
#include "ozr/blas.h"

namespace ozr::blas {

template <class T>
struct TriangularCall {
  gemm_call_ctxt<T> ctxt;
  blas_matrix a, b;
  const gemm_thread_opts* opts;  // the entry's record

  bool left() const { return ctxt.side_code == side_left; }
  bool solves() const { return ctxt.operation == Operation::trsm; }
  bool lower() const { return ((a.flags & flag::upper) == 0) != a.is_transposed(); }
  int64_t order() const { return a.rows; }
  int64_t vectors() const { return left() ? b.cols : b.rows; }  // which are independent of each other

  blas_matrix vectors_of_b(Range part) const {
    return left() ? getSubmatrix(0, b.rows, part.first, part.count, b)
                  : getSubmatrix(part.first, part.count, 0, b.cols, b);
  }

  // The block on the diagonal at `part`, with its rows or columns of B.
  TriangularCall diagonal_block(Range part) const {
    TriangularCall block = *this;
    block.a = getSubmatrix(part.first, part.count, part.first, part.count, a);
    block.b = part_of_b(part);
    return block;
  }

  // B[to] := beta*B[to] + alpha*op(A)[to, from]*B[from], or with the factors swapped from the right.
  void add_product(Range to, Range from, T alpha, T beta) const {
    const blas_matrix source = part_of_b(from), target = part_of_b(to);
    const blas_matrix beside = left() ? getSubmatrix(to.first, to.count, from.first, from.count, a)
                                      : getSubmatrix(from.first, from.count, to.first, to.count, a);
    const char* const letter = !a.is_transposed() ? "N" : is_complex<T> && (a.flags & flag::conjugated) ? "C" : "T";
    const auto elements = [](const blas_matrix& x) { return reinterpret_cast<T*>(x.data); };
    if (left())
      entry::gemm(letter, "N", &target.rows, &target.cols, &from.count, &alpha, elements(beside), &a.ld,
                  elements(source), &b.ld, &beta, elements(target), &b.ld);
    else
      entry::gemm("N", letter, &target.rows, &target.cols, &from.count, &alpha, elements(source), &b.ld,
                  elements(beside), &a.ld, &beta, elements(target), &b.ld);
  }

 private:
  blas_matrix part_of_b(Range part) const {
    return left() ? getSubmatrix(part.first, part.count, 0, b.cols, b)
                  : getSubmatrix(0, b.rows, part.first, part.count, b);
  }
};

}  // namespace ozr::blas
