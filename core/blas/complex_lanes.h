// Vectors of complex numbers, whose parts lie side by side, times a number.
#pragma once

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::core {

// i*factor*v for a vector of complex numbers.
template <class V, class R>
[[gnu::always_inline]] inline V times_i(const V& v, R factor) {
  const V one = V{} + 1,
          signs = simd::shuffle(-one, one, [](int l) { return l % 2 ? l + int(sizeof(V) / sizeof(R)) : l; });
  return simd::shuffle(v, v, [](int l) { return l ^ 1; }) * (signs * factor);
}
// Each number of one vector times its neighbour in the other.
template <class V>
[[gnu::always_inline]] inline V products(V a, V b) {
  const V straight = simd::shuffle(b, b, [](int l) { return l & ~1; }) * a,
          crossed = simd::shuffle(b, b, [](int l) { return l | 1; }) * simd::shuffle(a, a, [](int l) { return l ^ 1; });
  return simd::shuffle(straight - crossed, straight + crossed,
                       [](int l) { return l % 2 ? l + int(sizeof(V) / sizeof a[0]) : l; });
}
template <class V, class T>
[[gnu::always_inline]] inline V times(V v, T factor) {
  V product = v * std::real(factor);
  if constexpr (is_complex<T>)
    if (factor.imag() != 0) {
      asm("" : "+v"(product));  // rounded first wherever this is inlined, so that all kernels give the same bits
      product += times_i(v, factor.imag());
    }
  return product;
}

// x := factor * x, with the same bits wherever x is cut.
template <class T>
void scale_complex(int64_t n, T factor, T* x) {
  with_vectors([n, factor, x = reinterpret_cast<real_t<T>*>(x)]<int bytes> {
    constexpr int64_t each = bytes / sizeof(T);
    const auto scale = [=]<int size>(int64_t i) __attribute__((always_inline)) {
      const simd::Vector<real_t<T>, size> v = vector_at<size>(x + 2 * i);
      vector_at<size>(x + 2 * i) = times(v, factor);
    };
    int64_t i = 0;
    for (; i + each <= n; i += each) scale.template operator()<bytes>(i);
    for (; i < n; ++i) scale.template operator()<sizeof(T)>(i);
  });
}

}  // namespace ozr::core
