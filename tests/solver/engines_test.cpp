// What every engine must do, through the user's entry.
#include "solver/engines.h"

#include <malloc.h>

#include <deque>

#include "support/widths.h"

namespace ozr::test {
namespace {

namespace offer = solver::offer;

template <class B>
struct Engines : ::testing::Test {};
TYPED_TEST_SUITE(Engines, SparseBuilds);

TYPED_TEST(Engines, SolveEveryTypeWithEveryOperatorAndStorage) {
  using T = typename TypeParam::Element;
  const Threads threads(4);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    // Three unknowns at each of 5 * 4 * 3 points, 180 rows in all.
    const SparseSystem<T> a = grid_system<T>(type, {5, 4, 3, 3});
    // With 0 the matrix is stored by single entries, with 3 in square blocks that match the three
    // unknowns of a point, and with -80 in blocks of varying size.
    for (const auto& [blocks, zero_based] : {std::pair{0, 0}, {3, 0}, {3, 1}, {-80, 1}}) {
      SCOPED_TRACE(::testing::Message() << "blocks " << blocks << ", zero based " << zero_based);
      // The roads are set up before the solver starts, so that they see its factorization and its
      // solves.
      std::deque<Road> roads(engine.roads.begin(), engine.roads.end());
      const Road in_blocks(blocks > 0 ? "solver.factor.bsr" : "solver.factor.vbsr");
      DirectSolver<typename TypeParam::Index, T> s(
          a, engine.with({{OZR_SOLVER_BLOCKS, blocks}, {OZR_SOLVER_ZERO_BASED, zero_based}}));
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0);
      // The plain operator comes again at the end, to show that solves with the other two leave
      // the factor as it was.
      for (const int op : {0, 1, 2, 0})
        for (const int nrhs : {1, 5}) {
          s.params[OZR_SOLVER_OPERATOR] = op;
          s.random_right_sides(nrhs);
          ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
          EXPECT_LT(a.backward_error(s.b, s.x, op), rounding) << "operator " << op << ", right sides " << nrhs;
        }
      // A small error alone doesn't prove which engine did the work. Each road that the table
      // names must have been taken at least once, or the case was solved in some other way.
      for (size_t k = 0; k < roads.size(); ++k) EXPECT_GT(roads[k].runs(), 0) << engine.roads[k];
      // The check goes both ways: an engine that offers this storage must factorize in blocks, and
      // one that doesn't must have found another way to the same solution.
      if (blocks && a.definite()) {
        EXPECT_EQ(in_blocks.runs() > 0, engine.has(blocks > 0 ? offer::bsr : offer::vbsr));
      }
    }
  });
}

// Each behaviour below is the same in all builds: two of them stand for the rest.
template <class B>
struct TwoBuilds : ::testing::Test {};
using Two = ::testing::Types<Build<double, int32_t>, Build<cdouble, int64_t>>;
TYPED_TEST_SUITE(TwoBuilds, Two);
// TypeParam exists only inside a typed test, so these names have to be declared in each body.
#define SOLVER_TYPES                     \
  using T = typename TypeParam::Element; \
  using Solver = DirectSolver<typename TypeParam::Index, T>

TYPED_TEST(Engines, FactorWithVectorsOfAnyWidth) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    // Nine points with 30 unknowns each give dense blocks for the vector loops to work on.
    const SparseSystem<T> a = grid_system<T>(type, {3, 3, 1, 30});
    for_each_width([&] {
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_REFINEMENT, -1}});
      // Nine right sides leave one over after full vectors of 2, 4 or 8 numbers.
      s.random_right_sides(9);
      // The solver is made anew for each width and runs all its phases with it, so no factor from
      // another width is used.
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << type;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
    });
  }
}

TYPED_TEST(TwoBuilds, PivotInsideTheirBlocksWithoutMatching) {
  SOLVER_TYPES;
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = grid_system<T>(type, {2, 2, 1, 20});  // wide supernodes with zeros on their diagonals
    for (const int pivoting : {0, 2}) {
      const int refinement = pivoting ? 0 : -1;  // single pivots alone are poor on such a matrix
      // The values given here come after the refinement of -1 that with() puts in front, so the
      // later entry has to win for the 0 to count. With matching off, large entries aren't brought
      // to the diagonal beforehand, and the pivoting has to cope alone.
      Solver s(a,
               engine.with(
                   {{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_PIVOTING, pivoting}, {OZR_SOLVER_REFINEMENT, refinement}}));
      s.random_right_sides(2);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << "pivoting " << pivoting;
    }
  });
}

