// The engine with delayed pivots, driven by itself: on matrices whose diagonal is of no use, and on singular ones.
#include <numeric>

#include "solver/engines.h"

namespace ozr::test {
namespace {

// An analysis without a matching, so that B is the matrix itself, and the engine on it.
template <class I, class T>
struct PivotingSolver {
  DirectSolver<I, T> entry;
  // Members are built in the order they're declared: `entry` has to exist before this initialiser,
  // which runs the analysis on it and binds the reference to what its handle holds.
  solver::SolverData<I>& data;
  // `data.factor` points at this member, so the object has to stay where it was built.
  solver::Factor<I> factor;
  // Declared last and so destroyed first, while the factor and the analysis that it was made from
  // still exist.
  solver::EnginePointer<I, T> engine;

  // The factor is attached and filled before the engine is made from `data`. Fatal assertions
  // can't be used in a constructor, so a failed step is recorded and the tests go on to their own
  // assertions.
  explicit PivotingSolver(const SparseSystem<T>& a, bool by_blocks, const SolverParams& params = {},
                          const std::vector<int>& marks = {})
      : entry(a, with_no_matching(params)), data(analyse(marks)) {
    data.factor = &factor;
    set_values(a);
    EXPECT_TRUE(!by_blocks || solver::find_irreducible(data));
    engine = solver::make_pivoting_engine<I, T>(data);
  }
  // Writes the entries in the order of the analysed pattern `ia`, `ja`, which may hold positions
  // that the row of `a` lacks. Those get an explicit zero.
  void set_values(const SparseSystem<T>& a) {
    ASSERT_TRUE(factor.values.template at_least<T>(data, data.ja.size()));
    for (int64_t i = 0; i < a.n(); ++i)
      for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
        const auto found = a.rows[i].find(data.ja[p]);
        factor.values.template as<T>()[p] = found == a.rows[i].end() ? T(0) : found->second;
      }
  }
  std::vector<T> solve(const std::vector<T>& b, solver::Op op = solver::Op::plain,
                       solver::Stage stage = solver::Stage::all) {
    // An entry that the engine leaves unwritten stays NaN and fails the comparison that follows.
    // The number of right sides comes from the length of `b`, which has to be a multiple of the
    // order.
    std::vector<T> x(b.size(), T(NAN));
    const int error = engine->solve({op, stage, int64_t(b.size()) / data.order, b.data(), x.data()});
    EXPECT_EQ(error, 0);
    return x;
  }

