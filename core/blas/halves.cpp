// Serial triangular solves and multiplies by halves: what lies beside the small blocks on the diagonal is a plain
// product, and those run on our own kernel engine. Wrong arguments, empty matrices and a factor of zero go to the
// published BLAS as they are.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/engine/engine.h"
#include "core/blas/kernels.h"
#include "core/blas/small_solve.h"
#include "core/common/published.h"

// The ellipsis is part of the declaration and drops the parameter types; the names serve below as
// addresses for call_published.
#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_PUBLISHED(DECLARE)

namespace {

using namespace ozr;

// Left undefined, so that an element type without published routines doesn't compile.
template <class T>
struct Published;
template <>
struct Published<float> {
  static constexpr auto trsm = strsm_, trmm = strmm_;
};
template <>
struct Published<double> {
  static constexpr auto trsm = dtrsm_, trmm = dtrmm_;
};
template <>
struct Published<cfloat> {
  static constexpr auto trsm = ctrsm_, trmm = ctrmm_;
};
template <>
struct Published<cdouble> {
  static constexpr auto trsm = ztrsm_, trmm = ztrmm_;
};

// Clearing bit 32 turns a small ASCII letter into its capital: 'l' is 108 and becomes 76, 'L'.
char upper(ozr_letter letter) { return static_cast<char>(*letter & ~32); }
bool one_of(char letter, const char* allowed) { return blas::option_code(&letter, allowed, -1) >= 0; }

// Solves with a triangle or multiplies by it, in place in B. run() halves the triangle until
// run_block() can take it, and add_product() brings in the block between the halves.
template <class T, bool solves>
struct Triangular {
  char side, uplo, trans, diag;
  int64_t lda, ldb;
  bool left() const { return side == 'L'; }
  // From the right the order turns round: with a lower, untransposed A the last column of B
  // depends on no other, so the work goes backward.
  bool forward() const { return ((uplo == 'L') == (trans == 'N')) == left(); }  // the first row of op(A) stands alone

  struct Part {  // of the triangle, with its rows of B (columns, from the right)
    int64_t order;
    const T* a;
    T* b;
  };

  void run(Part all, int64_t others, T alpha) const {
    if (all.order <= core::most_unknowns<T>) return run_block(all, others, alpha);
    // Half the order, rounded to a multiple of 16: 100 gives 48 and leaves 52. Orders up to 16
    // would give 0 or 16 and never get smaller, so most_unknowns has to be at least 16.
    const int64_t h = (all.order / 2 + 8) / 16 * 16;
    // The block off the diagonal: below the first half in a lower triangle, to the right of it in
    // an upper one.
    const T* const beside = all.a + (uplo == 'L' ? h : h * lda);
    Part alone{h, all.a, all.b}, second{all.order - h, all.a + h * (lda + 1), all.b + (left() ? h : h * ldb)};
    if (!forward()) std::swap(alone, second);
    if (solves) {
      run(alone, others, alpha);
      // Takes the solved unknowns out of the second part and scales that part by alpha on the way,
      // which is why its own solve then uses a factor of one.
      add_product(second, beside, alone, others, T(-1), alpha);
      run(second, others, T(1));
    } else {
      // The multiply goes the other way round: the second part needs the old values of the first,
      // which may be overwritten only at the end.
      run(second, others, alpha);
      add_product(second, beside, alone, others, alpha, T(1));
      run(alone, others, alpha);
    }
  }

  void run_block(const Part& x, int64_t others, T alpha) const {
    // From the right, the rows of B are the systems, so the two steps through B change places.
    const core::SmallSystem<T> system = system_of(x, others, left() ? 1 : ldb, left() ? ldb : 1);
    // The reciprocal of a subnormal pivot can overflow: for 1e-310 in double it is infinite. Such
    // blocks are solved by division.
    if (needs_division(x)) core::solve_by_division(system, alpha);
    else core::run_small<solves, T>(system, alpha);
  }
  bool needs_division(const Part& x) const {
    // A unit diagonal isn't looked at, as its stored values don't count.
    return solves && diag == 'N' && core::has_subnormal_pivot(x.order, x.a, lda);
  }
  // The unknowns in the order in which they can be solved.
  core::SmallSystem<T> system_of(const Part& x, int64_t others, int64_t unknown_step, int64_t side_step) const {
    // Backward systems start at the last diagonal element and take negative steps: for an order of
    // 4, first is 3 and step is -1.
    const int64_t first = forward() ? 0 : x.order - 1, step = forward() ? 1 : -1;
    // X*A = B is solved as its transpose, so a side on the right swaps the steps through A, and a
    // transposed A swaps them back.
    const bool by_rows = (trans == 'N') == left();
    return {x.order,
            others,
            x.a + first * (lda + 1),
            step * (by_rows ? 1 : lda),
            step * (by_rows ? lda : 1),
            is_complex<T> && trans == 'C',
            diag == 'U',
            x.b + first * unknown_step,
            step * unknown_step,
            side_step};
  }

  // to := beta*to + alpha*op(a)*from, or alpha*from*op(a) from the right.
  void add_product(const Part& to, const T* a, const Part& from, int64_t others, T alpha, T beta) const {
    // Both parts lie in B but don't overlap, so one can be read while the other is updated.
    if (left())
      kernel::gemm(&trans, "N", &to.order, &others, &from.order, &alpha, a, &lda, from.b, &ldb, &beta, to.b, &ldb);
    else kernel::gemm("N", &trans, &others, &to.order, &from.order, &alpha, from.b, &ldb, a, &lda, &beta, to.b, &ldb);
  }
};

template <class T, bool solves>
void triangular(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in m, ozr_in n, const T* alpha,
                const T* a, ozr_in lda, T* b, ozr_in ldb) {
  const Triangular<T, solves> x{upper(side), upper(uplo), upper(trans), upper(diag), *lda, *ldb};
  const int64_t order = x.left() ? *m : *n, others = x.left() ? *n : *m;
  // B has m rows on either side, so ldb is checked against m, but lda against the order of the
  // triangle.
  const bool valid = one_of(x.side, "LR") && one_of(x.uplo, "UL") && one_of(x.trans, "NTC") && one_of(x.diag, "UN") &&
                     order > 0 && others > 0 && *lda >= order && *ldb >= *m;
  // The caller's own letters are passed on, not the capitals made above.
  if (!valid || *alpha == T(0))
    return core::call_published(solves ? Published<T>::trsm : Published<T>::trmm, side, uplo, trans, diag, m, n, alpha,
                                a, lda, b, ldb);
  x.run({order, a, b}, others, *alpha);
}

}  // namespace

// The list of types stands twice, for the parameters and for the names passed on; both have to
// stay alike.
#define EXPORT_TRIANGULAR(name, T, solves)                                                                          \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
                                          const T*, ozr_in, T*, ozr_in)) {                                          \
    triangular<T, solves>(OZR_NAMES(ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*,       \
                                    const T*, ozr_in, T*, ozr_in));                                                 \
  }
#define EXPORT_BOTH(p, T) \
  EXPORT_TRIANGULAR(ozr_blas_x##p##trsm, T, true) EXPORT_TRIANGULAR(ozr_blas_x##p##trmm, T, false)
OZR_FOR_ELEMENTS(EXPORT_BOTH)
