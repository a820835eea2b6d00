// The attempts at a factor, from the cheapest to the surest. ladder.cpp says when each is made, and how it is judged.
#pragma once

#include <optional>

#include "core/solver/analysis.h"
#include "core/solver/iterative/system.h"

namespace ozr::solver {

enum class Rung { asked, renewed, wider, pivoting, matched, unmarked, top };
enum class AnalysisOf { last, renewed, general, unmarked };  // `last` is that of the attempt below
enum class EngineOf { analysis, wider, pivoting };

struct RungRow {
  AnalysisOf analysis;
  ScalesOf scales;
  EngineOf engine;
  bool is_dear = false;  // it takes far longer, unless those below have a general matrix in memory
};
// clang-format off
inline constexpr RungRow rungs[] = {
    // the user's type, analysis and engine
    {AnalysisOf::last, ScalesOf::analysis, EngineOf::analysis},
    // his type, a new analysis of these values, the usual settings
    {AnalysisOf::renewed, ScalesOf::analysis, EngineOf::analysis},
    // in single precision, in place of the next three: his type, by a solver in double precision
    {AnalysisOf::last, ScalesOf::analysis, EngineOf::wider},
    // a general matrix, scales from 1, the pivoting engine
    {AnalysisOf::general, ScalesOf::one, EngineOf::pivoting, true},
    // the same with the scales of a matching
    {AnalysisOf::general, ScalesOf::matching, EngineOf::pivoting},
    // as `pivoting`, but the marked rows of a Schur complement needn't come last
    {AnalysisOf::unmarked, ScalesOf::one, EngineOf::pivoting, true},
};
// clang-format on
constexpr const RungRow& row_of(Rung rung) { return rungs[static_cast<int>(rung)]; }

// What trials and solutions showed of a factor, once there was need of them.
struct Findings {
  std::optional<Trial> trial;
  std::optional<Signs> signs;
  double error_of_s = 0;   // of the Schur complement that was handed out
  bool exact_s = false;    // without the errors of the factor
  double worst_row = 0;    // what solutions left of one
  int64_t late_steps = 0;  // of refinement, beyond those that the caller allowed

  bool lacks_signs() const { return signs && *signs != Signs::right; }
  double worst() const { return std::max(error_of_s, trial ? trial->worst() : 0); }
};

// The LU factors of a Schur complement with scales, once stage_errors.cpp had need of them.
template <class T>
struct SchurFactor {
  std::optional<Op> op;  // none: there are none
  Array<T> lu;
  Array<int64_t> pivots;
  Array<real_t<T>> rows, columns;
};

template <class I, class T>
struct Attempt : Allocated {
  Attempt(Rung rung, Analysis<I, T>& analysis, int64_t number, int64_t slot = 0)
      : rung(rung), number(number), slot(slot), analysis(&analysis) {}

  const Rung rung;
  const int64_t number;  // among those of its slot, from 1
  const int64_t slot;    // among those of the analysis
  Analysis<I, T>* const analysis;
  Scales<I, T> scales;
  Factor<I> factor;
  EnginePointer<I, T> engine;  // null: the factor has to be made, maybe once more
  RowNorms norms[2];           // plain, transposed
  Findings findings;
  Array<T> schur;  // a copy for stage_errors.cpp, if solutions may lose digits
  SchurFactor<T> schur_factor;

  SolverData<I>& data() const { return analysis->data; }
  const PivotCounts& counts() const { return factor.counts; }
  // The higher attempts are there because some pivots might be errors, and may take such a one for true. So may an
  // engine that seeks them anywhere.
  Doubt doubt() const {
    const Doubt least = rung > Rung::asked                                      ? Doubt::small_unknowns
                        : data().irreducible.count() || analysis->has_long_sums ? Doubt::some
                                                                                : Doubt::none;
    return std::max(least, Verdict<real_t<T>>::doubt(counts(), scales.unevenness()));
  }
  // Whether its stages are those of L and L^T, which pass on what no other factor understands.
  bool has_own_stages() const { return is_definite(data().settings.type) && !findings.exact_s; }
  T* values() const { return factor.values.template as<T>(); }
  System<I, T> system(Op op = Op::plain) const { return {data(), scales, *engine, op, values()}; }
  // Makes it the one that its analysis works on, as the current call of the user's allows.
  void enter(const SolverData<I>& users) {
    data().factor = &factor;
    data().nthreads = users.nthreads;
    data().message_level = users.message_level;
  }
  // Before the values or the scales change.
  void forget() {
    norms[0] = norms[1] = {};
    findings = {};
    schur.release();
    schur_factor = {};
    factor.counts = {};
  }
  // Makes room. B stays, so that the factor can be made again.
  void release() {
    engine = nullptr;
    factor.release_factors();
    schur.release();
    schur_factor = {};
  }
};

// An analysis beside that of the user.
template <class I, class T>
struct OwnAnalysis : Allocated {
  SolverData<I> data;
  Analysis<I, T> analysis{data};
};

// The factor for one `mnum`.
template <class I, class T>
struct Slot : Allocated {
  Slot(Analysis<I, T>& users, int64_t number) : asked(Rung::asked, users, 1, number) {}

  std::unique_ptr<OwnAnalysis<I, T>> analyses[4];  // by AnalysisOf; the first is none
  Attempt<I, T> asked;                             // the others get the values of A from its B
  std::unique_ptr<Attempt<I, T>> higher;           // the last one made above it
  std::unique_ptr<Attempt<I, T>> marked;           // what `higher` was before `unmarked`, and S came from
  Array<T> marked_b;                               // of the last forward stage around a Schur complement
  int64_t columns_of_b = 0;
  // After new analyses for `renewed`.
  typename Verdict<real_t<T>>::Incurable incurable;
  bool hides_signs = false;             // one that was made for their sake didn't find them
  uint64_t fingerprint = 0;             // of the values of A, once there was need of it
  bool valid = false;                   // `attempt` has a factor, or can make it again
  Rung tried = Rung::asked;             // the highest for these values
  Rung tried_with_marks = Rung::asked;  // before `unmarked`
  bool hides_pivots = false;            // as the attempt `pivoting` showed
  bool may_save_steps = true;           // no attempt for their sake has failed
  int64_t attempts = 1;                 // so many were ever made

  // False without memory.
  bool add(Rung rung, Analysis<I, T>& analysis) {
    higher.reset(new Attempt<I, T>(rung, analysis, ++attempts));
    return higher != nullptr;
  }
  Attempt<I, T>& attempt() { return higher ? *higher : asked; }
  std::unique_ptr<OwnAnalysis<I, T>>& own(AnalysisOf of) { return analyses[static_cast<int>(of)]; }
  // An attempt without the marks served only whole solutions.
  void go_back_to_marks() {
    if (tried != Rung::unmarked) return;
    if (attempt().rung == Rung::unmarked) higher = std::move(marked);
    own(AnalysisOf::unmarked) = nullptr;
    tried = tried_with_marks;
  }
};

}  // namespace ozr::solver
