// The engine with delayed pivots, driven by itself: on matrices whose diagonal is of no use, and on singular ones.
#include <functional>

#include "solver/engines.h"

namespace ozr::test {
namespace {

// An analysis without a matching, so that B is the matrix itself, and the engine on it.
template <class I, class T>
struct PivotingSolver {
  DirectSolver<I, T> entry;
  solver::SolverData<I>& data;
  solver::Factor<I> factor;
  solver::EnginePointer<I, T> engine;

  explicit PivotingSolver(const SparseSystem<T>& a, const SolverParams& params = {}, const std::vector<int>& marks = {})
      : entry(a, with_no_matching(params)), data(analyse(marks)) {
    data.factor = &factor;
    set_values(a);
    engine = solver::make_pivoting_engine<I, T>(data);
  }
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
    std::vector<T> x(b.size(), T(NAN));
    const int error = engine->solve({op, stage, int64_t(b.size()) / data.order, b.data(), x.data()});
    EXPECT_EQ(error, 0);
    return x;
  }

 private:
  static SolverParams with_no_matching(SolverParams params) {
    params.push_back({OZR_SOLVER_MATCHING, -1});
    return params;
  }
  solver::SolverData<I>& analyse(const std::vector<int>& marks) {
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

TYPED_TEST(PivotingEngine, SolvesWhatHasNoDiagonalOnAnyTeam) {
  PIVOTING_TYPES;
  const SparseSystem<T> systems[] = {general_grid<T>({2, 1}), general_grid<T>({30, 20}), saddle_point<T>(16),
                                     rotated(general_grid<T>({20, 9})), rotated(general_grid<T>({7, 7, 7, 2}))};
  for (const SparseSystem<T>& a : systems) {
    std::vector<T> first[3][2];
    for (const int threads : {1, 2, 4, 7}) {
      SCOPED_TRACE(::testing::Message() << "system " << &a - systems << ", " << threads << " threads");
      const Threads allowed(threads);
      PivotingSolver<I, T> s(a);
      ASSERT_EQ(s.engine->factor({}), 0);
      EXPECT_EQ(s.factor.counts.replaced, 0);
      for (const solver::Op op : {solver::Op::plain, solver::Op::transposed, solver::Op::conjugate_transposed})
        for (const int64_t nrhs : {1, 70}) {
          const std::vector<T> b = random_vector<T>(a.n() * nrhs), x = s.solve(b, op);
          EXPECT_LE(a.backward_error(b, x, operator_code(op)), rounding);
          std::vector<T>& expected = first[int(op)][nrhs > 1];
          if (threads == 1) expected = x;
          else EXPECT_EQ(x, expected);
        }
    }
  }
}

}  // namespace
}  // namespace ozr::test
