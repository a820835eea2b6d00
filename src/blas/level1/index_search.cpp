// Where the element of largest or smallest magnitude is, counted from 1. Threads search a slice each; the caller
// compares their winners in the vector itself. The first element that is no number beats all others.
#include <cmath>

#include "blas/level1/frame.h"
#include "common/builds.h"
#include "common/work.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

template <class T>
real_t<T> magnitude(const T& x) {
  return std::abs(std::real(x)) + (is_complex<T> ? std::abs(std::imag(x)) : 0);
}

struct Largest {
  template <class R>
  static bool better(R a, R b) {
    return a > b;
  }
  template <class T>
  static int64_t kernel(ozr_in n, const T* x, ozr_in incx) {
    return kernel::iamax(n, x, incx);
  }
};
struct Smallest {
  template <class R>
  static bool better(R a, R b) {
    return a < b;
  }
  template <class T>
  static int64_t kernel(ozr_in n, const T* x, ozr_in incx) {
    return kernel::iamin(n, x, incx);
  }
};

template <class R>
OZR_HOT bool all_are_numbers(int64_t n, const R* x) {
  int64_t others = 0;
  for (int64_t i = 0; i < n; ++i) others += x[i] != x[i];
  return others == 0;
}
template <class T>
bool all_are_numbers(int64_t n, const T* x, int64_t incx) {
  using R = real_t<T>;
  if (incx == 1) return all_are_numbers<R>(n * (sizeof(T) / sizeof(R)), reinterpret_cast<const R*>(x));
  for (int64_t i = 0; i < n; ++i)
    if (std::isnan(magnitude(x[i * incx]))) return false;
  return true;
}

// The kernels know no such rule, so each block is looked through first, which brings it into the cache.
template <class Extreme, class T>
int64_t search_slice(int64_t n, const T* x, int64_t incx) {
  constexpr int64_t block = 16384 / sizeof(T);
  const auto at = [&](int64_t position) { return magnitude(x[(position - 1) * incx]); };
  int64_t best = 1;
  for (int64_t first = 0; first < n; first += block) {
    const int64_t count = std::min(block, n - first);
    const T* const part = x + first * incx;
    if (!all_are_numbers(count, part, incx))
      for (int64_t i = first + 1;; ++i)
        if (std::isnan(at(i))) return i;
    const int64_t found = first + Extreme::kernel(&count, part, &incx);
    if (first == 0 || Extreme::better(at(found), at(best))) best = found;
  }
  return best;
}

// The best of the positions winners[0 .. count-1]. A winner that is no number decides at once.
template <class Extreme, class T>
int64_t merge(const int64_t* winners, int count, const T* x, int64_t incx) {
  const auto at = [&](int64_t position) { return magnitude(x[(position - 1) * incx]); };
  int64_t best = winners[0];
  for (int i = 0; i < count; ++i) {
    if (std::isnan(at(winners[i]))) return winners[i];
    if (Extreme::better(at(winners[i]), at(best))) best = winners[i];
  }
  return best;
}

template <class Extreme, class T>
int64_t search(const char* routine, ozr_in n, const T* x, ozr_in incx) {
  constexpr int64_t tiny = 20, stack_winners = 512;
  if (*n < 1 || *incx <= 0) return 0;
  if (*n == 1) return 1;
  if (*n <= tiny) {
    int64_t best = 0;
    for (int64_t i = 0; i < *n; ++i) {
      if (std::isnan(magnitude(x[i * *incx]))) return i + 1;
      if (Extreme::better(magnitude(x[i * *incx]), magnitude(x[best * *incx]))) best = i;
    }
    return best + 1;
  }
  const int64_t threads = vector_threads(*n, 2 * threshold<T>);
  if (threads <= 1) return search_slice<Extreme>(*n, x, *incx);
  int64_t on_stack[stack_winners], *winners = on_stack;
  WorkArray<int64_t> on_heap;
  if (threads > stack_winners) {
    on_heap = WorkArray<int64_t>(threads);
    if (on_heap.missing(routine)) return search_slice<Extreme>(*n, x, *incx);
    winners = on_heap.data();
  }
  OZR_ROAD("blas.level1.search");
  const int ran = on_slices(*n, threads, [&](Range r, Team team) {
    winners[team.rank] = r.first + search_slice<Extreme>(r.count, x + r.first * *incx, *incx);
  });
  return merge<Extreme>(winners, ran, x, *incx);
}

}  // namespace

#define EXPORT_AS(name, Extreme, T)                                               \
  extern "C" OZR_API int64_t ozr_blas_##name(ozr_in n, const T* x, ozr_in incx) { \
    return search<Extreme>("ozr_blas_" #name, n, x, incx);                        \
  }
#define EXPORT(p, T) EXPORT_AS(i##p##amax, Largest, T) EXPORT_AS(i##p##amin, Smallest, T)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::blas
