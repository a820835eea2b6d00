// Triangular solves after a request, against dense matrices.
#include <thread>

#include "sparse_triangular/support.h"

namespace ozr::test {
namespace {

using core::Switches;

template <class B>
class AnalysedSolve : public testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(AnalysedSolve, SparseBuilds);

bool is_diagonal(ozr_sparse_descriptor d) {
  return d.type == OZR_SPARSE_DIAGONAL || d.type == OZR_SPARSE_BLOCK_DIAGONAL;
}

// All requests go to one handle, so that each finds what the others left.
template <class T, class I>
void solve_every_way(Stored<T, I>& a, const char* triangle_road, int calls = 100) {
  const auto index = a.index;
  const auto all = descriptors();
  // The list is walked from the back up to the first general descriptor, with no test for its end,
  // so descriptors() must contain a general one. Conjugate transposes have a test of their own.
  for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE})
    for (auto d = all.rbegin(); d->type != OZR_SPARSE_GENERAL; ++d) {
      ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, op, *d, calls), OZR_SPARSE_SUCCESS);
      // A fresh counter for each solve pins the road to that one call. Diagonal types take their
      // own road whatever the format.
      const Road road(is_diagonal(*d) ? "sparse.solve.diagonal" : triangle_road);
      expect_solve(a, op, *d);
      EXPECT_EQ(road.runs(), 1) << op << ' ' << d->type;
    }
  // The caller's index array must come through all the analyses in its old order, even where the
  // matrix is untidy.
  EXPECT_EQ(a.index, index);
}

TYPED_TEST(AnalysedSolve, CsrRunsAlongASchedule) {
  using T = typename TypeParam::Element;
  const Threads threads(3);
  const Road team("sparse.dag.team");
  Given a(uneven_grid<T, typename TypeParam::Index>());
  solve_every_way(a, "sparse.solve.dag");
  // A schedule may still be walked by one thread, so the dag road alone does not show that a team
  // was at work.
  EXPECT_GT(team.runs(), 0);
}

// Slices fill up short rows with places of the old result.
TYPED_TEST(AnalysedSolve, TheOldResultLeavesNoTrace) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const Threads threads(3);
  for (const int kind : {OZR_SPARSE_TRSV, OZR_SPARSE_SYMGS})
    for (const auto d : {symmetric(OZR_SPARSE_LOWER), symmetric(OZR_SPARSE_UPPER)}) {
      Stored<T, I> a({}, 200, 200, 0.03);
      ASSERT_EQ(analyse(a, kind, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
      const Road road("sparse.dag.team");
      const auto b = random_vector<T>(200);
      // The same call runs over zeros and over NAN. The comparison is exact, and as NAN equals
      // nothing, a single one left in y fails it.
      std::vector<T> x(200), y(200, T(NAN));
      for (auto* const result : {&x, &y})
        if (kind == OZR_SPARSE_TRSV) Sparse<T, I>::trsv(OZR_SPARSE_PLAIN, T(1), a.handle, d, b.data(), result->data());
        else Sparse<T, I>::symgs(OZR_SPARSE_PLAIN, a.handle, d, T(0), b.data(), result->data());
      EXPECT_EQ(x, y);
      // Both calls must have gone along the team's schedule, otherwise equal results would say
      // nothing about the slices.
      EXPECT_EQ(road.runs(), 2);
    }
}

TYPED_TEST(AnalysedSolve, CsrRunsOnOneThreadForFewCalls) {
  const Threads threads(3);
  Stored<typename TypeParam::Element, typename TypeParam::Index> a({.base = 1, .untidy = true}, 40, 40);
  // Three announced calls instead of the usual 100 do not repay a schedule, although three threads
  // are at hand.
  solve_every_way(a, "sparse.solve.sequential", 3);
}

TYPED_TEST(AnalysedSolve, BsrRunsByLevels) {
  const Threads threads(3);
  // The matrix has 12 block rows, so it grows from 12 rows with size 1 to 108 with size 9. Both
  // index bases are covered.
  for (const auto& [base, size] : {std::pair{0, 1}, {0, 4}, {1, 3}, {1, 9}}) {
    Stored<typename TypeParam::Element, typename TypeParam::Index> a(
        {.format = OZR_SPARSE_BSR, .base = base, .block_size = size, .untidy = true}, 12, 12);
    solve_every_way(a, "sparse.solve.levels");
  }
}

TYPED_TEST(AnalysedSolve, OfComplexConjugateTransposesOnlyADiagonalIsAnalysed) {
  using T = typename TypeParam::Element;
  Stored<T, typename TypeParam::Index> a({.untidy = true}, 30, 30);
  const Road by_default("sparse.default_solve");
  for (const auto d : {lower, {OZR_SPARSE_DIAGONAL, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT}}) {
    ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_CONJUGATE_TRANSPOSE, d), OZR_SPARSE_SUCCESS);
    expect_solve(a, OZR_SPARSE_CONJUGATE_TRANSPOSE, d);
  }
  // For real elements the operation is the plain transpose, so both solves keep to analysed roads
  // and the count is 0. For complex ones the triangle goes by default and the diagonal does not,
  // which gives 1.
  EXPECT_EQ(by_default.runs(), is_complex<T>);
}

