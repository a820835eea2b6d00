// Some columns of the packed triangle at a time are copied to full storage: a small triangle and a rectangle beside it.
#include "core/blas/packed_triangle.h"

#include <algorithm>

#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/common/rejected.h"

namespace ozr::core {
namespace {

// Multiplies B in place by a packed triangular matrix, from the left or the right. ptrmm unpacks
// up to 128 columns at a time into work memory; trmm then applies the block on the diagonal and
// gemm the rectangle beside it. B is both input and output, so the direction of the walk and the
// order of these two steps keep old values readable until they have been used. Without work
// memory, by_vectors handles one column or row of B at a time.
template <class T>
struct PackedTriangle {
  const T* data;
  int64_t order;
  bool lower;

  const T* column(int64_t j) const {  // from the diagonal down, or from the top to the diagonal
    // For order 4, lower column 2 starts at 8 - 1 = 7, behind columns of 4 and 3 elements; upper
    // column 2 starts at 3, behind 1 and 2.
    return data + (lower ? j * order - j * (j - 1) / 2 : j * (j + 1) / 2);
  }
};

// Without memory: vector by vector.
template <class T>
void by_vectors(bool left, ozr_letter uplo, bool plain, ozr_letter diag, int64_t order, int64_t vectors, T alpha,
                const T* ap, T* b, int64_t ldb) {
  const int64_t step = left ? 1 : ldb;
  for (int64_t v = 0; v < vectors; ++v) {
    T* const x = b + v * (left ? ldb : 1);
    // A row of B times A equals the transpose of A times that row as a column, so from the right
    // the transposition flips.
    kernel::tpmv(uplo, plain == left ? "N" : "T", diag, &order, ap, x, &step);
    kernel::scal(&order, &alpha, x, &step);
  }
}

template <class T>
void ptrmm(ozr_letter side, ozr_letter uplo, ozr_letter transa, ozr_letter diag, ozr_in m, ozr_in n, const T* alpha,
           const T* ap, T* b, ozr_in ldb) {
  if (*m < 1 || *n < 1) return;
  if (rejected<T>("PTRMM", -blas::wrong_ptrmm_argument(uplo, transa, diag, *m, *ldb))) return;
  const bool left = blas::option_code(side, "LR", 1) == 0, plain = blas::option_code(transa, "NTC", 0) == 0;
  const PackedTriangle<T> a{ap, left ? *m : *n, blas::option_code(uplo, "UL", 0) == 1};
  const int64_t order = a.order, vectors = left ? *n : *m, width = std::min<int64_t>(128, order);
  const WorkArray<T> columns(order * width);
  if (columns.missing(letter<T> == 's' ? "SPTRMM" : "DPTRMM"))
    return by_vectors(left, uplo, plain, diag, order, vectors, *alpha, ap, b, *ldb);
  // Either the block of B collects from others, which are still old, or it adds to others, which are finished.
  const bool collects = left != plain, forward = collects == a.lower;
  const int64_t blocks = (order + width - 1) / width;
  const T one = 1;
  const auto part_of_b = [&](int64_t i) { return b + i * (left ? 1 : *ldb); };
  for (int64_t block = 0; block < blocks; ++block) {
    // With order 300 the blocks start at 0, 128 and 256; walking backward, the short one of 44
    // columns comes first.
    const int64_t first = (forward ? block : blocks - 1 - block) * width, size = std::min(width, order - first);
    for (int64_t j = first; j < first + size; ++j) {
      // Each element keeps its row number, so order serves as leading dimension for both kernels.
      // The opposite triangle isn't filled in; uplo keeps trmm away from it.
      if (a.lower) std::copy_n(a.column(j), order - j, &columns[(j - first) * order + j]);
      else std::copy_n(a.column(j), j + 1, &columns[(j - first) * order]);
    }
    const int64_t beside = a.lower ? first + size : 0, count = a.lower ? order - beside : first;
    const auto multiply_triangle = [&] {
      kernel::trmm(left ? "L" : "R", uplo, transa, diag, left ? &size : m, left ? n : &size, alpha, &columns[first],
                   &order, part_of_b(first), ldb);
    };
    const auto add_product = [&](int64_t to, int64_t rows, int64_t from, int64_t depth) {
      if (count < 1) return;
      if (left)
        kernel::gemm(transa, "N", &rows, n, &depth, alpha, &columns[beside], &order, part_of_b(from), ldb, &one,
                     part_of_b(to), ldb);
      else
        kernel::gemm("N", transa, m, &rows, &depth, alpha, part_of_b(from), ldb, &columns[beside], &order, &one,
                     part_of_b(to), ldb);
    };
    if (collects) {
      multiply_triangle();
      add_product(first, size, beside, count);
    } else {
      // The product must read this block of B before trmm overwrites it. When collecting, trmm
      // goes first, since it would otherwise multiply the added sums too.
      add_product(beside, count, first, size);
      multiply_triangle();
    }
  }
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_x##p##ptrmm, ozr::core::ptrmm<T>, OZR_PTRMM_TYPES(T))
OZR_FOR_REAL(EXPORT)
