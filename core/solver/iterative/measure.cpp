#include "core/solver/iterative/measure.h"

#include <atomic>

#include "common/hot_team.h"
#include "common/vectors.h"
#include "core/solver/prepare/input.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

namespace {

constexpr int64_t at_once = 256;
struct Sizes {
  double of_r[at_once], of_x[at_once], of_b[at_once];
};

// Without a branch for each of them.
template <class T>
OZR_INLINE void find_sizes(const T* values, int64_t count, double* sizes) {
  if constexpr (is_complex<T>) {
    const auto* const parts = reinterpret_cast<const real_t<T>*>(values);
    constexpr double least = std::numeric_limits<double>::min(), most = std::numeric_limits<double>::max();
    int64_t odd = 0;  // whether the square of one is out of range
    for (int64_t i = 0; i < count; ++i) {
      const double re = parts[2 * i], im = parts[2 * i + 1], square = re * re + im * im;
      odd |= ((square < least) | !(square <= most)) & ((re != 0) | (im != 0));
      sizes[i] = std::sqrt(square);
    }
    for (int64_t i = 0; odd && i < count; ++i) sizes[i] = size_of(values[i]);
  } else {
    for (int64_t i = 0; i < count; ++i) sizes[i] = size_of(values[i]);
  }
}

OZR_INLINE void add_largest(int64_t count, const Sizes& sizes, Largest* largest) {
  SizeBits<double> of_r = 0, of_x = 0, of_b = 0;
  for (int64_t i = 0; i < count; ++i) {
    of_r = std::max(of_r, size_bits(sizes.of_r[i]));
    of_x = std::max(of_x, size_bits(sizes.of_x[i]));
    of_b = std::max(of_b, size_bits(sizes.of_b[i]));
  }
  largest[0].add(size_of_bits<double>(of_r));
  largest[1].add(size_of_bits<double>(of_x));
  largest[2].add(size_of_bits<double>(of_b));
}

// Takes op(B) x in r off b. Whether that leaves next to nothing of b in any row.
template <class T>
OZR_HOT bool leave(int64_t count, const T* b, const T* x, T* r, double least, Sizes& sizes, Largest* largest) {
  for (int64_t i = 0; i < count; ++i) r[i] = b[i] - r[i];
  find_sizes(r, count, sizes.of_r);
  find_sizes(x, count, sizes.of_x);
  find_sizes(b, count, sizes.of_b);
  add_largest(count, sizes, largest);
  int64_t left = 0;
  for (int64_t i = 0; i < count; ++i) left |= !(sizes.of_r[i] <= least * sizes.of_b[i]);
  return !left;
}

OZR_HOT void add_largest_in_a(int64_t count, const double* back, const double* forth, Sizes& sizes, Largest* largest) {
  for (int64_t i = 0; i < count; ++i) {
    sizes.of_r[i] *= back[i];
    sizes.of_x[i] *= forth[i];
    sizes.of_b[i] *= back[i];
  }
  add_largest(count, sizes, largest);
}

}  // namespace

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
  run_hot_team(threads_for_pass(data, data.ja.size() * columns), [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    std::array<std::array<Largest, largest_sizes>, most_columns> own;
    bool solves = true;
    for (int64_t first = mine.first; first < mine.end(); first += at_once) {
      const Range rows{first, std::min(at_once, mine.end() - first)};
      multiply_rows(data, system_.values, system_.op, x, rows, columns, r + first, n);
      solves &= find_largest(rows, columns, b, x, r, own.data());
    }
    for (int64_t c = 0; c < columns; ++c)
      for (int k = 0; k < largest_sizes; ++k) largest[c][k].add(own[c][k]);
    if (!solves) solved = false;
  });
  for (int64_t c = 0; c < columns; ++c) found[c] = judge(largest[c]);
  if (solved) return;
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
  double back[at_once], forth[at_once];
  for (int64_t i = 0; scales && i < rows.count; ++i) {
    back[i] = 1.0 / scales.right(system_.op, rows.first + i);
    forth[i] = scales.solution(system_.op, rows.first + i);
  }
  bool solved = true;
  for (int64_t c = 0; c < columns; ++c) {
    const int64_t column = c * n, first = column + rows.first;
    Largest* const most = largest[c].data();
    Sizes sizes;
    solved &= leave(rows.count, b + first, x + first, r + first, least_in_rows_, sizes, most + r_of_b) ||
              (solved && solves_all(rows, 1, b + column, x + column, r + column));
    if (scales) add_largest_in_a(rows.count, back, forth, sizes, most + r_of_a);
    else std::copy_n(most, r_of_a, most + r_of_a);
  }
  return solved;
}

template <class I, class T>
template <class Largests>
Quality Measure<I, T>::judge(const Largests& largest) const {
  const auto size = [&](int k) { return largest[k].value(); };
  if (size(r_of_b) < std::numeric_limits<real_t<T>>::min()) return {};  // such numbers have no digits
  Largest error;
  error.add(size(r_of_b) / (norms_.of_b * size(x_of_b) + size(b_of_b)));
  error.add(size(r_of_a) / (norms_.of_a * size(x_of_a) + size(b_of_a)));
  const double residual = std::max(size(r_of_b) / size(b_of_b), size(r_of_a) / size(b_of_a));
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
      const bool has_term = (system_.op == Op::plain || !data.full_storage) && p < data.ia[i + 1];
      const double term = has_term ? size_of(system_.values[p]) * size_of(x[c * data.order + data.ja[p]]) : 0;
      if (!(left <= least_in_rows_ * term)) return false;
    }
  return true;
}

template <class I, class T>
void Measure<I, T>::measure_rows(int64_t columns, const T* b, const T* x, const T* r, Quality* found) const {
  const SolverData<I>& data = system_.data;
  const int64_t n = data.order, threads = threads_for_pass(data, data.ja.size() * columns);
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
      if (solves_all(rows, columns, b, x, r)) continue;
      for (int64_t c = 0; c < columns; ++c)
        for (int64_t i = 0; i < rows.count; ++i) errors[c][i] = size_of(b[c * n + first + i]);
      add_terms(data, system_.values, system_.op, sizes, rows, columns, errors[0], at_once);
      for (int64_t c = 0; c < columns; ++c) {
        for (int64_t i = 0; i < rows.count; ++i) {
          const double left = size_of(r[c * n + first + i]);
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
