// Butterflies of the serial transform. A number is a whole vector: every lane belongs to another line, so that
// a textbook transform runs on several lines side by side without a single shuffle.
#pragma once

#include <complex>
#include <cstdint>

#include "common/vectors.h"
#include "core/fft/roots.h"

namespace ozr::fft {

template <class R, int bytes>
struct Pair {
  simd::Vector<R, bytes> re, im;

  Pair() = default;
  OZR_INLINE Pair(const simd::Vector<R, bytes>& r, const simd::Vector<R, bytes>& i) : re(r), im(i) {}
  // Part by part: the compiler copies a whole pair through memory, with a move that waits for both halves.
  OZR_INLINE Pair(const Pair& a) : re(a.re), im(a.im) {}
  OZR_INLINE Pair& operator=(const Pair& a) {
    re = a.re, im = a.im;
    return *this;
  }
};
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> operator+(const Pair<R, bytes>& a, const Pair<R, bytes>& b) {
  return {a.re + b.re, a.im + b.im};
}
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> operator-(const Pair<R, bytes>& a, const Pair<R, bytes>& b) {
  return {a.re - b.re, a.im - b.im};
}
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> operator*(const Pair<R, bytes>& a, R s) {
  return {a.re * s, a.im * s};
}
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> minus_i(const Pair<R, bytes>& a) {
  return {a.im, -a.re};
}
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> operator*(const Pair<R, bytes>& a, std::complex<R> w) {
  return {a.re * w.real() - a.im * w.imag(), a.re * w.imag() + a.im * w.real()};
}
template <class R, int bytes>
OZR_INLINE Pair<R, bytes> operator*(const Pair<R, bytes>& a, const Pair<R, bytes>& w) {
  return {a.re * w.re - a.im * w.im, a.re * w.im + a.im * w.re};
}

// A number from complex elements that lie next to each other, and back.
template <int bytes, class R>
OZR_INLINE Pair<R, bytes> parted(const R* from) {
  const simd::Vector<R, bytes> a = vector_at<bytes>(from), b = vector_at<bytes>(from + bytes / sizeof(R));
  return {simd::shuffle(a, b, [](int l) { return 2 * l; }), simd::shuffle(a, b, [](int l) { return 2 * l + 1; })};
}
template <class R, int bytes>
OZR_INLINE void put_joined(R* to, const Pair<R, bytes>& a) {
  constexpr int V = bytes / sizeof(R);
  vector_at<bytes>(to) = simd::shuffle(a.re, a.im, [](int l) { return l / 2 + l % 2 * V; });
  vector_at<bytes>(to + V) = simd::shuffle(a.re, a.im, [](int l) { return (V + l) / 2 + l % 2 * V; });
}

// The same in an order of lanes that costs no exchange between blocks of 16 bytes. Lane l has element(l).
template <class R, int bytes>
struct QuickLanes {
  static constexpr int V = bytes / sizeof(R), block = 16 / sizeof(R), half = block / 2;

