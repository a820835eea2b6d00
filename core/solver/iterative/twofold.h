// Numbers in twice the digits of T, for what is left where large terms cancel each other.
#pragma once

#include <cmath>
#include <complex>

namespace ozr::solver {

// Sums terms and products in about twice the digits of T, as a rounded sum with its collected
// errors or, for float, as one double. Complex numbers keep such a sum for each part, and value()
// rounds only at the end.
template <class T>
struct Twofold {
  T high = 0, low = 0;

  void add(T value) {
    const T sum = high + value, of_value = sum - high;
    // This is what rounding took from sum, whichever operand is larger: in double, 1e16 + 1 stays
    // 1e16 and low gets the 1. Algebraic simplification would turn it into zero.
    low += (high - (sum - of_value)) + (value - of_value);
    high = sum;
  }
  void add_product(T a, T x) {
    const T product = a * x;
    add(product);
    // fma rounds only once, so it yields what product lost.
    low += std::fma(a, x, -product);
  }
  void add_product(T a, const Twofold& x) {
    add_product(a, x.high);
    low += a * x.low;
  }
  T value() const { return high + low; }
};

// Double precision has them, and holds products exactly.
template <>
struct Twofold<float> {
  double sum = 0;

  void add(float value) { sum += value; }
  void add_product(float a, float x) { sum += double{a} * x; }
  void add_product(float a, const Twofold& x) { sum += a * x.sum; }
  float value() const { return static_cast<float>(sum); }
};

template <class R>
struct Twofold<std::complex<R>> {
  using T = std::complex<R>;
  Twofold<R> real, imag;

  void add(T value) {
    real.add(value.real());
    imag.add(value.imag());
  }
  void add_product(T a, T x) { add_products(a, x.real(), x.imag()); }
  void add_product(T a, const Twofold& x) { add_products(a, x.real, x.imag); }
  T value() const { return {real.value(), imag.value()}; }

 private:
  template <class Part>
  void add_products(T a, const Part& of_real, const Part& of_imag) {
    real.add_product(a.real(), of_real);
    // Minus, as i * i = -1: (1 + 2i)(3 + 4i) adds 3 - 8 here.
    real.add_product(-a.imag(), of_imag);
    imag.add_product(a.real(), of_imag);
    imag.add_product(a.imag(), of_real);
  }
};

}  // namespace ozr::solver
