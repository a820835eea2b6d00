// The procedures that the analyses of triangular solves install.
#pragma once

#include "core/sparse/sorted_pattern.h"
#include "sparse/utilities.h"

namespace ozr::sparse {

// The matrix whose rows are those of op(A), but for conjugation.
template <class T, class I>
Matrix<T, I>& matrix_of(Handle<T, I>& h, int op) {
  return op == OZR_SPARSE_PLAIN ? *h.inner : *h.transposed;
}

// Where op(A) has the descriptor's triangle.
inline Side side_of(Descriptor d, int op) {
  return is_lower(d) == (op == OZR_SPARSE_PLAIN) ? Side::lower : Side::upper;
}

// The general form that carries the schedule of a triangle. Its diagonal is never read, so one serves all requests.
inline Mirror scheduled_form(Descriptor d) { return {.upper = !is_lower(d), .conjugated = false, .unit = false}; }

template <class T, class I>
Slot& level_slot(Matrix<T, I>& a, Side side) {
  return side == Side::lower ? a.optimized.lower_sv_data : a.optimized.upper_sv_data;
}

// Each declines a call whose diagonal no analysis has accepted.
template <class T, class I>
struct Solves {
  // CSR and BSR, also with many right-hand sides by columns.
  static int diagonal(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
  static int sequential(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
  static int by_levels(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
  static int by_schedule(const Request<T, I>&, Handle<T, I>& h, const Call<T>& call);
};

}  // namespace ozr::sparse