  static constexpr int element(int l) { return l / block * half + l % half + (l % block < half ? 0 : V / 2); }
  static constexpr int parted(int l, int part) {
    return l / block * block + l % half * 2 + part + (l % block < half ? 0 : V);
  }
  static constexpr int joined(int l, int first) { return l / block * block + l % block / 2 + first + l % 2 * V; }
};
template <int bytes, class R>
OZR_INLINE Pair<R, bytes> quickly_parted(const R* from) {
  using Quick = QuickLanes<R, bytes>;
  const simd::Vector<R, bytes> a = vector_at<bytes>(from), b = vector_at<bytes>(from + Quick::V);
  return {simd::shuffle(a, b, [](int l) { return Quick::parted(l, 0); }),
          simd::shuffle(a, b, [](int l) { return Quick::parted(l, 1); })};
}
template <class R, int bytes>
OZR_INLINE void put_quickly_joined(R* to, const Pair<R, bytes>& a) {
  using Quick = QuickLanes<R, bytes>;
  vector_at<bytes>(to) = simd::shuffle(a.re, a.im, [](int l) { return Quick::joined(l, 0); });
  vector_at<bytes>(to + Quick::V) = simd::shuffle(a.re, a.im, [](int l) { return Quick::joined(l, Quick::half); });
}

template <int N>
struct Roots {  // cos and sin of 2 pi k / N
  double cosine[N], sine[N];
  constexpr Roots() : cosine(), sine() {
    for (int k = 0; k < N; ++k) cosine[k] = exact_root(k, N).real(), sine[k] = -exact_root(k, N).imag();
  }
};

// The smaller factor of a power, or 1.
constexpr int matrix_rows(int n) { return n == 9 || n == 27 ? 3 : n == 25 ? 5 : n == 16 || n == 32 ? 4 : 1; }

// The smaller of two factors without a common divisor, or 1.
constexpr int coprime_factor(int n) {
  return n % 8 == 4 && n > 4 ? 4 : n == 15 || n == 21 || n == 24 ? 3 : n % 2 == 0 ? 2 : 1;
}

// The type of the parts of a number, which is a Pair or a plain vector of complex elements as they lie in memory.
template <class Number>
struct PartOf {
  using Type = std::remove_cvref_t<decltype(std::declval<Number>()[0])>;
};
template <class R, int bytes>
struct PartOf<Pair<R, bytes>> {
  using Type = R;
};

// How a butterfly multiplies by -i. Of a sum of multiples it is after(before(a) * factor(s) + before(b) * factor(t)).
struct TurnsAfter {
  template <class Number>
  static OZR_INLINE const Number& before(const Number& a) {
    return a;
  }
  template <class R>
  static OZR_INLINE R factor(R s) {
    return s;
  }
};

struct MinusI : TurnsAfter {
  template <class R, int bytes>
  OZR_INLINE Pair<R, bytes> operator()(const Pair<R, bytes>& a) const {
    return minus_i(a);
  }
  template <class R, int bytes>
  OZR_INLINE Pair<R, bytes> operator()(const Pair<R, bytes>& a, std::complex<R> w) const {
    return a * w;
  }
  template <class Number>
  OZR_INLINE Number after(const Number& a) const {
    return minus_i(a);
  }
};

// a[k] := sum of a[j] exp(-2 pi i j k / N), where turn(a) is -i a and turn(a, w) is a w. With i a, and the
// conjugate of w, it is the backward transform.
template <int N, class Number, class Turn = MinusI>
OZR_INLINE void butterfly(Number* a, const Turn& turn = {}) {
  using R = typename PartOf<Number>::Type;
  if constexpr (N == 1) {
  } else if constexpr (N == 2) {
    const Number t = a[0] - a[1];
    a[0] = a[0] + a[1];
    a[1] = t;
  } else if constexpr (N == 4) {
    const Number s = a[0] + a[2], d = a[0] - a[2], t = a[1] + a[3], e = turn(a[1] - a[3]);
    a[0] = s + t, a[1] = d + e, a[2] = s - t, a[3] = d - e;
  } else if constexpr (N == 8) {
    constexpr R h = R(0.70710678118654752440);
    Number even[4] = {a[0], a[2], a[4], a[6]}, odd[4] = {a[1], a[3], a[5], a[7]};
    butterfly<4>(even, turn);
    butterfly<4>(odd, turn);
    odd[1] = (odd[1] + turn(odd[1])) * h;
    odd[2] = turn(odd[2]);
    odd[3] = (turn(odd[3]) - odd[3]) * h;
    for (int k = 0; k < 4; ++k) a[k] = even[k] + odd[k], a[k + 4] = even[k] - odd[k];
  } else if constexpr (matrix_rows(N) > 1) {  // the columns of a matrix, then its rows
    constexpr Roots<N> root;
    constexpr int A = matrix_rows(N), B = N / A;
    Number rows[A][B];
#pragma GCC unroll 16
    for (int j = 0; j < B; ++j) {
      Number column[A];
#pragma GCC unroll 8
      for (int k = 0; k < A; ++k) column[k] = a[j + k * B];
      butterfly<A>(column, turn);
#pragma GCC unroll 8
      for (int k = 0; k < A; ++k) {
        const std::complex<R> w(root.cosine[j * k], -root.sine[j * k]);
        rows[k][j] = j * k == 0 ? column[k] : 4 * j * k == N ? turn(column[k]) : turn(column[k], w);
      }
    }
#pragma GCC unroll 8
    for (int k = 0; k < A; ++k) {
      butterfly<B>(rows[k], turn);
#pragma GCC unroll 16
      for (int j = 0; j < B; ++j) a[k + A * j] = rows[k][j];
    }
  } else if constexpr (N == 10) {  // its factors have no common divisor, so the indices can avoid twiddle factors
    Number even[5], odd[5];
#pragma GCC unroll 5
    for (int j = 0; j < 5; ++j) even[j] = a[2 * j] + a[(2 * j + 5) % N], odd[j] = a[2 * j] - a[(2 * j + 5) % N];
    butterfly<5>(even, turn);
    butterfly<5>(odd, turn);
#pragma GCC unroll 10
    for (int k = 0; k < N; ++k) a[k] = k % 2 ? odd[k % 5] : even[k % 5];
  } else if constexpr (coprime_factor(N) > 1) {  // the same for other factors
    constexpr int A = coprime_factor(N), B = N / A;
    Number rows[B][A];
#pragma GCC unroll 16
    for (int b = 0; b < B; ++b) {
#pragma GCC unroll 4
      for (int j = 0; j < A; ++j) rows[b][j] = a[(B * j + A * b) % N];
      butterfly<A>(rows[b], turn);
    }
#pragma GCC unroll 4
    for (int k = 0; k < A; ++k) {
      Number column[B];
#pragma GCC unroll 16
      for (int b = 0; b < B; ++b) column[b] = rows[b][k];
      butterfly<B>(column, turn);
#pragma GCC unroll 16
      for (int j = k; j < N; j += A) a[j] = column[j % B];
    }
  } else {
    static_assert(N % 2 == 1);
    constexpr Roots<N> root;
    constexpr int half = N / 2;
    Number sum[half], difference[half], first = a[0];
#pragma GCC unroll 16
    for (int j = 0; j < half; ++j) {
      sum[j] = a[j + 1] + a[N - 1 - j];
      difference[j] = turn.before(a[j + 1] - a[N - 1 - j]);
      a[0] = a[0] + sum[j];
    }
#pragma GCC unroll 16
    for (int k = 1; k <= half; ++k) {
      Number u = first, v = difference[0] * turn.factor(R(root.sine[k]));
      u = u + sum[0] * R(root.cosine[k]);
#pragma GCC unroll 16
      for (int j = 1; j < half; ++j) {
        u = u + sum[j] * R(root.cosine[(j + 1) * k % N]);
        v = v + difference[j] * turn.factor(R(root.sine[(j + 1) * k % N]));
      }
      v = turn.after(v);
      a[k] = u + v, a[N - k] = u - v;
    }
  }
}

}  // namespace ozr::fft
