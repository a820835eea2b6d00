// The block copy of a matrix, and the masked product that works on it.
#pragma once

#include "core/graph/mxm.h"
#include "graph/records.h"

namespace ozr::graph {

// Whether C<A> = A B can take A's block copy: whole-number results in all places of the mask, square matrices with
// 64-bit indices and 32-bit values, neither transposed nor taken by structure.
bool fits_blocks(int32_t output, const graph_matrix_handle* a, const graph_matrix_handle* b,
                 const graph_descriptor* descriptor);

int32_t multiply_blocks(int32_t output, const graph_matrix_handle* a, const kernel::MaskedProduct& product,
                        int64_t threads);

}  // namespace ozr::graph
