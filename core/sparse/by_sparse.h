// The threaded steps behind the products of sparse matrices, and what their entries in both libraries share.
//
// A step takes c, which knows its sizes, base and block layout, through one stage. FINISH and PATTERN_AFTER_COUNT go on
// from its row pointers; FINISH keeps columns that it finds, and fills the values that it finds, as does ALL. After a
// failure c has no arrays.
#pragma once

#include "core/sparse/handle.h"

namespace ozr::sparse {

inline bool counts_rows(int stage) {
  return stage != OZR_SPARSE_STAGE_FINISH && stage != OZR_SPARSE_STAGE_PATTERN_AFTER_COUNT;
}

// The operands of a sparse result: CSR or BSR, alike, with values.
template <class T, class I>
bool go_together(const Handle<T, I>* a, const Handle<T, I>* b) {
  return a && b && a->format == b->format && (a->format == OZR_SPARSE_CSR || a->format == OZR_SPARSE_BSR) &&
         a->has_values() && b->has_values() && a->block_size == b->block_size;
}

// The middle factor of sypr is the Hermitian matrix of one triangle, whatever its type.
inline int check_middle(Descriptor d) {
  if (d.type <= OZR_SPARSE_GENERAL || d.type > OZR_SPARSE_BLOCK_DIAGONAL) return OZR_SPARSE_NOT_SUPPORTED;
  return d.fill == OZR_SPARSE_LOWER || d.fill == OZR_SPARSE_UPPER ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INTERNAL_ERROR;
}

// A^H for one call. `sorted` first sorts A itself, in private arrays if it is not. Null without memory.
template <class T, class I>
OZR_API Owned<Matrix<T, I>> adjoint_of(Matrix<T, I>& a, bool sorted);

// A B
template <class T, class I>
OZR_API int make_product(int stage, const Rows<T, I>& a, const Rows<T, I>& b, Matrix<T, I>& c);
// The upper triangle of A A^H, given both factors; the rows of the second are sorted. There are no patterns.
template <class T, class I>
OZR_API int make_square(int stage, const Rows<T, I>& a, const Rows<T, I>& adjoint, Matrix<T, I>& c);
// L B R. The triangle of B that db names stands for a Hermitian matrix.
template <class T, class I>
OZR_API int make_triple(int stage, const Rows<T, I>& left, const Rows<T, I>& b, Descriptor db, const Rows<T, I>& right,
                        Matrix<T, I>& c);

}  // namespace ozr::sparse
