// Factorization and solves: from the user's arrays to those of B, through the engine, and back.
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
// and where a failure between two parts would leave b half replaced.
template <class I, class T>
int64_t Solver<I, T>::columns_at_once(const Call<I>& call) const {
  constexpr int64_t most_bytes = 4 << 20, worth_reading_the_factor = 64;
  if (call.nrhs <= worth_reading_the_factor) return call.nrhs;
  const Settings& s = data.settings;
  const bool fused = s.engine == OZR_SOLVER_ENGINE_FUSED || s.engine == OZR_SOLVER_ENGINE_FUSED_SERIAL;
  const bool in_place = call.b == call.x || !call.b || !call.x || call.params[OZR_SOLVER_IN_PLACE];
  if (!call.solves || in_place || fused || s.out_of_core || !offers_last_resort() || data.order == 0 ||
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
  Slot* const slot = slots_[call.mnum - 1];
  if (!call.factors && !slot->valid && !slot->lapsed) return OZR_SOLVER_NOT_READY;
  data.factor = &slot->factor;
  if (call.solves) call.params[OZR_SOLVER_STEPS_TAKEN] = 0;
  int error = call.factors ? take_new_values(call, *slot) : slot->lapsed ? factor_again(call, *slot) : 0;
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("a value of the matrix is not finite");
  if (error) return error;
  if (call.nrhs == 0 || data.order == 0) return call.factors ? factor(call, *slot, nullptr) : OZR_SOLVER_SUCCESS;

  const SolveCall<T> user{options->op, call.stage, call.nrhs, static_cast<const T*>(call.b),
                          static_cast<T*>(options->in_place ? call.b : call.x)};
  data.parameters[OZR_SOLVER_OPERATOR] = call.params[OZR_SOLVER_OPERATOR];
  SolveCall<T> solve;
  error = vectors_.begin(slot->scales, user, solve);
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("a value of b is not finite");
  if (error) return error;
  if (options->digits > 0) {
    const bool had_last_resort = slot->last_resort;
    if (call.factors) error = factor(call, *slot, nullptr);
    if (!error && Rule::is_useless(slot->factor.counts) && has_last_resort(*slot)) error = replace_factor(call, *slot);
    if (!error && slot->last_resort && (call.factors || !had_last_resort))
      error = vectors_.begin(slot->scales, user, solve);
    if (!error) error = iterate_on_new_values(call, *options, *slot, solve);
  } else {
    const bool at_once = call.factors && !(data.settings.partial && !data.marked);
    if (call.factors) error = factor(call, *slot, at_once ? &solve : nullptr);
    if (!error && slot->last_resort && call.factors) error = vectors_.begin(slot->scales, user, solve);
    if (!error) error = solve_well(call, *options, *slot, solve, at_once && !slot->last_resort);
    // Later stages need the factor of the first one.
    if (error == OZR_SOLVER_POOR_SOLUTION && has_last_resort(*slot) && runs(call.stage, Stage::forward)) {
      if (!(error = replace_factor(call, *slot)) && !(error = vectors_.begin(slot->scales, user, solve)))
        error = solve_well(call, *options, *slot, solve, false);
    }
    if (error == OZR_SOLVER_POOR_SOLUTION && call.stage == Stage::all && may_be_general(*slot)) {
      if ((error = factor_as_general(call, *slot))) return error;
      error = !*slot->as_general ? int{OZR_SOLVER_POOR_SOLUTION} : vectors_.begin(slot->scales, user, solve);
      if (!error) error = solve_well(call, *options, *slot, solve, false);
    }
  }
  if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;

  vectors_.end(slot->scales, solve);
  const bool whole = solve.stage == Stage::all && !data.settings.partial;
  return whole && !vectors_.finite() ? OZR_SOLVER_POOR_SOLUTION : error;
}

// The vectors of one right side stay for the next solve, since fresh pages cost as much as a small one.
template <class I, class T>
void Solver<I, T>::keep_little(int64_t nrhs) {
  if (nrhs <= 1) return;
  vectors_.release();
  data.record.solution_copy.release();
  data.fused.work_block.release();
}

template <class I, class T>
int Solver<I, T>::check(const Call<I>& call, const SolveOptions& options) const {
  const Settings& s = data.settings;
  if (call.type != s.type || call.n != data.order / options_.block_size || call.mnum > slots_.size())
    return call.refuse("type, n or mnum is not that of the analysis");
  const bool needs_s = call.solves && runs(call.stage, Stage::diagonal);
  if ((s.schur && call.factors && call.solves) || (s.schur == OZR_SOLVER_SCHUR_ONLY && needs_s) ||
      (options.digits > 0 && (call.stage != Stage::all || s.partial)))
    return OZR_SOLVER_NOT_OFFERED;
  if (data.order == 0) return OZR_SOLVER_SUCCESS;

  if (call.nrhs > 0 && (!call.b || (!call.x && !options.in_place))) return call.refuse("b or x is missing");
  if (call.nrhs > std::numeric_limits<int64_t>::max() / 64 / data.order) return call.refuse("nrhs is too large");
  if (call.factors && s.schur && !s.sparse_schur && !call.x) return call.refuse("x is missing");
  if (!call.factors && options.digits == 0) return OZR_SOLVER_SUCCESS;
  if (!call.values && prepared_.given_values() > 0) return call.refuse("the values are missing");
  // New values need no pattern, but one that is given must be the old one.
  const int64_t block_values = options_.block_size * options_.block_size;
  const bool other_pattern = !call.analyses && call.ia && call.ja &&
                             (call.ia[call.n] != prepared_.given_values() / block_values + options_.base ||
                              pattern_of(call).fingerprint() != fingerprint_);
  return other_pattern ? call.refuse("ia and ja are not those of the analysis") : OZR_SOLVER_SUCCESS;
}

template <class I, class T>
void Solver<I, T>::set_tolerance(Factor<I>& factor, double largest) const {
  if (largest == 0) largest = 1;
  factor.tolerance = replacement<T> * largest;
  factor.lost = std::pow(Rule::eps, 0.8) * largest;
}

// Makes B anew, which ends the factor that was there.
template <class I, class T>
int Solver<I, T>::take_new_values(const Call<I>& call, Slot& slot) {
  slot.valid = slot.lapsed = false;
  slot.norms[0] = slot.norms[1] = {};
  slot.sound = {};
  slot.factor.counts = {};
  if (data.order == 0) return OZR_SOLVER_SUCCESS;
  double largest;
  Values& values = slot.factor.values;
  if (!values.at_least<T>(data, data.ja.size())) return OZR_SOLVER_NO_MEMORY;
  const int error =
      prepared_.new_b(static_cast<const T*>(call.values), by_matching(), slot.scales, values.as<T>(), largest);
  set_tolerance(slot.factor, largest);
  return error;
}

template <class I, class T>
int Solver<I, T>::factor(const Call<I>& call, Slot& slot, const SolveCall<T>* first_solve) {
  const Settings& s = data.settings;
  if (data.order > 0) {
    // Settings that kept pivots from being good would do so again, and the solver that took over has its own analysis.
    const bool goes_on = slot.last_resort && slot.engine && !is_general(call.type) && !slot.as_general.value_or(false);
    if (slot.last_resort && !goes_on) slot.engine = nullptr;
    slot.last_resort = goes_on;
    slot.as_general.reset();
    if (!slot.engine) slot.engine = make_engine(call.mnum - 1);
    Exports<I, T> exports;
    if (!slot.engine || !exported_.begin(static_cast<T*>(call.x), call.handle, exports)) return OZR_SOLVER_NO_MEMORY;
    data.parameters[OZR_SOLVER_REPLACED_PIVOTS] = 0;
    slot.outgrown = goes_on;
    // Who gives an indefinite matrix as a general one has seen poor pivots: it goes straight to the pivoting engine.
    const bool only_pivoting = data.is_last_resort && is_general(call.type) && !s.schur && has_last_resort(slot);
    int error = OZR_SOLVER_SUCCESS;
    if (!only_pivoting)
      error =
          first_solve && !goes_on ? slot.engine->factor_and_solve(exports, *first_solve) : slot.engine->factor(exports);
    if (!error && !goes_on && !call.analyses && offers_last_resort() && data.method().has_d() &&
        Rule::is_doubtful(slot.factor.counts))
      slot.outgrown = fingerprint_of_values(call) != analysed_values_;
    const PivotCounts& found = slot.factor.counts;
    const bool no_worse = goes_on && found.replaced > 0 && found.replaced <= slot.lost_at_best;
    const bool exports_all = !s.export_diagonals || !is_general(call.type);
    if (!error && has_last_resort(slot) && exports_all && needs_last_resort(found) && !no_worse)
      error = take_last_resort(call, slot, exports);
    if (error) return error;
    if (!exported_.finish(call.handle, exports, slot.scales)) return OZR_SOLVER_NO_MEMORY;
  }
  slot.valid = true;

  const PivotCounts& counts = slot.factor.counts;
  bool has_inertia = !is_general(call.type) && call.type != OZR_SOLVER_COMPLEX_SYMMETRIC;
  if (has_inertia && data.method().has_d() && Rule::may_lose_signs(counts)) {
    has_inertia = false;
    const System<I, T> system{data, slot.scales, *slot.engine, Op::plain, slot.factor.values.template as<T>()};
    if (!s.schur && !s.partial && !data.is_last_resort && !Rule::is_useless(counts))
      if (const int error = try_signs(system, has_inertia)) return error;
  }
  call.params[OZR_SOLVER_REPLACED_PIVOTS] = counts.replaced;
  call.params[OZR_SOLVER_POSITIVE] = has_inertia ? counts.positive : 0;
  call.params[OZR_SOLVER_NEGATIVE] = has_inertia ? counts.negative : 0;
  if (call.msglvl)
    ozr_serv_printf_s("Quorbex: factored on %ld threads, %ld pivots replaced, %.1f MB held\n", int64_t{data.nthreads},
                      counts.replaced, data.mem_allocated / 1048576.0);
  if (!s.schur || data.order == 0) return OZR_SOLVER_SUCCESS;
  // The last resort was taken because some pivots might be errors, and it may take such a one for true.
  bool sound = !Rule::is_hopeless(counts);
  if (sound && (slot.last_resort || Rule::is_doubtful(counts)))
    if (const int error = try_factor(slot, true, sound)) return error;
  return sound ? OZR_SOLVER_SUCCESS : OZR_SOLVER_POOR_SOLUTION;
}

template <class I, class T>
bool Solver<I, T>::has_last_resort(const Slot& slot) const {
  const Settings& s = data.settings;
  if (!offers_last_resort() || engine_->number == engine_diagonal) return false;
  if (data.is_last_resort && slot.valid) return false;  // its user may be in the midst of stages, which need one factor
  if (is_general(s.type))
    return !slot.last_resort && !s.out_of_core && (!is_pivoted(slot) || hides_pivots(slot.factor));
  const bool usual = options_.matching && !s.diagonal_pivots && options_.order != OZR_SOLVER_ORDER_GIVEN && !s.schur;
  return data.method().has_d() && (slot.outgrown || (!usual && !slot.last_resort)) && !data.is_last_resort;
}

// Indefinite types have no engine that puts pivots off, but that of the general ones solves their systems too. With
// good pivots a solution is poor only where the matrix is singular.
template <class I, class T>
bool Solver<I, T>::may_be_general(const Slot& slot) const {
  const Settings& s = data.settings;
  const PivotCounts& counts = slot.factor.counts;
  return offers_last_resort() && data.method().has_d() && engine_->number != engine_diagonal && !s.out_of_core &&
         !s.schur && !data.is_last_resort && !slot.as_general && Rule::is_doubtful(counts) && !counts.singular;
}

// B gets new scales as well: where not every row has a mate, those of the pairs are so uneven that they drown pivots.
// A singular matrix keeps its factor and solution: with better pivots x could grow along its null space.
template <class I, class T>
int Solver<I, T>::factor_as_general(const Call<I>& call, Slot& slot) {
  Factor<I>& factor = slot.factor;
  struct {
    Values values;
    Scales<I, T> scales;
    PivotCounts counts;
    double tolerance, lost;
  } old{std::move(factor.values), std::move(slot.scales), factor.counts, factor.tolerance, factor.lost};
  RowNorms norms;
  EnginePointer<I, T> engine = make_usual_engine<I, T>(data, true);
  bool sound = false;
  int error = engine && factor.values.template at_least<T>(data, data.ja.size()) ? 0 : int{OZR_SOLVER_NO_MEMORY};
  if (!error) {
    T* const values = factor.values.template as<T>();
    std::copy_n(old.values.template as<T>(), data.ja.size(), values);
    for (int64_t i = 0; old.scales && i < data.order; ++i)
      for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) old.scales.undo(values[p], i, data.ja[p]);
    double largest;
    error = prepared_.renew_scales(false, slot.scales, values, largest);
    set_tolerance(factor, largest);
    if (!error) error = engine->factor({});
    sound = !error && factor.counts.replaced == 0;
    if (sound)
      error = solver::try_factor(System<I, T>{data, slot.scales, *engine, Op::plain, values}, norms, false, sound);
  }
  slot.as_general = !error && sound;
  if (!*slot.as_general) {
    factor.values = std::move(old.values);
    slot.scales = std::move(old.scales);
    factor.counts = old.counts;
    factor.tolerance = old.tolerance;
    factor.lost = old.lost;
    if (!error || error == OZR_SOLVER_POOR_SOLUTION) return OZR_SOLVER_SUCCESS;
    slot.as_general.reset();
    return error;
  }
  slot.engine = std::move(engine);
  slot.norms[0] = norms;
  slot.norms[1] = {};
  factor.release_factors();
  slot.last_resort = true;
  slot.sound = {};
  call.params[OZR_SOLVER_REPLACED_PIVOTS] = call.params[OZR_SOLVER_POSITIVE] = call.params[OZR_SOLVER_NEGATIVE] = 0;
  return OZR_SOLVER_SUCCESS;
}

