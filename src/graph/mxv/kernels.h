// Matrix times dense vector: which kernel serves which operand types.
#pragma once

#include "core/graph/mxv.h"
#include "graph/kernel_table.h"

namespace ozr::graph {

// Both work on the rows (columns) first <= i < end: ptr, idx, values of the matrix, then x, and whether that is large.
using MxvKernel = void(int64_t first, int64_t end, void* y, const void* ptr, const void* idx, const void* values,
                       const void* x, bool scattered);
using FoldKernel = void(int64_t first, int64_t end, const void* part, void* y);

struct MxvTypes {
  int32_t output, ptr, idx, matrix_value, vector_value, structure_only, accumulate;
};

// Null where the family has no member.
MxvKernel* extract_mxv_plus_times_thr_funcptr(const MxvTypes& types);
MxvKernel* extract_mxv_min_plus_thr_funcptr(const MxvTypes& types);
MxvKernel* extract_mxv_any_times_thr_funcptr(const MxvTypes& types);
MxvKernel* extract_mxv_csc_plus_times_thr_funcptr(const MxvTypes& types);
MxvKernel* extract_mxv_csc_min_plus_thr_funcptr(const MxvTypes& types);
MxvKernel* extract_mxv_csc_any_times_thr_funcptr(const MxvTypes& types);

// The digits that all six tables share.
inline int operand_slot(const MxvTypes& t) {
  return 100 * pointer_digit(t.ptr) + 50 * index_digit(t.idx) + 10 * value_digit(t.matrix_value) +
         2 * value_digit(t.vector_value) + (t.structure_only == 0);
}

// Matrix and vector have the same value type in every member; min-plus has integers only.
template <class Semiring, int slot>
inline constexpr bool has_member = digit(slot, 10, 5) == digit(slot, 2, 5) &&
                                   (!std::is_same_v<Semiring, kernel::MinPlus> || digit(slot, 10, 5) == 0);

template <class Semiring, class Out, int slot, bool accumulate = false>
constexpr MxvKernel* row_member() {
  if constexpr (has_member<Semiring, slot>)
    return &kernel::mxv_rows<Semiring, Out, pointer_at<digit(slot, 100, 2)>, index_at<digit(slot, 50, 2)>,
                             value_at<digit(slot, 10, 5)>, digit(slot, 1, 2) == 1, accumulate>;
  else return nullptr;
}

template <class Semiring, class Out, int slot>
constexpr MxvKernel* column_member() {
  if constexpr (has_member<Semiring, slot>)
    return &kernel::mxv_columns<Semiring, Out, pointer_at<digit(slot, 100, 2)>, index_at<digit(slot, 50, 2)>,
                                value_at<digit(slot, 10, 5)>, digit(slot, 1, 2) == 1>;
  else return nullptr;
}

// Real numbers in the lower half of a table, integers in the upper.
template <int slot, int half>
using output_at = std::conditional_t<slot / half == 0, float, int32_t>;

}  // namespace ozr::graph
