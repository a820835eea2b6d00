// The default procedures: what a checked call runs when no request serves it. They work on the handle's plain arrays.
#pragma once

#include "core/sparse/handle.h"
#include "spblas/code.h"

namespace ozr::sparse {

// mv and mm
template <class T, class I>
int default_product(Handle<T, I>& a, const Call<T>& call);
// The same for these rows, whose triangle and operation are those of the code.
template <class T, class I>
void multiply_classic(spblas::Code code, const Rows<T, I>& a, const Call<T>& call);
// mv of a general CSR or CSC matrix without values: each entry counts as 1.
template <class T, class I>
int pattern_product(const Handle<T, I>& h, const Call<T>& call);
// trsv and trsm
template <class T, class I>
int default_solve(Handle<T, I>& a, const Call<T>& call);
// Those with a block triangle or the block diagonal.
template <class T, class I>
int solve_by_blocks(const Rows<T, I>& a, const Call<T>& call);
// symgs, and symgs_mv where the call has a product
template <class T, class I>
int default_symgs(Handle<T, I>& a, const Call<T>& call);
// Real types only; in smoothers/.
template <class T, class I>
int default_lu_smoother(Handle<T, I>& a, const Call<T>& call);

// x^H y
template <class T>
T dot_product(int64_t n, const T* x, const T* y);

}  // namespace ozr::sparse
