// Analysed Gauss-Seidel steps, the calls that borrow their data, and the LU smoother, against their formulas.
#include "sparse_triangular/support.h"

namespace ozr::test {
namespace {

template <class B>
class GaussSeidel : public testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(GaussSeidel, SparseBuilds);

// As stored, the grid has entries without a mirror image: they order tasks too.
TYPED_TEST(GaussSeidel, StepsFollowTheFormula) {
  using T = typename TypeParam::Element;
  const auto grid = uneven_grid<T, typename TypeParam::Index>();
  for (const auto& [count, processor] : {std::pair{1, cpu::many_core}, {3, cpu::avx2}, {8, cpu::many_core}}) {
    const Threads threads(count);
    const Switch cpu(&core::Switches::cpu_class, processor);
    // One handle takes all three fills in turn, so the later analyses meet what the earlier ones
    // left in it.
    Given a(grid);
    for (const auto& [fill, alpha] :
         {std::pair{OZR_SPARSE_LOWER, 1.0}, {OZR_SPARSE_UPPER, 0.0}, {OZR_SPARSE_FULL, -2.0}}) {
      ASSERT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, symmetric(fill)), OZR_SPARSE_SUCCESS);
      // One thread has to walk the schedule alone, more have to walk it as a team. A sweep check
      // passes the road twice, which gives the count of 2 below.
      const Road road(count == 1 ? "sparse.dag.alone" : "sparse.dag.team");
      expect_sweep(a, symmetric(fill), T(alpha));
      EXPECT_EQ(road.runs(), 2);
    }
  }
}

template <class T, class I>
void expect_products(Stored<T, I>& a, ozr_sparse_descriptor d, T beta) {
  const auto x = random_vector<T>(a.dense.rows);
  // With beta zero the old result must not be read: it is filled with NAN, which would spread into
  // y if it were. The loop below skips beta * old for the same reason, since 0 * NAN is NAN.
  const auto old = beta == T(0) ? std::vector<T>(x.size(), T(NAN)) : random_vector<T>(x.size(), 2);
  std::vector<T> expected = times(described(a.dense, d), x), y = old;
  T expected_dot{}, dot{};
  for (size_t i = 0; i < x.size(); ++i) {
    if (beta != T(0)) expected[i] += beta * old[i];
    // The dot product takes the updated y, beta term included, with x conjugated.
    expected_dot += conjugate(x[i]) * expected[i];
  }
  ASSERT_EQ((Sparse<T, I>::mv(OZR_SPARSE_PLAIN, T(1), a.handle, d, x.data(), beta, y.data())), OZR_SPARSE_SUCCESS);
  EXPECT_LT(difference(y, expected), tolerance<T>(10));
  // The second call must start from the same old result, or beta would act on the output of the
  // first.
  y = old;
  ASSERT_EQ((Sparse<T, I>::dotmv(OZR_SPARSE_PLAIN, T(1), a.handle, d, x.data(), beta, y.data(), &dot)),
            OZR_SPARSE_SUCCESS);
  EXPECT_LT(difference(y, expected), tolerance<T>(10));
  EXPECT_LT(std::abs(dot / expected_dot - T(1)), tolerance<T>(50));
}

TYPED_TEST(GaussSeidel, LendsItsDataWhereTheyGiveTheSameResult) {
  using T = typename TypeParam::Element;
  struct Case {
    bool symmetric;
    int fill, products, solves;  // the last two: calls that borrow
  };
  // Three product checks make two calls each, mv and dotmv, so 6 means that all of them borrow;
  // without symmetry 4 of the 6 do. The three solves borrow in both cases. An analysis for the
  // lower fill lends nothing.
  for (const Case c :
       {Case{true, OZR_SPARSE_FULL, 6, 3}, {false, OZR_SPARSE_FULL, 4, 3}, {true, OZR_SPARSE_LOWER, 0, 0}}) {
    const Threads analysing(3);
    Given a(uneven_grid<T, typename TypeParam::Index>(c.symmetric));
    ASSERT_EQ(analyse(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, symmetric(c.fill)), OZR_SPARSE_SUCCESS);
    const Road products("sparse.mv.symgs_data"), solves("sparse.solve.symgs_data");
    for (const int fill : {OZR_SPARSE_LOWER, OZR_SPARSE_UPPER, OZR_SPARSE_FULL})
      expect_solve(a, OZR_SPARSE_PLAIN, symmetric(fill), T(1));
    expect_products(a, symmetric(c.fill), T(0));
    // Replaces the count of 3 used for the analysis, so the last four product calls have to cope
    // with a smaller team than the data were made for.
    const Threads fewer(2);
    expect_products(a, lower, T(1));
    expect_products(a, upper, T(0));
    EXPECT_EQ(products.runs(), c.products);
    EXPECT_EQ(solves.runs(), c.solves);
  }
}

