// Refinement with the fused drivers: x -= op(A)^-1 (op(A) x - b), until the residual of all columns together is small.
#include <array>
#include <numeric>

#include "common/road.h"
#include "common/team.h"
#include "core/solver/iterative/product.h"
#include "core/solver/threaded/iterative.h"
#include "ozr/spblas.h"
#include "solver/fused/frame.h"

namespace ozr::solver::fused {
namespace {

// Improves a solution x step by step with the factor that is already there. refine() lets
// multiply() form op(A) x in r, subtracts b and measures the result through sum_over(), solves for
// the correction d with the fused drivers and takes d from x. r and d lie one behind the other in
// the work block that those drivers share, at a place that depends on nrhs and by_tree.
constexpr double small_residual = 1e-9;  // relative to b
// The residual is not tested before this many corrections are done, so a good first solution is
// still corrected twice if the limit allows two steps.
constexpr int64_t least_steps = 2;
constexpr int64_t most_parts = 64, least_part = 8192;

// The sum of term(i) for i below `count`, in parts that don't depend on the threads.
template <class Term>
double sum_over(int64_t count, int64_t threads, Term term) {
  // 5000 terms make one part, 100000 make 12, and from 524288 on there are 64, which is the size
  // of `sums`.
  const int64_t parts = std::clamp<int64_t>(count / least_part, 1, most_parts);
  std::array<double, most_parts> sums{};
  run_team(std::min(threads, parts), [&](Team team) {
    const Range own = block_split(parts, team.size, team.rank);
    for (int64_t k = own.first; k < own.end(); ++k) {
      const Range part = block_split(count, parts, k);
      double sum = 0;
      for (int64_t i = part.first; i < part.end(); ++i) sum += term(i);
      sums[k] = sum;
    }
  });
  // Adding the parts in the order of their index gives the same rounding for any number of
  // threads, so the number of steps doesn't depend on it either.
  return std::accumulate(sums.begin(), sums.end(), 0.0);
}

template <class I, class T>
void multiply(SolverData<I>& data, const FusedArguments<I, T>& a, Op op, I nrhs, T* y) {
  if (a.ja == data.ja.data()) {  // B itself
    for (int64_t c = 0; c < nrhs; ++c) multiply_by_b(data, a.values, op, a.x + c * data.order, y + c * data.order);
    return;
  }
  const I* const given[] = {a.ia, a.ja};
  const I* const* const pattern =
      a.params[OZR_SOLVER_ZERO_BASED] ? static_cast<const I* const*>(a.handle[threaded::pattern_word]) : given;
  const I *ia = pattern[0], *ja = pattern[1], n = data.order;
  const auto [letter, kind] = ProductLetters::of<T>(data.settings.type, op, ia[0] != 0);
  const T one = 1, zero = 0;
  if (nrhs > 1 && ia[0] != 0)
    return entry::csrmm(&letter, &n, &nrhs, &n, &one, kind, a.values, ja, ia, ia + 1, a.x, &n, &zero, y, &n);
  // With base 0 the product of many vectors would read them by rows.
  for (int64_t c = 0; c < nrhs; ++c)
    entry::csrmv(&letter, &n, &n, &one, kind, a.values, ja, ia, ia + 1, a.x + c * n, &zero, y + c * n);
}

}  // namespace
}  // namespace ozr::solver::fused

namespace ozr::solver::threaded {

template <class I, class T>
void refine(bool serial, bool many, const FusedArguments<I, T>& a) {
  OZR_ROAD("solver.fused.refinement");
  SolverData<I>& data = fused::record_of(a);
  const int64_t nrhs = many ? std::max<int64_t>(data.fused.nrhs, 0) : 1, count = data.order * nrhs;
  const int64_t threads = data.fused.most_threads;
  const bool by_tree = !many || data.fused.corrects_by_tree;
  // A reference into the caller's parameters: the loop below counts there directly, so the count
  // is right on each way out.
  I& steps = a.params[OZR_SOLVER_STEPS_TAKEN] = 0;
  const fused::WorkBlock<I, T> block(data, nrhs, by_tree);
  *a.error = block ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  if (!block) return;

  T *const r = block.residuals(), *const d = r + count;
  const FusedMember member = fused_member<T>(data.settings.type, a.params, serial, many);
  const I phase = OZR_SOLVER_SOLVE;
  // The copy shares a.error with the caller, which is how a failed solve is seen below. `phase` is
  // passed by address and has to outlive the solves.
  FusedArguments<I, T> correction = a;
  correction.phase = &phase;
  correction.b = r;
  correction.x = d;

  const double of_b = std::sqrt(fused::sum_over(count, threads, [&](int64_t i) { return std::norm(a.b[i]); }));
  for (; steps < a.params[OZR_SOLVER_REFINEMENT]; ++steps) {
    fused::multiply<I, T>(data, a, member.op, nrhs, r);
    // The term also subtracts b[i] from r[i], so one pass makes the residual and its norm. This
    // needs sum_over() to call the term exactly once for each i.
    const double of_r =
        std::sqrt(fused::sum_over(count, threads, [&](int64_t i) { return std::norm(r[i] -= a.b[i]); }));
    // For b = 0 the bound is 0, and only a residual of exactly 0 ends the loop early.
    if (steps >= fused::least_steps && of_r <= fused::small_residual * of_b) return;
    if (by_tree) factor_and_solve(member, correction);
    else solve_many(correction);
    if (*a.error) return;
    // Used as a parallel loop only: each term is 0.0 and the sum is dropped.
    fused::sum_over(count, threads, [&](int64_t i) { return a.x[i] -= d[i], 0.0; });
  }
}

#define INSTANTIATE(I, T) template void refine(bool, bool, const FusedArguments<I, T>&);
OZR_FOR_FUSED(INSTANTIATE)

}  // namespace ozr::solver::threaded
