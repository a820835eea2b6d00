/*
 * Holds the MinPlus kernels with int32_t output in two tables, filled at build time, from which
 * two functions pick by operand types.
 */
#include "graph/mxv/kernels.h"

namespace ozr::graph {
namespace {

constexpr auto mxv_min_plus = build_table<MxvKernel, 400>(
    []<int slot>() { return row_member<kernel::MinPlus, int32_t, slot, digit(slot, 200, 2) == 1>(); });
static_assert(has_members(mxv_min_plus, 16));

constexpr auto mxv_csc_min_plus =
    build_table<MxvKernel, 200>([]<int slot>() { return column_member<kernel::MinPlus, int32_t, slot>(); });
static_assert(has_members(mxv_csc_min_plus, 8));

}  // namespace

MxvKernel* extract_mxv_min_plus_thr_funcptr(const MxvTypes& t) {
  // Accumulate code 3 takes the upper half: operand slot 7 becomes 207.
  return mxv_min_plus[200 * (t.accumulate == 3) + operand_slot(t)];
}
MxvKernel* extract_mxv_csc_min_plus_thr_funcptr(const MxvTypes& t) { return mxv_csc_min_plus[operand_slot(t)]; }

}  // namespace ozr::graph