TEST(MixedRequests, ProductsAndSolvesShareTheGeneralForm) {
  const AllThreads all;
  const Threads threads(3);
  for (const auto product :
       {symmetric(OZR_SPARSE_LOWER), {OZR_SPARSE_HERMITIAN, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT}}) {
    Given a(uneven_grid<cdouble, int32_t>());
    // Three requests gather in one handle: a unit lower solve, a product with the mirrored
    // triangle, and a transposed solve with that same descriptor. Complex values make the
    // Hermitian round differ from the symmetric one.
    ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, unit(lower)), OZR_SPARSE_SUCCESS);
    ASSERT_EQ(analyse(a, OZR_SPARSE_MV, OZR_SPARSE_PLAIN, product), OZR_SPARSE_SUCCESS);
    ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, OZR_SPARSE_TRANSPOSE, product), OZR_SPARSE_SUCCESS);
    expect_products(a, product, cdouble(0));
    const Road road("sparse.solve.dag");
    expect_solve(a, OZR_SPARSE_PLAIN, unit(lower));
    expect_solve(a, OZR_SPARSE_TRANSPOSE, product);
    EXPECT_EQ(road.runs(), 2);
  }
}

template <class B>
class LuSmoother : public testing::Test {
  // Declared ahead of threads_, so it is set up first and undone last.
  AllThreads all_;
  Threads threads_{3};
};
using RealBuilds =
    testing::Types<Build<float, int32_t>, Build<double, int32_t>, Build<float, int64_t>, Build<double, int64_t>>;
TYPED_TEST_SUITE(LuSmoother, RealBuilds);

// With F the inverse of E, the change c of x satisfies (1 + F L)(1 + F U) c = F (b - A x).
template <class T, class I>
void expect_smoothing(Stored<T, I>& a, int size) {
  const int64_t n = a.dense.rows;
  // The inverses are random numbers unrelated to the diagonal blocks, so the check depends on the
  // array passed in being the one used.
  const auto b = random_vector<T>(n), start = random_vector<T>(n, 2), inverses = random_vector<T>(n * size, 3);
  std::vector<T> x = start, diagonal(n * size), residual = times(a.dense, start);
  Dense<T> f(n, n), l(n, n), u(n, n);
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j) {
      // Entries outside the diagonal blocks go to l or u. Inside, block follows block, row by row:
      // with size 3, entry (4, 5) lands at 4 * 3 + 2 = 14, which is block 1 from place 9 on, row
      // 1, column 2.
      if (i / size != j / size) (i > j ? l : u)(i, j) = a.dense(i, j);
      else f(i, j) = inverses[i * size + j % size], diagonal[i * size + j % size] = a.dense(i, j);
    }
  ASSERT_EQ((Sparse<T, I>::lu_smoother(OZR_SPARSE_PLAIN, a.handle, general, diagonal.data(), inverses.data(), x.data(),
                                       b.data())),
            OZR_SPARSE_SUCCESS);
  l = multiply(f, l);
  u = multiply(f, u);
  for (int64_t i = 0; i < n; ++i) {
    // F is block diagonal and l and u are zero within those blocks, so the products have a zero
    // diagonal and setting it to 1 adds the identity. It has to follow the multiplications.
    l(i, i) = u(i, i) = 1;
    // From here x holds the change c, and residual, so far A times the start, becomes b - A x.
    x[i] -= start[i];
    residual[i] = b[i] - residual[i];
  }
  EXPECT_LT(difference(times(l, times(u, x)), times(f, residual)), tolerance<T>(20));
}

TYPED_TEST(LuSmoother, FollowsTheFormulaAndLeavesTheArraysAlone) {
  for (const int size : {1, 3, 4, 9}) {
    Stored<typename TypeParam::Element, typename TypeParam::Index> a(
        {.format = OZR_SPARSE_BSR, .block_size = size, .untidy = true}, 15, 15);
    // Kept to show that neither the calls nor the analysis sort the untidy indices in place.
    const auto index = a.index;
    const Road packed("sparse.lu_smoother.packed");
    expect_smoothing(a, size);
    ASSERT_EQ(analyse(a, OZR_SPARSE_LU_SMOOTHER, OZR_SPARSE_PLAIN, general), OZR_SPARSE_SUCCESS);
    expect_smoothing(a, size);
    // Of the two calls, before and after the analysis, one goes packed with blocks of 4, and none
    // with the other sizes.
    EXPECT_EQ(packed.runs(), size == 4);
    EXPECT_EQ(a.index, index);
  }
}

}  // namespace
}  // namespace ozr::test
