// A symmetric tridiagonal matrix torn into leaves of about the same order, which are solved on their own and
// then merged pair by pair until the whole is back. The tree stands in the caller's integer memory: where
// every subproblem of the present level ends.
#pragma once

#include <atomic>
#include <cmath>

#include "lapack/support.h"

namespace ozr::lapack {

struct Subproblem {
  int64_t first, size, cut;  // cut: rows of the upper half of a pair
};

class Tree {
 public:
  Tree(int64_t n, int64_t largest_leaf, int64_t* ends) : n_(n), ends_(ends) {
    ends_[0] = n;
    for (; ends_[count_ - 1] > largest_leaf; count_ *= 2, ++levels_)
      for (int64_t j = count_; j-- > 0;) {
        const int64_t size = ends_[j];
        ends_[2 * j + 1] = (size + 1) / 2;
        ends_[2 * j] = size / 2;
      }
    for (int64_t j = 1; j < count_; ++j) ends_[j] += ends_[j - 1];
  }

  // Takes the couplings between leaves out of the diagonal; merges bring them back.
  template <class R>
  void tear(R* d, const R* e) const {
    for (int64_t i = 0; i + 1 < count_; ++i) {
      const int64_t r = ends_[i];
      d[r - 1] -= std::abs(e[r - 1]);
      d[r] -= std::abs(e[r - 1]);
    }
  }

  int64_t count() const { return count_; }  // of subproblems
  int64_t pairs() const { return count_ / 2; }
  int64_t levels() const { return levels_; }
  int64_t level() const { return level_; }  // of the merges to come, from 1
  Subproblem leaf(int64_t i) const {
    const int64_t first = i ? ends_[i - 1] : 0;
    return {first, ends_[i] - first, 0};
  }
  Subproblem pair(int64_t i) const {
    const int64_t first = i ? ends_[2 * i - 1] : 0;
    return {first, ends_[2 * i + 1] - first, ends_[2 * i] - first};
  }
  void merged() {
    for (int64_t i = 0; i < pairs(); ++i) ends_[i] = ends_[2 * i + 1];
    count_ /= 2;
    ++level_;
  }

  // The published code for a subproblem that could not be solved.
  int64_t failure(const Subproblem& s) const { return (s.first + 1) * (n_ + 1) + s.first + s.size; }

 private:
  int64_t n_;
  int64_t* ends_;
  int64_t count_ = 1, levels_ = 0, level_ = 1;
};

// The lowest failure code that any thread reports.
class Failure {
 public:
  void report(int64_t code) {
    int64_t before = code_.load();
    while (code && (before == 0 || code < before) && !code_.compare_exchange_weak(before, code)) {
    }
  }
  int64_t code() const { return code_.load(std::memory_order_relaxed); }

 private:
  std::atomic<int64_t> code_{0};
};

}  // namespace ozr::lapack
