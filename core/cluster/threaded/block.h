// The drivers of the block kernel, all collective on `comm`, the user's handle. Rank 0 holds the analysis, and passes
// the arrays of SolverData with the same names; words of the method are those of core/solver/threaded/factor.h. The
// other ranks pass the same numbers, and find their arrays in a RankStore. Factor values are always a rank's own share
// (distribution.h).
#pragma once

#include <bit>

#include "core/solver/array.h"
#include "core/solver/threaded/factor.h"

namespace ozr::cluster::threaded {

// What a rank other than 0 keeps of an analysis: the first factorization fills it. One pointer for each slot.
template <class I, class T>
struct RankStore {
  template <class V>
  using Array = solver::Array<V>;

  Array<I> tree_ranges;
  solver::Ledger* ledger = nullptr;  // counts the arrays; may be null
  Array<int64_t> block_first;
  Array<I> update_source;
  Array<int64_t> vbsr_value_start;
  Array<I> column_supernode;
  Array<int64_t> vbsr_row_offset;  // as supernode_index
  Array<I> update_row_count;
  Array<int64_t> vbsr_input_value_start;
  Array<I> supernode_first;
  Array<I> map_column_start;  // the maps hold the rank's own columns only
  Array<int64_t> factor_column_start, supernode_index_start;
  void *slot_13 = nullptr, *slot_14 = nullptr;
  Array<int64_t> update_list_start;
  void* slot_16 = nullptr;
  Array<T> values;  // of the matrix last factored
  Array<I> panel_dist, map_input_pos;
  Array<int64_t> map_factor_pos;
  Array<T>* l_values = nullptr;  // the caller's table, one for each factor
  Array<I> supernode_index;      // as `rank_record` says
  Array<int64_t> rank_record;
  Array<real_t<T>> scale_factors;
  Array<I> map_input_row, new_to_old, col_index, pivots, tree_node_ranks, column_pivots, u_map_column_start;
  Array<int64_t> u_map_factor_pos;
  Array<T>* u_values = nullptr;  // as l_values
  Array<int64_t> u_column_start;
  Array<I> row_start;
};
static_assert(sizeof(RankStore<int32_t, float>) == 36 * sizeof(void*));

// PivotCounts::growth, or minus Pivoting::lost, in a word of 32 bits.
struct FloatWord {
  static int32_t of(double number) { return std::bit_cast<int32_t>(static_cast<float>(number)); }
  static double read(int64_t word) { return std::bit_cast<float>(static_cast<int32_t>(word)); }
};

// clang-format off
// `row_start` and `col_index` may be null unless entries are scaled; else the others keep a copy. On rank 0 the first
// of `ready_flag` says whether input blocks are stored by rows, and on return has the growth (FloatWord). Where the
// second is negative, it is minus the size that pivots below `fct_tolerance` must have to be kept. All ranks get
// `status`: 0, the input index of a block column whose pivot is not positive, or an ozr_solver_error. With pivots, rank
// 0 gets all of them and the sums of the counts; without, each rank its own counts. The ranks take work space
// themselves, and read no lists of ancestors.
#define OZR_CQBX_FACTOR(X, I, T) \
  X(void*, rank_store) X(const I*, row_start) X(const I*, col_index) X(const T*, values) X(const void*, unused_5) \
  X(const I*, n) X(const I*, supernode_count) X(const int64_t*, l_blocks) X(const void*, unused_9) \
  X(const int64_t*, supernode_index_start) X(const I*, supernode_index) X(const int64_t*, factor_column_start) \
  X(T*, l_values) X(int64_t*, relative_map) X(int64_t*, update_index_list) X(const I*, update_work_blocks) \
  X(T*, update_work) X(const I*, update_count) X(const int64_t*, update_list_start) X(const I*, column_supernode) \
  X(const I*, supernode_first) X(I*, pivots) X(const I*, map_column_start) X(const int64_t*, map_factor_pos) \
  X(const I*, map_input_pos) X(const I*, new_to_old) X(const void*, unused_27) X(const I*, tree_ranges) \
  X(const I*, leaves) X(const I*, msglvl) X(I*, status) X(const int64_t*, u_blocks) X(const int64_t*, u_column_start) \
  X(T*, u_values) X(const I*, u_map_column_start) X(const int64_t*, u_map_factor_pos) X(I*, column_pivots) \
  X(I*, replaced_pivots) X(const real_t<T>*, fct_tolerance) X(const real_t<T>*, scale_factors) X(const I*, pivot_kind) \
  X(const I*, scaling_on) X(I*, negative_pivots) X(I*, positive_pivots) X(const I*, map_input_row) \
  X(const int64_t*, update_list_size) X(I*, ready_flag) X(const int64_t*, anc_ptr) X(const I*, anc_row) \
  X(const I*, anc_height) X(const I*, update_source) X(const I*, update_row_count) X(const I*, unsymmetric) \
  X(const I*, factor_kind) X(const I*, conjugation_sign) X(const I*, factor_slot) X(const I*, block_size) \
  X(const int32_t*, comm)
#define OZR_CQBX_FACTOR_VBSR(X, I, T) OZR_CQBX_FACTOR(X, I, T) OZR_QBX_VARYING_BLOCKS(X) X(const int64_t*, value_count)

// x comes as the right sides and leaves as the solution, in the factor's order; off rank 0 it is only room. Rank 0
// gets the last two tables from rank 1, if there is one. `stage` is a Stage and `transpose` an Op.
#define OZR_CQBX_SOLVE_FACTOR(X, I, T) \
  X(const int64_t*, rank_record) X(const I*, n) X(const void*, unused_3) X(const I*, nrhs) X(const void*, unused_5) \
  X(const I*, supernode_count) X(const I*, supernode_first) X(const int64_t*, supernode_index_start) \
  X(const I*, supernode_index) X(const int64_t*, factor_column_start) X(T*, l_values) X(const int64_t*, u_column_start) \
  X(T*, u_values) X(I*, pivots) X(I*, column_pivots) X(T*, x) X(const I*, diagonal_pivots)
#define OZR_CQBX_SOLVE_WAY(X, I) \
  X(const I*, leaves) X(const I*, tree_ranges) X(const I*, panel_dist) X(const I*, tree_node_ranks) \
  X(const I*, unsymmetric) X(const I*, factor_kind) X(const I*, conjugation_sign) X(const I*, stage) \
  X(const I*, transpose) X(const I*, block_size) X(I*, status) X(const int32_t*, comm)
#define OZR_CQBX_SOLVE_BLOCKS(X) \
  X(const int64_t*, vbsr_value_start) X(const int64_t*, vbsr_row_offset) X(const int64_t*, block_first)
#define OZR_CQBX_SOLVE_ONE(X, I, T) OZR_CQBX_SOLVE_FACTOR(X, I, T) X(I*, unused_marks) OZR_CQBX_SOLVE_WAY(X, I)
#define OZR_CQBX_SOLVE_MANY(X, I, T) OZR_CQBX_SOLVE_FACTOR(X, I, T) OZR_CQBX_SOLVE_WAY(X, I)
#define OZR_CQBX_SOLVE_ONE_VBSR(X, I, T) OZR_CQBX_SOLVE_ONE(X, I, T) OZR_CQBX_SOLVE_BLOCKS(X)
#define OZR_CQBX_SOLVE_MANY_VBSR(X, I, T) OZR_CQBX_SOLVE_MANY(X, I, T) OZR_CQBX_SOLVE_BLOCKS(X)

template <class I, class T> struct Factor { OZR_CQBX_FACTOR(OZR_FIELD, I, T) };
template <class I, class T> struct FactorVbsr { OZR_CQBX_FACTOR_VBSR(OZR_FIELD, I, T) };
template <class I, class T> struct SolveOne { OZR_CQBX_SOLVE_ONE(OZR_FIELD, I, T) };
template <class I, class T> struct SolveMany { OZR_CQBX_SOLVE_MANY(OZR_FIELD, I, T) };
template <class I, class T> struct SolveOneVbsr { OZR_CQBX_SOLVE_ONE_VBSR(OZR_FIELD, I, T) };
template <class I, class T> struct SolveManyVbsr { OZR_CQBX_SOLVE_MANY_VBSR(OZR_FIELD, I, T) };
// Another record with these `arguments`, for the driver that takes fewer of them.
#define OZR_CQBX_PART_OF(Record, LIST) Record<I, T>{OZR_BUT_FIRST(_ LIST(OZR_NEXT_MEMBER, I, T))}

// D(result, exported name, name in C++, record, list, index, element). The result is the status once more.
#define OZR_CQBX_FACTOR_DRIVERS(D, b, I, T, kind) \
  D(I, ozr_qbx_##b##blkl_cquorbex_##kind, factor, Factor, OZR_CQBX_FACTOR, I, T) \
  D(I, ozr_qbx_##b##blkl_cquorbex_vbsr_##kind, factor, FactorVbsr, OZR_CQBX_FACTOR_VBSR, I, T)
#define OZR_CQBX_SOLVE_DRIVERS(D, b, I, T, kind) \
  D(I, ozr_qbx_##b##slv_omp_##kind, solve, SolveOne, OZR_CQBX_SOLVE_ONE, I, T) \
  D(I, ozr_qbx_##b##slv_omp_nrhs_##kind, solve, SolveMany, OZR_CQBX_SOLVE_MANY, I, T) \
  D(I, ozr_qbx_##b##slv_omp_vbsr_##kind, solve, SolveOneVbsr, OZR_CQBX_SOLVE_ONE_VBSR, I, T) \
  D(I, ozr_qbx_##b##slv_omp_nrhs_vbsr_##kind, solve, SolveManyVbsr, OZR_CQBX_SOLVE_MANY_VBSR, I, T)
#define OZR_CQBX_REAL_AND_COMPLEX(DRIVERS, D, b, I, R) DRIVERS(D, b, I, R, real) DRIVERS(D, b, I, std::complex<R>, cmplx)
#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_CQBX_REAL_AND_COMPLEX(OZR_CQBX_FACTOR_DRIVERS, OZR_DECLARE_DRIVER, b, I, R) \
  OZR_CQBX_REAL_AND_COMPLEX(OZR_CQBX_SOLVE_DRIVERS, OZR_DECLARE_DRIVER, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::cluster::threaded
