// Threaded products and solves with compressed rows, block rows and triples, for everyone who has read the options
// already: the entries of these formats, and sparse handles. Base of the indices and layout of the dense matrices are
// free.
#pragma once

#include "spblas/code.h"

namespace ozr::spblas {

// C := alpha*op(A)*B + beta*C. A has m rows and k columns, B and C have n; both lie by rows if `by_rows`.
template <class T, class I>
void csr_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);

// C := alpha*inverse(op(A))*B, also in place
template <class T, class I>
void csr_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* indx,
            const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc);

// The same with square blocks of order lb, which lie by rows if `blocks_by_rows`. m and k count blocks.
struct Blocks {
  int64_t lb;
  bool by_rows;
  int64_t lowest = INT64_MIN, highest = INT64_MAX;  // only blocks count whose column less their row lies in here
  bool are_numbers() const {
    return lb == 1 && lowest == INT64_MIN && highest == INT64_MAX;
  }  // compressed rows are quicker
};
template <class T, class I>
void bsr_mm(Code code, int base, bool by_rows, Blocks blocks, const I* m, const I* n, const I* k, const T* alpha,
            const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta);
template <class T, class I>
void bsr_sm(Code code, int base, bool by_rows, Blocks blocks, const I* m, const I* n, const T* alpha, const T* val,
            const I* indx, const I* pntrb, const I* pntre, const T* b, const I* ldb, T* c, const I* ldc);

// The same with nnz triples.
template <class T, class I>
void coo_mm(Code code, int base, bool by_rows, const I* m, const I* n, const I* k, const T* alpha, const T* val,
            const I* rowind, const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc,
            const T* beta);
template <class T, class I>
void coo_sm(Code code, int base, bool by_rows, const I* m, const I* n, const T* alpha, const T* val, const I* rowind,
            const I* colind, const I* nnz, const T* b, const I* ldb, T* c, const I* ldc);

}  // namespace ozr::spblas
