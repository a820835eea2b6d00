// Groups of lines side by side, a line in each vector lane. Number j of a group is a vector with the real parts of
// the elements j, then one with their imaginary parts. How many lines make a group depends on the processor.
#pragma once

#include <complex>

#include "core/fft/butterfly.h"

namespace ozr::fft {

template <class R>
int64_t lanes() {
  return vector_bytes() / sizeof(R);
}

template <class R>
const R* reals(const std::complex<R>* x) {
  return reinterpret_cast<const R*>(x);
}
template <class R>
R* reals(std::complex<R>* x) {
  return reinterpret_cast<R*>(x);
}

// Complex lines in memory, all steps in reals: the real part of element j of line l is at[j * stride + l * distance],
// the imaginary part `imaginary` further.
template <class R>
struct Lines {
  R* at;
  int64_t stride, distance, imaginary = 1;

  Lines from(int64_t line) const { return {at + line * distance, stride, distance, imaginary}; }
  bool contiguous() const { return stride == 2 && imaginary == 1; }
  bool side_by_side() const { return distance == 2 && imaginary == 1; }
  operator Lines<const R>() const { return {at, stride, distance, imaginary}; }
};
// Steps in complex elements.
template <class T>
auto complex_lines(T* at, int64_t stride, int64_t distance) {
  using R = typename std::remove_const_t<T>::value_type;
  using Real = std::conditional_t<std::is_const_v<T>, const R, R>;
  return Lines<Real>{reinterpret_cast<Real*>(at), 2 * stride, 2 * distance};
}

// Elements j of lines l, line by line or across the lines, whichever way they lie closer.
template <class Visit>
OZR_INLINE void each_element(int64_t n, int64_t count, bool across, Visit visit) {
  if (across) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t l = 0; l < count; ++l) visit(j, l);
  } else {
    for (int64_t l = 0; l < count; ++l)
      for (int64_t j = 0; j < n; ++j) visit(j, l);
  }
}

// The loops over the n numbers of a group.
template <class R>
struct Group {
  static int64_t reals(int64_t n) { return 2 * n * lanes<R>(); }
  static Lines<R> as_lines(R* x) { return {x, reals(1), 1, lanes<R>()}; }

  // From and to `count` lines. An exchange of the parts turns the direction of the transform.
  static void load(Lines<const R> in, int64_t n, int64_t count, R* to, bool swap);
  static void store(const R* from, int64_t n, int64_t count, Lines<R> out, bool swap, R scale);

  // Copies n rows, each at most as long as two vectors.
  static void copy_rows(const R* from, int64_t from_stride, int64_t n, int64_t reals, R* to, int64_t to_stride);

  static void multiply(R* x, int64_t n, const std::complex<R>* factors);
  // x[k] *= lane_factors[k] * group_factors[k]
  static void twist(R* x, int64_t n, const R* lane_factors, const std::complex<R>* group_factors);
};

template <int bytes, class R>
auto* as_pairs(R* numbers) {
  using P = Pair<std::remove_const_t<R>, bytes>;
  return reinterpret_cast<std::conditional_t<std::is_const_v<R>, const P, P>*>(numbers);
}

}  // namespace ozr::fft
