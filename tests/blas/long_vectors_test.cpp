// Vectors whose elements lie apart, and which are too long for the buffer into which published routines copy them.
#include <functional>

#include "ozr/blas.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs BLAS routines on vectors with increments 2 and -3 and holds the results against the same
// call on contiguous vectors. `compare` makes the data, spreads it with `entry::copy`, runs the
// routine and gathers the result again; the caller supplies only a lambda around the routine. The
// results are thus checked for agreement between increments, not against an independent
// definition. The last two tests do without `compare`: one counts error reports, the other checks
// very long vectors against a value known in advance.
template <class T>
struct VectorsApart : ::testing::Test {};
TYPED_TEST_SUITE(VectorsApart, Elements);

// `run(x, y, inc)` must give the same y for any increment. Neighbours are never copied.
template <class T, class Run>
void compare(const std::string& call, int64_t x_count, int64_t y_count, Run run) {
  const int64_t one = 1;
  const auto x = random_vector<T>(x_count, 1), y = random_vector<T>(y_count, 2);
  auto due = y;
  run(x.data(), due.data(), &one);
  for (const int64_t inc : {2, -3}) {
    std::vector<T> x_apart(x_count * std::abs(inc)), y_apart(y_count * std::abs(inc)), found(y_count);
    // With increment -3, element i lands at 3 * (count - 1 - i), while the pointer passed is still
    // the start of the storage. Using the same increment for the copy back restores the order.
    entry::copy(&x_count, x.data(), &one, x_apart.data(), &inc);
    entry::copy(&y_count, y.data(), &one, y_apart.data(), &inc);
    run(x_apart.data(), y_apart.data(), &inc);
    entry::copy(&y_count, y_apart.data(), &inc, found.data(), &one);
    EXPECT_LT(difference(found, due), tolerance<T>(10)) << call << ", increment " << inc;
  }
}

TYPED_TEST(VectorsApart, AreCutWhereTheBufferIsShort) {
  using T = TypeParam;
  // The setting of 64 lies between m = 45 and n = 70, so gbmv below gets one vector on either side
  // of it.
  const Switch buffer(&core::Switches::vector_buffer, 64);
  // ld must hold k + above + 1 rows of band storage, at most 60 + 80 + 1 = 141.
  const int64_t one = 1, m = 45, n = 70, ld = 150;
  const T alpha = random_vector<T>(1, 3)[0], beta = random_vector<T>(1, 4)[0];
  compare<T>("larf", n, n, [&](const T* v, T* y, ozr_in inc) {
    // larf takes an increment for v only, so y passes through a contiguous n by 1 matrix. With one
    // column, a single element of work is enough.
    std::vector<T> c(n);
    T work;
    entry::copy(&n, y, inc, c.data(), &one);
    entry::larf("L", &n, &one, v, inc, &alpha, c.data(), &n, &work);
    entry::copy(&n, c.data(), &one, y, inc);
  });
  for (const int64_t k : {0, 1, 9, 60}) {
    auto a = random_matrix<T>(ld, n, 5);
    // Keeps the sum of k off-diagonal elements from growing with k, so that the solves with tbsv
    // don't magnify rounding errors.
    for (T& element : a.data) element /= real_t<T>(k + 1);
    const std::string band = " of " + std::to_string(k) + " diagonals";
    for (const char* trans : {"N", "T", "C", "R"})  // R, the conjugate matrix, is taken too
      for (const int64_t above : {0, 5, 80})
        for (const auto& [rows, columns] : {std::pair{m, n}, std::pair{n, m}}) {
          // T and C swap the lengths: a 45 by 70 matrix takes 70 elements to 45 with N or R, but
          // 45 to 70 with T.
          const bool turned = *trans == 'T' || *trans == 'C';
          // `trans + band` has to come first, since two char pointers can't be added.
          compare<T>("gbmv " + (trans + band), turned ? rows : columns, turned ? columns : rows,
                     [&](const T* x, T* y, ozr_in inc) {
                       entry::gbmv(trans, &rows, &columns, &k, &above, &alpha, a.ptr(), &ld, x, inc, &beta, y, inc);
                     });
        }
    for (const char* uplo : {"U", "L"}) {
      compare<T>("sbmv " + (uplo + band), n, n, [&](const T* x, T* y, ozr_in inc) {
        if constexpr (is_complex<T>) entry::hbmv(uplo, &n, &k, &alpha, a.ptr(), &ld, x, inc, &beta, y, inc);
        else entry::sbmv(uplo, &n, &k, &alpha, a.ptr(), &ld, x, inc, &beta, y, inc);
      });
      auto triangle = a;
      // Band storage keeps the diagonal in row k for an upper triangle and in row 0 for a lower
      // one. The change goes into a copy because sbmv still needs `a` for the other uplo.
      for (int64_t j = 0; j < n; ++j) triangle(*uplo == 'U' ? k : 0, j) = T(2) + alpha;
      for (const char* trans : {"N", "T", "C", "R"})
        for (const char* diag : {"N", "U"}) {
          const std::string call = std::string(uplo) + trans + diag + band;
          // tbmv and tbsv work in place: y is operand and result, and x is empty.
          compare<T>("tbmv " + call, 0, n, [&](const T*, T* y, ozr_in inc) {
            entry::tbmv(uplo, trans, diag, &n, &k, triangle.ptr(), &ld, y, inc);
          });
          compare<T>("tbsv " + call, 0, n, [&](const T*, T* y, ozr_in inc) {
            entry::tbsv(uplo, trans, diag, &n, &k, triangle.ptr(), &ld, y, inc);
          });
        }
    }
  }
}

