/*
 * Picks the function that collects rows for AnyTimes: int32_t for output code 1, else float.
 */
#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {

Collect* extract_mxspv_any_times_thr_funcptr(const MxspvTypes& t) {
  return t.output == 1 ? collect_table<kernel::AnyTimes, int32_t>[operand_slot(t)]
                       : collect_table<kernel::AnyTimes, float>[operand_slot(t)];
}

}  // namespace ozr::graph
