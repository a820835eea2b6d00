/*
 * Turns solutions x into what they leave of b, and into a judgement of each column. A first pass
 * over blocks of rows writes b - op(B) x to r and gathers the largest sizes of r, x and b, from
 * which each column's error follows. The same pass tests cheaply whether every row is solved. Just
 * when some block fails that test, a second pass sums the terms of the doubtful blocks row by row
 * and adds the worst row and the count of inexact rows. The arrays must have been taken before, as
 * both passes walk the column lists without building them.
 */
#include "core/solver/iterative/measure.h"

#include <atomic>

#include "common/hot_team.h"
#include "core/solver/prepare/input.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Rows in one block of either pass. It is also the length of the buffers that measure_rows keeps
// on the stack for each thread.
constexpr int64_t at_once = 256;

}  // namespace

// Goes in groups because measure keeps its maxima in arrays of fixed size: 20 columns go as 8, 8
// and 4.
template <class I, class T>
void Measure<I, T>::operator()(int64_t columns, const T* b, const T* x, T* r, Quality* found) const {
  const int64_t n = system_.data.order;
  for (int64_t c = 0; c < columns; c += most_columns)
    measure(std::min(most_columns, columns - c), b + c * n, x + c * n, r + c * n, found + c);
}

template <class I, class T>
void Measure<I, T>::measure(int64_t columns, const T* b, const T* x, T* r, Quality* found) const {
  const SolverData<I>& data = system_.data;
  const int64_t n = data.order;
  std::array<std::array<SharedLargest, largest_sizes>, most_columns> largest;
  std::atomic<bool> solved{true};
  // Threads gather maxima of their own and merge them once at the end, so they share nothing
  // inside the loop over the blocks.
  run_hot_team(threads_for_pass(data, data.ja.size() * columns), [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    std::array<std::array<Largest, largest_sizes>, most_columns> own;
    bool solves = true;
    for (int64_t first = mine.first; first < mine.end(); first += at_once) {
      const Range rows{first, std::min(at_once, mine.end() - first)};
      // Here r gets op(B) x alone, and find_largest then takes it off b. The target starts at the
      // block's first row, while x is given whole.
      multiply_rows(data, system_.values, system_.op, x, rows, columns, r + first, n);
      // No short circuit here: find_largest also finishes r and the maxima, so it must run for
      // each block even after one has failed.
      solves &= find_largest(rows, columns, b, x, r, own.data());
    }
    for (int64_t c = 0; c < columns; ++c)
      for (int k = 0; k < largest_sizes; ++k) largest[c][k].add(own[c][k]);
    if (!solves) solved = false;
  });
  // Must come before measure_rows, as it assigns the whole Quality and would wipe out the fields
  // for single rows.
  for (int64_t c = 0; c < columns; ++c) found[c] = judge(largest[c]);
  if (solved) return;
  // One doubtful block sends all columns of this group through the second pass. Seven real columns
  // go as 4 and 3, complex ones singly.
  for (int64_t c = 0, count; c < columns; c += count) {
    count = std::min(most_by_rows, columns - c);
    measure_rows(count, b + c * n, x + c * n, r + c * n, found + c);
  }
}

// Takes op(B) x in r off b. Whether each row is solved, as far as that can be seen at once.
template <class I, class T>
bool Measure<I, T>::find_largest(Range rows, int64_t columns, const T* b, const T* x, T* r,
                                 std::array<Largest, largest_sizes>* largest) const {
  const Scales<I, T>& scales = system_.scales;
  const int64_t n = system_.data.order;
  bool solved = true;
  for (int64_t c = 0; c < columns; ++c) {
    Largest* const most = largest[c].data();
    bool leaves_little = true;
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      const int64_t at = c * n + i;
      r[at] = b[at] - r[at];
      double of_r = size_of(r[at]);
      const double of_x = size_of(x[at]), of_b = size_of(b[at]);
      // Where x underflows, what is left has no digits, and no correction takes it off.
      if (std::max(of_r, of_x) < std::numeric_limits<real_t<T>>::min()) r[at] = 0, of_r = 0;
      most[r_of_b].add(of_r), most[x_of_b].add(of_x), most[b_of_b].add(of_b);
      // A row of B is a row of A times its right scale, and x in A's units is x times its solution
      // scale. So r and b are divided by the one, and x is multiplied by the other.
      const double back = 1.0 / scales.right(system_.op, i), forth = scales.solution(system_.op, i);
      most[r_of_a].add(of_r * back), most[x_of_a].add(of_x * forth), most[b_of_a].add(of_b * back);
      // A NaN fails this comparison, so such a row goes on to the closer test and fails there too.
      leaves_little &= of_r <= least_in_rows_ * of_b;
    }
    // After one failure the closer test is skipped for the other columns, since the second pass is
    // due anyway. The loop still goes on for their residuals and maxima.
    solved = solved && (leaves_little || solves_all(rows, 1, b + c * n, x + c * n, r + c * n));
  }
  return solved;
}