TYPED_TEST(AnalysedSolve, BlockDiagonalsPivotAndTakeManyRightHandSides) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const Threads threads(3);
  for (const int base : {0, 1})
    for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE}) {
      Stored<T, I> a({.format = OZR_SPARSE_BSR, .base = base, .block_size = 3}, 10, 10);
      // Moves the first three values of each block behind the other six. Places 0, 4 and 8, the
      // block's diagonal, end up at 6, 1 and 5, so a factorization that relied on the diagonal
      // would meet other values there.
      for (size_t k = 0; k < a.values.size(); k += 9) std::rotate(&a.values[k], &a.values[k] + 3, &a.values[k] + 9);
      const ozr_sparse_descriptor blocks{OZR_SPARSE_BLOCK_DIAGONAL, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
      ASSERT_EQ(analyse(a, OZR_SPARSE_TRSM, op, blocks), OZR_SPARSE_SUCCESS);
      const Road road("sparse.solve.diagonal");
      // One analysis without the unit flag has to serve both forms, and both must stay on the
      // diagonal road, hence 2 runs.
      for (const auto d : {blocks, unit(blocks)}) {
        const auto b = random_matrix<T>(30, 4, 1, 5);
        Dense<T> y(30, 4, 2);
        ASSERT_EQ((Sparse<T, I>::trsm(op, T(2), a.handle, d, OZR_SPARSE_BY_COLUMNS, b.ptr(), 4, b.ld, y.ptr(), y.ld)),
                  OZR_SPARSE_SUCCESS);
        // Checked by multiplying back: the operator applied to y must give 2 b, so no reference
        // solver is needed.
        EXPECT_LT(difference(multiply(applied(op, described(a.viewed(), d, 3)), y), combined(T(2), b, T(0), b)),
                  tolerance<T>(10));
      }
      EXPECT_EQ(road.runs(), 2);
    }
}

using Matrix = Stored<double, int32_t>;

TEST(Schedule, IsBuiltOnlyWhereItCanPay) {
  const auto grid = grid_laplacian<double, int32_t>(60, 4, 6), chain = grid_laplacian<double, int32_t>(200, 1),
             scattered = random_sparse<double, int32_t>(1000, 1000, 0.04, 1, 0, true);
  struct Case {
    const Csr<double, int32_t>& matrix;
    int threads, hint, calls, scheduled;
  };
  // The first case is the one that gets a schedule. Each of the others changes a single thing in
  // it: fewer calls, the memory hint, one thread, or a matrix of another shape.
  for (const Case& c : {Case{scattered, 2, OZR_SPARSE_ALLOW_COPIES, 100, 1},
                        {scattered, 2, OZR_SPARSE_ALLOW_COPIES, 10, 0},
                        {scattered, 2, OZR_SPARSE_SAVE_MEMORY, 100, 0},
                        {scattered, 1, OZR_SPARSE_ALLOW_COPIES, 100, 0},
                        {grid, 2, OZR_SPARSE_ALLOW_COPIES, 100, 0},
                        {chain, 2, OZR_SPARSE_ALLOW_COPIES, 100, 0}}) {
    // No AllThreads here, unlike in the neighbouring tests, so thread counts stay dynamic and even
    // the scheduled case is run by one thread.
    const Threads threads(c.threads);
    Given a(c.matrix);
    ozr_sparse_set_memory_hint_i4(a.handle, c.hint);
    ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, c.calls), OZR_SPARSE_SUCCESS);
    const Road road("sparse.solve.dag"), team("sparse.dag.team");
    expect_solve(a, OZR_SPARSE_PLAIN, lower);
    EXPECT_EQ(road.runs(), c.scheduled);
    EXPECT_EQ(team.runs(), 0) << "too small for a team while counts are dynamic";
  }
}

