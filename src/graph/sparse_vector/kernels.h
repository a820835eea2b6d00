// Matrix times sparse vector: which kernels serve which operand types. The product's
// kernel reads a mask as bytes; one of another form is spread out before, or goes over the rows found.
#pragma once

#include "core/graph/mxspv.h"
#include "core/graph/vector_mask.h"
#include "graph/kernel_table.h"

namespace ozr::graph {

using Collect = kernel::Found(const kernel::SelectedColumns& a, const kernel::RowTable& table);

// Row indices and the vector's indices have one type, matrix and vector values too.
struct MxspvTypes {
  int32_t output, idx, value, structure_only;
};
Collect* extract_mxspv_plus_times_thr_funcptr(const MxspvTypes& types);
Collect* extract_mxspv_min_plus_thr_funcptr(const MxspvTypes& types);
Collect* extract_mxspv_any_times_thr_funcptr(const MxspvTypes& types);
Collect* extract_mxspv_any_pair_thr_funcptr(const MxspvTypes& types);

using CountTerms = int64_t(const kernel::SelectedColumns& a);
CountTerms* extract_mxspv_work_estimate_thr_funcptr(int32_t idx_type);

using KeepSelected = int64_t(const kernel::VectorMask& mask, int64_t count, void* rows);
using SpreadMask = void(const kernel::VectorMask& mask, uint8_t* bytes, bool back);
SpreadMask* extract_spread_mask_funcptr(int32_t mask_idx_type, int32_t mask_value_type);
KeepSelected* extract_apply_vector_mask_thr_funcptr(int32_t mask_idx_type, int32_t mask_value_type, int32_t idx_type);

inline int operand_slot(const MxspvTypes& t) {
  return 10 * index_digit(t.idx) + 2 * value_digit(t.value) + (t.structure_only == 0);
}

// The twenty members of a semiring for one result type.
template <class Semiring, class Out>
inline constexpr auto collect_table = build_table<Collect, 20>([]<int slot>() -> Collect* {
  return &kernel::collect<Semiring, Out, index_at<digit(slot, 10, 2)>, value_at<digit(slot, 2, 5)>,
                          digit(slot, 1, 2) == 1>;
});

}  // namespace ozr::graph
