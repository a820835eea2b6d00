/*
 * Picks the PlusTimes kernel for a product by rows or by columns from tables filled at build time.
 * The function's arithmetic on the type codes must mirror the digits by which its table was
 * filled.
 */
#include "graph/mxv/kernels.h"

namespace ozr::graph {
namespace {

constexpr auto mxv_plus_times = build_table<MxvKernel, 800>([]<int slot>() -> MxvKernel* {
  constexpr bool accumulate = digit(slot, 200, 2) == 1;
  using Out = output_at<slot, 400>;
  // Such slots stay null, so callers can get null back.
  if constexpr (accumulate && std::is_same_v<Out, int32_t>) return nullptr;
  else return row_member<kernel::PlusTimes, Out, slot, accumulate>();
});
static_assert(has_members(mxv_plus_times, 120));

constexpr auto mxv_csc_plus_times = build_table<MxvKernel, 400>(
    []<int slot>() { return column_member<kernel::PlusTimes, output_at<slot, 200>, slot>(); });
static_assert(has_members(mxv_csc_plus_times, 80));

}  // namespace

MxvKernel* extract_mxv_plus_times_thr_funcptr(const MxvTypes& t) {
  // Output 1 with accumulate 1 lands in slots 600 to 799.
  return mxv_plus_times[400 * (t.output == 1) + 200 * (t.accumulate == 1) + operand_slot(t)];
}
MxvKernel* extract_mxv_csc_plus_times_thr_funcptr(const MxvTypes& t) {
  return mxv_csc_plus_times[200 * (t.output == 1) + operand_slot(t)];
}

}  // namespace ozr::graph
