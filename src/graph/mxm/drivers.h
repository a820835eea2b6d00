// The steps of a matrix times matrix product. Results have the value type `output`: fp32, int32 or int64.
#pragma once

#include "graph/records.h"

namespace ozr::graph {

// C = A B without a sparse mask.
int32_t gustavson_product(int32_t output, graph_matrix_handle* c, graph_matrix_handle* a, graph_matrix_handle* b,
                          const graph_descriptor* descriptor);

// C<M> = A B for a sparse mask M.
int32_t masked_product(int32_t output, graph_matrix_handle* c, graph_matrix_handle* mask, graph_matrix_handle* a,
                       graph_matrix_handle* b, const graph_descriptor* descriptor);

// A mask that is a whole matrix of values, by rows.
bool is_dense_mask(const graph_matrix_handle* mask);
int32_t ozr_graph_is_supported_apply_matrix_mask_thr(int32_t value_type, const graph_matrix_handle* mask,
                                                     const graph_descriptor* descriptor);
// Drops the entries of a product that the mask doesn't select.
int32_t ozr_graph_apply_matrix_mask_thr(graph_matrix_handle* product, const graph_matrix_handle* mask,
                                        const graph_descriptor* descriptor);

}  // namespace ozr::graph
