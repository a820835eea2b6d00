// Band matrices and rank-1 updates with vectors of any length. The published routines copy vectors whose elements lie
// apart into a work buffer, and write on past its end: a matrix with longer ones is cut in two until they fit.
// Reflectors of published LAPACK need this too.
#include <algorithm>
#include <cstring>

#include "common/builds.h"
#include "common/letters.h"
#include "common/splits.h"
#include "common/switches.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

namespace {

using namespace ozr;
using core::call_published;

template <class T>
bool fits_buffer(int64_t elements, ozr_in incx, ozr_in incy) {
  return (*incx == 1 && *incy == 1) || elements <= ozr_core_switches()->vector_buffer / int64_t{sizeof(T)};
}

// Whether a published routine takes the arguments of this call. It reports them if not.
template <class Call>
bool accepted(const Call& call) {
  core::reported_argument() = 0;
  call();
  return core::reported_argument() == 0;
}

// The published routines take more letters than N, T and C.
bool transposes(ozr_letter trans) { return std::strchr("TCUDtcud", *trans); }

// y += alpha * op(A) * x for a band matrix A.
template <class T>
struct BandProduct {
  ozr_letter trans;
  int64_t m, n, below, above;  // rows and columns of A, and its diagonals beside the main one
  T alpha;
  const T* a;
  ozr_in lda;
  const T* x;
  ozr_in incx;
  T* y;
  ozr_in incy;