// Before there is a solution to measure. With doubtful pivots the counts of eigenvalues can be wrong. Entries of a
// general matrix may grow in a few rows only, and many right sides don't mind: such as those of a Markov chain.
template <class I, class T>
bool Solver<I, T>::needs_last_resort(const PivotCounts& counts) const {
  if (data.settings.schur) return Rule::may_spoil_schur(counts);
  if (data.method().has_d()) return Rule::is_doubtful(counts);
  return data.is_last_resort || !std::isfinite(counts.growth);
}

// Factors B again, by an engine that finds good pivots wherever there are any. The scales are new, so the vectors have
// to be made anew as well.
template <class I, class T>
int Solver<I, T>::take_last_resort(const Call<I>& call, Slot& slot, const Exports<I, T>& exports) {
  OZR_ROAD("solver.last_resort");
  Factor<I>& factor = slot.factor;
  slot.valid = false;
  slot.last_resort = true;
  slot.norms[0] = slot.norms[1] = {};
  slot.sound = {};
  int error = 0;
  if (!is_pivoted(slot)) {
    slot.engine = nullptr;
    factor.release_factors();
    error = factor_with_new_scales(slot, false, exports);
  }
  if (!error && is_general(data.settings.type) && hides_pivots(factor)) error = find_hidden_pivots(slot, exports);
  if (error) return error;
  slot.valid = true;
  slot.outgrown = false;
  slot.lost_at_best = factor.counts.replaced;
  call.params[OZR_SOLVER_REPLACED_PIVOTS] = factor.counts.replaced;
  return OZR_SOLVER_SUCCESS;
}

