// What the fused engines do beyond the others, through the user's entry.
#include "solver/engines.h"

namespace ozr::test {
namespace {

using solver::offer::refactor_changes;

template <class B>
struct FusedEngines : ::testing::Test {};
using Two = ::testing::Types<Build<double, int32_t>, Build<cdouble, int64_t>>;
TYPED_TEST_SUITE(FusedEngines, Two);
#define SOLVER_TYPES                     \
  using T = typename TypeParam::Element; \
  using Solver = DirectSolver<typename TypeParam::Index, T>

// Runs a phase that factors, and gives the operations that its statistics report; 0 if it printed none.
template <class Solver>
int64_t flops_of(Solver& s, int phase, int expected_error = 0) {
  // The operations appear only in the printed statistics, so printing is on for this one run and
  // its output is captured. The capture ends before the check, which keeps a failure message out
  // of it.
  s.msglvl = 1;
  ::testing::internal::CaptureStdout();
  const int error = s.run(phase);
  const std::string text = ::testing::internal::GetCapturedStdout(), label = "Quorbex FLOPS                      : ";
  s.msglvl = 0;
  EXPECT_EQ(error, expected_error);
  const size_t place = text.find(label);
  // stoll() passes over blanks after the label and stops at the first character that is no digit.
  return place == text.npos ? 0 : std::stoll(text.substr(place + label.size()));
}

TYPED_TEST(FusedEngines, FactorAndSolveOnAnyTeam) {
  SOLVER_TYPES;
  const AllThreads all;
  for (const int type : solver_types<T>()) {
    const SparseSystem<T> a = grid_system<T>(type, {40, 38});
    for (const int analysis : {1, 4, 8}) {
      // Refinement is off, so the factor alone must give an accurate solution.
      Solver s(a, {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_FUSED}, {OZR_SOLVER_REFINEMENT, -1}});
      const Threads first(analysis);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
      // The second number caps the team: {8, 3} asks for 8 threads and is granted 3, while 0 sets
      // no cap. The work divided for the team of the analysis must suit each of these teams.
      for (const auto& [count, granted] : {std::pair{1, 0}, {2, 0}, {7, 0}, {8, 0}, {8, 3}})
        for (const int nrhs : {1, 3, 9}) {
          const Threads threads(count);
          const Switch limit(&core::Switches::team_limit, granted);
          s.random_right_sides(nrhs);
          ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
          EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type << ": " << analysis << count << granted << nrhs;
        }
    }
  }
}

TYPED_TEST(FusedEngines, TakeGrowingNumbersOfRightSidesWithRefinement) {
  SOLVER_TYPES;
  const Threads threads(8);
  // Large enough for all threads, and for groups to share the columns of its panels.
  const SparseSystem<T> a = grid_system<T>(solver_types<T>()[1], {23, 23, 23});
  Solver s(a, {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_FUSED}});
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  // The numbers rise and fall on one handle, so space kept from an earlier solve may be too small
  // or larger than needed.
  for (const int nrhs : {1, 5, 2, 70})
    for (const int steps : {-1, 4}) {
      const Road refinement("solver.fused.refinement"), many("solver.fused.many");
      s.params[OZR_SOLVER_REFINEMENT] = steps;
      s.random_right_sides(nrhs);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << nrhs;
      EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], steps > 0 ? 2 : 0);
      EXPECT_EQ(refinement.runs(), steps > 0);
      // One right side and 70 go other ways; 5 and 2 take this path.
      EXPECT_EQ(many.runs() > 0, nrhs > 1 && nrhs < 70);
    }
  // A zero right side gives a zero solution, and the measure of its error must not divide by zero.
  // The 4 steps allowed by the last turn still hold.
  std::ranges::fill(s.b, T(0));
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 2);
}

