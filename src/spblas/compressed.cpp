// Entries for matrices in compressed rows (CSR) and compressed columns (CSC). Compressed columns are the compressed
// rows of the transpose: their entries exchange the sizes and turn the operation round.
#include "spblas/csr_runs.h"
#include "spblas/export.h"

namespace ozr::spblas {
namespace {

template <bool columns>
struct Compressed {
  static Code stored(Code code) { return columns ? of_transpose(code) : code; }

  template <class T, class I>
  static void mv(ozr_letter transa, const I* m, const I* k, const T* alpha, ozr_letter matdescra, const T* val,
                 const I* indx, const I* pntrb, const I* pntre, const T* x, const T* beta, T* y) {
    const Code code = product_code<T>(transa, matdescra);
    if (!code.type) return;
    const I *lines = columns ? k : m, *across = columns ? m : k;
    // The plain product of a square matrix is known by one size; callers may leave the other one unset.
    if (code.op == 'n' && code.type != 'g' && code.type != 'd') across = lines;
    csr_mv(stored(code), base(matdescra), lines, across, alpha, val, indx, pntrb, pntre, x, y, beta);
  }

  template <class T, class I>
  static void mm(ozr_letter transa, const I* m, const I* n, const I* k, const T* alpha, ozr_letter matdescra,
                 const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, const T* beta,
                 T* c, const I* ldc) {
    const Code code = product_code<T>(transa, matdescra);
    if (!code.type) return;
    csr_mm(stored(code), base(matdescra), by_rows(matdescra), columns ? k : m, n, columns ? m : k, alpha, val, indx,
           pntrb, pntre, b, ldb, c, ldc, beta);
  }

  template <class T, class I>
  static void sm(ozr_letter transa, const I* m, const I* n, const T* alpha, ozr_letter matdescra, const T* val,
                 const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc) {
    csr_sm(stored(solve_code<T>(transa, matdescra)), base(matdescra), by_rows(matdescra), m, n, alpha, val, indx,
           pntrb, pntre, b, ldb, c, ldc);
  }

  template <class T, class I>
  static void sv(ozr_letter transa, const I* m, const T* alpha, ozr_letter matdescra, const T* val, const I* indx,
                 const I* pntrb, const I* pntre, const T* x, T* y) {
    const I one = 1;
    csr_sm(stored(solve_code<T>(transa, matdescra)), base(matdescra), false, m, &one, alpha, val, indx, pntrb, pntre,
           x, m, y, m);
  }
};

constexpr auto csrmv = [](auto... a) { Compressed<false>::mv(a...); };
constexpr auto csrmm = [](auto... a) { Compressed<false>::mm(a...); };
constexpr auto csrsm = [](auto... a) { Compressed<false>::sm(a...); };
constexpr auto csrsv = [](auto... a) { Compressed<false>::sv(a...); };
constexpr auto cscmv = [](auto... a) { Compressed<true>::mv(a...); };
constexpr auto cscmm = [](auto... a) { Compressed<true>::mm(a...); };
constexpr auto cscsm = [](auto... a) { Compressed<true>::sm(a...); };
constexpr auto cscsv = [](auto... a) { Compressed<true>::sv(a...); };

// The simple forms: a square matrix in three arrays, no factors.
template <int base>
struct Simple {
  template <class T, class I>
  static void product(Code code, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
    const T one = 1, zero = 0;
    csr_mv(code, base, m, m, &one, a, ja, ia, ia + 1, x, y, &zero);
  }
  template <class T, class I>
  static void gemv(ozr_letter transa, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
    product({operation<T>(*transa)}, m, a, ia, ja, x, y);
  }
  template <class T, class I>
  static void symv(ozr_letter uplo, const I* m, const T* a, const I* ia, const I* ja, const T* x, T* y) {
    product({'n', 's', lower_or_upper(*uplo)}, m, a, ia, ja, x, y);
  }
  template <class T, class I>
  static void trsv(ozr_letter uplo, ozr_letter transa, ozr_letter diag, const I* m, const T* a, const I* ia,
                   const I* ja, const T* x, T* y) {
    const T one = 1;
    const I columns = 1;
    csr_sm({operation<T>(*transa), 't', lower_or_upper(*uplo), stored_or_ones(*diag)}, base, false, m, &columns, &one,
           a, ja, ia, ia + 1, x, m, y, m);
  }
};

constexpr auto csrgemv = [](auto... a) { Simple<1>::gemv(a...); };
constexpr auto csrsymv = [](auto... a) { Simple<1>::symv(a...); };
constexpr auto csrtrsv = [](auto... a) { Simple<1>::trsv(a...); };
constexpr auto cspblas_csrgemv = [](auto... a) { Simple<0>::gemv(a...); };
constexpr auto cspblas_csrsymv = [](auto... a) { Simple<0>::symv(a...); };
constexpr auto cspblas_csrtrsv = [](auto... a) { Simple<0>::trsv(a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, OZR_SPBLAS_EXPORT)
OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSC, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
