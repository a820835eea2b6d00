// Batches in compact storage: threads take whole packs, so that none share a vector register.
#pragma once

#include <algorithm>
#include <atomic>

#include "core/common/compact.h"
#include "core/lapack/threads.h"

namespace ozr::lapack {

// Threads for nm matrices of `work` operations each.
template <class T>
int64_t compact_threads(int32_t format, int64_t nm, int64_t work) {
  constexpr double operations_a_microsecond = 32'000;
  const int64_t width = core::pack_width<T>(format);
  if (width == 0 || nm <= width) return 1;
  return threads_for(static_cast<double>(nm * work) / operations_a_microsecond, {}, (nm + width - 1) / width);
}

// Where the array of matrix `k` begins; dimensions are those of one matrix.
template <class T>
int64_t compact_offset(int32_t layout, int64_t m, int64_t n, int64_t ld, int64_t k) {
  return k * ld * (layout == 102 ? n : m) * static_cast<int64_t>(sizeof(T) / sizeof(real_t<T>));
}

// kernel(first matrix, count, rank, info) on the whole batch or on the packs of each thread; info tells the earliest
// pivot that any of them found.
template <class T, class Kernel>
void on_packs(int32_t format, int64_t nm, int64_t threads, int64_t* info, Kernel kernel) {
  if (threads <= 1) return kernel(0, nm, 0, info);
  kernel(0, 0, 0, info);  // only checks the arguments
  if (*info != 0) return;
  std::atomic<int64_t> earliest{0};
  run_team(threads, [&](Team team) {
    const Range own = block_split(nm, team.size, team.rank, core::pack_width<T>(format));
    int64_t found = 0;
    if (!own.empty()) kernel(own.first, own.count, team.rank, &found);
    int64_t old = earliest;
    while (found != 0 && (old == 0 || found < old) && !earliest.compare_exchange_weak(old, found)) {
    }
  });
  *info = earliest;
}

}  // namespace ozr::lapack