TYPED_TEST(TwoBuilds, TakeAnyTeamInAnyPhase) {
  SOLVER_TYPES;
  struct Teams {
    int analysis, factor, solve, granted;
  };
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = grid_system<T>(type, {50, 42});
    // What one team prepared must suit the next, smaller or larger: in the second case one thread
    // analyses, three factorize and two solve. In the last one 8 are asked for but the limit
    // grants 3; a limit of 0 is none.
    for (const Teams t : {Teams{8, 8, 8, 0}, {1, 3, 2, 0}, {4, 1, 7, 0}, {8, 2, 3, 0}, {8, 8, 8, 3}}) {
      Solver s(a, engine.with());
      s.random_right_sides(1);
      const Switch limit(&core::Switches::team_limit, t.granted);
      for (const auto& [phase, count] : {std::pair{11, t.analysis}, {22, t.factor}, {33, t.solve}}) {
        // The setting lives for one pass of the loop, so each phase runs with its own count.
        const Threads threads(count);
        ASSERT_EQ(s.run(phase), 0);
      }
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << t.analysis << t.factor << t.solve << t.granted;
    }
  });
}

// The grid is large enough for domains, and for panels that threads share.
TYPED_TEST(TwoBuilds, GiveTheSameBitsOnAnyNumberOfThreads) {
  using T = typename TypeParam::Element;
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = grid_system<T>(type, {15, 15, 10, 1});
    std::vector<std::vector<T>> expected;
    // One thread must come first, as its solutions are what the others are compared with.
    for (const int count : {1, 3, 8}) {
      const Threads threads(count);
      DirectSolver<typename TypeParam::Index, T> s(a, engine.with());
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      constexpr int refinement = OZR_SOLVER_REFINEMENT, iteration = OZR_SOLVER_ITERATE;
      // Parameters stay from one solve to the next: the last step iterates with refinement still
      // at -1. Its single right side and the 67 at the other end lead through different ways of
      // solving.
      for (const auto& [nrhs, param, value] : {std::tuple{1, refinement, -1},
                                               {3, refinement, 2},
                                               {20, refinement, -1},
                                               {67, refinement, -1},
                                               {1, iteration, 4}}) {
        s.params[param] = value;
        s.random_right_sides(nrhs);
        ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        // Each count starts with a new solver, which draws the same right sides in the same order.
        // The comparison is exact, and it is enough that the solution is found among the five
        // stored ones.
        if (count == 1) expected.push_back(s.x);
        else EXPECT_TRUE(std::ranges::count(expected, s.x)) << count << " threads, " << nrhs << " right sides";
      }
    }
  });
}

// Threads get runs of so few columns that plain loops would do for these alone, or have a single one left after 64.
TEST(Engines, GiveTheSameBitsFromPanelsInNarrowShares) {
  constexpr int64_t n = 2000;
  SparseSystem<double> scattered{OZR_SOLVER_REAL_DEFINITE, std::vector<std::map<int64_t, double>>(n)};
  std::mt19937_64 generator(1);
  // Entries fall at random places, some of them on the diagonal or twice on the same spot.
  for (int64_t k = 0; k < 2 * n; ++k) scattered.set(generator() % n, generator() % n, random_value<double>(generator));
  // The diagonal is set last, so that it replaces random entries that fell on it.
  for (int64_t i = 0; i < n; ++i) scattered.set(i, i, 30);
  const SparseSystem<double> grid = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {30, 30});
  // as_const gives the first pair a pointer to a constant matrix, the type that the second pair
  // needs for the grid. The 65 right sides are 64 and a single one.
  for (const auto& [a, nrhs] : {std::pair{&std::as_const(scattered), 20}, {&grid, 65}}) {
    DirectSolver<int32_t, double> s(*a, {{OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_GIVEN}, {OZR_SOLVER_REFINEMENT, -1}});
    // The given order counts from 1. Shuffled, it ignores the structure of the matrix, so that the
    // factor fills in irregularly.
    for (int64_t i = 1; i <= a->n(); ++i) s.perm.push_back(i);
    std::shuffle(s.perm.begin(), s.perm.end(), generator);
    s.random_right_sides(nrhs);
    const AllThreads all;
    // The factor is made once and then solved with by every team, so a difference can come only
    // from the solve.
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    std::vector<double> expected;
    for (const int count : {1, 2, 3, 8}) {
      const Threads threads(count);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      if (count == 1) expected = s.x;
      else EXPECT_TRUE(s.x == expected) << count << " threads, " << nrhs << " right sides";
    }
  }
}

