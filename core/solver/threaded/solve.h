// The drivers that solve with a factor in memory. Arrays are those of factor_view.h; supernodes count from 1.
#pragma once

#include "core/solver/factor_view.h"
#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

// Words of the dispatcher's control block, 64 bits wide in every build.
namespace solve_word {
enum : int {
  n = 0,                 // blocks
  real = 4,              // 1, or the values are complex
  into_b = 7,            // as for the scatter
  type = 11,             // an ozr_solver_type
  threads = 14,          //
  work_rows = 22,        // of the tallest panel: blocks, but scalars with varying blocks
  supernodes = 30,       //
  error = 47,            // out: -1 without memory, else unchanged
  failed = 49,           // out: 1 without memory, else 0
  pivoting = 50,         // 0 or 2: only 1 x 1 pivots
  stage = 54,            // a Stage
  no_tree = 55,          // 1: one thread sweeps
  domains = 59,          // of the tree table
  scaling = 66,          // at least 1: scales, and q for general types
  op = 67,               // an Op
  one_thread = 90,       // nonzero: one thread sweeps; for one right side it also gathers and scatters
  schur = 91,            // nonzero: stages stop at the Schur complement, and the diagonal one solves with it
  schur_rows = 95,       // scalars
  block_size = 104,      //
  varying_blocks = 106,  // 1 or 0
  count = 128
};
}  // namespace solve_word

// Words of its options: an ozr_solver_partial, and the marked scalar rows, which are the last ones.
namespace solve_option {
enum : int { partial = 59, marked = 60, count = 64 };
}  // namespace solve_option

inline constexpr int64_t least_order_for_solve_threads = 2000;
inline constexpr int solve_without_memory = 2;  // `status`; else it is 0
inline constexpr int own_domain_table = 777;    // as marks[0]: the domains are those of `domain_table`

// clang-format off
#define OZR_QBX_SOLVE_PANELS(X, I, T) \
  X(const I*, supernode_first) X(const int64_t*, supernode_index_start) X(const I*, supernode_index) \
  X(const int64_t*, factor_column_start) X(T*, l_values) X(const int64_t*, u_column_start) X(T*, u_values)
#define OZR_QBX_SOLVE_PIVOTS(X, I) X(I*, pivots) X(I*, column_pivots)
#define OZR_QBX_SOLVE_VBSR(X) \
  X(const int64_t*, vbsr_value_start) X(const int64_t*, vbsr_row_offset) X(const int64_t*, block_first)
// `unsymmetric` nonzero: LU; else `factor_kind` 2: L D L^*, and Cholesky otherwise. `symmetry` 1: not Hermitian.
#define OZR_QBX_SOLVE_KIND(X, I) \
  X(const I*, factor_kind) X(const I*, unsymmetric) X(const I*, symmetry) X(const I*, stage) X(const I*, op)

// The dispatcher: gathers b into x, solves and scatters. Values are pairs of R where they are complex. `work` has a
// column for each thread up to nrhs; `marks` has an entry for each supernode, and at least two.
#define OZR_QBX_SOLVE(X, I, R) \
  X(const I*, nrhs) X(R*, x) X(R*, b) X(const I*, perm) X(const void*, unused) OZR_QBX_SOLVE_PANELS(X, I, R) \
  X(const I*, column_supernode) OZR_QBX_SOLVE_PIVOTS(X, I) X(int64_t*, control) X(const int64_t*, options) \
  X(R*, work) X(const I*, q) X(const R*, scales) X(const I*, tree) X(I*, marks) OZR_QBX_SOLVE_VBSR(X) \
  X(const I*, input_block_first)
// In place, in the factor's order; threads share the right sides. options[1] is an ozr_solver_partial.
#define OZR_QBX_SOLVE_COLUMNS(X, I, T) \
  X(const I*, block_size) X(const I*, n) X(const I*, threads) X(const I*, nrhs) X(const I*, work_rows) \
  X(const I*, supernodes) X(const I*, first_supernode) X(const I*, last_supernode) OZR_QBX_SOLVE_PANELS(X, I, T) \
  OZR_QBX_SOLVE_PIVOTS(X, I) X(T*, x) X(const I*, diagonal_pivots) X(const I*, options) OZR_QBX_SOLVE_KIND(X, I) \
  X(const I*, diagonal_with_forward) X(I*, status)
// The same for one right side; threads share the tree, and there may be fewer of them than domains.
#define OZR_QBX_SOLVE_TREE(X, I, T) \
  X(const I*, block_size) X(const I*, n) X(const void*, unused) X(const I*, domain_table) X(const I*, work_rows) \
  X(const I*, supernodes) OZR_QBX_SOLVE_PANELS(X, I, T) OZR_QBX_SOLVE_PIVOTS(X, I) X(T*, x) \
  X(const I*, diagonal_pivots) X(const I*, domains) X(const I*, tree) X(I*, marks) OZR_QBX_SOLVE_KIND(X, I) \
  X(I*, status)
#define OZR_QBX_SOLVE_COLUMNS_VBSR(X, I, T) OZR_QBX_SOLVE_COLUMNS(X, I, T) OZR_QBX_SOLVE_VBSR(X)
#define OZR_QBX_SOLVE_TREE_VBSR(X, I, T) OZR_QBX_SOLVE_TREE(X, I, T) OZR_QBX_SOLVE_VBSR(X)

// One record serves a driver and its twin for varying blocks.
template <class I, class R> struct SolveArguments { OZR_QBX_SOLVE(OZR_FIELD, I, R) };
template <class I, class T> struct SolveColumnsArguments { OZR_QBX_SOLVE_COLUMNS_VBSR(OZR_FIELD, I, T) };
template <class I, class T> struct SolveTreeArguments { OZR_QBX_SOLVE_TREE_VBSR(OZR_FIELD, I, T) };

// X(exported name, overload, record, list, index, element)
#define OZR_SOLVE_DRIVERS_(X, prefix, suffix, I, T) \
  X(prefix##ll_##suffix, solve_columns, SolveColumnsArguments, OZR_QBX_SOLVE_COLUMNS, I, T) \
  X(prefix##ll_vbsr_##suffix, solve_columns_vbsr, SolveColumnsArguments, OZR_QBX_SOLVE_COLUMNS_VBSR, I, T) \
  X(prefix##omp_kxn_##suffix, solve_tree, SolveTreeArguments, OZR_QBX_SOLVE_TREE, I, T) \
  X(prefix##omp_kxn_vbsr_##suffix, solve_tree_vbsr, SolveTreeArguments, OZR_QBX_SOLVE_TREE_VBSR, I, T)
#define OZR_SOLVE_DRIVERS(X, b, I, R) \
  OZR_SOLVE_DRIVERS_(X, ozr_qbx_##b##blkslv_, real, I, R) \
  OZR_SOLVE_DRIVERS_(X, ozr_qbx_##b##blkslv_, cmplx, I, std::complex<R>)

#define OZR_DECLARE_SOLVE(...) OZR_DECLARE_DRIVER(void, __VA_ARGS__)
#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_DECLARE_SOLVE(ozr_qbx_##b##sssslv_thr_quorbex, dispatch_solve, SolveArguments, OZR_QBX_SOLVE, I, R) \
  OZR_SOLVE_DRIVERS(OZR_DECLARE_SOLVE, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#undef OZR_DECLARE_SOLVE
// clang-format on

}  // namespace ozr::solver::threaded
