// The fused drivers by their exported names, on the record of an analysis.
#include <dlfcn.h>

#include <cfloat>
#include <numeric>

#include "core/solver/threaded/fused.h"
#include "solver/engines.h"

namespace ozr::test {
namespace {

constexpr int plain = OZR_SOLVER_PLAIN, transposed = OZR_SOLVER_TRANSPOSED, adjoint = OZR_SOLVER_CONJUGATE_TRANSPOSED;

// Without matching B is the given matrix. The factors are the caller's own, so only the drivers can have made them.
template <class I, class T>
struct Caller {
  // Only the analysis is run through this solver; the tests then call the drivers directly on its
  // handle.
  DirectSolver<I, T> user;
  solver::SolverData<I>* data;
  solver::Factor<I> factors[2];
  // These pointers, and the one handed to the analysis record, lead into this object, so a Caller
  // must stay where it was built.
  solver::Factor<I>* const table[2] = {factors, factors + 1};
  std::array<I, OZR_SOLVER_WORDS> params{};
  // The leading 0 in `changes` stands for an empty list of changed entries.
  std::vector<I> ia, ja, changes{0};
  std::vector<T> values, b, x;
  // Counts from 1, so the drivers work on factors[1] until a test says otherwise.
  I mnum = 2, statistics = 0;

  explicit Caller(const SparseSystem<T>& a, int pivoting = 1, bool brings_factors = true)
      : user(a, {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_FUSED}, {OZR_SOLVER_MATCHING, -1}}) {
    EXPECT_EQ(user.run(OZR_SOLVER_ANALYSE), 0);
    data = static_cast<solver::SolverData<I>*>(user.handle[1]);
    // Without factors of the caller the record stays as the analysis left it.
    if (brings_factors) data->fused.factors = table, data->fused.most_threads = 8;
    params[OZR_SOLVER_PIVOTING] = pivoting;
    // The analysis keeps its pattern from 0, while the drivers are given one that counts from 1.
    for (const I start : data->ia) ia.push_back(start + 1);
    for (const I column : data->ja) ja.push_back(column + 1);
    give(a);
  }

  // Values follow the pattern of the analysis, not that of `a`. An entry of `a` outside the
  // pattern is passed over, and at() demands that each one inside it exists.
  void give(const SparseSystem<T>& a) {
    values.clear();
    for (int64_t i = 0; i < a.n(); ++i)
      for (int64_t p = data->ia[i]; p < data->ia[i + 1]; ++p) values.push_back(a.rows[i].at(data->ja[p]));
  }
  void random_right_sides(int64_t nrhs) {
    // The drivers have no argument for the number of right sides; they find it in the record.
    data->fused.nrhs = nrhs;
    b = random_vector<T>(data->order * nrhs, 5);
    // NaN shows whether a driver wrote the solution at all.
    x.assign(b.size(), T(NAN));
  }

