// Chebyshev polynomials T_j(S) of the scaled operator S = (operator - center) / half_width on a block of vectors, and
// the two things made of them: moments, and the filter of an interval.
#pragma once

#include "common/splits.h"
#include "sparse/eigen/problem.h"

namespace ozr::eigen {

struct Interval {
  double low = 0, high = 0;

  double center() const { return (low + high) / 2; }
  double half_width() const { return (high - low) / 2; }
  double farthest() const { return std::max(std::abs(low), std::abs(high)); }  // from 0
  double scaled(double x) const { return (x - center()) / half_width(); }
  double angle(double x) const { return std::acos(std::clamp(scaled(x), -1.0, 1.0)); }
  Interval widened(double factor) const { return {center() - factor * half_width(), center() + factor * half_width()}; }
  Interval doubled(bool upwards) const {
    return upwards ? Interval{low, 2 * high - low} : Interval{2 * low - high, high};
  }
};

template <class T>
class Recurrence {
 public:
  Recurrence(Operator<T>& of, Interval domain, int64_t columns)
      : op(of),
        size(of.order * columns),
        domain_(domain),
        columns_(columns),
        newer_(size),
        older_(size),
        product_(size) {}
  explicit operator bool() const { return newer_ && older_ && product_; }

  Operator<T>& op;
  const int64_t size;                     // of a block
  static constexpr int64_t chunk = 2048;  // elements

  T* newer() const { return newer_.data(); }
  T* older() const { return older_.data(); }
  // Back to degree 0; the caller fills the newer block.
  void restart() { degree_ = 0; }
  // One degree up. Some thread calls visit(Range) for each chunk of the new block while that is in its cache.
  template <class Visit>
  int advance(Visit visit);

 private:
  const Interval domain_;
  const int64_t columns_;
  WorkArray<T> newer_, older_, product_;
  int64_t degree_ = 0;
};

// Estimates of the traces of T_j(S), by random probe vectors.
template <class T>
class OZR_API Moments {
 public:
  Moments(Operator<T>& op, Interval domain, int64_t probes) : terms_(op, domain, probes), probes_(probes) {}
  // Fills moments[0 .. count - 1], for an even count. A later call, with the same array, goes on where this one ends.
  int extend(int64_t count, double* moments);

 private:
  int start(double* moments);

  Recurrence<T> terms_;
  const int64_t probes_;
  WorkArray<T> first_, sums_;
  int64_t known_ = 0;
  double square_ = 0;  // of the newer block, a probe
};

// The traces themselves, by dense products: for small matrices.
template <class T>
OZR_API int exact_moments(const Triangle<T>& a, Interval domain, int64_t count, double* moments);

// The truncated series of the function that is 1 inside an interval and 0 outside.
template <class T>
class PolynomialFilter {
 public:
  PolynomialFilter(Operator<T>& op, Interval domain, Interval inside, int64_t terms, int64_t columns)
      : terms_(op, domain, columns), domain_(domain), inside_(inside), count_(terms) {}
  explicit operator bool() const { return static_cast<bool>(terms_); }

  int apply(const T* x, T* y);
  double at(double value) const;

 private:
  double coefficient(int64_t k) const;

  Recurrence<T> terms_;
  const Interval domain_, inside_;
  const int64_t count_;
};

}  // namespace ozr::eigen