TYPED_TEST(FusedEngines, FactorAgainOnlyWhatChangesReach) {
  SOLVER_TYPES;
  for_engines_and_types<T>(refactor_changes, [](const EngineCase& engine, int type) {
    for (const int count : {4, 6}) {
      const Threads threads(count);
      SparseSystem<T> a = grid_system<T>(type, {30, 30});
      // Both solvers see the same values and right sides throughout; `s` factors what changed and
      // `whole` factors everything.
      Solver s(a, engine.with({{OZR_SOLVER_REFACTOR_CHANGES, 1}})), whole(a, engine.with());
      const int64_t all = flops_of(s, OZR_SOLVER_ANALYSE_FACTOR);
      ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE), 0);
      const SparseSystem<T> first = a;
      // A diagonal entry and its sign, an entry beside it in a far row, nothing, and back to the start.
      for (const int change : {0, 1, 2, 3}) {
        SCOPED_TRACE(::testing::Message() << "change " << change << ", threads " << count);
        // Turning the sign would make a definite matrix indefinite, so there the entry grows
        // instead.
        if (change == 0) a.set(63, 63, a.rows[63][63] * (a.definite() ? 1.5 : -1));
        // Rows 838 and 868 lie 30 apart, which makes them neighbours across two lines of the 30 by
        // 30 grid.
        if (change == 1) a.set(838, 868, T(0.25));
        if (change == 3) a = first;
        for (Solver* solver : {&s, &whole}) solver->give(a), solver->random_right_sides(1);
        // Change 2 leaves the values as they were. Factoring alone must then do no operations, and
        // the solve follows as a phase of its own.
        const int64_t flops = flops_of(s, change == 2 ? OZR_SOLVER_FACTOR : OZR_SOLVER_FACTOR_SOLVE);
        if (change == 2) s.run(OZR_SOLVER_SOLVE);
        EXPECT_EQ(flops == 0, change == 2);
        EXPECT_LT(flops, all * 3 / 4);
        ASSERT_EQ(whole.run(OZR_SOLVER_FACTOR_SOLVE), 0);
        // Equality to the last bit, not closeness: panels that stay must hold just what a full
        // factorization gives.
        EXPECT_EQ(s.x, whole.x);
        // The counts must include the pivots of panels that were not factored again.
        for (const int entry : {OZR_SOLVER_POSITIVE, OZR_SOLVER_NEGATIVE})
          EXPECT_EQ(s.params[entry], whole.params[entry]);
      }
    }
  });
}

TEST(FusedEngines, FactorEverythingAfterAFailure) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {20, 20});
  DirectSolver<int64_t, double> s(a, {{OZR_SOLVER_REFACTOR_CHANGES, 1}});
  const int64_t all = flops_of(s, OZR_SOLVER_ANALYSE_FACTOR);
  SparseSystem<double> bad = a;
  bad.set(0, 0, -1);
  s.give(bad);
  s.random_right_sides(1);
  // The second run finds the same bad values as the first and must still fail rather than take an
  // unchanged matrix for a factored one.
  for (const int phase : {OZR_SOLVER_FACTOR_SOLVE, OZR_SOLVER_FACTOR}) flops_of(s, phase, OZR_SOLVER_NOT_DEFINITE);
  s.give(a);
  // The factor left by the failure is no base for changes, so the full number of operations is
  // due.
  EXPECT_EQ(flops_of(s, OZR_SOLVER_FACTOR_SOLVE), all);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

TEST(FusedEngines, CountReplacedPivotsOfPanelsThatStay) {
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {20, 20}, false);
  // The added row holds a lone zero on the diagonal, whose pivot must be replaced. Nothing joins
  // it to the rest, so a change at (0, 0) does not reach its panel.
  a.rows.push_back({{a.n(), 0.0}});
  DirectSolver<int64_t, double> s(a, {{OZR_SOLVER_REFACTOR_CHANGES, 1}, {OZR_SOLVER_MATCHING, -1}});
  const int64_t all = flops_of(s, OZR_SOLVER_ANALYSE_FACTOR);
  // The second value is a new largest entry, which moves the size to which pivots are raised.
  for (const double value : {9.0, 100.0}) {
    a.set(0, 0, value);
    s.give(a);
    // With 9 part of the factor stays; with 100 every panel must be done again, as the size for
    // raised pivots has moved.
    EXPECT_EQ(flops_of(s, OZR_SOLVER_FACTOR) == all, value == 100);
    // The count is 1 both ways, so it has to carry over from the panel that is not factored again.
    EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 1);
  }
}

}  // namespace
}  // namespace ozr::test
