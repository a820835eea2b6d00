// What only the record kernel offers, and the refinement of both kernels.
#include "core/cluster/threaded/record.h"

#include "cluster_solver/kernels.h"

namespace ozr::test {
namespace {

namespace steps = cluster::threaded::record;
// Runs the cluster solver in its special modes and checks it against an ordinary DirectSolver or
// by the residual. for_marked_systems supplies matrices of each type with marked rows; the tests
// then set right sides, run the stages and look at x, which rank 0 holds. Other tests make an
// allocation or a file fail on one rank and expect the same error on all. Some reach through
// handle[1] into the solver's data, which they do only after an analysis has run.
constexpr int any_kernel = 0;

template <class B>
struct ClusterRecord : ::testing::Test {};
using Builds = ::testing::Types<Build<double, int32_t>, Build<cfloat, int64_t>>;
TYPED_TEST_SUITE(ClusterRecord, Builds);

// body(solver, matrix) for every type, in scalars in core and in blocks out of core, or the other way round. Every
// seventh row is marked; or every second of a larger grid, which are more than one panel.
template <class I, class T, class Body>
void for_marked_systems(int entry, int mode, Body body) {
  // turn starts at mode and goes up with each system, and a negative type adds one. For mode 1 and
  // a positive type, blocks 0 gives 1 % 2 = 1, out of core, and blocks -80 gives 2 % 2 = 0, in
  // core; a negative type swaps the two.
  int turn = mode;
  for (const int type : solver_types<T>())
    for (const int blocks : {0, -80}) {
      SCOPED_TRACE(::testing::Message() << "rank " << world().rank() << ", type " << type << ", mode " << mode
                                        << ", blocks " << blocks);
      const bool wide = entry == OZR_SOLVER_SCHUR && !blocks;
      const SparseSystem<T> a =
          grid_system<T>(type, wide ? GridShape{22, 20} : GridShape{7, 6, 1, 3}, entry != OZR_SOLVER_SCHUR);
      ClusterSolver<I, T> s(
          a, {any_kernel, 0, {}},
          {{entry, mode}, {OZR_SOLVER_BLOCKS, blocks}, {OZR_SOLVER_OUT_OF_CORE, (turn++ + (type < 0)) % 2}});
      s.perm.resize(a.n());
      // On the small grid whole points are marked: of 42 points with 3 unknowns each these are 3,
      // 10, 17 and so on, 18 rows in all. On the wide grid 220 of the 440 rows are marked.
      for (int64_t i = 0; i < a.n(); ++i) s.perm[i] = wide ? i % 2 : i / 3 % 7 == 3;
      body(s, a);
    }
}

TYPED_TEST(ClusterRecord, SolvesForMarkedRows) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  for (const int mode : {OZR_SOLVER_MARKED_B_AND_X, OZR_SOLVER_MARKED_B, OZR_SOLVER_MARKED_X})
    for_marked_systems<I, T>(OZR_SOLVER_PARTIAL, mode, [&](auto& s, const SparseSystem<T>& a) {
      DirectSolver<I, T> whole(a);
      s.random_right_sides(mode);
      whole.random_right_sides(mode);
      // The modes that mark b take its unmarked rows as zero. They are cleared only in the
      // reference, so s has to ignore the random values that it still holds there.
      for (size_t k = 0; k < s.b.size(); ++k)
        if (mode != OZR_SOLVER_MARKED_X && !s.perm[k % a.n()]) whole.b[k] = 0;
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      // Where x is marked, its other rows aren't promised. They are filled in from the reference
      // so that the residual of the whole system can be taken.
      for (size_t k = 0; k < s.x.size(); ++k)
        if (mode != OZR_SOLVER_MARKED_B && !s.perm[k % a.n()]) s.x[k] = whole.x[k];
      // The residual needs the cleared right sides, as those are what was solved for.
      s.b = whole.b;
      EXPECT_LT(s.error_of(a), rounding);
    });
}

TEST(ClusterRecord, SolvesAsAWholeForMarkedRowsWhereAPivotWasReplaced) {
  // Eliminating row i leaves 1 + 2^-42 - 1 = 2^-42 as the pivot of row j. A double holds 1 + 2^-42
  // exactly, so the pivot is tiny but not zero.
  constexpr double small = 0x1p-42;
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {9, 8}, false);
  const int64_t i = a.n(), j = i + 1;
  a.rows.resize(j + 1);
  a.set(i, i, 1);
  a.set(i, j, 1);
  a.set(j, j, 1 + small);
  ClusterSolver<int32_t, double> s(
      a, {any_kernel, 0, {}},
      {{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_X}, {OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_REFINEMENT, 0}});
  s.perm.assign(a.n(), 0);
  s.perm[j] = s.perm[3] = 1;
  s.random_right_sides(1);
  s.b[i] = 0;
  // The solution is x[j] = 1 and x[i] = -1. One pass with a pivot p in place of small would give
  // x[j] = small / p, so a value near 1 shows that the replacement was made good, even though only
  // two rows are asked for.
  s.b[j] = small;
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 1);
  EXPECT_TRUE(!world().root() || std::abs(s.x[j] - 1) < 0.01);
}

