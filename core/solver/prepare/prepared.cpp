// From A to B: the pattern and the matching once, the values for each factorization, the vectors for each solve.
#include "core/solver/prepare/prepared.h"

#include <atomic>
#include <bit>
#include <cmath>
#include <limits>
#include <numeric>

#include "common/team.h"
#include "core/solver/iterative/verdict.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/prepare/matching.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// The magnitudes of both triangles, with sorted rows.
template <class I>
struct WholeMatrix {
  Array<I> start, column;  // null if the record has them
  Array<double> log2_size;

  template <class T>
  bool build(SolverData<I>& data, const T* values) {
    const int64_t count = data.ja.size();
    if (!log2_size.take(data, count)) return false;
    run_team(threads_for_pass(data, count), [&](Team team) {
      const Range mine = block_split(count, team.size, team.rank);
      for (int64_t p = mine.first; p < mine.end(); ++p) log2_size[p] = std::log2(size_of(values[p]));
    });
    return data.full_storage || mirror(data);
  }

  bool mirror(SolverData<I>& data) {
    const int64_t n = data.order, count = 2 * data.ja.size() - n;
    const Array<double> upper = std::move(log2_size);
    if (!start.take(data, n + 2, 0) || !column.take(data, count) || !log2_size.take(data, count)) return false;
    const auto for_each_entry = [&](auto&& visit) {
      for (int64_t i = 0; i < n; ++i)
        for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
          visit(i, data.ja[p], p);
          if (data.ja[p] != i) visit(data.ja[p], i, p);
        }
    };
    for_each_entry([&](int64_t i, int64_t, int64_t) { ++start[i + 2]; });
    std::partial_sum(start.begin(), start.end(), start.begin());
    for_each_entry([&](int64_t i, int64_t j, int64_t p) {
      const int64_t place = start[i + 1]++;
      column[place] = j;
      log2_size[place] = upper[p];
    });
    return true;
  }
};

constexpr int usual_sweeps = 5, sweeps_from_one = 16;

// As `equilibrate` takes them: with those of the columns behind the others, or one set for both. Rows and columns share
// the scaling evenly, which leaves the most room for the range of the vectors.
template <class I>
void take_scales(const Matching<I>& matching, Array<int32_t>& log2) {
  const int64_t n = matching.log2_row_scale.size();
  const auto mean = [n](const Array<double>& x) { return std::accumulate(x.begin(), x.end(), 0.0) / n; };
  const double shift = std::round((mean(matching.log2_row_scale) - mean(matching.log2_column_scale)) / 2);
  for (int64_t i = 0; i < n; ++i) {
    log2[i] = std::lround(matching.log2_row_scale[i] - shift);
    if (log2.size() > n) log2[n + i] = std::lround(matching.log2_column_scale[i] + shift);
  }
}

// Those that a matching has chosen for pivots are near 1 under its own scales. Under others they may be lost.
template <class I>
bool keeps_matched_entries(const Magnitudes<I>& a, const Array<I>& row_of_column, const Array<int32_t>& log2) {
  constexpr double least = -7;
  const int64_t columns = log2.size() - a.n;
  for (int64_t i = 0; i < a.n; ++i)
    for (int64_t p = a.start[i]; p < a.start[i + 1]; ++p)
      if (const int64_t j = a.column[p]; row_of_column[j] == i && a.log2_size[p] + log2[i] + log2[columns + j] < least)
        return false;
  return true;
}

}  // namespace

template <class I, class T>
int Prepared<I, T>::analyse(const UserPattern<I>& user, const T* user_values, bool matching) {
  if (!copy_pattern<I>(user, nullptr, true, data_, map_)) return OZR_SOLVER_NO_MEMORY;
  Array<T> values;
  if (!values.take(data_, data_.ja.size())) return OZR_SOLVER_NO_MEMORY;
  double largest;
  if (const int error = values_of_b(user_values, {}, values.data(), largest)) return error;
  if (is_definite(data_.settings.type)) return OZR_SOLVER_SUCCESS;
  analysed_values_ = fingerprint({}, values.data());
  if (!matching) return OZR_SOLVER_SUCCESS;
  if (const int error = find_matching(values.data())) return error;

  if (!q_) return OZR_SOLVER_SUCCESS;
  for (int64_t i = 0; i < data_.order; ++i) keeps_blocks_ &= q_[i] / user.block_size == i / user.block_size;
  return copy_pattern(user, q_.data(), keeps_blocks_, data_, map_) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

template <class I, class T>
uint64_t Prepared<I, T>::fingerprint(const Scales<I, T>& scales, const T* values) const {
  std::atomic<uint64_t> sum{0};  // in any order, since that of the rows changes with a matching
  run_team(threads_for_pass(data_, data_.ja.size()), [&](Team team) {
    const Range mine = block_split(data_.order, team.size, team.rank);
    uint64_t own = 0;
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      const uint64_t row = (q_ ? q_[i] : i) * 0x9e3779b97f4a7c15;
      for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) {
        T value = values[p];
        if (value == T(0)) continue;
        if (scales) scales.undo(value, i, data_.ja[p]);
        const auto size = static_cast<double>(std::real(value) + 3 * std::imag(value));
        const uint64_t mixed = (std::bit_cast<uint64_t>(size) ^ (row + data_.ja[p])) * 0xd6e8feb86659fd93;
        own += mixed ^ mixed >> 32;
      }
    }
    sum += own;
  });
  return sum;
}