TYPED_TEST(TwoBuilds, SolveOddShapes) {
  SOLVER_TYPES;
  const Threads threads(3);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    // One row, two, a chain, a dense block wider than a panel; then a forest of single rows and pairs.
    std::vector<SparseSystem<T>> systems;
    for (const GridShape shape : {GridShape{1, 1}, {2, 1}, {40, 1}, {1, 1, 1, 210}})
      systems.push_back(grid_system<T>(type, shape));
    systems.push_back({type, std::vector<std::map<int64_t, T>>(30)});
    for (int64_t i = 0; i < 30; ++i) systems.back().set(i, i, i + 2);
    // Rows 0 to 9 are tied to rows 29 to 20, and rows 10 to 19 stand alone. Each pair stays
    // definite: for the first one, 2 * 31 is well above 1 * 1.
    for (int64_t i = 0; i < 10; ++i) systems.back().set(i, 29 - i, 1);
    for (const SparseSystem<T>& a : systems) {
      Solver s(a, engine.with());
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << a.n();
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << a.n();
    }
  });
}

TYPED_TEST(TwoBuilds, StagesInTurnGiveTheSolution) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = grid_system<T>(type, {6, 5, 2, 2});
    Solver s(a, engine.with());
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // Operators other than 0 go through the same three stages, with one right side and with
    // several.
    for (const auto& [nrhs, op] : {std::pair{1, 0}, {4, 0}, {1, 1}, {4, 2}}) {
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(nrhs);
      // The three stages in this order make up one solve, so the result is measured like that of a
      // solve.
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
      EXPECT_LT(a.backward_error(s.b, s.x, op), rounding) << "operator " << op << ", right sides " << nrhs;
    }
  });
}

TYPED_TEST(TwoBuilds, KeepSeveralFactorsOfOneAnalysis) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    SparseSystem<T> a[] = {grid_system<T>(type, {9, 8}), grid_system<T>(type, {9, 8})};
    // Doubling every third diagonal entry changes values but not positions, so that one analysis
    // serves both matrices while their factors differ.
    for (int64_t i = 0; i < a[1].n(); i += 3) a[1].set(i, i, a[1].rows[i][i] * T(2));
    Solver s(a[0], engine.with());
    // Room for two factors has to be asked for before the analysis.
    s.maxfct = 2;
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    struct Step {
      int mnum, phase, matrix, nrhs;
    };
    // Phase 23 factorizes and solves, 33 only solves. The third step goes back to factor 1 after
    // factor 2 was made, which shows that neither overwrote the other; the last one puts the
    // second matrix in place of the first.
    for (const Step step : {Step{1, 23, 0, 1}, {2, 23, 1, 3}, {1, 33, 0, 9}, {2, 33, 1, 1}, {1, 23, 1, 2}}) {
      s.give(a[step.matrix]);
      s.mnum = step.mnum;
      s.random_right_sides(step.nrhs);
      ASSERT_EQ(s.run(step.phase), 0);
      // The error is taken against the matrix of this step, so a solve with the wrong factor would
      // show.
      EXPECT_LT(a[step.matrix].backward_error(s.b, s.x), rounding) << step.mnum << ' ' << step.phase;
    }
  });
}

TYPED_TEST(TwoBuilds, CountTheSignsOfTheEigenvalues) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    SparseSystem<T> a = grid_system<T>(type, {9, 8, 2});
    // Eigenvalues have signs only where the matrix is self-adjoint.
    if (!a.self_adjoint()) return;
    // The large entries decide: each pair has one eigenvalue of each sign, any other row that of its diagonal entry.
    int negative = 0;
    for (int64_t i = 0; i < a.n(); ++i) negative += a.rows[i][i] == T(0) || std::real(a.rows[i][i]) < -5;
    Solver s(a, engine.with());
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], negative);
    // No eigenvalue is zero here, so the positive ones are all the rest.
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], a.n() - negative);

    if (!a.definite()) return;
    // A negative diagonal entry rules out a definite matrix. It is tried in the first row and in
    // the middle, so that the failure meets the factorization at different places.
    for (const int64_t row : {int64_t{0}, a.n() / 2}) {
      SparseSystem<T> bad = a;
      bad.set(row, row, -1);
      s.give(bad);
      s.random_right_sides(1);
      // Only the numbers changed, so the factorization is repeated on the old analysis.
      EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), OZR_SOLVER_NOT_DEFINITE);
      EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 1);
      // The counts of the earlier, successful factorization must not remain; neither can be
      // negative, so a sum of 0 means that both are 0.
      EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE] + s.params[OZR_SOLVER_NEGATIVE], 0);
      // After the failure there is no factor to solve with, not even the earlier good one.
      EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_READY);
    }
    // The failure must leave the analysis usable: the good matrix is factorized again without a
    // new one.
    s.give(a);
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
    EXPECT_LT(a.backward_error(s.b, s.x), rounding);
  });
}

