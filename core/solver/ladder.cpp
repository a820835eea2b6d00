// The ladder. The first factor is the one that the user asked for. Where it turns out too poor, the call at hand makes
// the next of these attempts (attempt.h says what they are), and goes on with the best one.
//
//   attempt    is made
//   asked      first. Diagonal matrices have no other, and definite ones only `wider`, if an S loses its digits
//   renewed    if pivots, signs or growth are doubtful, and settings, or values unlike the analysed ones, may be why
//   wider      next in single precision, and nothing after it
//   pivoting   next in double precision, unless the matrix is known to be singular
//   matched    last, if the pivoting engine replaced pivots that may be hidden between small entries, or gave up
//   unmarked   next in double precision for whole solutions, where the marked rows of a Schur complement came last
//
// What is wanted decides how an attempt is judged, and by which call:
//
//   wanted              call      judged by
//   Schur complement    factors   S v, for a random v, and whether there is one (make_schur_exact)
//   signs, diagonals    factors   its pivots: none may be doubtful if the next attempt has better ones (judge_factor)
//   signs               factors   a trial, where pivots without a doubt may be wrong all the same (check_signs)
//   a solution          solves    what it leaves of b, in all and in each row, after refinement (judge)
//   a stage             solves    the digits that its corrections reach (solve_stage)
//   the last stage      solves    and what all of them may have lost together (stage_errors.cpp)
//   part of a solution  solves    random solutions (try_factor). If those are poor, a whole one is made
//
// Rows of S that lost digits are made anew first, unless they are many (make_schur_exact). An S without the errors of
// the factor needs stages without them, so a sound factor keeps an S with half of its digits. Signs are those of the
// last attempt that was sure of them.
//
// While another attempt is left the judge is strict: the result must be nearly as good as rounding allows. A few steps
// of refinement come before the next attempt even if the user allows none, until many solves have paid for it with such
// steps (may_save_steps). At the top, and before a dear attempt (is_dear), a solve tries GMRES, and fewer digits do
// (Verdict::allowed). At the top single rows may lose more. What is still poor gives OZR_SOLVER_POOR_SOLUTION, but
// signs that are not sure are given as 0. Where neither pivots nor growth nor scales leave a doubt, nothing is
// measured, unless the solution is to be refined.
#include <cmath>

#include "common/road.h"
#include "core/solver/handle.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/sizes.h"
#include "platform/pages.h"