// S y = g for the marked rows y of a solution and the reduced right side g.
TYPED_TEST(ClusterRecord, GivesTheSchurComplement) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  for (const int mode : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED})
    for_marked_systems<I, T>(OZR_SOLVER_SCHUR, mode, [&](auto& s, const SparseSystem<T>& a) {
      const int64_t m = std::ranges::count(s.perm, 1);
      // The factorisation writes the m by m complement into x on rank 0, row after row. NaN gives
      // away an entry that wasn't written.
      s.x.assign(m * m, T(NAN));
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      SparseSystem<T> schur{a.type, std::vector<std::map<int64_t, T>>(m)};
      for (int64_t k = 0; k < m * m && world().root(); ++k) schur.rows[k / m][k % m] = s.x[k];

      DirectSolver<I, T> whole(a);
      s.random_right_sides(mode);
      whole.random_right_sides(mode);
      ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      std::vector<T> g, y;
      // After the forward step the marked rows of x hold the reduced right side. This moves them
      // to g and puts the reference solution in their place and into y, so the backward step
      // starts from known values.
      for (size_t k = 0; k < s.x.size(); ++k)
        if (s.perm[k % a.n()]) g.push_back(std::exchange(s.x[k], y.emplace_back(whole.x[k])));
      EXPECT_TRUE(!world().root() || schur.backward_error(g, y) < rounding);
      // A stage reads b and writes x, so the mixed vector is handed on as b. Afterwards b is set
      // back for the residual.
      s.b = s.x;
      ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
      s.b = whole.b;
      EXPECT_LT(s.error_of(a), rounding);
      // The full solve and the separate stages need the factor of the complement, which this mode
      // doesn't make.
      if (mode == OZR_SOLVER_SCHUR_ONLY) return;

      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(s.error_of(a), rounding);
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
      EXPECT_LT(s.error_of(a), rounding);
    });
}

TYPED_TEST(ClusterRecord, SchurComplementsKeepTheirDigitsBehindLargeNumbers) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    const SpringsInARow<T> springs(type);
    ClusterSolver<typename TypeParam::Index, T> s(springs.a, {any_kernel, 0, {}}, {{OZR_SOLVER_SCHUR, 1}});
    s.perm = {springs.marks.begin(), springs.marks.end()};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    EXPECT_TRUE(!world().root() || springs.error_of_schur(s.x[0]) < 1) << type;
  }
}

TEST(ClusterRecord, KeepsItsShareInAFile) {
  for (const int type : {OZR_SOLVER_COMPLEX_HERMITIAN, OZR_SOLVER_COMPLEX_GENERAL}) {
    const SparseSystem<cdouble> a = grid_system<cdouble>(type, {18, 17, 16});
    ClusterSolver<int32_t, cdouble> s(a, {any_kernel, 0, {}},
                                      {{OZR_SOLVER_OUT_OF_CORE, 1}, {OZR_SOLVER_MEMORY_MIB, 1}});
    const Road chunks("cluster.factor.chunk");
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // The 18 * 17 * 16 = 4896 complex unknowns have to be factored in chunks under the limit of 1
    // MiB. The runs are summed over the ranks, so on 2 ranks there must be more than 8.
    EXPECT_GT(world().all_reduce(chunks.runs()), 4 * world().size());  // more than one a level
    for (const int op : {OZR_SOLVER_PLAIN, OZR_SOLVER_TRANSPOSED}) {
      // Changed between solves without a new factorisation: one factor in the file serves both
      // operators.
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(1 + op);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(s.error_of(a), rounding) << type << ' ' << op;
    }
  }
}

TEST(ClusterRecord, GivesAllRanksTheErrorOfOneFile) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {12, 12});
  ClusterSolver<int32_t, double> s(a, {any_kernel, 0, {}}, {{OZR_SOLVER_OUT_OF_CORE, 1}});
  const bool last = world().rank() == world().size() - 1;
  s.random_right_sides(1);
  // Only the last rank gets a folder that can't be opened, yet every rank has to return the file
  // error.
  if (last) setenv("OZR_QUORBEX_FOLDER", "/no/such/folder", 1);
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), OZR_SOLVER_FILE_ERROR);
  unsetenv("OZR_QUORBEX_FOLDER");
  // The analysis isn't repeated, so it has to outlive the failed factorisation.
  ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
  EXPECT_LT(s.error_of(a), rounding);

  // Closes the file behind a finished factor, so that reading it back fails on this rank alone.
  if (last) static_cast<solver::SolverData<int32_t>*>(s.handle[1])->record.factor->file.close();
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_FILE_ERROR);
}

