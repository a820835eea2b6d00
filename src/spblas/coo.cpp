// Entries for matrices in coordinates (COO): triples of value, row and column in any order. Most come by rows, and run
// as compressed rows where those are quicker. Other products take them as they come; a solve sorts them first.
#include "spblas/entries.h"
#include "spblas/operations.h"
#include "spblas/runs.h"
#include "spblas/triples.h"

namespace ozr::spblas {
namespace {

struct CooFormat : Letters {
  static constexpr auto multiply = [](Code code, auto... a) { coo_mm(code, a...); };
  static constexpr auto solve = [](Code code, auto... a) { coo_sm(code, a...); };
};

constexpr auto coomv = [](auto... a) { mv(CooFormat(), a...); };
constexpr auto coomm = [](auto op, auto m, auto n, auto k, auto alpha, auto descr, auto... a) {
  if (matrix_type(*descr)) mm(CooFormat(), op, m, n, k, alpha, descr, a...);
};
constexpr auto coosv = [](auto... a) { sv(CooFormat(), a...); };
constexpr auto coosm = [](auto... a) { sm(CooFormat(), a...); };
constexpr auto coogemv = [](auto... a) { gemv(CooFormat(), 1, a...); };
constexpr auto coosymv = [](auto uplo, auto... a) { symv(CooFormat(), 1, lower_or_upper(*uplo), a...); };
constexpr auto cootrsv = [](auto... a) { trsv(CooFormat(), 1, a...); };
constexpr auto cspblas_coogemv = [](auto... a) { gemv(CooFormat(), 0, a...); };
constexpr auto cspblas_coosymv = [](auto uplo, auto... a) { symv(CooFormat(), 0, lower_or_upper(*uplo), a...); };
constexpr auto cspblas_cootrsv = [](auto... a) { trsv(CooFormat(), 0, a...); };

bool is_mirrored(Code code) { return code.type == 's' || code.type == 'h' || code.type == 'a'; }

// Whether a product is quicker as compressed rows, which meet each row of the result once: where rows are long, but for
// one vector, or two with a triangle, unless entries also count mirrored. The two disagree on triangles that aren't
// square.
bool is_quicker_by_rows(Code code, int64_t m, int64_t columns, int64_t k, int64_t entries) {
  if (!code.type || code.type == 'd' || code.identity() || (code.type != 'g' && m != k)) return false;
  return entries >= 10 * m && (is_mirrored(code) || columns > (code.type == 'g' ? 1 : 2));
}

}  // namespace

template <class T, class I>
void coo_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* rowind, const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta) {
  if (*alpha != T(0) && is_quicker_by_rows(code, *m, *n, *k, *nnz)) {
    const TriplesByRows<T, I> a(*m, base, val, rowind, colind, std::max<int64_t>(*nnz, 0));
    if (a)
      return csr_mm(code, base, by_rows, m, n, k, alpha, a.val, a.column, a.start(), a.start() + 1, b, ldb, c, ldc,
                    beta);
  }
  // Lines that are no rows only have the loops of transposed products, which are quicker for them. Mirrored entries
  // serve both, best where neighbours share the row that is summed up.
  const bool turns = (code.op == 'n' || code.op == 's') && !is_mirrored(code);
  if (turns) {
    code = of_transpose(code);
    std::swap(m, k);
  }
  if (turns || code.type == 'd') std::swap(rowind, colind);  // alike on the diagonal
  const Triples<T, I> a(code, *m, *k, base, val, rowind, colind, nnz);
  multiply(code, a, by_rows, *alpha, b, *ldb, *beta, c, *ldc, *n);
}

template <class T, class I>
void coo_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* rowind,
            const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc) {
  if (*m < 1 || *n < 1) return;
  const int64_t count = code.identity() ? 0 : std::max<int64_t>(*nnz, 0);
  if (count > 0) {
    TriplesByRows<T, I> a(*m, base, val, rowind, colind, count);
    if (a || a.sort())
      return csr_sm(code, base, by_rows, m, n, alpha, a.val, a.column, a.start(), a.start() + 1, b, ldb, c, ldc);
  }
  solve(code, SearchedTriples<T>(code, *m, base, val, rowind, colind, count), by_rows, *alpha, b, *ldb, c, *ldc, *n);
}

#define INSTANTIATE(w, p, T, I)                                                                               \
  template void coo_mm(Code, int, bool, const I*, const I*, const I*, const T*, const T*, const I*, const I*, \
                       const I*, const T*, const I*, T*, const I*, const T*);                                 \
  template void coo_sm(Code, int, bool, const I*, const I*, const T*, const T*, const I*, const I*, const I*, \
                       const T*, const I*, T*, const I*);
OZR_FOR_SPARSE(INSTANTIATE)

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_COO, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
