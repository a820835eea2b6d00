// Full matrices to bidiagonal form: panels beside the serial kernel, whole matrices by their singular values.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/last_page.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Compares the threaded reduction of full matrices to bidiagonal form with independent answers. A
// single panel is set beside the serial kernel element by element, while whole matrices are judged
// by their singular values, by multiplying the reflectors back, and by the vectors formed from
// them. The `entry` routines are under test and the `kernel` ones serve as reference. Tuning set
// by a test is cleared by the fixture's destructor, so later tests run with the defaults.
template <class T>
struct ToBidiagonal : ::testing::Test {
  ~ToBidiagonal() { ozr_core_clear_tuning(); }
};
TYPED_TEST_SUITE(ToBidiagonal, Elements);

// One panel reduction with its inputs and outputs. Two objects made from the same matrix, one run
// with each routine, can be compared member by member. The panel must not be wider than the matrix
// has rows or columns.
template <class T>
struct Reduced {
  Reduced(const Dense<T>& matrix, int64_t width)
      : nb(width), a(matrix), d(nb), e(nb), tauq(nb), taup(nb), x(a.rows, nb, 1), y(a.columns, nb, 2) {}

  template <class Routine>
  void run(Routine&& labrd) {
    labrd(&a.rows, &a.columns, &nb, a.ptr(), &a.ld, d.data(), e.data(), tauq.data(), taup.data(), x.ptr(), &x.ld,
          y.ptr(), &y.ld);
    // A matrix with at least as many rows as columns gets an upper bidiagonal form, a wider one a
    // lower form. That decides whether `e` goes to the right of the diagonal or below it.
    const bool upper = a.rows >= a.columns;
    for (int64_t i = 0; i < nb; ++i) {  // as the callers do
      a(i, i) = d[i];
      // At the edge of the matrix the last element of `e` has no place: a panel of 9 in a 9 x 9
      // matrix stores only 8.
      if (upper ? i + 1 < a.columns : i + 1 < a.rows) (upper ? a(i, i + 1) : a(i + 1, i)) = e[i];
      // The update of the remaining matrix uses x and y from row nb on. The leading square is
      // cleared so that differences there do not count.
      for (int64_t j = 0; j < nb; ++j) x(i, j) = y(i, j) = 0;
    }
  }

  // The order matters: members are initialized as declared, and the vectors and x, y take their
  // sizes from `nb` and `a`.
  int64_t nb;
  Dense<T> a;
  std::vector<real_t<T>> d, e;
  std::vector<T> tauq, taup;
  Dense<T> x, y;
};

TYPED_TEST(ToBidiagonal, PanelsAsTheSerialKernelMakesThem) {
  for_each_width([&] {
    using T = TypeParam;
    // Generic lambdas let either routine be passed on for whichever element type the panel has.
    const auto serial = [](auto... arguments) { kernel::labrd(arguments...); };
    const auto threaded = [](auto... arguments) { entry::labrd(arguments...); };
    struct Case {
      int64_t m, n, nb;
      int threads, granted;
    };
    for (const auto& [m, n, nb, threads, granted] : {Case{1, 1, 1, 2, 0},
                                                     {9, 9, 9, 4, 0},
                                                     {2, 1, 1, 7, 0},
                                                     {1, 2, 1, 7, 0},
                                                     {70, 33, 8, 2, 0},
                                                     {33, 70, 8, 2, 0},
                                                     {40, 6, 6, 7, 0},
                                                     {6, 40, 6, 7, 0},
                                                     {130, 129, 16, 4, 0},
                                                     {129, 130, 16, 4, 3},
                                                     {80, 80, 16, 4, 1}})
      for (const double scale : {1.0, letter<real_t<T>> == 's' ? 1e-30 : 1e-180, 0.0}) {
        SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << threads << " threads, times " << scale);
        const Threads use(threads);
        const Switch limit(&core::Switches::team_limit, granted);
        const Road road("lapack.labrd");
        auto a = random_matrix<T>(m, n, m + n, 3);
        // The small factors make squares vanish: 1e-30 squared is below the range of float, 1e-180
        // squared below that of double. A norm summed plainly from squares would be 0. The factor
        // 0 gives a matrix with nothing to reflect.
        for (T& v : a.data) v *= static_cast<real_t<T>>(scale);
        Reduced<T> expected(a, nb), found(a, nb);
        expected.run(serial);
        found.run(threaded);
        // The counter was set up before both runs, and only one may appear in it, down to the 1 x
        // 1 panel.
        EXPECT_EQ(road.runs(), 1);
        const double enough = 8 * tolerance<T>(nb);
        EXPECT_LT(difference(found.a, expected.a), enough);
        // The factors tau do not change when the matrix is scaled, so a norm lost to underflow
        // shows here even if the elements of the matrix are tiny.
        EXPECT_LT(difference(found.tauq, expected.tauq), enough);
        EXPECT_LT(difference(found.taup, expected.taup), enough);
        if (std::min(m, n) == nb) continue;  // nothing left to update
        EXPECT_LT(difference(found.x, expected.x), enough);
        EXPECT_LT(difference(found.y, expected.y), enough);
      }
  });
}

