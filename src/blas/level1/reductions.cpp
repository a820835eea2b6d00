// Dot products, sums of magnitudes and norms: the vectors are cut into slices, which threads reduce, and the caller
// merges the results in order. So they don't depend on the team that ran.
#include "blas/level1/frame.h"
#include "common/builds.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/blas/pieces.h"

namespace ozr::blas {
namespace {

// Each export hands reduce a function for one slice and a way to merge. reduce fixes the number of
// slices before a team starts, has the team fill one partial a slice, and merges them on the
// calling thread. Dot products pass through dot_in_pieces on the way to the kernel, so that long
// single precision sums are collected in double. Norms and sums of magnitudes share of_one_vector
// and differ in their kernel and merge.
constexpr int64_t stack_partials = 512;  // more of them go on the heap

// part(range) reduces one slice, merge(partials, count) makes the result of them.
template <class Part, class Merge>
auto reduce(const char* routine, int64_t n, int64_t threads, std::initializer_list<core::Elements> data, Part part,
            Merge merge) {
  const Range all{0, n};
  // One slice needs no merge, so merge gets at least two partials.
  if (threads <= 1) return part(all);
  using Partial = decltype(part(all));
  Partial on_stack[stack_partials];
  Partial* partials = on_stack;
  WorkArray<Partial> on_heap;
  if (threads > stack_partials) {
    on_heap = WorkArray<Partial>(threads);
    // From 513 slices on the partials need memory. Without it the whole range is reduced as one
    // slice, which may round differently from the merged result.
    if (on_heap.missing(routine)) return part(all);
    partials = on_heap.data();
  }
  OZR_ROAD("blas.level1.reduce");
  const core::DataCall call(threads, data);
  run_team(call.threads(), [&](Team team) {
    // Slices are shared out by team size but cut by `threads`. With 8 slices, a team of 2 still
    // computes the same 8 partials as a team of 8, only with several to a thread.
    const Range slices = block_split(threads, team.size, team.rank);
    // No slice is skipped, even an empty one, because merge reads all the partials. So part must
    // give zero for a count of zero.
    for (int64_t s = slices.first; s < slices.end(); ++s) partials[s] = part(block_split(n, threads, s, whole_lines));
  });
  return merge(partials, threads);
}

constexpr auto sum = [](const auto* partials, int64_t count) {
  // Starting from the first partial needs a count of at least 1. The additions must stay in slice
  // order, as another order can round differently.
  auto total = partials[0];
  for (int64_t i = 1; i < count; ++i) total += partials[i];
  return total;
};
// The norm kernel guards the merge against overflow as it does any vector.
constexpr auto norm = [](const auto* partials, int64_t count) {
  const int64_t one = 1;
  // The norm of the slices' norms is the norm of the whole: slices with norms 3 and 4 give sqrt(9
  // + 16) = 5. The partials are real even for complex elements.
  return kernel::nrm2(&count, partials, &one);
};

// kernel(length, x slice, y slice) gives the product of two slices.
template <class T, class Kernel>
auto dot(const char* routine, ozr_in n, const T* x, ozr_in incx, const T* y, ozr_in incy, Kernel kernel) {
  // A zero increment reads one element over and over, so there is nothing to cut into slices.
  const int64_t threads = *incx != 0 && *incy != 0 ? vector_threads(*n, threshold<T>) : 1;
  if (threads <= 1) return kernel(n, x, y);  // short ones take less time than what follows
  return reduce(
      routine, *n, threads, {core::Elements::vector(*n, x, *incx), core::Elements::vector(*n, y, *incy)},
      [&](Range r) { return kernel(&r.count, slice_base(x, *n, *incx, r), slice_base(y, *n, *incy, r)); }, sum);
}

// The kernels add up in the precision of the elements.
template <class T, class R>
R dot_in_pieces(R (*kernel)(ozr_in, const T*, ozr_in, const T*, ozr_in), int64_t n, const T* x, int64_t incx,
                const T* y, int64_t incy) {
  const int64_t piece = core::piece_of_sum(is_complex<T>, incx != 1 || incy != 1);
  // Results in double, dsdot's among them, gain nothing from a wider total, and a short sum fits
  // in one piece. Both take a single kernel call.
  if (sizeof(real_t<R>) == sizeof(double) || n <= piece) return kernel(&n, x, &incx, y, &incy);
  std::conditional_t<is_complex<R>, cdouble, double> total = 0;
  for (Range r{0, piece}; r.first < n; r.first += piece) {
    // The last piece takes what is left: 2500 elements in pieces of 1000 would give 1000, 1000 and
    // 500.
    r.count = std::min(piece, n - r.first);
    // Each piece is rounded to R by the kernel, but the pieces add up in double. Under reduce this
    // holds within a slice; the slices' results are then added in R.
    total += kernel(&r.count, slice_base(x, n, incx, r), &incx, slice_base(y, n, incy, r), &incy);
  }
  return static_cast<R>(total);
}

template <class T, class Kernel, class Merge>
real_t<T> of_one_vector(const char* routine, ozr_in n, const T* x, ozr_in incx, Kernel kernel, Merge merge) {
  if (*n < 1) return 0;
  // The threshold is twice that of dot, since one vector has half as many elements to read for the
  // same length.
  const int64_t threads = *incx != 0 ? vector_threads(*n, 2 * threshold<T>) : 1;
  return reduce(
      routine, *n, threads, {core::Elements::vector(*n, x, *incx)},
      [&](Range r) { return kernel(&r.count, slice_base(x, *n, *incx, r), incx); }, merge);
}

}  // namespace

// The length is tested before any threads or pointers come into play, so an empty product gives 0.
// The increments reach the kernel through the capture; the lambda takes only what changes from
// slice to slice.
#define EXPORT_DOT(name, op, R, T)                                                                   \
  extern "C" OZR_API R ozr_blas_##name(ozr_in n, const T* x, ozr_in incx, const T* y, ozr_in incy) { \
    if (*n < 1) return 0;                                                                            \
    return dot("ozr_blas_" #name, n, x, incx, y, incy, [&](ozr_in m, const T* xs, const T* ys) {     \
      return dot_in_pieces<T, R>(kernel::op, *m, xs, *incx, ys, *incy);                              \
    });                                                                                              \
  }
