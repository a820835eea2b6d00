// The user's conversions into new handles, as rows of threaded steps. These keep transposes and arrays without gaps for
// later ones, so they get a handle of their own: a caller's values may change from call to call.
#include "core/sparse/conversions.h"

namespace ozr::sparse {
namespace {

// Takes the arrays that a borrowing handle has made for this call, and leaves those of the caller.
template <class T, class I>
void take_over(Matrix<T, I>& from, Matrix<T, I>& a) {
  if (!from.owns_arrays() || a.row_start != from.row_start) return;
  a.own_values = std::move(a.values == from.values ? from.own_values : from.conj_values);
  a.own_start = std::move(from.own_start);
  a.own_index = std::move(from.own_index);
}

// Whether op(A) lies there as rows in three arrays, so that nothing has to be made of it.
template <class T, class I>
bool has_rows(const Handle<T, I>& h, int op) {
  const bool stored =
      op == OZR_SPARSE_PLAIN ? h.format == OZR_SPARSE_CSR : op == OZR_SPARSE_TRANSPOSE && h.format == OZR_SPARSE_CSC;
  return stored && h.inner->three_array();
}

// op(A) in CSR, for a handle of this call; its arrays can still be the caller's, or those of `lender`.
template <class T, class I>
int rows_of(Handle<T, I>& given, int op, Owned<Handle<T, I>>& lender, Owned<Matrix<T, I>>& a) {
  const bool lends = given.inner && !has_rows(given, op);
  if (lends) lender = borrow(given);
  a = make<Matrix<T, I>>();
  if (!a || (lends && !lender)) return OZR_SPARSE_NO_MEMORY;
  Handle<T, I>& h = lender ? *lender : given;
  I rows, cols, borrowed, *start, *index;
  T* values;
  if (const int status = Conversions<T, I>::export_csr_data(&h, op, &rows, &cols, &start, &index, &values, &borrowed))
    return status;
  static_cast<Rows<T, I>&>(*a) = {rows, cols, 1, h.base, 0, start, start + 1, index, values};
  if (!borrowed) {
    a->own_start = Array<I>(start);
    a->own_index = Array<I>(index);
    a->own_values = Array<T>(values);
  } else if (lender) {
    for (auto* const matrix : {h.inner.get(), h.transposed.get()})
      if (matrix) take_over(*matrix, *a);
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int convert_csr(Handle<T, I>& h, int op, Opaque<I>** out) {
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_operation(op)) return OZR_SPARSE_INVALID_VALUE;
  if (!h.has_values()) return OZR_SPARSE_NOT_SUPPORTED;
  Owned<Handle<T, I>> lender;
  Owned<Matrix<T, I>> a;
  if (const int status = rows_of(h, op, lender, a)) return status;
  auto c = make_handle(OZR_SPARSE_CSR, std::move(a));
  if (!c) return OZR_SPARSE_NO_MEMORY;
  if (const int status = Conversions<T, I>::copy_sparse_matrix(c.get())) return status;
  return publish(std::move(c), out);
}

template <class T, class I>
int blocks_from_csr(Handle<T, I>& h, int op, I size, Opaque<I>** out) {
  if (h.rows % size || h.cols % size) return OZR_SPARSE_INVALID_VALUE;
  I area;
  if (__builtin_mul_overflow(size, size, &area)) return OZR_SPARSE_NO_MEMORY;
  Owned<Handle<T, I>> lender;
  Owned<Matrix<T, I>> a;
  if (const int status = rows_of(h, op, lender, a)) return status;
  auto c = Matrix<T, I>::shaped({a->rows / size, a->cols / size, size, h.base, h.base});
  if (!c) return OZR_SPARSE_NO_MEMORY;
  const auto step = [&](I output) {
    const BlockJob<I> job{.base = h.base, .block_layout = h.base, .output = output};
    const I rows = a->rows;
    return Conversions<T, I>::csrbsr(&job, &rows, &size, &area, a->values, a->col_index, a->row_start, c->values,
                                     c->col_index, c->row_start);
  };
  if (const int status = step(BlockJob<I>::count)) return status;
  if (!c->take_entries(c->row_start[0], true)) return OZR_SPARSE_NO_MEMORY;
  if (const int status = step(BlockJob<I>::with_values)) return status;
  return publish(make_handle(OZR_SPARSE_BSR, std::move(c)), out);
}

template <class T, class I>
int blocks_from_bsr(Handle<T, I>& h, int op, I size, Opaque<I>** out) {
  const int layout = layout_code(h.inner->block_layout);
  Opaque<I>* turned = nullptr;
  if (op != OZR_SPARSE_PLAIN)
    if (const int status = Conversions<T, I>::convert_bsr_transpose(&h, size, layout, op, &turned)) return status;
  const Owned<Opaque<I>> owner(turned);
  const int status = Conversions<T, I>::bsrbsr(turned ? turned : &h, size, layout, op, out);
  if (status == sizes_unrelated || status == sizes_not_divisible) return OZR_SPARSE_INVALID_VALUE;
  return status < 0 ? OZR_SPARSE_NO_MEMORY : status;
}

template <class T, class I>
int to_bsr(Handle<T, I>& h, int op, I size, Opaque<I>** out) {
  if (!out) return OZR_SPARSE_NULL_ADDRESS;
  if (!valid_operation(op) || size < 1) return OZR_SPARSE_INVALID_VALUE;
  if (!h.has_values()) return OZR_SPARSE_NOT_SUPPORTED;
  if (h.format == OZR_SPARSE_CSR) return blocks_from_csr(h, op, size, out);
  return h.format == OZR_SPARSE_BSR ? blocks_from_bsr(h, op, size, out) : OZR_SPARSE_NOT_SUPPORTED;
}

}  // namespace

// clang-format off
#define EXPORT(w, I)                                                                              \
  extern "C" OZR_API int32_t ozr_sparse_convert_csr_##w(Opaque<I>* a, int32_t op, Opaque<I>** c) {\
    return visit(a, [&](auto& h) { return convert_csr(h, op, c); });                              \
  }                                                                                               \
  extern "C" OZR_API int32_t ozr_sparse_to_bsr_##w(Opaque<I>* a, int32_t op, I size, Opaque<I>** c) {     \
    return visit(a, [&](auto& h) { return to_bsr(h, op, size, c); });                             \
  }
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