TYPED_TEST(ToBidiagonal, WholeMatrixKeepsItsSingularValues) {
  using T = TypeParam;
  using R = real_t<T>;
  // A block of 8 and a crossover of 12 lie well below the smallest order of 60, so the sizes below
  // go through several panels before the unblocked rest.
  ozr_core_set_tuning(query::block_size, "GEBRD", 8);
  ozr_core_set_tuning(query::crossover, "GEBRD", 12);
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{90, 90}, {101, 60}, {60, 101}})
    for (const int threads : {1, 4}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << threads << " threads");
      const Threads use(threads);
      const auto a = random_matrix<T>(m, n, 7, 1);
      const int64_t order = std::min(m, n), lwork = 64 * (m + n), none = 0, one = 1;
      std::vector<R> d(order), e(order), rwork(5 * (m + n)), values(order);
      std::vector<T> tauq(order), taup(order), work(lwork);
      T unused[1];
      int64_t info = 1;
      auto b = a;
      entry::gebrd(&m, &n, b.ptr(), &b.ld, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
      ASSERT_EQ(info, 0);
      // Takes the singular values from the bidiagonal form alone; the three zeros mean that no
      // vectors are updated. The first letter must match the side on which gebrd left `e`. The
      // values replace `d` in descending order, as gesvd returns them, so they can be compared
      // place by place.
      entry::bdsqr(m >= n ? "U" : "L", &order, &none, &none, &none, d.data(), e.data(), unused, &one, unused, &one,
                   unused, &one, rwork.data(), &info);
      ASSERT_EQ(info, 0);

      // The reduction has overwritten `b`, and the reference needs the matrix itself.
      b = a;
      if constexpr (is_complex<T>)
        kernel::gesvd("N", "N", &m, &n, b.ptr(), &b.ld, values.data(), unused, &one, unused, &one, work.data(), &lwork,
                      rwork.data(), &info);
      else
        kernel::gesvd("N", "N", &m, &n, b.ptr(), &b.ld, values.data(), unused, &one, unused, &one, work.data(), &lwork,
                      &info);
      ASSERT_EQ(info, 0);
      EXPECT_LT(difference(d, values), tolerance<T>(order));
    }
}