TEST(VectorsApart, HaveWrongArgumentsReportedOnce) {
  const Switch buffer(&core::Switches::vector_buffer, 64);
  const int64_t none = 0, two = 2, n = 70;
  const double f = 1;
  const std::vector<double> a(2 * n, 1), x(2 * n, 1);
  // Two calls pass a letter X that names no option. The other three have leading dimension 2,
  // although two diagonals beside the main one need 3.
  const std::function<void(double*)> calls[] = {
      [&](double* y) { entry::gbmv("X", &n, &n, &none, &none, &f, a.data(), &two, x.data(), &two, &f, y, &two); },
      [&](double* y) { entry::gbmv("N", &n, &n, &two, &none, &f, a.data(), &two, x.data(), &two, &f, y, &two); },
      [&](double* y) { entry::sbmv("U", &n, &two, &f, a.data(), &two, x.data(), &two, &f, y, &two); },
      [&](double* y) { entry::tbmv("U", "N", "X", &n, &none, a.data(), &two, y, &two); },
      [&](double* y) { entry::tbsv("U", "N", "N", &n, &two, a.data(), &two, y, &two); },
  };
  for (const auto& call : calls) {
    auto y = x;
    ::testing::internal::CaptureStderr();
    call(y.data());
    const std::string report = ::testing::internal::GetCapturedStderr();
    // A report takes one line, so a check repeated for several pieces of the vector would show as
    // more newlines.
    EXPECT_EQ(std::count(report.begin(), report.end(), '\n'), 1) << "call " << &call - calls << ": " << report;
    EXPECT_EQ(y, x) << "call " << &call - calls;
  }
}

TEST(VectorsApart, MayBeLongerThanTheBuffer) {
  const int64_t n = 17 << 20, backwards = -1, none = 0, one = 1;
  const std::vector<double> v(n, 2);
  std::vector<double> c(n, 1);
  const double tau = 0.5 / n;
  double work;
  // v'c = 2n and tau * 2n = 1, so c becomes 1 - 2 = -1 throughout.
  entry::larf("L", &n, &one, v.data(), &backwards, &tau, c.data(), &n, &work);
  // With no off-diagonals v serves as the diagonal of a matrix, and solving 2x = -1 gives the -0.5
  // counted below.
  entry::tbsv("U", "N", "N", &n, &none, v.data(), &one, c.data(), &backwards);
  EXPECT_EQ(std::count_if(c.begin(), c.end(), [](double x) { return std::abs(x + 0.5) < 1e-9; }), n);
}

}  // namespace
}  // namespace ozr::test
