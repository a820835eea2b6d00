// Matrix times dense vector.
#pragma once

#include "graph/sparse_vector/drivers.h"

namespace ozr::graph {

// The driver of a semiring, or null where it has none.
MxvDriver* dense_vector_driver(int32_t semiring);

}  // namespace ozr::graph
