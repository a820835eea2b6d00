// Kernels of block products: sizes up to 8 but 7 are constants where all three blocks lie alike.
#include "sparse/by_sparse/blocks.h"

#include "common/builds.h"
#include "sparse/kernels/block_sums.h"

namespace ozr::sparse {
namespace {

// Blocks of a and b are dense, with rows Size apart, while rows of c are ldc apart. Each row is
// summed apart and alpha applied once at the end, so c is read and written once a row.
template <int Size, class T>
OZR_HOT void alike(const BlockShape<T>& how, const T* __restrict a, const T* __restrict b, T* __restrict c) {
  const T alpha = how.alpha;
  for (int r = 0; r < Size; ++r, c += how.ldc) {
    T sum[Size];
    // The term k = 0 sets the sums, which therefore need no zeros first.
    for (int s = 0; s < Size; ++s) sum[s] = a[r * Size] * b[s];
    for (int k = 1; k < Size; ++k)
      for (int s = 0; s < Size; ++s) sum[s] += a[r * Size + k] * b[k * Size + s];
    for (int s = 0; s < Size; ++s) c[s] += alpha * sum[s];
  }
}

template <class T>
OZR_HOT void any(const BlockShape<T>& how, const T* __restrict a, const T* __restrict b, T* __restrict c) {
  const int64_t size = how.size;
  for (int64_t r = 0; r < size; ++r, c += how.ldc)
    for (int64_t k = 0; k < size; ++k) {
      // Alpha goes into the factor before the sum, so the last bits can differ from those of
      // alike().
      const T factor = how.alpha * a[how.a_by_rows ? r * size + k : r + k * size];
      if (how.b_by_rows)
        for (int64_t s = 0; s < size; ++s) c[s] += factor * b[k * size + s];
      else
        for (int64_t s = 0; s < size; ++s) c[s] += factor * b[k + s * size];
    }
}

}  // namespace

template <class T>
BlockProduct<T>::BlockProduct(int64_t size, int a_layout, int b_layout, int c_layout, int64_t ldc, T alpha)
    : kernel_(any<T>), swapped_(c_layout), shape_{size, ldc, a_layout == c_layout, b_layout == c_layout, alpha} {
  // operator() hands b over as the first factor then, so the flags must change places too. With
  // only b and c by columns, they go from false, true to true, false.
  if (swapped_) std::swap(shape_.a_by_rows, shape_.b_by_rows);
  if (shape_.a_by_rows && shape_.b_by_rows)
    with_constant_size(size, [&](auto constant) {
      // Sizes 1 and 7 keep any(), set above.
      if constexpr (constant() > 1 && constant() != 7) kernel_ = alike<constant(), T>;
    });
}

#define INSTANTIATE(p, T) template class BlockProduct<T>;
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::sparse
