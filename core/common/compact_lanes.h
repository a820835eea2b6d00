// Arithmetic on many matrices in compact storage at once, a vector lane each (see compact.h).
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "common/vectors.h"
#include "core/common/compact.h"

namespace ozr::core::compact {

// The option codes of the C interface.
constexpr int32_t row_major = 101, column_major = 102, not_transposed = 111, conjugate_transposed = 113, upper = 121,
                  lower = 122, unit_diagonal = 132, left_side = 141, right_side = 142;

// ---- One element of all matrices that share a vector ----

// `registers` is the number of vectors that the processor holds: kernels size their tiles by it.
template <class R, int bytes, int vector_registers>
struct Complex {
  static constexpr int registers = vector_registers;
  using Part = R;
  using V = simd::Vector<R, bytes>;
  V re, im;

  // The imaginary parts lie `im_step` behind the real ones.
  OZR_INLINE static Complex load(const R* from, int64_t im_step) {
    return {vector_at<bytes>(from), vector_at<bytes>(from + im_step)};
  }
  OZR_INLINE void store(R* to, int64_t im_step) const {
    vector_at<bytes>(to) = re;
    vector_at<bytes>(to + im_step) = im;
  }

  // The sum of products of a and b; either can be conjugated at the end, by a sign of -1.
  struct Sum {
    V rr = {}, ii = {}, ri = {}, ir = {};
    OZR_INLINE void add(const Complex& a, const Complex& b) {
      rr += a.re * b.re;
      ii += a.im * b.im;
      ri += a.re * b.im;
      ir += a.im * b.re;
    }
    OZR_INLINE Complex value(R sign_a, R sign_b) const {
      return {rr - sign_a * sign_b * ii, sign_b * ri + sign_a * ir};
    }
  };
  OZR_INLINE Complex times(std::complex<R> x) const {
    return {re * x.real() - im * x.imag(), re * x.imag() + im * x.real()};
  }
  OZR_INLINE void add(const Complex& a) { re += a.re, im += a.im; }
  OZR_INLINE void subtract_product(const Complex& a, const Complex& b) {
    re -= a.re * b.re - a.im * b.im;
    im -= a.re * b.im + a.im * b.re;
  }
  OZR_INLINE void multiply(const Complex& a) {
    const V r = re * a.re - im * a.im;
    im = re * a.im + im * a.re;
    re = r;
  }
  OZR_INLINE void invert() {  // scaled, so that no square overflows
    const V r = re < 0 ? -re : re, i = im < 0 ? -im : im, scale = r > i ? r : i;
    const V x = re / scale, y = im / scale, size = re * x + im * y;
    re = x / size;
    im = -y / size;
  }
  OZR_INLINE void negate() { re = -re, im = -im; }
  OZR_INLINE void conjugate() { im = -im; }
};

template <class R, int bytes, int vector_registers>
struct Plain {
  static constexpr int registers = vector_registers;
  using Part = R;
  using V = simd::Vector<R, bytes>;
  V re;

  OZR_INLINE static Plain load(const R* from, int64_t) { return {vector_at<bytes>(from)}; }
  OZR_INLINE void store(R* to, int64_t) const { vector_at<bytes>(to) = re; }

