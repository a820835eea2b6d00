// The product of a triangle with a reflector vector on a team: the step that takes nearly all the time of a
// reduction to tridiagonal form. Each thread multiplies its own columns into a vector of its own; after a
// meeting anyone can sum the rows it needs.
//
// Meetings are what small matrices spend their time on. So whatever is cheap (the reflector, small sums)
// every thread works out for itself, from the same numbers in the same order.
#pragma once

#include "common/meeting.h"
#include "core/blas/symmetric_columns.h"
#include "core/lapack/serial.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
class TeamProduct {
 public:
  // For a matrix of order n. Each thread gets `vectors` vectors of that length and `extra` more elements.
  TeamProduct(bool upper, int64_t n, int vectors, int64_t extra, int threads)
      : upper_(upper),
        stride_((n + 31) / 16 * 16),
        share_(stride_ * vectors + (extra + 31) / 16 * 16),
        vectors_(vectors),
        memory_(share_ * threads) {}
  explicit operator bool() const { return static_cast<bool>(memory_); }

  T* vector(int rank, int number) const { return memory_.data() + rank * share_ + number * stride_; }
  T* extra(int rank) const { return vector(rank, vectors_); }
  void meet(Team team) { meeting_.wait(team.size); }

  // This thread's columns of the triangle with rows begin ... end-1. A column costs time beside its elements.
  Range columns(Team team, int64_t begin, int64_t end) const {
    constexpr double extra_elements = 100;
    const auto n = static_cast<double>(end - begin), longest = n + extra_elements;
    const auto cut = [&](int rank) -> int64_t {  // columns before this thread's, from the long ones on
      const double elements = (longest * n - n * n / 2) * rank / team.size;
      return std::llround(longest - std::sqrt(longest * longest - 2 * elements));
    };
    if (!upper_) return {begin + cut(team.rank), cut(team.rank + 1) - cut(team.rank)};
    return {end - cut(team.size - team.rank), cut(team.size - team.rank) - cut(team.size - team.rank - 1)};
  }

  // Adds the product of some of these columns with v to vector `number` of this thread.
  template <class Columns>
  void add(Team team, int number, int64_t begin, int64_t end, Range mine, const Columns& matrix, const T* v,
           bool backwards) const {
    kernel::symv_columns(upper_, begin, end, mine.first, mine.end(), matrix, v, vector(team.rank, number), backwards);
  }

  // The sum over the team of vector `number`, on some rows.
  void sum(Team team, int number, Range rows, T* result) const {
    std::copy_n(vector(0, number) + rows.first, rows.count, result + rows.first);
    for (int t = 1; t < team.size; ++t) {
      const T* const p = vector(t, number);
      for (int64_t r = rows.first; r < rows.end(); ++r) result[r] += p[r];
    }
  }

 private:
  bool upper_;
  int64_t stride_, share_;
  int vectors_;
  WorkArray<T> memory_;
  Meeting meeting_;
};

// The rows of `mine` that lie in begin ... end-1.
inline Range within(Range mine, int64_t begin, int64_t end) {
  const int64_t first = std::clamp(mine.first, begin, end);
  return {first, std::clamp(mine.end(), begin, end) - first};
}

}  // namespace ozr::lapack
