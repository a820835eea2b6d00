// What requests leave on a handle: the newest one and the settings of the moment count, copies follow new values, and
// nothing piles up.
#include "sparse_triangular/support.h"

namespace ozr::test {
namespace {

using S = Sparse<double, int32_t>;
using Matrix = Stored<double, int32_t>;
constexpr int plain = OZR_SPARSE_PLAIN, turned = OZR_SPARSE_TRANSPOSE;

TEST(Plans, TheNewestRequestAndSettingsCount) {
  const AllThreads all;
  Given a(uneven_grid<double, int32_t>());
  // The steps share one handle, so their order matters. Zero calls means no new request: step 2
  // runs on a team because the 1000 calls of step 1 still stand, though step 1 itself had one
  // thread and stayed sequential. Step 4 has one thread again but now goes through the dag alone,
  // and step 5 gives the dag up to save memory.
  const struct {
    int calls, threads, hint;
    const char* road;
  } steps[] = {{1, 2, OZR_SPARSE_ALLOW_COPIES, "sparse.solve.sequential"},
               {1000, 1, OZR_SPARSE_ALLOW_COPIES, "sparse.solve.sequential"},
               {0, 2, OZR_SPARSE_ALLOW_COPIES, "sparse.dag.team"},
               {0, 3, OZR_SPARSE_ALLOW_COPIES, "sparse.dag.team"},
               {0, 1, OZR_SPARSE_ALLOW_COPIES, "sparse.dag.alone"},
               {1000, 3, OZR_SPARSE_SAVE_MEMORY, "sparse.solve.sequential"},
               {1000, 3, OZR_SPARSE_ALLOW_COPIES, "sparse.dag.team"}};
  for (const auto& s : steps) {
    SCOPED_TRACE(&s - steps);
    const Threads threads(s.threads);
    S::set_memory_hint(a.handle, s.hint);
    if (s.calls) S::request(a.handle, OZR_SPARSE_TRSV, plain, lower, 0, s.calls);
    ASSERT_EQ(S::optimize(a.handle), 0);
    // Made after optimize, so that the count is about the solve.
    const Road road(s.road);
    expect_solve(a, plain, lower);
    EXPECT_EQ(road.runs(), 1);
  }
}

// One call of each kind that copies can serve.
struct Step {
  int kind, op;
  ozr_sparse_descriptor d;
  // calls goes into the request and may be a force constant in place of a count. run() reads
  // neither field; the tests use them to build and prepare the handle.
  int calls = 100, format = OZR_SPARSE_CSR;

