// Matrix times sparse vector, one driver a semiring.
#pragma once

#include "graph/records.h"

namespace ozr::graph {

// w = A u. The entry has checked sizes; the descriptor can be null, the last two codes are not read.
using MxvDriver = int32_t(graph_vector_handle* w, graph_vector_handle* mask, int32_t accumulate, graph_matrix_handle* a,
                          graph_vector_handle* u, graph_descriptor* descriptor, int32_t, int32_t);

// The driver of a semiring, or null where it has none.
MxvDriver* sparse_vector_driver(int32_t semiring);

}  // namespace ozr::graph
