#include "core/fft/stages.h"

#include <algorithm>

namespace ozr::fft {
namespace {

// The last stage has no twiddle factors, which leaves it the registers for a larger radix.
using InnerRadices = std::integer_sequence<int, 8, 4, 2, 3, 5, 7, 11, 13>;
using LastRadices = std::integer_sequence<int, 16, 8, 4, 2, 10, 3, 5, 7, 11, 13>;
using MatrixRadices = std::integer_sequence<int, 4, 5, 7, 8, 10, 16>;

// Runs body.operator()<radix, bytes>().
template <int... N, class Body>
void with_radix(std::integer_sequence<int, N...>, int radix, Body body) {
  const auto run = [&]<int n>(std::integral_constant<int, n>) {
    with_vectors([&]<int bytes> { body.template operator()<n, bytes>(); });
    return true;
  };
  (... || (radix == N && run(std::integral_constant<int, N>{})));
}

// Radices in the order of the stages; gives their number.
int factorize(int64_t n, int* radices) {
  int count = 0, twos = __builtin_ctzll(n), last = 0;
  if (twos % 3 == 1 && twos > 1) last = 16;
  else if (twos % 3 != 0 && n % 10 == 0) last = 10;
  if (last) n /= last;
  for (int radix : {8, 4, 2, 3, 5, 7, 11, 13})
    for (; n % radix == 0; n /= radix) radices[count++] = radix;
  std::sort(radices, radices + count);
  if (last) radices[count++] = last;
  return count;
}

template <class R, int bytes>
struct Loops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  template <int N>
  static void twiddled(P* a, const std::complex<R>* w, P* to, int64_t apart) {
    butterfly<N>(a);
    to[0] = a[0];
#pragma GCC unroll 16
    for (int k = 1; k < N; ++k) to[k * apart] = a[k] * w[k - 1];
  }

  template <int N, bool quick>
  static void read(const R* from, int64_t step, bool swap, P* a) {
#pragma GCC unroll 16
    for (int k = 0; k < N; ++k) a[k] = quick ? quickly_parted<bytes>(from + k * step) : parted<bytes>(from + k * step);
    if (swap) exchange_parts<N>(a);
  }
  template <int N>
  static OZR_INLINE void exchange_parts(P* a) {
#pragma GCC unroll 16
    for (int k = 0; k < N; ++k) a[k] = {a[k].im, a[k].re};
  }

  template <int N, bool quick>
  static void first(const R* in, int64_t stride, bool swap, int64_t apart, const std::complex<R>* w, P* x) {
    for (int64_t p = 0; p < apart; ++p, w += N - 1) {
      P a[N];
      read<N, quick>(in + p * stride, apart * stride, swap, a);
      twiddled<N>(a, w, x + p, apart);
    }
  }

  template <int N>
  static void inner(P* x, int64_t n, int64_t apart, const std::complex<R>* twiddles) {
    for (const P* const end = x + n; x < end; x += N * apart)
      for (int64_t p = 0; p < apart; ++p) {
        P a[N];
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) a[k] = x[p + k * apart];
        twiddled<N>(a, twiddles + p * (N - 1), x + p, apart);
      }
  }