  struct Sum {
    V s = {};
    OZR_INLINE void add(const Plain& a, const Plain& b) { s += a.re * b.re; }
    OZR_INLINE Plain value(R, R) const { return {s}; }
  };
  OZR_INLINE Plain times(R x) const { return {re * x}; }
  OZR_INLINE void add(const Plain& a) { re += a.re; }
  OZR_INLINE void subtract_product(const Plain& a, const Plain& b) { re -= a.re * b.re; }
  OZR_INLINE void multiply(const Plain& a) { re *= a.re; }
  OZR_INLINE void invert() { re = 1 / re; }
  OZR_INLINE void negate() { re = -re; }
  OZR_INLINE void conjugate() {}
};

template <class T, int bytes, int registers>
using Lanes =
    std::conditional_t<is_complex<T>, Complex<real_t<T>, bytes, registers>, Plain<real_t<T>, bytes, registers>>;

template <class E>
constexpr bool is_pair = requires(E x) {
  x.im;
};

// The larger of |re| and |im|
template <class E>
OZR_INLINE auto size(const E& x) {
  auto s = x.re < 0 ? -x.re : x.re;
  if constexpr (is_pair<E>) {
    const auto im = x.im < 0 ? -x.im : x.im;
    s = im > s ? im : s;
  }
  return s;
}
template <class E, class V>
OZR_INLINE E scaled(E x, const V& by) {
  x.re *= by;
  if constexpr (is_pair<E>) x.im *= by;
  return x;
}
template <class Lanes>
OZR_INLINE bool any(const Lanes& found) {
  int64_t words[sizeof(Lanes) / 8], all = 0;
  std::memcpy(words, &found, sizeof(Lanes));
  for (const int64_t word : words) all |= word;
  return all != 0;
}
// What makes subnormal elements normal, so that their inverses don't overflow, and 1 for the others.
template <class E>
OZR_INLINE typename E::V lift_of(const E& x) {
  using R = typename E::Part;
  using Bits = simd::Indices<R, sizeof x.re>;
  const typename E::V one = typename E::V{} + 1;
  const Bits exponent = std::bit_cast<Bits>(one * std::numeric_limits<R>::infinity());
  Bits bits = std::bit_cast<Bits>(x.re);
  if constexpr (is_pair<E>) bits |= std::bit_cast<Bits>(x.im);
  return (bits & exponent) == 0 ? one / std::numeric_limits<R>::epsilon() : one;
}

// Such an element where it lies in memory.
template <class E>
struct Place {
  typename E::Part* at;
  int64_t im_step;

  OZR_INLINE operator E() const { return E::load(at, im_step); }
  OZR_INLINE void operator=(const E& x) const { x.store(at, im_step); }
  void operator=(const Place&) = delete;  // is it the address or the element?
  OZR_INLINE void subtract_product(const E& a, const E& b) const {
    E x = *this;
    x.subtract_product(a, b);
    *this = x;
  }
  OZR_INLINE void multiply(const E& a) const {
    E x = *this;
    x.multiply(a);
    *this = x;
  }
};

// The matrices that share a vector: a pack, or a part of one.
template <class E>
struct Pack {
  typename E::Part* data;
  int64_t row_step, column_step, im_step;
  OZR_INLINE Place<E> operator()(int64_t i, int64_t j) const {
    return {data + i * row_step + j * column_step, im_step};
  }
};

// The matrices of a batch that share a vector: those of this pack, from this lane on.
struct Share {
  int64_t pack, lane, matrices;
};

// An operand in a compact array.
template <class T>
struct Batch {
  using R = real_t<T>;
  R* data;
  int64_t width, row_step, column_step, size;  // of a pack

  Batch(int32_t format, int32_t layout, const R* array, int64_t ld, int64_t rows, int64_t columns)
      : data(const_cast<R*>(array)), width(pack_width<T>(format)) {
    const bool by_rows = layout != column_major;
    const int64_t element = width * int64_t{sizeof(T) / sizeof(R)};
    row_step = by_rows ? ld * element : element;
    column_step = by_rows ? element : ld * element;
    size = ld * element * (by_rows ? rows : columns);
  }
  template <class E>
  OZR_INLINE Pack<E> part(Share share) const {
    return {data + share.pack * size + share.lane, row_step, column_step, width};
  }
};

// run.operator()<E>(share) for all of a batch. Vectors are as wide as a pack, or as the registers if those are
// narrower; each width has one instruction set.
template <class T, class Run>
void each_share(int32_t format, int64_t matrices, Run run) {
  const int bytes_of_pack = 16 << (format - 181);
  const int64_t width = pack_width<T>(format);
  const auto all = [&]<int bytes> {
    constexpr int64_t lanes = bytes / sizeof(real_t<T>);
    for (int64_t pack = 0; pack * width < matrices; ++pack)
      for (int64_t lane = 0, left = matrices - pack * width; lane < std::min(width, left); lane += lanes)
        run.template operator()<Lanes<T, bytes, vector_registers<bytes>>>(
            Share{pack, lane, std::min(lanes, left - lane)});
  };
  const int bytes = std::min(bytes_of_pack, vector_bytes());
  if (bytes == 64) simd::run_avx512(all);
  else if (bytes == 32) simd::run_avx2(all);
  else simd::run_sse(all);
}

}  // namespace ozr::core::compact