// Rows and columns of unlike size, so that scales which are not undone show.
template <class T>
SparseSystem<T> unevenly_scaled(SparseSystem<T> a) {
  // The scales are powers of two, so multiplying by them doesn't round. In a symmetric matrix rows
  // and columns get the same ones: entries (2,1) and (1,2) are both multiplied by 8. In a general
  // one they differ: 8 for (2,1) but 2 for (1,2).
  for (int64_t i = 0; i < a.n(); ++i)
    for (auto& [j, value] : a.rows[i]) value *= (1 << i % 3) * (1 << (a.general() ? j % 2 : j % 3));
  return a;
}

// Marks every seventh block row, and gives the scalar rows.
template <class Solver>
std::vector<int64_t> mark_rows(Solver& s) {
  // The number of scalar rows in a block row: 1 unless the matrix is given in square blocks.
  const int64_t size = s.order() / s.n;
  std::vector<int64_t> rows;
  s.perm.assign(s.n, 0);
  // Sets the mark of the block row and tests it in one expression. With blocks of 2, block row 3
  // gives rows 6 and 7, and block row 10 gives 20 and 21. The result is in rising order, which the
  // binary search of SolveForMarkedRows relies on.
  for (int64_t i = 0; i < s.order(); ++i)
    if ((s.perm[i / size] = i / size % 7 == 3)) rows.push_back(i);
  return rows;
}

TYPED_TEST(TwoBuilds, SolveForMarkedRows) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(offer::partial, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = unevenly_scaled(grid_system<T>(type, {7, 6, 1, 2}));
    for (const int blocks : {0, 2, -80})
      for (const int mode : {OZR_SOLVER_MARKED_B_AND_X, OZR_SOLVER_MARKED_B, OZR_SOLVER_MARKED_X})
        for (const int nrhs : {1, 3}) {
          // The second solver treats the whole matrix in the ordinary way and supplies what the
          // partial solution is measured against.
          Solver s(a, engine.with({{OZR_SOLVER_PARTIAL, mode}, {OZR_SOLVER_BLOCKS, blocks}})), whole(a);
          const std::vector<int64_t> marked = mark_rows(s);
          // The right sides lie one after another in a single vector, so the remainder by n is the
          // row.
          const auto is_marked = [&](size_t k) { return std::ranges::binary_search(marked, k % a.n()); };
          s.random_right_sides(nrhs);
          whole.random_right_sides(nrhs);
          // Where only marked entries of b count, the rest is set to zero for the whole solution
          // alone. The partial solver keeps its random numbers there, and the result is wrong if
          // it reads them.
          for (size_t k = 0; k < s.b.size(); ++k)
            if (mode != OZR_SOLVER_MARKED_X && !is_marked(k)) whole.b[k] = 0;
          ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
          ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
          // Where only the marked part of x is asked for, the other entries are taken from the
          // whole solution. The backward error of the completed vector then judges the marked
          // ones.
          for (size_t k = 0; k < s.x.size(); ++k)
            if (mode != OZR_SOLVER_MARKED_B && !is_marked(k)) s.x[k] = whole.x[k];
          EXPECT_LT(a.backward_error(whole.b, s.x), rounding)
              << "blocks " << blocks << ", mode " << mode << ", " << nrhs;
        }
  });
}

