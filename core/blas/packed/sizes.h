// The memory that a packed matrix needs.
#pragma once

#include "core/blas/engine/strips.h"
#include "core/blas/packed/family.h"
#include "core/blas/packed/layout.h"

namespace ozr::core {

// Enough for both layouts, wherever the buffer begins.
template <class F>
size_t packed_bytes(const char* which, int64_t m, int64_t n, int64_t k) {
  using namespace blas::packed;
  const bool is_a = *which == 'A' || *which == 'a';
  // Negative sizes count as zero, so no product below can turn negative.
  m = std::max<int64_t>(m, 0), n = std::max<int64_t>(n, 0), k = std::max<int64_t>(k, 0);
  const auto& strips = strip_kernels<typename F::Panel>();
  const int64_t lines = is_a ? m : n;
  const int64_t blocked_bytes =
      header_bytes + (F::stores_sums ? round_up(lines * 4, header_bytes) : 0) +
      round_up(lines, is_a ? strips.rows : strips.columns) * ceil_div(k, F::depth_a_step) * sizeof(typename F::Panel);
  constexpr int64_t element = sizeof(typename F::A);
  const int64_t rows = is_a ? m : k, columns = is_a ? k : n;
  // The start lies less than page_group past the buffer's, plus 4096 bytes. For a float A with m =
  // 1000 and k = 10, the leading dimension is 1024 + 128 = 1152, and the columns take 46080 bytes.
  const int64_t plain_bytes =
      page_group + 4096 + plain_ld(plain_layout(rows, element), rows, element) * columns * element;
  // The extra header_bytes covers the shift when the caller's buffer isn't aligned.
  return header_bytes + std::max(blocked_bytes, plain_bytes);
}

}  // namespace ozr::core