  // Gives the error, or 99 if the driver wrote none.
  I call(const std::string& stem, I phase) {
    // With 32-bit indices and real values, "iter_ref_par" becomes
    // "ozr_qbx_lp64_iter_ref_par_real".
    const std::string name =
        (sizeof(I) == 4 ? "ozr_qbx_lp64_" : "ozr_qbx_") + stem + (is_complex<T> ? "_cmplx" : "_real");
    using Driver = void(I*, I*, I*, I*, I*, T*, double*, I*, T*, T*, void**, I*, I*);
    auto* const driver = reinterpret_cast<Driver*>(dlsym(RTLD_DEFAULT, name.c_str()));
    // The failure is recorded and the test goes on with -99, which differs from both success and
    // the 99 of an unwritten error.
    if (!driver) return ADD_FAILURE() << "no " << name, -99;
    I error = 99;
    double tolerance = 1e-8;
    driver(&mnum, &phase, params.data(), ia.data(), ja.data(), values.data(), &tolerance, changes.data(), x.data(),
           b.data(), user.handle, &statistics, &error);
    return error;
  }
};

// Pivoting 1 permits 2 x 2 pivots in the indefinite factorizations, 2 keeps to the diagonal.
struct System {
  const char* stem;
  int type, op, pivoting = 1;
};
template <class T>
std::vector<System> systems() {
  // clang-format off
  if (!is_complex<T>)
    return {{"qbx_unsym_fct_slv", 11, plain}, {"qbx_unsym_fct_slv_t", 11, transposed}, {"qbx_sym_pos_fct_slv", 2, plain},
            {"qbx_sym_indef_diag_fct_slv", -2, plain, 2}, {"qbx_sym_indef_bk_fct_slv", -2, plain}};
  // A Hermitian matrix equals its conjugate transpose and a symmetric one its transpose, so each
  // kind has just one further system to solve. For real values the conjugate transpose is the
  // transpose, which leaves no _c names above.
  return {{"qbx_unsym_fct_slv", 13, plain}, {"qbx_unsym_fct_slv_t", 13, transposed}, {"qbx_unsym_fct_slv_c", 13, adjoint},
          {"qbx_her_pos_fct_slv", 4, plain}, {"qbx_her_pos_fct_slv_t", 4, transposed},
          {"qbx_her_indef_diag_fct_slv", -4, plain, 2}, {"qbx_her_indef_diag_fct_slv_t", -4, transposed, 2},
          {"qbx_her_indef_bk_fct_slv", -4, plain}, {"qbx_her_indef_bk_fct_slv_t", -4, transposed},
          {"qbx_sym_indef_diag_fct_slv", 6, plain, 2}, {"qbx_sym_indef_diag_fct_slv_c", 6, adjoint, 2},
          {"qbx_sym_indef_bk_fct_slv", 6, plain}, {"qbx_sym_indef_bk_fct_slv_c", 6, adjoint}};
  // clang-format on
}

template <class B>
struct FusedDrivers : ::testing::Test {
  const AllThreads all;
  const Threads threads{4};
};
using Builds =
    ::testing::Types<Build<double, int32_t>, Build<double, int64_t>, Build<cdouble, int32_t>, Build<cdouble, int64_t>>;
TYPED_TEST_SUITE(FusedDrivers, Builds);
#define FUSED_TYPES                      \
  using T = typename TypeParam::Element; \
  using I = typename TypeParam::Index

TYPED_TEST(FusedDrivers, EachNameSolvesItsSystem) {
  FUSED_TYPES;
  for (const System& system : systems<T>())
    for (const GridShape shape : {GridShape{2, 2, 1, 15}, {20, 15}}) {
      const bool weak_diagonal = shape.unknowns > 1;
      const SparseSystem<T> a = grid_system<T>(system.type, shape, weak_diagonal);
      // Without 2 x 2 pivots a weak diagonal costs accuracy, so those systems get a limit ten
      // thousand times as wide.
      const double limit = weak_diagonal && system.pivoting == 2 ? 1e4 * rounding : rounding;
      for (const std::string form : {"", "_seq", "_nrhs", "_seq_nrhs"}) {
        const std::string name = system.stem + form;
        SCOPED_TRACE(::testing::Message() << name << ", order " << a.n());
        Caller<I, T> c(a);
        c.random_right_sides(form.ends_with("nrhs") ? 3 : 1);
        ASSERT_EQ(c.call(name, OZR_SOLVER_FACTOR_SOLVE), 0);
        EXPECT_LT(a.backward_error(c.b, c.x, system.op), limit);
        if (weak_diagonal && !a.general() && !a.definite()) {
          // A negative entry in the pivot list marks a 2 x 2 pivot. They must turn up with
          // pivoting 1 and be absent with pivoting 2.
          EXPECT_EQ(std::ranges::min(c.factors[1].column_pivots) < 0, system.pivoting == 1) << "2 x 2 pivots";
        }

        // The other factor is still empty: a solve must refuse although factor 2 is ready, and
        // factoring alone must leave the NaN in x.
        c.mnum = 1;
        c.random_right_sides(c.data->fused.nrhs);
        ASSERT_EQ(c.call(name, OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_READY);
        ASSERT_EQ(c.call(name, OZR_SOLVER_FACTOR), 0);
        EXPECT_TRUE(std::isnan(std::real(c.x[0])));
        std::ranges::fill(c.values, T(NAN));  // no solve may factor
        ASSERT_EQ(c.call(name, OZR_SOLVER_SOLVE), 0);
        EXPECT_LT(a.backward_error(c.b, c.x, system.op), limit);
      }
    }
}

TYPED_TEST(FusedDrivers, UndoTheCallersRowPermutationAndScales) {
  FUSED_TYPES;
  for (const System& system : systems<T>()) {
    // Only the general types, 11 and 13, go through a row permutation and two separate sets of
    // scales here.
    if (system.type < 11) continue;
    const SparseSystem<T> b = grid_system<T>(system.type, {9, 8}, false);
    const int64_t n = b.n();
    // Holds the target row of each row of B, counted from 1. Steps of 5 reach every row once as
    // long as n is no multiple of 5.
    std::vector<I> row_perm(n);
    std::vector<double> scales(2 * n);
    for (int64_t i = 0; i < n; ++i)
      row_perm[i] = (5 * i + 3) % n + 1, scales[i] = 1 << i % 3, scales[n + i] = 1 << i % 4;
    // Gives the user's matrix A, of which B is the permuted and scaled form. Row scales are
    // indexed by the row of A, column scales by j. It reads row_perm at each call, so it follows
    // the change to the identity below.
    const auto unscaled = [&] {
      SparseSystem<T> a{b.type, decltype(b.rows)(n)};
      b.for_each(plain, [&](int64_t i, int64_t j, T value) {
        a.rows[row_perm[i] - 1][j] = value / scales[n + row_perm[i] - 1] / scales[j];
      });
      return a;
    };
    Caller<I, T> c(b);
    c.data->fused.row_perm = row_perm.data();
    c.data->fused.scaling = scales.data();
    // The last name in the list below carries no operator in its stem and takes it from here.
    c.params[OZR_SOLVER_OPERATOR] = system.op;
    const std::string stem = system.stem;
    for (const auto& [name, nrhs] : {std::pair{stem, 1}, {stem + "_nrhs", 3}, {"qbx_slv_nrhs_par", 5}}) {
      c.random_right_sides(nrhs);
      ASSERT_EQ(c.call(name, OZR_SOLVER_FACTOR_SOLVE), 0);
      EXPECT_LT(unscaled().backward_error(c.b, c.x, system.op), rounding) << name;
    }

    // The driver scales the values itself; the stages apply each scale once.
    std::iota(row_perm.begin(), row_perm.end(), 1);
    c.give(unscaled());
    c.params[OZR_SOLVER_MATCHING] = 1;
    c.random_right_sides(1);
    // The stages overwrite c.b, each taking the result of the one before, so the first right side
    // is kept for the check.
    const std::vector<T> right = c.b;
    ASSERT_EQ(c.call(stem, OZR_SOLVER_FACTOR), 0);
    for (const int phase : {OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}) {
      ASSERT_EQ(c.call(stem, phase), 0);
      c.b = c.x;
    }
    EXPECT_LT(unscaled().backward_error(right, c.x, system.op), rounding) << stem;
  }
}

TYPED_TEST(FusedDrivers, RefineAPerturbedSolution) {
  FUSED_TYPES;
  struct Case {
    const char* name;
    int nrhs;
    bool by_tree;
    const char* road;
  };
  for (const System& system : systems<T>()) {
    const SparseSystem<T> a = grid_system<T>(system.type, {9, 8}, false);
    Caller<I, T> c(a, system.pivoting);
    c.params[OZR_SOLVER_OPERATOR] = system.op;
    ASSERT_EQ(c.call(system.stem, OZR_SOLVER_FACTOR), 0);
    // The same pattern counted from 0, placed in the handle for the runs that set
    // OZR_SOLVER_ZERO_BASED.
    const I* zero_based[] = {c.data->ia.data(), c.data->ja.data()};
    c.user.handle[solver::threaded::pattern_word] = zero_based;
    // Each case names the path that its corrections must take, which depends on the name, the
    // number of right sides and by_tree.
    for (const Case k : {Case{"iter_ref_par", 1, false, "solver.fused.team"},
                         {"iter_ref_seq", 1, true, "solver.fused.serial"},
                         {"iter_ref_par_nrhs", 5, true, "solver.fused.many"},
                         {"iter_ref_seq_nrhs", 2, true, "solver.fused.serial"},
                         {"iter_ref_par_nrhs", 9, false, "solver.fused.columns"},
                         {"iter_ref_seq_nrhs", 3, false, "solver.fused.columns"}})
      for (const auto& [allowed, taken] : {std::pair{0, 0}, {1, 1}, {7, 2}}) {
        // Of 7 steps allowed just 2 are taken, since the matrix and its factor agree and the
        // residual is soon down to rounding.
        SCOPED_TRACE(::testing::Message() << system.stem << ", " << k.name << ", steps " << allowed);
        c.data->fused.corrects_by_tree = k.by_tree;
        c.params[OZR_SOLVER_REFINEMENT] = allowed;
        // On for 7 steps and off for 0 and 1, so both forms of the pattern get used.
        c.params[OZR_SOLVER_ZERO_BASED] = allowed > 1;
        c.random_right_sides(k.nrhs);
        // The start has nothing to do with the solution, so the small error at the end must come
        // from the steps.
        c.x = random_vector<T>(c.b.size(), 9);
        const Road road(k.road);
        ASSERT_EQ(c.call(k.name, 0), 0);
        EXPECT_EQ(c.params[OZR_SOLVER_STEPS_TAKEN], taken);
        // The path is entered once for each step taken.
        EXPECT_EQ(road.runs(), taken);
        EXPECT_EQ(a.backward_error(c.b, c.x, system.op) < rounding, taken > 0);
      }
  }
}

TEST(FusedDrivers, RefinementGoesOnWithTheFactorOfANearMatrix) {
  const AllThreads all;
  const Threads threads(4);
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {110, 110});
  Caller<int64_t, double> c(a);
  c.random_right_sides(3);
  ASSERT_EQ(c.call("qbx_sym_pos_fct_slv_nrhs", OZR_SOLVER_FACTOR_SOLVE), 0);
  // The factor stays that of the old matrix. Each step then removes only part of the error, which
  // takes more steps than the usual 2 but must end well before the 20 allowed.
  for (int64_t i = 0; i < a.n(); ++i) a.rows[i][i] += 0.3;
  c.give(a);
  c.params[OZR_SOLVER_REFINEMENT] = 20;
  ASSERT_EQ(c.call("iter_ref_par_nrhs", 0), 0);
  EXPECT_GT(c.params[OZR_SOLVER_STEPS_TAKEN], 3);
  EXPECT_LT(c.params[OZR_SOLVER_STEPS_TAKEN], 10);
  // backward_error() counts in units of rounding; the factor turns it into a plain relative size.
  EXPECT_LT(a.backward_error(c.b, c.x) * DBL_EPSILON, 1e-9);

  int64_t status = 0;  // the products before its own arrays do without memory
  // Fails the first allocation, then the second and so on, until a call reports an error. Calls
  // that get by without the failed allocation return 0 and the loop goes on.
  for (int64_t allocation = 1; allocation < 9 && status == 0; ++allocation) {
    c.x = c.b;
    const Switch fail(&core::Switches::fail_allocation, allocation);
    status = c.call("iter_ref_par_nrhs", 0);
  }
  EXPECT_EQ(status, OZR_SOLVER_NO_MEMORY);
  // The call that ran out of memory must leave the start in x as it was.
  EXPECT_EQ(c.x, c.b);
}

TEST(FusedDrivers, AnEmptyListOfChangesFactorsNothing) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {9, 8}, false);
  Caller<int32_t, double> c(a);
  c.params[OZR_SOLVER_REFACTOR_CHANGES] = 1;
  // An empty list of changes must not stop the first factorization.
  ASSERT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_FACTOR), 0) << "there is no factor to keep yet";
  std::ranges::fill(c.values, NAN);
  // The driver returns without touching the error, so the 99 set by call() remains. The NaN values
  // would spoil the factor if it read them, which the solve below would show.
  EXPECT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_FACTOR), 99);
  c.random_right_sides(1);
  ASSERT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(c.b, c.x), rounding);
}

