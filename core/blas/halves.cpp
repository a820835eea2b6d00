// Serial triangular solves and symmetric rank-k updates by halves: what lies beside the small blocks on the diagonal
// is a plain product, and those run on our own kernel engine. Small calls, odd ones and wrong arguments go to the
// published BLAS as they are.
#include <string_view>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/blas/small_solve.h"
#include "core/common/published.h"

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_PUBLISHED(DECLARE)

namespace {

using namespace ozr;

template <class T> struct Published;
template <> struct Published<float> { static constexpr auto trsm = strsm_, syrk = ssyrk_; };
template <> struct Published<double> { static constexpr auto trsm = dtrsm_, syrk = dsyrk_; };
template <> struct Published<cfloat> { static constexpr auto trsm = ctrsm_, syrk = csyrk_, herk = cherk_; };
template <> struct Published<cdouble> { static constexpr auto trsm = ztrsm_, syrk = zsyrk_, herk = zherk_; };

constexpr int64_t small = core::most_unknowns;  // order of the blocks on the diagonal
constexpr int64_t worthwhile = 128 * 128;       // elements of the result; measured

char upper(ozr_letter letter) { return static_cast<char>(*letter & ~32); }
bool one_of(char letter, std::string_view allowed) { return allowed.find(letter) != allowed.npos; }

template <class T>
struct Solve {
  char side, uplo, trans, diag;
  int64_t lda, ldb;
  bool left() const { return side == 'L'; }
  bool forward() const { return ((uplo == 'L') == (trans == 'N')) == left(); }  // the first unknown stands alone

  // Solves with a triangle of this order for `others` columns (rows, from the right) of B.
  void run(int64_t order, int64_t others, T alpha, const T* a, T* b) const {
    if (order <= small) return run_block(order, others, alpha, a, b);
    const int64_t h = order / 2, rest = order - h;
    const T* const beside = uplo == 'L' ? a + h : a + h * lda;
    const T* const a2 = a + h * (lda + 1);
    T* const b2 = b + (left() ? h : h * ldb);
    if (forward()) {
      run(h, others, alpha, a, b);
      subtract(rest, h, others, beside, b, alpha, b2);
      run(rest, others, T(1), a2, b2);
    } else {
      run(rest, others, alpha, a2, b2);
      subtract(h, rest, others, beside, b2, alpha, b);
      run(h, others, T(1), a, b);
    }
  }

  void run_block(int64_t order, int64_t others, T alpha, const T* a, T* b) const {
    if constexpr (is_complex<T>) {
      const int64_t m = left() ? order : others, n = left() ? others : order;
      core::call_published(Published<T>::trsm, &side, &uplo, &trans, &diag, &m, &n, &alpha, a, &lda, b, &ldb);
    } else {
      // The system of the unknowns in the order in which they can be solved.
      const int64_t last = order - 1, step = forward() ? 1 : -1;
      const bool by_rows = (trans == 'N') == left();
      const int64_t unknown_step = left() ? 1 : ldb;
      core::solve_small<T>({order, others, forward() ? a : a + last * (lda + 1), step * (by_rows ? 1 : lda),
                            step * (by_rows ? lda : 1), diag == 'U', forward() ? b : b + last * unknown_step,
                            step * unknown_step, left() ? ldb : 1},
                           alpha);
    }
  }

