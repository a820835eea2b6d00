// The drivers that factor and solve in one parallel region, those that refine with them, and the solve in which threads
// share many right sides. They exist in double precision and for scalar storage, take one list of arguments, and find
// all else in the record (`SolverData::fused`).
#pragma once

#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

// Which of the drivers that factor and solve. None has a name of its own for an operator that changes nothing.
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
  const Op op = simplest(op_of_code(params[OZR_SOLVER_OPERATOR]), is_complex<T>, method.has_u(), method.hermitian);
  return {method.kind, method.hermitian, op, serial, many};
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
// clang-format on

// src/solver/fused/exports.cpp lists the exported names, which all come to one of these three.
template <class I, class T>
OZR_API void factor_and_solve(const FusedMember& member, const FusedArguments<I, T>& arguments);
// Takes at most params[OZR_SOLVER_REFINEMENT] steps on x.
template <class I, class T>
OZR_API void refine(bool serial, bool many, const FusedArguments<I, T>& arguments);
// Threads share the right sides.
template <class I, class T>
OZR_API void solve_many(const FusedArguments<I, T>& arguments);

}  // namespace threaded
}  // namespace ozr::solver