TEST(PanelCounters, HandOutAndStep) {
  // The first call hands out 7 and steps up to 8, the second hands out 8 and steps down to 7, and
  // the third, with 2, leaves both numbers alone.
  int64_t counter = 7, position = 0;
  ozr_qbx_get_panel(&position, &counter, 0);
  EXPECT_EQ(std::pair(position, counter), std::pair(7L, 8L));
  ozr_qbx_lp64_sp_get_inv_panel(&position, &counter, 1);
  EXPECT_EQ(std::pair(position, counter), std::pair(8L, 7L));
  ozr_qbx_sp_get_panel(&position, &counter, 2);
  EXPECT_EQ(std::pair(position, counter), std::pair(8L, 7L));
}

TEST(FusedHandles, NeedNoMoreThanAnAnalysis) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {9, 8}, false);
  // Here the drivers must make their own factors.
  Caller<int32_t, double> c(a, 1, false);
  c.mnum = 1;
  c.random_right_sides(1);
  EXPECT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_SOLVE), OZR_SOLVER_NOT_READY);
  ASSERT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(c.b, c.x), rounding);
  c.data->supernode_count = 0;  // as where the matrix falls apart
  // Without supernodes even a phase that factors first has nothing to work on and must refuse.
  EXPECT_EQ(c.call("qbx_unsym_fct_slv", OZR_SOLVER_FACTOR_SOLVE), OZR_SOLVER_NOT_READY);
}

}  // namespace
}  // namespace ozr::test