// A dense block of so many rows would need a hundred times the memory.
TYPED_TEST(TwoBuilds, SolveForManyMarkedRowsAsAWhole) {
  SOLVER_TYPES;
  for_engines_and_types<T>(offer::partial, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = unevenly_scaled(grid_system<T>(type, {50, 50}));
    for (const int mode : {OZR_SOLVER_MARKED_B_AND_X, OZR_SOLVER_MARKED_B, OZR_SOLVER_MARKED_X}) {
      Solver s(a, engine.with({{OZR_SOLVER_PARTIAL, mode}})), whole(a);
      // Two rows of every three are marked, about 1670 of 2500.
      const auto is_marked = [&](size_t k) { return k % a.n() % 3 > 0; };
      s.perm.assign(a.n(), 0);
      for (int64_t i = 0; i < a.n(); ++i) s.perm[i] = is_marked(i);
      s.random_right_sides(2);
      whole.random_right_sides(2);
      for (size_t k = 0; k < s.b.size(); ++k)
        if (mode != OZR_SOLVER_MARKED_X && !is_marked(k)) whole.b[k] = 0;
      ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      // A value of 0 stands for the three stages in turn and is never passed to run.
      constexpr int in_stages = 0;
      for (const int phase : {int{OZR_SOLVER_ANALYSE_FACTOR_SOLVE}, int{OZR_SOLVER_SOLVE}, in_stages}) {
        // The sevens show afterwards which entries of x were written.
        s.x.assign(s.b.size(), T(7));
        ASSERT_EQ(phase == in_stages ? s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD})
                                     : s.run(phase),
                  0);
        // The factor may take no more memory than that of the whole matrix, with one MiB allowed
        // for rounding.
        EXPECT_LE(s.params[OZR_SOLVER_FACTOR_MIB], whole.params[OZR_SOLVER_FACTOR_MIB] + 1);
        for (size_t k = 0; k < s.x.size(); ++k) {
          if (mode == OZR_SOLVER_MARKED_B || is_marked(k)) continue;
          // Takes out what the solver left in an unmarked row and puts in the whole solution's
          // value for the error below.
          const T left = std::exchange(s.x[k], whole.x[k]);
          // A full run must leave unmarked entries alone; the stages may use them for values in
          // between.
          EXPECT_TRUE(phase == in_stages || left == T(7));
        }
        EXPECT_LT(a.backward_error(whole.b, s.x), rounding) << "mode " << mode << ", phase " << phase;
      }
    }
  });
}

// What one stiff support makes of b raises a doubt, and the whole matrix has to settle it.
TYPED_TEST(TwoBuilds, SolvePartlyInStagesBesideAStiffSupport) {
  SOLVER_TYPES;
  for_engines_and_types<T>(offer::partial, [](const EngineCase& engine, int type) {
    SparseSystem<T> a = grid_system<T>(type, {50, 1});
    if (!a.definite()) return;
    a.set(25, 25, 1e14);
    for (const int mode : {OZR_SOLVER_MARKED_B_AND_X, OZR_SOLVER_MARKED_B, OZR_SOLVER_MARKED_X}) {
      // Made anew for each mode, so that the runs counted below belong to this one.
      const Road condition("solver.condition");
      Solver s(a, engine.with({{OZR_SOLVER_PARTIAL, mode}}));
      s.perm.assign(a.n(), 0);
      // One end of the chain and the stiff row itself are marked.
      s.perm[0] = s.perm[25] = 1;
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      mallopt(M_PERTURB, 1);  // fresh memory holds no zeros
      // The doubt must not end in an error: all three stages have to succeed.
      EXPECT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0) << mode;
      mallopt(M_PERTURB, 0);
      // Without this check, the test would also pass if no doubt ever came up.
      EXPECT_GT(condition.runs(), 0);
    }
  });
}

// Small pivots, beside which entries grow a thousandfold and more.
TYPED_TEST(TwoBuilds, KeepTheDigitsOfPartialSolutions) {
  SOLVER_TYPES;
  for (const int type : solver_types<T>()) {
    SparseSystem<T> a = grid_system<T>(type, {40, 40}, false);
    if (a.definite()) continue;
    // Every fifth slanting line of the grid gets a tiny diagonal entry. The sum of the coordinates
    // differs by one between neighbours, so no two tiny entries are next to each other.
    for (int64_t i = 0; i < a.n(); ++i)
      if ((i % 40 + i / 40) % 5 == 0) a.set(i, i, 1e-6);
    // With matching off, the tiny entries stay on the diagonal and are met as pivots.
    Solver s(a, {{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_B}, {OZR_SOLVER_MATCHING, -1}});
    s.perm.assign(a.n(), 0);
    s.random_right_sides(1);
    // Marks one line of the grid, 40 rows. The other entries of b don't count in this mode, and
    // they are set to zero because the error is measured with all of b.
    for (int64_t i = 0; i < a.n(); ++i)
      if (!(s.perm[i] = i % 40 == 7)) s.b[i] = 0;
    // The second pass solves again with the factor kept from the first.
    for (const int phase : {OZR_SOLVER_ANALYSE_FACTOR_SOLVE, OZR_SOLVER_SOLVE}) {
      ASSERT_EQ(s.run(phase), 0) << type;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
    }
  }
}

