// What the matrix-vector operations share: who may thread, and how a triangle's lines go to two groups of threads.
#pragma once

#include <cstdint>

#include "blas/engine/region_cost.h"
#include "common/splits.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {

// Threads belong to the maker's processors from class 2 on.
inline bool processor_threads() { return ozr_serv_tarvo_cpu() != 0 && ozr_serv_cpu_detect() >= cpu::ssse3; }

// The reproducibility modes of the old processors keep an operation on one thread; "auto" does where it stands for one.
inline bool mode_threads() {
  const int32_t mode = cbwr::mode();
  if (mode != cbwr::automatic) return mode < cbwr::compatible || mode > cbwr::sse4_1;
  const int32_t branch = ozr_serv_cbwr_get_auto_branch();
  return branch < cbwr::sse2 || branch > cbwr::sse4_1;
}

// Threads for a rank-1 update of m x n elements, which share out its columns.
template <class T>
int64_t rank_one_threads(int64_t m, int64_t n) {
  constexpr int64_t fewest_columns = 128, columns_a_thread = 32;
  const int64_t threads = n < fewest_columns ? 1 : threads_for_elements<T>(2 * m * n);  // read and written
  return threads <= 1 || !processor_threads() || !mode_threads() ? 1 : std::min(threads, n / columns_a_thread);
}

// n lines over t threads: the first half of the threads shares `first_share` lines, the others the rest. Pieces are
// multiples of 8 lines, the last thread takes what is left.
inline Range two_group_split(int64_t n, int64_t first_share, int64_t t, int64_t k) {
  const auto eights = [](int64_t lines, int64_t threads) { return lines / threads / 8 * 8; };
  const int64_t first_group = t / 2, second_group = t - first_group;
  const int64_t each = first_group ? eights(first_share, first_group) : 0;
  if (k < first_group) return {k * each, each};
  const int64_t taken = first_group * each, rest = eights(n - taken, second_group);
  const int64_t first = taken + (k - first_group) * rest;
  return {first, k == t - 1 ? n - first : rest};
}

}  // namespace ozr::blas
