// What the innermost loops of the serial transforms share.
#pragma once

#include <algorithm>
#include <utility>

#include "common/work.h"
#include "core/fft/butterfly.h"

namespace ozr::fft {

// Without AVX2 all lines go through the stages of a group, which is right, but not fast.
inline bool has_avx2() { return vector_bytes() > 16; }

template <int... N>
constexpr bool contains(std::integer_sequence<int, N...>, int64_t radix) {
  return (... || (radix == N));
}

// Runs body.operator()<radix, bytes>(), as `with_vectors` does.
template <int least = 16, int most = 64, int... N, class Body>
void with_radix(std::integer_sequence<int, N...>, int radix, const Body& body) {
  const auto run = [&]<int n>(std::integral_constant<int, n>) {
    with_vectors<least, most>([&]<int bytes> { body.template operator()<n, bytes>(); });
    return true;
  };
  (... || (radix == N && run(std::integral_constant<int, N>{})));
}

template <int N, class R, int bytes>
OZR_INLINE void exchange_parts(Pair<R, bytes>* a) {
#pragma GCC unroll 16
  for (int k = 0; k < N; ++k) a[k] = {a[k].im, a[k].re};
}

// Exchanges V numbers and their lanes, both in quick order: put(l, what the lanes of element l held).
template <class R, int bytes, class Put>
OZR_INLINE void turn(const Pair<R, bytes>* a, Put put) {
  constexpr int V = bytes / sizeof(R);
  constexpr auto element = QuickLanes<R, bytes>::element;
  simd::Vector<R, bytes> re[V], im[V];
#pragma GCC unroll 16
  for (int l = 0; l < V; ++l) re[l] = a[element(l)].re, im[l] = a[element(l)].im;
  simd::transpose(re);
  simd::transpose(im);
#pragma GCC unroll 16
  for (int l = 0; l < V; ++l) put(element(l), Pair<R, bytes>{re[l], im[l]});
}

template <class R>
auto quick_element(int bytes) {
  return bytes == 64   ? QuickLanes<R, 64>::element
         : bytes == 32 ? QuickLanes<R, 32>::element
                       : QuickLanes<R, 16>::element;
}

// Twiddle factors between the columns and the rows of a line as a matrix, for V columns at a time: the last ones may
// overlap those before. Lane l has column element(l).
template <class R>
WorkArray<R> fold_twiddles(const UnitRoots<R>& roots, int64_t rows, int64_t V, int (*element)(int)) {
  const int64_t columns = roots.length() / rows;
  WorkArray<R> twiddles(2 * rows * (columns + V));
  R* to = twiddles.data();
  for (int64_t next = 0; to && next < columns; next += V)
    for (int64_t k = 1; k < rows; ++k, to += 2 * V)
      for (int l = 0; l < V; ++l) {
        const std::complex<R> w = roots[(std::min(next, columns - V) + element(l)) * k];
        to[l] = w.real(), to[V + l] = w.imag();
      }
  return twiddles;
}

}  // namespace ozr::fft
