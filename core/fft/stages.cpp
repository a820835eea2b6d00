/*
 * Transforms lines that share the vector lanes, one line to a lane, by a chain of butterfly
 * stages. prepare splits the length into radices and tabulates the twiddle factors and the places
 * of the scrambled results. Then start loads a group or lets the first stage read it, run_inner
 * works in place, and finish puts the results in order, scales and writes them. FoldedLine spreads
 * a single line over the lanes and leaves the shorter rest to the same stages. The butterflies
 * know one direction: for backward transforms, real and imaginary parts change places on entry and
 * again on exit.
 */
#include "core/fft/stages.h"

#include <algorithm>

#include "core/fft/loops.h"

namespace ozr::fft {
namespace {

// The last stage has no twiddle factors, which leaves it the registers for a larger radix.
using InnerRadices = std::integer_sequence<int, 8, 4, 2, 3, 5, 7, 11, 13>;
using LastRadices = std::integer_sequence<int, 16, 8, 4, 2, 10, 3, 5, 7, 11, 13, 1>;
using ShortLengths = std::integer_sequence<int, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

// Radices in the order of the stages; gives their number.
int factorize(int64_t n, int* radices) {
  int count = 0, twos = __builtin_ctzll(n), last = 0;
  const int64_t prime = large_factor(n);
  // A last radix of 16 takes four twos and leaves a multiple of three, thus only eights: 128
  // becomes 8, 16 and 48 becomes 3, 16. Where that doesn't fit, 10 can take a two with a five: 60
  // becomes 2, 3, 10.
  if (twos % 3 == 1 && twos > 1) last = 16;
  else if (twos % 3 != 0 && n % 10 == 0) last = 10;
  // Overrides the choice above, since only the last stage has a loop for a large prime: 272
  // becomes 2, 8, 17.
  if (prime > 1) last = static_cast<int>(prime);
  if (last) n /= last;
  for (int radix : {8, 4, 2, 3, 5, 7, 11, 13})
    for (; n >= radix && n % radix == 0; n /= radix) radices[count++] = radix;
  // Ascending, so that the largest radix comes last if none was set aside: 32 gives 8, 4 and thus
  // 4, 8.
  std::sort(radices, radices + count);
  // Length 1 gets a single stage of radix 1, so there is a last stage for every length.
  if (last || count == 0) radices[count++] = std::max(last, 1);
  return count;
}

// How numbers lie in memory: with their parts joined, which the lanes take in order or quickly, or apart.
enum class Order { joined, quick, parted };

template <class R, int bytes>
struct Loops {
  using P = Pair<R, bytes>;
  static constexpr int V = bytes / sizeof(R);

  // Result 0 has the factor 1, so a butterfly uses N - 1 entries of `w`. The callers' steps
  // through the twiddles rely on this.
  template <int N>
  static void twiddled(P* a, const std::complex<R>* w, P* to, int64_t apart) {
    butterfly<N>(a);
    to[0] = a[0];
#pragma GCC unroll 16
    for (int k = 1; k < N; ++k) to[k * apart] = a[k] * w[k - 1];
  }

  // Quick order permutes the lanes. That does no harm while all lanes are treated alike, but the
  // results must be written by the matching quick store.
  template <int N, Order order>
  static void read(const R* from, int64_t step, int64_t imaginary, bool swap, P* a) {
#pragma GCC unroll 16
    for (int k = 0; k < N; ++k)
      if constexpr (order == Order::parted)
        a[k].re = vector_at<bytes>(from + k * step), a[k].im = vector_at<bytes>(from + k * step + imaginary);
      else a[k] = order == Order::quick ? quickly_parted<bytes>(from + k * step) : parted<bytes>(from + k * step);
    if (swap) exchange_parts<N>(a);
  }

  template <int N, Order order>
  static void first(const R* in, int64_t stride, int64_t imaginary, bool swap, int64_t apart, const std::complex<R>* w,
                    P* x) {
    // The N inputs of a butterfly lie `apart` points from each other, and so do its results in
    // `x`. This leaves N independent parts of `apart` numbers for the next stage.
    for (int64_t p = 0; p < apart; ++p, w += N - 1) {
      P a[N];
      read<N, order>(in + p * stride, apart * stride, imaginary, swap, a);
      twiddled<N>(a, w, x + p, apart);
    }
  }