  // With these rows and columns of A alone.
  void add(Range rows, Range columns) const {
    const int64_t top = std::max(rows.first, columns.first - above);
    const int64_t left = std::max(columns.first, top - below);
    rows = {top, std::min(rows.end(), columns.end() + below) - top};
    columns = {left, std::min(columns.end(), rows.end() + above) - left};
    if (rows.empty() || columns.empty()) return;  // the band passes by
    const int64_t kl = below + left - top, ku = above + top - left;
    const bool turned = transposes(trans);
    const T one = 1;
    kernel::gbmv(trans, &rows.count, &columns.count, &kl, &ku, &alpha, a + left * *lda, lda,
                 slice_base(x, turned ? m : n, *incx, turned ? rows : columns), incx, &one,
                 slice_base(y, turned ? n : m, *incy, turned ? columns : rows), incy);
  }
};

// The same for what a triangular A of order n has beside the triangles of its two halves.
template <class T>
void add_corner(bool upper, ozr_letter trans, int64_t n, int64_t k, T alpha, const T* a, ozr_in lda, const T* x,
                ozr_in incx, T* y, ozr_in incy) {
  const BandProduct<T> product{trans, n, n, upper ? 0 : k, upper ? k : 0, alpha, a, lda, x, incx, y, incy};
  const Range first = even_cuts(n, 2, 0), second = even_cuts(n, 2, 1);
  product.add(upper ? first : second, upper ? second : first);
}

template <class T>
void multiply_band(void (*published)(...), ozr_letter trans, ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, const T* alpha,
                   const T* a, ozr_in lda, const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {
  const auto multiply = [&](T factor) {
    call_published(published, trans, m, n, kl, ku, &factor, a, lda, x, incx, beta, y, incy);
  };
  if (fits_buffer<T>(*m + *n, incx, incy)) return multiply(*alpha);
  if (!accepted([&] { multiply(0); })) return;  // that scales y
  const BandProduct<T> product{trans, *m, *n, *kl, *ku, *alpha, a, lda, x, incx, y, incy};
  for (const int half : {0, 1})
    if (*m > *n) product.add(even_cuts(*m, 2, half), {0, *n});
    else product.add({0, *m}, even_cuts(*n, 2, half));
}

template <class T>
void multiply_symmetric_band(void (*published)(...), ozr_letter uplo, ozr_in n, ozr_in k, const T* alpha, const T* a,
                             ozr_in lda, const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {
  const auto multiply = [&](T factor) {
    call_published(published, uplo, n, k, &factor, a, lda, x, incx, beta, y, incy);
  };
  if (fits_buffer<T>(2 * *n, incx, incy)) return multiply(*alpha);
  if (!accepted([&] { multiply(0); })) return;
  const T one = 1;
  for (const int i : {0, 1}) {
    const Range half = even_cuts(*n, 2, i);
    multiply_symmetric_band(published, uplo, &half.count, k, alpha, a + half.first * *lda, lda,
                            slice_base(x, *n, *incx, half), incx, &one, slice_base(y, *n, *incy, half), incy);
  }
  for (const char* trans : {"N", "C"}) add_corner(is(uplo, 'U'), trans, *n, *k, *alpha, a, lda, x, incx, y, incy);
}

template <bool solve, class T>
void run_triangular_band(void (*published)(...), ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in k,
                         const T* a, ozr_in lda, T* x, ozr_in incx) {
  const auto run = [&](int64_t count) { call_published(published, uplo, trans, diag, &count, k, a, lda, x, incx); };
  if (fits_buffer<T>(*n, incx, incx)) return run(*n);
  if (!accepted([&] { run(0); })) return;
  const auto run_half = [&](int i) {
    const Range half = even_cuts(*n, 2, i);
    run_triangular_band<solve>(published, uplo, trans, diag, &half.count, k, a + half.first * *lda, lda,
                               slice_base(x, *n, *incx, half), incx);
  };
  const bool upper = is(uplo, 'U');
  // A product takes the other half as it was, a solve takes its solution.
  const int first = (upper != transposes(trans)) == solve;
  run_half(first);
  add_corner(upper, trans, *n, *k, T(solve ? -1 : 1), a, lda, x, incx, x, incx);
  run_half(1 - first);
}

template <class T>
void add_product(void (*published)(...), ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y,
                 ozr_in incy, T* a, ozr_in lda) {
  const auto add = [&](T factor) { call_published(published, m, n, &factor, x, incx, y, incy, a, lda); };
  if (fits_buffer<T>(*m, incx, incx)) return add(*alpha);
  if (!accepted([&] { add(0); })) return;
  for (const int i : {0, 1}) {
    const Range half = even_cuts(*m, 2, i);
    add_product(published, &half.count, n, alpha, slice_base(x, *m, *incx, half), incx, y, incy, a + half.first, lda);
  }
}

}  // namespace

#define STAND_IN(name, body, ...)        \
  extern "C" void __real_##name##_(...); \
  extern "C" void __wrap_##name##_(OZR_PARAMS(__VA_ARGS__)) { body(__real_##name##_, OZR_NAMES(__VA_ARGS__)); }
#define EXPORT(p, T)                                                                                                  \
  STAND_IN(p##gbmv, multiply_band, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*,  \
           ozr_in, const T*, T*, ozr_in)                                                                              \
  STAND_IN(p##tbmv, run_triangular_band<false>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, \
           T*, ozr_in)                                                                                                \
  STAND_IN(p##tbsv, run_triangular_band<true>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,  \
           T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

#define EXPORT_SYMMETRIC(name, T)                                                                                   \
  STAND_IN(name, multiply_symmetric_band, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, \
           const T*, T*, ozr_in)
EXPORT_SYMMETRIC(ssbmv, float)
EXPORT_SYMMETRIC(dsbmv, double)
EXPORT_SYMMETRIC(chbmv, cfloat)
EXPORT_SYMMETRIC(zhbmv, cdouble)

#define EXPORT_UPDATE(name, T) \
  STAND_IN(name, add_product, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*, ozr_in)
EXPORT_UPDATE(sger, float)
EXPORT_UPDATE(dger, double)
EXPORT_UPDATE(cgeru, cfloat)
EXPORT_UPDATE(cgerc, cfloat)
EXPORT_UPDATE(zgeru, cdouble)
EXPORT_UPDATE(zgerc, cdouble)