  // target := alpha*target - op(a)*solved, or - solved*op(a) from the right.
  void subtract(int64_t count, int64_t depth, int64_t others, const T* a, const T* solved, T alpha, T* target) const {
    const T minus = -1;
    if (left()) kernel::gemm(&trans, "N", &count, &others, &depth, &minus, a, &lda, solved, &ldb, &alpha, target, &ldb);
    else kernel::gemm("N", &trans, &others, &count, &depth, &minus, solved, &ldb, a, &lda, &alpha, target, &ldb);
  }
};

template <class T>
void trsm(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in m, ozr_in n, const T* alpha,
          const T* a, ozr_in lda, T* b, ozr_in ldb) {
  const Solve<T> solve{upper(side), upper(uplo), upper(trans), upper(diag), *lda, *ldb};
  const int64_t order = solve.left() ? *m : *n, others = solve.left() ? *n : *m;
  const bool valid = one_of(solve.side, "LR") && one_of(solve.uplo, "UL") && one_of(solve.trans, "NTC") &&
                     one_of(solve.diag, "UN") && others > 0 && *lda >= order && *ldb >= *m;
  if (!valid || order * others < (is_complex<T> ? worthwhile : 64 * 64) || *alpha == T(0))
    return core::call_published(Published<T>::trsm, side, uplo, trans, diag, m, n, alpha, a, lda, b, ldb);
  solve.run(order, others, *alpha, a, b);
}

// S: type of alpha and beta, real in Hermitian updates.
template <class T, class S, bool hermitian>
struct RankK {
  char uplo, trans;
  int64_t k, lda, ldc;
  S alpha, beta;

  static void published(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const S* alpha, const T* a, ozr_in lda,
                        const S* beta, T* c, ozr_in ldc) {
    if constexpr (hermitian)
      core::call_published(Published<T>::herk, uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
    else
      core::call_published(Published<T>::syrk, uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
  }

  void run(int64_t n, const T* a, T* c) const {
    if (n <= small) return published(&uplo, &trans, &n, &k, &alpha, a, &lda, &beta, c, &ldc);
    const int64_t h = n / 2, rest = n - h;
    const T* const a2 = trans == 'N' ? a + h : a + h * lda;
    run(h, a, c);
    run(rest, a2, c + h * (ldc + 1));
    if (uplo == 'L') product(rest, h, a2, a, c + h);
    else product(h, rest, a, a2, c + h * ldc);
  }

  void product(int64_t m, int64_t n, const T* rows, const T* columns, T* c) const {
    const char* const turned = hermitian ? "C" : "T";
    const T factor = alpha, keep = beta;
    kernel::gemm(trans == 'N' ? "N" : turned, trans == 'N' ? turned : "N", &m, &n, &k, &factor, rows, &lda, columns,
                 &lda, &keep, c, &ldc);
  }
};

template <class T, class S, bool hermitian>
void rank_k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const S* alpha, const T* a, ozr_in lda,
            const S* beta, T* c, ozr_in ldc) {
  using Update = RankK<T, S, hermitian>;
  const Update update{upper(uplo), upper(trans), *k, *lda, *ldc, *alpha, *beta};
  const bool valid = one_of(update.uplo, "UL") && one_of(update.trans, hermitian ? "NC" : is_complex<T> ? "NT" : "NTC") &&
                     *lda >= (update.trans == 'N' ? *n : *k) && *ldc >= *n;
  if (!valid || *n <= small || *n * *k < worthwhile || *alpha == S(0))
    return Update::published(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
  update.run(*n, a, c);
}

}  // namespace

#define EXPORT_TRSM(p, T)                                                                                         \
  OZR_EXPORT(void, ozr_blas_x##p##trsm, trsm<T>, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in,  \
             const T*, const T*, ozr_in, T*, ozr_in)
#define EXPORT_RANK_K(name, T, S, hermitian)                                                                      \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in,     \
                                          const S*, T*, ozr_in)) {                                                \
    rank_k<T, S, hermitian>(                                                                                      \
        OZR_NAMES(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in, const S*, T*, ozr_in));     \
  }
#define EXPORT_SYRK(p, T) EXPORT_RANK_K(ozr_blas_x##p##syrk, T, T, false)
#define EXPORT_HERK(p, T) EXPORT_RANK_K(ozr_blas_x##p##herk, T, real_t<T>, true)
OZR_FOR_ELEMENTS(EXPORT_TRSM)
OZR_FOR_ELEMENTS(EXPORT_SYRK)
OZR_FOR_COMPLEX(EXPORT_HERK)
