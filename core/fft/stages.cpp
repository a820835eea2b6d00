#include "core/fft/stages.h"

#include <algorithm>

#include "core/fft/loops.h"

namespace ozr::fft {
namespace {

// The last stage has no twiddle factors, which leaves it the registers for a larger radix.
using InnerRadices = std::integer_sequence<int, 8, 4, 2, 3, 5, 7, 11, 13>;
using LastRadices = std::integer_sequence<int, 16, 8, 4, 2, 10, 3, 5, 7, 11, 13>;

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

// How the last stage writes: the parts by themselves, or side by side in either order of lanes.
enum class Parts { apart, joined, quickly_joined };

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
  static void first(const R* in, int64_t stride, bool quick, bool swap, int64_t apart, const std::complex<R>* w, P* x) {
    for (int64_t p = 0; p < apart; ++p, w += N - 1, in += stride) {
      P a[N];
      quick ? read<N, true>(in, apart * stride, swap, a) : read<N, false>(in, apart * stride, swap, a);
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

  // Numbers with exchanged parts give the results of the others in reverse, but for the first, and exchanged, too.
  template <int N, Parts parts>
  static void last(const R* x, const int64_t* places, int64_t butterflies, bool swap, R scale, Lines<R> out) {
    const R *const x_re = x + (swap ? V : 0), *const x_im = x + (swap ? 0 : V);
    const int64_t first = swap ? N * butterflies * out.stride : 0,
                  step = butterflies * (swap ? -out.stride : out.stride);
    for (int64_t q = 0; q < butterflies; ++q, out.at += out.stride) {
      const R *const re = x_re + 2 * V * places[q], *const im = x_im + 2 * V * places[q];
      P a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = {vector_at<bytes>(re + 2 * V * k), vector_at<bytes>(im + 2 * V * k)};
      butterfly<N>(a);
      put<parts>(out, out.at, a[0] * scale);
#pragma GCC unroll 16
      for (int k = 1; k < N; ++k) put<parts>(out, out.at + first + k * step, a[k] * scale);
    }
  }
  template <Parts parts>
  static OZR_INLINE void put(const Lines<R>& out, R* to, const P& number) {
    if constexpr (parts == Parts::quickly_joined) put_quickly_joined(to, number);
    else if constexpr (parts == Parts::joined) put_joined(to, number);
    else vector_at<bytes>(to) = number.re, vector_at<bytes>(to + out.imaginary) = number.im;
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

  // The last square may overlap.
  static void fold(const R* in, int64_t m, bool swap, const P* w, P* x, const R* next_line) {
    for (int64_t next = 0; next < m; next += V, w += V - 1) {
      const int64_t p = std::min(next, m - V);
      if (next_line)
        for (int i = 0; i < 2 * V * V; i += 64 / sizeof(R)) __builtin_prefetch(next_line + 2 * V * p + i);
      fold_square(in + 2 * p, 2 * m, swap, w, x + p);
    }
  }
};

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
  const bool full = count == lanes<R>(), joined = full && out.side_by_side();
  // Parts that lie side by side can take the results at once, too.
  const bool directly = joined || (full && out.distance == 1);
  const Lines<R> to = directly ? out : Group<R>::as_lines(x + Group<R>::reals(n_));
  const auto run = [=, places = places_.data(), butterflies = n_ / radix]<Parts parts> {
    with_radix(LastRadices{}, radix, [=]<int N, int bytes> {
      Loops<R, bytes>::template last<N, parts>(x, places, butterflies, swap, scale, to);
    });
  };
  if (!joined) run.template operator()<Parts::apart>();
  else if (quick) run.template operator()<Parts::quickly_joined>();
  else run.template operator()<Parts::joined>();
  if (!directly) Group<R>::store(to.at, n_, count, out, false, R(1));
}

template <class R>
void Stages<R>::start(Lines<const R> in, int64_t count, bool swap, bool quick, R* x) const {
  const bool read = reads(in, count);
  if (read)
    with_radix(InnerRadices{}, stages_[0].radix, [&]<int N, int bytes> {
      Loops<R, bytes>::template first<N>(in.at, in.stride, quick, swap, stages_[0].apart, stages_[0].twiddles,
                                         as_pairs<bytes>(x));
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

template class Stages<float>;
template class Stages<double>;
template class FoldedLine<float>;
template class FoldedLine<double>;

}  // namespace ozr::fft
