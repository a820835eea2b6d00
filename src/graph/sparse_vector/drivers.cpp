#include "graph/sparse_vector/drivers.h"

namespace ozr::graph {

MxvDriver* sparse_vector_driver(int32_t semiring) { return nullptr; }

}  // namespace ozr::graph
