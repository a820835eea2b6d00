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
  static void multiply(const Rows<T, I>& a, Range rows, const VectorProduct<T>& product);
};
// CSR and BSR, in either dense layout.
template <class T, class I>
int analysed_mm(const Means<T, I>& means, const Call<T>& call);
// mv and mm of a general BSR matrix as it lies. The classic run takes blocks entry by entry, which needs far longer.
// False, with nothing done, for other calls.
template <class T, class I>
bool multiply_whole_blocks(const Rows<T, I>& a, const Call<T>& call);

}  // namespace ozr::sparse
