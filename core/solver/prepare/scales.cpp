// Equilibration by the exponents of the values alone: their maxima depend neither on the order nor on the threads.
#include "core/solver/prepare/scales.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <limits>
#include <span>

#include "common/team.h"
#include "core/solver/prepare/input.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

constexpr int mantissa_bits = 52, exponent_bias = 1023;                 // of a double
constexpr int32_t zero_size = std::numeric_limits<int32_t>::min() / 2;  // far below any sum of a size and two scales

// log2 of the size, rounded down.
template <class T>
int32_t log2_size(T value) {
  if constexpr (is_complex<T>) {
    // The larger part stands for the number, so the result can be 1 too low for the absolute
    // value: 3 + 3i gives 1.
    return std::max(log2_size(value.real()), log2_size(value.imag()));
  } else {
    // The shift makes both zeros 0 and leaves the exponent field on top: 0.75 gives 1022 - 1023 =
    // -1, and 3 gives 1. Infinity and NaN give 1024.
    const uint64_t size = std::bit_cast<uint64_t>(double{value}) << 1;  // without the sign
    return size == 0 ? zero_size : static_cast<int32_t>(size >> (mantissa_bits + 1)) - exponent_bias;
  }
}

// With `alone` no other thread may write to the array. Otherwise threads meet in the same columns;
// relaxed order is enough, since a barrier comes before the maxima are read.
template <bool alone>
void raise(int32_t& largest, int32_t size) {
  if constexpr (alone) {  // an exchange would take most of the time
    largest = std::max(largest, size);
  } else {
    const std::atomic_ref shared(largest);
    for (int32_t seen = shared.load(std::memory_order_relaxed);
         seen < size && !shared.compare_exchange_weak(seen, size, std::memory_order_relaxed);) {
    }
  }
}

// The largest entries of these rows, and of all columns in them. `columns`: where those begin in both arrays.
template <bool alone, class I, class T>
void find_largest(const SolverData<I>& data, const T* values, Range rows, int64_t columns, const int32_t* log2,
                  int32_t* largest) {
  const I *const ia = data.ia.data(), *const ja = data.ja.data();
  for (int64_t i = rows.first; i < rows.end(); ++i) {
    const int32_t of_row = log2[i];
    int32_t most = zero_size;
    for (int64_t p = ia[i], end = ia[i + 1]; p < end; ++p) {
      // For symmetric types `columns` is 0, so an entry of the one stored triangle counts for row
      // i and row j in the same array.
      const int64_t j = columns + ja[p];
      const int32_t size = log2_size(values[p]) + of_row + log2[j];
      most = std::max(most, size);
      raise<alone>(largest[j], size);
    }
    raise<alone>(largest[i], most);
  }
}

}  // namespace

template <class I, class T>
bool equilibrate(SolverData<I>& data, const T* values, int sweeps, const Array<int32_t>& log2) {
  constexpr int most_sweeps = 16;
  const int64_t n = data.order, columns = log2.size() - n;  // where those of the columns begin
  Array<int32_t> largest;                                   // as `log2`
  if (!largest.take(data, log2.size(), zero_size)) return false;
  // One flag for each sweep, so that a thread already in the next sweep can't change one that
  // others still have to read.
  std::array<std::atomic<bool>, most_sweeps> moved{};
  run_team(threads_for_pass(data, data.ja.size()), [&](Team team) {
    const Range rows = block_split(n, team.size, team.rank), scales = block_split(log2.size(), team.size, team.rank);
    for (int sweep = 0; sweep < std::min(sweeps, most_sweeps); ++sweep) {
      (team.size == 1 ? find_largest<true, I, T> : find_largest<false, I, T>)(data, values, rows, columns, log2.data(),
                                                                              largest.data());
      // No scale may change while another thread still reads it in find_largest.
      team.barrier();
      bool own = false;
      for (int64_t k = scales.first; k < scales.end(); ++k) {
        // Row and column move at once from the same maxima, so each takes half: a largest entry of
        // 2^10 in both gets -5 from each and ends at 1. Division rounds towards 0, so sizes from
        // -1 to 1 give no step. Rows of zeros alone stay below the limit and keep their scale.
        const int32_t size = std::exchange(largest[k], zero_size), step = size > zero_size / 2 ? size / 2 : 0;
        log2[k] -= step;
        own |= step != 0;
      }
      if (own) moved[sweep] = true;
      // From here the flag of this sweep is final, so all threads leave together and none is left
      // waiting at a barrier.
      team.barrier();
      if (!moved[sweep]) return;
    }
  });
  return true;
}

// Symmetric types have one set, which is both the first n and the last n, so its range counts
// twice: exponents from -3 to 2 give 5 + 5 bits, thus 1024. Needs n > 0.
double unevenness(int64_t n, const Array<int32_t>& log2) {
  const auto bits = [&](const int32_t* first) {
    const auto [least, most] = std::ranges::minmax(std::span(first, n));
    return static_cast<double>(most - least);
  };
  return std::exp2(bits(log2.begin()) + bits(log2.end() - n));
}

template <class I, class T>
double spread(const SolverData<I>& data, const T* values, const Array<int32_t>& log2) {
  const int64_t n = data.order, columns = log2.size() - n;
  std::atomic<int64_t> bits{0}, count{0};
  run_team(threads_for_pass(data, data.ja.size()), [&](Team team) {
    const Range rows = block_split(n, team.size, team.rank);
    int64_t own_bits = 0, own_count = 0;
    for (int64_t i = rows.first; i < rows.end(); ++i)
      for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
        if (values[p] == T(0)) continue;
        own_bits += std::abs(log2_size(values[p]) + log2[i] + log2[columns + data.ja[p]]);
        ++own_count;
      }
    bits += own_bits;
    count += own_count;
  });
  // Without any nonzero entry the divisor is 1 and the result 0.
  return bits / std::max(1.0, double(count));
}

// `q` is kept as a pointer, so its array must outlive its use here.
template <class I, class T>
bool Scales<I, T>::set(SolverData<I>& data, const Array<int32_t>& log2, const I* q, double least_unevenness) {
  const int64_t n = data.order, columns = first_column_ = log2.size() - n;
  if (!values_.at_least(data, log2.size())) return false;
  q_ = q;
  const auto [least, most] = std::ranges::minmax(log2);
  // For double the limit is 511: two exponents of up to 510 make at most 2^1020, so `apply` may
  // multiply the scales first.
  moderate_ = std::max(-least, most) < std::numeric_limits<R>::max_exponent / 2 - 1;
  own_unevenness_ = solver::unevenness(n, log2);
  least_unevenness_ = least_unevenness;
  const auto power_of_two = [](int32_t exponent) {
    // At most 2^768 for double and 2^96 for float, so that the reciprocal in `undo` is in range
    // too. An exponent of 3 puts 1026 in the field, which is 8.
    constexpr int32_t most = std::numeric_limits<R>::max_exponent * 3 / 4;
    const uint64_t shifted = exponent_bias + std::clamp(exponent, -most, most);
    return static_cast<R>(std::bit_cast<double>(shifted << mantissa_bits));
  };
  run_team(threads_for_pass(data, n), [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      // `log2` goes by rows of B but this array by rows of A, so q_ must be set before.
      values_[row_in_a(i)] = power_of_two(log2[i]);
      if (columns) values_[columns + i] = power_of_two(log2[columns + i]);
    }
  });
  return true;
}

#define INSTANTIATE(I, T)                                                          \
  template bool equilibrate(SolverData<I>&, const T*, int, const Array<int32_t>&); \
  template double spread(const SolverData<I>&, const T*, const Array<int32_t>&);   \
  template class Scales<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
