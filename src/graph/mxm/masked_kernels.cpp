/*
 * Builds tables of kernels at compile time and picks from them at run time by type codes. A slot
 * number is made of digits, one for each type that a kernel is instantiated with. The builders
 * take a slot apart with the same weights that the lookups use to put it together, so a change to
 * one side needs the same change on the other.
 */
#include "graph/mxm/masked_kernels.h"

#include "graph/kernel_table.h"

namespace ozr::graph {
namespace {

// The digits weigh 10, 5 and 1, with 3 products, 2 index types and 5 value types, which gives 30
// slots. Slot 17 is product 1, index type 1 and value type 2.
constexpr auto mxm_dot_plus_times = build_table<MaskedRows, 30>([]<int slot>() -> MaskedRows* {
  return &kernel::masked_rows<product_at<digit(slot, 10, 3)>, index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
});
static_assert(has_members(mxm_dot_plus_times, 30));

using ByRows = std::remove_pointer_t<decltype(MaskedKernels::by_rows)>;
constexpr auto by_rows = build_table<ByRows, 30>([]<int slot>() -> ByRows* {
  return &kernel::masked_row_by_rows<product_at<digit(slot, 10, 3)>, index_at<digit(slot, 5, 2)>,
                                     value_at<digit(slot, 1, 5)>>;
});
static_assert(has_members(by_rows, 30));

// Entries with a negative column are dropped, and column 0 still counts as alive.
template <class P, class I, class V>
int64_t remove_zombies(int64_t nrows, void* ptr, void* idx, void* values) {
  const auto is_alive = [columns = static_cast<const I*>(idx)](int64_t, int64_t place) { return columns[place] >= 0; };
  return kernel::filter_entries<P, I, V>(nrows, ptr, idx, values, is_alive);
}
constexpr auto matrix_remove_zombies = build_table<RemoveZombies, 20>([]<int slot>() -> RemoveZombies* {
  return &remove_zombies<pointer_at<digit(slot, 10, 2)>, index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
});
static_assert(has_members(matrix_remove_zombies, 20));

}  // namespace

MaskedRows* extract_mxm_dot_fallback_phase2_plus_times_thr_funcptr(int32_t output, int32_t ptr_type, int32_t idx_type,
                                                                   int32_t value_type) {
  return mxm_dot_plus_times[10 * product_digit(output) + 5 * index_digit(idx_type) + value_digit(value_type)];
}

MaskedKernels find_masked_kernels(int32_t output, int32_t ptr_type, int32_t idx_type, int32_t value_type) {
  return {extract_mxm_dot_fallback_phase2_plus_times_thr_funcptr(output, ptr_type, idx_type, value_type),
          by_rows[10 * product_digit(output) + 5 * index_digit(idx_type) + value_digit(value_type)],
          index_digit(idx_type) ? kernel::rows_are_shorter<int64_t> : kernel::rows_are_shorter<int32_t>};
}

// Here the leading digit is the pointer type: pointer 1, index 0 and value 3 give slot 13 of 20.
RemoveZombies* extract_matrix_remove_zombies_thr_funcptr(int32_t ptr_type, int32_t idx_type, int32_t value_type) {
  return matrix_remove_zombies[10 * pointer_digit(ptr_type) + 5 * index_digit(idx_type) + value_digit(value_type)];
}

}  // namespace ozr::graph
