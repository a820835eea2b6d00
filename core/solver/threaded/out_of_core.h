// The drivers that factor and solve with the values in a file. Arrays are those of SolverData with the same names, for
// only the values leave memory; `scale_factors` are used as in threaded/factor.h. Besides:
//   l_buffer, u_buffer   OocControl::buffer_size values each
//   thread_index_map     n for each thread
//   thread_work          thread_work_size for each thread; below factor_work_size() it is not used
//   control              an OocControl<I, T>
//   state                one for each supernode; work space
//   node_ranges          not read: the drivers cut the supernodes into runs by themselves
//   op                   0 A, 1 A^T, 2 A^H; not read for real symmetric types
//   x                    right sides in the order of the factor
//   work                 not read; work_rows is the most rows below a diagonal block
#pragma once

#include <cstddef>

#include "core/solver/store/panel_store.h"
#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

enum OocMode { by_branches = 0, serial = 2, by_branches_too = 3 };  // any other: nothing is factored

// A factorization may also give OZR_SOLVER_NO_MEMORY or OZR_SOLVER_STOPPED. A positive error, unless the control block
// has one too, is the input index of a column whose pivot is not positive.
enum OocError { stopped_at_either_end = -1, read_failed = 1, write_failed = 2, no_room = -36 };

template <class I, class T>
struct OocControl {
  int64_t unused_0[10] = {};
  int64_t error = 0;  // becomes OZR_SOLVER_FILE_ERROR if the store fails
  int64_t unused_88[23] = {};
  int64_t phase = 0;
  int64_t no_fused_forward = 0;
  int64_t unused_288 = 0;
  RecordFactor* store = nullptr;
  int64_t unused_304 = 0;
  int64_t buffer_size = 0;  // for two of the largest panels at least
  int64_t unused_320[6] = {};
  int64_t mode = by_branches;
  int64_t unused_376[21] = {};
  SolverData<I>* data = nullptr;

  // Whether the factorization does the forward sweep, and the solve leaves it out.
  bool fuses_forward(int64_t nrhs) const {
    return (phase == OZR_SOLVER_ANALYSE_FACTOR_SOLVE || phase == OZR_SOLVER_FACTOR_SOLVE) && !no_fused_forward &&
           nrhs == 1;
  }
};

// clang-format off
using SomeOocControl = OocControl<int32_t, float>;
#define OZR_AT(field, offset) static_assert(offsetof(SomeOocControl, field) == offset);
OZR_AT(error, 80) OZR_AT(phase, 272) OZR_AT(no_fused_forward, 280) OZR_AT(store, 296) OZR_AT(mode, 368) OZR_AT(data, 544)
#undef OZR_AT

#define OZR_QBX_OOC_HEAD(X, I, T) \
  X(const void*, unused_1) X(const I*, col_index) X(const T*, values) X(const I*, supernode_count) \
  X(const I*, thread_count) X(const I*, n) X(const int64_t*, total_work) X(const void*, unused_2) \
  X(const int64_t*, supernode_index_start) X(const I*, supernode_index) X(const int64_t*, factor_column_start) \
  X(T*, l_buffer) X(const I*, op) X(int64_t*, thread_index_map) X(const void*, unused_3) X(const I*, thread_work_size) \
  X(T*, thread_work) X(const I*, update_count) X(int64_t*, state) X(const I*, column_supernode) \
  X(const I*, supernode_first) X(I*, column_pivots) X(const I*, map_column_start) X(const int64_t*, map_factor_pos) \
  X(const I*, map_input_pos) X(const I*, new_to_old) X(const void*, unused_4) X(const I*, node_ranges) \
  X(const I*, node_count) X(const I*, msglvl) X(I*, error) X(const void*, unused_5) X(T*, input_diagonal) \
  X(T*, factor_diagonal) X(const I*, export_diagonal) X(const I*, type)
