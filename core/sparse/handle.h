// What a user's sparse handle points to. Both libraries read it.
//
// ozr_sparse_matrix_i4 and _i8 are the head, which tells the types; Handle<T, I> is the whole record:
//   Handle<T, I>* h = typed<T>(a);                  in an entry with a precision letter; null for another type
//   return visit(a, [&](auto& h) { return ...; });  in one without
#pragma once

#include <optional>

#include "common/builds.h"
#include "core/service/service.h"
#include "core/sparse/plan.h"

namespace ozr::sparse {

// Of an element type and a width of indices. Callers from other languages can mix up either.
template <class T, class I>
inline constexpr int handle_type = 4 * (sizeof(I) == 4) + 2 * is_complex<T> + std::is_same_v<real_t<T>, float>;

struct Head : Record {
  int type = -1, format = OZR_SPARSE_CSR, base = 0;
  int memory_hint = OZR_SPARSE_ALLOW_COPIES;
  int64_t rows = 0, cols = 0, block_size = 1;  // of the user's matrix, also for CSC; in blocks
  bool layout_mismatch = false;                // BSR whose block layout is not its base
  Slot qr_state;
  bool qr_pivoting = false;

  // Of op(A), in elements.
  int64_t rows_of(int op) const { return (op == OZR_SPARSE_PLAIN ? rows : cols) * block_size; }
  int64_t cols_of(int op) const { return (op == OZR_SPARSE_PLAIN ? cols : rows) * block_size; }
};

}  // namespace ozr::sparse

struct ozr_sparse_matrix_i4 : ozr::sparse::Head {
  using Index = int32_t;
};
struct ozr_sparse_matrix_i8 : ozr::sparse::Head {
  using Index = int64_t;
};

namespace ozr::sparse {

template <class I>
using Opaque = std::conditional_t<sizeof(I) == 4, ozr_sparse_matrix_i4, ozr_sparse_matrix_i8>;

template <class T, class I>
struct Handle : Opaque<I> {
  using Element = T;

  Coordinates<T, I> coo;
  Shared<Matrix<T, I>> inner;             // with the user's arrays as they are; null for COO
  Shared<Matrix<T, I>> sorted;            // inner with sorted rows in three arrays: its own ones where they are so
  Shared<Matrix<T, I>> transposed;        // of inner; sorted, three arrays
  Shared<Matrix<T, I>> derived[2][2][2];  // general forms: [upper][conjugated][unit]
  Plans<T, I> plans;
  std::optional<uint64_t> copied_values;  // a checksum of the caller's values, while plans hold copies of them

  Handle() { this->type = handle_type<T, I>; }
  const Rows<T, I>& arrays() const { return *inner; }
  bool has_values() const { return inner ? inner->values != nullptr : coo.values || coo.count == 0; }

  // Calls f(Shared<Matrix>&) for the other forms of the inner matrix.
  template <class F>
  void for_other_forms(F f) {
    f(sorted);
    f(transposed);
    for (auto& of_triangle : derived)
      for (auto& of_image : of_triangle)
        for (auto& form : of_image) f(form);
  }
  // When the pattern of the inner matrix changes: drops all that was made of it. The next optimize makes the plans
  // anew.
  void forget_copies() {
    plans.keep_if([](Plan<T, I>& plan) {
      plan.forget();
      return true;
    });
    for_other_forms([](auto& form) { form = nullptr; });
    copied_values.reset();
  }
};

// A new handle around a matrix. Null if that is null, or without memory.
template <class T, class I>
Owned<Handle<T, I>> make_handle(int format, Owned<Matrix<T, I>> inner) {
  auto h = inner ? make<Handle<T, I>>() : nullptr;
  if (!h) return nullptr;
  h->format = format;
  h->base = inner->base;
  h->rows = format == OZR_SPARSE_CSC ? inner->cols : inner->rows;
  h->cols = format == OZR_SPARSE_CSC ? inner->rows : inner->cols;
  h->block_size = inner->block_size;
  h->layout_mismatch = format == OZR_SPARSE_BSR && inner->block_layout != inner->base;
  h->inner = std::move(inner);
  return h;
}

// The matrix of a user behind a handle of its own: what a call sorts, transposes or analyses goes with it. Null without
// memory.
template <class T, class I>
Owned<Handle<T, I>> borrow(const Handle<T, I>& h) {
  return make_handle(h.format, make<Matrix<T, I>>(h.arrays()));
}

// Gives a new handle to the user.
template <class T, class I>
int publish(Owned<Handle<T, I>> h, Opaque<I>** out) {
  if (!h) return OZR_SPARSE_NO_MEMORY;
  *out = h.release();
  return OZR_SPARSE_SUCCESS;
}

template <class T, class H>
Handle<T, typename H::Index>* typed(H* a) {
  using I = typename H::Index;
  return a->type == handle_type<T, I> ? static_cast<Handle<T, I>*>(a) : nullptr;
}

// The status of f(Handle<T, I>&), for the T of the handle.
template <class H, class F>
int visit(H* a, F f) {
  if (!a) return OZR_SPARSE_NULL_ADDRESS;
  using I = typename H::Index;
  switch (a->type) {
    case handle_type<double, I>: return f(*typed<double>(a));
    case handle_type<float, I>: return f(*typed<float>(a));
    case handle_type<cdouble, I>: return f(*typed<cdouble>(a));
    case handle_type<cfloat, I>: return f(*typed<cfloat>(a));
    default: return OZR_SPARSE_NOT_SUPPORTED;
  }
}

// X(width suffix, index)
#define OZR_FOR_WIDTHS(X) X(i4, int32_t) X(i8, int64_t)

}  // namespace ozr::sparse
