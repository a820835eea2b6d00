// Gather and scatter, in both ways to share the work.
#include "core/solver/threaded/permute.h"

#include <numeric>

#include "ozr/solver.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using namespace solver::threaded;

// Checks gathering and scattering of permuted, scaled rows against a plain loop over the same
// rule. Each case names the arguments and the rule that they should lead to, one for gathering and
// one for scattering. Both ways to share the work run on the same random data, and scattering is
// tried with each value of into_b. Results are compared exactly, so a division may not become a
// product with the reciprocal.
template <class B>
struct Permute : ::testing::Test {};
TYPED_TEST_SUITE(Permute, SparseBuilds);

TYPED_TEST(Permute, MovesAndScalesRows) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const I n = 13000, nrhs = 3, most_threads = 2;
  std::vector<I> perm(n);
  std::iota(perm.begin(), perm.end(), 1);
  std::vector<I> q = perm;
  std::mt19937_64 generator(1);
  std::ranges::shuffle(perm, generator);
  std::ranges::shuffle(q, generator);
  const auto scales = random_vector<real_t<T>>(2 * n, 2);
  const auto from = random_vector<T>(n * nrhs, 3), before = random_vector<T>(n * nrhs, 4);

  // The order counts: the rules from multiplies_by_q on are those that go through q.
  enum Rule { copies, multiplies, divides, multiplies_by_q, divides_by_q };
  struct Case {
    I type, scaling, divide, transpose, first_row;
    Rule gather, scatter;
  };
  // Without scaling, divide has no effect. A first row above 1 leaves earlier rows alone, and n +
  // 1 leaves nothing to move.
  for (const Case c : {Case{11, 0, 1, 0, 1, copies, copies},
                       {-2, 1, 0, 1, 1, multiplies, multiplies},
                       {6, 2, -1, 0, 5, divides, divides},
                       {11, 1, 0, 0, 1, multiplies_by_q, multiplies},
                       {13, 1, 1, 2, 1, multiplies, divides_by_q},
                       {11, 1, 0, 1, 9, multiplies, multiplies_by_q},
                       {2, 0, 0, 0, n + 1, copies, copies}}) {
    SCOPED_TRACE(::testing::Message() << "type " << c.type << ", first row " << c.first_row);
    const auto expected = [&](Rule rule, bool gathers, std::vector<T> to) {
      for (int64_t first = 0; first < n * nrhs; first += n)
        for (I i = c.first_row - 1; i < n; ++i) {
          const bool by_q = rule >= multiplies_by_q;
          // q is applied after perm, and its scales are the second half of the array.
          const I row = by_q ? q[perm[i] - 1] - 1 : perm[i] - 1;
          const T value = from[first + (gathers ? row : i)];
          const real_t<T> scale = rule == copies ? 1 : scales[by_q ? n + row : row];
          to[first + (gathers ? i : row)] = rule == divides || rule == divides_by_q ? value / scale : value * scale;
        }
      return to;
    };
    for (const bool by_rows : {false, true}) {
      I threads = 4;
      std::vector<T> x = before;
      const GatherArguments<I, T> g{&threads,    &n,           &c.type,     &nrhs,         x.data(),
                                    from.data(), perm.data(),  q.data(),    scales.data(), &c.scaling,
                                    &c.divide,   &c.first_row, &c.transpose};
      by_rows ? gather_by_rows(g) : gather_by_columns(g);
      EXPECT_TRUE(x == expected(c.gather, true, before)) << by_rows;

      for (const I into_b : {0, 1, 2}) {
        // Sharing by columns takes a work column for each thread, by rows a single one for all.
        std::vector<T> b = before, work(n * (by_rows ? 1 : most_threads));
        x = from;
        const ScatterArguments<I, T> s{&into_b,    &threads,    &n,           &c.type,       &nrhs,    x.data(),
                                       b.data(),   work.data(), perm.data(),  scales.data(), q.data(), &most_threads,
                                       &c.scaling, &c.divide,   &c.first_row, &c.transpose};
        by_rows ? scatter_by_rows(s) : scatter_by_columns(s);
        // With 0 the result replaces x, with 1 it goes to b, and with 2 neither changes.
        EXPECT_TRUE(x == (into_b == 0 ? expected(c.scatter, false, from) : from)) << by_rows << into_b;
        EXPECT_TRUE(b == (into_b == 1 ? expected(c.scatter, false, before) : before)) << by_rows << into_b;
        // By columns, the scatter lowers the caller's thread count from 4 to the most allowed.
        EXPECT_EQ(threads, by_rows ? 4 : most_threads);
      }
    }
  }
}

}  // namespace
}  // namespace ozr::test