EXPORT_DOT(sdot, dot, float, float)
EXPORT_DOT(ddot, dot, double, double)
EXPORT_DOT(dsdot, dsdot, double, float)

#define EXPORT_STORED_DOT(name, op, T)                                                                              \
  extern "C" OZR_API void ozr_blas_##name(T* result, ozr_in n, const T* x, ozr_in incx, const T* y, ozr_in incy) {  \
    *result = *n < 1 ? T(0) : dot("ozr_blas_" #name, n, x, incx, y, incy, [&](ozr_in m, const T* xs, const T* ys) { \
      return dot_in_pieces<T, T>(kernel::op, *m, xs, *incx, ys, *incy);                                             \
    });                                                                                                             \
  }
EXPORT_STORED_DOT(cdotc, dotc, cfloat)
EXPORT_STORED_DOT(cdotu, dotu, cfloat)
EXPORT_STORED_DOT(zdotc, dotc, cdouble)
EXPORT_STORED_DOT(zdotu, dotu, cdouble)

// Rounded once, at the end.
extern "C" OZR_API float ozr_blas_sdsdot(ozr_in n, const float* shift, const float* x, ozr_in incx, const float* y,
                                         ozr_in incy) {
  // The float shift is added to a double, so the sum is formed in double before the cast. When n
  // is below 1 the product is 0 and the result is the shift itself.
  return static_cast<float>(*shift + ozr_blas_dsdot(n, x, incx, y, incy));
}

#define EXPORT_ONE(name, op, T, merge)                                                                           \
  extern "C" OZR_API real_t<T> ozr_blas_##name(ozr_in n, const T* x, ozr_in incx) {                              \
    return of_one_vector(                                                                                        \
        "ozr_blas_" #name, n, x, incx, [](ozr_in m, const T* xs, ozr_in inc) { return kernel::op(m, xs, inc); }, \
        merge);                                                                                                  \
  }
// Kernel and merge must match: magnitudes add up, while norms of 3 and 4 merged with sum would
// give 7 instead of 5.
EXPORT_ONE(sasum, asum, float, sum)
EXPORT_ONE(dasum, asum, double, sum)
EXPORT_ONE(scasum, asum, cfloat, sum)
EXPORT_ONE(dzasum, asum, cdouble, sum)
EXPORT_ONE(snrm2, nrm2, float, norm)
EXPORT_ONE(dnrm2, nrm2, double, norm)
EXPORT_ONE(scnrm2, nrm2, cfloat, norm)
EXPORT_ONE(dznrm2, nrm2, cdouble, norm)

}  // namespace ozr::blas