 private:
  static SolverParams with_no_matching(SolverParams params) {
    params.push_back({OZR_SOLVER_MATCHING, -1});
    params.push_back({OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_RECORD});  // which always has a structure
    return params;
  }
  solver::SolverData<I>& analyse(const std::vector<int>& marks) {
    // The marks of the Schur rows go in through `perm`, so they have to be there before the
    // analysis runs. Without marks it stays empty.
    entry.perm.assign(marks.begin(), marks.end());
    EXPECT_EQ(entry.run(OZR_SOLVER_ANALYSE), 0);
    return *static_cast<solver::SolverData<I>*>(entry.handle[1]);
  }
};

// A saddle point: half of the diagonal is zero, and so are whole diagonal blocks.
template <class T>
SparseSystem<T> saddle_point(int64_t side) {
  const int64_t points = side * side;
  SparseSystem<T> a = grid_system<T>(is_complex<T> ? 13 : 11, {side, side}, false);
  // With side 9 there are 81 points and 72 further rows, 153 in all. Row 81 + p couples to points
  // p and p + 9, in both triangles but with different random values. Nothing is set on the
  // diagonal of these rows, and the fixed seed repeats the matrix.
  a.rows.resize(2 * points - side);
  std::mt19937_64 generator(3);
  for (int64_t p = 0; p < points - side; ++p)
    for (const int64_t q : {p, p + side}) {
      a.rows[points + p][q] = random_value<T>(generator);
      a.rows[q][points + p] = random_value<T>(generator);
    }
  return a;
}

template <class T>
SparseSystem<T> general_grid(GridShape shape) {
  return grid_system<T>(is_complex<T> ? 13 : 11, shape);
}

// Rows in another order, so that nothing large is on the diagonal.
template <class T>
SparseSystem<T> rotated(SparseSystem<T> a) {
  // Row i + 1 moves to place i and the first row goes to the end, so the old diagonal entry of row
  // i + 1 now lies in column i + 1 of row i.
  std::rotate(a.rows.begin(), a.rows.begin() + 1, a.rows.end());
  return a;
}

template <class B>
struct PivotingEngine : ::testing::Test {};
TYPED_TEST_SUITE(PivotingEngine, SparseBuilds);
#define PIVOTING_TYPES                   \
  using T = typename TypeParam::Element; \
  using I = typename TypeParam::Index;   \
  const AllThreads all

// Every operator with one and many right sides, with the same bits on each team.
template <class I, class T>
void check_solutions(const SparseSystem<T>& a, bool by_blocks) {
  // The results of one thread, by operator and by one or many right sides. The list of teams has
  // to begin with 1, since that pass fills what the others are compared with.
  std::vector<T> first[3][2];
  for (const int threads : {1, 2, 4, 7}) {
    SCOPED_TRACE(::testing::Message() << threads << " threads");
    const Threads allowed(threads);
    PivotingSolver<I, T> s(a, by_blocks);
    ASSERT_EQ(s.engine->factor({}), 0);
    EXPECT_EQ(s.factor.counts.replaced, 0);
    EXPECT_LT(s.factor.counts.growth, 1e4);
    for (const solver::Op op : {solver::Op::plain, solver::Op::transposed, solver::Op::conjugate_transposed})
      for (const int64_t nrhs : {1, 70}) {
        // The comparison between teams needs the same `b` in each pass, so it relies on
        // `random_vector` repeating its values for a given length.
        const std::vector<T> b = random_vector<T>(a.n() * nrhs), x = s.solve(b, op);
        EXPECT_LE(a.backward_error(b, x, operator_code(op)), rounding);
        std::vector<T>& expected = first[int(op)][nrhs > 1];
        if (threads == 1) expected = x;
        else EXPECT_TRUE(x == expected);
      }
  }
}

TYPED_TEST(PivotingEngine, SolvesWhatHasNoDiagonalOnAnyTeam) {
  PIVOTING_TYPES;
  const SparseSystem<T> systems[] = {general_grid<T>({2, 1}), general_grid<T>({30, 20}), saddle_point<T>(9),
                                     rotated(general_grid<T>({20, 9})), rotated(general_grid<T>({7, 7, 7, 2}))};
  for (const SparseSystem<T>& a : systems) {
    SCOPED_TRACE(::testing::Message() << "system " << &a - systems);
    check_solutions<I>(a, false);
  }
}

// Blocks of these sizes, each with entries in the columns of earlier ones, and all rows shuffled.
template <class T>
SparseSystem<T> reducible(const std::vector<int64_t>& sizes) {
  const int64_t n = std::accumulate(sizes.begin(), sizes.end(), int64_t{0});
  SparseSystem<T> a = general_grid<T>({1, 1});
  a.rows.assign(n, {});
  std::mt19937_64 generator(5);
  std::vector<int64_t> shuffled(n);
  std::iota(shuffled.begin(), shuffled.end(), 0);
  std::shuffle(shuffled.begin(), shuffled.end(), generator);
  // `b++` yields the size of the block just finished and then moves on. For sizes 1, 1, 60 `first`
  // is 0, 1, 2 and then 62, which ends the loop.
  for (int64_t first = 0, b = 0; first < n; first += sizes[b++])
    for (int64_t k = 0; k < sizes[b]; ++k) {
      auto& row = a.rows[shuffled[first + k]];
      // The first block has no earlier columns. Testing `first > 0` also keeps the remainder below
      // from dividing by zero.
      for (int extra = 0; extra < 2 && first > 0; ++extra)
        row[shuffled[generator() % first]] = random_value<T>(generator);
      row[shuffled[first + (k + 7) % sizes[b]]] = random_value<T>(generator);
      // The entries k to k + 1, closed by the last row's entry in column 0, form a cycle through
      // the whole block, which makes it irreducible. It's written last because it may meet the
      // entry above: in blocks of 1, 2 or 3 rows both fall on the same column, and the 4 has to
      // win.
      row[shuffled[first + (k + 1) % sizes[b]]] = T(4);
    }
  return a;
}

TYPED_TEST(PivotingEngine, FactorsIrreducibleBlocksOnly) {
  PIVOTING_TYPES;
  std::vector<int64_t> mixed(300, 1);
  // 300 blocks of one row and six larger ones make the 306 expected below, with 300 + 792 = 1092
  // rows.
  mixed.insert(mixed.begin() + 150, {600, 2, 30, 30, 30, 100});
  const struct {
    SparseSystem<T> a;
    int64_t blocks;  // 0: it doesn't pay
  } cases[] = {
      {reducible<T>(std::vector<int64_t>(500, 1)), 500}, {reducible<T>(mixed), 306}, {reducible<T>({1, 1, 60}), 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(::testing::Message() << "case " << &c - cases);
    PivotingSolver<I, T> s(c.a, true);
    // A count of 0 isn't a failure: the constructor has already expected `find_irreducible` to
    // return true. The engine then has to solve the matrix without blocks, which the next call
    // checks.
    EXPECT_EQ(s.data.irreducible.count(), c.blocks);
    check_solutions<I>(c.a, true);
  }
}

// A^-1 on the marked rows and columns is the inverse of their Schur complement.
// x_t = G x_(t-1) + b_t round a ring. With pivots from whole columns entries grow along each part of it.
TYPED_TEST(PivotingEngine, KeepsEntriesSmallInPeriodicSystems) {
  PIVOTING_TYPES;
  for (const real_t<T> rate : {0.96, 1.04, 1.12, 1.2}) {
    SparseSystem<T> ring{general_grid<T>({2, 1}).type, {}};
    ring.rows.resize(400);
    for (int64_t i = 0; i < ring.n(); ++i) {
      // The first row of the pair before that of row i, round the ring. Row 5 gives (5 - 1 + 398)
      // % 400 = 2, and rows 0 and 1 give 398. Row 5 then has -rate in column 2 and -3 * 0.04 =
      // -0.12 in column 3.
      const int64_t before = (i - i % 2 + ring.n() - 2) % ring.n();
      ring.set(i, i, 1);
      ring.set(i, before + 1 - i % 2, -rate);
      ring.set(i, before + i % 2, (i * 7 % 11 - 5) * real_t<T>(0.04));
    }
    PivotingSolver<I, T> s(ring, false);
    ASSERT_EQ(s.engine->factor({}), 0);
    // The bound is about 7e7 in double precision and 3e3 in single. A factor of 1.2 carried along
    // all 200 pairs would reach about 7e15.
    EXPECT_LT(s.factor.counts.growth, 1 / std::sqrt(std::numeric_limits<real_t<T>>::epsilon())) << rate;
  }
}

TYPED_TEST(PivotingEngine, GivesTheSchurComplementAndItsStages) {
  PIVOTING_TYPES;
  const SparseSystem<T> a = saddle_point<T>(12);
  const int64_t n = a.n();
  std::vector<int> marks(n);
  std::vector<int64_t> marked;
  // The assignment inside the condition is meant: it stores 0 or 1 and tests it. Of the 276 rows,
  // 0, 7, up to 273 are marked, so m is 40.
  for (int64_t i = 0; i < n; ++i)
    if ((marks[i] = i % 7 == 0)) marked.push_back(i);
  const int64_t m = marked.size();
  std::vector<T> units(n * m);
  // Column k is the unit vector of the k-th marked row, so a solve gives the columns of the
  // inverse that belong to marked rows.
  for (int64_t k = 0; k < m; ++k) units[marked[k] + k * n] = 1;
  const Threads allowed(4);
  PivotingSolver<I, T> s(a, false, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}}, marks);
  Dense<T> schur(m, m), inverse(m, m);
  solver::Array<I> ia, ja;
  solver::Array<T> sparse;
  // The same engine factors twice, once for a sparse and once for a dense Schur complement. Both
  // have to agree bit by bit, and the sparse one has to list all m columns of each row in order.
  ASSERT_EQ(s.engine->factor({.schur_ia = &ia, .schur_ja = &ja, .schur_values = &sparse}), 0);
  ASSERT_EQ(s.engine->factor({.schur = schur.ptr()}), 0);
  for (int64_t i = 0; i < m; ++i)
    for (int64_t j = 0; j < m; ++j) {
      ASSERT_EQ(ja[ia[i] + j], j);
      ASSERT_EQ(sparse[ia[i] + j], schur.data[i * m + j]);
    }
  EXPECT_EQ(s.factor.counts.replaced, 0);
  for (const solver::Op op : {solver::Op::plain, solver::Op::transposed}) {
    const std::vector<T> x = s.solve(units, op);
    EXPECT_LE(a.backward_error(units, x, operator_code(op)), rounding);
    for (int64_t j = 0; j < m; ++j)
      for (int64_t i = 0; i < m; ++i) inverse(i, j) = x[marked[i] + j * n];
    // Read by columns, `schur` is the transpose of S. The plain solve gives the inverse of S, so
    // `schur` is transposed back first. The transposed solve gives the inverse of the transpose,
    // which `schur` matches as it stands.
    Dense<T> one(m, m);
    for (int64_t i = 0; i < m; ++i) one(i, i) = 1;
    // `schur` is by rows
    EXPECT_LT(difference(multiply(test::apply(op == solver::Op::plain ? 'T' : 'N', schur), inverse), one),
              1e5 * std::numeric_limits<real_t<T>>::epsilon());
    // Each stage takes the result of the one before as its right side, so the order forward,
    // diagonal, backward matters.
    std::vector<T> staged = units;
    for (const solver::Stage stage : {solver::Stage::forward, solver::Stage::diagonal, solver::Stage::backward})
      staged = s.solve(staged, op, stage);
    EXPECT_LE(a.backward_error(units, staged, operator_code(op)), rounding);
  }
}

