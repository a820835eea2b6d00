/*
 * Holds the any-times kernels by rows and by columns in two tables of the same layout, so one slot
 * computation serves both lookups.
 */
#include "graph/mxv/kernels.h"

namespace ozr::graph {
namespace {

// Two output types with 200 operand combinations each; the assertion expects 80 of them to have a
// kernel.
constexpr auto mxv_any_times =
    build_table<MxvKernel, 400>([]<int slot>() { return row_member<kernel::AnyTimes, output_at<slot, 200>, slot>(); });
static_assert(has_members(mxv_any_times, 80));

constexpr auto mxv_csc_any_times = build_table<MxvKernel, 400>(
    []<int slot>() { return column_member<kernel::AnyTimes, output_at<slot, 200>, slot>(); });
static_assert(has_members(mxv_csc_any_times, 80));

}  // namespace

MxvKernel* extract_mxv_any_times_thr_funcptr(const MxvTypes& t) {
  return mxv_any_times[200 * (t.output == 1) + operand_slot(t)];
}
MxvKernel* extract_mxv_csc_any_times_thr_funcptr(const MxvTypes& t) {
  return mxv_csc_any_times[200 * (t.output == 1) + operand_slot(t)];
}

}  // namespace ozr::graph
