// The serial Cholesky factorization by halves: nearly all its work is triangular solves and rank-k updates. And
// inverses from it.
#include "common/builds.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"
#include "core/lapack/triangle_by_adjoint.h"

// Cholesky factorization in place, and the products and the inverse built on it. Each entry point
// first asks `sound` about its arguments and leaves those that fail to the published routine. The
// others go to `factor`, which halves the matrix until the published potrf takes a block, or to
// `core::multiply_by_adjoint`, which gets its operations from `SerialSteps`. For complex elements
// those operations lead back to `multiply`, which adds the last row or column by itself. `potri`
// inverts the triangle and then multiplies the inverse by its adjoint.
#define DECLARE(p, T) extern "C" void p##potrf_(...), p##lauum_(...), p##lauu2_(...), p##potri_(...);
OZR_FOR_ELEMENTS(DECLARE)
#undef DECLARE

namespace {

using namespace ozr;

// Finds the published routine for an element type. Only the specializations are defined, so any
// other type fails to compile.
template <class T>
struct PublishedCholesky;
#define DEFINE(p, T)                         \
  template <>                                \
  struct PublishedCholesky<T> {              \
    static constexpr auto potrf = p##potrf_; \
    static constexpr auto lauum = p##lauum_; \
    static constexpr auto potri = p##potri_; \
  };
OZR_FOR_ELEMENTS(DEFINE)

template <class T>
void rank_k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const T* a, ozr_in lda, T* c) {
  // C -= A * A^H, or A^H * A, in one triangle of C only. The factors are real because herk takes
  // them so, which also keeps the diagonal real.
  const real_t<T> minus = -1, plus = 1;
  if constexpr (is_complex<T>) kernel::herk(uplo, trans, n, k, &minus, a, lda, &plus, c, lda);
  else kernel::syrk(uplo, trans, n, k, &minus, a, lda, &plus, c, lda);
}

// Up to this order the published routine does the whole block. A real matrix of order 100 is split
// into 50 and 50, and each of these into 25 and 25.
template <class T>
constexpr int64_t small = is_complex<T> ? 24 : 48;

// Gives the order of the first leading minor that is not positive, or 0.
template <class T>
int64_t factor(ozr_letter uplo, int64_t n, T* a, int64_t lda) {
  int64_t info = 0;
  if (n <= small<T>) {
    core::call_published(PublishedCholesky<T>::potrf, uplo, &n, a, &lda, &info);
    return info;
  }
  // An odd order gives the second half the extra row: 49 becomes 24 and 25.
  const int64_t h = n / 2, rest = n - h;
  const T one = 1;
  T* const corner = a + h * (lda + 1);
  // The first half begins where the matrix does, so its answer needs no shift. The rest has not
  // been touched at this point.
  if (const int64_t bad = factor(uplo, h, a, lda)) return bad;
  if (*uplo == 'U' || *uplo == 'u') {
    // U12 = U11^-H * A12, and then A22 -= U12^H * U12. The update needs the solved block, so the
    // order is fixed.
    kernel::trsm("L", "U", "C", "N", &h, &rest, &one, a, &lda, a + h * lda, &lda);
    rank_k("U", "C", &rest, &h, a + h * lda, &lda, corner);
  } else {
    // The mirror image: L21 = A21 * L11^-H, and then A22 -= L21 * L21^H.
    kernel::trsm("R", "L", "C", "N", &rest, &h, &one, a, &lda, a + h, &lda);
    rank_k("L", "N", &rest, &h, a + h, &lda, corner);
  }
  const int64_t bad = factor(uplo, rest, corner, lda);
  // The second half counts from its own corner: with h = 50, a 3 from there is minor 53 of the
  // whole.
  return bad ? h + bad : 0;
}

// Clearing bit 32 makes a small letter a capital. An empty matrix fails too, so the code behind
// this check may rely on n - 1 not being negative.
bool sound(ozr_letter uplo, int64_t n, int64_t lda) {
  const char letter = *uplo & ~32;
  return n > 0 && lda >= n && (letter == 'U' || letter == 'L');
}

