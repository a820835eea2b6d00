// The drivers that factor and solve in one parallel region, those that refine with them, and the solve in which threads
// share many right sides. They exist in double precision and for scalar storage, take one list of arguments, and find
// all else in the record (`SolverData::fused`).
#pragma once

#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

// Which of the drivers that factor and solve. There is none for an operator that changes nothing.
struct FusedMember {
  Kind kind;
  bool hermitian;
  Op op;
  bool serial;  // on the calling thread
  bool many;    // right sides

  Method method() const { return {kind, hermitian}; }
  bool operator==(const FusedMember&) const = default;
};

// `params` is the drivers' copy.
template <class T, class I>
FusedMember fused_member(int64_t type, const I* params, bool serial, bool many) {
  const Method method = method_of(type, params[OZR_SOLVER_PIVOTING] == 0 || params[OZR_SOLVER_PIVOTING] == 2);
  const I code = params[OZR_SOLVER_OPERATOR];
  const bool conjugated = is_complex<T> && code == OZR_SOLVER_CONJUGATE_TRANSPOSED;
  const bool itself = code == OZR_SOLVER_PLAIN || (!method.has_u() && method.hermitian == conjugated);
  return {method.kind, method.hermitian,
          itself       ? Op::plain
          : conjugated ? Op::conjugate_transposed
                       : Op::transposed,
          serial, many};
}

// The team that the drivers ask for, unless the record allows fewer.
inline int64_t fused_threads(int64_t order) {
  int64_t threads = std::min<int64_t>(allowed_threads(), 64);
  if (ozr_qbx_get_dynamic_quorbex() && order < 10000) threads = std::min<int64_t>(threads, order < 1000 ? 1 : 8);
  return threads == 1 ? 1 : threads / 2 * 2;
}

// What was factored last, by `ja`.
template <class T, class I>
T* saved_values(const SolverData<I>& data) {
  return data.factor->l_values.template as<T>() + data.l_size();
}