template <class I, class T>
int Prepared<I, T>::find_matching(const T* values) {
  const int64_t n = data_.order;
  const bool general = data_.full_storage;
  WholeMatrix<I> whole;
  if (!whole.build(data_, values)) return OZR_SOLVER_NO_MEMORY;
  const Magnitudes<I> a{n, (general ? data_.ia : whole.start).data(), (general ? data_.ja : whole.column).data(),
                        whole.log2_size.data(), data_.marked ? data_.row_marks.data() : nullptr};
  Matching<I> matching;
  if (!(general ? match_near_diagonal(data_, a, matching)
                : match(data_, a, matching) && make_symmetric(data_, a, matching, data_.partner)) ||
      !log2_scales_.take(data_, general ? 2 * n : n))
    return OZR_SOLVER_NO_MEMORY;

  take_scales(matching, log2_scales_);
  Array<I>& q = matching.row_of_column;
  bool moves = false;
  for (int64_t i = 0; general && i < n; ++i) moves |= q[i] != i;
  if (!equilibrate(data_, values, usual_sweeps, log2_scales_) || !prefer_even_scales(a, q, values))
    return OZR_SOLVER_NO_MEMORY;
  if (!moves) return OZR_SOLVER_SUCCESS;
  q_ = std::move(q);
  Array<int32_t> of_a;
  if (!of_a.take(data_, n)) return OZR_SOLVER_NO_MEMORY;
  std::copy_n(log2_scales_.data(), n, of_a.data());
  std::transform(q_.begin(), q_.end(), log2_scales_.begin(), [&](I row) { return of_a[row]; });
  return OZR_SOLVER_SUCCESS;
}

// The scales of a matching may drift far apart for no reason, and then every solution needs a correction. But where
// they suit the values nearly as well as those from 1, solutions may grow like them.
template <class I, class T>
bool Prepared<I, T>::prefer_even_scales(const Magnitudes<I>& a, const Array<I>& q, const T* values) {
  const double of_matching = unevenness(data_.order, log2_scales_);
  if (!Verdict<real_t<T>>::is_very_uneven(of_matching)) return true;
  Array<int32_t> from_one;
  if (!from_one.take(data_, log2_scales_.size(), 0) || !equilibrate(data_, values, sweeps_from_one, from_one))
    return false;
  if (keeps_matched_entries(a, q, from_one) &&
      spread(data_, values, from_one) < spread(data_, values, log2_scales_) - 1) {
    log2_scales_ = std::move(from_one);
    least_unevenness_ = of_matching;
  }
  return true;
}

template <class I, class T>
int Prepared<I, T>::new_b(const T* user_values, Scales<I, T>& scales, T* values, double& largest) const {
  copy_values(data_, map_, user_values, values);
  const int error = find_first_scales(scales, values, largest);
  // The user's values may be finite all the same.
  const bool left_range = error == OZR_SOLVER_BAD_INPUT && scales;
  return left_range && !values_of_b(user_values, {}, values, largest) ? int{OZR_SOLVER_POOR_SOLUTION} : error;
}

// Irreducible blocks begin with scales from 1, since others put off more pivots and make fronts larger.
template <class I, class T>
int Prepared<I, T>::find_first_scales(Scales<I, T>& scales, T* values, double& largest) const {
  // On a cluster it is dear to factor again for want of good pivots, so it scales at once.
  const bool scaled = log2_scales_ || (data_.on_rank && !is_definite(data_.settings.type));
  if (!scaled) scales = {};
  if (scaled && !choose_scales(log2_scales_, !data_.irreducible.count(), values, scales)) return OZR_SOLVER_NO_MEMORY;
  return scale(scales, values, largest);
}

template <class I, class T>
void Prepared<I, T>::unscale(const Scales<I, T>& scales, T* values) const {
  for (int64_t i = 0; scales && i < data_.order; ++i)
    for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) scales.undo(values[p], i, data_.ja[p]);
}

