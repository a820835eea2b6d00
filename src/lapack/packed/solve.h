// Solves with packed triangles: panels of columns are unpacked so that the fast kernels for full matrices can work.
#pragma once

#include "lapack/packed/storage.h"
#include "lapack/support.h"

namespace ozr::lapack {

inline constexpr int64_t packed_panel = 64;

// B := op(A)^-1 B. `panel` has room for n x packed_panel elements.
template <class T>
void solve_packed_triangle(const PackedTriangle<const T>& a, char trans, char diag, int64_t nrhs, T* b, int64_t ldb,
                           T* panel) {
  const int64_t n = a.n, count = (n + packed_panel - 1) / packed_panel;
  const bool plain = trans == 'N', downwards = a.upper != plain;
  const char uplo = a.upper ? 'U' : 'L';
  const T one = 1, minus_one = -1;
  for (int64_t k = 0; k < count; ++k) {
    const int64_t first = (downwards ? k : count - 1 - k) * packed_panel, width = std::min(packed_panel, n - first);
    const int64_t top = a.upper ? 0 : first, height = a.upper ? first + width : n - first;
    a.unpack(top, first, height, width, panel, n);
    T* const x = b + first;
    const T* const diagonal = panel + first - top;
    // The rows of B that this panel couples with the ones it solves.
    const int64_t others = height - width;
    T* const y = a.upper ? b : b + first + width;
    const T* const beside = a.upper ? panel : panel + width;
    if (!plain && others > 0)
      kernel::gemm(&trans, "N", &width, &nrhs, &others, &minus_one, beside, &n, y, &ldb, &one, x, &ldb);
    kernel::trsm("L", &uplo, &trans, &diag, &width, &nrhs, &one, diagonal, &n, x, &ldb);
    if (plain && others > 0)
      kernel::gemm("N", "N", &others, &nrhs, &width, &minus_one, beside, &n, x, &ldb, &one, y, &ldb);
  }
}

// The copies pay only for several columns, more of them if the triangle doesn't stay in the cache; without memory the
// kernels that work in place do as well.
template <class T>
WorkArray<T> packed_solve_panel(int64_t n, int64_t nrhs) {
  return n >= 8 && nrhs >= (n > 128 ? 4 : 2) ? WorkArray<T>(n * std::min(n, packed_panel)) : WorkArray<T>();
}

// pptrs and tptrs on one thread.
template <class T>
void pptrs_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* ap, T* b, ozr_in ldb, int64_t* info) {
  const auto panel = packed_solve_panel<T>(*n, *nrhs);
  const int64_t in_place = panel ? 0 : *nrhs;  // with 0 columns the kernel only checks the arguments
  kernel::pptrs(uplo, n, &in_place, ap, b, ldb, info);
  if (!panel || *info != 0) return;
  const PackedTriangle<const T> factor{is(uplo, 'U'), *n, ap};
  solve_packed_triangle(factor, factor.upper ? 'C' : 'N', 'N', *nrhs, b, *ldb, panel.data());
  solve_packed_triangle(factor, factor.upper ? 'N' : 'C', 'N', *nrhs, b, *ldb, panel.data());
}

template <class T>
void tptrs_columns(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in nrhs, const T* ap, T* b,
                   ozr_in ldb, int64_t* info) {
  const auto panel = packed_solve_panel<T>(*n, *nrhs);
  const int64_t in_place = panel ? 0 : *nrhs;
  kernel::tptrs(uplo, trans, diag, n, &in_place, ap, b, ldb, info);
  if (!panel || *info != 0) return;
  solve_packed_triangle({is(uplo, 'U'), *n, ap}, capital(trans), capital(diag), *nrhs, b, *ldb, panel.data());
}

}  // namespace ozr::lapack
