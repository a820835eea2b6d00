// Entries for matrices in compressed rows (CSR) and compressed columns (CSC). Compressed columns are the compressed
// rows of the transpose: their entries exchange the sizes and turn the operation round.
#include "spblas/entries.h"
#include "spblas/runs.h"

namespace ozr::spblas {
namespace {

template <bool columns>
struct Compressed : Letters {
  template <class T, class I, class... A>
  void multiply(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, A... a) const {
    if (!code.type) return;
    const I *lines = columns ? k : m, *across = columns ? m : k;
    // The plain product of a square matrix is known by one size; callers may leave the other one unset.
    if (code.op == 'n' && code.type != 'g' && code.type != 'd') across = lines;
    csr_mm<T, I>(columns ? of_transpose(code) : code, base, by_rows, lines, n, across, alpha, a...);
  }
  template <class T, class I, class... A>
  void solve(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, A... a) const {
    csr_sm<T, I>(columns ? of_transpose(code) : code, base, by_rows, m, n, alpha, a...);
  }
};
constexpr Compressed<false> csr;
constexpr Compressed<true> csc;

constexpr auto csrmv = [](auto... a) { mv(csr, a...); };
constexpr auto csrmm = [](auto... a) { mm(csr, a...); };
constexpr auto csrsv = [](auto... a) { sv(csr, a...); };
constexpr auto csrsm = [](auto... a) { sm(csr, a...); };
constexpr auto cscmv = [](auto... a) { mv(csc, a...); };
constexpr auto cscmm = [](auto... a) { mm(csc, a...); };
constexpr auto cscsv = [](auto... a) { sv(csc, a...); };
constexpr auto cscsm = [](auto... a) { sm(csc, a...); };

constexpr auto csrgemv = [](auto... a) { ThreeArrays::gemv(csr, 1, a...); };
constexpr auto csrsymv = [](auto uplo, auto... a) { ThreeArrays::symv(csr, 1, lower_or_upper(*uplo), a...); };
constexpr auto csrtrsv = [](auto... a) { ThreeArrays::trsv(csr, 1, a...); };
constexpr auto cspblas_csrgemv = [](auto... a) { ThreeArrays::gemv(csr, 0, a...); };
constexpr auto cspblas_csrsymv = [](auto uplo, auto... a) { ThreeArrays::symv(csr, 0, lower_or_upper(*uplo), a...); };
constexpr auto cspblas_csrtrsv = [](auto... a) { ThreeArrays::trsv(csr, 0, a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, OZR_SPBLAS_EXPORT)
OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSC, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