// S, and the identity that defines it: S y = g for the marked rows y of a solution and the reduced right side g.
template <class I, class T>
void check_schur_complement(DirectSolver<I, T>& s, const SparseSystem<T>& a, const std::vector<int64_t>& marked) {
  const int64_t m = marked.size();
  // The dense complement is written to x. An entry that the solver leaves out stays NaN, and no
  // comparison with NaN succeeds.
  s.x.assign(m * m, T(NAN));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  SparseSystem<T> schur{a.type, std::vector<std::map<int64_t, T>>(m)};
  // The sparse complement comes as row starts, columns and values in three slots of the handle,
  // counted from 0. If the first of them is null, the complement is dense and lies in x row by
  // row.
  const I *ia = static_cast<I*>(s.handle[8]), *ja = static_cast<I*>(s.handle[9]);
  for (int64_t i = 0; i < m; ++i)
    if (ia)
      for (int64_t p = ia[i]; p < ia[i + 1]; ++p) schur.set(i, ja[p], static_cast<T*>(s.handle[10])[p]);
    else
      for (int64_t j = 0; j < m; ++j) schur.rows[i][j] = s.x[i * m + j];

  DirectSolver<I, T> whole(a);
  for (const int nrhs : {1, 3}) {
    s.random_right_sides(nrhs);
    whole.random_right_sides(nrhs);
    ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    // The forward stage leaves the reduced right side in the marked rows of x.
    ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
    std::vector<T> g, y;
    for (int64_t j = 0; j < nrhs; ++j)
      for (const int64_t i : marked) {
        // g has to be saved first, as the next line overwrites the same entry with the known
        // solution.
        g.push_back(s.x[i + j * a.n()]);
        y.push_back(s.x[i + j * a.n()] = whole.x[i + j * a.n()]);
      }
    // Tests S y = g with a y from an ordinary solve, so an error in S can't hide behind one in its
    // own factor.
    EXPECT_LT(schur.backward_error(g, y), rounding);
    // The backward stage starts from what the forward stage left in the unmarked rows and from y
    // in the marked ones, and has to complete the solution.
    s.b = s.x;
    ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
    EXPECT_LT(a.backward_error(whole.b, s.x), rounding);

    // The stages above used b for values in between, so the original right side is put back.
    s.b = whole.b;
    // In this mode the complement is given but not factorized, so a full solve has nothing to
    // finish with and is refused.
    if (s.params[OZR_SOLVER_SCHUR] == OZR_SOLVER_SCHUR_ONLY) {
      EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_OFFERED);
      continue;
    }
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_LT(a.backward_error(s.b, s.x), rounding);
    // With a factor of S, the three stages lead to the same solution as the single call.
    ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
    EXPECT_LT(a.backward_error(s.b, s.x), rounding);
  }
}

TYPED_TEST(TwoBuilds, GiveTheSchurComplementOfMarkedRows) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(offer::schur, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = unevenly_scaled(grid_system<T>(type, {7, 6, 1, 2}, false));
    for (const int blocks : {0, 2, -80})
      for (const int mode : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED}) {
        SCOPED_TRACE(::testing::Message() << "blocks " << blocks << ", mode " << mode);
        // Where the engine offers it, single entries go with a sparse complement in the first mode
        // and with a dense one in the second, and blocks the other way round. Each form thus meets
        // both modes and both kinds of storage in half the runs.
        const bool sparse = engine.has(offer::sparse_schur) && (blocks == 0) == (mode == OZR_SOLVER_SCHUR_ONLY);
        Solver s(a, engine.with({{OZR_SOLVER_SCHUR, mode},
                                 {OZR_SOLVER_BLOCKS, blocks},
                                 {OZR_SOLVER_EXPORT, sparse ? OZR_SOLVER_EXPORT_SPARSE_SCHUR : 0}}));
        check_schur_complement(s, a, mark_rows(s));
      }
  });
}

