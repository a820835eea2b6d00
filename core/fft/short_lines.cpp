// Lines of a few points, whole or as small matrices in registers.
#include <algorithm>

#include "core/fft/loops.h"
#include "core/fft/stages.h"

namespace ozr::fft {
namespace {

using OneStepLengths = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
using MatrixRadices = std::integer_sequence<int, 4, 5, 6, 7, 8, 9, 10, 12, 15, 16>;

template <int... N>
constexpr bool contains(std::integer_sequence<int, N...>, int64_t radix) {
  return (... || (radix == N));
}

template <class R, int bytes>
struct ShortLoops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  // `groups` times V lines of N points that are neighbours in memory. Nothing but registers lies between their ends.
  template <int N>
  static void columns(const R* in, int64_t in_stride, R* out, int64_t out_stride, int64_t groups, bool backward,
                      R scale) {
    // A backward transform gives the values of a forward one in reverse, but for the first.
    const int64_t first = backward ? N * out_stride : 0, step = backward ? -out_stride : out_stride;
    for (; groups > 0; --groups, in += 2 * V, out += 2 * V) {
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = quickly_parted<bytes>(in + k * in_stride);
      butterfly<N>(a);
      put_quickly_joined(out, a[0] * scale);
#pragma GCC unroll 16
      for (int k = 1; k < N; ++k) put_quickly_joined(out + first + k * step, a[k] * scale);
    }
  }

  // One line, however it lies, in the first lane.
  template <int N>
  static void single(const Lines<const R>& in, const Lines<R>& out, bool backward, R scale) {
    const int64_t first = backward ? N * out.stride : 0, step = backward ? -out.stride : out.stride;
    P a[N];
#pragma GCC unroll 16
    for (int k = 0; k < N; ++k)
      a[k] = {simd::Vector<R, bytes>{in.at[k * in.stride]},
              simd::Vector<R, bytes>{in.at[k * in.stride + in.imaginary]}};
    butterfly<N>(a);
#pragma GCC unroll 16
    for (int k = 0; k < N; ++k) {
      R* const to = out.at + (k ? first + k * step : 0);
      to[0] = a[k].re[0] * scale, to[out.imaginary] = a[k].im[0] * scale;
    }
  }

  // The same as `columns` for contiguous lines, which change into the lanes and back.
  template <int N, bool swap>
  static void rows(const R* in, int64_t in_distance, R* out, int64_t out_distance, int64_t groups, R scale) {
    for (; groups > 0; --groups, in += V * in_distance, out += V * out_distance) {
      P a[N];
      simd::Vector<R, bytes> square[V];
#pragma GCC unroll 16
      for (int next = 0; next < N; next += V / 2) {
        const int j = std::min(next, N - V / 2);
#pragma GCC unroll 16
        for (int l = 0; l < V; ++l) square[l] = vector_at<bytes>(in + 2 * j + l * in_distance);
        simd::transpose(square);
#pragma GCC unroll 16
        for (int i = 0; i < V / 2; ++i) a[j + i] = {square[2 * i + swap], square[2 * i + !swap]};
      }
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int next = 0; next < N; next += V / 2) {
        const int j = std::min(next, N - V / 2);
#pragma GCC unroll 16
        for (int i = 0; i < V / 2; ++i)
          square[2 * i + swap] = a[j + i].re * scale, square[2 * i + !swap] = a[j + i].im * scale;
        simd::transpose(square);
#pragma GCC unroll 16
        for (int l = 0; l < V; ++l) vector_at<bytes>(out + 2 * j + l * out_distance) = square[l];
      }
    }
  }

