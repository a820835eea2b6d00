// Where the element of largest or smallest magnitude is, counted from 1. Threads search a slice each; the caller
// compares their winners in the vector itself. The first element that is no number beats all others.
#include <bit>
#include <cmath>
#include <limits>

#include "blas/level1/frame.h"
#include "common/builds.h"
#include "common/vectors.h"
#include "common/work.h"

namespace ozr::blas {
namespace {

template <class T>
real_t<T> magnitude(const T& x) {
  return std::abs(std::real(x)) + (is_complex<T> ? std::abs(std::imag(x)) : 0);
}

// The bits of a magnitude are ordered as magnitudes are, and NaN comes above infinity. Vectors are searched for the
// largest rank, which for the smallest magnitude counts down from infinity: a rank above that always belongs to a NaN.
template <class R>
using Bits = std::conditional_t<sizeof(R) == 8, int64_t, int32_t>;
template <class R>
constexpr Bits<R> infinity = std::bit_cast<Bits<R>>(std::numeric_limits<R>::infinity());
template <class R>
constexpr Bits<R> without_sign = std::numeric_limits<Bits<R>>::max();

struct Largest {
  template <class R>
  static bool keeps(R best, R next) {
    return best >= next;
  }
  template <class R, class V>
  static V ranks(V bits) {
    return bits;
  }
};
struct Smallest {
  template <class R>
  static bool keeps(R best, R next) {
    return best <= next;
  }
  template <class R, class V>
  static V ranks(V bits) {
    return (infinity<R> - bits) & without_sign<R>;
  }
};

// The best of `count` elements, which are x[at(0)], x[at(1)] .... The first NaN wins.
template <class Extreme, class T, class At>
int64_t search_one_by_one(int64_t count, const T* x, At at) {
  int64_t found = 0;
  real_t<T> best = magnitude(x[at(0)]);
  const auto keeps = [&](int64_t i) { return Extreme::keeps(best, magnitude(x[at(i)])); };
  for (int64_t i = 1; i < count; ++i) {
    while (i + 4 <= count && keeps(i) && keeps(i + 1) && keeps(i + 2) && keeps(i + 3)) i += 4;
    if (i == count || keeps(i)) continue;
    if (best != best) break;
    best = magnitude(x[at(i)]);
    found = i;
  }
  return found;
}

template <class V>
V larger(const V& a, const V& b) {
  return a > b ? a : b;
}
template <int step, class V>
auto largest_lane(const V& v) {
  if constexpr (step == 0) return v[0];
  else return largest_lane<step / 2>(larger(v, simd::shuffle(v, v, [](int lane) { return lane ^ step; })));
}

template <int bytes, class Extreme, class T>
auto ranks_at(const T* x) {
  using R = real_t<T>;
  using Sizes = simd::Vector<R, bytes>;
  using Ranks = simd::Indices<R, bytes>;
  Ranks bits = (Ranks)Sizes(vector_at<bytes>(reinterpret_cast<const R*>(x))) & without_sign<R>;
  if constexpr (is_complex<T>) {
    const Sizes parts = (Sizes)bits;
    bits = (Ranks)(parts + simd::shuffle(parts, parts, [](int lane) { return lane ^ 1; }));
  }
  return Extreme::template ranks<R>(bits);
}

// The largest rank among n elements that fill a vector at least.
template <int bytes, class Extreme, class T>
auto largest_rank(int64_t n, const T* x) {
  constexpr int64_t lanes = bytes / sizeof(T);
  auto a = ranks_at<bytes, Extreme>(x + n - lanes), b = a, c = a, d = a;
  int64_t i = 0;
  for (; i + 4 * lanes <= n; i += 4 * lanes) {
    a = larger(a, ranks_at<bytes, Extreme>(x + i));
    b = larger(b, ranks_at<bytes, Extreme>(x + i + lanes));
    c = larger(c, ranks_at<bytes, Extreme>(x + i + 2 * lanes));
    d = larger(d, ranks_at<bytes, Extreme>(x + i + 3 * lanes));
  }
  for (; i + lanes <= n; i += lanes) a = larger(a, ranks_at<bytes, Extreme>(x + i));
  return largest_lane<bytes / sizeof(real_t<T>) / 2>(larger(larger(a, b), larger(c, d)));
}

// Finds the block with the best element, the vector and the element.
template <int bytes, class Extreme, class T>
int64_t search_vectors(int64_t n, const T* x) {
  constexpr int64_t lanes = bytes / sizeof(T), block = 8 * lanes;
  Bits<real_t<T>> best = -1;
  int64_t found = 0;
  for (int64_t next = 0; next < n && best <= infinity<real_t<T>>; next += block) {
    const int64_t first = std::min(next, n - lanes);
    const auto rank = largest_rank<bytes, Extreme>(std::min(block, n - first), x + first);
    if (rank > best) best = rank, found = first;
  }
  best = std::min(best, infinity<real_t<T>> + 1);  // the first NaN, not that with the largest bits
  while (found + lanes < n && largest_rank<bytes, Extreme>(lanes, x + found) < best) found += lanes;
  return found + search_one_by_one<Extreme>(std::min(lanes, n - found), x + found, [](int64_t i) { return i; });
}

constexpr int64_t tiny = 20;  // elements; more than a vector holds

template <class Extreme, class T>
int64_t search_slice(int64_t n, const T* x, int64_t incx) {
  if (incx != 1 || n <= tiny) return search_one_by_one<Extreme>(n, x, [=](int64_t i) { return i * incx; });
  return with_vectors([=]<int bytes> { return search_vectors<bytes, Extreme>(n, x); });
}

template <class Extreme, class T>
int64_t search(const char* routine, ozr_in n, const T* x, ozr_in incx) {
  constexpr int64_t stack_winners = 512;
  if (*n < 1 || *incx <= 0) return 0;
  if (*n == 1) return 1;  // x may be null
  const int64_t threads = vector_threads(*n, 2 * threshold<T>);
  if (threads <= 1) return 1 + search_slice<Extreme>(*n, x, *incx);
  int64_t on_stack[stack_winners], *winners = on_stack;
  WorkArray<int64_t> on_heap;
  if (threads > stack_winners) {
    on_heap = WorkArray<int64_t>(threads);
    if (on_heap.missing(routine)) return 1 + search_slice<Extreme>(*n, x, *incx);
    winners = on_heap.data();
  }
  OZR_ROAD("blas.level1.search");
  const int ran = on_slices(*n, threads, {core::Elements::vector(*n, x, *incx)}, [&](Range r, Team team) {
    winners[team.rank] = r.first + search_slice<Extreme>(r.count, x + r.first * *incx, *incx);
  });
  return 1 + winners[search_one_by_one<Extreme>(ran, x, [=](int64_t i) { return winners[i] * *incx; })];
}

}  // namespace

#define EXPORT_AS(name, Extreme, T)                                               \
  extern "C" OZR_API int64_t ozr_blas_##name(ozr_in n, const T* x, ozr_in incx) { \
    return search<Extreme>("ozr_blas_" #name, n, x, incx);                        \
  }
#define EXPORT(p, T) EXPORT_AS(i##p##amax, Largest, T) EXPORT_AS(i##p##amin, Smallest, T)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::blas
