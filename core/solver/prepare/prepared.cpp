// From A to B: the pattern and the matching once, the values for each factorization, the vectors for each solve.
#include "core/solver/prepare/prepared.h"

#include <cmath>
#include <limits>
#include <numeric>

#include "common/team.h"
#include "core/solver/prepare/matching.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded/permute.h"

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

}  // namespace

template <class I, class T>
int Prepared<I, T>::analyse(const UserPattern<I>& user, const T* user_values, bool matching) {
  if (!copy_pattern<I>(user, nullptr, true, data_, map_)) return OZR_SOLVER_NO_MEMORY;
  Array<T> values;
  if (!values.take(data_, data_.ja.size())) return OZR_SOLVER_NO_MEMORY;
  double largest;
  if (const int error = values_of_b(user_values, values.data(), largest)) return error;
  if (!matching || is_definite(data_.settings.type)) return OZR_SOLVER_SUCCESS;
  if (const int error = find_matching(values.data())) return error;

  if (std::equal(q_.begin(), q_.end(), identity_.begin())) return OZR_SOLVER_SUCCESS;
  for (int64_t i = 0; i < data_.order; ++i) keeps_blocks_ &= row_in_a(i) / user.block_size == i / user.block_size;
  return copy_pattern(user, q_.data(), keeps_blocks_, data_, map_) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

template <class I, class T>
int Prepared<I, T>::find_matching(const T* values) {
  const int64_t n = data_.order;
  const bool general = data_.full_storage;
  WholeMatrix<I> whole;
  if (!whole.build(data_, values)) return OZR_SOLVER_NO_MEMORY;
  const Magnitudes<I> a{n, (general ? data_.ia : whole.start).data(), (general ? data_.ja : whole.column).data(),
                        whole.log2_size.data(), data_.row_marks.data()};
  Matching<I> matching;
  if (!match(data_, a, matching) || (!general && !make_symmetric(data_, a, matching, data_.partner)) ||
      !q_.take(data_, n) || !identity_.take(data_, n) || !scales_.take(data_, 2 * n))
    return OZR_SOLVER_NO_MEMORY;

  // Rows and columns share the scaling evenly, which leaves the most room for the range of the vectors.
  const auto mean = [n](const Array<double>& x) { return std::accumulate(x.begin(), x.end(), 0.0) / n; };
  const double shift = std::round((mean(matching.log2_row_scale) - mean(matching.log2_column_scale)) / 2);
  const auto power_of_two = [](double exponent) {
    constexpr double most = std::numeric_limits<R>::max_exponent * 3 / 4;
    return std::ldexp(R(1), static_cast<int>(std::round(std::clamp(exponent, -most, most))));
  };
  for (int64_t i = 0; i < n; ++i) {
    identity_[i] = i + 1;
    q_[i] = (general ? matching.row_of_column[i] : i) + 1;
    scales_[i] = power_of_two(matching.log2_column_scale[i] + shift);
    scales_[n + i] = power_of_two(matching.log2_row_scale[i] - shift);
  }
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int Prepared<I, T>::values_of_b(const T* user_values, T* values, double& largest) const {
  copy_values(data_, map_, user_values, values);
  const bool real_diagonal = is_hermitian(data_.settings.type);
  SharedLargest found;
  run_team(threads_for_pass(data_, data_.ja.size()), [&](Team team) {
    const Range mine = block_split(data_.order, team.size, team.rank);
    Largest most;
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      const R scale = row_scale(i);
      for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) {
        if (scaled()) values[p] = values[p] * scale * scales_[data_.ja[p]];
        most.add(size_of(values[p]));
      }
      if (real_diagonal) values[data_.ia[i]] = std::real(values[data_.ia[i]]);
    }
    found.add(most);
  });
  largest = found.value();
  return std::isfinite(largest) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_BAD_INPUT;
}

template <class I, class T>
void Prepared<I, T>::right_sides_for_b(Op op, int64_t nrhs, const T* from, T* to) const {
  if (!scaled()) return static_cast<void>(std::copy_n(from, data_.order * nrhs, to));
  const I threads = threads_for_pass(data_, data_.order * nrhs), n = data_.order, type = data_.settings.type;
  const I columns = nrhs, yes = 1, no = 0, transpose = static_cast<I>(op);
  const threaded::GatherArguments<I, T> arguments{.threads = &threads,
                                                  .n = &n,
                                                  .type = &type,
                                                  .nrhs = &columns,
                                                  .x = to,
                                                  .b = from,
                                                  .perm = identity_.data(),
                                                  .q = q_.data(),
                                                  .scales = scales_.data(),
                                                  .scaling = &yes,
                                                  .divide = &no,
                                                  .first_row = &yes,
                                                  .transpose = &transpose};
  nrhs == 1 ? threaded::gather_by_rows(arguments) : threaded::gather_by_columns(arguments);
}

template <class I, class T>
void Prepared<I, T>::solutions_for_a(Op op, int64_t nrhs, T* from, T* to) const {
  if (!scaled()) return static_cast<void>(std::copy_n(from, data_.order * nrhs, to));
  I threads = threads_for_pass(data_, data_.order * nrhs);
  const I most = threads, n = data_.order, type = data_.settings.type;
  const I columns = nrhs, yes = 1, no = 0, transpose = static_cast<I>(op);
  const threaded::ScatterArguments<I, T> arguments{.into_b = &yes,
                                                   .threads = &threads,
                                                   .n = &n,
                                                   .type = &type,
                                                   .nrhs = &columns,
                                                   .x = from,
                                                   .b = to,
                                                   .perm = identity_.data(),
                                                   .scales = scales_.data(),
                                                   .q = q_.data(),
                                                   .most_threads = &most,
                                                   .scaling = &yes,
                                                   .divide = &no,
                                                   .first_row = &yes,
                                                   .transpose = &transpose};
  nrhs == 1 ? threaded::scatter_by_rows(arguments) : threaded::scatter_by_columns(arguments);
}

#define INSTANTIATE(I, T) template class Prepared<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
