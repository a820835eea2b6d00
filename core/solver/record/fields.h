// What the drivers of the record engine need beside the analysis. They take no argument but the record.
#pragma once

#include <cstdint>

#include "core/solver/array.h"
#include "core/solver/method.h"
#include "core/solver/store/file.h"

namespace ozr::solver {

// What each factor has beside its `Factor`.
struct RecordFactor {
  ScratchFile file;                    // out of core: all of L, then all of U (store/panel_store.h)
  Values diagonals;                    // out of core, of L D L^*: D stays in memory
  Array<int64_t> inverse_block_start;  // from 0; the factorization driver takes both
  Values inverse_blocks;
};

// B in blocks of varying size, all from 0. A block row is one dense slab by rows, as wide as its listed blocks.
template <class I>
struct BlockCopy {
  Array<I> block_row_start, block_col;          // of general types
  Array<I> block_row_start_sym, block_col_sym;  // of the others
  Array<I> value_start;
  int64_t value_count = 0;
  Values values;
};

template <class I>
struct RecordFields {
  RecordFactor* factor = nullptr;  // goes with SolverData::factor
  BlockCopy<I> vbsr;

  // The sparse Schur complement, with room for schur_entries(). The dense one goes to `solution`.
  I* schur_ia = nullptr;
  I* schur_ja = nullptr;
  void* schur_values = nullptr;
  void* pivots = nullptr;  // the factorization hands out its diagonal, by scalar column, unless this is null

  // Scalar rows from 0: row i of the factor is row perm[i] of B.
  Array<I> perm, inverse_perm;
  Stage solve_stage = Stage::all;
  int partial = 0;  // as in SolveCall
  int64_t nrhs = 0;
  void* rhs = nullptr;  // these two in the order of B
  void* solution = nullptr;
  Values solution_copy;             // in the order of the factor
  bool carries_right_side = false;  // out of core: the factorization does the forward sweep of a solve that follows
};

// Of the first so many rows of a Schur complement of this size: whole rows, or their parts in the lower triangle.
constexpr int64_t schur_entries(bool general, int64_t size, int64_t rows) {
  return general ? rows * size : rows * (rows + 1) / 2;
}

}  // namespace ozr::solver
