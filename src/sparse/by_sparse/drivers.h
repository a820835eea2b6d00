// What the drivers of sparse products share: their arguments as records, and the stages of a sparse result.
#pragma once

#include "core/sparse/by_sparse.h"
#include "sparse/by_sparse/blocks.h"
#include "sparse/by_sparse/teams.h"

namespace ozr::sparse {

template <class T, class I>
Rows<T, I> in_blocks(Rows<T, I> a, int64_t size, int64_t layout) {
  a.block_size = size;
  a.block_layout = layout != 0;
  return a;
}
// The operand that OZR_OPERAND(x, ...) declares.
#define OZR_ROWS(x, rows, size, layout) \
  in_blocks(operand(rows, x##_base, x##_values, x##_index, x##_start, x##_end), size, layout)

#define OZR_DRIVER(p, name, w) extern "C" OZR_API int32_t ozr_sparse_##p##_##name##_##w
#define OZR_PASS(x) x##_base, x##_values, x##_index, x##_start, x##_end
#define OZR_PASS_PLACES c_base, c_values, c_index, c_start

template <class T, class I>
struct Places {
  int64_t base;
  T** values;
  I **index, **start;
};

// Takes a result of these sizes through one stage.
template <class T, class I, class Terms>
int build_stage(int stage, const Terms& terms, Rows<T, I> shape, int64_t work, Places<T, I> places) {
  const bool finish = stage == OZR_SPARSE_STAGE_FINISH, with_values = finish || stage == OZR_SPARSE_STAGE_ALL;
  Matrix<T, I> c;
  static_cast<Rows<T, I>&>(c) = shape;
  c.base = places.base != 0;
  if (!counts_rows(stage)) c.own_start = Array<I>(*places.start);
  if (finish) c.own_index = Array<I>(*places.index);
  if (with_values) c.own_values = Array<T>(*places.values);
  *places.start = *places.index = nullptr;
  *places.values = nullptr;
  const auto result = [&, threads = threads_for(c.rows, work)] {
    c.use_own_arrays();
    return Result<T, I>{c, threads};
  };

  if (counts_rows(stage) && (!c.own_start.take(c.rows + 1) || !result().count(terms) || result().add_up()))
    return OZR_SPARSE_NO_MEMORY;
  if (stage != OZR_SPARSE_STAGE_COUNT) {
    const bool columns_given(c.own_index);
    const int64_t count = c.own_start[c.rows] - c.base;
    if (!columns_given && !c.own_index.take(count)) return OZR_SPARSE_NO_MEMORY;
    if (with_values && !c.own_values && (count > INT64_MAX / c.area() || !c.own_values.take(count * c.area())))
      return OZR_SPARSE_NO_MEMORY;
    if (const int status = result().fill(terms, columns_given)) return status;
  }
  *places.start = c.own_start.hand_over();
  *places.index = c.own_index.hand_over();
  *places.values = c.own_values.hand_over();
  return OZR_SPARSE_SUCCESS;
}

}  // namespace ozr::sparse
