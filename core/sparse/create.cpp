// Handles around a user's arrays. Everything is checked here, once, so that no kernel has to.
#include "core/sparse/handle.h"

namespace ozr::sparse {
namespace {

bool zero_or_one(int code) { return code == 0 || code == 1; }

// Without an early way out, so that many are looked at together.
template <class I>
bool inside(const I* index, int64_t first, int64_t end, int base, int64_t size) {
  using Unsigned = std::make_unsigned_t<I>;
  // Unsigned wraparound turns both range checks into a test of the top bit. With size 4 and base
  // 1, `last` is 3: index 4 gives 3 and 0, which pass; index 5 gives 4 and 3 - 4, which wraps and
  // sets the top bit; index 0 wraps at once. With size 0, `last` is all ones, and then every index
  // sets the bit.
  const Unsigned last = Unsigned(size) - 1;
  Unsigned signs = 0;  // of the distances to both ends
  for (int64_t p = first; p < end; ++p) {
    const Unsigned column = Unsigned(index[p]) - base;
    signs |= column | (last - column);
  }
  // A top bit that was set once stays set through the |=, so one bad index fails the whole range.
  // An empty range passes without a read of `index`, which may then be null.
  return first == end || I(signs) >= 0;
}

template <class T, class I>
int check_arrays(const Rows<T, I>& a) {
  // Without rows the pointer arrays are not looked at; create() makes its own.
  if (a.rows == 0) return OZR_SPARSE_SUCCESS;
  if (!a.row_start || !a.row_end) return OZR_SPARSE_NULL_ADDRESS;
  // The first start must not lie before the base. Together with the ascending order checked below,
  // this keeps every offset from being negative before any of them is used to read col_index.
  bool entries = false, ascend = a.row_start[0] >= a.base;
  for (int64_t i = 0; i < a.rows; ++i) {
    entries |= a.row_end[i] > a.row_start[i];
    ascend &= a.row_end[i] >= a.row_start[i];
  }
  // With one shared pointer array, row_start[i] is row_end[i - 1], so there is nothing to compare.
  // With two, gaps are allowed and overlaps are not: rows 0 to 2 and 3 to 5 pass, 0 to 3 and 2 to
  // 5 fail.
  if (a.row_end != a.row_start + 1)
    for (int64_t i = 1; i < a.rows; ++i) ascend &= a.row_start[i] >= a.row_end[i - 1];
  if (!ascend) return OZR_SPARSE_INVALID_VALUE;
  // A matrix whose rows are all empty may come without column indices.
  if (entries && !a.col_index) return OZR_SPARSE_NULL_ADDRESS;
  bool good = true;
  // Without gaps, all entries are checked in one sweep. Otherwise it goes row by row, so that
  // whatever lies in the gaps is neither read nor judged.
  if (a.three_array()) good = inside(a.col_index, 0, a.nnz(), a.base, a.cols);
  else
    for (int64_t i = 0; good && i < a.rows; ++i) good = inside(a.col_index, a.first(i), a.end(i), a.base, a.cols);
  return good ? OZR_SPARSE_SUCCESS : OZR_SPARSE_INVALID_VALUE;
}

// `a` is in stored order: for CSC its rows are the user's columns, and make_handle swaps them
// back.
template <class T, class I>
int create(Opaque<I>** out, int format, const Rows<T, I>& a) {
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  if (!zero_or_one(a.base) || !zero_or_one(a.block_layout) || a.rows < 0 || a.cols < 0 || a.block_size < 1)
    return OZR_SPARSE_INVALID_VALUE;
  if (const int status = check_arrays(a)) return status;
  Owned<Matrix<T, I>> inner;
  if (a.rows > 0) {
    // Only the pointers are copied, so the caller's arrays must outlive the handle, and changes to
    // their values show through it.
    inner = make<Matrix<T, I>>();
    if (inner) static_cast<Rows<T, I>&>(*inner) = a;
  } else {  // the caller's pointer arrays need not exist
    inner = Matrix<T, I>::shaped(a);
  }
  // Empty vectors have no address: a matrix without entries is no pattern.
  if (inner && !inner->values && inner->nnz() == 0) {
    // has_values() tests just this pointer, so without it an empty matrix would be refused
    // wherever values are needed. One with entries but null values stays a pattern.
    if (inner->own_values.take(0)) inner->values = inner->own_values.data();
    else inner = nullptr;
  }
  // A null matrix from a failed allocation passes through make_handle, and publish reports it as
  // NO_MEMORY.
  return publish(make_handle(format, std::move(inner)), out);
}

template <class T, class I>
int create_coo(Opaque<I>** out, int base, I rows, I cols, const Coordinates<T, I>& a) {
  // Null values are accepted: with entries, has_values() then tells that they are lacking.
  if (!out || (a.count > 0 && (!a.row || !a.col))) return OZR_SPARSE_NULL_ADDRESS;
  if (!zero_or_one(base) || rows < 0 || cols < 0 || a.count < 0) return OZR_SPARSE_INVALID_VALUE;
  if (!inside(a.row, 0, a.count, base, rows) || !inside(a.col, 0, a.count, base, cols)) return OZR_SPARSE_INVALID_VALUE;
  // Filled by hand, since make_handle takes its fields from an inner matrix and COO has none.
  // block_size stays 1, so rows_of and cols_of still count elements.
  auto h = make<Handle<T, I>>();
  if (h) {
    h->format = OZR_SPARSE_COO;
    h->base = base;
    h->rows = rows;
    h->cols = cols;
    h->coo = a;
  }
  return publish(std::move(h), out);
}

template <class T, class I, class Arrays>
int view(const Handle<T, I>& h, Arrays* out) {
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  // Must come before the next line, as the inner matrix of COO is null.
  if (h.format == OZR_SPARSE_COO) return OZR_SPARSE_NOT_SUPPORTED;
  // The sizes come from the handle, not from `a`, where those of CSC are swapped. The pointers are
  // handed out as they are, without a copy.
  const Rows<T, I>& a = *h.inner;
  *out = {
      h.format,    a.base,  layout_code(a.block_layout), I(h.rows), I(h.cols), I(a.block_size), a.row_start, a.row_end,
      a.col_index, a.values};
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

// clang-format off
#define EXPORT(w, p, T, I)                                                                                            \
  extern "C" OZR_API int32_t ozr_sparse_##p##_create_csr_##w(Opaque<I>** a, int32_t base, I rows, I cols, I* start, I* end,   \
                                                     I* index, T* values) {                                           \
    return create<T, I>(a, OZR_SPARSE_CSR, {rows, cols, 1, base, 0, start, end, index, values});                      \
  }                                                                                                                   \
  extern "C" OZR_API int32_t ozr_sparse_##p##_create_csc_##w(Opaque<I>** a, int32_t base, I rows, I cols, I* start, I* end,   \
                                                     I* index, T* values) {                                           \
    return create<T, I>(a, OZR_SPARSE_CSC, {cols, rows, 1, base, 0, start, end, index, values});                      \
  }                                                                                                                   \
  extern "C" OZR_API int32_t ozr_sparse_##p##_create_bsr_##w(Opaque<I>** a, int32_t base, int32_t layout, I rows, I cols,     \
                                                     I block_size, I* start, I* end, I* index, T* values) {           \
    return create<T, I>(a, OZR_SPARSE_BSR, {rows, cols, block_size, base, block_layout_of(layout), start, end,   \
                                            index, values});                                                          \
  }                                                                                                                   \
  extern "C" OZR_API int32_t ozr_sparse_##p##_create_coo_##w(Opaque<I>** a, int32_t base, I rows, I cols, I count, I* row,    \
                                                     I* col, T* values) {                                             \
    return create_coo<T, I>(a, base, rows, cols, {count, row, col, values});                                          \
  }
// CSC passes its sizes swapped: 5 rows and 3 columns become {3, 5}, as `start` has one entry for
// each column.
OZR_FOR_SPARSE(EXPORT)

#define EXPORT_WIDTH(w, I)                                                           \
  extern "C" OZR_API int32_t ozr_sparse_destroy_##w(Opaque<I>* a) {                  \
    delete a;                                                                        \
    return OZR_SPARSE_SUCCESS;                                                       \
  }                                                                                  \
  extern "C" OZR_API int32_t ozr_sparse_view_##w(Opaque<I>* a, ozr_sparse_arrays_##w* out) { \
    return visit(a, [&](auto& h) { return view(h, out); });                          \
  }
OZR_FOR_WIDTHS(EXPORT_WIDTH)
// clang-format on

}  // namespace ozr::sparse
