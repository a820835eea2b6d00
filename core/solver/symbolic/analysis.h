// From the pattern of B to the structure of its factors: order, supernodes, domains, update lists and value map.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

// Fills `column_counts` from the graph, the order and the tree. False without memory.
template <class I>
struct ColumnCounter {
  virtual bool count_columns(PatternData<I>& pattern) = 0;

 protected:
  ~ColumnCounter() = default;
};

template <class I>
struct AnalysisWishes {
  // Blocks are given up where they would part a pair. With bsr the pattern consists of whole blocks, and marks and a
  // given order keep them whole; with vbsr, `parameters` says how alike the rows of a block must be.
  Storage storage = Storage::scalar;
  int64_t block_size = 1;
  const I* given_order = nullptr;  // the scalar rows in the order of elimination, from 0; there are no pairs then
  int64_t domains = 1;             // a power of two
  int64_t ranks = 0;  // not 0: cut for so many ranks of a cluster, at most `domains`, instead of for threads
  ColumnCounter<I>* counter = nullptr;  // null: the threads count
  // Runs of rows without entries between them, each from the first of its rows; one more ends them. Scalar storage
  // only.
  const I* part_first = nullptr;
  int64_t parts = 0;
};

// Reads the settings, `order` (at least 1), `ia`, `ja` with their sizes, `nthreads`, marks and partners. Fills the
// structure of the factors, frees its work and leaves `ia` and `ja` as they were. Gives an ozr_solver_error.
template <class I>
OZR_API int analyse_structure(SolverData<I>& data, const AnalysisWishes<I>& wishes);

}  // namespace ozr::solver
