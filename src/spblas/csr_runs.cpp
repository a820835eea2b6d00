// The threaded runs of compressed rows.
#include "spblas/csr.h"
#include "spblas/operations.h"
#include "spblas/runs.h"

namespace ozr::spblas {

// Wraps the caller's CSR arrays in a Csr, without copying them, and hands it to the multiply and
// solve that other formats use too. Compressed columns arrive here as rows of the transpose,
// coordinates once they lie by rows.
template <class T, class I>
void csr_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta) {
  // If pntre is pntrb + 1, Csr takes the rows as adjoining, and threads share them by work, not by
  // number.
  const Csr<T, I> a(code, *m, *k, base, val, indx, pntrb, pntre);
  multiply(code, a, by_rows, *alpha, b, *ldb, *beta, c, *ldc, *n);
}

template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc) {
  // A solve needs a square matrix, so m gives both sizes.
  const Csr<T, I> a(code, *m, *m, base, val, indx, pntrb, pntre);
  solve(code, a, by_rows, *alpha, b, *ldb, c, *ldc, *n);
}

// The bodies are visible only here, so other sources link to these instances.
#define INSTANTIATE(w, p, T, I)                                                                               \
  template void csr_mm(Code, int, bool, const I*, const I*, const I*, const T*, const T*, const I*, const I*, \
                       const I*, const T*, const I*, T*, const I*, const T*);                                 \
  template void csr_sm(Code, int, bool, const I*, const I*, const T*, const T*, const I*, const I*, const I*, \
                       const T*, const I*, T*, const I*);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::spblas
