// The procedures that the analyses of products install. Each runs on a matrix whose rows are those of op(A), so that
// a thread writes only its own rows of the result.
#pragma once

#include "core/sparse/plan.h"
#include "sparse/kernels/row_products.h"

namespace ozr::sparse {

// The rows of op(A), with its values.
template <class T, class I>
Rows<T, I> rows_of(const Means<T, I>& means) {
  Rows<T, I> rows = *means.matrix;
  rows.values = means.matrix->values_for(means.op);
  return rows;
}

// What counts of that matrix.
inline BlockCut cut_of(Side side, Descriptor d) {
  if (d.type == OZR_SPARSE_GENERAL || d.type == OZR_SPARSE_SYMMETRIC) return {};
  const bool lower = side == Side::lower;
  return {lower, !lower,
          !by_blocks(d) ? BlockCut::triangles
          : is_unit(d)  ? BlockCut::identity
                        : BlockCut::whole_blocks};
}

template <class T>
VectorProduct<T> product_of(const Call<T>& c) {
  return {c.alpha, c.beta, c.x, c.y, c.dot != nullptr};
}

template <class T, class I>
struct VectorProcedures {
  static int csr(const Means<T, I>& means, const Call<T>& call);  // also dotmv
  static int esb(const Means<T, I>& means, const Call<T>& call);  // also dotmv
  static int dia(const Means<T, I>& means, const Call<T>& call);
};
template <class T, class I>
struct BlockProcedures {
  static int mv(const Means<T, I>& means, const Call<T>& call);
  // The serial kernel, compiled once.
  static void multiply(const Rows<T, I>& a, BlockCut cut, Range rows, const VectorProduct<T>& product);
};
// CSR and BSR, in either dense layout.
template <class T, class I>
int analysed_mm(const Means<T, I>& means, const Call<T>& call);
// mv and mm of a general BSR matrix as it lies. The classic run takes blocks entry by entry, which needs far longer.
// False, with nothing done, for other calls.
template <class T, class I>
bool multiply_whole_blocks(const Rows<T, I>& a, const Call<T>& call);

}  // namespace ozr::sparse