#define OZR_QBX_OOC_U(X, I, T) \
  X(const void*, unused_6) X(const int64_t*, u_column_start) X(T*, u_buffer) X(const I*, u_map_column_start) \
  X(const int64_t*, u_map_factor_pos)
#define OZR_QBX_OOC_TAIL(X, I, T) \
  X(const int64_t*, update_list_start) X(const void*, unused_8) X(const void*, unused_9) X(const void*, unused_10) \
  X(const void*, unused_11) X(const void*, unused_12) X(const I*, update_source) X(const I*, update_row_count) \
  X(void*, control) X(const void*, unused_13) X(const I*, nrhs) X(T*, x) X(const I*, value_bytes)

#define OZR_QBX_OOC_LL(X, I, T) OZR_QBX_OOC_HEAD(X, I, T) X(const void*, unused_6) OZR_QBX_OOC_TAIL(X, I, T)
#define OZR_QBX_OOC_LDL(X, I, T) \
  OZR_QBX_OOC_HEAD(X, I, T) X(I*, replaced_pivots) X(const real_t<T>*, fct_tolerance) \
  X(const real_t<T>*, scale_factors) X(const I*, diagonal_pivots) X(const I*, scaling_on) X(I*, negative_pivots) \
  X(I*, positive_pivots) X(const I*, map_input_row) OZR_QBX_OOC_TAIL(X, I, T)
// Exchanges rows only. Its tolerance and its count of replaced pivots are those of OocControl::data->factor.
#define OZR_QBX_OOC_LU(X, I, T) \
  OZR_QBX_OOC_HEAD(X, I, T) OZR_QBX_OOC_U(X, I, T) X(const void*, unused_7) OZR_QBX_OOC_TAIL(X, I, T)
#define OZR_QBX_OOC_COMPLETE_LU(X, I, T) \
  OZR_QBX_OOC_HEAD(X, I, T) OZR_QBX_OOC_U(X, I, T) X(I*, column_fct_info) X(I*, replaced_pivots) \
  X(const real_t<T>*, fct_tolerance) X(const real_t<T>*, scale_factors) X(const I*, scaling_on) \
  X(const I*, map_input_row) OZR_QBX_OOC_TAIL(X, I, T)

#define OZR_QBX_OOC_SOLVE_HEAD(X, I, T) \
  X(const I*, n) X(const I*, nrhs) X(const I*, work_rows) X(const I*, thread_count) X(const I*, supernode_count) \
  X(const void*, unused_1) X(const I*, supernode_first) X(const int64_t*, supernode_index_start) \
  X(const I*, supernode_index) X(const int64_t*, factor_column_start) X(T*, l_buffer)
#define OZR_QBX_OOC_SOLVE_U(X, I, T) X(const int64_t*, u_column_start) X(T*, u_buffer)
#define OZR_QBX_OOC_SOLVE_OP(X, I, T) X(const I*, op) X(I*, column_pivots)
#define OZR_QBX_OOC_SOLVE_X(X, I, T) X(T*, x) X(T*, work)
#define OZR_QBX_OOC_SOLVE_TAIL(X) X(const void*, unused_2) X(const void*, unused_3) X(const int64_t*, stage) X(void*, control)

#define OZR_QBX_OOC_SOLVE_LL(X, I, T) \
  OZR_QBX_OOC_SOLVE_HEAD(X, I, T) OZR_QBX_OOC_SOLVE_OP(X, I, T) OZR_QBX_OOC_SOLVE_X(X, I, T) OZR_QBX_OOC_SOLVE_TAIL(X)
#define OZR_QBX_OOC_SOLVE_LDL(X, I, T) \
  OZR_QBX_OOC_SOLVE_HEAD(X, I, T) OZR_QBX_OOC_SOLVE_OP(X, I, T) OZR_QBX_OOC_SOLVE_X(X, I, T) \
  X(const I*, diagonal_pivots) OZR_QBX_OOC_SOLVE_TAIL(X)
