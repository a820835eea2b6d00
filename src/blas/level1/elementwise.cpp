// Element-wise vector operations: axpby, axpy, copy, swap, scal and the plane rotations.
#include "blas/level1/frame.h"
#include "common/builds.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// Calls kernel(length, x slice, y slice) for the whole vectors or for the slices of a team. A written vector with
// increment 0 can't be cut: `divisible` is false then.
template <class X, class T, class Kernel>
void on_two_vectors(ozr_in n, X* x, ozr_in incx, T* y, ozr_in incy, bool divisible, Kernel kernel) {
  if (*n < 1) return;
  // A thread gets at least about half a threshold: for double that is 2048 elements, so 5000
  // elements are worth 3 threads at most, and fewer if the estimated time is too short.
  const int64_t threads = divisible ? vector_threads(*n, threshold<T>) : 1;
  if (threads <= 1) return kernel(n, x, y);
  OZR_ROAD("blas.level1.slices");
  // Both vectors are cut at the same indices, so element i of x still meets element i of y. The
  // slice starts depend on the whole n and the increment, because BLAS lays out a vector with a
  // negative increment from its far end.
  on_slices(*n, threads, {core::Elements::vector(*n, x, *incx), core::Elements::vector(*n, y, *incy)},
            [&](Range r, Team) { kernel(&r.count, slice_base(x, *n, *incx, r), slice_base(y, *n, *incy, r)); });
}
// Also asked for by axpby and axpy, which write only y; copy looks at incy alone.
bool both(ozr_in incx, ozr_in incy) { return *incx != 0 && *incy != 0; }

template <class T>
void axpby(ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {
  // Alpha 0 isn't enough to return, since beta still has to scale y. Both scalars are read before
  // n is tested, so they must be readable even for an empty vector.
  if (*alpha == T(0) && *beta == T(1)) return;
  on_two_vectors(n, x, incx, y, incy, both(incx, incy),
                 [&](ozr_in length, const T* xs, T* ys) { kernel::axpby(length, alpha, xs, incx, beta, ys, incy); });
}

template <class T>
void axpy(ozr_in n, const T* alpha, const T* x, ozr_in incx, T* y, ozr_in incy) {
  // Returns without reading x, so a NaN or infinity in x doesn't reach y when alpha is 0.
  if (*alpha == T(0)) return;
  on_two_vectors(n, x, incx, y, incy, both(incx, incy),
                 [&](ozr_in length, const T* xs, T* ys) { kernel::axpy(length, alpha, xs, incx, ys, incy); });
}

template <class T>
void copy(ozr_in n, const T* x, ozr_in incx, T* y, ozr_in incy) {
  // incx 0 spreads one element over y, which can be cut all the same.
  on_two_vectors(n, x, incx, y, incy, *incy != 0,
                 [&](ozr_in length, const T* xs, T* ys) { kernel::copy(length, xs, incx, ys, incy); });
}

template <class T>
void swap(ozr_in n, T* x, ozr_in incx, T* y, ozr_in incy) {
  // Both vectors are written, so a zero increment in either one would let several slices write the
  // same element.
  on_two_vectors(n, x, incx, y, incy, both(incx, incy),
                 [&](ozr_in length, T* xs, T* ys) { kernel::swap(length, xs, incx, ys, incy); });
}

// Cosine and sine have types of their own, because a complex rotation may have a real cosine with
// either a real or a complex sine, as the exports below show.
template <class T, class Cosine, class Sine>
void rot(ozr_in n, T* x, ozr_in incx, T* y, ozr_in incy, const Cosine* c, const Sine* s) {
  on_two_vectors(n, x, incx, y, incy, both(incx, incy),
                 [&](ozr_in length, T* xs, T* ys) { kernel::rot(length, xs, incx, ys, incy, c, s); });
}

template <class T>
void rotm(ozr_in n, T* x, ozr_in incx, T* y, ozr_in incy, const T* param) {
  if (param[0] == T(-2)) return;  // the identity
  on_two_vectors(n, x, incx, y, incy, both(incx, incy),
                 [&](ozr_in length, T* xs, T* ys) { kernel::rotm(length, xs, incx, ys, incy, param); });
}

template <class Scalar, class T>
void scal(ozr_in n, const Scalar* alpha, T* x, ozr_in incx) {
  // Only alpha 1 leaves x as it is; alpha 0 goes on to the kernel. Unlike in axpy, n is tested
  // first, so alpha isn't read for an empty vector.
  if (*n < 1 || *alpha == Scalar(1)) return;
  // A single vector needs twice the length for the same number of threads: 10000 doubles are worth
  // 3 threads at most here, but up to 5 in axpy. With increment 0 all slices would scale the same
  // element, so one thread does it.
  const int64_t threads = *incx != 0 ? vector_threads(*n, 2 * threshold<T>) : 1;
  if (threads <= 1) return kernel::scal(n, alpha, x, incx);
  OZR_ROAD("blas.level1.slices");
  on_slices(*n, threads, {core::Elements::vector(*n, x, *incx)},
            [&](Range r, Team) { kernel::scal(&r.count, alpha, slice_base(x, *n, *incx, r), incx); });
}

}  // namespace

#define EXPORT(p, T)                                                                                        \
  OZR_EXPORT(void, ozr_blas_##p##axpby, axpby<T>, ozr_in, const T*, const T*, ozr_in, const T*, T*, ozr_in) \
  OZR_EXPORT(void, ozr_blas_##p##axpy, axpy<T>, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)             \
  OZR_EXPORT(void, ozr_blas_##p##copy, copy<T>, ozr_in, const T*, ozr_in, T*, ozr_in)                       \
  OZR_EXPORT(void, ozr_blas_##p##swap, swap<T>, ozr_in, T*, ozr_in, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

#define EXPORT_ROTM(p, T) OZR_EXPORT(void, ozr_blas_##p##rotm, rotm<T>, ozr_in, T*, ozr_in, T*, ozr_in, const T*)
OZR_FOR_REAL(EXPORT_ROTM)

#define EXPORT_ROT(name, T, C, S) \
  OZR_EXPORT(void, ozr_blas_##name, rot, ozr_in, T*, ozr_in, T*, ozr_in, const C*, const S*)
EXPORT_ROT(srot, float, float, float)
EXPORT_ROT(drot, double, double, double)
EXPORT_ROT(csrot, cfloat, float, float)
EXPORT_ROT(zdrot, cdouble, double, double)
EXPORT_ROT(crot, cfloat, float, cfloat)
EXPORT_ROT(zrot, cdouble, double, cdouble)

#define EXPORT_SCAL(name, S, T) OZR_EXPORT(void, ozr_blas_##name, scal, ozr_in, const S*, T*, ozr_in)
EXPORT_SCAL(sscal, float, float)
EXPORT_SCAL(dscal, double, double)
EXPORT_SCAL(cscal, cfloat, cfloat)
EXPORT_SCAL(zscal, cdouble, cdouble)
EXPORT_SCAL(csscal, float, cfloat)
EXPORT_SCAL(zdscal, double, cdouble)

}  // namespace ozr::blas
