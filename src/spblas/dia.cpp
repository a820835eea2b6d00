// Entries for matrices in diagonal storage (DIA).
#include "spblas/diagonals.h"
#include "spblas/entries.h"
#include "spblas/operations.h"

namespace ozr::spblas {
namespace {

// Distances have no base, and dense matrices lie by columns whatever the last letter says.
struct DiagonalFormat : Letters {
  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc,
                       const T* beta) {
    const Diagonals<T, I> a(code, *m, *k, val, lval, idiag, ndiag);
    spblas::multiply(code, a, false, *alpha, b, *ldb, *beta, c, *ldc, *n);
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* lval,
                    const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc) {
    const Diagonals<T, I> a(code, *m, *m, val, lval, idiag, ndiag);
    spblas::solve(code, a, false, *alpha, b, *ldb, c, *ldc, *n);
  }
};

constexpr auto diamv = [](auto... a) { mv(DiagonalFormat(), a...); };
constexpr auto diamm = [](auto... a) { mm(DiagonalFormat(), a...); };
constexpr auto diasv = [](auto... a) { sv(DiagonalFormat(), a...); };
constexpr auto diasm = [](auto... a) { sm(DiagonalFormat(), a...); };
constexpr auto diagemv = [](auto... a) { gemv(DiagonalFormat(), 1, a...); };
constexpr auto diasymv = [](auto uplo, auto... a) { symv(DiagonalFormat(), 1, lower_or_upper(*uplo), a...); };
constexpr auto diatrsv = [](auto... a) { trsv(DiagonalFormat(), 1, a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_DIA, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
