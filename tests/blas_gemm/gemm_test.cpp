// ozr_blas_?gemm on all its roads, against the serial kernel.
#include <cstring>

#include "core/blas/kernels.h"
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

template <class T> class Gemm : public ::testing::Test {};
TYPED_TEST_SUITE(Gemm, Elements);

struct Shape {
  int64_t m, n, k;
};

template <class T>
struct Product {
  Shape s;
  const char *ta, *tb;
  T alpha, beta;
  Dense<T> a, b, c;

  Product(Shape shape, const char* transa = "N", const char* transb = "N", T with_beta = T(0), int64_t padding = 3)
      : s(shape), ta(transa), tb(transb), alpha(real_t<T>(1.5)), beta(with_beta),
        a(*ta == 'N' ? random_matrix<T>(s.m, s.k, 1, padding) : random_matrix<T>(s.k, s.m, 1, padding)),
        b(*tb == 'N' ? random_matrix<T>(s.k, s.n, 2, padding) : random_matrix<T>(s.n, s.k, 2, padding)),
        c(random_matrix<T>(s.m, s.n, 3, padding)) {
    if (beta == T(0)) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));  // must not be read
  }
  template <class Routine>
  Dense<T> result(Routine gemm) const {
    Dense<T> to = c;
    gemm(ta, tb, &s.m, &s.n, &s.k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, to.ptr(), &to.ld);
    return to;
  }
  Dense<T> threaded() const { return result([](auto... x) { entry::gemm(x...); }); }
  Dense<T> serial() const { return result([](auto... x) { kernel::gemm(x...); }); }
  bool is_right(const Dense<T>& found) const { return difference(found, serial()) <= tolerance<T>(std::sqrt(s.k)); }
};

struct Route {
  const char *road, *precisions;
  int cpu_class;
  Shape shape;
  int threads;
};
const Route routes[] = {
    {"gemm.no_copy_3d", "d", 5, {33, 65, 16}, 4},          {"gemm.no_copy_3d", "sd", 5, {32, 48, 2000}, 8},
    {"gemm.no_copy_3d", "d", 6, {33, 33, 33}, 4},          {"gemm.no_copy_3d", "d", 7, {65, 65, 16}, 4},
    {"gemm.own_blocks", "sdcz", 5, {130, 65, 16}, 4},      {"gemm.own_blocks", "dcz", 5, {24, 130, 16}, 4},
    {"gemm.own_blocks", "sdcz", 5, {400, 65, 16}, 4},      {"gemm.own_blocks", "sdcz", 7, {400, 130, 16}, 4},
    {"gemm.shared_a", "sdcz", 5, {1001, 4000, 16}, 4},     {"gemm.shared_a", "dc", 7, {1001, 200, 16}, 4},
    {"gemm.shared_a_and_b", "dcz", 6, {65, 65, 24}, 4},    {"gemm.shared_a_and_b", "sdcz", 6, {600, 600, 400}, 8},
    {"gemm.look_ahead", "sd", 5, {2001, 800, 1537}, 4},    {"gemm.look_ahead", "dcz", 5, {2001, 200, 1537}, 4},
    {"gemm.look_ahead", "dcz", 7, {200, 200, 1537}, 4},    {"gemm.look_ahead", "dcz", 6, {601, 300, 800}, 4},
    {"gemm.split_k", "sdcz", 5, {1305, 130, 1305}, 8},     {"gemm.split_k", "sdcz", 7, {24, 24, 1537}, 4},
    {"gemm.split_k", "dc", 6, {65, 65, 400}, 4}};

TYPED_TEST(Gemm, EveryRoadGivesTheProduct) {
  using T = TypeParam;
  for (const Route& r : routes) {
    if (!std::strchr(r.precisions, letter<T>)) continue;
    SCOPED_TRACE(::testing::Message() << r.road << " class " << r.cpu_class << ' ' << r.shape.m << ' ' << r.shape.n);
    const Switch cpu(&Switches::cpu_class, r.cpu_class);
    const Threads threads(r.threads);
    const Road road(r.road);
    const Product<T> plain(r.shape);
    EXPECT_TRUE(plain.is_right(plain.threaded()));
    EXPECT_EQ(road.runs(), 1);
    const Product<T> other(r.shape, "C", "T", T(real_t<T>(-0.5)));
    EXPECT_TRUE(other.is_right(other.threaded()));
    const Switch limit(&Switches::team_limit, 3);  // the machine grants fewer threads than asked for
    EXPECT_TRUE(plain.is_right(plain.threaded()));
  }
}

}  // namespace
}  // namespace ozr::test