namespace ozr::solver {
namespace {

// Beside the caller's own data.
bool fits_easily(double bytes) { return bytes <= platform::physical_memory() / 4.0; }

}  // namespace

template <class I, class T>
Rung Solver<I, T>::next(Slot& slot, bool whole) const {
  const Attempt& best = slot.attempt();
  const bool lost_s = best.findings.error_of_s > Rule::allowed(Purpose::schur_complement, false);
  if ((is_definite(data.settings.type) && !(is_single && lost_s)) || best.analysis->is_diagonal()) return Rung::top;
  const bool fits = fits_in_memory(), may_go_on = fits && !is_singular(best);
  if (data.on_rank && !fits) return Rung::top;  // all others lie on this rank
  if (!is_single) {
    if (whole && data.settings.schur) return slot.tried < Rung::unmarked && may_go_on ? Rung::unmarked : Rung::top;
    if (slot.tried == Rung::pivoting) return slot.hides_pivots ? Rung::matched : Rung::top;
    // Irreducible blocks begin with the engine that others climb to.
    if (slot.tried < Rung::pivoting && best.data().irreducible.count() && best.scales)
      return hides_pivots(best) ? Rung::matched : Rung::top;
  }
  if (slot.tried >= Rung::wider) return Rung::top;
  const bool needs_signs = best.findings.lacks_signs() && !slot.hides_signs;
  if ((Rule::doubt(best.counts()) == Doubt::half || needs_signs) && may_need_analysis(slot)) return Rung::renewed;
  return !may_go_on ? Rung::top : is_single ? Rung::wider : Rung::pivoting;
}

template <class I, class T>
bool Solver<I, T>::may_need_analysis(Slot& slot) const {
  const Settings& s = data.settings;
  // Marked rows are matched among themselves, which only a partial solve can do without.
  const bool usual =
      options.matching && !s.diagonal_pivots && options.order != OZR_SOLVER_ORDER_GIVEN && !(data.marked && s.partial);
  if (!usual && slot.tried == Rung::asked) return true;
  if (!slot.fingerprint) slot.fingerprint = prepared.fingerprint(slot.asked.scales, slot.asked.values());
  return slot.fingerprint != slot.attempt().analysis->prepared.analysed_values() && is_curable(slot);
}

// Whether another analysis may do better than those before. If these left the like, a general matrix does as well with
// the next attempt, and a singular one has no better pivots.
template <class I, class T>
bool Solver<I, T>::is_curable(Slot& slot) const {
  Attempt& attempt = slot.attempt();
  if (!slot.incurable.has(attempt.counts())) return true;
  if (is_general(data.settings.type)) return false;
  if (data.settings.schur || try_signs(attempt)) return true;
  return attempt.findings.signs == Signs::unsure || (is_single && attempt.findings.signs == Signs::right);
}

// As an attempt in memory, with room for the pivots that wait, or twice as large in double precision. Only that goes
// out of core, too.
template <class I, class T>
bool Solver<I, T>::fits_in_memory() const {
  const double bytes = (is_single ? 2 : is_general(data.settings.type) ? 1.5 : 3) * this->factor_values * sizeof(T);
  if (data.settings.out_of_core) return is_single || bytes <= data.settings.memory_bytes;
  return !data.on_rank || fits_easily(bytes);
}

// Products of such small entries can be good pivots, and yet as small as the rounding errors of others.
template <class I, class T>
bool Solver<I, T>::hides_pivots(const Attempt& attempt) const {
  if (attempt.counts().replaced == 0) return false;
  const double small = std::sqrt(Rule::eps) * attempt.factor.tolerance / replacement<T>;
  const T* const values = attempt.values();
  return std::any_of(values, values + attempt.data().ja.size(),
                     [&](T value) { return value != T(0) && size_of(value) < small; });
}

// GMRES is tried at the top, and before an attempt that takes far longer than the last: a general matrix for a
// symmetric one, or the only one in memory.
template <class I, class T>
bool Solver<I, T>::is_dear(Rung above) const {
  return above == Rung::top ||
         (row_of(above).is_dear && (!is_general(data.settings.type) || data.settings.out_of_core || data.on_rank));
}

// The old factor makes room for the new one. It is made again if that is no better, or fails.
template <class I, class T>
int Solver<I, T>::climb(Slot& slot, Rung above, const Output& output, bool for_steps) {
  OZR_ROAD("solver.climb");
  Attempt& old = slot.attempt();
  if (above == Rung::unmarked) slot.tried_with_marks = slot.tried;
  if (above == Rung::matched && !data.settings.schur)
    if (const int error = try_factor(old)) return error;

  const bool for_signs = above == Rung::renewed && Rule::doubt(old.counts()) < Doubt::half;
  const AnalysisOf kind = row_of(above).analysis;
  const bool shares_analysis = kind == AnalysisOf::last || (kind == AnalysisOf::general && old.data().method().has_u());
  std::unique_ptr<OwnAnalysis<I, T>> made;
  if (!shares_analysis) {
    bool singular = false;
    if (const int error = analyse_anew(slot, above, made, singular)) return error;
    if (singular) {
      slot.tried = above;
      old.norms[0].singular = true;
      return OZR_SOLVER_SUCCESS;
    }
  }
  Analysis<I, T>& analysis = made ? made->analysis : *old.analysis;
  old.release();
  std::unique_ptr<Attempt> kept = std::move(slot.higher);  // `old`, unless that is the one in the slot
  if (above == Rung::renewed) kept = nullptr;              // before its analysis goes
  if (made) slot.own(kind) = std::move(made);
  const auto go_back = [&] {
    slot.higher = std::move(kept);
    if (slot.attempt().rung < Rung::pivoting) slot.own(AnalysisOf::general) = nullptr;
    slot.own(AnalysisOf::unmarked) = nullptr;
  };
  int error = OZR_SOLVER_NO_MEMORY;
  if (slot.add(above, analysis)) error = make(slot, *slot.higher, output);
  if (error) {
    go_back();
    const bool did_not_fit = error == OZR_SOLVER_NO_MEMORY && above != Rung::renewed &&
                             (above == Rung::wider || data.settings.out_of_core || data.on_rank);
    // Under scales from 1 too many columns wait for a pivot, or the values leave their range.
    slot.hides_pivots = above == Rung::pivoting && error == OZR_SOLVER_POOR_SOLUTION;
    if (!did_not_fit && !slot.hides_pivots) return error;
    slot.tried = above;
    return OZR_SOLVER_SUCCESS;
  }
  slot.tried = above;
  if (above == Rung::renewed) slot.incurable.add(slot.higher->counts());
  if (above == Rung::pivoting) slot.hides_pivots = hides_pivots(*slot.higher);

  bool better = true;
  // With replaced pivots it would take steps, too, and with far more values longer than these do.
  const PivotCounts& counts = slot.higher->counts();
  if (for_steps) better = counts.replaced == 0 && counts.values < 2.5 * old.analysis->factor_values;
  else if (above == Rung::pivoting || above == Rung::matched) error = compare(*slot.higher, old, better);
  if (for_signs) {
    error = try_signs(*slot.higher);
    better = !slot.higher->findings.lacks_signs();
    slot.hides_signs = !better;
  }
  if (!better) go_back();
  if (!better && for_signs) slot.own(kind) = nullptr;  // else new values would begin with it
  if (above == Rung::unmarked) slot.marked = std::move(kept);
  return error;
}

// Whether to keep the one that was just made. What was measured of the old one is measured of this one, too.
template <class I, class T>
int Solver<I, T>::compare(Attempt& made, const Attempt& old, bool& better) {
  const Findings& before = old.findings;
  const bool schur = data.settings.schur != 0, measured = before.trial || schur;
  if (made.rung == Rung::matched && !schur) {
    // Along a chain of amplifiers the scales of a matching grow out of bounds. There the small pivots may be right.
    better = made.counts().replaced < old.counts().replaced || !(before.trial->in_b <= Rule::half_of_digits);
    return OZR_SOLVER_SUCCESS;
  }
  // A solution that leaves a row is none, so the next one can only be better.
  if (!measured && (is_general(data.settings.type) || !Rule::is_solved(before.worst_row))) return OZR_SOLVER_SUCCESS;
  if (!schur)  // else the error of S was measured
    if (const int error = try_factor(made)) return error;
  if (!measured)  // with better pivots whole solutions could grow along the null space of a singular matrix
    better = made.counts().replaced == 0 && made.findings.trial->in_b <= Rule::half_of_digits;
  else better = !(made.findings.worst() > before.worst());
  return OZR_SOLVER_SUCCESS;
}

// Whether late steps of refinement have taken longer than `pivoting` would, which needs none as a rule. It takes as
// long as 30 to 130 steps. Where the matrix may be singular it is no better. It can take several times the memory,
// which nobody expects of a solve.
template <class I, class T>
bool Solver<I, T>::may_save_steps(Slot& slot, Rung above) const {
  constexpr int64_t worth_a_factor = 400;
  constexpr double most_growth = 4;
  const Attempt& attempt = slot.attempt();
  return slot.may_save_steps && attempt.findings.late_steps >= worth_a_factor && above == Rung::pivoting &&
         !is_dear(above) && !data.settings.schur && attempt.counts().replaced == 0 &&
         fits_easily(most_growth * this->factor_values * sizeof(T));
}

// If that fails all stays as it was.
template <class I, class T>
int Solver<I, T>::save_steps(Slot& slot) {
  const Rung tried = slot.tried;
  const int error = climb(slot, Rung::pivoting, {}, true);
  slot.may_save_steps = slot.attempt().rung == Rung::pivoting;
  if (!slot.may_save_steps) slot.tried = tried;
  return error == OZR_SOLVER_NO_MEMORY ? int{OZR_SOLVER_SUCCESS} : error;
}

// Makes none where the pattern makes any matrix singular.
template <class I, class T>
int Solver<I, T>::analyse_anew(const Slot& slot, Rung rung, std::unique_ptr<OwnAnalysis<I, T>>& made, bool& singular) {
  const bool renews = rung == Rung::renewed, general = !renews || is_general(data.settings.type);
  const int schur = rung == Rung::unmarked ? 0 : data.settings.schur;
  RowsOfA<I, T> a;
  if (!prepared.give_a(slot.asked.scales, slot.asked.values(), general, a)) return OZR_SOLVER_NO_MEMORY;
  if (!renews && !schur) {
    Array<double> log2_size;
    if (!log2_size.take(data, a.values.size())) return OZR_SOLVER_NO_MEMORY;
    std::transform(a.values.begin(), a.values.end(), log2_size.begin(), [](T v) { return std::log2(size_of(v)); });
    if (!find_singular_pattern<I>(data, {data.order, a.ia.data(), a.ja.data(), log2_size.data()}, singular))
      return OZR_SOLVER_NO_MEMORY;
    if (singular) return OZR_SOLVER_SUCCESS;
  }
  if (renews) OZR_ROAD("solver.renewed");
  else OZR_ROAD("solver.as_general");
  const Settings& asked = data.settings;
  const int64_t as_general = is_complex<T> ? OZR_SOLVER_COMPLEX_GENERAL : OZR_SOLVER_REAL_GENERAL;
  const AnalysisOptions usual{.settings = {.type = general ? as_general : asked.type,
                                           .partial = asked.partial,
                                           .schur = schur,
                                           .export_diagonals = asked.export_diagonals,
                                           .sparse_schur = schur && asked.sparse_schur,
                                           .out_of_core = renews && asked.out_of_core,
                                           .memory_bytes = asked.memory_bytes},
                              .base = 0};
  const I none[OZR_SOLVER_WORDS] = {};
  made.reset(new OwnAnalysis<I, T>);
  if (!made) return OZR_SOLVER_NO_MEMORY;
  SolverData<I>& own = made->data;
  own.nthreads = data.nthreads;
  own.order = data.order;
  if (schur) own.marked = data.marked;  // parts are taken from whole solutions then
  if (rung != Rung::unmarked && data.row_marks) {
    if (!own.row_marks.take(own, own.order)) return OZR_SOLVER_NO_MEMORY;
    std::copy(data.row_marks.begin(), data.row_marks.end(), own.row_marks.begin());
  }
  const int error = made->analysis.set(usual, none);
  return error ? error
               : made->analysis.run({data.order, 1, 0, !general, a.ia.data(), a.ja.data()}, a.values.data(), nullptr);
}

// Makes B from the values of A, with scales for this rung, and factors it.
template <class I, class T>
int Solver<I, T>::make(Slot& slot, Attempt& attempt, const Output& output) {
  Analysis<I, T>& analysis = *attempt.analysis;
  SolverData<I>& own = analysis.data;
  const Attempt& source = slot.asked;
  if (!attempt.factor.values.template at_least<T>(own, own.ja.size())) return OZR_SOLVER_NO_MEMORY;
  if (attempt.analysis == source.analysis) {
    if (&attempt != &source) std::copy_n(source.values(), own.ja.size(), attempt.values());
    prepared.unscale(source.scales, attempt.values());
  } else {
    RowsOfA<I, T> a;
    if (!prepared.give_a(source.scales, source.values(), own.method().has_u(), a)) return OZR_SOLVER_NO_MEMORY;
    analysis.prepared.copy(a.values.data(), attempt.values());
  }
  attempt.forget();
  // Without its marked rows a matrix can be nearly singular, and their matching far from the units of whole solutions.
  const bool misses_marked = attempt.rung == Rung::wider && own.settings.schur;
  const ScalesOf from = misses_marked ? ScalesOf::units : row_of(attempt.rung).scales;
  double largest;
  const int error = analysis.prepared.find_scales(from, attempt.scales, attempt.values(), largest);
  return error ? error : factor(attempt, largest, output);
}

// Makes the best attempt ready for solves.
template <class I, class T>
int Solver<I, T>::make_ready(Slot& slot, const Output& output) {
  Attempt& attempt = slot.attempt();
  attempt.enter(data);
  return attempt.engine ? OZR_SOLVER_SUCCESS : make(slot, attempt, output);
}

template <class I, class T>
int Solver<I, T>::factor(Attempt& attempt, double largest, const Output& output, const SolveCall<T>* first_solve) {
  Analysis<I, T>& analysis = *attempt.analysis;
  SolverData<I>& own = analysis.data;
  attempt.enter(data);
  own.parameters[OZR_SOLVER_REPLACED_PIVOTS] = 0;
  if (largest == 0) largest = 1;
  attempt.factor.tolerance = replacement<T> * largest;
  attempt.factor.lost = Rule::lost_pivot * largest;
  const EngineOf maker = analysis.is_diagonal() ? EngineOf::analysis : row_of(attempt.rung).engine;
  if (!attempt.engine)
    attempt.engine = maker == EngineOf::analysis ? analysis.make_engine(attempt.slot)
                     : maker == EngineOf::wider  ? make_wider_engine<I, T>(own)
                                                 : make_pivoting_engine<I, T>(own, attempt.rung == Rung::pivoting);
  if (!attempt.engine) return OZR_SOLVER_NO_MEMORY;

  if (output.handle) {
    const int error = factor_into(analysis.exported, attempt, output, first_solve);
    if (error || &analysis == this) return error;
    return this->exported.copy(analysis.exported, output.handle) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }
  // During a solve, what was handed out before stays.
  Exported<I, T> unused(own);
  void* words[OZR_SOLVER_WORDS];
  Array<T> schur;
  if (own.settings.schur && !schur.take(own, own.marked * own.marked)) return OZR_SOLVER_NO_MEMORY;
  return factor_into(unused, attempt, {schur.data(), words}, first_solve);
}

struct SizesOfSchur {
  double largest = 0, least_row = INFINITY;  // of the largest values of each row
};
template <class I, class T>
static SizesOfSchur sizes_of_schur(const SolverData<I>& data, const Exports<I, T>& exports) {
  SizesOfSchur found;
  const auto add = [&](const T* row, int64_t count) {
    Largest of_row;
    of_row.add(row, count);
    found = {std::max(found.largest, of_row.value), std::min(found.least_row, of_row.value)};
  };
  for (int64_t i = 0; i < data.marked; ++i) {
    if (exports.schur) add(exports.schur + i * data.marked, data.marked);
    if (!exports.schur_ia) continue;
    const auto* const first = &(*exports.schur_ia)[i];
    add(exports.schur_values->data() + first[0], first[1] - first[0]);
  }
  return found;
}

template <class I, class T>
int Solver<I, T>::factor_into(Exported<I, T>& exported, Attempt& attempt, const Output& output,
                              const SolveCall<T>* first_solve) {
  Exports<I, T> exports;
  if (!exported.begin(output.x, output.handle, exports)) return OZR_SOLVER_NO_MEMORY;
  SolverData<I>& own = attempt.data();
  const bool schur = own.settings.schur, definite = is_definite(own.settings.type);
  int error = first_solve ? attempt.engine->factor_and_solve(exports, *first_solve) : attempt.engine->factor(exports);
  double loss = 1;
  if (!error && schur && !definite) {
    const SizesOfSchur sizes = sizes_of_schur(own, exports);
    const double size_of_b = attempt.factor.tolerance / replacement<T>;
    double& growth = attempt.factor.counts.growth;  // S counts, too, if it isn't factored
    growth = std::max(growth, sizes.largest / size_of_b);
    loss = size_of_b / sizes.least_row;
  }
  // Cholesky's factor doesn't tell what S has lost.
  if (!error && schur && (definite || Rule::may_lose_half_of_schur(loss) || attempt.doubt() >= Doubt::unrefined)) {
    // Without a pivot the other rows are singular, and have no Schur complement.
    const PivotCounts& counts = attempt.counts();
    if (counts.replaced > counts.kept) attempt.findings.error_of_s = INFINITY;
    else if (attempt.rung != Rung::wider) error = make_schur_exact(attempt, exports);
    if (!error && !attempt.has_own_stages() && !copy_schur(own, exports, attempt.schur)) error = OZR_SOLVER_NO_MEMORY;
  }
  const bool symmetric = !is_general(data.settings.type);
  if (error) return error;
  if (!exported.finish(output.handle, exports, attempt.scales, symmetric)) return OZR_SOLVER_NO_MEMORY;
  if (!std::isfinite(sizes_of_schur(own, exports).largest))  // it may have left its range in the units of A
    attempt.findings.error_of_s = INFINITY;
  return OZR_SOLVER_SUCCESS;
}

// Where its terms cancel, S has lost digits with any factor. Few rows are made anew before another one could be made,
// and an S of no use is worth more time.
template <class I, class T>
int Solver<I, T>::make_schur_exact(Attempt& attempt, const Exports<I, T>& exports) {
  const System<I, T> system = attempt.system();
  double& found = attempt.findings.error_of_s;
  const int64_t thickness = attempt.analysis->factor_values / data.order / (attempt.data().method().has_u() ? 2 : 1);
  const bool doubtful = attempt.doubt() >= Doubt::small_unknowns;
  Array<bool> rows;
  bool right = false, useless = false;
  int error = OZR_SOLVER_SUCCESS;
  const auto has_none = [&] {
    bool singular = false;
    error = find_singular_others(system, singular);
    if (singular) found = INFINITY;
    return error || singular;
  };
  if ((attempt.rung > Rung::asked || attempt.counts().replaced) && has_none()) return error;
  if (!attempt.counts().replaced) error = compare_schur(system, exports, right);
  if (right) attempt.findings.exact_s = doubtful;
  if (error || right) return error;
  error = try_schur(system, exports, found, useless, rows);
  if (error || !std::isfinite(found)) return error;
  if (!useless && attempt.doubt() < Doubt::unrefined) return OZR_SOLVER_SUCCESS;
  if (is_definite(data.settings.type) && has_none()) return error;  // no pivot was replaced
  if (found > 10 * Rule::eps) std::fill(rows.begin(), rows.end(), true);
  const int64_t count = std::count(rows.begin(), rows.end(), true);
  if (count > (useless ? 16 : 1) * thickness) return OZR_SOLVER_SUCCESS;
  attempt.findings.exact_s = doubtful || count > 0;
  if (count == 0) return OZR_SOLVER_SUCCESS;
  OZR_ROAD("solver.corrected_schur");
  if (count == data.marked) found = 0;
  return make_schur(system, exports, rows, std::clamp<int64_t>(thickness / 2, 1, count), found);
}

// What a factorization hands out can't be refined later.
template <class I, class T>
int Solver<I, T>::judge_factor(Attempt& attempt, Rung above, bool& good, bool& has_signs) {
  const Settings& s = data.settings;
  const PivotCounts& counts = attempt.counts();
  const Method method = attempt.data().method();
  has_signs = !is_general(s.type) && s.type != OZR_SOLVER_COMPLEX_SYMMETRIC && !method.has_u();
  good = true;
  if (s.schur) good = attempt.findings.error_of_s <= Rule::allowed(Purpose::schur_complement, above != Rung::top);
  // Signs and diagonals come from the pivots themselves. Of a symmetric type only `renewed` has better ones.
  const bool can_improve = method.has_d() ? above == Rung::renewed : above != Rung::top;
  const Doubt doubt = Rule::doubt(counts);
  // The solver behind `wider` has tried its own, and growth here is only that of S.
  const bool lacks_signs = attempt.rung != Rung::wider && (doubt == Doubt::half || attempt.findings.lacks_signs());
  if (can_improve && has_signs) good &= !lacks_signs;
  if (can_improve && s.export_diagonals) good &= doubt < Doubt::unrefined;  // nobody refines these
  if (!method.has_d()) good &= std::isfinite(counts.growth);
  if (has_signs && method.has_d() && lacks_signs) {
    has_signs = false;
    if (!good) return OZR_SOLVER_SUCCESS;
    if (const int error = try_signs(attempt)) return error;
    has_signs = attempt.findings.signs == Signs::right;
  }
  return OZR_SOLVER_SUCCESS;
}

// Pivots without a doubt may still be nothing but rounding errors: beside entries that grew, or where those of the
// attempt below were. Not in single precision, where most matrices would need the trial.
template <class I, class T>
int Solver<I, T>::check_signs(Attempt& attempt) const {
  const PivotCounts& counts = attempt.counts();
  const bool has_signs = attempt.data().method().has_d() && data.settings.type != OZR_SOLVER_COMPLEX_SYMMETRIC;
  const bool may_hide = attempt.rung > Rung::asked || Rule::may_hide_signs(counts.growth);
  if (is_single || !has_signs || !may_hide || Rule::doubt(counts) == Doubt::half) return OZR_SOLVER_SUCCESS;
  return try_signs(attempt);
}

template <class I, class T>
int Solver<I, T>::try_signs(Attempt& attempt) {
  if (attempt.findings.signs) return OZR_SOLVER_SUCCESS;
  Signs found;
  const int error = solver::try_signs(attempt.system(), found);
  if (!error) attempt.findings.signs = found;
  return error;
}

// Under uneven scales one operator can keep the digits that another loses.
template <class I, class T>
int Solver<I, T>::try_factor(Attempt& attempt) {
  if (attempt.findings.trial) return OZR_SOLVER_SUCCESS;
  Trial left;
  for (const Op op : {Op::plain, Op::transposed}) {
    if (op != Op::plain && !attempt.data().method().has_u()) break;
    const int error = solver::try_factor(attempt.system(op), attempt.norms[op != Op::plain], left);
    if (error) return error;
  }
  attempt.findings.trial = left;
  return OZR_SOLVER_SUCCESS;
}

#define INSTANTIATE(I, T)                                                                  \
  template Rung Solver<I, T>::next(Slot&, bool) const;                                     \
  template bool Solver<I, T>::is_dear(Rung) const;                                         \
  template int Solver<I, T>::climb(Slot&, Rung, const Output&, bool);                      \
  template bool Solver<I, T>::may_save_steps(Slot&, Rung) const;                           \
  template int Solver<I, T>::save_steps(Slot&);                                            \
  template int Solver<I, T>::make(Slot&, Attempt&, const Output&);                         \
  template int Solver<I, T>::make_ready(Slot&, const Output&);                             \
  template int Solver<I, T>::factor(Attempt&, double, const Output&, const SolveCall<T>*); \
  template int Solver<I, T>::judge_factor(Attempt&, Rung, bool&, bool&);                   \
  template int Solver<I, T>::check_signs(Attempt&) const;                                  \
  template int Solver<I, T>::make_schur_exact(Attempt&, const Exports<I, T>&);             \
  template int Solver<I, T>::try_factor(Attempt&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
