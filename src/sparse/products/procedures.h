// The procedures that the analyses of products install. Each runs on a matrix whose rows are those of op(A), so that
// a thread writes only its own rows of the result.
#pragma once

#include "core/sparse/row_products.h"
#include "sparse/products/partition.h"
#include "sparse/triangular/solves.h"

namespace ozr::sparse {

template <class T, class I>
Matrix<T, I>& multiplied_matrix(Handle<T, I>& h, int op, Descriptor d) {
  return d.type == OZR_SPARSE_SYMMETRIC ? *general_form(h, Mirror::of(d)) : matrix_of(h, op);
}

// What counts of that matrix.
inline BlockCut cut_of(int op, Descriptor d) {
  if (d.type == OZR_SPARSE_GENERAL || d.type == OZR_SPARSE_SYMMETRIC) return {};
  const bool lower = side_of(d, op) == Side::lower;
  return {lower, !lower,
          !by_blocks(d) ? BlockCut::triangles
          : is_unit(d)  ? BlockCut::identity
                        : BlockCut::whole_blocks};
}

inline Slot& partition_slot(OptimizedData& data, BlockCut cut) {
  return cut.lower && cut.upper ? data.mv_row_partition : cut.lower ? data.lower_partition : data.upper_partition;
}

// What a procedure finds on the handle for its call.
template <class T, class I>
struct Operands {
  Matrix<T, I>& matrix;
  Rows<T, I> rows;  // with the values of op(A)
  BlockCut cut;
  VectorProduct<T> product;

  Operands(Handle<T, I>& h, const Call<T>& c)
      : matrix(multiplied_matrix(h, c.op, c.descriptor)),
        rows(matrix),
        cut(cut_of(c.op, c.descriptor)),
        product{c.alpha, c.beta, c.x, c.y, c.dot != nullptr} {
    rows.values = matrix.values_for(c.op);
  }
  const Partition& partition() const { return *partition_slot(matrix.optimized, cut).template as<Partition>(); }
};

// With alpha 0 they leave the call to the default procedure, which does not read x.
template <class T, class I>
struct VectorProcedures {
  static int csr(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);  // also dotmv
  static int esb(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);  // also dotmv
  static int dia(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
};
template <class T, class I>
struct BlockProcedures {
  static int mv(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
  // The serial kernel, compiled once.
  static void multiply(const Rows<T, I>& a, BlockCut cut, Range rows, const VectorProduct<T>& product);
};
// CSR and BSR, in either dense layout.
template <class T, class I>
int analysed_mm(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);

}  // namespace ozr::sparse