  template <int N>
  static void inner(P* x, int64_t n, int64_t apart, const std::complex<R>* twiddles) {
    // `n` may be any whole number of blocks of N * apart numbers, so one call can serve a part of
    // a line or several lines in a row.
    for (const P* const end = x + n; x < end; x += N * apart)
      for (int64_t p = 0; p < apart; ++p) {
        P a[N];
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) a[k] = x[p + k * apart];
        twiddled<N>(a, twiddles + p * (N - 1), x + p, apart);
      }
  }

  // Lines of one butterfly, which fill the lanes already.
  template <int N>
  static void whole(const GroupLines<const R>& in, const GroupLines<R>& out, int64_t lines) {
    for (int64_t done = 0, row; done < lines; done += row) {
      // Stepping by `distance` holds only within a row, so each run ends with the narrower one and
      // the operators find the next start.
      row = std::min({lines - done, in.width, out.width});
      Lines<const R> from = in[done];
      Lines<R> to = out[done];
      for (int64_t l = 0; l < row; ++l, from.at += in.distance, to.at += out.distance) {
        P a[N];
        read<N, Order::parted>(from.at, from.stride, from.imaginary, false, a);
        butterfly<N>(a);
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) {
          vector_at<bytes>(to.at + k * to.stride) = a[k].re;
          vector_at<bytes>(to.at + k * to.stride + to.imaginary) = a[k].im;
        }
      }
    }
  }

  // put(j, result j). N is 0 for a large prime.
  template <int N, class Put>
  static void last(P* x, const int64_t* places, int64_t butterflies, int64_t radix, const R* roots, Put put) {
    if constexpr (N == 0) return last_prime(x, places, butterflies, radix, roots, put);
    else
      for (int64_t q = 0; q < butterflies; ++q) {
        P a[N];
#pragma GCC unroll 16
        // The inputs are neighbours by now, but the butterflies lie scrambled. For 60 = 2 * 3 *
        // 10, butterfly 1 reads numbers 30 to 39 and gives the results 1, 7, 13 up to 55.
        for (int k = 0; k < N; ++k) a[k] = x[places[q] + k];
        butterfly<N>(a);
#pragma GCC unroll 16
        for (int k = 0; k < N; ++k) put(q + k * butterflies, a[k]);
      }
  }

  // The same for a large prime, by sums over all numbers. Of each pair of opposite ones their sum gives the parts that
  // two opposite results share, and their difference the others.
  template <class Put>
  static void last_prime(P* x, const int64_t* places, int64_t butterflies, int64_t prime, const R* roots, Put put) {
    const int64_t half = prime / 2;
    // Each result pair in progress keeps four vectors in registers, the two parts of `u` and of
    // `v`, so fewer registers allow fewer pairs at once.
    constexpr int at_once = vector_registers<bytes> == 32 ? 4 : 2;
    for (int64_t q = 0; q < butterflies; ++q) {
      P* const a = x + places[q];
      P all = a[0];
      for (int64_t j = 1; j <= half; ++j) {
        const P low = a[j], high = a[prime - j];
        // Overwrites the inputs, which nobody needs afterwards; a[0] stays as it is, because each
        // u below starts from it.
        a[j] = low + high, a[prime - j] = low - high;
        all = all + a[j];
      }
      const auto results = [=]<int count>(std::integral_constant<int, count>, int64_t k) {
        P u[count], v[count];
#pragma GCC unroll 4
        for (int i = 0; i < count; ++i) u[i] = a[0], v[i] = P(simd::Vector<R, bytes>{}, simd::Vector<R, bytes>{});
        // Row k of the table, with `half` pairs of cosine and sine; row k + i begins 2 * i * half
        // reals later.
        const R* w = roots + 2 * (k - 1) * half;
        for (int64_t j = 1; j <= half; ++j, w += 2) {
          const P sum = a[j], difference = a[prime - j];
#pragma GCC unroll 4
          for (int i = 0; i < count; ++i) {
            u[i] = u[i] + sum * w[2 * i * half];
            v[i] = v[i] + difference * w[2 * i * half + 1];
          }
        }
#pragma GCC unroll 4
        for (int i = 0; i < count; ++i) {
          const P turned = minus_i(v[i]);
          put(q + (k + i) * butterflies, u[i] + turned);
          put(q + (prime - k - i) * butterflies, u[i] - turned);
        }
      };
      int64_t k = 1;
      // For the prime 19, half is 9: four at a time this takes k = 1 to 4 and 5 to 8, and the loop
      // below takes 9 alone.
      for (; k + at_once <= half + 1; k += at_once) results(std::integral_constant<int, at_once>{}, k);
      for (; k <= half; ++k) results(std::integral_constant<int, 1>{}, k);
      put(q, all);
    }
  }

