// Rows of blocks times dense operands by rows.
#include "sparse/products/panels.h"

namespace ozr::sparse {

#define INSTANTIATE(w, p, T, I) OZR_SPARSE_PANELS(true, T, I)
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