TEST(ClusterRecord, RefusesAComplementThatIsNotDefiniteOnlyIfItIsToBeFactored) {
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {6, 5});
  // Row 7 is the marked one, so the -1 lies in the complement and the rest stays definite.
  // Eliminating its neighbours takes something positive away from -1, hence x[0] < -1 below, which
  // has to be there even if the factorisation is refused.
  a.set(7, 7, -1);
  for (const int mode : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED}) {
    ClusterSolver<int32_t, double> s(a, kernel_cases[1], {{OZR_SOLVER_SCHUR, mode}});
    s.perm.assign(a.n(), 0);
    s.perm[7] = 1;
    s.x.assign(1, 0);
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), mode == OZR_SOLVER_SCHUR_ONLY ? 0 : OZR_SOLVER_NOT_DEFINITE);
    EXPECT_TRUE(!world().root() || s.x[0] < -1);
  }
}

// On the roads that the plain solve doesn't take: blocks, a Schur complement, the file, and the refinement.
TEST(ClusterRecord, SurvivesEachAllocationThatFailsOnTheLastRank) {
  if (world().size() != 2) GTEST_SKIP();
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {3, 3, 1, 2}, false);
  auto& switches = *ozr_core_switches();
  const int64_t before = switches.live_blocks;
  for (int64_t k = 1, left = 0; left == 0; ++k) {
    ClusterSolver<int32_t, double> s(a, kernel_cases[1],
                                     {{OZR_SOLVER_BLOCKS, -80},
                                      {OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED},
                                      {OZR_SOLVER_OUT_OF_CORE, 1},
                                      {OZR_SOLVER_REFINEMENT, 1}});
    s.perm.assign(a.n(), 0);
    s.perm[4] = s.perm[9] = 1;
    s.random_right_sides(1);
    switches.fail_allocation = world().root() ? 0 : k;
    int error = s.run(OZR_SOLVER_ANALYSE_FACTOR);
    if (!error) error = s.run(OZR_SOLVER_SOLVE);
    // Failing is switched off before the release below, which has to free all that a broken run
    // left behind.
    left = world().all_reduce(std::max<int64_t>(switches.fail_allocation.exchange(0), 0));
    // Both ranks must report the same, and no other error may take the place of the missing
    // memory.
    ASSERT_EQ(world().all_reduce(error), error ? 2 * OZR_SOLVER_NO_MEMORY : 0) << k;
    EXPECT_TRUE(error || s.error_of(a) < rounding) << k;
    s.run(OZR_SOLVER_RELEASE);
    EXPECT_EQ(switches.live_blocks, before) << k;
  }
}

TEST(ClusterRecord, TellsTheMemoryOfEachRank) {
  ClusterSolver<int32_t, double> s(grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {6, 5}), kernel_cases[1]);
  s.msglvl = 1;
  ::testing::internal::CaptureStdout();
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  const std::string text = ::testing::internal::GetCapturedStdout();
  const std::string last = "Memory allocated on phase  22 on Rank # " + std::to_string(world().size() - 1) + "\t0.";
  // Rank 0 prints for all: on 2 ranks its text has to name rank 1, while rank 1 itself stays
  // silent.
  EXPECT_TRUE(world().root() ? text.find(last) != text.npos : text.empty()) << text;
}

TEST(ClusterRecord, FollowsAGivenOrder) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {30, 1});
  ClusterSolver<int32_t, double> s(a, kernel_cases[1], {{OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_GIVEN}});
  s.perm.resize(a.n());
  // Gives 30, 29, ..., 1, as the order counts from 1. A reversal is its own inverse, so the list
  // is the same from old to new and from new to old.
  std::iota(s.perm.rbegin(), s.perm.rend(), 1);
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(s.error_of(a), rounding);
  const auto& data = *static_cast<solver::SolverData<int32_t>*>(s.handle[1]);
  EXPECT_TRUE(std::ranges::equal(data.new_to_old, s.perm));
}

