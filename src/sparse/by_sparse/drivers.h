// The stages of a sparse result.
#pragma once

#include "core/sparse/by_sparse.h"
#include "sparse/by_sparse/blocks.h"
#include "sparse/by_sparse/dense.h"
#include "sparse/by_sparse/teams.h"

namespace ozr::sparse {

// C := alpha A B + beta C, dense.
template <class T, class I>
void add_product(const Rows<T, I>& a, const Rows<T, I>& b, const DenseResult<T>& c);

// Runs one stage over terms, which yields the terms of each row: counts the rows if the stage asks
// for it, then fills columns and, where wanted, values. A stage that doesn't count relies on
// c.own_start being filled already.
template <class T, class I, class Terms>
int build_stage(int stage, const Terms& terms, int64_t work, Matrix<T, I>& c) {
  const bool finish = stage == OZR_SPARSE_STAGE_FINISH, with_values = finish || stage == OZR_SPARSE_STAGE_ALL;
  const int64_t threads = threads_for_stages(c.rows, work, c.block_size > 1);
  const auto fail = [&](int status) {
    c.own_start = {};
    c.drop_entries();
    return status;
  };
  // Made anew for each use, because arrays taken in between must first become the ones that c
  // points to.
  const auto result = [&] {
    c.use_own_arrays();
    return Result<T, I>{c, threads};
  };
  if (!finish) c.own_index = {};
  if (!with_values) c.own_values = {};
  if (counts_rows(stage) && (!c.own_start.take(c.rows + 1) || !result().count(terms) || result().add_up()))
    return fail(OZR_SPARSE_NO_MEMORY);
  if (stage != OZR_SPARSE_STAGE_COUNT) {
    const bool columns_given(c.own_index);
    const int64_t count = c.own_start[c.rows] - c.base;
    if (!columns_given && !c.own_index.take(count)) return fail(OZR_SPARSE_NO_MEMORY);
    // The test divides, so that the number of values can't overflow: 25 blocks of area 4 take 100
    // values.
    if (with_values && !c.own_values && (count > INT64_MAX / c.area() || !c.own_values.take(count * c.area())))
      return fail(OZR_SPARSE_NO_MEMORY);
    if (const int status = result().fill(terms, columns_given)) return fail(status);
  }
  c.use_own_arrays();
  return OZR_SPARSE_SUCCESS;
}

}  // namespace ozr::sparse
