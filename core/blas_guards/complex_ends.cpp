// Complex triangular solves and Hermitian products. The published ones read beyond the end of their vectors, and crash
// where memory ends there, so that a vector at the end of a page is copied, with room behind. Published LAPACK inside
// the core needs this too: the linker's --wrap sends all calls to __wrap_..., and the routine itself is __real_...
#include "common/builds.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

namespace {

using ozr::core::call_published;

constexpr uintptr_t room = 64, page = 4096;

template <class T>
bool has_room(const T* x, ozr_in n, ozr_in incx) {
  return *incx == 1 && -reinterpret_cast<uintptr_t>(x + *n) % page >= room;
}

// Short vectors need no memory that could be missing.
template <class T>
class Copy {
 public:
  explicit Copy(int64_t n) : n_(n), long_(n > few ? ozr::WorkArray<T>(n + room / sizeof(T)) : ozr::WorkArray<T>()) {}
  explicit operator bool() const { return n_ <= few || long_; }
  T* data() { return n_ <= few ? short_ : long_.data(); }
  void take(const T* x, ozr_in incx) { ozr::kernel::copy(&n_, x, incx, data(), &one); }
  void give(T* x, ozr_in incx) { ozr::kernel::copy(&n_, data(), &one, x, incx); }
  static constexpr int64_t one = 1;

 private:
  static constexpr int64_t few = 64;
  const int64_t n_;
  ozr::WorkArray<T> long_;
  T short_[few + room / sizeof(T)];
};

template <class T>
void trsv(void (*published)(...), ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda,
          T* x, ozr_in incx) {
  const auto solve = [&](T* x, ozr_in incx) { call_published(published, uplo, trans, diag, n, a, lda, x, incx); };
  if (*n < 1 || *lda < *n || *incx == 0 || has_room(x, n, incx)) return solve(x, incx);  // reports wrong arguments
  Copy<T> copy(*n);
  if (!copy) return solve(x, incx);  // the risk is small
  copy.take(x, incx);
  solve(copy.data(), &copy.one);
  copy.give(x, incx);
}

template <class T>
void hemv(void (*published)(...), ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x,
          ozr_in incx, const T* beta, T* y, ozr_in incy) {
  const auto multiply = [&](const T* x, ozr_in incx, T* y, ozr_in incy) {
    call_published(published, uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  };
  if (*n < 1 || *lda < *n || *incx == 0 || *incy == 0 || (has_room(x, n, incx) && has_room(y, n, incy)))
    return multiply(x, incx, y, incy);
  Copy<T> in(*n), out(*n);
  if (!in || !out) return multiply(x, incx, y, incy);
  in.take(x, incx);
  out.take(y, incy);
  multiply(in.data(), &in.one, out.data(), &out.one);
  out.give(y, incy);
}

}  // namespace

#define EXPORT(p, T)                                                                                               \
  extern "C" void __real_##p##trsv_(...), __real_##p##hemv_(...);                                                  \
  extern "C" void __wrap_##p##trsv_(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a,      \
                                    ozr_in lda, T* x, ozr_in incx, size_t, size_t, size_t) {                       \
    trsv(__real_##p##trsv_, uplo, trans, diag, n, a, lda, x, incx);                                                \
  }                                                                                                                \
  extern "C" void __wrap_##p##hemv_(ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, \
                                    ozr_in incx, const T* beta, T* y, ozr_in incy, size_t) {                       \
    hemv(__real_##p##hemv_, uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                       \
  }
OZR_FOR_COMPLEX(EXPORT)