template <class I, class T>
template <class Largests>
Quality Measure<I, T>::judge(const Largests& largest) const {
  const auto size = [&](int k) { return largest[k].value(); };
  // Nothing is left, so the default stands. This also keeps 0 / 0 out of the quotients below when
  // b and x are zero.
  if (size(r_of_b) == 0) return {};
  Largest error;
  // The backward error, once in each unit, of which the larger counts. With a norm of 2, a largest
  // x of 3, a largest b of 4 and 1e-15 left, it is 1e-15 / 10 = 1e-16.
  error.add(size(r_of_b) / (norms_.of_b * size(x_of_b) + size(b_of_b)));
  error.add(size(r_of_a) / (norms_.of_a * size(x_of_a) + size(b_of_a)));
  const double residual = std::max(size(r_of_b) / size(b_of_b), size(r_of_a) / size(b_of_a));
  // An infinite x would make the denominator infinite and the error 0, as if solved perfectly.
  // Hence the explicit infinity.
  return {std::isfinite(size(x_of_a)) ? error.value : INFINITY, residual, size(x_of_b)};
}

// Whether that can be seen without all terms of each row: by b, or by the first term.
template <class I, class T>
bool Measure<I, T>::solves_all(Range rows, int64_t columns, const T* b, const T* x, const T* r) const {
  const SolverData<I>& data = system_.data;
  for (int64_t c = 0; c < columns; ++c)
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      const int64_t at = c * data.order + i, p = data.ia[i];
      const double left = size_of(r[at]);
      if (left <= least_in_rows_ * size_of(b[at])) continue;
      // The entry at ia[i] lies in row i of op(B) only for plain B or a stored triangle. For the
      // transpose of full storage it belongs to another row, so only b can decide there.
      const bool has_term = (system_.op == Op::plain || !data.full_storage) && p < data.ia[i + 1];
      const double term = has_term ? size_of(system_.values[p]) * size_of(x[c * data.order + data.ja[p]]) : 0;
      // One term is at most the row's whole sum, so passing here means passing the full test as
      // well. Failing proves nothing yet. The negated comparison lets NaN fail.
      if (!(left <= least_in_rows_ * term)) return false;
    }
  return true;
}

template <class I, class T>
void Measure<I, T>::measure_rows(int64_t columns, const T* b, const T* x, const T* r, Quality* found) const {
  const SolverData<I>& data = system_.data;
  const int64_t n = data.order, threads = threads_for_pass(data, data.ja.size() * columns);
  // The terms need |x| alone. Complex sizes are worked out once for each x, not once for each
  // entry that meets it, and the array holds one column, hence one column at a time. Real x serves
  // as it is, since add_terms takes its size anyway.
  const Sized<T>* sizes;
  if constexpr (is_complex<T>) {
    run_hot_team(threads, [&](Team team) {
      const Range mine = block_split(n, team.size, team.rank);
      for (int64_t i = mine.first; i < mine.end(); ++i) sizes_of_x_[i] = size_of(x[i]);
    });
    sizes = sizes_of_x_.data();
  } else {
    sizes = x;
  }
  std::array<SharedLargest, most_by_rows> worst;
  std::array<std::atomic<int64_t>, most_by_rows> inexact{};
  run_hot_team(threads, [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    std::array<Largest, most_by_rows> own;
    std::array<int64_t, most_by_rows> own_inexact{};
    double errors[most_by_rows][at_once];  // first the terms
    for (int64_t first = mine.first; first < mine.end(); first += at_once) {
      const Range rows{first, std::min(at_once, mine.end() - first)};
      // Rows of a block that passes add neither to the worst row nor to the count, just as if
      // their errors were 0.
      if (solves_all(rows, columns, b, x, r)) continue;
      // |b| must be there first, because add_terms adds to what it finds. Column c starts at
      // errors[0] + c * at_once, which is the distance passed on.
      for (int64_t c = 0; c < columns; ++c)
        for (int64_t i = 0; i < rows.count; ++i) errors[c][i] = size_of(b[c * n + first + i]);
      add_terms(data, system_.values, system_.op, sizes, rows, columns, errors[0], at_once);
      for (int64_t c = 0; c < columns; ++c) {
        for (int64_t i = 0; i < rows.count; ++i) {
          const double left = size_of(r[c * n + first + i]);
          // Rows within the limit count as 0. That covers a row with no terms and nothing left,
          // which would otherwise give 0 / 0.
          errors[c][i] = left <= least_in_rows_ * errors[c][i] ? 0 : left / errors[c][i];
          own_inexact[c] += errors[c][i] > Rule::inexact_row;
        }
        own[c].add(errors[c], rows.count);
      }
    }
    for (int64_t c = 0; c < columns; ++c) {
      worst[c].add(own[c]);
      inexact[c] += own_inexact[c];
    }
  });
  for (int64_t c = 0; c < columns; ++c) {
    found[c].worst_row = worst[c].value();
    found[c].inexact_rows = inexact[c];
  }
}

#define INSTANTIATE(I, T) template class Measure<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
