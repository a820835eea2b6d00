// The entries of the sparse QR without letters and widths, and a least-squares problem on a grid.
#pragma once

#include "support/handles.h"

namespace ozr::test {

template <class T, class I>
struct SparseQr;

// clang-format off
#define OZR_ENTRIES(w, p, T, I)                                          \
  template <>                                                            \
  struct SparseQr<T, I> {                                                \
    static constexpr auto set_hint = ozr_sparse_set_qr_hint_##w;         \
    static constexpr auto reorder = ozr_sparse_qr_reorder_##w;           \
    static constexpr auto factorize = ozr_sparse_##p##_qr_factorize_##w; \
    static constexpr auto solve = ozr_sparse_##p##_qr_solve_##w;         \
    static constexpr auto qmult = ozr_sparse_##p##_qr_qmult_##w;         \
    static constexpr auto rsolve = ozr_sparse_##p##_qr_rsolve_##w;       \
    static constexpr auto all = ozr_sparse_##p##_qr_##w;                 \
  };
OZR_ENTRIES(i4, s, float, int32_t) OZR_ENTRIES(i4, d, double, int32_t)
OZR_ENTRIES(i8, s, float, int64_t) OZR_ENTRIES(i8, d, double, int64_t)
#undef OZR_ENTRIES

// A row for each difference between neighbours, and one with this weight for each point unless it is 0.
template <class T, class I>
Csr<T, I> grid_gradient(I side, int dimensions, T weight) {
  // clang-format on
  Csr<T, I> a{0, dimensions == 2 ? side * side : side * side * side, 0, {0}, {}, {}};
  const auto add_row = [&](std::initializer_list<I> columns, std::initializer_list<T> values) {
    a.index.insert(a.index.end(), columns);
    a.value.insert(a.value.end(), values);
    a.start.push_back(a.count());
    ++a.rows;
  };
  for (I j = 0; j < a.columns; ++j) {
    if (weight != 0) add_row({j}, {weight});
    for (I d = 0, step = 1; d < dimensions; ++d, step *= side)
      if (j / step % side < side - 1) add_row({j, j + step}, {T(-1 - d), T(1 + d)});
  }
  return a;
}

}  // namespace ozr::test
