// The transpose of a matrix, and the one that a handle keeps.
#include "core/sparse/analyses.h"
#include "sparse/scatter.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// t is fresh, or has the pattern of the transpose.
template <class T, class I>
bool transpose_into(Matrix<T, I>& t, const Rows<T, I>& a, bool conjugated) {
  // The rows of a need not be sorted. As they are gone through in order, entries of column 5 in
  // rows 0 and 2 reach row 5 of t as columns 0 and 2.
  const auto entries = [a, conjugated](int64_t parts, int64_t part, auto emit) {
    const Range mine = rows_by_work(a, parts, part);
    for (int64_t i = mine.first; i < mine.end(); ++i)
      for (int64_t p = a.first(i), end = a.end(i); p < end; ++p)
        emit(a.column(p), i, [&](T* to) { transpose_block(a.block(p), to, a.block_size, conjugated); });
  };
  return scatter(t, std::max(span(a), a.rows), a.values, entries);  // an empty row takes as long as an entry
}

}  // namespace

template <class T, class I>
Owned<Matrix<T, I>> transpose_of(const Rows<T, I>& a, bool conjugated) {
  auto t = Matrix<T, I>::shaped({a.cols, a.rows, a.block_size, a.base, a.block_layout});
  if (!t || !transpose_into(*t, a, conjugated)) return nullptr;
  t->sorted = true;
  return t;
}

template <class T, class I>
int make_conjugates(Matrix<T, I>& a) {
  // Conjugates that exist are left as they are, even if the values have changed since;
  // renew_transposed therefore drops them first.
  if (!is_complex<T> || !a.values || a.conj_values) return OZR_SPARSE_SUCCESS;
  if (!a.conj_values.take(a.nnz() * a.area())) return OZR_SPARSE_NO_MEMORY;
  for_rows(a, [&](int64_t i) {
    // Runs over elements, not blocks: entries 3 and 4 with an area of 4 are elements 12 to 19.
    for (int64_t e = a.first(i) * a.area(); e < a.end(i) * a.area(); ++e) a.conj_values[e] = conjugate(a.values[e]);
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int make_transposed(Handle<T, I>& h, int op) {
  // Has to come before h.inner is read below.
  if (h.format == OZR_SPARSE_COO) return OZR_SPARSE_NOT_SUPPORTED;
  if (!h.transposed) h.transposed = transpose_of(*h.inner);
  if (!h.transposed) return OZR_SPARSE_NO_MEMORY;
  // The kept transpose is not conjugated. Its conjugates are a second array of values on the same
  // pattern, so both operations share one matrix. If they cannot be made, the transpose stays, and
  // a later call tries only the conjugates again.
  return op == OZR_SPARSE_CONJUGATE_TRANSPOSE ? make_conjugates(*h.transposed) : OZR_SPARSE_SUCCESS;
}

template <class T, class I>
bool renew_transposed(Handle<T, I>& h) {
  Matrix<T, I>& t = *h.transposed;
  // Noted before the array is dropped, so that conjugates are made anew only where there were
  // some.
  const bool conjugates = static_cast<bool>(t.conj_values);
  // Without this make_conjugates would return at once and leave the old values. Dropping them
  // before the transpose is rewritten also leaves no outdated ones behind if that fails.
  t.conj_values = {};
  return transpose_into(t, *h.inner, false) && (!conjugates || make_conjugates(t) == OZR_SPARSE_SUCCESS);
}

// clang-format off
#define INSTANTIATE(w, p, T, I)                                       \
  template Owned<Matrix<T, I>> transpose_of(const Rows<T, I>&, bool); \
  template int make_conjugates(Matrix<T, I>&);                        \
  template int make_transposed(Handle<T, I>&, int);                   \
  template bool renew_transposed(Handle<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE)

#define EXPORT(w, I)                                                           \
  extern "C" OZR_API int32_t ozr_sparse_transposeMatrix_##w(Opaque<I>* a, int32_t op) { \
    return visit(a, [&](auto& h) { return make_transposed(h, op); });          \
  }
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
