// Conversions that give CSR arrays. After a failure nothing is handed out.
#include "core/sparse/conversions.h"
#include "sparse/convert/blocks.h"
#include "sparse/scatter.h"
#include "sparse/utilities.h"
#include "spblas/sort_row.h"

namespace ozr::sparse {
namespace {

// Sorts a row and adds up what it has twice; gives its new length.
template <class T, class I>
int64_t merge_row(I* column, T* value, int64_t count) {
  // A pair counts unless its second column is strictly larger, so 0 means ascending with nothing
  // twice. Columns 3 1 3 give 1, and so do 1 3 3.
  const auto count_falls = [=] {  // or columns that stay the same
    int64_t falls = 0;
    for (int64_t p = 1; p < count; ++p) falls += column[p - 1] >= column[p];
    return falls;
  };
  const int64_t falls = count_falls();
  if (falls == 0) return count;
  spblas::sort_unsorted_row(column, value, count, 1, falls);
  // After the sort, only equal neighbours can still count.
  if (count_falls() == 0) return count;
  // The first kept entries are finished. A new column goes to the next place, a repeated one adds
  // its value to the last. Sorted columns 1 3 3 with values a b c become 1 3 with a and b + c, and
  // 2 is returned. This works in place because kept never gets ahead of p.
  int64_t kept = std::min<int64_t>(count, 1);
  for (int64_t p = 1; p < count; ++p) {
    const bool again = column[p] == column[kept - 1];
    if (!again) column[kept++] = column[p];
    // For a new column kept has already moved on, so kept - 1 is its place. A pattern comes with a
    // null value pointer and merges its columns only.
    if (value) value[kept - 1] = again ? value[kept - 1] + value[p] : value[p];
  }
  return kept;
}

template <class T, class I>
Owned<Matrix<T, I>> rows_from_coo(const Handle<T, I>& h) {
  // Emits positions counted from 0. The value goes along as a function, so a.values is read only
  // when that is called.
  const auto triples = [a = h.coo, base = h.base](int64_t parts, int64_t part, auto emit) {
    const Range mine = ceil_chunks(a.count, parts, part);
    for (int64_t e = mine.first; e < mine.end(); ++e)
      emit(a.row[e] - base, a.col[e] - base, [&](T* to) { *to = a.values[e]; });
  };
  auto c = Matrix<T, I>::shaped({h.rows, h.cols, 1, h.base});
  const WorkArray<I> ends(h.rows);
  if (!c || !ends || !scatter(*c, h.coo.count, h.has_values(), triples, true)) return nullptr;
  // A second view of c's arrays with row ends of its own. merge_row shortens rows in place, while
  // c keeps the old ends for the comparison at the end.
  Rows<T, I> merged = *c;
  merged.row_end = ends.data();
  for_rows(*c, [&](int64_t i) {
    const int64_t first = c->first(i);
    // Row ends have the base of row_start: a row that starts at 4 and shrinks from 3 entries to 2
    // ends at 6.
    ends[i] =
        c->row_start[i] + merge_row(c->col_index + first, c->values ? c->block(first) : nullptr, c->end(i) - first);
  });
  // Rows that shrank leave gaps which only row_end shows, and hand_over passes no row ends on. So
  // c itself can go out only if no row lost an entry.
  return merged.nnz() == c->nnz() ? std::move(c) : copy_of(merged);
}

template <class T, class I>
int hand_over(Owned<Matrix<T, I>> a, I** start, I** index, T** values) {
  // A null matrix is the one sign of failure that reaches this place. It counts as lack of memory,
  // and the outputs stay as they were.
  if (!a) return OZR_SPARSE_NO_MEMORY;
  *start = a->own_start.hand_over();
  *index = a->own_index.hand_over();
  *values = a->own_values.hand_over();
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int coo_to_csr(Opaque<I>* a, I** start, I** index, T** values) {
  const Handle<T, I>* const h = typed<T>(a);
  if (!h || h->format != OZR_SPARSE_COO) return OZR_SPARSE_INTERNAL_ERROR;
  *start = *index = nullptr;
  *values = nullptr;
  return hand_over(rows_from_coo(*h), start, index, values);
}

template <class T, class I>
int bsr_to_csr(Opaque<I>* a, I** start, I** index, T** values) {
  const Handle<T, I>* const h = typed<T>(a);
  return h && h->inner ? hand_over(split_blocks(*h->inner, 1), start, index, values) : OZR_SPARSE_INTERNAL_ERROR;
}

// The second argument is not read; its type alone selects T.
template <class T, class H>
int close_gaps(H* a, T) {
  auto* const h = typed<T>(a);
  return h && h->inner ? make_compact(*h->inner) : OZR_SPARSE_INTERNAL_ERROR;
}

// CSR and CSC: op(A) is the stored matrix, or its transpose, which the handle then keeps.
template <class T, class I>
int lend_rows(Handle<T, I>& h, int op, I** start, I** index, T** values) {
  // The caller gets row starts but no row ends, so the rows must lie without gaps first.
  if (const int status = make_compact(*h.inner)) return status;
  // The arrays of a CSC matrix, read as rows, are its transpose. So CSR turns for a transposed op
  // and CSC for the plain one; in the other two cases the stored arrays already fit.
  const bool turn = (op == OZR_SPARSE_PLAIN) == (h.format == OZR_SPARSE_CSC);
  if (turn)
    if (const int status = make_transposed(h, OZR_SPARSE_TRANSPOSE)) return status;
  Matrix<T, I>& a = turn ? *h.transposed : *h.inner;
  if (op == OZR_SPARSE_CONJUGATE_TRANSPOSE)
    if (const int status = make_conjugates(a)) return status;
  *start = a.row_start;
  *index = a.col_index;
  *values = a.values_for(op);
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int make_rows(Handle<T, I>& h, int op, I** start, I** index, T** values) {
  auto a = h.format == OZR_SPARSE_COO ? rows_from_coo(h) : split_blocks(*h.inner, 1);
  // A null matrix skips this step, and hand_over then reports it.
  if (a && op != OZR_SPARSE_PLAIN) a = transpose_of(*a, op == OZR_SPARSE_CONJUGATE_TRANSPOSE);
  return hand_over(std::move(a), start, index, values);
}

template <class T, class I>
int export_csr(Opaque<I>* a, int op, I* rows, I* cols, I** start, I** index, T** values, I* borrowed) {
  *borrowed = 0;
  Handle<T, I>* const h = typed<T>(a);
  if (!h) return OZR_SPARSE_INTERNAL_ERROR;
  const bool lend = h->format == OZR_SPARSE_CSR || h->format == OZR_SPARSE_CSC;
  // Both functions have the same signature, so the format just picks one. Lent arrays stay with
  // the handle, which *borrowed = 1 tells the caller; those of make_rows become the caller's own.
  if (const int status = (lend ? lend_rows<T, I> : make_rows<T, I>)(*h, op, start, index, values)) return status;
  *rows = static_cast<I>(h->rows_of(op));
  *cols = static_cast<I>(h->cols_of(op));
  *borrowed = lend;
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

// clang-format off
#define EXPORT(w, p, T, I)                                                                                            \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_convert_coo_to_csr_##w, coo_to_csr, Opaque<I>*, I**, I**, T**)                 \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_convert_bsr_to_csr_##w, bsr_to_csr, Opaque<I>*, I**, I**, T**)                 \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_convert_4arrays_format_##w, close_gaps, Opaque<I>*, T)                         \
  OZR_EXPORT(int32_t, ozr_sparse_##p##_export_csr_data_##w, export_csr, Opaque<I>*, int32_t, I*, I*, I**, I**, T**, I*)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
