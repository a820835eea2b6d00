// The factorizations of a panel's diagonal block, in the forms of factor_view.h.
#pragma once

#include "core/solver/kernels/dense.h"
#include "core/solver/kernels/factor.h"

namespace ozr::solver {

// Columns that are eliminated one by one before a matrix product brings the rest of the block up to date.
constexpr int64_t columns_a_step = 32;

template <class T>
struct DiagonalBlock {
  int64_t order;
  Block<T> a;
  int32_t* pivots;  // written, as the kind has them
  int32_t* column_pivots;
};

// Gives 0, or the column, from 1, whose pivot is not positive.
template <class T>
int64_t factor_definite(const DiagonalBlock<T>& block, Scratch scratch);
template <class T>
void factor_indefinite(Method method, const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, Scratch scratch,
                       PivotCounts& counts);
template <class T>
void factor_general(const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, Scratch scratch, PivotCounts& counts);

// X := X D^-1 for the D of a factored indefinite block. Gives the largest part of X.
template <class T>
double divide_by_pivots(bool hermitian, const DiagonalBlock<T>& block, int64_t rows, Block<T> x);

}  // namespace ozr::solver
