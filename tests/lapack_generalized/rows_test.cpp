// Routines that rotate rows: their results don't hang on the leading dimensions, which decide whether rows collide in
// the cache and are copied.
#include <functional>

#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs routines that rotate matrix rows twice on equal input, once with a leading dimension just
// above the order and once with one of 512 bytes, and compares the results. Each RowCall hides a
// routine's argument list behind two matrices, which it overwrites and which are compared
// afterwards. The lambdas share info, the vectors and q and p by reference, so what one call
// leaves there is seen by the next. A second test fills the input with NaN and expects wrong
// arguments to be reported before that.
template <class T>
struct RotatedRows : ::testing::Test {};
using Reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(RotatedRows, Reals);

template <class T>
struct RowCall {
  const char* name;
  std::function<void(Dense<T>&, Dense<T>&)> run;
};

TYPED_TEST(RotatedRows, DoNotHangOnTheLeadingDimension) {
  using T = TypeParam;
  // The band has k diagonals on either side of the main one, so width is 5. The work space of 8n
  // is the least that ggev accepts for real matrices.
  const int64_t n = 40, one = 1, none = 0, k = 2, width = 2 * k + 1, space = 8 * n, ask = -1;
  std::vector<T> x(n), y(n), z(n), work(space);
  std::vector<int64_t> marks(n), iwork(n);
  Dense<T> q(n, n), p(n, n);
  int64_t info, found;
  const RowCall<T> calls[] = {
      {"bdsqr",
       [&](auto& a, auto& b) {
         // bdsqr overwrites d and e, so they are drawn again with the same seeds at each call. The
         // zero third count leaves q out; a takes the rotations as V^T and b as C, both on their
         // rows.
         auto d = random_vector<T>(n, 3), e = random_vector<T>(n, 4);
         entry::bdsqr("U", &n, &n, &none, &n, d.data(), e.data(), a.ptr(), &a.ld, q.ptr(), &q.ld, b.ptr(), &b.ld,
                      work.data(), &info);
       }},
      {"gbbrd",
       [&](auto& a, auto& b) {
         // "P" asks for P^T in a alone, which is why q gets a leading dimension of 1; b is
         // multiplied by Q^T from the left.
         auto band = random_matrix<T>(width, n, 3);
         entry::gbbrd("P", &n, &n, &n, &k, &k, band.ptr(), &band.ld, x.data(), y.data(), q.ptr(), &one, a.ptr(), &a.ld,
                      b.ptr(), &b.ld, work.data(), &info);
       }},
      {"gghrd",
       [&](auto& a, auto& b) {
         entry::gghrd("I", "I", &n, &one, &n, a.ptr(), &a.ld, b.ptr(), &b.ld, q.ptr(), &q.ld, p.ptr(), &p.ld, &info);
       }},
      {"ggev",
       [&](auto& a, auto& b) {
         entry::ggev("N", "N", &n, nullptr, &a.ld, nullptr, &b.ld, x.data(), y.data(), z.data(), q.ptr(), &one, p.ptr(),
                     &one, work.data(), &ask, &info);  // a question brings no matrices
         entry::ggev("N", "N", &n, a.ptr(), &a.ld, b.ptr(), &b.ld, x.data(), y.data(), z.data(), q.ptr(), &one, p.ptr(),
                     &one, work.data(), &space, &info);
       }},
      {"gees",
       [&](auto& a, auto& b) {
         entry::gees("V", "N", nullptr, &n, a.ptr(), &a.ld, &found, x.data(), y.data(), b.ptr(), &b.ld, work.data(),
                     &space, marks.data(), &info);
         // Selects the last 20 of 40 eigenvalues, so trsen has to move them up past the others and
         // rotate a and the Schur vectors in b.
         std::fill(marks.begin() + n / 2, marks.end(), 1);
         T s, sep;
         entry::trsen("N", "V", marks.data(), &n, a.ptr(), &a.ld, b.ptr(), &b.ld, x.data(), y.data(), &found, &s, &sep,
                      work.data(), &space, iwork.data(), &n, &info);
       }},
      {"lasr",
       [&](auto& a, auto& b) {
         // 0.8² + 0.6² = 1, so these are true rotations and the elements don't grow over the
         // sweep.
         const std::vector<T> c(n, T(0.8)), s(n, T(0.6));
         // lasr reports nothing, and the check after the call would otherwise read what an earlier
         // routine left.
         info = 0;
         entry::lasr("L", "V", "F", &n, &n, c.data(), s.data(), a.ptr(), &a.ld);
         entry::lasr("R", "V", "B", &n, &n, c.data(), s.data(), b.ptr(), &b.ld);
       }},
  };
  for (const auto& call : calls) {
    SCOPED_TRACE(call.name);
    const auto run = [&](int64_t padding) {
      std::array both{Dense<T>(n, n, padding), Dense<T>(n, n, padding)};
      for (const int i : {0, 1}) {
        // Drawn without padding and then copied column by column, so that both leading dimensions
        // start from the same numbers.
        const auto given = random_matrix<T>(n, n, 1 + i);
        for (int64_t j = 0; j < n; ++j) std::copy_n(&given(0, j), n, &both[i](0, j));
      }
      call.run(both[0], both[1]);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(both[0].data.back(), T(0));  // padding
      return both;
    };
    // The second padding is 88 for float and 24 for double, which makes the leading dimension 128
    // or 64 elements. Neighbours in a row are then 512 bytes apart and, with cache lines of 64
    // bytes, fall on every eighth set only. The first padding has to be at least 1 for the check
    // of the last element to look at padding.
    const auto apart = run(1), colliding = run(512 / sizeof(T) - n);
    for (const int i : {0, 1}) EXPECT_LT(difference(colliding[i], apart[i]), tolerance<T>(n * n));
  }
}

// What isn't finite ends an iteration, but only where the arguments are right.
TYPED_TEST(RotatedRows, NameWrongArgumentsFirst) {
  using T = TypeParam;
  const int64_t n = 4, one = 1, none = 0;
  const T unknown = std::numeric_limits<T>::quiet_NaN();
  std::vector<T> d(n, unknown), e(n, unknown), x(n * n, unknown), work(8 * n);
  int64_t info;
  const auto values = [&](const char* uplo, int64_t ldvt) {
    entry::bdsqr(uplo, &n, &n, &none, &none, d.data(), e.data(), x.data(), &ldvt, x.data(), &one, x.data(), &one,
                 work.data(), &info);
    return info;
  };
  EXPECT_EQ(values("X", n), -1);
  // ldvt is the ninth argument and must reach n = 4, because n columns of V^T are asked for.
  EXPECT_EQ(values("U", n - 1), -9);
  // A positive info counts the superdiagonals that didn't converge, here all n - 1 = 3.
  EXPECT_EQ(values("U", n), n - 1);
  const auto pair = [&](const char* job, int64_t room) {
    entry::hgeqz(job, "N", "N", &n, &one, &n, x.data(), &n, x.data(), &n, d.data(), d.data(), d.data(), x.data(), &one,
                 x.data(), &one, work.data(), &room, &info);
    return info;
  };
  EXPECT_EQ(pair("X", n), -1);
  // The room for work is argument 19 and must be at least n.
  EXPECT_EQ(pair("S", 1), -19);
  // Here info = n says that no eigenvalue was found.
  EXPECT_EQ(pair("S", n), n);
}

}  // namespace
}  // namespace ozr::test