TYPED_TEST(TwoBuilds, MoveLargeEntriesAmongMarkedRows) {
  SOLVER_TYPES;
  const Threads threads(4);
  // The marked rows fill two panels, and those of one have all their large entries in the columns of the other.
  constexpr int64_t others = 20, half = 110;
  for_engines_and_types<T>(offer::schur, [](const EngineCase& engine, int type) {
    SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(others + 2 * half)};
    // The marked rows have zeros on their diagonals, which a definite matrix can't have.
    if (a.definite()) return;
    std::mt19937_64 generator(1);
    for (int64_t i = 0; i < others; ++i) {
      a.set(i, i, 9);
      for (int k = 0; k < 6; ++k) a.set(i, others + generator() % (2 * half), random_value<T>(generator));
    }
    for (int64_t i = others; i < others + half; ++i) {
      // Row 20 has its large entry in column 130, row 21 in column 131 and so on, so the pivot has
      // to come from the other panel.
      a.set(i, i + half, T(9) + random_value<T>(generator));
      // For the other types set() is left to cover the opposite entry; in a general matrix it has
      // to be set by hand.
      if (a.general()) a.set(i + half, i, 9);
      // The small entries stay within the first 110 marked columns and so never replace a large
      // one.
      a.set(i, others + generator() % half, random_value<T>(generator));
    }
    a = unevenly_scaled(a);
    std::vector<int64_t> marked(2 * half);
    std::iota(marked.begin(), marked.end(), others);
    for (const bool sparse : {false, true}) {
      if (sparse && !engine.has(offer::sparse_schur)) continue;
      Solver s(a, engine.with({{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED},
                               {OZR_SOLVER_EXPORT, sparse ? OZR_SOLVER_EXPORT_SPARSE_SCHUR : 0}}));
      // The marks have to agree with the list: all rows but the first 20.
      s.perm.assign(a.n(), 1);
      std::fill_n(s.perm.begin(), others, 0);
      check_schur_complement(s, a, marked);
    }
  });
}

TYPED_TEST(TwoBuilds, GiveTheDiagonalsOfMatrixAndFactor) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(offer::diagonals, [](const EngineCase& engine, int type) {
    const SparseSystem<T> a = unevenly_scaled(grid_system<T>(type, {5, 4, 1, 2}, false));
    Dense<T> lu = a.dense();
    double log_determinant = 0;
    // Plain elimination without exchanges, which a dominant diagonal allows. At step k all earlier
    // steps have been applied to entry (k, k), so it is final, and the logarithms add up to that
    // of the determinant.
    for (int64_t k = 0; k < a.n(); ++k) {
      log_determinant += std::log(std::abs(lu(k, k)));
      for (int64_t j = k + 1; j < a.n(); ++j)
        for (int64_t i = k + 1; i < a.n(); ++i) lu(i, j) -= lu(i, k) * lu(k, j) / lu(k, k);
    }
    for (const int blocks : {0, 2, -80}) {
      Solver s(a, engine.with({{OZR_SOLVER_EXPORT, OZR_SOLVER_EXPORT_DIAGONALS}, {OZR_SOLVER_BLOCKS, blocks}}));
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      // The first slot has the diagonal of the matrix, the second the pivots, both in the user's
      // order of rows and without any scaling.
      const T *diagonal = static_cast<T*>(s.handle[8]), *pivots = static_cast<T*>(s.handle[9]);
      double sum = 0;
      for (int64_t i = 0; i < a.n(); ++i) {
        // These are the user's own numbers and must come back exactly, even though the solver may
        // scale the matrix inside.
        EXPECT_EQ(diagonal[i], a.rows[i].at(i));
        EXPECT_LT(std::abs(pivots[i] / diagonal[i] - T(1)), 0.1) << "the diagonal dominates; blocks " << blocks;
        sum += std::log(std::abs(pivots[i]));
      }
      // Single pivots depend on the order of elimination, but their product doesn't. The sums can
      // therefore be compared although the solver chose an order of its own.
      EXPECT_NEAR(sum, log_determinant, 1e-10) << "blocks " << blocks;
    }
  });
}