template <class I, class T>
int Prepared<I, T>::find_scales(ScalesOf from, Scales<I, T>& scales, T* values, double& largest) const {
  int error = 0;
  if (from == ScalesOf::analysis) {
    error = find_first_scales(scales, values, largest);
  } else {
    const bool by_matching = from == ScalesOf::matching;
    Array<int32_t> fresh;
    if (by_matching) {
      WholeMatrix<I> whole;
      Matching<I> matching;
      if (!whole.build(data_, values) ||
          !match_near_diagonal<I>(data_, {data_.order, data_.ia.data(), data_.ja.data(), whole.log2_size.data()},
                                  matching) ||
          !fresh.take(data_, 2 * data_.order))
        return OZR_SOLVER_NO_MEMORY;
      take_scales(matching, fresh);
    }
    if (!choose_scales(from == ScalesOf::one ? log2_scales_ : fresh, by_matching, values, scales))
      return OZR_SOLVER_NO_MEMORY;
    error = scale(scales, values, largest);
  }
  return error == OZR_SOLVER_BAD_INPUT ? int{OZR_SOLVER_POOR_SOLUTION} : error;
}

template <class I, class T>
bool Prepared<I, T>::give_a(const Scales<I, T>& scales, const T* values, bool both_triangles, RowsOfA<I, T>& a) const {
  const int64_t n = data_.order;
  const bool mirrors = both_triangles && !data_.full_storage, hermitian = is_hermitian(data_.settings.type);
  const int64_t count = mirrors ? 2 * data_.ja.size() - n : data_.ja.size();
  if (!a.ia.take(data_, n + 2, 0) || !a.ja.take(data_, count) || !a.values.take(data_, count)) return false;
  const auto for_each_entry = [&](auto visit) {
    for (int64_t i = 0; i < n; ++i)
      for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) {
        const int64_t row = q_ ? q_[i] : i, column = data_.ja[p];
        visit(i, p, row, column, false);
        if (mirrors && row != column) visit(i, p, column, row, hermitian);
      }
  };
  for_each_entry([&](int64_t, int64_t, int64_t row, int64_t, bool) { ++a.ia[row + 2]; });
  std::partial_sum(a.ia.begin(), a.ia.end(), a.ia.begin());
  for_each_entry([&](int64_t i, int64_t p, int64_t row, int64_t column, bool conjugated) {
    const int64_t place = a.ia[row + 1]++;
    T value = values[p];
    if (scales) scales.undo(value, i, data_.ja[p]);
    a.ja[place] = column;
    a.values[place] = conjugate_if(conjugated, value);
  });
  return true;
}

// Those of a matching suit its values; from 1 the result has a smaller range, but it takes more sweeps. Each takes the
// other's place where it fails.
template <class I, class T>
bool Prepared<I, T>::choose_scales(const Array<int32_t>& of_matching, bool prefers_matching, const T* values,
                                   Scales<I, T>& scales) const {
  const int64_t count = data_.full_storage ? 2 * data_.order : data_.order;
  Array<int32_t> from_matching, from_one;
  // Along a chain of equations those of the matching may grow with its length, and vectors would leave their range.
  const auto fit = [&](int32_t bits) {
    return std::ranges::all_of(from_matching, [bits](int32_t log2) { return std::abs(log2) <= bits; });
  };
  constexpr int32_t range = std::numeric_limits<real_t<T>>::max_exponent;
  if (of_matching) {
    if (!from_matching.take(data_, count)) return false;
    std::copy(of_matching.begin(), of_matching.end(), from_matching.begin());
    if (!equilibrate(data_, values, usual_sweeps, from_matching)) return false;
    if (prefers_matching && fit(range / 4)) return scales.set(data_, from_matching, q_.data(), least_unevenness_);
  }
  if (!from_one.take(data_, count, 0) || !equilibrate(data_, values, sweeps_from_one, from_one)) return false;
  // Where some rows are in far smaller units, those from 1 may leave most entries in them near zero.
  const bool uneven =
      from_matching && fit(range * 3 / 4) && spread(data_, values, from_one) > spread(data_, values, from_matching) + 1;
  return scales.set(data_, uneven ? from_matching : from_one, q_.data());
}

template <class I, class T>
int Prepared<I, T>::values_of_b(const T* user_values, const Scales<I, T>& scales, T* values, double& largest) const {
  copy_values(data_, map_, user_values, values);
  return scale(scales, values, largest);
}

template <class I, class T>
int Prepared<I, T>::scale(const Scales<I, T>& scales, T* values, double& largest) const {
  const bool real_diagonal = is_hermitian(data_.settings.type);
  SharedLargest found;
  run_team(threads_for_pass(data_, data_.ja.size()), [&](Team team) {
    const Range mine = block_split(data_.order, team.size, team.rank);
    Largest most;
    for (int64_t i = mine.first; scales && i < mine.end(); ++i) {
      const int64_t first = data_.ia[i];
      scales.apply(i, &data_.ja[first], data_.ia[i + 1] - first, values + first);
    }
    most.add(values + data_.ia[mine.first], data_.ia[mine.end()] - data_.ia[mine.first]);
    for (int64_t i = mine.first; real_diagonal && i < mine.end(); ++i)
      values[data_.ia[i]] = std::real(values[data_.ia[i]]);
    found.add(most);
  });
  largest = found.value();
  return std::isfinite(largest) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_BAD_INPUT;
}

#define INSTANTIATE(I, T) template class Prepared<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
