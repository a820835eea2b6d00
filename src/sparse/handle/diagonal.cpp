// Where the diagonal of a matrix lies, its values, their inverses, and the factors of its blocks.
#include <atomic>

#include "core/lapack/kernels.h"
#include "sparse/row_teams.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

// The sum of f(row) over all rows, on a team that is worth `work` elements.
template <class F>
int64_t count_over_rows(int64_t rows, int64_t work, F f) {
  std::atomic<int64_t> total{0};
  run_team(threads_for(work), [&](Team team) {
    const Range mine = even_cuts(rows, team.size, team.rank);
    int64_t count = 0;
    for (int64_t i = mine.first; i < mine.end(); ++i) count += f(i);
    // Each member adds its count once, so the atomic is not fought over row by row.
    total += count;
  });
  return total;
}

}  // namespace

// Splits each sorted row in three: entries before lower_end lie below the diagonal, those from
// upper_start on above it, and the diagonal with its duplicates between them.
template <class T, class I>
int find_diagonal(Matrix<T, I>& a) {
  auto& d = a.diagonal;
  // Of the two arrays upper_start is taken last, so its presence shows that both were obtained.
  if (d.upper_start) return OZR_SPARSE_SUCCESS;
  // Has to come first, as it may replace the arrays that the positions refer to.
  if (const int status = make_sorted(a)) return status;
  if (!d.lower_end.take(a.rows) || !d.upper_start.take(a.rows)) return OZR_SPARSE_NO_MEMORY;
  d.missing_count = count_over_rows(a.rows, a.rows + span(a), [&](int64_t i) {
    int64_t p = a.first(i);
    while (p < a.end(i) && a.column(p) < i) ++p;
    // If row 2 starts at 10 with columns 0, 2, 2, 5, lower_end becomes 11 and upper_start 13.
    // Without a diagonal entry the two are equal and the row counts as missing.
    d.lower_end[i] = static_cast<I>(p);
    while (p < a.end(i) && a.column(p) == i) ++p;
    d.upper_start[i] = static_cast<I>(p);
    return d.lower_end[i] == p;
  });
  return OZR_SPARSE_SUCCESS;
}

// Keeps the summed diagonal blocks and the inverses of the elements on their diagonals. Zeros and
// overflows are recorded, not reported as errors; prepare_diagonal judges them.
template <class T, class I>
int invert_diagonal(Matrix<T, I>& a) {
  auto& d = a.diagonal;
  if (d.inv_diag) return OZR_SPARSE_SUCCESS;
  if (!a.values) return OZR_SPARSE_NOT_SUPPORTED;
  if (const int status = find_diagonal(a)) return status;
  const int64_t size = a.block_size, area = a.area();
  if (!d.diag_values.take(a.rows * area) || !d.inv_diag.take(a.rows * size)) return OZR_SPARSE_NO_MEMORY;
  std::atomic<bool> overflows{false};
  d.zero_count = count_over_rows(a.rows, 4 * a.rows * area, [&](int64_t i) {
    T* const block = &d.diag_values[i * area];
    const int64_t first = d.lower_end[i], end = d.upper_start[i];
    if (area == 1 && end - first == 1) {  // as nearly always: the loops take longer than the division
      *block = a.values[first];
    } else {
      // Duplicates are added up. A row without a diagonal entry keeps a block of zeros and so adds
      // to zero_count.
      std::fill_n(block, area, T(0));
      for (int64_t p = first; p < end; ++p)
        for (int64_t e = 0; e < area; ++e) block[e] += a.block(p)[e];
    }
    int64_t zeros = 0;
    for (int64_t k = 0; k < size; ++k) {
      // In a block of size 3 these are elements 0, 4 and 8, whether it is stored by rows or by
      // columns.
      const T value = block[k * (size + 1)];
      d.inv_diag[i * size + k] = value == T(0) ? T(0) : T(1) / value;
      zeros += value == T(0);
      // A double of 1e-310 is not zero, yet its inverse is beyond the largest double. One such
      // value clears has_inverses for the whole matrix.
      if (!std::isfinite(std::abs(d.inv_diag[i * size + k])) && std::isfinite(std::abs(value))) overflows = true;
    }
    return zeros;
  });
  d.has_inverses = !overflows;
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int factor_diagonal(Matrix<T, I>& a) {
  auto& d = a.diagonal;
  if (d.lu_pivots) return OZR_SPARSE_SUCCESS;
  // Needed for diag_values, which holds the blocks with duplicates already added.
  if (const int status = invert_diagonal(a)) return status;
  const int64_t size = a.block_size, area = a.area();
  if (!d.lu_blocks.take(a.rows * area) || !d.lu_pivots.take(a.rows * size)) return OZR_SPARSE_NO_MEMORY;
  d.singular_count = count_over_rows(a.rows, a.rows * area * size, [&](int64_t i) {
    T* const lu = &d.lu_blocks[i * area];
    // getrf expects columns one after another, so in_block translates from the order in which the
    // matrix stores its blocks.
    for (int64_t c = 0; c < size; ++c)
      for (int64_t r = 0; r < size; ++r) lu[r + c * size] = d.diag_values[i * area + a.in_block(r, c)];
    int64_t info = 0;
    kernel::getrf(&size, &size, lu, &size, &d.lu_pivots[i * size], &info);
    return info != 0;
  });
  return OZR_SPARSE_SUCCESS;
}

// Compares with what invert_diagonal stored, which must have run before.
template <class T, class I>
bool diagonal_has_changed(const Matrix<T, I>& a) {
  const auto& d = a.diagonal;
  const int64_t area = a.area();
  return count_over_rows(a.rows, 2 * a.rows * area, [&](int64_t i) {
    const T *const before = &d.diag_values[i * area], *const now = a.block(d.lower_end[i]);
    const int64_t repeated = d.upper_start[i] - d.lower_end[i] - 1;
    bool changed = false;
    for (int64_t e = 0; e < area; ++e) {
      T sum = now[e];
      // Adds duplicates in the same order as invert_diagonal, so that rounding cannot make
      // unchanged values look new. A NaN differs from itself and counts as a change.
      for (int64_t k = 1; k <= repeated; ++k) sum += now[k * area + e];
      changed |= sum != before[e];
    }
    return changed;
  });
}

// Makes ready what a solve with this descriptor divides by. A unit diagonal needs positions only,
// so its values may be zero or absent.
template <class T, class I>
int prepare_diagonal(Matrix<T, I>& a, Descriptor d) {
  if (is_unit(d)) return find_diagonal(a);
  const bool blocks = by_blocks(d) && a.block_size > 1;
  if (const int status = blocks ? factor_diagonal(a) : invert_diagonal(a)) return status;
  if (blocks ? a.diagonal.singular_count : a.diagonal.zero_count) return OZR_SPARSE_INVALID_VALUE;
  // Inverses that overflow rule out only the solves that multiply by them; factored blocks do
  // without.
  return blocks || a.diagonal.has_inverses ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NOT_SUPPORTED;
}

#define INSTANTIATE(w, p, T, I)                            \
  template int find_diagonal(Matrix<T, I>&);               \
  template int invert_diagonal(Matrix<T, I>&);             \
  template int factor_diagonal(Matrix<T, I>&);             \
  template bool diagonal_has_changed(const Matrix<T, I>&); \
  template int prepare_diagonal(Matrix<T, I>&, Descriptor);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