// During a solve. The old factor has to make room, so if this fails it is made again when it is next needed.
template <class I, class T>
int Solver<I, T>::replace_factor(const Call<I>& call, Slot& slot) {
  const int error = take_last_resort(call, slot, {});
  slot.lapsed = error != OZR_SOLVER_SUCCESS;
  return error;
}

template <class I, class T>
int Solver<I, T>::factor_again(const Call<I>& call, Slot& slot) {
  slot.engine = nullptr;
  slot.factor.release_factors();
  double largest;
  T* const values = slot.factor.values.template as<T>();
  int error = prepared_.restore_scales(by_matching(), slot.scales, values, largest);
  if (error) return error;
  set_tolerance(slot.factor, largest);
  slot.engine = make_engine(call.mnum - 1);
  error = slot.engine ? slot.engine->factor({}) : int{OZR_SOLVER_NO_MEMORY};
  if (error) return error;
  slot.norms[0] = slot.norms[1] = {};
  slot.last_resort = slot.lapsed = false;
  slot.valid = true;
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int Solver<I, T>::factor_with_new_scales(Slot& slot, bool by_matching, const Exports<I, T>& exports) {
  double largest;
  if (const int error = prepared_.renew_scales(by_matching, slot.scales, slot.factor.values.template as<T>(), largest))
    return error;
  set_tolerance(slot.factor, largest);
  if (!slot.engine)
    slot.engine =
        is_general(data.settings.type) ? make_pivoting_engine<I, T>(data) : make_usual_engine<I, T>(data, false);
  return slot.engine ? slot.engine->factor(exports) : int{OZR_SOLVER_NO_MEMORY};
}

// Products of such small entries can be good pivots, and yet as small as the rounding errors of others.
template <class I, class T>
bool Solver<I, T>::hides_pivots(const Factor<I>& factor) const {
  if (factor.counts.replaced == 0) return false;
  const double small = std::sqrt(Rule::eps) * factor.tolerance / replacement<T>;
  const T* const values = factor.values.template as<T>();
  return std::any_of(values, values + data.ja.size(), [&](T value) { return value != T(0) && size_of(value) < small; });
}

// With the scales of a matching they are larger than rounding errors. But along a chain of amplifiers those scales grow
// out of bounds. There the small pivots of the first factor may be right, and it comes back if it can solve a system.
template <class I, class T>
int Solver<I, T>::find_hidden_pivots(Slot& slot, const Exports<I, T>& exports) {
  const int64_t doubtful = slot.factor.counts.replaced;
  bool sound;
  int error = try_factor(slot, data.settings.schur != 0, sound);
  slot.norms[0] = {};
  if (!error) error = factor_with_new_scales(slot, true, exports);
  if (!error && sound && slot.factor.counts.replaced >= doubtful) error = factor_with_new_scales(slot, false, exports);
  return error;
}

template <class I, class T>
int Solver<I, T>::iterate_on_new_values(const Call<I>& call, const SolveOptions& options, Slot& slot,
                                        const SolveCall<T>& solve) {
  Values values;
  double largest;
  int64_t steps = 0;
  if (!values.at_least<T>(data, data.ja.size())) return OZR_SOLVER_NO_MEMORY;
  if (const int error = prepared_.values_of_b(static_cast<const T*>(call.values), slot.scales, values.as<T>(), largest))
    return error;
  const System<I, T> system{data, slot.scales, *slot.engine, solve.op, values.as<T>()};
  const int error = iterate(system, solve.nrhs, solve.b, solve.x, options.digits, steps);
  call.params[OZR_SOLVER_STEPS_TAKEN] = steps;
  return error;
}

template <class I, class T>
int Solver<I, T>::try_factor(Slot& slot, bool without_marks, bool& sound) {
  const System<I, T> system{data, slot.scales, *slot.engine, Op::plain, slot.factor.values.template as<T>()};
  return solver::try_factor(system, slot.norms[0], without_marks, sound);
}

// Solves, unless that is done already, refines as far as allowed, and gives the verdict. What only a part is asked of
// can't be measured. So with a doubtful factor a partial solve is done as a whole, and a stage counts as poor. A last
// pivot that is nothing but rounding errors may go unnoticed until something becomes large; then a trial tells, and so
// it does where the scales of B are uneven.
template <class I, class T>
int Solver<I, T>::solve_well(const Call<I>& call, const SolveOptions& options, Slot& slot, const SolveCall<T>& solve,
                             bool solved) {
  const PivotCounts& counts = slot.factor.counts;
  const bool staged = solve.stage != Stage::all, doubtful = Rule::is_doubtful(counts);
  const struct Whole {
    int& partial;
    const int asked = std::exchange(partial, 0);
    ~Whole() { partial = asked; }
  } whole{data.settings.partial};
  const bool inexact = doubtful || (!staged && options.refinement >= 0 && Rule::needs_refining(counts));
  const bool solves_whole = inexact || slot.last_resort || data.irreducible.count() || !data.marked;
  if (!solves_whole) data.settings.partial = whole.asked;
  if (!solved || (inexact && whole.asked))
    if (const int error = slot.engine->solve(solve)) return error;
  if (data.is_last_resort && data.method().has_d()) return OZR_SOLVER_SUCCESS;  // whose last resort it is measures
  if (staged && doubtful && (Rule::is_hopeless(counts) || has_last_resort(slot))) return OZR_SOLVER_POOR_SOLUTION;
  const bool part = std::exchange(data.settings.partial, 0) != 0;
  if (staged || part) {
    if (!doubtful && !Rule::is_uneven(counts, slot.scales.unevenness()) && !hides_b(solve, slot.factor))
      return OZR_SOLVER_SUCCESS;
    if (!slot.sound) {
      bool sound;
      if (const int error = try_factor(slot, data.settings.schur == OZR_SOLVER_SCHUR_ONLY, sound)) return error;
      slot.sound = sound;
    }
    if (*slot.sound) return OZR_SOLVER_SUCCESS;
    if (staged) return OZR_SOLVER_POOR_SOLUTION;
    if (const int error = slot.engine->solve(solve)) return error;
  }

  const int64_t asked = options.refinement;
  const bool uncertain = Rule::needs_measuring(counts, slot.scales.unevenness()) || slot.last_resort ||
                         data.irreducible.count() || has_long_sums_,
             refines = asked > 0 || (asked == 0 && !is_definite(call.type));
  if (!refines && !uncertain && !hides_b(solve, slot.factor)) return OZR_SOLVER_SUCCESS;
  int64_t steps = 0;
  Effort effort{asked == 0 ? std::numeric_limits<int64_t>::max() : std::max<int64_t>(asked, 0), asked != 0,
                !has_last_resort(slot)};
  // The engine's own steps ask nothing of the solution, so they are for sound factors.
  if (const auto done = asked > 0 && !uncertain ? slot.engine->refine(solve, asked, steps) : std::nullopt) {
    if (*done) return *done;
    effort.most_steps = 0;
  }
  const System<I, T> system{data, slot.scales, *slot.engine, solve.op, slot.factor.values.template as<T>()};
  const int error = refine(system, slot.norms[solve.op != Op::plain], solve.nrhs, solve.b, solve.x, effort, steps);
  call.params[OZR_SOLVER_STEPS_TAKEN] += steps;
  return error;
}

template <class I, class T>
bool Solver<I, T>::hides_b(const SolveCall<T>& solve, const Factor<I>& factor) const {
  const double size_of_b = factor.tolerance / replacement<T>;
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
    if (Rule::hides_b(size_of_b, x.value(), b.value())) return true;
  }
  return false;
}

#define INSTANTIATE(I, T) template int Solver<I, T>::factor_and_solve(const Call<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
