// The factor drivers and their kernels on structures made by hand.
#include "solver_factor/made_problem.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
std::vector<Method> methods() {
  std::vector<Method> all{{Kind::cholesky, is_complex<T>}, {Kind::diagonal}, {Kind::bunch_kaufman}, {Kind::lu}};
  if (is_complex<T>) all.insert(all.end(), {{Kind::diagonal, true}, {Kind::bunch_kaufman, true}});
  return all;
}

// Each kind has to interchange. Blocks outside the diagonal ones are small, since no pivot can be taken there.
template <class T>
auto entries_for(Method method) {
  return [method, generator = std::mt19937_64(3)](int64_t i, int64_t j) mutable {
    const T x = random_value<T>(generator);
    if (method.kind == Kind::cholesky) return i == j ? T(4) : x * real_t<T>(0.05);
    if (method.kind == Kind::diagonal) return i != j ? x * real_t<T>(0.1) : T(i % 4 == 0 ? 0.01 : i % 2 ? 3 : -3);
    return x;
  };
}

template <class B>
class FactorDrivers : public ::testing::Test {};
using Builds =
    ::testing::Types<Build<float, int32_t>, Build<double, int64_t>, Build<cfloat, int64_t>, Build<cdouble, int32_t>>;
TYPED_TEST_SUITE(FactorDrivers, Builds);

TYPED_TEST(FactorDrivers, FactorEveryKindFromEveryInput) {
  using T = typename TypeParam::Element;
  using enum Storage;
  using enum Given;
  const Shape shapes[] = {{1, 1},
                          {3, 2},
                          {7, 17},
                          {33, 70},
                          {101, 37},
                          {5, 7, scalar, scaled},
                          {2, 12, bsr, blocks_by_rows},
                          {5, 3, bsr, blocks_by_columns},
                          {9, 22, vbsr, scalars},
                          {4, 5, vbsr, blocks_by_columns}};
  for (const Method method : methods<T>())
    for (const Shape& shape : shapes) {
      if (method.kind == Kind::cholesky && shape.given == scaled) continue;
      if (method.has_u() && shape.storage == vbsr && shape.given != scalars) continue;
      SCOPED_TRACE(testing::Message() << "kind " << int(method.kind) << method.hermitian << ", shape "
                                      << &shape - shapes);
      MadeProblem<typename TypeParam::Index, T> p(method, shape, entries_for<T>(method));
      p.factor();
      ASSERT_EQ(p.error, 0);
      EXPECT_EQ(p.replaced, 0);
      EXPECT_LT(p.backward_error(), method.kind == Kind::cholesky ? 10 : 3000);
      const bool has_inertia = !method.has_u() && method.hermitian == is_complex<T>;
      EXPECT_EQ(p.positive + p.negative, has_inertia ? p.order() : 0);

      const Dense<T> b = random_matrix<T>(p.order(), 1), x = p.solve(b);
      p.threads = 3;
      for (const bool by_tree : {false, true}) {
        p.factor(by_tree);
        EXPECT_EQ(p.solve(b).data, x.data);
      }
    }
}

}  // namespace
}  // namespace ozr::test
