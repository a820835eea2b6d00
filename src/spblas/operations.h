// What the entries of every format end in. threaded.h holds the templates, and loops.h compiles them.
#pragma once

#include "spblas/code.h"

namespace ozr::spblas {

// C := alpha*op(A)*B + beta*C. B and C have this many columns, and lie by rows if `by_rows`.
template <class T, class Matrix>
void multiply(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
              int64_t columns);

// C := alpha*inverse(op(A))*B, also in place
template <class T, class Matrix>
void solve(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T* c, int64_t ldc,
           int64_t columns);

}  // namespace ozr::spblas
