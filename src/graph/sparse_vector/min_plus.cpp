/*
 * Looks up the int32_t min-plus kernel by operand types; `output` is not read.
 */
#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {

Collect* extract_mxspv_min_plus_thr_funcptr(const MxspvTypes& t) {
  return collect_table<kernel::MinPlus, int32_t>[operand_slot(t)];
}

}  // namespace ozr::graph
