// Compressed rows to compressed columns, or back: the same arrays with the roles of rows and columns exchanged.
#pragma once

#include <cstdint>

namespace ozr::graph {

// Allocates the three results, which the caller then owns; a structure-only copy has no values. Entries of an output
// column stand in the order of their rows, whatever the number of threads. Gives a graph_status_code.
using TransposedCopy = int32_t(int64_t nrows, int64_t ncols, const void* row_ptr, const void* col_idx,
                               const void* values, void** col_ptr, void** row_idx, void** col_values);

TransposedCopy* extract_create_transposed_format_thr_funcptr(int32_t ptr_type, int32_t idx_type, int32_t value_type,
                                                             int32_t structure_only);

}  // namespace ozr::graph
