// The roads of the solver's product that the entry doesn't take: blocks, and many vectors.
#include "core/solver/threaded/iterative.h"

#include "solver/engines.h"

namespace ozr::test {
namespace {

// Multiplies grid systems by one or three vectors through solver::threaded::product, with block
// sizes 1 and 2, both values of by_rows and each op, and judges the result by its backward error.
template <class B>
struct Product : ::testing::Test {};
TYPED_TEST_SUITE(Product, SparseBuilds);

TYPED_TEST(Product, MultipliesRowsAndBlocksOfEveryType) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  for (const int type : solver_types<T>())
    for (const auto& [size, by_rows] : {std::pair<I, I>{1, 1}, {2, 0}, {2, 1}})
      for (const I op : {0, 1, 2})
        for (const I nrhs : {1, 3}) {
          const SparseSystem<T> a = grid_system<T>(type, {3, 3, 1, 2});
          DirectSolver<I, T> s(a, {{OZR_SOLVER_BLOCKS, size}, {OZR_SOLVER_ZERO_BASED, by_rows}});
          // The solver's indices start at zero when by_rows is 1, so adding by_rows gives product
          // one-based arrays either way.
          for (auto* indices : {&s.ia, &s.ja})
            for (I& index : *indices) index += by_rows;
          const std::vector<I> ja = s.ja;
          s.random_right_sides(nrhs);
          const I control[3] = {};
          solver::threaded::product(solver::threaded::ProductArguments<I, T>{
              &op, &s.n, &nrhs, &s.type, &by_rows, control, s.ia.data(), s.ja.data(), s.values.data(), s.b.data(),
              s.x.data(), nullptr, &size});
          // The check numbers ops 1 and 2 the other way round: (3 - 1) % 3 is 2 and (3 - 2) % 3 is
          // 1.
          EXPECT_LT(a.backward_error(s.x, s.b, (3 - op) % 3), 4) << type << ' ' << size << by_rows << op << nrhs;
          EXPECT_EQ(s.ja, ja);
        }
}

}  // namespace
}  // namespace ozr::test
