// What the matrix-vector operations share: who may thread, and how a triangle's lines go to two groups of threads.
#pragma once

#include <cstdint>

#include "blas/engine/region_cost.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/service/data_call.h"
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

// Threads for a triangle of order n that is read or written so many times. Each gets enough of its lines, as they are
// dealt out in eights.
template <class T>
int64_t triangle_threads(int64_t n, int64_t passes) {
  constexpr int64_t lines_a_thread = 32;
  const int64_t threads = threads_for_elements<T>(passes * n * n / 2);
  return threads <= 1 || !processor_threads() || !mode_threads() ? 1 : std::min(threads, n / lines_a_thread);
}

// Threads for a rank-1 update of m x n elements.
template <class T>
int64_t rank_one_threads(int64_t m, int64_t n) {
  constexpr double shortest = 11;  // as measured; they are read and written
  const int64_t threads =
      threads_to_read(2 * static_cast<double>(m) * n * sizeof(T) / core::bytes_read_a_microsecond, shortest);
  return threads <= 1 || !processor_threads() || !mode_threads() ? 1 : threads;
}

// Runs update(rows, columns) on threads, which share out the columns. If these are few, some get cut.
template <class T>
void on_rank_one_pieces(int64_t threads, int64_t m, int64_t n, const T* a, int64_t lda,
                        Callback<void(Range, Range)> update) {
  constexpr int64_t many = 16, line = 64 / sizeof(T);
  const core::DataCall call(threads, {core::Elements::matrix(m, n, a, lda)});
  run_team(call.threads(), [&](Team team) {
    const Range mine = block_split(m * n, team.size, team.rank, n < many * team.size ? line : m);
    for (int64_t done = mine.first; done < mine.end();) {
      const int64_t column = done / m, row = done % m, left = mine.end() - done;
      const Range rows{row, std::min(m - row, left)}, columns{column, rows.count == m ? left / m : 1};
      update(rows, columns);
      done += rows.count * columns.count;
    }
  });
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
