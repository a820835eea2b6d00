// How the level-3 families cut rows, columns and depths, beside the general rules of common/splits.h. A split that
// feeds packed operands must fall on granules (gemm_kernel_map::mr, nr): take granular_split or register_block_split.
#pragma once

#include <cmath>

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

// Columns with about the same number of elements each, from some rows of a triangle. They hold a smaller triangle of
// `rows` columns and, before it in a lower one, after it in an upper one, `beside` full columns.
inline Range equal_area_split(int64_t rows, int64_t beside, bool lower, int64_t t, int64_t k) {
  const int64_t columns = rows + beside, share = (rows * (rows + 1) / 2 + beside * rows) / t;
  const auto tip = [&](int64_t shares) {  // so many columns from the tip on hold that many shares
    return static_cast<int64_t>((std::sqrt(static_cast<double>(share) * (8.0 * shares) + 1) - 1) * 0.5);
  };
  const auto cut = [&](int64_t i) {  // columns before piece i
    if (i == 0) return int64_t{0};
    if (i == t) return columns;
    const int64_t first = lower ? share * i / rows : tip(i);
    if (lower) return first < beside ? first : columns - tip(t - i);
    return first < rows ? first : columns - share * (t - i) / rows;
  };
  return {cut(k), cut(k + 1) - cut(k)};
}

// Slices of a depth: floor(n/t) each or, when the last thread would get more than t, one more; it takes the rest.
inline Range depth_slice(int64_t n, int64_t t, int64_t k) {
  const int64_t each = n / t + (n - (t - 1) * (n / t) > t ? 1 : 0);
  return {k * each, k == t - 1 ? n - k * each : each};
}

}  // namespace ozr::blas
