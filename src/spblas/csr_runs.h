// Threaded products and solves with compressed rows, for everyone who has read the options already: the CSR and CSC
// entries, and sparse handles.
#pragma once

#include "spblas/code.h"

namespace ozr::spblas {

// C := alpha*op(A)*B + beta*C. A has m rows and k columns, B and C have n; both lie by rows if `by_rows`. Indices
// count from `base`.
template <class T, class I>
void csr_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta);

// y := alpha*op(A)*x + beta*y
template <class T, class I>
void csr_mv(Code code, int base, const I* m, const I* k, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* x, T* y, const T* beta);

// C := inverse(op(A))*C for triangles: C holds the right-hand sides times alpha. C := alpha*inverse(op(A))*C for
// diagonals.
template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, T* c, const I* ldc);

// C := alpha*inverse(op(A))*B
template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc);

}  // namespace ozr::spblas