  // Lanes hold V neighbours of the line for the butterfly, and its V results afterwards.
  static OZR_INLINE void fold_square(const R* in, int64_t apart, bool swap, const P* w, P* x) {
    // a[k] holds V neighbours from the k-th of V equal parts of the line. The turn at the end
    // moves result k of each butterfly into lane k, where it belongs to a transform of its own.
    P a[V];
    read<V, Order::quick>(in, apart, 1, swap, a);
    butterfly<V>(a);
#pragma GCC unroll 16
    for (int k = 1; k < V; ++k) a[k] = a[k] * w[k - 1];
    turn(a, [=](int l, const P& number) { x[l] = number; });
  }

  // The last square may overlap.
  static void fold(const R* in, int64_t m, bool swap, const P* w, P* x, const R* next_line) {
    for (int64_t next = 0; next < m; next += V, w += V - 1) {
      // With V = 8 and m = 12 the squares begin at 0 and 4. Points 4 to 7 are computed twice,
      // harmlessly, as `in` isn't changed; the twiddles of the last square must be those from m -
      // V on. Needs m >= V.
      const int64_t p = std::min(next, m - V);
      if (next_line)
        for (int i = 0; i < 2 * V * V; i += 64 / sizeof(R)) __builtin_prefetch(next_line + 2 * V * p + i);
      fold_square(in + 2 * p, 2 * m, swap, w, x + p);
    }
  }
};

// A radix without a butterfly of its own reaches the body as N = 0, the sign for a large prime.
template <int least = 16, class Body>
void with_last_radix(int radix, Body body) {
  if (contains(LastRadices{}, radix)) with_radix<least>(LastRadices{}, radix, body);
  else with_vectors<least>([&]<int bytes> { body.template operator()<0, bytes>(); });
}

template <class R>
void run_first(const Lines<const R>& in, bool swap, bool quick, int radix, int64_t apart,
               const std::complex<R>* twiddles, R* x) {
  with_radix<32>(InnerRadices{}, radix, [&]<int N, int bytes> {
    const auto run = [&]<Order order>(std::integral_constant<Order, order>) {
      Loops<R, bytes>::template first<N, order>(in.at, in.stride, in.imaginary, swap, apart, twiddles,
                                                as_pairs<bytes>(x));
    };
    if (!in.side_by_side()) run(std::integral_constant<Order, Order::parted>());
    else if (quick) run(std::integral_constant<Order, Order::quick>());
    else run(std::integral_constant<Order, Order::joined>());
  });
}

template <class R>
void run_between(int radix, int64_t apart, const std::complex<R>* twiddles, R* x, int64_t numbers) {
  with_radix(InnerRadices{}, radix, [&]<int N, int bytes> {
    Loops<R, bytes>::template inner<N>(as_pairs<bytes>(x), numbers, apart, twiddles);
  });
}

// The parts of the results lie apart.
template <class R>
void run_last(R* x, const int64_t* places, int64_t butterflies, int radix, const R* roots, R* re, R* im, int64_t stride,
              R scale) {
  with_last_radix(radix, [&]<int N, int bytes> {
    Loops<R, bytes>::template last<N>(as_pairs<bytes>(x), places, butterflies, radix, roots,
                                      [=](int64_t j, const Pair<R, bytes>& a) {
                                        vector_at<bytes>(re + j * stride) = a.re * scale;
                                        vector_at<bytes>(im + j * stride) = a.im * scale;
                                      });
  });
}

}  // namespace

