// The drivers that factor a matrix in memory. Arrays are those of SolverData with the same names; besides:
//   thread_index_map     n for each thread
//   thread_update_rows   n for each thread; only the drivers of the tree use it
//   thread_work          thread_work_size x block_size^2 for each thread; below factor_work_size() it is not used
//   ready_count          one for each supernode; on entry the first is not zero if input blocks are stored by rows
//   map_column_start     may be null: the factor then holds the matrix already
//   scale_factors        with `scaling_on` and an indefinite `factor_kind` the entries are scaled while they are
//   loaded:
//                        by col_index of an entry (new_to_old if it is mirrored), and by map_input_row, which for LU
//                        counts in a second set of n
// With varying blocks a `block_size` above 1 says that the input consists of blocks, too.
#pragma once

#include "core/solver/factor_view.h"
#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

enum FactorKind { definite_factor = 0, indefinite_factor = 2 };
enum PivotKind { single_pivots = 0, paired_pivots = 1 };
enum SchurMode { schur_off = -1, no_schur = 0, store_schur = 1, factor_schur = 2 };
// A positive error is the input index of a block column whose pivot is not positive.

// A method as the drivers take it, and back.
template <class I>
struct MethodWords {
  explicit MethodWords(Method method)
      : unsymmetric(method.has_u()),
        factor_kind(method.kind == Kind::cholesky ? definite_factor : indefinite_factor),
        pivot_kind(method.kind == Kind::diagonal ? single_pivots : paired_pivots),
        conjugation_sign(method.hermitian ? -1 : 1) {}
  I unsymmetric, factor_kind, pivot_kind, conjugation_sign;
};
template <class T>
Method method_of_words(bool unsymmetric, int64_t factor_kind, bool diagonal_pivots, int64_t conjugation_sign) {
  if (unsymmetric) return {Kind::lu, false};
  if (factor_kind == definite_factor) return {Kind::cholesky, is_complex<T>};
  return {diagonal_pivots ? Kind::diagonal : Kind::bunch_kaufman, is_complex<T> && conjugation_sign < 0};
}
template <class T, class Arguments>
Method method_in(const Arguments& a) {
  return method_of_words<T>(*a.unsymmetric, *a.factor_kind, *a.pivot_kind == single_pivots, *a.conjugation_sign);
}

// The factor in the arguments of a driver.
template <class I, class T, class Arguments>
FactorView<I, T> view_in(const Arguments& a, Method method, I* pivots, I* column_pivots) {
  FactorView<I, T> factor{{*a.supernode_count, a.supernode_first, a.supernode_index_start, a.supernode_index,
                           a.factor_column_start, method.has_u() ? a.u_column_start : nullptr, *a.block_size},
                          a.l_values,
                          method.has_u() ? a.u_values : nullptr,
                          pivots,
                          column_pivots};
  if constexpr (requires { a.block_first; }) {
    factor.block_first = a.block_first;
    factor.vbsr_value_start = a.vbsr_value_start;
    factor.vbsr_row_offset = a.vbsr_row_offset;
  }
  return factor;
}

// clang-format off
// Threads take the supernodes from one list.
#define OZR_QBX_FACTOR_LIST(X, I, T) \
  X(const void*, unused_1) X(const I*, col_index) X(const T*, values) X(const I*, thread_count) X(const I*, n) \
  X(const I*, supernode_count) X(const int64_t*, total_work) X(const int64_t*, supernode_index_start) \
  X(const I*, supernode_index) X(const int64_t*, factor_column_start) X(T*, l_values) X(int64_t*, thread_index_map) \
  X(int64_t*, thread_update_rows) X(const I*, thread_work_size) X(T*, thread_work) X(const I*, update_count) \
  X(const int64_t*, update_list_start) X(const I*, column_supernode) X(const I*, supernode_first) X(I*, column_pivots) \
  X(const I*, map_column_start) X(const int64_t*, map_factor_pos) X(const I*, map_input_pos) X(const I*, new_to_old) \
  X(const void*, unused_2) X(const I*, msglvl) X(I*, error) X(const void*, unused_3) X(const int64_t*, u_column_start) \
  X(T*, u_values) X(const I*, u_map_column_start) X(const int64_t*, u_map_factor_pos) X(I*, column_fct_info) \
  X(I*, replaced_pivots) X(const real_t<T>*, fct_tolerance) X(const real_t<T>*, scale_factors) X(const I*, pivot_kind) \
  X(const I*, scaling_on) X(I*, negative_pivots) X(I*, positive_pivots) X(const I*, map_input_row) X(I*, ready_count) \
  X(const I*, update_source) X(const I*, update_row_count) X(const I*, unsymmetric) X(const I*, factor_kind) \
  X(const I*, conjugation_sign) X(const I*, schur_mode) X(const I*, schur_size) X(T*, schur_matrix) \
  X(T*, input_diagonal) X(T*, factor_diagonal) X(const I*, export_diagonal) X(const I*, block_size) \
  X(const I*, supernode_order)