TYPED_TEST(TwoBuilds, RefineByAsManyStepsAsAllowed) {
  SOLVER_TYPES;
  const Threads threads(4);
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    SparseSystem<T> a = grid_system<T>(type, {9, 8}, false);
    // The zero set next would make a definite matrix indefinite.
    if (a.definite()) return;
    a.set(0, 0, 0);  // eliminated first, and its pivot replaced
    Solver s(a, engine.with({{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_GIVEN}}));
    // All corners and every second point come first: they have no neighbours among themselves.
    for (const int parity : {0, 1})
      for (int64_t i = 0; i < a.n(); ++i)
        if ((i % 9 + i / 9) % 2 == parity) s.perm.push_back(i + 1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    for (const auto& [nrhs, op] : {std::pair{1, 0}, {5, 0}, {2, 1}, {1, 2}}) {
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(nrhs);
      // After a limit of 3, a value of 0 leaves the number of steps to the solver, which may not
      // take more than 3 either.
      for (const int steps : {3, 0}) {
        s.params[OZR_SOLVER_REFINEMENT] = steps;
        ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        EXPECT_LT(a.backward_error(s.b, s.x, op), rounding) << steps << " steps, operator " << op;
        EXPECT_LE(s.params[OZR_SOLVER_STEPS_TAKEN], 3);
        // One replaced pivot calls for at least one step; without any, taking none is fine.
        EXPECT_GE(s.params[OZR_SOLVER_STEPS_TAKEN], s.params[OZR_SOLVER_REPLACED_PIVOTS]);
      }
    }
  });
}

TYPED_TEST(TwoBuilds, SurviveEachAllocationThatFails) {
  SOLVER_TYPES;
  const Threads threads(2);
  auto& switches = *ozr_core_switches();
  for_engines_and_types<T>(0, [&](const EngineCase& engine, int type) {
    const SparseSystem<T> a = grid_system<T>(type, {5, 4});
    if (a.definite() || type == OZR_SOLVER_COMPLEX_SYMMETRIC) return;
    const int64_t before = switches.live_blocks;
    // Lets the first allocation fail, then the second, and so on. The loop ends when a run gets by
    // without using up the count, as then every allocation has had its turn: with 12 of them, k =
    // 13 leaves 1.
    for (int64_t k = 1, left = 0; left == 0; ++k) {
      Solver s(a, engine.with({{OZR_SOLVER_REFINEMENT, 0}}));
      // Odd k solves for two right sides and even k for one, so both ways of solving meet
      // failures.
      s.random_right_sides(1 + k % 2);
      switches.fail_allocation = k;
      const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
      // Reads what is left and disarms the switch in one step, so that the repeated run below
      // doesn't fail. A count that has run below zero is taken as zero.
      left = std::max<int64_t>(switches.fail_allocation.exchange(0), 0);
      // A failed allocation needn't be an error, as a run may find a way without that memory; its
      // solution is then checked like any other.
      if (error) {
        ASSERT_EQ(error, OZR_SOLVER_NO_MEMORY) << k;
        // If the handle still holds something, the analysis has survived and only the later phases
        // are repeated. Otherwise everything starts again.
        ASSERT_EQ(s.run(s.handle[0] ? OZR_SOLVER_FACTOR_SOLVE : OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << k;
      }
      ASSERT_LT(a.backward_error(s.b, s.x), rounding) << k;
      s.run(OZR_SOLVER_RELEASE);
      // After the release, the number of live blocks must be back where it was, whichever step
      // failed.
      ASSERT_EQ(switches.live_blocks, before) << k;
    }
  });
}

// The progress function gets no pointer of the caller's, so it shares these with the test at file
// scope. They are atomic because any thread of a team may report.
std::atomic<bool> stop_asked{false};
std::atomic<int> ends{0};  // reports of 100 %

TYPED_TEST(TwoBuilds, ReportTheirEndOnceAndStopWhenTheProgramAsks) {
  SOLVER_TYPES;
  for_engines_and_types<T>(0, [](const EngineCase& engine, int type) {
    if (!engine.reports_progress) return;
    Solver s(grid_system<T>(type, {20, 20}), engine.with());
    for (const int count : {1, 3}) {
      const Threads threads(count);
      stop_asked = true;
      // The request to stop is already there when the run starts, and it has to end with this code
      // instead of a factor.
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), OZR_SOLVER_STOPPED);
      stop_asked = false;
      // Reports from the stopped run don't count, so the counter starts at zero just before the
      // run that may finish.
      ends = 0;
      // Being stopped must leave the analysis usable, as only the factorization is repeated.
      EXPECT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
      // Exactly one report of the end, also when three threads share the work.
      EXPECT_EQ(ends, 1);
    }
  });
}

}  // namespace
}  // namespace ozr::test

// The solver calls this with its progress, and a result other than 0 asks it to stop. Only reports
// of exactly 100 are counted, so one that comes twice shows up in the test above.
int32_t ozr_serv_progress(const int32_t*, const int32_t* percent, const char*, size_t) {
  ozr::test::ends += *percent == 100;
  return ozr::test::stop_asked;
}
