// The multiply with a packed triangle against the one with a full triangle.
#include "ozr/blas_batch.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Multiplies by a triangle stored without its unused half and compares the result with trmm on the
// full storage, also when an allocation fails. A second test gives wrong arguments and checks the
// printed message as well as B.
template <class T>
class PackedTriangle : public ::testing::Test {};
using RealElements = ::testing::Types<float, double>;
TYPED_TEST_SUITE(PackedTriangle, RealElements);

TYPED_TEST(PackedTriangle, MultipliesLikeTheFullOne) {
  using T = TypeParam;
  const T alpha = 2;
  const Threads use(4);
  const Road road("triangular.packed");
  for (const int64_t fails : {0, 1})
    for (const char* side : {"L", "R"})
      for (const char* uplo : {"U", "L"})
        for (const char* trans : {"N", "T"})
          for (const char* diag : {"U", "N"}) {
            const int64_t order = 290, vectors = 37, m = *side == 'L' ? order : vectors, n = order + vectors - m;
            const auto a = random_matrix<T>(order, order);
            std::vector<T> packed;
            // Packs column by column: column j gives rows j to order - 1 for 'L' and rows 0 to j
            // for 'U'. Order 290 makes 290*291/2 = 42195 elements.
            for (int64_t j = 0; j < order; ++j)
              for (int64_t i = *uplo == 'L' ? j : 0; i < (*uplo == 'L' ? order : j + 1); ++i) packed.push_back(a(i, j));
            auto b = random_matrix<T>(m, n, 2, 1), expected = b;
            // The reference is done before the failure is set, so that this meets ptrmm alone.
            entry::trmm(side, uplo, trans, diag, &m, &n, &alpha, a.ptr(), &a.ld, expected.ptr(), &b.ld);
            const Switch fail(&core::Switches::fail_allocation, fails);
            entry::ptrmm(side, uplo, trans, diag, &m, &n, &alpha, packed.data(), b.ptr(), &b.ld);
            EXPECT_LE(difference(b, expected), tolerance<T>(order)) << side << uplo << trans << diag << fails;
          }
  EXPECT_GT(road.runs(), 0);
}

TEST(PackedTriangles, WrongArgumentsAreToldOnceAndLeaveB) {
  const int64_t m = 300, n = 40;
  // A packed triangle has no leading dimension, so ldb is argument 10 here, where trmm has it at
  // 11.
  const struct {
    const char *uplo, *trans, *diag;
    int64_t ldb;
    int position;
  } calls[] = {{"X", "N", "N", m, 2}, {"U", "X", "N", m, 3}, {"U", "N", "X", m, 4}, {"U", "N", "N", m - 1, 10}};
  const double alpha = 2;
  const std::vector<double> a(m * m, 1);
  const auto before = random_matrix<double>(m, n);
  const AllThreads all;
  const Threads use(4);
  for (const auto& c : calls) {
    auto b = before;
    ::testing::internal::CaptureStderr();
    entry::ptrmm("L", c.uplo, c.trans, c.diag, &m, &n, &alpha, a.data(), b.ptr(), &c.ldb);
    // The whole text is compared, so a second report, say from another thread, would fail the
    // test.
    EXPECT_EQ(::testing::internal::GetCapturedStderr(),
              "OZR ERROR: Parameter " + std::to_string(c.position) + " was incorrect on entry to DPTRMM.\n");
    EXPECT_EQ(b.data, before.data) << c.position;
  }
}

}  // namespace
}  // namespace ozr::test