// Two groups of threads take a half of the domains each, then all take what lies above. `subtree_ranges` are the
// words of a TreeTable; `node_order`, one for each supernode, is work space.
#define OZR_QBX_FACTOR_TREE(X, I, T) \
  X(const void*, unused_1) X(const I*, col_index) X(const T*, values) X(const I*, thread_count) X(const I*, n) \
  X(const I*, supernode_count) X(const int64_t*, total_work) X(const void*, unused_2) \
  X(const int64_t*, supernode_index_start) X(const I*, supernode_index) X(const int64_t*, factor_column_start) \
  X(T*, l_values) X(int64_t*, thread_index_map) X(int64_t*, thread_update_rows) X(const I*, thread_work_size) \
  X(T*, thread_work) X(const I*, update_count) X(const int64_t*, update_list_start) X(const I*, column_supernode) \
  X(const I*, supernode_first) X(I*, column_pivots) X(const I*, map_column_start) X(const int64_t*, map_factor_pos) \
  X(const I*, map_input_pos) X(const I*, new_to_old) X(const void*, unused_3) X(const I*, subtree_ranges) \
  X(const I*, subtree_count) X(const I*, msglvl) X(I*, error) X(const void*, unused_4) X(const int64_t*, u_column_start) \
  X(T*, u_values) X(const I*, u_map_column_start) X(const int64_t*, u_map_factor_pos) X(I*, column_fct_info) \
  X(I*, replaced_pivots) X(const real_t<T>*, fct_tolerance) X(const real_t<T>*, scale_factors) X(const I*, pivot_kind) \
  X(const I*, scaling_on) X(I*, negative_pivots) X(I*, positive_pivots) X(const I*, map_input_row) X(I*, ready_count) \
  X(const void*, unused_5) X(const void*, unused_6) X(const I*, update_source) X(const I*, update_row_count) \
  X(const I*, unsymmetric) X(const I*, factor_kind) X(const I*, conjugation_sign) X(I*, node_order) \
  X(const I*, super_parent) X(const I*, block_size)

#define OZR_QBX_VARYING_BLOCKS(X) \
  X(const int64_t*, vbsr_value_start) X(const int64_t*, vbsr_row_offset) X(const int64_t*, vbsr_input_value_start) \
  X(const int64_t*, block_first)
#define OZR_QBX_FACTOR_LIST_VBSR(X, I, T) OZR_QBX_FACTOR_LIST(X, I, T) X(const void*, unused_4) OZR_QBX_VARYING_BLOCKS(X)
#define OZR_QBX_FACTOR_TREE_VBSR(X, I, T) OZR_QBX_FACTOR_TREE(X, I, T) OZR_QBX_VARYING_BLOCKS(X)

template <class I, class T> struct FactorByList { OZR_QBX_FACTOR_LIST(OZR_FIELD, I, T) };
template <class I, class T> struct FactorByTree { OZR_QBX_FACTOR_TREE(OZR_FIELD, I, T) };
template <class I, class T> struct FactorVbsrByList { OZR_QBX_FACTOR_LIST_VBSR(OZR_FIELD, I, T) };
template <class I, class T> struct FactorVbsrByTree { OZR_QBX_FACTOR_TREE_VBSR(OZR_FIELD, I, T) };

// Those that have a result give the error once more.
#define OZR_FOR_FACTOR_DRIVERS(X, list, tree, b, I, R) \
  X(I, ozr_qbx_##b##blkl_ll_real, list, FactorByList, OZR_QBX_FACTOR_LIST, I, R) \
  X(I, ozr_qbx_##b##blkl_ll_vbsr_real, list, FactorVbsrByList, OZR_QBX_FACTOR_LIST_VBSR, I, R) \
  X(void, ozr_qbx_##b##blkl_ll_cmplx, list, FactorByList, OZR_QBX_FACTOR_LIST, I, std::complex<R>) \
  X(void, ozr_qbx_##b##blkl_ll_vbsr_cmplx, list, FactorVbsrByList, OZR_QBX_FACTOR_LIST_VBSR, I, std::complex<R>) \
  X(I, ozr_qbx_##b##blkl_omp_kxn_real, tree, FactorByTree, OZR_QBX_FACTOR_TREE, I, R) \
  X(I, ozr_qbx_##b##blkl_omp_kxn_vbsr_real, tree, FactorVbsrByTree, OZR_QBX_FACTOR_TREE_VBSR, I, R) \
  X(I, ozr_qbx_##b##blkl_omp_kxn_cmplx, tree, FactorByTree, OZR_QBX_FACTOR_TREE, I, std::complex<R>) \
  X(I, ozr_qbx_##b##blkl_omp_kxn_vbsr_cmplx, tree, FactorVbsrByTree, OZR_QBX_FACTOR_TREE_VBSR, I, std::complex<R>)
#define OZR_DECLARE_BUILD(b, I, R) OZR_FOR_FACTOR_DRIVERS(OZR_DECLARE_DRIVER, factor, factor, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::solver::threaded