// How many announced solves go by default, of one with ones in these places.
int64_t default_solves(int op, std::vector<int32_t> start, std::vector<int32_t> index) {
  const int n = static_cast<int>(start.size()) - 1;
  // With ones for values, the product of the solution with the same triangle has to bring back the
  // ones in x exactly, so the check needs no tolerance.
  std::vector<double> value(index.size(), 1), x(n, 1), y(n), back(n);
  Owner<double, int32_t> a;
  // Row starts and row ends are one array seen from two places: the end of row i is the start of
  // row i + 1.
  ozr_sparse_d_create_csr_i4(&a.handle, 0, n, n, &start[0], &start[1], index.data(), value.data());
  EXPECT_EQ(analyse(a, OZR_SPARSE_TRSV, op, lower), OZR_SPARSE_SUCCESS);
  const Road by_default("sparse.default_solve");
  ozr_sparse_d_trsv_i4(op, 1, a.handle, lower, x.data(), y.data());
  ozr_sparse_d_mv_i4(op, 1, a.handle, lower, y.data(), 0, back.data());
  EXPECT_EQ(back, x);
  return by_default.runs();
}

// Rows of two entries, whose transpose has none to five: the processor guesses the ends of such rows wrong.
TEST(AnalysedSolves, OneThreadTransposesAlikeRowsOnlyIfTheyStayAlike) {
  const Threads threads(1);
  for (const int spread : {1, 5}) {
    std::vector<int32_t> start{0}, index;
    for (int i = 0; i < 20000; ++i) {
      // With spread 1 the remainder is 0 and the neighbour is i - 1, so the transposed rows are
      // alike too. With spread 5 it lies 1 to 5 places back: for i = 10, 79190 % 11 is 1, giving
      // column 8. Columns before the first are moved to 0, so row 0 names its diagonal twice.
      for (const int j : {i - 1 - i * 7919 % 11 % spread, i}) index.push_back(std::max(j, 0));
      start.push_back(static_cast<int32_t>(index.size()));
    }
    EXPECT_EQ(default_solves(OZR_SPARSE_TRANSPOSE, start, index), spread > 1);
  }
}

TEST(AnalysedSolves, TrianglesGoByDefaultUnlessTheirRowsWaitForTheOneBefore) {
  const Threads threads(1);
  // In the first case every row waits for the one before. In the second, row 9 waits for row 2,
  // which waits for none. The third adds entries above the diagonal, which the solve must pass
  // over. The second alone is left to the default.
  for (const auto& [distance, whole] : {std::pair{1, false}, {7, false}, {7, true}}) {
    std::vector<int32_t> start{0}, index;
    for (int i = 0; i < 100; ++i) {
      if (i >= distance && (distance == 1 || i % 3 == 0)) index.push_back(i - distance);
      index.push_back(i);
      // Added after the diagonal, so the columns of a row stay ascending.
      if (whole && i + distance < 100) index.push_back(i + distance);
      start.push_back(static_cast<int32_t>(index.size()));
    }
    for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE})
      EXPECT_EQ(default_solves(op, start, index), distance > 1 && !whole);
  }
}

