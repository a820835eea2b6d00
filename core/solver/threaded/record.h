// The drivers that take nothing but the record (record/fields.h). All give an ozr_solver_error.
#pragma once

#include "core/solver/data.h"
#include "core/solver/threaded.h"

// clang-format off
// X(exported name without its kind, name in the code, ...)
#define OZR_FOR_RECORD_DRIVERS(X, b, ...) \
  X(ozr_qbx_##b##qbx_fct_omp_driver, factor, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_copy_a2l_value_omp, copy_to_blocks, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_fwd_perm_sol, gather, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_slv_omp_driver, solve_one, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_slv_omp_driver_nrhs, solve_many, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_bwd_perm_sol, scatter, __VA_ARGS__) \
  X(ozr_qbx_##b##qbx_refinement, refine, __VA_ARGS__)

// The record serves all element types, so a call names its own:  threaded::record::factor<T>(data)
namespace ozr::solver::threaded::record {

#define OZR_DECLARE_KINDS(name, overload, I, R) \
  extern "C" OZR_API int32_t name##_real(SolverData<I>* data); \
  extern "C" OZR_API int32_t name##_cmplx(SolverData<I>* data); \
  template <class T> requires std::is_same_v<real_t<T>, R> \
  int overload(SolverData<I>& data) { return is_complex<T> ? name##_cmplx(&data) : name##_real(&data); }
#define OZR_DECLARE_BUILD(b, I, R) OZR_FOR_RECORD_DRIVERS(OZR_DECLARE_KINDS, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#undef OZR_DECLARE_KINDS
// clang-format on

}  // namespace ozr::solver::threaded::record
