/*
 * Chooses the plus-times kernel by result type, int32_t for output code 1 and float otherwise,
 * then by operand slot.
 */
#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {

Accumulate* extract_mxspv_plus_times_thr_funcptr(const MxspvTypes& t) {
  return t.output == 1 ? accumulate_table<kernel::PlusTimes, int32_t>[operand_slot(t)]
                       : accumulate_table<kernel::PlusTimes, float>[operand_slot(t)];
}

}  // namespace ozr::graph