// Above 16 threads a task may be a single row.
TEST(Schedule, KeepsScatteredDependencies) {
  const AllThreads all;
  for (const int count : {2, 8, 17}) {
    const Threads threads(count);
    // At 17 threads the matrix is far sparser, about 0.4 random entries per row instead of 3. The
    // count also serves as the last argument, so the rounds do not share it.
    Matrix a({}, 1000, 1000, count > 16 ? 0.0004 : 0.003, count);
    const Road team("sparse.dag.team");
    // The sweep is analysed first, so the two solve requests below have to find their place beside
    // its data.
    ASSERT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_LOWER)), OZR_SPARSE_SUCCESS);
    for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE}) {
      ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, op, lower), OZR_SPARSE_SUCCESS);
      expect_solve(a, op, lower);
    }
    EXPECT_EQ(team.runs(), 2) << count;
  }
}

TEST(Schedule, OtherTeamsThanAnalysedGetTheResultToo) {
  const AllThreads all;
  const Threads analysing(4);
  Given a(uneven_grid<double, int32_t>());
  const auto swept = symmetric(OZR_SPARSE_UPPER);
  ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, upper), OZR_SPARSE_SUCCESS);
  ASSERT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, swept), OZR_SPARSE_SUCCESS);
  // The schedule was made for four threads. A caller allowed fewer, or allowed four but granted
  // three, walks it alone; one allowed eight still walks it as a team. A limit of 0 means none.
  for (const auto& [allowed, granted] : {std::pair{2, 0}, {1, 0}, {4, 3}, {8, 0}}) {
    const Threads threads(allowed);
    const Switch limit(&Switches::team_limit, granted);
    const Road road(allowed == 8 ? "sparse.dag.team" : "sparse.dag.alone");
    expect_solve(a, OZR_SPARSE_PLAIN, upper);
    expect_sweep(a, swept, 2.0);
    // One run comes from the solve and two from the sweep check.
    EXPECT_EQ(road.runs(), 3);
  }
}

TEST(Schedule, ServesSeveralCallersAtOnce) {
  const AllThreads all;
  const Threads threads(2);
  Given a(uneven_grid<double, int32_t>());
  ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower), OZR_SPARSE_SUCCESS);
  ASSERT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_FULL)), OZR_SPARSE_SUCCESS);
  const auto calls = [&] {
    // Set inside the lambda, so that each caller does it on its own thread rather than relying on
    // the count set by the main one.
    const Threads own(2);
    for (int k = 0; k < 20; ++k) {
      expect_solve(a, OZR_SPARSE_PLAIN, lower);
      expect_sweep(a, symmetric(OZR_SPARSE_FULL), 1.0);
    }
  };
  // Starts after both analyses are done, so the two callers share a finished handle. It captures a
  // by reference and must be joined before a goes out of scope.
  std::thread other(calls);
  calls();
  other.join();
}

