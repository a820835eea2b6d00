// The drivers of a solve, called directly on made-up factors.
#include "solver_solve/made_factor.h"
#include "support/run.h"

namespace ozr::test {
namespace {

namespace word = solver::threaded::solve_word;

constexpr Op all_ops[] = {Op::plain, Op::transposed, Op::conjugate_transposed};
constexpr Storage all_storages[] = {Storage::scalar, Storage::bsr, Storage::vbsr};
const std::vector<Stage> at_once{Stage::all}, in_stages{Stage::forward, Stage::diagonal, Stage::backward};

// More than 2000 rows, with panels that groups of threads share.
FactorShape large(int domains, Storage storage = Storage::scalar) {
  // The widths that the shape starts with stay, and each domain gets its share of about 2000
  // columns in panels of 6. For four domains that's 333 / 4 = 83 panels or 498 columns, to which
  // the nodes above add 313 in all.
  FactorShape shape{storage, domains};
  shape.domain_widths.insert(shape.domain_widths.end(), 2000 / 6 / domains, 6);
  shape.node_widths = {3, 140, 80, 90};
  return shape;
}

// The matrix type whose factor has this form: with a U it's general, without a D definite. Whether
// it's Hermitian makes a difference for complex numbers alone.
template <class T>
int type_of(Method method) {
  if (method.has_u()) return is_complex<T> ? OZR_SOLVER_COMPLEX_GENERAL : OZR_SOLVER_REAL_GENERAL;
  if (!method.has_d()) return is_complex<T> ? OZR_SOLVER_COMPLEX_DEFINITE : OZR_SOLVER_REAL_DEFINITE;
  if (!is_complex<T>) return OZR_SOLVER_REAL_SYMMETRIC;
  return method.hermitian ? OZR_SOLVER_COMPLEX_HERMITIAN : OZR_SOLVER_COMPLEX_SYMMETRIC;
}

#define TRACE(factor)                                                                                                  \
  SCOPED_TRACE(::testing::Message() << "kind " << int(factor.method.kind) << ", Hermitian " << factor.method.hermitian \
                                    << ", storage " << int(factor.storage) << ", domains " << factor.domains)

template <class B>
struct SolveDrivers : ::testing::Test {};
TYPED_TEST_SUITE(SolveDrivers, SparseBuilds);

TYPED_TEST(SolveDrivers, SolveEveryKindOperatorAndStorageAtOnceAndInStages) {
  using T = typename TypeParam::Element;
  const Threads threads(2);
  for (const Method method : all_methods<T>())
    for (const Storage storage : all_storages) {
      MadeFactor<typename TypeParam::Index, T> f(method, {storage});
      TRACE(f);
      for (const Op op : all_ops) {
        // One thread has enough right sides for matrix products, the other one less.
        const std::vector<T> many = random_vector<T>((is_complex<T> ? 7 : 31) * f.rows), b = f.times(many, op);
        // `many` is the known solution and `b` its product with the made factor. On two threads 31
        // columns split into 16 and 15, and 7 complex ones into 4 and 3, so each pass takes both
        // ways.
        const std::vector<T> one(many.begin(), many.begin() + f.rows);
        for (const auto& stages : {at_once, in_stages}) {
          // The drivers get different numbers of columns: all of them by columns, one through the
          // tree and two through the dispatcher.
          std::vector<T> by_columns = b, by_tree(b.begin(), b.begin() + f.rows),
                         dispatched(b.begin(), b.begin() + 2 * f.rows);
          auto control = f.control(type_of<T>(method));
          for (const Stage stage : stages) {
            EXPECT_EQ(f.solve_columns(by_columns, op, stage, 2), 0);
            EXPECT_EQ(f.solve_tree(by_tree, op, stage), 0);
            control[word::op] = int(op);
            control[word::stage] = int(stage);
            // The dispatcher reads one array and writes another, so the result of a stage is
            // copied to become the input of the next. The other two drivers work in place.
            std::vector<T> from = dispatched;
            f.dispatch(control, from, dispatched);
          }
          EXPECT_LT(difference(by_columns, many), tolerance<T>(4)) << int(op) << ' ' << stages.size();
          EXPECT_LT(difference(by_tree, one), tolerance<T>(4)) << int(op) << ' ' << stages.size();
          EXPECT_LT(difference(dispatched, {many.begin(), many.begin() + 2 * f.rows}), tolerance<T>(4)) << int(op);
        }
      }
    }
}

TEST(SolveStages, LeaveRowsInNaturalOrder) {
  MadeFactor<int32_t, double> f({Kind::diagonal}, {});
  const std::vector<double> pivots = f.pivot_of_rows();
  // Two columns, each equal to the pivots in the natural order of the rows. The diagonal stage
  // divides each entry by its own pivot and gives exactly 1; rows in any other order would give
  // other quotients.
  std::vector<double> x = pivots;
  x.insert(x.end(), pivots.begin(), pivots.end());
  ASSERT_EQ(f.solve_columns(x, Op::plain, Stage::diagonal, 1), 0);
  EXPECT_EQ(x, std::vector<double>(2 * f.rows, 1));
}

TEST(SolveByColumns, TakesMoreRightSidesThanOneProductWithAShortTeam) {
  MadeFactor<int64_t, cdouble> f({Kind::lu}, {});
  const auto x = random_vector<cdouble>(199 * f.rows);
  auto b = f.times(x, Op::conjugate_transposed);
  // The call asks for three threads and gets at most two, so the 199 columns have to be shared out
  // by the team that really came.
  const Switch limit(&core::Switches::team_limit, 2);
  ASSERT_EQ(f.solve_columns(b, Op::conjugate_transposed, Stage::all, 3), 0);
  EXPECT_LT(difference(b, x), tolerance<double>(4));
}

TEST(SolveByTree, GivesTheResultOfOneThreadWithAnyTeam) {
  const Threads threads(8);
  for (const auto& [domains, kind] : {std::pair{1, Kind::lu},
                                      {2, Kind::diagonal},
                                      {4, Kind::cholesky},
                                      {6, Kind::cholesky},
                                      {8, Kind::bunch_kaufman},
                                      {4, Kind::lu}}) {
    MadeFactor<int32_t, double> f({kind}, large(domains));
    TRACE(f);
    const auto x = random_vector<double>(f.rows);
    auto b = f.times(x);
    auto control = f.control(type_of<double>(f.method));
    std::vector<double> found, again;
    if (domains == 1) std::ranges::copy(std::array{1, f.supernodes - 1, f.supernodes, f.supernodes}, f.tree.begin());
    for (const int granted : {0, 5, 2, 1}) {
      const Switch limit(&core::Switches::team_limit, granted);
      const Road by_tree("solver.solve.tl");
      f.dispatch(control, b, found);
      // The dispatcher takes the road through the tree only when there's more than one domain.
      EXPECT_EQ(by_tree.runs(), domains > 1);
      EXPECT_LT(difference(found, x), tolerance<double>(4)) << granted;
      for (int repeat = 0; repeat < 3; ++repeat) {
        again = b;
        // The first round goes stage by stage and the other two at once. Each has to give the same
        // bits as the dispatcher did with this limit.
        for (const Stage stage : repeat ? at_once : in_stages) ASSERT_EQ(f.solve_tree(again, Op::plain, stage), 0);
        EXPECT_EQ(again, found) << granted;
      }
    }
    // Any one of these entries is enough to send the dispatcher down the road without a tree,
    // fewer threads than domains among them. The rest of the control words stay as they were.
    for (const auto& [place, value] :
         {std::pair{word::no_tree, 1}, {word::one_thread, 2}, {word::threads, domains - 1}}) {
      const Road alone("solver.solve.ll");
      auto changed = control;
      changed[place] = value;
      f.dispatch(changed, b, found);
      EXPECT_EQ(alone.runs(), 1) << place;
      EXPECT_LT(difference(found, x), tolerance<double>(4)) << place;
    }
  }
}

TEST(SolveByTree, TakesTheDomainsFromATableOfTheCaller) {
  const Threads threads(4);
  MadeFactor<int64_t, cfloat> f({Kind::bunch_kaufman, true}, {Storage::vbsr, 4, {2, 7}, {60, 50, 60}});
  const auto x = random_vector<cfloat>(f.rows);
  auto b = f.times(x, Op::transposed);
  const auto by_thread = f.tree.begin() + solver::TreeTable<int64_t>::by_thread;
  const std::vector<int64_t> table(by_thread, f.tree.end());
  // Spoils an entry for each thread in the factor's own table, after a copy was made. A right
  // solution then shows that the table passed in was the one used.
  for (int t = 0; t < 4; ++t) by_thread[6 * t + 1] = 0;
  ASSERT_EQ(f.solve_tree(b, Op::transposed, Stage::all, table.data()), 0);
  EXPECT_LT(difference(b, x), tolerance<float>(4));
  // The solve uses the marks as working space and has to leave each of them at -1 for the next
  // one.
  EXPECT_EQ(f.marks, std::vector<int64_t>(f.supernodes, -1));
}

TEST(SolveDispatcher, ScalesOnceAlsoInStages) {
  struct Case {
    Kind kind;
    Op op;
    std::vector<Stage> stages;
  };
  const std::vector<Stage> without_d{Stage::forward, Stage::backward};
  for (const Case& c : {Case{Kind::lu, Op::plain, at_once},
                        {Kind::lu, Op::transposed, without_d},
                        {Kind::cholesky, Op::plain, without_d},
                        {Kind::bunch_kaufman, Op::plain, in_stages}}) {
    MadeFactor<int32_t, double> f({c.kind}, {Storage::bsr});
    const int64_t n = f.rows;
    std::vector<double> scales(2 * n);
    std::vector<int32_t> q(n);
    // Column scales run 1, 2, 3, row scales 1 to 5 and lie n further on. The permutation counts
    // from 1 and moves each row one on: q[0] is 2 and the last entry is 1.
    for (int64_t i = 0; i < n; ++i) scales[i] = 1 + i % 3, scales[n + i] = 1 + i % 5, q[i] = (i + 1) % n + 1;
    // The factor is that of Dr Q A Dc, with Dr by the rows of A.
    const auto outer = [&](std::vector<double> v, bool by_rows, bool divide) {
      std::vector<double> result(n);
      for (int64_t i = 0; i < n; ++i) {
        const int64_t row = by_rows ? q[i] - 1 : i;
        result[row] = v[i] * std::pow(scales[by_rows ? n + row : row], divide ? -1 : 1);
      }
      return result;
    };
    const bool general = c.kind == Kind::lu, plain = c.op == Op::plain;
    // A plain solve of a general matrix has its solution by columns and its right side by rows; a
    // transposed one has them the other way round. The symmetric kinds use the column scales on
    // both sides and no permutation.
    const auto inner = random_vector<double>(n), x = outer(inner, general && !plain, false);
    auto b = outer(f.times(inner, c.op), general && plain, true);
    auto control = f.control(type_of<double>(f.method));
    // With `into_b` each stage leaves its result in `b`, where the next one finds it. Scaling has
    // to happen once over all stages, not once in each.
    control[word::scaling] = control[word::into_b] = 1;
    control[word::op] = int(c.op);
    std::vector<double> scratch;
    for (const Stage stage : c.stages) {
      control[word::stage] = int(stage);
      f.dispatch(control, b, scratch, q.data(), scales.data());
    }
    EXPECT_LT(difference(b, x), tolerance<double>(4)) << int(c.kind) << ' ' << int(c.op);
  }
}

TEST(SolveErrors, ReportEachAllocationThatFails) {
  const Threads threads(2);
  MadeFactor<int32_t, double> f({Kind::lu}, {Storage::bsr});
  auto b = random_vector<double>(f.rows), x = b;
  const auto failing = [](int64_t k) { return Switch(&core::Switches::fail_allocation, k); };
  // None of the failed solves may touch `x`, which is compared with `b` after them.
  for (const int64_t k : {1, 2, 3}) {
    const auto fails = failing(k);
    EXPECT_EQ(f.solve_tree(x, Op::plain, Stage::all), solver::threaded::solve_without_memory);
  }
  {
    const auto fails = failing(1);
    EXPECT_EQ(f.solve_columns(x, Op::plain, Stage::all, 1), solver::threaded::solve_without_memory);
  }
  EXPECT_EQ(x, b);
  // The dispatcher has no result to return and reports through its control words. A failure of the
  // first or second allocation sets both, while the run with k = 3 has to end without an error.
  for (const int64_t k : {1, 2, 3}) {
    auto control = f.control(OZR_SOLVER_REAL_GENERAL);
    const auto fails = failing(k);
    f.dispatch(control, b, x);
    EXPECT_EQ(control[word::failed], k < 3);
    EXPECT_EQ(control[word::error], k < 3 ? -1 : 0);
  }
}

}  // namespace
}  // namespace ozr::test