  // put(j, result j)
  template <int N, class Put>
  static void last(const P* x, const int64_t* places, int64_t butterflies, Put put) {
    for (int64_t q = 0; q < butterflies; ++q) {
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = x[places[q] + k];
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) put(q + k * butterflies, a[k]);
    }
  }

  // Lanes hold V neighbours of the line for the butterfly, and its V results afterwards.
  static OZR_INLINE void fold_square(const R* in, int64_t apart, bool swap, const P* w, P* x) {
    P a[V];
    read<V, true>(in, apart, swap, a);
    butterfly<V>(a);
#pragma GCC unroll 16
    for (int k = 1; k < V; ++k) a[k] = a[k] * w[k - 1];
    turn(a, [=](int l, const P& number) { x[l] = number; });
  }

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

  // The last square may overlap.
  static void fold(const R* in, int64_t m, bool swap, const P* w, P* x, const R* next_line) {
    for (int64_t next = 0; next < m; next += V, w += V - 1) {
      const int64_t p = std::min(next, m - V);
      if (next_line)
        for (int i = 0; i < 2 * V * V; i += 64 / sizeof(R)) __builtin_prefetch(next_line + 2 * V * p + i);
      fold_square(in + 2 * p, 2 * m, swap, w, x + p);
    }
  }

  // Exchanges V numbers and their lanes, both in quick order: put(l, what the lanes of element l held).
  template <class Put>
  static OZR_INLINE void turn(const P* a, Put put) {
    constexpr auto element = QuickLanes<R, bytes>::element;
    simd::Vector<R, bytes> re[V], im[V];
#pragma GCC unroll 16
    for (int l = 0; l < V; ++l) re[l] = a[element(l)].re, im[l] = a[element(l)].im;
    simd::transpose(re);
    simd::transpose(im);
#pragma GCC unroll 16
    for (int l = 0; l < V; ++l) put(element(l), P{re[l], im[l]});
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

template <class R>
auto quick_element(int bytes) {
  return bytes == 64   ? QuickLanes<R, 64>::element
         : bytes == 32 ? QuickLanes<R, 32>::element
                       : QuickLanes<R, 16>::element;
}

// Twiddle factors between the columns and the rows of a line as a matrix, for V columns at a time: the last ones may
// overlap those before. Lane l has column element(l).
template <class R>
WorkArray<R> fold_twiddles(int64_t columns, int64_t rows, int64_t V, int (*element)(int)) {
  WorkArray<R> twiddles(2 * rows * (columns + V));
  R* to = twiddles.data();
  for (int64_t next = 0; to && next < columns; next += V)
    for (int64_t k = 1; k < rows; ++k, to += 2 * V)
      for (int l = 0; l < V; ++l) {
        const std::complex<R> w = unit_root<R>((std::min(next, columns - V) + element(l)) * k, columns * rows);
        to[l] = w.real(), to[V + l] = w.imag();
      }
  return twiddles;
}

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
        Loops<R, width>::template whole<points / V, backward>(in + l * in_distance, as_pairs<width>(twiddles),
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
bool Stages<R>::prepare(int64_t n) {
  int radices[std::extent_v<decltype(stages_)>];
  count_ = factorize(n, radices);
  const int64_t butterflies = count_ ? n / radices[count_ - 1] : 0;
  twiddles_ = WorkArray<Complex>(n);
  places_ = WorkArray<int64_t>(butterflies);
  if (!twiddles_ || !places_) return false;
  n_ = n;
  Complex* w = twiddles_.data();
  for (int s = 0; s < count_; ++s) {
    stages_[s] = {radices[s], n / radices[s], w};
    for (int64_t p = 0; p < stages_[s].apart; ++p)
      for (int k = 1; k < radices[s]; ++k) *w++ = unit_root<R>(p * k, n);
    n /= radices[s];
  }
  // The lowest digit of a result's index is the highest of its place.
  for (int64_t q = 0; q < butterflies; ++q) {
    places_[q] = 0;
    for (int64_t s = 0, digits = q; digits > 0; digits /= radices[s++])
      places_[q] += digits % radices[s] * stages_[s].apart;
  }
  return true;
}

// The stages from `first` on, but for the last. Each part that a stage leaves is finished while it is in the cache.
template <class R>
void Stages<R>::run_inner(int first, R* x) const {
  constexpr int64_t in_cache = 16384 / sizeof(R);
  const int64_t n = first ? stages_[first - 1].radix * stages_[first - 1].apart : n_;
  const auto run = [](const Stage& s, R* part, int64_t numbers) {
    with_radix(InnerRadices{}, s.radix, [&]<int N, int bytes> {
      Loops<R, bytes>::template inner<N>(as_pairs<bytes>(part), numbers, s.apart, s.twiddles);
    });
  };
  if (first >= count_ - 1) return;
  if (Group<R>::reals(n) <= in_cache || first == count_ - 2) {
    for (int s = first; s < count_ - 1; ++s) run(stages_[s], x, n);
    return;
  }
  const int64_t part = stages_[first].radix * stages_[first].apart;
  for (int64_t at = 0; at < n; at += part) {
    run(stages_[first], x + Group<R>::reals(at), part);
    run_inner(first + 1, x + Group<R>::reals(at));
  }
}

template <class R>
void Stages<R>::finish(R* x, Lines<R> out, int64_t count, bool swap, R scale, bool quick) const {
  if (count_ == 0) return Group<R>::store(x, n_, count, out, swap, scale);
  const int radix = stages_[count_ - 1].radix;
  const int64_t butterflies = n_ / radix, *const places = places_.data();
  const bool full = count == lanes<R>();
  if (full && out.side_by_side())
    return with_radix(LastRadices{}, radix, [&]<int N, int bytes> {
      const auto run = [&]<bool swapped, bool quickly>(std::bool_constant<swapped>, std::bool_constant<quickly>) {
        Loops<R, bytes>::template last<N>(
            as_pairs<bytes>(x), places, butterflies, [=](int64_t j, const Pair<R, bytes>& a) {
              const Pair<R, bytes> value = (swapped ? Pair<R, bytes>{a.im, a.re} : a) * scale;
              R* const to = out.at + j * out.stride;
              quickly ? put_quickly_joined(to, value) : put_joined(to, value);
            });
      };
      const std::true_type yes;
      const std::false_type no;
      if (quick) swap ? run(yes, yes) : run(no, yes);
      else swap ? run(yes, no) : run(no, no);
    });
  // Parts that lie side by side can take the results at once, too.
  const bool directly = full && out.distance == 1;
  const Lines<R> to = directly ? out : Group<R>::as_lines(x + Group<R>::reals(n_));
  R *const re = to.at + (swap ? to.imaginary : 0), *const im = to.at + (swap ? 0 : to.imaginary);
  with_radix(LastRadices{}, radix, [&]<int N, int bytes> {
    Loops<R, bytes>::template last<N>(as_pairs<bytes>(x), places, butterflies, [=](int64_t j, const Pair<R, bytes>& a) {
      vector_at<bytes>(re + j * to.stride) = a.re * scale;
      vector_at<bytes>(im + j * to.stride) = a.im * scale;
    });
  });
  if (!directly) Group<R>::store(to.at, n_, count, out, false, R(1));
}

template <class R>
int64_t Stages<R>::in_registers(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward,
                                R scale) const {
  const int64_t V = lanes<R>(), groups = count / V, narrow = vector_bytes() > 16 && count % V >= V / 2;
  const bool columns = in.side_by_side() && out.side_by_side();
  const bool rows = in.contiguous() && out.contiguous() && n_ >= V / 2;
  if (groups + narrow == 0 || !(columns || rows)) return 0;
  const auto run = [&]<int N, int bytes>(const Lines<const R>& from, const Lines<R>& to, int64_t times) {
    using Way = Loops<R, bytes>;
    if (columns) return Way::template columns<N>(from.at, from.stride, to.at, to.stride, times, backward, scale);
    if constexpr (N >= Way::V / 2) {
      if (backward) Way::template rows<N, true>(from.at, from.distance, to.at, to.distance, times, scale);
      else Way::template rows<N, false>(from.at, from.distance, to.at, to.distance, times, scale);
    }
  };
  with_radix(LastRadices{}, stages_[0].radix, [&]<int N, int bytes> {
    run.template operator()<N, bytes>(in, out, groups);
    if constexpr (bytes > 16)
      if (narrow) run.template operator()<N, bytes / 2>(in.from(groups * V), out.from(groups * V), 1);
  });
  return groups * V + narrow * V / 2;
}

template <class R>
void Stages<R>::one_by_one(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward, R scale) const {
  with_radix(LastRadices{}, stages_[0].radix, [&]<int N, int> {
    for (int64_t l = 0; l < count; ++l) Loops<R, 16>::template single<N>(in.from(l), out.from(l), backward, scale);
  });
}

template <class R>
void Stages<R>::start(Lines<const R> in, int64_t count, bool swap, bool quick, R* x) const {
  const bool read = reads(in, count);
  if (read)
    with_radix(InnerRadices{}, stages_[0].radix, [&]<int N, int bytes> {
      const auto run = [&]<bool quickly>(std::bool_constant<quickly>) {
        Loops<R, bytes>::template first<N, quickly>(in.at, in.stride, swap, stages_[0].apart, stages_[0].twiddles,
                                                    as_pairs<bytes>(x));
      };
      quick ? run(std::true_type{}) : run(std::false_type{});
    });
  else Group<R>::load(in, n_, count, x, swap);
  run_inner(read, x);
}

template <class R>
bool FoldedLine<R>::prepare(int64_t n) {
  twiddles_ = fold_twiddles<R>(n / lanes<R>(), lanes<R>(), lanes<R>(), quick_element<R>(vector_bytes()));
  return twiddles_ && rest_.prepare(n / lanes<R>());
}

template <class R>
void FoldedLine<R>::transform(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, R* work) const {
  const int64_t V = lanes<R>();
  // The first stage reads too many short streams for the processor to foresee. Within the cache, hints only cost.
  const bool from_memory = count * Group<R>::reals(rest_.length()) * sizeof(R) > (2 << 20);
  for (int64_t l = 0; l < count; ++l) {
    const R* const next = from_memory && l + 1 < count ? in.from(l + 1).at : nullptr;
    with_vectors([&]<int bytes> {
      Loops<R, bytes>::fold(in.from(l).at, rest_.length(), backward, as_pairs<bytes>(twiddles_.data()),
                            as_pairs<bytes>(work), next);
    });
    rest_.run_inner(0, work);
    rest_.finish(work, {out.from(l).at, 2 * V, 2}, V, backward, scale, true);
  }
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
  const auto known = []<int... N>(std::integer_sequence<int, N...>, int64_t radix) { return (... || (radix == N)); };
  for (int64_t V = 4; V <= std::min<int64_t>(8, lanes<R>()); V *= 2)
    for (int64_t rows = V; rows * V <= n; ++rows) {
      const int64_t columns = n / rows;
      if (n % rows || !known(MatrixRadices{}, rows) || !known(MatrixRadices{}, columns)) continue;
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
               Loops<R, bytes>::template matrix_columns<N>(in, columns, backward, as_pairs<bytes>(w),
                                                           as_pairs<bytes>(numbers));
             }));
  with_radix(MatrixRadices{}, columns, with_lanes([=]<int N, int bytes> {
               using Way = Loops<R, bytes>;
               if (backward) Way::template matrix_rows<N, true>(as_pairs<bytes>(numbers), rows, out, scale);
               else Way::template matrix_rows<N, false>(as_pairs<bytes>(numbers), rows, out, scale);
             }));
}

template class Stages<float>;
template class Stages<double>;
template class FoldedLine<float>;
template class FoldedLine<double>;
template class ShortLine<float>;
template class ShortLine<double>;

}  // namespace ozr::fft
