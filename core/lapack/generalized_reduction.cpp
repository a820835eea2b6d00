// A generalized symmetric or Hermitian eigenproblem becomes an ordinary one, ?sygst and ?hegst. By halves: of a matrix
// and its Cholesky factor, each in four parts, the parts beside the diagonal take products that run on all threads.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "core/common/row_strides.h"
#include "core/lapack/kernels.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

// Works on one triangle of A in place, and the factor in b is only read. Each level reduces the
// first diagonal part, brings the part beside the diagonal and the other diagonal part up to date,
// then reduces the last one.
template <class T>
class Reduction {
 public:
  Reduction(bool inverse, bool upper, int64_t lda, int64_t ldb)
      : inverse_(inverse), upper_(upper), uplo_(upper ? "U" : "L"), lda_(lda), ldb_(ldb) {}

  // A := inv(L)*A*inv(L^H) or L^H*A*L, with U^H in place of L for upper triangles.
  void run(int64_t n, T* a, const T* b) const {
    // Up to this order the serial kernel does the work, which ends the recursion.
    constexpr int64_t small = 128;
    if (n <= small) {
      const int64_t type = inverse_ ? 1 : 2;
      int64_t info;
      return kernel::sygst(&type, uplo_, &n, a, &lda_, b, &ldb_, &info);
    }
    // The first part is a multiple of 16: n = 300 gives 144 and 156. Above 128 it has at least 64
    // columns, so neither part is empty.
    const int64_t first = n / 2 / 16 * 16, second = n - first;
    // Beside the diagonal means below the first part for lower triangles, and to the right of it
    // for upper ones.
    T *const beside = a + first * (upper_ ? lda_ : 1), *const last = a + first * (lda_ + 1);
    const T *const factor = b + first * (upper_ ? ldb_ : 1), *const last_factor = b + first * (ldb_ + 1);
    const int64_t rows = upper_ ? first : second, columns = upper_ ? second : first;
    // whole is -1 for the inverse and 1 otherwise.
    const T half = inverse_ ? T(-0.5) : T(0.5), whole = half * real_t<T>(2), one = 1;
    const real_t<T> keep = 1;

    // Has to come first: for the inverse, add_half() multiplies by the reduced first part;
    // otherwise the update below adds to it.
    run(first, a, b);
    // One half of the product with a diagonal part goes before the update of the other one, one after it.
    const auto add_half = [&] {
      const char* const side = upper_ == inverse_ ? "L" : "R";
      // The inverse takes the first part, already reduced; the other case takes the last one,
      // which must still be unreduced.
      const T* const diagonal = inverse_ ? a : last;
      if constexpr (is_complex<T>)
        entry::hemm(side, uplo_, &rows, &columns, &half, diagonal, &lda_, factor, &ldb_, &one, beside, &lda_);
      else entry::symm(side, uplo_, &rows, &columns, &half, diagonal, &lda_, factor, &ldb_, &one, beside, &lda_);
    };
    multiply(upper_ ? "L" : "R", inverse_ ? "C" : "N", rows, columns, b, beside);
    // With half of the product in place, the two mirrored terms of the update count it once in
    // all. For A = (4 2; 2 5) and L = (2 0; 1 1) the first part becomes 1 and the element beside
    // it 2 / 2 = 1, then 0.5. The last part becomes 5 - 2 * 0.5 = 4, and the second half makes the
    // element beside it 0.
    add_half();
    // The inverse updates the last part, the other case the first one; depth is the size that the
    // products sum over.
    const int64_t order = inverse_ ? second : first, depth = inverse_ ? first : second;
    const char* const trans = upper_ == inverse_ ? "C" : "N";
    T* const updated = inverse_ ? last : a;
    if constexpr (is_complex<T>)
      entry::her2k(uplo_, trans, &order, &depth, &whole, beside, &lda_, factor, &ldb_, &keep, updated, &lda_);
    else entry::syr2k(uplo_, trans, &order, &depth, &whole, beside, &lda_, factor, &ldb_, &keep, updated, &lda_);
    add_half();
    multiply(upper_ ? "R" : "L", inverse_ ? "N" : "C", rows, columns, last_factor, beside);
    run(second, last, last_factor);
  }

 private:
  // Solves with the triangle for the inverse and multiplies by it otherwise; side and
  // transposition are the caller's choice.
  void multiply(const char* side, const char* trans, int64_t m, int64_t n, const T* triangle, T* c) const {
    const T one = 1;
    if (inverse_) entry::trsm(side, uplo_, trans, "N", &m, &n, &one, triangle, &ldb_, c, &lda_);
    else entry::trmm(side, uplo_, trans, "N", &m, &n, &one, triangle, &ldb_, c, &lda_);
  }

  const bool inverse_, upper_;
  const char* const uplo_;
  const int64_t lda_, ldb_;
};

template <class T>
void sygst(ozr_in itype, ozr_letter uplo, ozr_in n, T* a, ozr_in lda, const T* b, ozr_in ldb, int64_t* info) {
  // Empty matrices and leading dimensions that are too short go to the kernel as they are, before
  // any element is touched.
  if (*n <= 0 || std::min(*lda, *ldb) < *n) return kernel::sygst(itype, uplo, n, a, lda, b, ldb, info);
  const int64_t none = 0;
  kernel::sygst(itype, uplo, &none, a, lda, b, ldb, info);  // checks the options
  if (*info != 0) return;
  // The columns may lie at another distance here, so the reduction takes own.ld() and not *lda.
  // The object has to live until run() has ended.
  const core::SpreadColumns<T> own(*n, *n, a, *lda, uplo);
  // Types 2 and 3 need the same product with the factor, so everything but 1 counts as not
  // inverse.
  Reduction<T>(*itype == 1, is(uplo, 'U'), *own.ld(), *ldb).run(*n, own.data(), b);
}

}  // namespace

#define EXPORT(name, T)                                                                                            \
  extern "C" OZR_API void ozr_lapack_##name(ozr_in itype, ozr_letter uplo, ozr_in n, T* a, ozr_in lda, const T* b, \
                                            ozr_in ldb, int64_t* info) {                                           \
    const core::CallReport report("ozr_lapack_" #name);                                                            \
    sygst(itype, uplo, n, a, lda, b, ldb, info);                                                                   \
  }
EXPORT(ssygst, float)
EXPORT(dsygst, double)
EXPORT(chegst, ozr::cfloat)
EXPORT(zhegst, ozr::cdouble)
