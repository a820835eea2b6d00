// What analyses, products and conversions do to the matrices of a handle, on threads. Each step is done once and kept;
// one that fails leaves the handle as it was. Results of type int are an ozr_sparse_status.
#pragma once

#include "core/sparse/handle.h"

namespace ozr::sparse {

// A copy without gaps, its entries in the same order. Null without memory.
template <class T, class I>
Owned<Matrix<T, I>> copy_of(const Rows<T, I>& a);
// The transpose, sorted, in the same base and block layout. Null without memory.
template <class T, class I>
Owned<Matrix<T, I>> transpose_of(const Rows<T, I>& a, bool conjugated = false);
// op(A) for one call, by the values that A has now. The transpose that a handle keeps may have older ones, and one call
// may read both. Without memory it has no row pointers.
template <class T, class I>
struct Applied : Rows<T, I> {
  Owned<Matrix<T, I>> transposed;

  Applied(const Rows<T, I>& a, int op) : Rows<T, I>(a) {
    if (op == OZR_SPARSE_PLAIN) return;
    transposed = transpose_of(a, op == OZR_SPARSE_CONJUGATE_TRANSPOSE);
    static_cast<Rows<T, I>&>(*this) = transposed ? *transposed : Rows<T, I>{};
  }
  explicit operator bool() const { return this->row_start; }
};

// Gives the matrix arrays of its own, without gaps.
template <class T, class I>
int make_private(Matrix<T, I>& a);
// Three-array form, by a private copy if it has gaps.
template <class T, class I>
int make_compact(Matrix<T, I>& a);
// Three-array form with sorted rows; a caller's arrays are copied first.
template <class T, class I>
int make_sorted(Matrix<T, I>& a);
// Sorts in place, whoever owns the arrays.
template <class T, class I>
void sort_rows(const Rows<T, I>& a);

// Fills a.conj_values of a complex matrix in three-array form.
template <class T, class I>
int make_conjugates(Matrix<T, I>& a);
// Fills h.sorted.
template <class T, class I>
int make_sorted_form(Handle<T, I>& h);
// Fills h.transposed, whose values_for(op) are then those of op(inner).
template <class T, class I>
int make_transposed(Handle<T, I>& h, int op);
// Gives it the new values of the inner matrix. False without memory.
template <class T, class I>
bool renew_transposed(Handle<T, I>& h);

// The groups of a.diagonal; each includes the one before, and the first includes make_sorted. Zeros are only counted.
template <class T, class I>
int find_diagonal(Matrix<T, I>& a);
template <class T, class I>
int invert_diagonal(Matrix<T, I>& a);
template <class T, class I>
int factor_diagonal(Matrix<T, I>& a);
// Whether the caller has given it new values since it was factored.
template <class T, class I>
bool diagonal_has_changed(const Matrix<T, I>& a);
// What a solve with this descriptor needs of them. INVALID_VALUE if it would divide by zero, NOT_SUPPORTED if an
// inverse would overflow.
template <class T, class I>
int prepare_diagonal(Matrix<T, I>& a, Descriptor d);

// The full matrix that a triangle of a square inner matrix and its mirror image make: base 0, sorted, three arrays, the
// positions of its diagonal found. It has a diagonal entry where the triangle has one; if `unit` always, with ones.
struct Mirror {
  bool upper, conjugated, unit;  // conjugated: the image is
  static Mirror of(Descriptor d) { return {!is_lower(d), d.type == OZR_SPARSE_HERMITIAN, is_unit(d)}; }
};
template <class T, class I>
Shared<Matrix<T, I>>& general_form(Handle<T, I>& h, Mirror how) {  // null until it is made
  return h.derived[how.upper][how.conjugated && is_complex<T>][how.unit];
}
template <class T, class I>
int make_general_form(Handle<T, I>& h, Mirror how);
// The same for one call, by the values that A has now. Null without memory.
template <class T, class I>
Owned<Matrix<T, I>> general_form_of(Matrix<T, I>& a, Mirror how);
// Gives one that is there the new values of the inner matrix. False without memory.
template <class T, class I>
bool renew_general_form(Handle<T, I>& h, Mirror how);

// Where op(A) has the descriptor's triangle.
inline Side side_of(Descriptor d, int op) {
  return is_lower(d) == (op == OZR_SPARSE_PLAIN) ? Side::lower : Side::upper;
}

// Sets the matrix and the side of `means`, and makes that matrix if need be: the inner one, for solves with sorted
// rows, or its transpose; for products with a symmetric matrix its general form.
template <class T, class I>
int choose_matrix(Handle<T, I>& h, const Purpose& purpose, Means<T, I>& means);

}  // namespace ozr::sparse
