// The exported names of the fused drivers. Each says which kind of factor it makes, for which operator, whether on a
// team or on the calling thread, and whether for one right side or many; all else is in core/solver/threaded/fused.h.
#include "core/solver/threaded/fused.h"

using namespace ozr;
using namespace ozr::solver;
using enum Kind;
using enum Op;

namespace {
// Macros stamp out C functions that pack their parameters into a FusedArguments and make one call,
// to factor_and_solve, refine or solve_many. A name is pasted together from the prefix b, a stem
// and a type, while the remaining macro arguments choose what the call does. No state is kept
// here; everything goes through the arguments. The name and the behavior are given separately, so
// a new entry must keep the two in step.
constexpr Op adjoint = conjugate_transposed;
// Names for flags that are passed by position. General and symmetric are both false because the
// flag only tells whether the matrix is Hermitian; the kind of factor, such as lu or cholesky,
// tells these two apart. Swapping two flags would still compile, as all are bool.
constexpr bool general = false, symmetric = false, hermitian = true, team = false, serial = true, one = false,
               many = true;
}  // namespace

// clang-format off
#define DEFINE(name, I, T, call) \
  extern "C" OZR_API void name(OZR_BUT_FIRST(_ OZR_QBX_FUSED(OZR_NEXT_PARAMETER, I, T))) { \
    const threaded::FusedArguments<I, T> arguments{OZR_BUT_FIRST(_ OZR_QBX_FUSED(OZR_NEXT_NAME, I, T))}; \
    call; \
  }
// On a team and on the calling thread, each for one right side and for many.
#define FUSED(b, I, T, stem, type, ...) \
  DEFINE(ozr_qbx_##b##qbx_##stem##_##type, I, T, threaded::factor_and_solve({__VA_ARGS__, team, one}, arguments)) \
  DEFINE(ozr_qbx_##b##qbx_##stem##_nrhs_##type, I, T, threaded::factor_and_solve({__VA_ARGS__, team, many}, arguments)) \
  DEFINE(ozr_qbx_##b##qbx_##stem##_seq_##type, I, T, threaded::factor_and_solve({__VA_ARGS__, serial, one}, arguments)) \
  DEFINE(ozr_qbx_##b##qbx_##stem##_seq_nrhs_##type, I, T, threaded::factor_and_solve({__VA_ARGS__, serial, many}, arguments))
// Refinement gets the team and right side flags, but solve_many gets neither: its par and seq
// names make the same call. It takes the number of threads from what is allowed, from the record
// and from the number of right sides.
#define OTHERS(b, I, T, type) \
  DEFINE(ozr_qbx_##b##iter_ref_par_##type, I, T, threaded::refine(team, one, arguments)) \
  DEFINE(ozr_qbx_##b##iter_ref_par_nrhs_##type, I, T, threaded::refine(team, many, arguments)) \
  DEFINE(ozr_qbx_##b##iter_ref_seq_##type, I, T, threaded::refine(serial, one, arguments)) \
  DEFINE(ozr_qbx_##b##iter_ref_seq_nrhs_##type, I, T, threaded::refine(serial, many, arguments)) \
  DEFINE(ozr_qbx_##b##qbx_slv_nrhs_par_##type, I, T, threaded::solve_many(arguments)) \
  DEFINE(ozr_qbx_##b##qbx_slv_nrhs_seq_##type, I, T, threaded::solve_many(arguments))

// Each FUSED line gives four functions and OTHERS six, so this makes 26 for one index type. The
// stem unsym_fct_slv, for example, gives a name ending in unsym_fct_slv_seq_nrhs_real, which
// passes {lu, general, plain, serial, many}. Only operators that differ from the others get a
// name. A real symmetric matrix is its own transpose, so plain is enough; a complex Hermitian one
// still needs transposed, and a complex symmetric one adjoint.
#define EXPORT_REAL(b, I) \
  FUSED(b, I, double, unsym_fct_slv, real, lu, general, plain) \
  FUSED(b, I, double, unsym_fct_slv_t, real, lu, general, transposed) \
  FUSED(b, I, double, sym_pos_fct_slv, real, cholesky, symmetric, plain) \
  FUSED(b, I, double, sym_indef_diag_fct_slv, real, diagonal, symmetric, plain) \
  FUSED(b, I, double, sym_indef_bk_fct_slv, real, bunch_kaufman, symmetric, plain) \
  OTHERS(b, I, double, real)
// The list of index types supplies b and I, and the complex names below are made from the same
// list.
OZR_FOR_SOLVER_INDICES(EXPORT_REAL)

#define EXPORT_COMPLEX(b, I) \
  FUSED(b, I, cdouble, unsym_fct_slv, cmplx, lu, general, plain) \
  FUSED(b, I, cdouble, unsym_fct_slv_t, cmplx, lu, general, transposed) \
  FUSED(b, I, cdouble, unsym_fct_slv_c, cmplx, lu, general, adjoint) \
  FUSED(b, I, cdouble, her_pos_fct_slv, cmplx, cholesky, hermitian, plain) \
  FUSED(b, I, cdouble, her_pos_fct_slv_t, cmplx, cholesky, hermitian, transposed) \
  FUSED(b, I, cdouble, her_indef_diag_fct_slv, cmplx, diagonal, hermitian, plain) \
  FUSED(b, I, cdouble, her_indef_diag_fct_slv_t, cmplx, diagonal, hermitian, transposed) \
  FUSED(b, I, cdouble, her_indef_bk_fct_slv, cmplx, bunch_kaufman, hermitian, plain) \
  FUSED(b, I, cdouble, her_indef_bk_fct_slv_t, cmplx, bunch_kaufman, hermitian, transposed) \
  FUSED(b, I, cdouble, sym_indef_diag_fct_slv, cmplx, diagonal, symmetric, plain) \
  FUSED(b, I, cdouble, sym_indef_diag_fct_slv_c, cmplx, diagonal, symmetric, adjoint) \
  FUSED(b, I, cdouble, sym_indef_bk_fct_slv, cmplx, bunch_kaufman, symmetric, plain) \
  FUSED(b, I, cdouble, sym_indef_bk_fct_slv_c, cmplx, bunch_kaufman, symmetric, adjoint) \
  OTHERS(b, I, cdouble, cmplx)
OZR_FOR_SOLVER_INDICES(EXPORT_COMPLEX)