namespace threaded {

// Words of `handle`: the record, and the addresses of the row starts and columns that a refinement multiplies with if
// params[OZR_SOLVER_ZERO_BASED] is set.
enum FusedHandleWord { record_word = 1, pattern_word = 3, fused_handle_words };

// clang-format off
// `phase` is an ozr_solver_phase, ia[0] the base. `changes` is a count, then as many pairs of a row, from 0, and an
// unused word: all rows that may differ from the last factorization; only params[OZR_SOLVER_REFACTOR_CHANGES] = 1 reads
// it. `statistics` = 1 prints times. `error` is an ozr_solver_error, or the row of a pivot that is not positive.
#define OZR_QBX_FUSED(X, I, T) \
  X(const I*, mnum) X(const I*, phase) X(I*, params) X(const I*, ia) X(const I*, ja) X(const T*, values) \
  X(const double*, tolerance) X(const I*, changes) X(T*, x) X(const T*, b) X(void* const*, handle) \
  X(const I*, statistics) X(I*, error)
template <class I, class T> struct FusedArguments { OZR_QBX_FUSED(OZR_FIELD, I, T) };

// D(infix, index, element, name, kind, hermitian, operator, serial, many)
#define OZR_FUSED_FORMS(D, b, I, T, stem, field, ...) \
  D(b, I, T, stem##_##field, __VA_ARGS__, false, false) D(b, I, T, stem##_nrhs_##field, __VA_ARGS__, false, true) \
  D(b, I, T, stem##_seq_##field, __VA_ARGS__, true, false) D(b, I, T, stem##_seq_nrhs_##field, __VA_ARGS__, true, true)
#define OZR_FOR_FUSED_real(D, b, I) \
  OZR_FUSED_FORMS(D, b, I, double, unsym_fct_slv,          real, Kind::lu,            false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, double, unsym_fct_slv_t,        real, Kind::lu,            false, Op::transposed) \
  OZR_FUSED_FORMS(D, b, I, double, sym_pos_fct_slv,        real, Kind::cholesky,      false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, double, sym_indef_diag_fct_slv, real, Kind::diagonal,      false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, double, sym_indef_bk_fct_slv,   real, Kind::bunch_kaufman, false, Op::plain)
#define OZR_FOR_FUSED_cmplx(D, b, I) \
  OZR_FUSED_FORMS(D, b, I, cdouble, unsym_fct_slv,            cmplx, Kind::lu,            false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, unsym_fct_slv_t,          cmplx, Kind::lu,            false, Op::transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, unsym_fct_slv_c,          cmplx, Kind::lu,            false, Op::conjugate_transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_pos_fct_slv,          cmplx, Kind::cholesky,      true,  Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_pos_fct_slv_t,        cmplx, Kind::cholesky,      true,  Op::transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_indef_diag_fct_slv,   cmplx, Kind::diagonal,      true,  Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_indef_diag_fct_slv_t, cmplx, Kind::diagonal,      true,  Op::transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_indef_bk_fct_slv,     cmplx, Kind::bunch_kaufman, true,  Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, her_indef_bk_fct_slv_t,   cmplx, Kind::bunch_kaufman, true,  Op::transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, sym_indef_diag_fct_slv,   cmplx, Kind::diagonal,      false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, sym_indef_diag_fct_slv_c, cmplx, Kind::diagonal,      false, Op::conjugate_transposed) \
  OZR_FUSED_FORMS(D, b, I, cdouble, sym_indef_bk_fct_slv,     cmplx, Kind::bunch_kaufman, false, Op::plain) \
  OZR_FUSED_FORMS(D, b, I, cdouble, sym_indef_bk_fct_slv_c,   cmplx, Kind::bunch_kaufman, false, Op::conjugate_transposed)

// D(infix, index, element, name, serial, many). A refinement takes at most params[OZR_SOLVER_REFINEMENT] steps on x.
#define OZR_FOR_FUSED_REFINEMENTS(D, b, I, T, field) \
  D(b, I, T, iter_ref_par_##field, false, false) D(b, I, T, iter_ref_par_nrhs_##field, false, true) \
  D(b, I, T, iter_ref_seq_##field, true, false)  D(b, I, T, iter_ref_seq_nrhs_##field, true, true)
// D(infix, index, element, name, serial). The two names do the same.
#define OZR_FOR_FUSED_COLUMNS(D, b, I, T, field) \
  D(b, I, T, qbx_slv_nrhs_par_##field, false) D(b, I, T, qbx_slv_nrhs_seq_##field, true)
// X(infix, index, element, field)
#define OZR_FOR_FUSED_BUILDS(X) \
  X(, int64_t, double, real) X(lp64_, int32_t, double, real) X(, int64_t, cdouble, cmplx) X(lp64_, int32_t, cdouble, cmplx)

#define OZR_DECLARE_ONE(b, I, T, name, ...) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##name, name, FusedArguments, OZR_QBX_FUSED, I, T)
#define OZR_DECLARE_MEMBER(b, I, T, name, ...) OZR_DECLARE_ONE(b, I, T, qbx_##name)
#define OZR_CALL_MEMBER(b, I, T, name, ...) if (member == FusedMember{__VA_ARGS__}) return qbx_##name(a);
#define OZR_CALL_REFINEMENT(b, I, T, name, S, M) if (serial == S && many == M) return name(a);
#define OZR_CALL_COLUMNS(b, I, T, name, S) if (serial == S) return name(a);
#define OZR_DECLARE_BUILD(b, I, T, field) \
  OZR_FOR_FUSED_##field(OZR_DECLARE_MEMBER, b, I) \
  OZR_FOR_FUSED_REFINEMENTS(OZR_DECLARE_ONE, b, I, T, field) \
  OZR_FOR_FUSED_COLUMNS(OZR_DECLARE_ONE, b, I, T, field) \
  inline void factor_and_solve(const FusedMember& member, const FusedArguments<I, T>& a) { \
    OZR_FOR_FUSED_##field(OZR_CALL_MEMBER, b, I) \
    *a.error = OZR_SOLVER_BAD_INPUT; \
  } \
  inline void refine(bool serial, bool many, const FusedArguments<I, T>& a) { \
    OZR_FOR_FUSED_REFINEMENTS(OZR_CALL_REFINEMENT, b, I, T, field) \
  } \
  inline void solve_many(bool serial, const FusedArguments<I, T>& a) { \
    OZR_FOR_FUSED_COLUMNS(OZR_CALL_COLUMNS, b, I, T, field) \
  }
OZR_FOR_FUSED_BUILDS(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#undef OZR_CALL_COLUMNS
#undef OZR_CALL_REFINEMENT
#undef OZR_CALL_MEMBER
#undef OZR_DECLARE_MEMBER
#undef OZR_DECLARE_ONE
// clang-format on

}  // namespace threaded
}  // namespace ozr::solver
