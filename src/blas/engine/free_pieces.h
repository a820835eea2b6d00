// Shares work whose threads need nothing from each other. Each begins a block of its own, takes it piece by piece, and
// then helps with the others': nobody waits long for a thread that lost its processor.
#pragma once

#include <atomic>
#include <new>

#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"

namespace ozr::blas {

// Rows and columns that a product packs at a time; wider pieces of a block save nothing.
template <class T>
constexpr int64_t widest_piece = 6144 / sizeof(T);

// The lines of a block, rows or columns, that nobody has taken yet. Later pieces are smaller, as only they are taken by
// others as a rule, and each packs its operands anew.
class alignas(64) FreeLines {
 public:
  Range take(int64_t lines, int64_t granule, int64_t most) {
    for (int64_t first = taken_.load(std::memory_order_relaxed); first < lines;) {
      const int64_t left = lines - first, half = (left / 2 + granule - 1) / granule * granule;
      const int64_t count = left <= most / 3 ? left : std::min(half, most);
      if (taken_.compare_exchange_weak(first, first + count, std::memory_order_relaxed)) return {first, count};
    }
    return {};
  }

 private:
  std::atomic<int64_t> taken_{0};
};

// Work that takes one thread tens of milliseconds.
inline bool is_worth_pieces(double operations) { return operations >= 4e9; }

// Runs piece(block, lines) until all lines of all blocks are done; lines(block) says how many there are. A thread that
// gets no team runs alone() instead. False: there is no memory, and nothing is done.
template <class Lines, class Piece, class Alone>
bool run_free_pieces(double operations, int64_t threads, int64_t blocks, int64_t granule, int64_t most, Lines lines,
                     Piece piece, Alone alone) {
  const WorkArray<FreeLines> free(blocks);
  if (!free) return false;
  for (int64_t i = 0; i < blocks; ++i) new (&free[i]) FreeLines;
  std::atomic<int64_t> begun{0};  // beyond the first block of each thread
  const auto body = [&](Team team) {
    if (team.size == 1) return alone();
    const auto finish = [&](int64_t block) {
      const int64_t all = lines(block);
      for (Range part; !(part = free[block].take(all, granule, most)).empty();) piece(block, part);
    };
    for (int64_t block = team.rank; block < blocks; block = team.size + begun.fetch_add(1, std::memory_order_relaxed))
      finish(block);
    for (int64_t i = 1; i < blocks; ++i) finish((team.rank + i) % blocks);
  };
  // An exact region keeps its team while others need the processors. Long work gains by that, as no thread waits for
  // another here; short work would be over before all have begun.
  run_team(threads, body, is_worth_pieces(operations) ? platform::Region::exact : platform::Region::roomy);
  return true;
}

}  // namespace ozr::blas