template <class T>
void potrf(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  if (!sound(uplo, *n, *lda)) return core::call_lapack(PublishedCholesky<T>::potrf, uplo, n, a, lda, info);
  *info = factor(uplo, *n, a, *lda);
}

// U * U^H or L^H * L. The published complex routines read beyond the last column, so that they get all but that one.
template <auto published, class T>
void multiply(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  if (!sound(uplo, *n, *lda)) return core::call_lapack(published, uplo, n, a, lda, info);
  *info = 0;
  // With U = [U1 u; 0 d] the product is [U1*U1^H + u*u^H, d*u; ., d*d]. So the published routine
  // does U1, `her` adds the last column, and that column is scaled at the end. For n = 1 only the
  // scaling is left: 3 becomes 9.
  const int64_t rest = *n - 1, one = 1;
  const real_t<T> plus = 1;
  const bool upper = (*uplo | 32) == 'u';
  T* const last = a + rest * (upper ? *lda : 1);
  // The last column lies without gaps; the last row, for a lower triangle, has its elements lda
  // apart.
  const int64_t* const step = upper ? &one : lda;
  if (rest > 0) {
    core::call_published(published, uplo, &rest, a, lda, info);
    // L^H * L needs the row's conjugate as the vector of `her`. It is turned back afterwards,
    // since the result keeps the row itself, times d.
    if (!upper) kernel::lacgv(&rest, last, step);
    kernel::her(uplo, &rest, &plus, last, step, a, lda);
    if (!upper) kernel::lacgv(&rest, last, step);
  }
  // A copy, because `scal` also overwrites this element. It must come after `her`, which needs the
  // row or column unscaled.
  const real_t<T> corner = a[rest * (*lda + 1)].real();
  kernel::scal(n, &corner, last, step);
}

// The serial operations for `core::multiply_by_adjoint`: the product of one block in place, the
// rank-k update and the triangular product.
template <class T>
struct SerialSteps {
  static constexpr int64_t small = 64;
  static void whole(ozr_letter uplo, int64_t n, T* a, int64_t lda) {
    // Not read: lauum only reports bad arguments, and `sound` has already been asked about them.
    int64_t info;
    if constexpr (is_complex<T>) multiply<PublishedCholesky<T>::lauum>(uplo, &n, a, &lda, &info);
    else core::call_published(PublishedCholesky<T>::lauum, uplo, &n, a, &lda, &info);
  }
  static void rank_k(auto... arguments) {
    if constexpr (is_complex<T>) kernel::herk(arguments...);
    else kernel::syrk(arguments...);
  }
  static void trmm(auto... arguments) { kernel::trmm(arguments...); }
};

template <class T>
void lauum(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  if (!sound(uplo, *n, *lda)) return core::call_lapack(PublishedCholesky<T>::lauum, uplo, n, a, lda, info);
  *info = 0;
  core::multiply_by_adjoint<SerialSteps<T>>((*uplo | 32) == 'u', *n, a, *lda);
}

template <class T>
void potri(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  if (!sound(uplo, *n, *lda)) return core::call_lapack(PublishedCholesky<T>::potri, uplo, n, a, lda, info);
  // A^-1 = U^-1 * U^-H, or L^-H * L^-1, which is the product lauum forms from the inverted
  // triangle. If a diagonal element is zero, trtri gives its position and the product is left out.
  kernel::trtri(uplo, "N", n, a, lda, info);
  if (*info == 0) kernel::lauum(uplo, n, a, lda, info);
}

}  // namespace

#define TRIANGLE(T) ozr_letter, ozr_in, T*, ozr_in, int64_t*
#define EXPORT(p, T)                                              \
  OZR_EXPORT(void, ozr_lapack_x##p##potrf, potrf<T>, TRIANGLE(T)) \
  OZR_EXPORT(void, ozr_lapack_x##p##lauum, lauum<T>, TRIANGLE(T)) \
  OZR_EXPORT(void, ozr_lapack_x##p##potri, potri<T>, TRIANGLE(T))
OZR_FOR_ELEMENTS(EXPORT)
#define EXPORT_COMPLEX(p, T) OZR_EXPORT(void, ozr_lapack_x##p##lauu2, (multiply<p##lauu2_>), TRIANGLE(T))
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