TYPED_TEST(PivotingEngine, CountsThePivotsThatASingularMatrixLacks) {
  PIVOTING_TYPES;
  // Both copies are taken while `zero` still has the values of the grid. The loop below then
  // clears the values but keeps the entries in the pattern.
  SparseSystem<T> zero = general_grid<T>({9, 9}), twin_rows = zero, no_column = zero;
  for (auto& row : zero.rows)
    for (auto& [j, value] : row) value = 0;
  twin_rows.rows[40] = twin_rows.rows[41];
  for (auto& row : no_column.rows) row.erase(17);
  for (const SparseSystem<T>* const a : {&zero, &twin_rows, &no_column})
    for (const bool by_blocks : {false, true}) {
      PivotingSolver<I, T> s(*a, by_blocks);
      ASSERT_EQ(s.engine->factor({}), 0);
      // A singular matrix is no error: `factor` returns 0 and counts the pivots it had to replace.
      // The zero matrix lacks all n, two equal rows or an empty column cost one. The solution then
      // only has to be finite.
      EXPECT_EQ(s.factor.counts.replaced, a == &zero ? a->n() : 1);
      for (const T x : s.solve(random_vector<T>(a->n()))) ASSERT_TRUE(std::isfinite(std::abs(x)));
    }
}

TYPED_TEST(PivotingEngine, SurvivesEachAllocationThatFails) {
  PIVOTING_TYPES;
  const Threads allowed(2);
  auto& switches = *ozr_core_switches();
  for (const bool by_blocks : {false, true}) {
    const SparseSystem<T> a = reducible<T>({1, 40, 1, 50, 3});
    const std::vector<T> b = random_vector<T>(a.n() * 20);
    PivotingSolver<I, T> s(a, by_blocks);
    // What the constructor made is dropped, so that `run` builds it again while allocations fail.
    s.engine = nullptr;
    s.data.irreducible = {};
    ASSERT_TRUE(s.data.take_permutation());  // stays with the analysis
    const int64_t before = switches.live_blocks;
    // Lets the k-th allocation fail for k = 1, 2 and so on. When something is left of the count
    // after a run, the run ended before its k-th allocation, so each has had its turn and the loop
    // stops.
    for (int64_t k = 1, left = 0; left == 0; ++k) {
      std::vector<T> x(b.size());
      // Builds just what is missing. The second call, with the switch off, thus goes on from
      // whatever the failed one left and has to succeed.
      const auto run = [&] {
        if (by_blocks && !s.data.irreducible.count() && !solver::find_irreducible(s.data)) return OZR_SOLVER_NO_MEMORY;
        if (!s.engine) s.engine = solver::make_pivoting_engine<I, T>(s.data);
        if (!s.engine) return OZR_SOLVER_NO_MEMORY;
        return ozr_solver_error(s.engine->factor_and_solve({}, {.nrhs = 20, .b = b.data(), .x = x.data()}));
      };
      switches.fail_allocation = k;
      const int error = run();
      left = std::max<int64_t>(switches.fail_allocation.exchange(0), 0);
      EXPECT_EQ(error, left ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY) << k;
      ASSERT_EQ(run(), OZR_SOLVER_SUCCESS) << k;
      ASSERT_LT(a.backward_error(b, x), rounding) << k;
      // Back to nothing, so that the next k meets the same allocations, and so that the count of
      // live blocks after the loop shows a leak.
      s.engine = nullptr;
      s.data.irreducible = {};
    }
    EXPECT_EQ(switches.live_blocks, before);
  }
}

std::atomic<bool> stop_asked{false};

TYPED_TEST(PivotingEngine, StopsWhenTheProgramAsks) {
  PIVOTING_TYPES;
  const Threads allowed(1);
  PivotingSolver<I, T> s(general_grid<T>({20, 20}), false);
  stop_asked = true;
  EXPECT_EQ(s.engine->factor({}), OZR_SOLVER_STOPPED);
  // The hook at the end serves every test of this program, so the flag has to go back to false.
  // The same engine then has to factor without being made anew.
  stop_asked = false;
  EXPECT_EQ(s.engine->factor({}), 0);
}

}  // namespace
}  // namespace ozr::test

// The hook that the solver calls has to be a global function, outside the namespaces. A result
// other than 0 asks it to stop.
int32_t ozr_serv_progress(const int32_t*, const int32_t*, const char*, size_t) { return ozr::test::stop_asked; }
