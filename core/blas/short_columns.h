// Columns so short that one to four vectors hold them: going through them one by one takes longer than their elements.
#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::core {

// Calls work<bytes, vectors>() for the vectors that a column of so many bytes fills. The last one ends with the column,
// so it can overlap the one before. False where there are too many, or only one number.
template <class R, int bytes, bool widest = true, class Work>
[[gnu::always_inline]] inline bool on_column_vectors(int64_t height, Work work) {
  if constexpr (bytes > 2 * sizeof(R))
    if (height < bytes) return on_column_vectors<R, bytes / 2, false>(height, work);
  if (height < bytes || height > (widest ? std::min(4 * bytes, 128) : 2 * bytes)) return false;
  if constexpr (widest && bytes < 64)
    if (height > 2 * bytes) {
      if (height > 3 * bytes) work.template operator()<bytes, 4>();
      else work.template operator()<bytes, 3>();
      return true;
    }
  if (height == bytes) work.template operator()<bytes, 1>();
  else work.template operator()<bytes, 2>();
  return true;
}

}  // namespace ozr::core
