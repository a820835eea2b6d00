// Matrix times dense vector: which kernel serves which operand types.
#pragma once

#include "core/graph/mxv.h"
#include "graph/kernel_table.h"

namespace ozr::graph {

// Both work on the rows (columns) first <= i < end: ptr, idx, values of the matrix, then x, and whether that is large.
using MxvKernel = void(int64_t first, int64_t end, void* y, const void* ptr, const void* idx, const void* values,
                       const void* x, bool scattered);
using FoldKernel = void(int64_t first, int64_t end, const void* part, void* y);
using MxvTable = std::array<MxvKernel*, 8>;  // at pattern_slot

// `any` only takes values of the vector.
template <class Semiring, int slot>
inline constexpr bool reads_matrix = digit(slot, 1, 2) == 1 && !std::is_same_v<Semiring, kernel::AnyTimes>;

template <class Semiring, class Out, bool accumulate = false>
inline constexpr MxvTable by_rows = build_table<MxvKernel, 8>([]<int slot>() -> MxvKernel* {
  return &kernel::mxv_rows<Semiring, Out, pointer_at<digit(slot, 4, 2)>, index_at<digit(slot, 2, 2)>,
                           reads_matrix<Semiring, slot>, accumulate>;
});
template <class Semiring, class Out>
inline constexpr MxvTable by_columns = build_table<MxvKernel, 8>([]<int slot>() -> MxvKernel* {
  return &kernel::mxv_columns<Semiring, Out, pointer_at<digit(slot, 4, 2)>, index_at<digit(slot, 2, 2)>,
                              reads_matrix<Semiring, slot>>;
});

}  // namespace ozr::graph
