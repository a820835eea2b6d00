// Roots of unity: exp(-2 pi i k / n).
#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>
#include <functional>

#include "common/work.h"
#include "core/common/rounding.h"

namespace ozr::fft {

// exp(-i angle) for so many n-ths of a quarter turn: at most n / 2, where an angle keeps all its digits.
constexpr std::complex<double> near_root(int64_t parts, int64_t n) {
  constexpr double quarter = 1.5707963267948966192313216916398;
  const double angle = quarter * static_cast<double>(parts) / static_cast<double>(n);
  return {__builtin_cos(angle), -__builtin_sin(angle)};
}
constexpr std::complex<double> turned_back(std::complex<double> w, int64_t quarters) {
  switch (quarters % 4) {
    case 0: return w;
    case 1: return {w.imag(), -w.real()};
    case 2: return -w;
    default: return {-w.imag(), w.real()};
  }
}

// Of one root, 0 <= k < n.
constexpr std::complex<double> exact_root(int64_t k, int64_t n) {
  const int64_t quarters = (8 * k / n + 1) / 2;
  return turned_back(near_root(4 * k - quarters * n, n), quarters);
}

// Those of the shortest lines, 0 <= k <= n, which else take longer than the rest of their plans.
struct KnownRoots {
  static constexpr int64_t most = 32;
  std::complex<double> of[most + 1][most + 1] = {};
  constexpr KnownRoots() {
    for (int64_t n = 1; n <= most; ++n)
      for (int64_t k = 0; k <= n; ++k) of[n][k] = exact_root(k % n, n);
  }
};
inline constexpr KnownRoots known_roots;

template <class R>
std::complex<R> unit_root(int64_t k, int64_t n) {
  return std::complex<R>(exact_root(k % n, n));
}

// Those of `count` numbers k, 0 <= k <= n, many times as fast as one by one.
void find_roots(int64_t count, const double* k, int64_t n, double* re, double* im);

// Calls put(i, the root of k(i)) for i = 0 .. count - 1, in this order.
template <class Index, class Put>
void each_root(int64_t count, int64_t n, Index k, Put put) {
  if (n <= KnownRoots::most) {
    for (int64_t i = 0; i < count; ++i) put(i, known_roots.of[n][k(i)]);
    return;
  }
  const ToNearest rounding;  // which the blocks rely on to find whole numbers
  constexpr int64_t block = 64;
  double numbers[block], re[block], im[block];
  for (int64_t first = 0; first < count; first += block) {
    const int64_t some = std::min(block, count - first);
    const int64_t whole = (some + 7) / 8 * 8;  // vectors: single numbers take as long
    for (int64_t i = 0; i < some; ++i) numbers[i] = static_cast<double>(k(first + i));
    std::fill(numbers + some, numbers + whole, 0.0);
    find_roots(whole, numbers, n, re, im);
    for (int64_t i = 0; i < some; ++i) put(first + i, std::complex<double>(re[i], im[i]));
  }
}

// All n of them, for the several parts of a plan that need them: each is computed once. Of long lines only an eighth or
// a half of the circle is kept, which gives the others to the last bit. Those whose other memory isn't sure yet call
// keep() later.
template <class R>
class UnitRoots {
 public:
  explicit UnitRoots(int64_t n, bool keeps = true) : n_(n) {
    if (n <= most_kept)
      each_root(n + 1, n, std::identity(), [this](int64_t k, std::complex<double> w) {
        all_[2 * k] = static_cast<R>(w.real()), all_[2 * k + 1] = static_cast<R>(w.imag());
      });
    else if (keeps) keep();
  }
  void keep() {
    if (n_ <= most_kept || first_) return;
    const int64_t count = (in_eighths() ? n_ / 8 : n_ / 2) + 1;
    first_ = WorkArray<std::complex<double>>(count);
    if (first_) each_root(count, n_, std::identity(), [this](int64_t k, std::complex<double> w) { first_[k] = w; });
  }
  int64_t length() const { return n_; }
  [[gnu::always_inline]] std::complex<R> operator[](int64_t k) const {
    if (n_ <= most_kept) return {all_[2 * k], all_[2 * k + 1]};
    if (!first_) return unit_root<R>(k, n_);
    if (!in_eighths()) return std::complex<R>(2 * k <= n_ ? first_[k] : std::conj(first_[n_ - k]));
    const int64_t quarters = (8 * k >= n_) + (8 * k >= 3 * n_) + (8 * k >= 5 * n_) + (8 * k >= 7 * n_);
    const int64_t rest = k - quarters * (n_ / 4);
    const std::complex<double> w = first_[std::abs(rest)];
    return std::complex<R>(turned_back(rest < 0 ? std::conj(w) : w, quarters));
  }

 private:
  static constexpr int64_t most_kept = 256;
  bool in_eighths() const { return n_ % 4 == 0; }

  int64_t n_;
  WorkArray<std::complex<double>> first_;  // may be missing
  R all_[2 * (most_kept + 1)];             // real and imaginary parts, as complex numbers would be cleared first
};

}  // namespace ozr::fft
