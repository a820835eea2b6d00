// The threaded runs of block rows.
#include "spblas/bsr.h"
#include "spblas/operations.h"
#include "spblas/runs.h"

namespace ozr::spblas {

// Starts products and solves with BSR matrices given as plain arrays. Each procedure puts a Bsr
// over the caller's arrays and hands it, with the scalars and sizes read from their pointers, to
// the general multiply or solve. If the blocks are single numbers, the matrix is an ordinary CSR
// one and the same arguments go to csr_mm or csr_sm.
template <class T, class I>
void bsr_mm(Code code, int base, bool by_rows, Blocks blocks, const I* m, const I* n, const I* k, const T* alpha,
            const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta) {
  if (blocks.are_numbers())
    return csr_mm(code, base, by_rows, m, n, k, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc, beta);
  const Bsr<T> a(code, *m, *k, blocks, base, val, indx, pntrb, pntre);
  multiply(code, a, by_rows, *alpha, b, *ldb, *beta, c, *ldc, *n);
}

template <class T, class I>
void bsr_sm(Code code, int base, bool by_rows, Blocks blocks, const I* m, const I* n, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc) {
  if (blocks.are_numbers()) return csr_sm(code, base, by_rows, m, n, alpha, val, indx, pntrb, pntre, b, ldb, c, ldc);
  // The matrix of a solve is square, so m serves for both sizes; n counts the right-hand sides.
  const Bsr<T> a(code, *m, *m, blocks, base, val, indx, pntrb, pntre);
  solve(code, a, by_rows, *alpha, b, *ldb, c, *ldc, *n);
}

#define INSTANTIATE(w, p, T, I)                                                                                       \
  template void bsr_mm(Code, int, bool, Blocks, const I*, const I*, const I*, const T*, const T*, const I*, const I*, \
                       const I*, const T*, const I*, T*, const I*, const T*);                                         \
  template void bsr_sm(Code, int, bool, Blocks, const I*, const I*, const T*, const T*, const I*, const I*, const I*, \
                       const T*, const I*, T*, const I*);
// The templates are defined only here, so each pair of types needs its instances.
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::spblas