TEST(Diagonal, OneWithoutAnInverseIsDividedBy) {
  const AllThreads all;
  const Threads threads(2);
  // A subnormal number whose inverse, 1e310, exceeds the largest double of about 1.8e308 and
  // becomes infinite. Multiplying by a stored inverse would give infinity, while dividing 1e-310
  // by itself gives exactly 1.
  constexpr double smallest = 1e-310;
  Csr<double, int32_t> tiny{2, 2, 0, {0, 1, 2}, {0, 1}, {smallest, 1}};
  for (const int kind : {OZR_SPARSE_TRSV, OZR_SPARSE_SYMGS}) {
    Matrix a({}, tiny);
    const auto d = symmetric(OZR_SPARSE_LOWER);
    ASSERT_EQ(analyse(a, kind, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
    const double b[] = {smallest, 1};
    double x[] = {0, 0};
    if (kind == OZR_SPARSE_TRSV) ozr_sparse_d_trsv_i4(OZR_SPARSE_PLAIN, 1, a.handle, d, b, x);
    else ozr_sparse_d_symgs_i4(OZR_SPARSE_PLAIN, a.handle, d, 1, b, x);
    EXPECT_EQ(x[0], 1) << kind;
  }
}

TEST(Diagonal, AZeroOrMissingOneIsRefusedAndUnitRequestsGoOn) {
  const AllThreads all;
  const Threads threads(3);
  for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_BSR})
    for (const bool missing : {false, true}) {
      auto grid = uneven_grid<double, int32_t>();
      // Spoils the first stored entry in one of two ways: moved to column 2, it leaves row 0
      // without a diagonal; otherwise the diagonal stays stored but is zero.
      if (missing) grid.index[0] = 2;
      else grid.value[0] = 0;
      Given a(grid, {.format = format});
      const Road road(format == OZR_SPARSE_CSR ? "sparse.solve.dag" : "sparse.solve.levels");
      // A unit request does not need the diagonal and must succeed, whereas the two requests after
      // it do need it and are refused.
      ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, unit(upper)), OZR_SPARSE_SUCCESS);
      EXPECT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, upper), OZR_SPARSE_INVALID_VALUE);
      const int other = format == OZR_SPARSE_CSR ? OZR_SPARSE_SYMGS : OZR_SPARSE_TRSM;
      EXPECT_EQ(analyse(a, other, OZR_SPARSE_PLAIN, symmetric(OZR_SPARSE_UPPER)), OZR_SPARSE_INVALID_VALUE);
      // The refusals must not have thrown away what the unit request built: the solve still takes
      // the analysed road.
      expect_solve(a, OZR_SPARSE_PLAIN, unit(upper));
      EXPECT_EQ(road.runs(), 1);
    }
}

TEST(Diagonal, AUnitRequestForBlocksLeavesOtherCallsToTheDefault) {
  const AllThreads all;
  const Threads threads(3);
  for (const Storage how : {Storage{}, {.format = OZR_SPARSE_BSR, .block_size = 2}})
    for (const int type : {OZR_SPARSE_BLOCK_TRIANGULAR, OZR_SPARSE_BLOCK_DIAGONAL}) {
      Matrix a(how, 100, 100, 0.01);
      const ozr_sparse_descriptor d{type, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
      ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, unit(d)), OZR_SPARSE_SUCCESS);
      // Asks for the stored diagonal although the unit form was announced. The result must be
      // right, so data prepared for unit blocks may not be used here; which road it takes is left
      // open.
      expect_solve(a, OZR_SPARSE_PLAIN, d);
    }
}

// Slices fill up short rows; what that reads must not count.
TEST(Analysis, AnInfinityStaysInItsOwnSystem) {
  const AllThreads all;
  const Threads threads(2);
  constexpr int n = 200;
  Csr<float, int32_t> two{n, n, 0, {0}, {}, {}};  // even and odd rows never meet
  for (int i = 0; i < n; ++i) {
    // Steps of 2 keep a row to columns of its own parity. Entries lie at distances that are
    // multiples of 26, and every fifth row has some at 40 as well: row 5 holds 5, 31, 45, 57 and
    // so on. Rows of unequal length are what makes slices need filling.
    for (int j = i % 2; j < n; j += 2)
      if (const int distance = std::abs(i - j); distance % 26 == 0 || (i % 5 == 0 && distance == 40))
        two.index.push_back(j), two.value.push_back(i == j ? 8 : -1);
    two.start.push_back(two.index.size());
  }
  std::vector<float> b(n, 1);
  // Both places are odd, so the infinity and the NAN belong to the odd system, and the even rows
  // have to stay finite.
  b[21] = INFINITY;
  b[151] = NAN;
  for (const int processor : {cpu::avx2, cpu::many_core})
    for (const int kind : {OZR_SPARSE_TRSV, OZR_SPARSE_SYMGS})
      for (const int fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL}) {
        const Switch cpu(&Switches::cpu_class, processor);
        // The twin without a request is the reference. Values are not compared, just which rows
        // are finite, as an infinity may reach more rows of its own system in either way of
        // solving.
        Stored<float, int32_t> asked({}, two), unasked({}, two);
        const auto d = symmetric(fill);
        ASSERT_EQ(analyse(asked, kind, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
        const auto run = [&](auto& a) {
          std::vector<float> x(n, 0);
          if (kind == OZR_SPARSE_TRSV) ozr_sparse_s_trsv_i4(OZR_SPARSE_PLAIN, 1, a.handle, d, b.data(), x.data());
          else ozr_sparse_s_symgs_i4(OZR_SPARSE_PLAIN, a.handle, d, 1, b.data(), x.data());
          return x;
        };
        const auto x = run(asked), y = run(unasked);
        for (int i = 0; i < n; ++i)
          EXPECT_EQ(std::isfinite(x[i]), std::isfinite(y[i])) << kind << ' ' << fill << ' ' << i;
      }
}

TEST(Analysis, TakesAMatrixWithoutRows) {
  const AllThreads all;
  const Threads threads(3);
  for (const int32_t dynamic : {0, 1})
    for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_BSR}) {
      ozr_serv_set_dynamic(dynamic);
      Matrix a({.format = format}, 0, 0);
      const auto d = symmetric(OZR_SPARSE_LOWER);
      // One element each, though there are no rows to read or write: x must still be 2 at the end.
      double b = 1, x = 2;
      EXPECT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
      EXPECT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
      EXPECT_EQ(ozr_sparse_d_trsv_i4(OZR_SPARSE_PLAIN, 1, a.handle, d, &b, &x), OZR_SPARSE_SUCCESS);
      // Analysis for a sweep is accepted in both formats, but the sweep itself is tried with CSR
      // alone.
      if (format == OZR_SPARSE_CSR) {
        EXPECT_EQ(ozr_sparse_d_symgs_i4(OZR_SPARSE_PLAIN, a.handle, d, 1, &b, &x), OZR_SPARSE_SUCCESS);
      }
      EXPECT_EQ(x, 2);
    }
}

