// The kernel of products with dense operands by rows. It is slow to compile: csr_panels.cpp and bsr_panels.cpp hold it.
#pragma once

#include "sparse/kernels/panel_products.h"

namespace ozr::sparse {

template <bool blocks, class T, class I>
void multiply_by_vectors(const Rows<T, I>& a, Range rows, const PanelProduct<T>& p) {
  with_vectors([&]<int bytes> { multiply_panel_by_rows<bytes, blocks>(a, rows, p); });
}

// clang-format off
#define OZR_SPARSE_PANELS(blocks, T, I) \
  template void multiply_by_vectors<blocks>(const Rows<T, I>&, Range, const PanelProduct<T>&);
#define OZR_SPARSE_EXTERN_PANELS(w, p, T, I) extern OZR_SPARSE_PANELS(false, T, I) extern OZR_SPARSE_PANELS(true, T, I)
OZR_FOR_SPARSE(OZR_SPARSE_EXTERN_PANELS)
// clang-format on

}  // namespace ozr::sparse
