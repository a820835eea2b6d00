// Many axpy in one call, and the direct entries, which never thread.
#include "blas/level1/frame.h"
#include "common/builds.h"
#include "common/hot_team.h"
#include "core/blas/kernels.h"
#include "ozr/blas.h"

namespace ozr::blas {
namespace {

// One group: x(i) and y(i) are the vectors of problem i. Short problems are dealt to threads; long ones run one after
// the other and thread themselves.
template <class T, class X, class Y>
void axpy_group(int64_t n, const T* alpha, X x, int64_t incx, Y y, int64_t incy, int64_t problems) {
  if (problems < 1) return;
  // Counting the call keeps many tiny problems from looking free: for double this is 40 elements,
  // so 1000 problems of length 10 count as 50000 elements rather than 10000.
  constexpr int64_t call = threshold<T> / 100;  // takes as long as so many elements
  const bool lasting = vector_threads(n, threshold<T>) > 1;
  using Axpy = void(ozr_in, const T*, const T*, ozr_in, T*, ozr_in);
  // The threading entry is used only with a team of one below, so teams don't nest; the serial
  // kernel is used when the problems themselves are dealt out.
  Axpy* const axpy = lasting ? static_cast<Axpy*>(entry::axpy) : static_cast<Axpy*>(kernel::axpy);
  const int64_t elements = problems * (n + call),
                threads = lasting ? 1 : std::min(vector_threads(elements, threshold<T>), problems);
  // Problems of a group may run at the same time and in any order, so no two of them may write the
  // same elements of y.
  run_hot_team(core::awake_threads(threads, vector_microseconds(elements, threshold<T>)), [&](Team team) {
    const Range mine = block_split(problems, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) axpy(&n, alpha, x(i), &incx, y(i), &incy);
  });
}

template <class Int, class T>
void axpy_groups(const Int* n, const T* alpha, const T* const* x, const Int* incx, T* const* y, const Int* incy,
                 Int groups, const Int* size) {
  for (Int g = 0; g < groups; ++g) {
    axpy_group(
        n[g], alpha + g, [=](int64_t i) { return x[i]; }, incx[g], [=](int64_t i) { return y[i]; }, incy[g], size[g]);
    // The pointer arrays hold the groups back to back: with sizes 3 and 2, the second group uses
    // x[3] and x[4]. Groups run one after the other.
    x += size[g];
    y += size[g];
  }
}

template <class T>
void axpy_batch(ozr_in n, const T* alpha, const T* const* x, ozr_in incx, T* const* y, ozr_in incy, ozr_in groups,
                ozr_in size, int32_t int32_arrays) {
  if (!int32_arrays) return axpy_groups(n, alpha, x, incx, y, incy, *groups, size);
  const auto narrow = [](ozr_in array) { return reinterpret_cast<const int32_t*>(array); };
  // With the flag set, every integer argument, the group count included, is read as 32 bits wide;
  // read as 64 bits, two neighbours would merge into one number.
  axpy_groups(narrow(n), alpha, x, narrow(incx), y, narrow(incy), *narrow(groups), narrow(size));
}

// Strides count elements between the starts of successive problems: with stridex 1000, problem 2
// begins at x + 2000. Length, alpha and increments are the same for all problems.
template <class T>
void axpy_batch_strided(ozr_in n, const T* alpha, const T* x, ozr_in incx, ozr_in stridex, T* y, ozr_in incy,
                        ozr_in stridey, ozr_in problems) {
  axpy_group(
      *n, alpha, [=](int64_t i) { return x + i * *stridex; }, *incx, [=](int64_t i) { return y + i * *stridey; }, *incy,
      *problems);
}

}  // namespace

// The direct names are bound to the kernel itself, so they pass on an n below 1 or an alpha of 0,
// which the threaded axpy sorts out beforehand.
#define EXPORT(p, T)                                                                                              \
  OZR_EXPORT(void, ozr_blas_##p##axpy_batch, axpy_batch<T>, ozr_in, const T*, const T* const*, ozr_in, T* const*, \
             ozr_in, ozr_in, ozr_in, int32_t)                                                                     \
  OZR_EXPORT(void, ozr_blas_##p##axpy_batch_strided, axpy_batch_strided<T>, ozr_in, const T*, const T*, ozr_in,   \
             ozr_in, T*, ozr_in, ozr_in, ozr_in)                                                                  \
  OZR_EXPORT(void, ozr_blas_##p##axpy_direct, kernel::axpy, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

#define EXPORT_DOT(p, T) \
  OZR_EXPORT(T, ozr_blas_##p##dot_direct, kernel::dot, ozr_in, const T*, ozr_in, const T*, ozr_in)
OZR_FOR_REAL(EXPORT_DOT)

}  // namespace ozr::blas
