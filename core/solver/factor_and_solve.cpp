// Factorization and solves: from the user's arrays to those of B, through the engine, and back.
#include <bit>
#include <limits>

#include "common/hot_team.h"
#include "common/road.h"
#include "core/service/service.h"
#include "core/solver/handle.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/sizes.h"

namespace ozr::solver {

// Many right sides go in parts that use the same memory, since fresh pages would cost more than their solution.
template <class I, class T>
int Solver<I, T>::factor_and_solve(const Call<I>& call) {
  const struct AtTheEnd {
    Solver& solver;
    int64_t nrhs;
    ~AtTheEnd() { solver.keep_little(nrhs); }
  } at_the_end{*this, call.nrhs};
  const int64_t at_once = columns_at_once(call);
  if (call.nrhs <= at_once) return factor_and_solve_at_once(call);

  Call<I> part = call;
  if (call.factors) {
    part.nrhs = 0;
    if (const int error = factor_and_solve_at_once(part)) return error;
    part.analyses = part.factors = false;
  }
  int result = OZR_SOLVER_SUCCESS;
  I most_steps = 0;
  for (int64_t first = 0; first < call.nrhs; first += at_once) {
    part.nrhs = std::min(at_once, call.nrhs - first);
    part.first_column = first;
    part.b = static_cast<T*>(call.b) + first * data.order;
    part.x = static_cast<T*>(call.x) + first * data.order;
    const int error = factor_and_solve_at_once(part);
    if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
    if (error) result = error;
    most_steps = std::max(most_steps, call.params[OZR_SOLVER_STEPS_TAKEN]);
  }
  call.params[OZR_SOLVER_STEPS_TAKEN] = most_steps;
  return result;
}

// All of them where the file of the factor is read for each part, where the threads of an engine share many columns,
// where a failure between two parts would leave b half replaced, and where a forward stage may need another factor.
template <class I, class T>
int64_t Solver<I, T>::columns_at_once(const Call<I>& call) const {
  constexpr int64_t most_bytes = 4 << 20, few = 4, many = 64;
  if (call.nrhs <= few || data.order == 0) return call.nrhs;
  // A thin factor is read in less time than scaled vectors take.
  const int64_t thickness = std::bit_floor<uint64_t>(this->factor_values / data.order / few);
  const int64_t worth_reading_the_factor = is_definite(call.type) ? many : std::clamp(thickness, few, many);
  const Settings& s = data.settings;
  const bool fused = s.engine == OZR_SOLVER_ENGINE_FUSED || s.engine == OZR_SOLVER_ENGINE_FUSED_SERIAL;
  const bool in_place = call.b == call.x || !call.b || !call.x || call.params[OZR_SOLVER_IN_PLACE];
  if (!call.solves || call.stage == Stage::forward || in_place || fused || s.out_of_core || data.on_rank ||
      call.params[OZR_SOLVER_ITERATE] || call.nrhs > std::numeric_limits<int64_t>::max() / 64 / data.order)
    return call.nrhs;
  const int64_t fitting = most_bytes / int64_t{sizeof(T)} / data.order;
  return std::max(fitting / worth_reading_the_factor, int64_t{1}) * worth_reading_the_factor;
}

template <class I, class T>
int Solver<I, T>::factor_and_solve_at_once(const Call<I>& call) {
  const std::optional<SolveOptions> options = call.solves ? solve_options(call.params) : SolveOptions{};
  if (!options) return call.refuse("an entry of params is not one of its values");
  if (const int error = check(call, *options)) return error;
  begin_call(call);
  Slot& slot = *slots_[call.mnum - 1];
  if (!call.factors && !slot.valid) return OZR_SOLVER_NOT_READY;
  if (call.solves) call.params[OZR_SOLVER_STEPS_TAKEN] = 0;
  if (data.order == 0) {
    slot.valid = true;
    return OZR_SOLVER_SUCCESS;
  }
  data.parameters[OZR_SOLVER_OPERATOR] = call.params[OZR_SOLVER_OPERATOR];
  SolveCall<T> user{options->op, call.stage, call.nrhs, static_cast<const T*>(call.b),
                    static_cast<T*>(options->in_place ? call.b : call.x)};
  if (call.stage != Stage::all && solves_in_one_stage()) {
    const Stage whole = is_general(data.settings.type) ? Stage::backward : Stage::diagonal;
    if (call.stage != whole) {  // those before it get b, those behind it x
      const int partial = data.settings.partial;
      const bool only_marked = call.stage < whole ? leaves_out_b(partial) : leaves_out_x(partial);
      if (!is_finite(data, user.b, user.nrhs, only_marked)) return call.refuse("a value of b is not finite");
      std::copy_n(user.b, data.order * user.nrhs, user.x);
      return OZR_SOLVER_SUCCESS;
    }
    user.stage = Stage::all;
  }
  Solving solving{call, *options, user};
  int error = OZR_SOLVER_SUCCESS;
  if (call.factors) error = factor(slot, solving);
  if (!error && call.nrhs > 0)
    error = options->digits > 0 ? iterate_on_new_values(slot, solving) : solve(slot, solving);
  return error;
}

// The vectors of one right side stay for the next solve, since fresh pages cost as much as a small one.
template <class I, class T>
void Solver<I, T>::keep_little(int64_t nrhs) {
  if (nrhs <= 1) return;
  const auto release = [](Analysis<I, T>& analysis) {
    analysis.vectors.release();
    analysis.data.record.solution_copy.release();
    analysis.data.fused.work_block.release();
  };
  release(*this);
  for (Slot* const slot : slots_)
    for (const auto& own : slot->analyses)
      if (own) release(own->analysis);
}

template <class I, class T>
int Solver<I, T>::check(const Call<I>& call, const SolveOptions& wanted) const {
  const Settings& s = data.settings;
  if (call.type != s.type || call.n != data.order / options.block_size || call.mnum > slots_.size())
    return call.refuse("type, n or mnum is not that of the analysis");
  const bool needs_s = call.solves && runs(call.stage, Stage::diagonal);
  if ((s.schur && call.factors && call.solves) || (s.schur == OZR_SOLVER_SCHUR_ONLY && needs_s) ||
      (wanted.digits > 0 && (call.stage != Stage::all || s.partial)))
    return OZR_SOLVER_NOT_OFFERED;
  if (data.order == 0) return OZR_SOLVER_SUCCESS;

  if (call.nrhs > 0 && (!call.b || (!call.x && !wanted.in_place))) return call.refuse("b or x is missing");
  if (call.nrhs > std::numeric_limits<int64_t>::max() / 64 / data.order) return call.refuse("nrhs is too large");
  if (call.factors && s.schur && !s.sparse_schur && !call.x) return call.refuse("x is missing");
  if (!call.factors && wanted.digits == 0) return OZR_SOLVER_SUCCESS;
  if (!call.values && prepared.given_values() > 0) return call.refuse("the values are missing");
  // New values need no pattern, but one that is given must be the old one.
  const int64_t block_values = options.block_size * options.block_size;
  const bool other_pattern = !call.analyses && call.ia && call.ja &&
                             (call.ia[call.n] != prepared.given_values() / block_values + options.base ||
                              pattern_of(call).fingerprint() != fingerprint_);
  return other_pattern ? call.refuse("ia and ja are not those of the analysis") : OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int Solver<I, T>::begin_solve(Slot& slot, Solving& solving) {
  const Attempt& attempt = slot.attempt();
  if (solving.begun == attempt.number) return OZR_SOLVER_SUCCESS;
  const int error =
      attempt.analysis->vectors.begin(attempt.scales, attempt.has_own_stages(), solving.user, solving.inner);
  if (error == OZR_SOLVER_BAD_INPUT) return solving.call.refuse("a value of b is not finite");
  if (!error) solving.begun = attempt.number;
  return error;
}

// Makes B anew, which ends the factor that was there.
template <class I, class T>
int Solver<I, T>::take_new_values(const Call<I>& call, Slot& slot, double& largest) {
  Attempt& asked = slot.asked;
  slot.valid = false;
  slot.fingerprint = 0;
  slot.go_back_to_marks();
  asked.forget();
  if (slot.higher && slot.higher->rung != Rung::renewed) slot.higher = nullptr;
  slot.own(AnalysisOf::general) = nullptr;
  if (!asked.factor.values.template at_least<T>(data, data.ja.size())) return OZR_SOLVER_NO_MEMORY;
  const auto* const values = static_cast<const T*>(call.values);
  int error;
  if (const auto& renewed = slot.own(AnalysisOf::renewed)) {
    asked.scales = {};
    error = prepared.values_of_b(values, {}, asked.values(), largest);
    if (!slot.higher && !slot.add(Rung::renewed, renewed->analysis)) return OZR_SOLVER_NO_MEMORY;
  } else {
    error = prepared.new_b(values, asked.scales, asked.values(), largest);
  }
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("a value of the matrix is not finite");
  slot.tried = slot.attempt().rung;
  slot.valid = !error;
  return error;
}

template <class I, class T>
int Solver<I, T>::factor(Slot& slot, Solving& solving) {
  const Call<I>& call = solving.call;
  const Settings& s = data.settings;
  const Output output{static_cast<T*>(call.x), call.handle};
  double largest;
  int error = take_new_values(call, slot, largest);
  if (error) return error;
  const bool at_once = call.nrhs > 0 && solving.options.digits == 0 && !slot.higher && !s.partial;
  if (at_once) error = begin_solve(slot, solving);
  if (!error)
    error = !slot.higher ? factor(slot.asked, largest, output, at_once ? &solving.inner : nullptr)
                         : make(slot, *slot.higher, output);
  if (at_once) solving.solved = slot.asked.number;

  bool good = false, has_signs = false;
  PivotCounts signs;  // of the last attempt that has them, as they are those of the matrix
  while (!error && !(error = make_ready(slot, output)) && !(error = check_signs(slot.attempt()))) {
    const Rung above = next(slot);
    error = judge_factor(slot.attempt(), above, good, has_signs);
    if (has_signs) signs = slot.attempt().counts(), slot.hides_signs = false;
    if (error || good || above == Rung::top) break;
    error = climb(slot, above, output);
  }
  slot.valid = !error;
  PivotCounts counts = slot.attempt().counts();
  // The first pivot that is not positive ends the factorization, and leaves the signs unknown.
  if (error == OZR_SOLVER_NOT_DEFINITE) counts = {.replaced = 1}, signs = {};
  else if (error) return error;
  call.params[OZR_SOLVER_REPLACED_PIVOTS] = counts.replaced;
  call.params[OZR_SOLVER_POSITIVE] = signs.positive;
  call.params[OZR_SOLVER_NEGATIVE] = signs.negative;
  if (error) return error;
  if (call.msglvl)
    ozr_serv_printf_s("Quorbex: factored on %ld threads, %ld pivots replaced, %.1f MB held\n", int64_t{data.nthreads},
                      counts.replaced, data.mem_allocated / 1048576.0);
  return (s.schur || s.export_diagonals) && !good ? OZR_SOLVER_POOR_SOLUTION : OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int Solver<I, T>::solve(Slot& slot, Solving& solving) {
  const Stage stage = solving.user.stage;
  if (stage != Stage::all) slot.go_back_to_marks();
  int error;
  for (;;) {
    if ((error = make_ready(slot, {}))) return error;
    const Rung above = solving.above = next(slot, stage == Stage::all);
    if (may_save_steps(slot, above)) {
      if (const int failed = save_steps(slot)) return failed;
      continue;
    }
    // In single precision even a good backward error says little of x where a pivot may be nothing but an error.
    const bool is_sure = !is_single || above == Rung::top || Rule::doubt(slot.attempt().counts()) < Doubt::half;
    if (!is_sure) error = OZR_SOLVER_POOR_SOLUTION;
    else if (!(error = begin_solve(slot, solving))) error = solve_with(slot.attempt(), solving);
    if (error != OZR_SOLVER_POOR_SOLUTION || above == Rung::top || is_singular(slot.attempt())) break;
    if (const int failed = climb(slot, above, {})) return failed;
  }
  if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
  if (solving.begun != slot.attempt().number) return error;
  if (slot.attempt().rung != Rung::wider)  // single precision can't tell what was wrong with them
    solving.call.params[OZR_SOLVER_REPLACED_PIVOTS] = slot.attempt().counts().replaced;

  const Attempt& attempt = slot.attempt();
  return attempt.analysis->vectors.end(attempt.scales, solving.inner) ? error : OZR_SOLVER_POOR_SOLUTION;
}

// Solves, unless that is done already. What only a part is asked of can't be measured, so with a doubtful factor a
// partial solve is done as a whole, and may need a trial with any other. A last pivot that is nothing but rounding
// errors can go unnoticed until something becomes large; then one is made, too, or a stage of a definite type asks for
// the condition.
template <class I, class T>
int Solver<I, T>::solve_with(Attempt& attempt, Solving& solving) {
  const SolveCall<T>& solve = solving.inner;
  const PivotCounts& counts = attempt.counts();
  const bool solved = std::exchange(solving.solved, 0) == attempt.number;
  SolveCall<T> part = solve;
  part.partial = attempt.data().partial();
  if (solve.stage != Stage::all) {
    if (!attempt.has_own_stages()) return solve_stage(attempt, solving);
    if (const int error = attempt.engine->solve(part)) return error;
    if (data.settings.schur || !hides_b(solve, attempt.factor)) return OZR_SOLVER_SUCCESS;
    RowNorms& norms = attempt.norms[0];
    if (norms.condition == 0)
      if (const int error = find_condition(attempt.system(), norms)) return error;
    return Rule::is_well_conditioned(norms.condition, counts) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_POOR_SOLUTION;
  }
  const Doubt most = solving.options.refinement < 0 ? Doubt::small_unknowns : Doubt::some;
  if (part.partial && attempt.rung == Rung::asked && Rule::doubt(counts) <= most) {
    if (const int error = attempt.engine->solve(part)) return error;
    if (attempt.doubt() > Doubt::none || hides_b(solve, attempt.factor))
      if (const int error = try_factor(attempt)) return error;
    if (!attempt.findings.trial || Rule::serves_parts(*attempt.findings.trial)) return OZR_SOLVER_SUCCESS;
  }
  if (!solved)
    if (const int error = attempt.engine->solve(solve)) return error;
  return judge(attempt, attempt.system(solve.op), attempt.norms[solve.op != Op::plain], solving, solve);
}

// Refines a solution as far as allowed, and gives the verdict.
template <class I, class T>
int Solver<I, T>::judge(Attempt& attempt, const System<I, T>& system, RowNorms& norms, Solving& solving,
                        const SolveCall<T>& solve) {
  const PivotCounts& counts = attempt.counts();
  if (attempt.analysis->is_diagonal() && counts.replaced == 0) return OZR_SOLVER_SUCCESS;  // quotients are exact
  const int64_t asked = solving.options.refinement;
  const bool uncertain = attempt.doubt() > Doubt::none,
             refines = asked > 0 || (asked == 0 && !is_definite(data.settings.type));
  if (!refines && !uncertain && !hides_b(solve, attempt.factor)) return OZR_SOLVER_SUCCESS;
  const bool strict = !is_dear(solving.above);
  const bool last = solving.above == Rung::top;
  const bool limited = asked != 0 && (last || Rule::doubt(counts) < Doubt::half);  // better pivots need no more steps
  Demand demand{.purpose = limited ? Purpose::limited_solution : Purpose::solution,
                .strict = strict,
                .most_steps = asked == 0 ? std::numeric_limits<int64_t>::max() : std::max<int64_t>(asked, 0),
                .every_row = !last && (asked == 0 || strict)};
  if ((demand.is_exact = attempt.rung == Rung::wider)) demand.most_steps = 0;
  Refined refined;
  // The engine's own steps ask nothing of the solution, so they are for sound factors.
  if (const auto done = asked > 0 && !uncertain ? system.engine.refine(solve, asked, refined.steps) : std::nullopt) {
    if (*done) return *done;
    demand.most_steps = 0;
  }
  const auto refine_and_judge = [&] {
    const int error = refine(system, norms, solve.nrhs, solve.b, solve.x, demand, refined);
    // A better factor may leave an equation more digits than half.
    const bool lacks_a_row = refined.worst_row > Rule::allowed(Purpose::limited_solution, false);
    return !error && limited && !last && lacks_a_row ? int{OZR_SOLVER_POOR_SOLUTION} : error;
  };
  int error = refine_and_judge();
  // Who allows few steps wants to save time, and another factor takes far more of it.
  constexpr int64_t few = 3;
  if (error == OZR_SOLVER_POOR_SOLUTION && asked != 0 && !last && refined.steps < few) {
    const int64_t before = refined.steps;
    demand.most_steps = few - before;
    refined = {.steps = before};
    error = refine_and_judge();
    attempt.findings.late_steps += (refined.steps - before) * (solve.nrhs + 3) / 4;  // they take less time together
  }
  solving.call.params[OZR_SOLVER_STEPS_TAKEN] += refined.steps;
  attempt.findings.worst_row = std::max(attempt.findings.worst_row, refined.worst_row);
  return error;
}

// The factor of other values serves as a preconditioner, and a better one of these may serve where it fails.
template <class I, class T>
int Solver<I, T>::iterate_on_new_values(Slot& slot, Solving& solving) {
  int error;
  for (;;) {
    if ((error = make_ready(slot, {}))) return error;
    error = iterate_with(slot, solving);
    if (error != OZR_SOLVER_POOR_SOLUTION || Rule::doubt(slot.attempt().counts()) < Doubt::half) break;
    const Rung above = next(slot, true);
    if (above == Rung::top) break;
    if (const int failed = climb(slot, above, {})) return failed;
  }
  if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
  const Attempt& attempt = slot.attempt();
  return attempt.analysis->vectors.end(attempt.scales, solving.inner) ? error : OZR_SOLVER_POOR_SOLUTION;
}

template <class I, class T>
int Solver<I, T>::iterate_with(Slot& slot, Solving& solving) {
  int error = begin_solve(slot, solving);
  if (error) return error;
  const Attempt& attempt = slot.attempt();
  SolverData<I>& own = attempt.data();
  const SolveCall<T>& solve = solving.inner;
  const auto* from = static_cast<const T*>(solving.call.values);
  Values values, raw;
  RowsOfA<I, T> a;
  double largest;
  int64_t steps = 0;
  if (!values.at_least<T>(own, own.ja.size())) return OZR_SOLVER_NO_MEMORY;
  if (attempt.analysis != this) {
    if (!raw.at_least<T>(data, data.ja.size())) return OZR_SOLVER_NO_MEMORY;
    if ((error = prepared.values_of_b(from, {}, raw.as<T>(), largest))) return error;
    if (!prepared.give_a({}, raw.as<T>(), own.method().has_u(), a)) return OZR_SOLVER_NO_MEMORY;
    from = a.values.data();
  }
  if ((error = attempt.analysis->prepared.values_of_b(from, attempt.scales, values.as<T>(), largest))) return error;
  const System<I, T> system{own, attempt.scales, *attempt.engine, solve.op, values.as<T>()};
  error = iterate(system, solve.nrhs, solve.b, solve.x, solving.options.digits, steps);
  solving.call.params[OZR_SOLVER_STEPS_TAKEN] += steps;
  return error;
}

template <class I, class T>
bool Solver<I, T>::hides_b(const SolveCall<T>& solve, const Factor<I>& factor) const {
  const double size_of_b = factor.tolerance / replacement<T>;
  const bool is_half = solve.stage != Stage::all && is_definite(data.settings.type);  // L and L^T share a poor pivot
  for (int64_t j = 0; j < solve.nrhs; ++j) {
    SharedLargest x, b;
    run_hot_team(threads_for_pass(data, data.order), [&](Team team) {
      const Range mine = block_split(data.order, team.size, team.rank);
      Largest own_x, own_b;
      own_x.add(solve.x + mine.first + j * data.order, mine.count);
      own_b.add(solve.b + mine.first + j * data.order, mine.count);
      x.add(own_x);
      b.add(own_b);
    });
    const double growth = x.value() / b.value();
    if (Rule::hides_b(size_of_b, is_half ? growth * growth : growth, 1)) return true;
  }
  return false;
}

#define INSTANTIATE(I, T) template class Solver<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