  // A line as a matrix of N rows: first the columns, then the rows, which lie in the lanes. The last V of either may
  // overlap the ones before.
  template <int N>
  static void matrix_columns(const R* in, int64_t columns, bool swap, const P* w, P* x) {
    constexpr int blocks = (N + V - 1) / V;
    for (int64_t next = 0; next < columns; next += V, w += N - 1) {
      const int64_t c = std::min(next, columns - V);
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = quickly_parted<bytes>(in + 2 * (k * columns + c));
      if (swap) exchange_parts<N>(a);
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int k = 1; k < N; ++k) a[k] = a[k] * w[k - 1];
#pragma GCC unroll 8
      for (int b = 0; b < blocks; ++b)
        turn(a + std::min(b * V, N - V), [&](int l, const P& number) { x[(c + l) * blocks + b] = number; });
    }
  }
  template <int N, bool swap>
  static void matrix_rows(const P* x, int64_t rows, R* out, R scale) {
    const int64_t blocks = (rows + V - 1) / V;
    for (int64_t b = 0; b < blocks; ++b) {
      R* const to = out + 2 * std::min(b * V, rows - V);
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = x[k * blocks + b];
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) put_quickly_joined(to + 2 * k * rows, (swap ? P{a[k].im, a[k].re} : a[k]) * scale);
    }
  }

  // All of a line of M * V points, in registers.
  template <int M, bool swap>
  static OZR_INLINE void whole(const R* in, const P* w, R* out, R scale) {
    P x[M];
#pragma GCC unroll 8
    for (int p = 0; p < M; p += V, w += V - 1) {
      P a[V];
#pragma GCC unroll 16
      for (int k = 0; k < V; ++k) a[k] = quickly_parted<bytes>(in + 2 * (p + k * M));
      if (swap) exchange_parts<V>(a);
      butterfly<V>(a);
#pragma GCC unroll 16
      for (int k = 1; k < V; ++k) a[k] = a[k] * w[k - 1];
      turn(a, [&](int l, const P& number) { x[p + l] = number; });
    }
    butterfly<M>(x);
#pragma GCC unroll 16
    for (int k = 0; k < M; ++k) put_quickly_joined(out + 2 * V * k, (swap ? P{x[k].im, x[k].re} : x[k]) * scale);
  }
};

// The widest vectors that a short line fills as a square.
template <class R>
constexpr int short_lanes(int64_t n, int bytes) {
  int V = bytes / sizeof(R);
  while (V * V > n) V /= 2;
  return V;
}

template <class R, int points, bool backward>
void short_lines(const R* in, int64_t in_distance, R* out, int64_t out_distance, int64_t count, const R* twiddles,
                 R scale) {
  with_vectors([=]<int bytes> {
    constexpr int V = short_lanes<R>(points, bytes), width = V * sizeof(R);
    if constexpr (width >= 16 && points <= 16 * V)
      for (int64_t l = 0; l < count; ++l)
        ShortLoops<R, width>::template whole<points / V, backward>(in + l * in_distance, as_pairs<width>(twiddles),
                                                                   out + l * out_distance, scale);
  });
}

// The lengths that have such kernels.
template <class Visit>
void with_short_length(int64_t n, Visit visit) {
  const auto run = [&]<int points>(std::integral_constant<int, points> p) {
    if (n == points) visit(p);
  };
  [&]<int... points>(std::integer_sequence<int, points...>) { (run(std::integral_constant<int, points>()), ...); }
  (std::integer_sequence<int, 4, 8, 16, 32, 64, 128, 256>());
}

}  // namespace

template <class R>
bool Stages<R>::in_one_step() const {
  return contains(OneStepLengths{}, n_);
}

template <class R>
int64_t Stages<R>::in_registers(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward,
                                R scale) const {
  const int64_t V = lanes<R>(), groups = count / V, narrow = vector_bytes() > 16 && count % V >= V / 2;
  const bool columns = in.side_by_side() && out.side_by_side();
  const bool rows = in.contiguous() && out.contiguous() && n_ >= V / 2;
  if (groups + narrow == 0 || !(columns || rows)) return 0;
  const auto run = [&]<int N, int bytes>(const Lines<const R>& from, const Lines<R>& to, int64_t times) {
    using Way = ShortLoops<R, bytes>;
    if (columns) return Way::template columns<N>(from.at, from.stride, to.at, to.stride, times, backward, scale);
    if constexpr (N >= Way::V / 2) {
      if (backward) Way::template rows<N, true>(from.at, from.distance, to.at, to.distance, times, scale);
      else Way::template rows<N, false>(from.at, from.distance, to.at, to.distance, times, scale);
    }
  };
  with_radix(OneStepLengths{}, static_cast<int>(n_), [&]<int N, int bytes> {
    run.template operator()<N, bytes>(in, out, groups);
    if constexpr (bytes > 16)
      if (narrow) run.template operator()<N, bytes / 2>(in.from(groups * V), out.from(groups * V), 1);
  });
  return groups * V + narrow * V / 2;
}

