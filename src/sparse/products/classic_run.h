// Hands the rows of a handle to the threaded runs of the classic entries.
#pragma once

#include "core/sparse/plan.h"
#include "spblas/runs.h"

namespace ozr::sparse {

template <class T, class I>
spblas::Blocks blocks_of(const Rows<T, I>& a) {
  return {a.block_size, a.block_layout == 0};
}

// They count positions from the start of the first row.
template <class T, class I>
void run_classic(spblas::Code code, const Rows<T, I>& a, spblas::Blocks blocks, const Call<T>& c) {
  const I m = a.rows, k = a.cols, n = c.columns, ldx = c.ldx, ldy = c.ldy;
  const T* const values = a.block(a.first(0));
  const I* const index = a.col_index + a.first(0);
  if (a.block_size == 1)
    spblas::csr_mm(code, a.base, c.by_rows(), &m, &n, &k, &c.alpha, values, index, a.row_start, a.row_end, c.x, &ldx,
                   c.y, &ldy, &c.beta);
  else
    spblas::bsr_mm(code, a.base, c.by_rows(), blocks, &m, &n, &k, &c.alpha, values, index, a.row_start, a.row_end, c.x,
                   &ldx, c.y, &ldy, &c.beta);
}

}  // namespace ozr::sparse