template <class R>
bool Stages<R>::prepare(const UnitRoots<R>& roots) {
  int64_t n = roots.length();
  // As many as there are stages: a positive 64-bit length has at most 62 prime factors.
  int radices[std::extent_v<decltype(stages_)>];
  count_ = factorize(n, radices);
  const int64_t butterflies = n / radices[count_ - 1];
  if (count_ > 1) {
    twiddles_ = WorkArray<Complex>(n);
    places_ = WorkArray<int64_t>(butterflies);
    if (!twiddles_ || !places_) return false;
  }
  n_ = n;
  if (const int64_t prime = large_factor(n), half = prime / 2; prime > 1) {
    prime_roots_ = WorkArray<R>(2 * half * half);
    if (!prime_roots_) return false;
    for (int64_t k = 1; k <= half; ++k)
      for (int64_t j = 1, product = 0; j <= half; ++j) {
        // Adding keeps the product of j and k below the prime without a division: for 17 and k = 5
        // it runs 5, 10, 15, 3.
        product += product + k < prime ? k : k - prime;  // modulo the prime
        const Complex w = roots[product * (n / prime)];
        R* const to = prime_roots_.data() + 2 * ((k - 1) * half + j - 1);
        to[0] = w.real(), to[1] = -w.imag();
      }
  }
  Complex* w = twiddles_.data();
  for (int64_t s = 0, step = 1; s < count_; step *= radices[s++]) {
    stages_[s] = {radices[s], n / radices[s], w};
    // The last stage gets no factors. The others use n minus the last radix in all, so n entries
    // suffice: for 60, 30 * 1 + 10 * 2 = 50.
    for (int64_t p = 0; p < stages_[s].apart && s + 1 < count_; ++p)
      for (int k = 1; k < radices[s]; ++k) *w++ = roots[p * k * step];
    n /= radices[s];
  }
  // The lowest digit of a result's index is the highest of its place.
  for (int64_t q = 0; q < butterflies && places_; ++q) {
    places_[q] = 0;
    // For 60 = 2 * 3 * 10 the stages are 30, 10 and 1 apart, and the places become 0, 30, 10, 40,
    // 20, 50.
    for (int64_t s = 0, digits = q; digits > 0; digits /= radices[s++])
      places_[q] += digits % radices[s] * stages_[s].apart;
  }
  return true;
}

// The stages from `first` on, but for the last. Each part that a stage leaves is finished while it is in the cache.
template <class R>
void Stages<R>::run_inner(int first, R* x) const {
  constexpr int64_t in_cache = 16384 / sizeof(R);
  // The block that the stage before worked on, or the whole line at the start.
  const int64_t n = first ? stages_[first - 1].radix * stages_[first - 1].apart : n_;
  const auto run = [](const Stage& s, R* part, int64_t numbers) {
    run_between(s.radix, s.apart, s.twiddles, part, numbers);
  };
  if (first >= count_ - 1) return;
  // Stage by stage if the block fits into 16 KB or has just one stage left; otherwise depth first,
  // below.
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
  const int radix = stages_[count_ - 1].radix;
  const int64_t butterflies = n_ / radix, *const places = this->places();
  const bool full = count == lanes<R>();
  const R* const roots = prime_roots_.data();
  // `quick` may be set only where this branch is taken, since the code after it doesn't restore
  // the order of the lanes.
  if (full && out.side_by_side() && has_avx2())
    return with_last_radix<32>(radix, [&]<int N, int bytes> {
      const auto run = [&]<bool swapped, bool quickly>(std::bool_constant<swapped>, std::bool_constant<quickly>) {
        Loops<R, bytes>::template last<N>(
            as_pairs<bytes>(x), places, butterflies, radix, roots, [=](int64_t j, const Pair<R, bytes>& a) {
              const Pair<R, bytes> value = (swapped || (!quickly && swap) ? Pair<R, bytes>{a.im, a.re} : a) * scale;
              R* const to = out.at + j * out.stride;
              quickly ? put_quickly_joined(to, value) : put_joined(to, value);
            });
      };
      const std::true_type yes;
      const std::false_type no;
      if (!quick) run(no, no);
      else swap ? run(yes, yes) : run(no, yes);
    });
  // Parts that lie side by side can take the results at once, too.
  const bool directly = full && out.distance == 1;
  // Otherwise the results gather in the second half of the work memory, and only the `count` lanes
  // in use are stored from there.
  const Lines<R> to = directly ? out : Group<R>::as_lines(x + Group<R>::reals(n_));
  R *const re = to.at + (swap ? to.imaginary : 0), *const im = to.at + (swap ? 0 : to.imaginary);
  run_last(x, places, butterflies, radix, roots, re, im, to.stride, scale);
  if (!directly) Group<R>::store(to.at, n_, count, out, false, R(1));
}

