// The kernels that read no values of the operands: any-pair, the count of terms, and masks.
#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {
namespace {

// Only the index type selects here: the value type is fixed as boolean, and the last argument is
// false, as collect_table has it for structure-only products.
constexpr auto mxspv_any_pair = build_table<Collect, 2>(
    []<int slot>() -> Collect* { return &kernel::collect<kernel::AnyPair, boolean, index_at<slot>, boolean, false>; });

constexpr auto mxspv_work_estimate =
    build_table<CountTerms, 2>([]<int slot>() -> CountTerms* { return &kernel::count_terms<index_at<slot>>; });

constexpr auto spread_mask = build_table<SpreadMask, 10>([]<int slot>() -> SpreadMask* {
  // Weights 5 and 1 must match the sum in the lookup below: mask index digit 1 with value digit 3
  // is slot 8.
  return &kernel::spread_mask<index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
});

constexpr auto apply_vector_mask = build_table<KeepSelected, 20>([]<int slot>() -> KeepSelected* {
  // Mask index, mask value and row index weigh 10, 2 and 1, so digits 1, 3, 0 give slot 16. The
  // row indices have a type of their own, independent of the mask's.
  return &kernel::keep_selected<index_at<digit(slot, 10, 2)>, value_at<digit(slot, 2, 5)>, index_at<digit(slot, 1, 2)>>;
});

}  // namespace

Collect* extract_mxspv_any_pair_thr_funcptr(const MxspvTypes& t) { return mxspv_any_pair[index_digit(t.idx)]; }
CountTerms* extract_mxspv_work_estimate_thr_funcptr(int32_t idx_type) {
  return mxspv_work_estimate[index_digit(idx_type)];
}
SpreadMask* extract_spread_mask_funcptr(int32_t mask_idx_type, int32_t mask_value_type) {
  return spread_mask[5 * index_digit(mask_idx_type) + value_digit(mask_value_type)];
}
KeepSelected* extract_apply_vector_mask_thr_funcptr(int32_t mask_idx_type, int32_t mask_value_type, int32_t idx_type) {
  return apply_vector_mask[10 * index_digit(mask_idx_type) + 2 * value_digit(mask_value_type) + index_digit(idx_type)];
}

}  // namespace ozr::graph