TEST(ClusterRefinement, TakesTheStepsAskedWithEitherKernel) {
  for_kernels_and_types<cdouble>([](const KernelCase& kernel, int type) {
    const SparseSystem<cdouble> a = grid_system<cdouble>(type, {6, 5});
    ClusterSolver<int32_t, cdouble> s(a, kernel, {{OZR_SOLVER_REFINEMENT, 5}});
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // The factor is made a little wrong, by changing the matrix that the products use.
    auto& data = *static_cast<solver::SolverData<int32_t>*>(s.handle[1]);
    SparseSystem<cdouble> changed = a;
    for (auto& row : changed.rows)
      for (auto& [j, value] : row) value *= 1 + 1e-9;
    // The factor now belongs to values that are too small by 1e-9, so each step multiplies the
    // error by about 1e-9. It is below rounding long before the fifth step, yet all 5 have to be
    // taken.
    for (int64_t e = 0; e < data.ja.size(); ++e) data.factor->values.as<cdouble>()[e] *= 1 + 1e-9;
    for (const int op : {OZR_SOLVER_PLAIN, OZR_SOLVER_CONJUGATE_TRANSPOSED, OZR_SOLVER_TRANSPOSED}) {
      const Road road("cluster.refinement");
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(1 + op);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(s.error_of(changed), rounding) << op;
      EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 5);
      EXPECT_EQ(road.runs(), 1);
    }
  });
}

// The entry brings all vectors to rank 0, but the drivers also take them in the other forms.
TEST(RecordDrivers, TakeVectorsInEveryForm) {
  using I = int64_t;
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {5, 4});
  const int64_t n = a.n(), nrhs = 2;
  ClusterSolver<I, double> s(a, kernel_cases[1]);
  s.random_right_sides(nrhs);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // Only rank 0 has the solution so far, and every rank needs it below as the reference.
  world().broadcast(s.x.data(), n * nrhs);
  auto& data = *static_cast<solver::SolverData<I>*>(s.handle[1]);
  const Range rows = cluster::rows_of_rank(data, world().rank());
  // Takes this rank's rows out of each right side and puts them behind one another without gaps.
  const auto piece = [&](const std::vector<double>& whole) {
    std::vector<double> own;
    for (int64_t j = 0; j < nrhs; ++j) own.insert(own.end(), &whole[j * n] + rows.first, &whole[j * n] + rows.end());
    return own;
  };
  const auto expect_near = [](const std::vector<double>& x, const std::vector<double>& wanted) {
    // Compares as many entries as wanted has, so a rank's piece can be checked at the front of a
    // longer x.
    for (size_t k = 0; k < wanted.size(); ++k) EXPECT_NEAR(x[k], wanted[k], 1e-14);
  };
  ASSERT_TRUE(data.on_rank->local_values.take<double>(data, data.on_rank->pattern.ja.size()));
  // ia counts from 1, hence the - 1. The rank gets the values of just its own rows.
  std::copy(&s.values[0] + s.ia[rows.first] - 1, &s.values[0] + s.ia[rows.end()] - 1,
            data.on_rank->local_values.as<double>());
  struct Solving : cluster::Solving {
    solver::SolverData<I>* data;
    int solving() override {
      return steps::gather<double>(*data) | steps::solve_many<double>(*data) | steps::scatter<double>(*data);
    }
  } by_drivers;
  by_drivers.data = &data;
  // The data keeps the address of a local object, so by_drivers has to live through every refine
  // below.
  data.on_rank->solver = &by_drivers;
  data.parameters[OZR_SOLVER_REFINEMENT] = 1;
  ASSERT_TRUE(data.record.solution_copy.take<double>(data, n * nrhs));

  for (const int form : {OZR_CLUSTER_X_ON_FIRST, OZR_CLUSTER_ALL_IN_RANGES, OZR_CLUSTER_X_EVERYWHERE}) {
    SCOPED_TRACE(form);
    const bool in_ranges = form == OZR_CLUSTER_ALL_IN_RANGES,
               has_x = world().root() || form == OZR_CLUSTER_X_EVERYWHERE;
    std::vector<double> work = s.b, b = piece(s.b), x(n * nrhs);
    data.parameters[OZR_CLUSTER_FORM] = form;
    data.on_rank->work = work.data();
    data.record.rhs = b.data();
    data.record.solution = x.data();
    EXPECT_EQ(by_drivers.solving(), 0);
    // In the form with ranges the whole solution is looked for in work on rank 0, in the others in
    // x.
    if (has_x) expect_near(in_ranges ? work : x, s.x);

    // Wipes out the solution just checked, so that refine can't pass on what solving left.
    std::ranges::fill(x, 0.5);
    EXPECT_EQ(steps::refine<double>(data), 0);
    if (has_x || in_ranges) expect_near(x, in_ranges ? piece(s.x) : s.x);
    // The pointers and the form belong to the caller, so refine has to leave them as it found
    // them.
    EXPECT_TRUE(data.record.rhs == b.data() && data.record.solution == x.data() &&
                data.parameters[OZR_CLUSTER_FORM] == form);
  }
}

}  // namespace
}  // namespace ozr::test

OZR_MAIN_ON_RANKS