#define OZR_QBX_OOC_SOLVE_LU(X, I, T) \
  OZR_QBX_OOC_SOLVE_HEAD(X, I, T) OZR_QBX_OOC_SOLVE_U(X, I, T) OZR_QBX_OOC_SOLVE_OP(X, I, T) \
  OZR_QBX_OOC_SOLVE_X(X, I, T) OZR_QBX_OOC_SOLVE_TAIL(X)
#define OZR_QBX_OOC_SOLVE_COMPLETE_LU(X, I, T) \
  OZR_QBX_OOC_SOLVE_HEAD(X, I, T) OZR_QBX_OOC_SOLVE_U(X, I, T) OZR_QBX_OOC_SOLVE_OP(X, I, T) X(I*, column_fct_info) \
  OZR_QBX_OOC_SOLVE_X(X, I, T) OZR_QBX_OOC_SOLVE_TAIL(X)

// The records Factor##name and Solve##name of a kind of factor.
#define OZR_OOC_RECORDS(name, LIST, is_hermitian) \
  template <class I, class T> struct Factor##name { \
    static constexpr bool hermitian = is_hermitian; OZR_QBX_OOC_##LIST(OZR_FIELD, I, T) }; \
  template <class I, class T> struct Solve##name { \
    static constexpr bool hermitian = is_hermitian; OZR_QBX_OOC_SOLVE_##LIST(OZR_FIELD, I, T) };
OZR_OOC_RECORDS(OocLl, LL, is_complex<T>)
OZR_OOC_RECORDS(OocLdl, LDL, false)
OZR_OOC_RECORDS(OocHermitianLdl, LDL, true)
OZR_OOC_RECORDS(OocLu, LU, false)
OZR_OOC_RECORDS(OocCompleteLu, COMPLETE_LU, false)
#undef OZR_OOC_RECORDS

#define OZR_OOC_PAIR(X, f, s, b, factor, solve, name, LIST, I, T) \
  X(void, ozr_qbx_##b##factor##_ooc_omp_quorbex, f, Factor##name, OZR_QBX_OOC_##LIST, I, T) \
  X(void, ozr_qbx_##b##solve##_ooc_quorbex, s, Solve##name, OZR_QBX_OOC_SOLVE_##LIST, I, T)
// f and s: the overloads that call the drivers, or the bodies that define them.
#define OZR_FOR_OOC_DRIVERS(X, f, s, b, I, R) \
  OZR_OOC_PAIR(X, f, s, b, blkl, blkslvs, OocLl, LL, I, R) \
  OZR_OOC_PAIR(X, f, s, b, blkldl, blkldlslvs, OocLdl, LDL, I, R) \
  OZR_OOC_PAIR(X, f, s, b, blklu, blkslv, OocLu, LU, I, R) \
  OZR_OOC_PAIR(X, f, s, b, blklu_unsym, blkslv_unsym, OocCompleteLu, COMPLETE_LU, I, R) \
  OZR_OOC_PAIR(X, f, s, b, ch_blkl, ch_blkslvs, OocLl, LL, I, std::complex<R>) \
  OZR_OOC_PAIR(X, f, s, b, ch_blkldl, ch_blkldlslvs, OocHermitianLdl, LDL, I, std::complex<R>) \
  OZR_OOC_PAIR(X, f, s, b, c_blkl, c_blkslvs, OocLdl, LDL, I, std::complex<R>) \
  OZR_OOC_PAIR(X, f, s, b, c_blklu, c_blkslv, OocLu, LU, I, std::complex<R>) \
  OZR_OOC_PAIR(X, f, s, b, c_blklu_unsym, c_blkslv_unsym, OocCompleteLu, COMPLETE_LU, I, std::complex<R>)
#define OZR_DECLARE_BUILD(b, I, R) OZR_FOR_OOC_DRIVERS(OZR_DECLARE_DRIVER, factor_out_of_core, solve_out_of_core, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::solver::threaded
