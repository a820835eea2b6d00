// How the level-3 families cut rows, columns and depths, beside the general rules of common/splits.h. A split that
// feeds packed operands must fall on granules (gemm_kernel_map::mr, nr): take granular_split or register_block_split.
#pragma once

#include "common/splits.h"

namespace ozr::blas {

// Packing slices: pieces of ceil(n/t) rounded up to the granule; the last ones can be short or empty.
inline Range granular_split(int64_t n, int64_t t, int64_t k, int64_t granule) {
  const int64_t each = ((n + t - 1) / t + granule - 1) / granule * granule, first = each * k;
  return first >= n ? Range{} : Range{first, std::min(each, n - first)};
}

// Blocks of C without regard to granules: floor(n/t) each, or one more when the last thread would otherwise get more
// than that; the last one takes the rest.
inline Range near_even_split(int64_t n, int64_t t, int64_t k) {
  int64_t each = n / t;
  if (n - (t - 1) * each > each + 1) ++each;
  const int64_t first = k * each;
  if (first >= n) return {};
  return {first, k == t - 1 ? n - first : std::min(each, n - first)};
}

// Blocks of C in whole granules; one thread takes what is left over.
inline Range register_block_split(int64_t n, int64_t t, int64_t k, int64_t granule) {
  const int64_t each = n / t / granule * granule, rest = n - t * each;
  if (rest <= granule) return k == 0 ? Range{0, each + rest} : Range{k * each + rest, each};
  const int64_t larger = rest / granule;  // threads with one granule more, the last of them with the rest as well
  if (k >= larger) return {k * each + rest, each};
  return {k * (each + granule), each + (k == larger - 1 ? rest - k * granule : granule)};
}

}  // namespace ozr::blas