template <class R>
void Stages<R>::start(Lines<const R> in, int64_t count, bool swap, bool quick, R* x) const {
  // Parts are swapped once, by whichever reads the lines. If the first stage did, run_inner goes
  // on from stage 1.
  const bool read = reads(in, count);
  if (read) run_first(in, swap, quick, stages_[0].radix, stages_[0].apart, stages_[0].twiddles, x);
  else Group<R>::load(in, n_, count, x, swap);
  run_inner(read, x);
}

template <class R>
void Stages<R>::transform(const GroupLines<const R>& in, const GroupLines<R>& out, int64_t lines, R* work) const {
  if (has_avx2() && n_ <= 16)
    return with_radix<32>(ShortLengths{}, static_cast<int>(n_),
                          [&]<int N, int bytes> { Loops<R, bytes>::template whole<N>(in, out, lines); });
  const int64_t at_once = lines_at_once();
  const bool read = count_ > 1;
  for (int64_t first = 0, count; first < lines; first += count) {
    // A batch is read completely before its results are written, but the next one only afterwards.
    // Results must therefore not cover lines still to be read.
    count = std::min(at_once, lines - first);
    for (int64_t l = 0; l < count; ++l) {
      R* const x = work + l * Group<R>::reals(n_);
      if (read) run_first(in[first + l], false, false, stages_[0].radix, stages_[0].apart, stages_[0].twiddles, x);
      else Group<R>::load(in[first + l], n_, lanes<R>(), x, false);
    }
    for (int s = read; s < count_ - 1; ++s)
      run_between(stages_[s].radix, stages_[s].apart, stages_[s].twiddles, work, count * n_);
    const int radix = stages_[count_ - 1].radix;
    for (int64_t l = 0; l < count; ++l) {
      const Lines<R> to = out[first + l];
      run_last(work + l * Group<R>::reals(n_), places(), n_ / radix, radix, prime_roots_.data(), to.at,
               to.at + to.imaginary, to.stride, R(1));
    }
  }
}

template <class R>
bool FoldedLine<R>::prepare(const UnitRoots<R>& roots) {
  // These come first: if they fail, the length of `rest_` remains 0 and the object counts as
  // unprepared.
  twiddles_ = fold_twiddles(roots, lanes<R>(), lanes<R>(), quick_element<R>(vector_bytes()));
  return twiddles_ && rest_.prepare(roots.length() / lanes<R>());
}

template <class R>
void FoldedLine<R>::transform(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, R* work) const {
  const int64_t V = lanes<R>();
  // The first stage reads too many short streams for the processor to foresee. Within the cache, hints only cost.
  const bool from_memory = count * Group<R>::reals(rest_.length()) * sizeof(R) > (2 << 20);
  for (int64_t l = 0; l < count; ++l) {
    const R* const next = from_memory && l + 1 < count ? in.from(l + 1).at : nullptr;
    with_vectors<32>([&]<int bytes> {
      Loops<R, bytes>::fold(in.from(l).at, rest_.length(), backward, as_pairs<bytes>(twiddles_.data()),
                            as_pairs<bytes>(work), next);
    });
    rest_.run_inner(0, work);
    // Result j of lane k is number j * V + k of the line, so a vector of results is contiguous:
    // with V = 4, j = 3 and k = 1 it is number 13. As finish writes directly, `work` needs no
    // second half.
    rest_.finish(work, {out.from(l).at, 2 * V, 2}, V, backward, scale, true);
  }
}

// The definitions are visible only here, so another element type needs its own line.
template class Stages<float>;
template class Stages<double>;
template class FoldedLine<float>;
template class FoldedLine<double>;

}  // namespace ozr::fft
