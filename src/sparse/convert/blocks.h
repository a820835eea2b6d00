// Other block sizes: small blocks grouped into large ones, and large ones split. An element is a block of size 1.
#pragma once

#include <limits>

#include "common/work.h"
#include "sparse/by_sparse/teams.h"
#include "sparse/utilities.h"

namespace ozr::sparse {

// Copies a square of `size` lines between blocks whose lines have other lengths.
template <class T>
void copy_square(const T* from, int64_t from_ld, T* to, int64_t to_ld, int64_t size) {
  for (int64_t line = 0; line < size; ++line)
    for (int64_t k = 0; k < size; ++k) to[line * to_ld + k] = from[line * from_ld + k];
}

// Every block as (old size / size)^2 new ones, in their order. Null without memory, or if indices can't count them.
template <class T, class I>
Owned<Matrix<T, I>> split_blocks(const Rows<T, I>& a, int64_t size) {
  const int64_t q = a.block_size / size, count = a.nnz(), most = std::numeric_limits<I>::max() - 1;
  if (std::max(a.rows, a.cols) > most / q || count > most / q / q) return nullptr;
  auto c = Matrix<T, I>::shaped({a.rows * q, a.cols * q, size, a.base, size > 1 ? a.block_layout : 0});
  if (!c || !c->take_entries(count * q * q, a.values)) return nullptr;
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t row = i * q; row < (i + 1) * q; ++row)
      c->row_end[row] = c->row_start[row] + (a.end(i) - a.first(i)) * q;
  for_rows(a, [a, q, size, to = Rows<T, I>(*c)](int64_t i) {
    for (int64_t r = 0, d = to.first(i * q); r < q; ++r)
      for (int64_t p = a.first(i); p < a.end(i); ++p)
        for (int64_t k = 0; k < q; ++k, ++d) {
          to.col_index[d] = static_cast<I>(a.column(p) * q + k + a.base);
          if (a.values) copy_square(a.block(p) + a.in_block(r * size, k * size), a.block_size, to.block(d), size, size);
        }
  });
  return c;
}

// The rows of a matrix in larger blocks, r by r of its own, as terms of a Result. The last one may be short.
template <class T, class I>
struct Grouped {
  Rows<T, I> a;
  int64_t r;
  Rows<T, I> to;  // knows the layout of the large blocks

  std::optional<Grouped> for_thread() const { return *this; }
  auto pattern() const { return Grouped<spblas::NoValue, I>{spblas::pattern_of(a), r, spblas::pattern_of(to)}; }
  template <bool Values, class F>
  void terms(int64_t row, F f) const {
    for (int64_t i = row * r; i < std::min(a.rows, (row + 1) * r); ++i)
      for (int64_t p = a.first(i), end = a.end(i); p < end; ++p) {
        const int64_t j = a.column(p), size = a.block_size;
        if constexpr (!Values) f(j / r);
        else
          f(j / r, [&](T* block) {
            T* const place = block + to.in_block(i % r * size, j % r * size);
            for (int64_t line = 0; line < size; ++line)
              for (int64_t k = 0; k < size; ++k) place[line * to.block_size + k] += a.block(p)[line * size + k];
          });
      }
  }
};

// Fills counted rows, sorted.
template <class T, class I>
int fill_groups(const Grouped<T, I>& groups, const Rows<T, I>& c, int64_t threads) {
  Rows<T, I> pattern = c;
  pattern.values = nullptr;
  int status = Result<T, I>{pattern, threads}.fill(groups);
  if (status) return status;
  sort_rows(pattern);
  if (!c.values) return OZR_SPARSE_SUCCESS;
  status = Result<T, I>{c, threads}.fill(groups, true);
  for_rows(c, [&](int64_t i) {
    for (T *v = c.block(c.first(i)), *const end = c.block(c.end(i)); v < end; ++v) *v += T(0);  // no negative zeros
  });
  return status;
}

}  // namespace ozr::sparse
