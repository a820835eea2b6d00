#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {

Accumulate* extract_mxspv_min_plus_thr_funcptr(const MxspvTypes& t) {
  return accumulate_table<kernel::MinPlus, int32_t>[operand_slot(t)];
}

}  // namespace ozr::graph
