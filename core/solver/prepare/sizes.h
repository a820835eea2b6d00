// Sizes of values, and their maxima. A maximum that has met a NaN is infinite, so that one test finds both.
#pragma once

#include <atomic>
#include <cmath>
#include <limits>

#include "common/builds.h"

namespace ozr::solver {

template <class T>
double size_of(T x) {
  if constexpr (is_complex<T>) {
    const double re = x.real(), im = x.imag(), square = re * re + im * im;
    return std::isnormal(square) ? std::sqrt(square) : std::hypot(re, im);  // the plain way is much faster
  } else {
    return std::abs(x);
  }
}

struct Largest {
  double value = 0;
  void add(double size) {
    if (!(size <= value)) value = std::isnan(size) ? std::numeric_limits<double>::infinity() : size;
  }
};

// The maximum over the threads of a team.
class SharedLargest {
 public:
  void add(Largest part) {
    for (double seen = value(); seen < part.value && !value_.compare_exchange_weak(seen, part.value);) {
    }
  }
  double value() const { return value_.load(); }

 private:
  std::atomic<double> value_{0};
};

}  // namespace ozr::solver
