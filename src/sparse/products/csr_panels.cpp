// Rows of elements times dense operands by rows.
#include "sparse/products/panels.h"

namespace ozr::sparse {

#define INSTANTIATE(w, p, T, I) OZR_SPARSE_PANELS(false, T, I)
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