TYPED_TEST(ToBidiagonal, ReflectorsGiveTheMatrixBack) {
  using T = TypeParam;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{101, 60}, {60, 101}, {12, 300}}) {
    SCOPED_TRACE(testing::Message() << m << " x " << n);
    const auto a = random_matrix<T>(m, n, 7, 1);
    const int64_t order = std::min(m, n), lwork = 64 * (m + n);
    std::vector<real_t<T>> d(order), e(order);
    std::vector<T> tauq(order), taup(order), work(lwork);
    int64_t info = 1;
    auto b = a;
    entry::gebrd(&m, &n, b.ptr(), &b.ld, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
    // Starts as the bidiagonal matrix B. Multiplied by Q from the left and by the conjugate
    // transpose of P from the right, it must become the matrix that was reduced.
    Dense<T> product(m, n);
    for (int64_t i = 0; i < order; ++i) {
      product(i, i) = d[i];
      if (i + 1 < order) (m >= n ? product(i, i + 1) : product(i + 1, i)) = e[i];
    }
    // The third size is that of the reduced matrix on the other side, n for Q and m for P. It
    // tells the routine where the reflectors start: for 60 x 101 those of Q begin one below the
    // diagonal.
    entry::ormbr("Q", "L", "N", &m, &n, &n, b.ptr(), &b.ld, tauq.data(), product.ptr(), &m, work.data(), &lwork, &info);
    entry::ormbr("P", "R", is_complex<T> ? "C" : "T", &m, &n, &m, b.ptr(), &b.ld, taup.data(), product.ptr(), &m,
                 work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LT(difference(product, a), tolerance<T>(n));
  }
}

// The vectors of both sides, formed, are the published Q and P^H times the identity.
TYPED_TEST(ToBidiagonal, VectorsAreFormed) {
  using T = TypeParam;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{101, 60}, {60, 101}, {70, 70}, {1, 1}, {2, 2}, {1, 3}}) {
    const int64_t order = std::min(m, n), lwork = 64 * (m + n);
    std::vector<real_t<T>> d(order), e(order);
    std::vector<T> tauq(order), taup(order), work(lwork);
    int64_t info = 1;
    auto b = random_matrix<T>(m, n, 7, 1);
    entry::gebrd(&m, &n, b.ptr(), &b.ld, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
    for (const bool q : {true, false}) {
      SCOPED_TRACE(testing::Message() << (q ? "Q" : "P") << " of " << m << " x " << n);
      const char* const vect = q ? "Q" : "P";
      // Q is formed with as many columns as the smaller size, the other factor with as many rows.
      // For 101 x 60 that means 101 x 60 with k = 60, and 60 x 60 with k = 101.
      const int64_t rows = q ? m : order, columns = q ? order : n, k = q ? n : m;
      Dense<T> formed(rows, columns, 2), expected(rows, columns);
      // The reflectors are copied because orgbr writes its result over them, while `b` is still
      // needed by the reference and by the second turn of the loop.
      entry::lacpy("A", &rows, &columns, b.ptr(), &b.ld, formed.ptr(), &formed.ld);
      // A rectangular identity picks the leading columns of Q or the leading rows of the other
      // factor, just the part that orgbr forms.
      for (int64_t i = 0; i < order; ++i) expected(i, i) = 1;
      const T* const tau = q ? tauq.data() : taup.data();
      kernel::ormbr(vect, q ? "L" : "R",
                    q               ? "N"
                    : is_complex<T> ? "C"
                                    : "T",
                    &rows, &columns, &k, b.ptr(), &b.ld, tau, expected.ptr(), &expected.ld, work.data(), &lwork, &info);
      entry::orgbr(vect, &rows, &columns, &k, formed.ptr(), &formed.ld, tau, work.data(), &lwork, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LT(difference(formed, expected), tolerance<T>(m + n));
    }
  }
}

TYPED_TEST(ToBidiagonal, StaysInsideTheMatrix) {
  using T = TypeParam;
  LastPage place;
  for (int64_t n = 2; n < 14; ++n) {
    // The leading dimension equals m, so the matrix has no padding and ends with its last element.
    // A workspace of 20 is the least that gebrd accepts for 20 rows and fewer columns.
    const int64_t m = 20, lwork = 20;
    // The numbers are not compared afterwards. What counts is where `place` holds the matrix, and
    // that the reduction runs through at each width from 2 to 13.
    T* const a = place.hold(random_vector<T>(m * n));
    std::vector<real_t<T>> d(n), e(n);
    std::vector<T> tauq(n), taup(n), work(lwork);
    int64_t info = 1;
    entry::gebrd(&m, &n, a, &m, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
  }
}

}  // namespace
}  // namespace ozr::test
