// A copy of the values of B in blocks of varying size.
#include "common/team.h"
#include "solver/record/export.h"

namespace ozr::solver::record {
namespace {

// The columns of a row ascend, and so do the listed blocks. Entries outside of them are left out.
template <class I, class T>
void fill_slab(const SolverData<I>& data, int64_t block_row, T* to) {
  const BlockCopy<I>& copy = data.record.vbsr;
  const bool general = data.method().has_u();
  const Array<I>& starts = general ? copy.block_row_start : copy.block_row_start_sym;
  const Array<I>& blocks = general ? copy.block_col : copy.block_col_sym;
  const T* const values = data.factor->values.template as<T>();
  // Places in a block for which the matrix has no entry stay zero.
  std::fill(to + copy.value_start[block_row], to + copy.value_start[block_row + 1], T(0));
  to += copy.value_start[block_row];
  const Range rows = data.rows_of_block(block_row);
  // The slab is stored row by row across all its blocks, so `to` runs on and never goes back. With
  // blocks of columns 0-1 and 4-6 a row takes 5 values, and column 5 of the second row lands at 5
  // + 2 + 1 = 8.
  for (int64_t i = rows.first; i < rows.end(); ++i)
    for (int64_t b = starts[block_row], p = data.ia[i]; b < starts[block_row + 1]; ++b) {
      const Range columns = data.rows_of_block(blocks[b]);
      // p keeps its place from block to block, so a row is passed only once.
      for (; p < data.ia[i + 1] && data.ja[p] < columns.end(); ++p)
        if (data.ja[p] >= columns.first) to[data.ja[p] - columns.first] = values[p];
      to += columns.count;
    }
}

template <class I, class T>
int copy_to_blocks(SolverData<I>& data) {
  if (data.storage != Storage::vbsr) return OZR_SOLVER_SUCCESS;
  Values fresh;
  // Filled before it replaces the old values, so a lack of memory leaves those as they were.
  if (!fresh.take<T>(data, data.record.vbsr.value_count + 1)) return OZR_SOLVER_NO_MEMORY;
  run_team(data.nthreads, [&](Team team) {
    const Range own = block_split(data.block_count, team.size, team.rank);
    // Each slab has its own range of values, so the threads need no lock.
    for (int64_t i = own.first; i < own.end(); ++i) fill_slab(data, i, fresh.as<T>());
  });
  data.record.vbsr.values = std::move(fresh);
  return OZR_SOLVER_SUCCESS;
}

}  // namespace

#define EXPORT(b, I, R) OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_copy_a2l_value_omp, copy_to_blocks, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
