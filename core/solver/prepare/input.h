// The user's matrix, and the solver's own copy of it: scalar rows, sorted, without repeats, with every diagonal entry.
#pragma once

#include "common/builds.h"
#include "core/service/regions.h"
#include "core/solver/data.h"

namespace ozr::solver {

template <class I>
struct UserPattern {
  int64_t rows = 0;  // block rows
  int64_t block_size = 1;
  int64_t base = 1;
  bool upper = false;  // only the upper triangle is given
  const I* ia = nullptr;
  const I* ja = nullptr;

  bool starts_ascend() const { return ia && ia[0] == base && std::is_sorted(ia, ia + rows + 1); }
  // Whether the index can count both triangles with their diagonal. The starts ascend.
  bool fits() const;
  // The starts ascend, there are no more than fit, and columns are in range.
  bool valid(int64_t columns) const;
  // Whether the solver's copy would be the same, of a valid pattern.
  bool is_prepared() const;
  // What is wrong with one that isn't.
  void print_fault(int64_t columns) const;
  // About how many edges its graph has beyond those of a tree; only the magnitude counts where there are many.
  int64_t cycles() const;
  // Tells a later pattern from the analysed one. The pattern is valid.
  uint64_t fingerprint() const;
};

// Where the user's values go.
template <class I>
struct InputMap {
  Array<I> start;  // of each block row in the user's values, and one more
  Array<I> place;  // in the copy, for each of the user's values; -1 for one that is not read
};

// Makes `ia` and `ja` of the record. Row i is the user's scalar row `source[i]`, or without `source` row i. Diagonal
// blocks are made whole if `whole_blocks`. False without memory.
template <class I>
bool copy_pattern(const UserPattern<I>& user, const I* source, bool whole_blocks, SolverData<I>& data,
                  InputMap<I>& map);

// Sums the user's values into their places.
template <class I, class T>
void copy_values(const SolverData<I>& data, const InputMap<I>& map, const T* user, T* values);

// Threads for a pass over so many entries.
template <class I>
int64_t threads_for_pass(const SolverData<I>& data, int64_t entries) {
  constexpr int64_t entries_a_thread = 16384, entries_a_microsecond = 1000;
  if (entries < 2 * entries_a_thread) return 1;
  return core::useful_threads(std::clamp<int64_t>(entries / entries_a_thread, 1, data.nthreads),
                              static_cast<double>(entries) / entries_a_microsecond, {.late = 10});
}

}  // namespace ozr::solver