template <class R>
void Stages<R>::one_by_one(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward, R scale) const {
  with_radix(OneStepLengths{}, static_cast<int>(n_), [&]<int N, int> {
    for (int64_t l = 0; l < count; ++l) ShortLoops<R, 16>::template single<N>(in.from(l), out.from(l), backward, scale);
  });
}

template <class R>
bool ShortLine<R>::whole(int64_t n) {
  bool known = false;
  with_short_length(n, [&](auto) { known = true; });
  const int V = short_lanes<R>(n, vector_bytes());
  return known && V * sizeof(R) >= 16 && n <= 16 * V;
}

template <class R>
typename ShortLine<R>::Matrix ShortLine<R>::best_matrix(int64_t n) {
  Matrix best;
  int64_t best_cost = INT64_MAX;
  for (int64_t V = 4; V <= std::min<int64_t>(8, lanes<R>()); V *= 2)
    for (int64_t rows = V; rows * V <= n; ++rows) {
      const int64_t columns = n / rows;
      if (n % rows || !contains(MatrixRadices{}, rows) || !contains(MatrixRadices{}, columns)) continue;
      const int64_t cost = (columns + V - 1) / V * rows + (rows + V - 1) / V * columns;
      if (cost < best_cost) best = {rows, columns, V}, best_cost = cost;
    }
  return best;
}

template <class R>
bool ShortLine<R>::prepare(int64_t n) {
  if (!whole(n)) {
    matrix_ = best_matrix(n);
    const auto [rows, columns, V] = matrix_;
    return bool(twiddles_ = fold_twiddles<R>(columns, rows, V, quick_element<R>(V * sizeof(R))));
  }
  const int V = short_lanes<R>(n, vector_bytes());
  if (!(twiddles_ = fold_twiddles<R>(n / V, V, V, quick_element<R>(V * sizeof(R))))) return false;
  with_short_length(n, [&]<int points>(std::integral_constant<int, points>) {
    forward_ = short_lines<R, points, false>, backward_ = short_lines<R, points, true>;
  });
  return true;
}

template <class R>
void ShortLine<R>::through_matrix(const R* in, R* out, bool backward, R scale) const {
  alignas(widest_vector) R x[2 * most_short_points];
  const int64_t rows = matrix_.rows, columns = matrix_.columns;
  const R* const w = twiddles_.data();
  const auto with_lanes = [V = matrix_.lanes](auto body) {
    return [=]<int N, int bytes> {
      if constexpr (8 * sizeof(R) <= bytes && N >= 8)
        if (V == 8) return body.template operator()<N, 8 * sizeof(R)>();
      if constexpr (4 * sizeof(R) <= bytes) body.template operator()<N, 4 * sizeof(R)>();
    };
  };
  R* const numbers = x;
  with_radix(MatrixRadices{}, rows, with_lanes([=]<int N, int bytes> {
               ShortLoops<R, bytes>::template matrix_columns<N>(in, columns, backward, as_pairs<bytes>(w),
                                                                as_pairs<bytes>(numbers));
             }));
  with_radix(MatrixRadices{}, columns, with_lanes([=]<int N, int bytes> {
               using Way = ShortLoops<R, bytes>;
               if (backward) Way::template matrix_rows<N, true>(as_pairs<bytes>(numbers), rows, out, scale);
               else Way::template matrix_rows<N, false>(as_pairs<bytes>(numbers), rows, out, scale);
             }));
}

#define INSTANTIATE(R)                                                                                      \
  template bool Stages<R>::in_one_step() const;                                                             \
  template int64_t Stages<R>::in_registers(const Lines<const R>&, const Lines<R>&, int64_t, bool, R) const; \
  template void Stages<R>::one_by_one(const Lines<const R>&, const Lines<R>&, int64_t, bool, R) const;      \
  template class ShortLine<R>;
INSTANTIATE(float)
INSTANTIATE(double)
#undef INSTANTIATE

}  // namespace ozr::fft