TEST(Analysis, AFailedAllocationLeavesAUsableHandleAndNoLeak) {
  const AllThreads all;
  const Threads threads(2);
  const auto grid = uneven_grid<double, int32_t>();
  Switches& switches = *ozr_core_switches();
  for (const auto& [format, kind, fill] : {std::tuple{OZR_SPARSE_CSR, OZR_SPARSE_TRSV, OZR_SPARSE_LOWER},
                                           {OZR_SPARSE_BSR, OZR_SPARSE_TRSV, OZR_SPARSE_UPPER},
                                           {OZR_SPARSE_CSR, OZR_SPARSE_SYMGS, OZR_SPARSE_FULL}}) {
    const int64_t live = switches.live_blocks;
    const auto d = symmetric(fill);
    // Lets the first allocation fail, then the second, and so on. A nonzero left means that the
    // optimization finished before reaching the n-th, so every one has had its turn and the loop
    // ends.
    for (int64_t n = 1, left = 0; left == 0; ++n) {
      Given a(grid, {.format = format, .untidy = true});
      // Request and optimization are made separately here, so that the failure can be armed
      // between them and strikes the optimization alone.
      ozr_sparse_request_i4(a.handle, kind, OZR_SPARSE_PLAIN, d, 0, 100);
      switches.fail_allocation = n;
      const int status = ozr_sparse_optimize_i4(a.handle);
      // Reads and disarms in one step, before the checks and the second analysis allocate
      // anything.
      left = switches.fail_allocation.exchange(0);
      // Success is also accepted when an allocation did fail, since the analysis may do without
      // it. If none failed, nothing but success will do.
      EXPECT_TRUE(status == OZR_SPARSE_SUCCESS ||
                  (left == 0 && (status == OZR_SPARSE_NO_MEMORY || status == OZR_SPARSE_INTERNAL_ERROR)))
          << n;
      // The same handle must accept the analysis again after the failure and then solve correctly.
      ASSERT_EQ(analyse(a, kind, OZR_SPARSE_PLAIN, d), OZR_SPARSE_SUCCESS);
      if (kind == OZR_SPARSE_TRSV) expect_solve(a, OZR_SPARSE_PLAIN, d);
      else expect_sweep(a, d, 1.0);
    }
    // Each handle is gone at the end of its pass, so blocks left over from a broken-off
    // optimization would show up in this count.
    EXPECT_EQ(switches.live_blocks, live);
  }
}

}  // namespace
}  // namespace ozr::test
