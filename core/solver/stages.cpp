// The stages of a solve around a Schur complement S = A22 - A21 A11^-1 A12. The marked rows count as the second ones.
// Definite types need this only where S was made without the errors of their factor. Else the factor's own stages are
// as good as it is.
//
//   forward    b1, b2 -> b1, g = b2 - A21 A11^-1 b1
//   diagonal   b1, g  -> b1, x2 = S^-1 g
//   backward   b1, x2 -> x1 = A11^-1 (b1 - A12 x2), x2
//
// So nothing that passes between them depends on the factor: each may take a better one.
//
// Where S has the errors of one factor, its stages have them, too, and they cancel. So either S and all stages are made
// by the plain factor, or all are as exact as T allows (iterative/exact.cpp).
#include "core/solver/handle.h"
#include "core/solver/stage_errors.h"

namespace ozr::solver {
namespace {

// In each row `to` gets what `value` has for it, by its place and whether it is marked.
template <class I, class T, class Value>
void fill(const SolverData<I>& data, int64_t columns, T* to, Value value) {
  for (int64_t c = 0; c < columns * data.order; c += data.order)
    for (int64_t i = 0; i < data.order; ++i) to[c + i] = value(c + i, data.row_marks[i] != 0);
}

template <class I, class T>
int solve_by_factor(const Attempt<I, T>& attempt, const SolveCall<T>& user) {
  SolverData<I>& data = attempt.data();
  const bool backward = user.stage == Stage::backward;
  const Stage first = backward ? Stage::forward : user.stage;
  const int error = attempt.engine->solve({user.op, first, user.nrhs, user.b, user.x});
  if (error || !backward) return error;
  Array<T> b;
  if (!b.take(data, data.order * user.nrhs)) return OZR_SOLVER_NO_MEMORY;
  fill(data, user.nrhs, b.data(), [&](int64_t i, bool marked) { return marked ? user.b[i] : user.x[i]; });
  return attempt.engine->solve({user.op, Stage::backward, user.nrhs, b.data(), user.x});
}

template <class I, class T>
int solve_in_twice_the_digits(const Attempt<I, T>& attempt, const SolveCall<T>& user) {
  SolverData<I>& data = attempt.data();
  const T* const given = user.b;
  const bool forward = user.stage == Stage::forward, backward = user.stage == Stage::backward;
  Array<T> b;
  if (!b.take(data, data.order * user.nrhs)) return OZR_SOLVER_NO_MEMORY;
  // The stage between takes only the marked rows of b, and the backward one only the others.
  fill(data, user.nrhs, b.data(),
       [&](int64_t i, bool marked) { return forward || marked != backward ? given[i] : T(0); });
  fill(data, user.nrhs, user.x, [&](int64_t i, bool marked) { return marked && backward ? given[i] : T(0); });
  const Sought sought = forward ? Sought::left : backward ? Sought::others : Sought::marked;
  double missed;
  if (const int error = solve_exactly(attempt.system(user.op), sought, user.nrhs, b.data(), user.x, missed))
    return error;
  const bool good = missed <= Verdict<real_t<T>>::allowed(Purpose::schur_complement, false);
  return good ? OZR_SOLVER_SUCCESS : OZR_SOLVER_POOR_SOLUTION;
}

}  // namespace

// For stage_errors.cpp, by marked rows.
template <class I, class T>
bool Solver<I, T>::keep_b(const Solving& solving) {
  const SolveCall<T>& user = solving.user;
  Slot& slot = *slots_[solving.call.mnum - 1];
  if (!slot.marked_b.at_least(data, data.marked * user.nrhs)) return false;
  T* to = slot.marked_b.data();
  for (int64_t j = 0; j < user.nrhs; ++j)
    for (int64_t i = 0; i < data.order; ++i)
      if (data.row_marks[i]) *to++ = user.b[i + j * data.order];
  slot.columns_of_b = user.nrhs;
  return true;
}

template <class I, class T>
const T* Solver<I, T>::known_b(const Solving& solving) const {
  const Slot& slot = *slots_[solving.call.mnum - 1];
  const int64_t first = solving.call.first_column;
  return first + solving.user.nrhs <= slot.columns_of_b ? &slot.marked_b[first * data.marked] : nullptr;
}

template <class I, class T>
int Solver<I, T>::solve_stage(Attempt& attempt, Solving& solving) {
  const SolveCall<T>& user = solving.inner;
  if (user.stage == Stage::forward && !keep_b(solving)) return OZR_SOLVER_NO_MEMORY;
  if (attempt.rung == Rung::wider) {  // its stages are the same
    const int error = attempt.engine->solve(user);
    if (user.stage != Stage::backward || (error && error != OZR_SOLVER_POOR_SOLUTION)) return error;
    return try_stages(attempt, user, known_b(solving));  // what is poor there can be good enough here
  }
  const bool exact_s = attempt.findings.exact_s, may_lose = exact_s || attempt.doubt() >= Doubt::small_unknowns;
  // What one stage loses, the next can't make good.
  if (is_single && may_lose && solving.above != Rung::top) return OZR_SOLVER_POOR_SOLUTION;

  const bool exact = exact_s || (may_lose && attempt.data().settings.schur == OZR_SOLVER_SCHUR_FACTORED);
  if (const int error = exact ? solve_in_twice_the_digits(attempt, user) : solve_by_factor(attempt, user)) return error;
  const bool judges = user.stage == Stage::backward && !solving.call.is_judged;
  return judges ? try_stages(attempt, user, known_b(solving)) : OZR_SOLVER_SUCCESS;
}

#define INSTANTIATE(I, T)                                        \
  template bool Solver<I, T>::keep_b(const Solving&);            \
  template const T* Solver<I, T>::known_b(const Solving&) const; \
  template int Solver<I, T>::solve_stage(Attempt&, Solving&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