  std::vector<double> run(S::Matrix* a, int n) const {
    // The vectors are drawn with the same seeds on every run, so two handles get equal input, and
    // y starts equal even for calls that read it. Blocks of size 4 need 4 * n numbers: n = 60
    // gives 15 blocks of 16, which is 240.
    const auto x = random_vector<double>(n), blocks = random_vector<double>(4 * n, 2);
    std::vector<double> y = random_vector<double>(n, 3);
    switch (kind) {
      case OZR_SPARSE_MV: S::mv(op, 1, a, d, x.data(), 0, y.data()); break;
      case OZR_SPARSE_MM: S::mm(op, 1, a, d, OZR_SPARSE_BY_ROWS, x.data(), 1, 1, 0, y.data(), 1); break;
      case OZR_SPARSE_TRSV: S::trsv(op, 1, a, d, x.data(), y.data()); break;
      case OZR_SPARSE_TRSM: S::trsm(op, 1, a, d, OZR_SPARSE_BY_COLUMNS, x.data(), 1, n, y.data(), n); break;
      case OZR_SPARSE_SYMGS: S::symgs(op, a, d, 1, x.data(), y.data()); break;
      default: S::lu_smoother(op, a, d, blocks.data(), blocks.data(), y.data(), x.data());
    }
    return y;
  }
};

TEST(Plans, CopiesFollowNewValuesAtTheNextOptimize) {
  const AllThreads all;
  const Threads threads(2);
  const Step steps[] = {{OZR_SPARSE_MV, plain, general, OZR_SPARSE_CALLS_FORCE_ESB},
                        {OZR_SPARSE_MV, turned, general, OZR_SPARSE_CALLS_FORCE_DIA},
                        {OZR_SPARSE_MM, plain, symmetric(OZR_SPARSE_UPPER)},
                        {OZR_SPARSE_TRSV, plain, lower},
                        {OZR_SPARSE_TRSV, turned, lower, 1},
                        {OZR_SPARSE_SYMGS, plain, symmetric(OZR_SPARSE_FULL)},
                        {OZR_SPARSE_TRSV, plain, lower, 100, OZR_SPARSE_BSR},
                        {OZR_SPARSE_LU_SMOOTHER, plain, general, 100, OZR_SPARSE_BSR}};
  for (const Step& s : steps)
    for (const bool untidy : {false, true}) {
      SCOPED_TRACE(testing::Message() << "step " << &s - steps << (untidy ? ", untidy" : ""));
      // The order is 60 in both formats: 60 rows of single numbers, or 15 block rows of size 4.
      const Storage how{.format = s.format, .block_size = s.format == OZR_SPARSE_BSR ? 4 : 1, .untidy = untidy};
      Matrix a(how, 60 / how.block_size, 60 / how.block_size), fresh(how, 60 / how.block_size, 60 / how.block_size);
      const auto request = [&] { S::request(a.handle, s.kind, s.op, s.d, OZR_SPARSE_BY_ROWS, s.calls); };
      request();
      ASSERT_EQ(S::optimize(a.handle), 0);
      // The first round changes values and optimizes without a new request, so the earlier one has
      // to be enough. The second asks again and also sorts both handles. Every third value grows
      // by 1.25 and the others by factor, so a stale copy differs by more than a common scale.
      for (const double factor : {1.5, 2.0}) {
        for (Matrix* m : {&a, &fresh})
          for (size_t k = 0; k < m->values.size(); ++k) m->values[k] *= k % 3 ? factor : 1.25;
        if (factor == 2) {
          request();
          for (Matrix* m : {&a, &fresh}) S::order(m->handle);  // copies may have been made of unsorted rows
        }
        ASSERT_EQ(S::optimize(a.handle), 0);
        EXPECT_LT(difference(s.run(a.handle, 60), s.run(fresh.handle, 60)), 1e-11);
      }
    }
}

TEST(Plans, SchedulesAreKeptForAnyNewValues) {
  const AllThreads all;
  using Change = double (*)(int64_t row, int64_t column);
  // The number of threads decides whether schedules are made again, not the values: two at the
  // first step, none while there are still two threads, two more for three threads, then none. The
  // zeros of the second step stay off the diagonal, so the solves remain possible.
  const struct {
    Change factor;
    int threads, schedules;  // the second: how many are made
  } steps[] = {{[](int64_t, int64_t) { return 1.0; }, 2, 2},
               {[](int64_t i, int64_t j) { return i != j && (i + j) % 3 == 0 ? 0.0 : 1.0; }, 2, 0},
               {[](int64_t i, int64_t j) { return i > j ? 0.5 : 1.5; }, 2, 0},  // no longer symmetric
               {[](int64_t i, int64_t j) { return 2.0 + (i + j) % 2; }, 3, 2},
               {[](int64_t, int64_t) { return 1.0; }, 3, 0}};
  const auto full = symmetric(OZR_SPARSE_FULL);
  // Requests go out for SYMGS, the turned lower solve and the unit lower solve, and two schedules
  // serve these three. The other two calls run without a request and must be right as well.
  const Step calls[] = {{OZR_SPARSE_SYMGS, plain, full},
                        {OZR_SPARSE_MV, plain, full},
                        {OZR_SPARSE_TRSV, plain, upper},
                        {OZR_SPARSE_TRSV, turned, lower},
                        {OZR_SPARSE_TRSV, plain, unit(lower)}};
  for (const auto processor : {cpu::avx2, cpu::many_core}) {
    const Switch cpu(&core::Switches::cpu_class, processor);
    const auto grid = uneven_grid<double, int32_t>(true);
    const int n = grid.rows;
    Given a(grid), fresh(grid);
    // Factors apply to these first values, so the changes of the steps do not multiply up.
    const std::vector<double> before = a.values;
    for (const Step& call : {calls[0], calls[3], calls[4]}) S::request(a.handle, call.kind, call.op, call.d, 0, 100);
    const auto take = [&](Change factor) {
      // i counts from 0 but the arrays count from 1, hence the - 1 on bounds and columns.
      for (int64_t i = 0; i < n; ++i)
        for (int64_t k = a.start[i] - 1; k < a.end[i] - 1; ++k)
          a.values[k] = fresh.values[k] = before[k] * factor(i, a.index[k] - 1);
    };
    for (const auto& s : steps) {
      SCOPED_TRACE(&s - steps);
      const Threads threads(s.threads);
      take(s.factor);
      // Made before optimize, since here the building of schedules is what is counted.
      const Road made("sparse.dag.made");
      ASSERT_EQ(S::optimize(a.handle), 0);
      EXPECT_EQ(made.runs(), s.schedules);
      for (const Step& call : calls) EXPECT_LT(difference(call.run(a.handle, n), call.run(fresh.handle, n)), 1e-13);
    }
    // One zero on the diagonal makes optimize refuse the values. The calls compared after that are
    // the product and the unit solve, because neither divides by the diagonal.
    take([](int64_t i, int64_t j) { return i == 7 && j == 7 ? 0.0 : 1.0; });
    EXPECT_EQ(S::optimize(a.handle), OZR_SPARSE_INVALID_VALUE);
    for (const Step& call : {calls[1], calls[4]})
      EXPECT_LT(difference(call.run(a.handle, n), call.run(fresh.handle, n)), 1e-13);
  }
}

// The caller may change his values and call before the next optimize.
TEST(Plans, ACallTakesOldValuesOrNewOnesNeverBoth) {
  const AllThreads all;
  const struct {
    int kind;
    Storage how;
    int calls = 100;
  } cases[] = {{OZR_SPARSE_MV, {}, OZR_SPARSE_CALLS_FORCE_ESB},
               {OZR_SPARSE_MV, {}, OZR_SPARSE_CALLS_FORCE_DIA},
               {OZR_SPARSE_LU_SMOOTHER, {.format = OZR_SPARSE_BSR, .block_size = 4}},
               {OZR_SPARSE_TRSV, {}},
               {OZR_SPARSE_SYMGS, {}},
               {OZR_SPARSE_TRSV, {.format = OZR_SPARSE_BSR, .block_size = 3}},
               {OZR_SPARSE_TRSV, {.format = OZR_SPARSE_BSR, .base = 1, .block_size = 10}},
               {OZR_SPARSE_TRSM, {.format = OZR_SPARSE_BSR, .base = 1, .block_size = 4}}};
  for (const auto& [kind, how, calls] : cases)
    for (const int threads : {1, 3})
      for (const int op : {plain, turned})
        for (const auto d : descriptors()) {
          SCOPED_TRACE(testing::Message() << kind << ' ' << how.block_size << ' ' << threads << ' ' << op << ' '
                                          << d.type << ' ' << d.fill << ' ' << d.diagonal);
          const Threads allowed(threads);
          const Step call{kind, op, d};
          // The block sizes 1, 3, 4 and 10 all divide 60, so run() can use the same vector length
          // for every case.
          Matrix a(how, 60 / how.block_size, 60 / how.block_size), b(how, 60 / how.block_size, 60 / how.block_size);
          analyse(a, kind, op, d, calls);
          const auto before = call.run(a.handle, 60);
          for (Matrix* m : {&a, &b})
            for (size_t k = 0; k < m->values.size(); ++k) m->values[k] *= 1.25 + k % 3;
          analyse(b, kind, op, d, calls);
          // a was analysed with the old values and is called with the new ones without an
          // optimize, while b was analysed after the change. A result mixed from both would differ
          // from before and from the answer of b, so even the smaller difference would break the
          // bound.
          const auto now = call.run(a.handle, 60);
          EXPECT_LT(std::min(difference(now, before), difference(now, call.run(b.handle, 60))), 1e-12);
        }
}

TEST(Plans, CopiesGetNewValuesOnlyForEnoughCalls) {
  for (const int calls : {3, 100}) {
    Matrix a({}, 60, 60), fresh({}, 60, 60);
    const Step step{OZR_SPARSE_SYMGS, plain, symmetric(OZR_SPARSE_FULL)};
    ASSERT_EQ(analyse(a, step.kind, step.op, step.d, calls), 0);
    for (Matrix* m : {&a, &fresh})
      for (size_t k = 0; k < m->values.size(); ++k) m->values[k] *= 1.25 + k % 3;
    ASSERT_EQ(S::optimize(a.handle), 0);
    const Road road("sparse.symgs.dag");
    EXPECT_LT(difference(step.run(a.handle, 60), step.run(fresh.handle, 60)), 1e-13);
    // The bool compares as a number: 100 calls must take this road once, and 3 calls not at all.
    // The answer above has to be right either way.
    EXPECT_EQ(road.runs(), calls == 100);
  }
}

TEST(Plans, KeepNothingThatNoCallCanUse) {
  const AllThreads all;
  const Threads threads(2);
  const auto& live = ozr_core_switches()->live_blocks;
  Stored<cdouble, int32_t> a({.untidy = true}, 40, 40), blocks({.format = OZR_SPARSE_BSR, .block_size = 3}, 9, 9);
  const auto ask = [&](auto& m, int kind, int op, ozr_sparse_descriptor d, int calls = 100) {
    ASSERT_EQ(analyse(m, kind, op, d, calls), 0);
  };
  const int64_t before = live;
  // These six requests are accepted with 100 calls each, yet the number of live blocks must not
  // move.
  ask(a, OZR_SPARSE_TRSV, OZR_SPARSE_CONJUGATE_TRANSPOSE, lower);
  ask(a, OZR_SPARSE_TRSM, turned, lower);
  ask(a, OZR_SPARSE_MM, turned, lower);
  ask(a, OZR_SPARSE_SYMGS, plain, unit(symmetric(OZR_SPARSE_LOWER)));
  ask(blocks, OZR_SPARSE_TRSM, turned, lower);
  ask(blocks, OZR_SPARSE_LU_SMOOTHER, plain, general);
  EXPECT_EQ(live, before);

  ask(a, OZR_SPARSE_MV, turned, general, OZR_SPARSE_CALLS_FORCE_ESB);
  const int64_t one = live;
  // The formats alternate and the loop ends at k = 9 with ESB, the format that was counted just
  // before. An equal count therefore means that replaced copies were freed.
  for (int k = 0; k < 10; ++k)
    ask(a, OZR_SPARSE_MV, turned, general, k % 2 ? OZR_SPARSE_CALLS_FORCE_ESB : OZR_SPARSE_CALLS_FORCE_DIA);
  EXPECT_EQ(live, one);
}

}  // namespace
}  // namespace ozr::test
