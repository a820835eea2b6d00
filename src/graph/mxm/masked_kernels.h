// Which kernels serve the operand types of a masked product.
#pragma once

#include "core/graph/masked_by_rows.h"

namespace ozr::graph {

using MaskedRows = int64_t(int64_t first, int64_t end, const kernel::MaskedProduct& product, uint64_t* bits,
                           void* values);
MaskedRows* extract_mxm_dot_fallback_phase2_plus_times_thr_funcptr(int32_t output, int32_t ptr_type, int32_t idx_type,
                                                                   int32_t value_type);

// All three are chosen from the same type codes, so a caller can decide for each row between the
// two ways without looking at types again.
struct MaskedKernels {
  MaskedRows* by_columns;  // of B
  int64_t (*by_rows)(int64_t row, const kernel::MaskedProduct& product, uint64_t* column_bits, void* sums,
                     uint64_t* row_bits);
  // Depends on the index type alone, so it has two instantiations where the kernels have thirty.
  bool (*rows_are_shorter)(int64_t row, const kernel::MaskedProduct& product);
};
MaskedKernels find_masked_kernels(int32_t output, int32_t ptr_type, int32_t idx_type, int32_t value_type);

using RemoveZombies = int64_t(int64_t nrows, void* ptr, void* idx, void* values);
// The kernel works on the arrays of one compressed form, where a negative index marks an entry to
// remove.
RemoveZombies* extract_matrix_remove_zombies_thr_funcptr(int32_t ptr_type, int32_t idx_type, int32_t value_type);

}  // namespace ozr::graph
