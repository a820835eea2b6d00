// Sizes of values, and their maxima. A maximum that has met a NaN is infinite, so that one test finds both.
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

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

// The size of a real or imaginary part as an integer, for which maxima are fast. NaN is the largest, then infinity.
template <class T>
using SizeBits = std::conditional_t<sizeof(real_t<T>) == 8, int64_t, int32_t>;

template <class R>
SizeBits<R> size_bits(R part) {
  return std::bit_cast<SizeBits<R>>(part) & std::numeric_limits<SizeBits<R>>::max();
}
template <class T>
double size_of_bits(SizeBits<T> bits) {
  const auto size = std::bit_cast<real_t<T>>(bits);
  return std::isnan(size) ? std::numeric_limits<double>::infinity() : size;
}

template <class R>
OZR_HOT double largest_size(const R* values, int64_t count) {
  SizeBits<R> largest = 0;
  for (int64_t i = 0; i < count; ++i) largest = std::max(largest, size_bits(values[i]));
  return size_of_bits<R>(largest);
}

struct Largest {
  double value = 0;
  void add(double size) {
    if (!(size <= value)) value = std::isnan(size) ? std::numeric_limits<double>::infinity() : size;
  }
  template <class T>
  void add(const T* values, int64_t count) {
    if constexpr (is_complex<T>)
      for (int64_t i = 0; i < count; ++i) add(size_of(values[i]));
    else add(largest_size(values, count));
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
