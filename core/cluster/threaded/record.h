// The drivers of the cluster that take nothing but the record (record/rank_record.h). All give an ozr_solver_error;
// those that are collective give every rank the same.
#pragma once

#include "core/cluster/record/rank_record.h"
#include "core/solver/threaded.h"

// clang-format off
// X(exported name, name in the code, ...). The analysis, in its order; "local" steps send no messages.
#define OZR_CQBX_STRUCTURE_DRIVERS(X, b, ...) \
  X(ozr_cqbx_##b##parent_omp, find_tree, __VA_ARGS__)                   /* local: `etree_parent` of `tree_columns` */ \
  X(ozr_cqbx_##b##nnz_count_omp, count_columns, __VA_ARGS__)            /* `column_counts` */ \
  X(ozr_cqbx_##b##symfct_omp, list_rows, __VA_ARGS__)                   /* local: row lists, places of the values */ \
  X(ozr_cqbx_##b##nmod_omp, count_updates, __VA_ARGS__)                 /* local */ \
  X(ozr_cqbx_##b##for_parallel_fct_omp, list_updates, __VA_ARGS__)      /* local */ \
  X(ozr_cqbx_##b##create_full_ja_omp, bring_pattern, __VA_ARGS__)       /* `full_ja` */ \
  X(ozr_cqbx_##b##matrix2factor_omp, map_symmetric, __VA_ARGS__)        /* local: the value map */ \
  X(ozr_cqbx_##b##matrix2factor_nonsym_omp, map_general, __VA_ARGS__)   /* local */

// These have `_real` or `_cmplx` behind their names, and are collective.
#define OZR_CQBX_VALUE_DRIVERS(X, b, ...) \
  X(ozr_cqbx_##b##copy_a2l_value, copy_values, __VA_ARGS__)  /* from `local_values` into the factor */ \
  X(ozr_cqbx_##b##fct_omp_driver, factor, __VA_ARGS__) \
  X(ozr_cqbx_##b##fwd_perm_sol, gather, __VA_ARGS__)         /* `solution_copy` on all ranks */ \
  X(ozr_cqbx_##b##slv_omp_driver, solve_one, __VA_ARGS__)    /* leave the result in that of rank 0 */ \
  X(ozr_cqbx_##b##slv_omp_driver_nrhs, solve_many, __VA_ARGS__) \
  X(ozr_cqbx_##b##bwd_perm_sol, scatter, __VA_ARGS__) \
  X(ozr_cqbx_##b##refinement, refine, __VA_ARGS__)           /* b and x lie as OZR_CLUSTER_FORM says */

// The record serves all element types, so a call names its own:  threaded::record::factor<T>(data)
namespace ozr::cluster::threaded::record {

#define OZR_DECLARE_STEP(name, overload, I, R) \
  extern "C" OZR_API int32_t name(solver::SolverData<I>* data); \
  template <class T> requires std::is_same_v<real_t<T>, R> \
  int overload(solver::SolverData<I>& data) { return name(&data); }
#define OZR_DECLARE_KINDS(name, overload, I, R) \
  extern "C" OZR_API int32_t name##_real(solver::SolverData<I>* data); \
  extern "C" OZR_API int32_t name##_cmplx(solver::SolverData<I>* data); \
  template <class T> requires std::is_same_v<real_t<T>, R> \
  int overload(solver::SolverData<I>& data) { return is_complex<T> ? name##_cmplx(&data) : name##_real(&data); }
#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_CQBX_STRUCTURE_DRIVERS(OZR_DECLARE_STEP, b, I, R) OZR_CQBX_VALUE_DRIVERS(OZR_DECLARE_KINDS, b, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#undef OZR_DECLARE_KINDS
#undef OZR_DECLARE_STEP

// The threads of a rank in these drivers: always 1.
#define OZR_DECLARE_BUILD(b, I) extern "C" OZR_API void ozr_cqbx_##b##cqbx_get_num_threads(I* count);
OZR_FOR_SOLVER_INDICES(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::cluster::threaded::record
