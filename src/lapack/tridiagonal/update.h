// The rank-2k update that follows each panel: A -= V*W^H + W*V^H on one triangle. Threads take blocks of
// columns.
#pragma once

#include <atomic>
#include <memory>
#include <new>

#include "core/lapack/serial.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
struct PanelUpdate {
  static constexpr int64_t width = 64;

  bool upper;
  int64_t n, k;
  const T* v;  // V and W have the rows of the matrix
  int64_t ldv;
  const T* w;
  int64_t ldw;

  // Calls body(rank, columns) for all blocks of columns. Threads begin with the columns that they multiply in
  // the next panel, so that these are in their caches, and then help the others.
  template <class Body>
  void on_blocks(int64_t threads, Body&& body) const {
    const int64_t blocks = (n + width - 1) / width;
    const std::unique_ptr<std::atomic<bool>[]> taken(new (std::nothrow) std::atomic<bool>[blocks]());
    run_team(taken ? std::min(threads, blocks) : 1, [&](Team team) {
      const int64_t own = triangle_split(n, team.size, team.rank, upper).first / width;
      for (int64_t i = 0; i < blocks; ++i) {
        const int64_t block = (own + i) % blocks, first = block * width;
        if (taken && taken[block].exchange(true, std::memory_order_relaxed)) continue;
        body(team.rank, Range{first, std::min(width, n - first)});
      }
    });
  }

  // Rows that the triangle has in these columns.
  Range rows(Range columns) const { return upper ? Range{0, columns.end()} : Range{columns.first, n - columns.first}; }

  // c holds rows(columns) of these columns.
  void apply(Range columns, T* c, int64_t ldc) const {
    const int64_t j = columns.first, outer = upper ? 0 : columns.end(), count = upper ? j : n - outer;
    serial::syr2k(upper ? 'U' : 'L', columns.count, k, T(-1), v + j, ldv, w + j, ldw, upper ? c + j : c, ldc);
    T* const rest = upper ? c : c + columns.count;
    serial::gemm('N', 'C', count, columns.count, k, T(-1), v + outer, ldv, w + j, ldw, T(1), rest, ldc);
    serial::gemm('N', 'C', count, columns.count, k, T(-1), w + outer, ldw, v + j, ldv, T(1), rest, ldc);
  }
};

}  // namespace ozr::lapack
