// Factorizations A = QR, QL, LQ, RQ put back together, with Q applied from both sides and Q formed.
#include "core/lapack/tuning.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// A factorization with its own ways to apply and to form Q.
struct Kind {
  const char* name;
  // backward means that the reflectors sit in the last columns or rows and the triangle ends in
  // the lower right corner. rowwise means that Q stands on the right and its vectors are rows.
  bool backward, rowwise;
};
constexpr Kind kinds[] = {{"QR", false, false}, {"QL", true, false}, {"LQ", false, true}, {"RQ", true, true}};

// Pastes the routine's name together from the two flags: ge and f with QL give entry::geqlf, orm
// with an empty suffix and RQ gives entry::ormrq. The choice is made at run time, so the arguments
// must fit all four routines.
#define CALL_KIND(prefix, suffix, kind, ...)                                                                         \
  (kind.rowwise    ? kind.backward ? entry::prefix##rq##suffix(__VA_ARGS__) : entry::prefix##lq##suffix(__VA_ARGS__) \
      : kind.backward ? entry::prefix##ql##suffix(__VA_ARGS__)                                                       \
                   : entry::prefix##qr##suffix(__VA_ARGS__))

template <class T>
struct Factored {
  Kind kind;
  Dense<T> a;
  // work has to stay ahead of lwork, and tau ahead of k: members are initialized in the order of
  // their declaration, and the later ones take the sizes of the earlier.
  std::vector<T> tau, work = std::vector<T>(1 << 16);
  int64_t k, info = 7, lwork;

  // Factors its own copy of the matrix at once, so each other method can rely on finding
  // reflectors and triangle in a.
  Factored(const Kind& which, const Dense<T>& matrix)
      : kind(which), a(matrix), tau(std::min(a.rows, a.columns)), k(tau.size()), lwork(work.size()) {
    CALL_KIND(ge, f, kind, &a.rows, &a.columns, a.ptr(), &a.ld, tau.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
  }
  // The triangle, or trapezoid, that the factorization leaves.
  Dense<T> triangle() const {
    Dense<T> r(a.rows, a.columns);
    // Zero for QR and LQ, whose diagonal starts in the upper left corner. For QL and RQ it ends in
    // the lower right one: 150 x 71 gives -79, so the diagonal of QL runs from (79, 0) to (149,
    // 70).
    const int64_t shift = kind.backward ? a.columns - a.rows : 0;  // of the diagonal
    for (int64_t j = 0; j < a.columns; ++j)
      for (int64_t i = 0; i < a.rows; ++i)
        if (kind.backward == kind.rowwise ? i + shift <= j : i + shift >= j) r(i, j) = a(i, j);
    return r;
  }
  // The number of rows, and of columns, of the whole Q.
  int64_t order() const { return kind.rowwise ? a.columns : a.rows; }
  // Points to the first of the k reflectors. QL keeps them in the last k columns and RQ in the
  // last k rows, so for RQ of 150 x 71 they start 79 rows down.
  T* reflectors() {
    if (!kind.backward) return a.ptr();
    return kind.rowwise ? a.ptr() + a.rows - k : a.ptr() + (a.columns - k) * a.ld;
  }
  // Q or its adjoint times C, or C times it.
  Dense<T> apply(const char* side, char op, Dense<T> c) {
    // The adjoint is asked for as C by all callers, but for real types it goes by the letter T.
    const char trans = op == 'N' ? 'N' : is_complex<T> ? 'C' : 'T';
    CALL_KIND(orm, , kind, side, &trans, &c.rows, &c.columns, &k, reflectors(), &a.ld, tau.data(), c.ptr(), &c.ld,
              work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    return c;
  }
  // The columns of Q that the factorization gives, or rows, and more of them if asked.
  Dense<T> form(int64_t vectors) {
    Dense<T> q(kind.rowwise ? vectors : order(), kind.rowwise ? order() : vectors, 2);
    // The backward kinds expect their reflectors in the last k columns or rows of the array. QL of
    // 150 x 71 formed to 150 vectors has them from column 79 on.
    T* const first = kind.backward ? kind.rowwise ? &q(vectors - k, 0) : &q(0, vectors - k) : q.ptr();
    const int64_t rows = kind.rowwise ? k : order(), columns = kind.rowwise ? order() : k;
    // Forming Q overwrites the reflectors, so this is done on a copy, and the factorization can
    // still be applied afterwards.
    entry::lacpy("A", &rows, &columns, reflectors(), &a.ld, first, &q.ld);
    CALL_KIND(org, , kind, &q.rows, &q.columns, &k, q.ptr(), &q.ld, tau.data(), work.data(), &lwork, &info);
    EXPECT_EQ(info, 0);
    return q;
  }
  // The same columns or rows of the identity.
  Dense<T> unit(int64_t vectors) const {
    Dense<T> u(kind.rowwise ? vectors : order(), kind.rowwise ? order() : vectors);
    // The backward kinds form the last vectors of Q, so the ones move to the end as well. With
    // order 150 and 71 vectors they stand at (79, 0) to (149, 70).
    for (int64_t v = 0, shift = kind.backward ? order() - vectors : 0; v < vectors; ++v)
      (kind.rowwise ? u(v, v + shift) : u(v + shift, v)) = 1;
    return u;
  }
};

// The factors multiply to the matrix, and all ways to use Q agree.
template <class T>
void expect_sound(Factored<T>& f, const Dense<T>& a) {
  const double close = tolerance<T>(std::max(a.rows, a.columns));
  // near is the side on which Q stands in the factorization: left in A = QR and right in A = LQ.
  // far is the other one.
  const char *const near = f.kind.rowwise ? "R" : "L", *const far = f.kind.rowwise ? "L" : "R";
  const auto product = f.apply(near, 'N', f.triangle());
  EXPECT_LT(difference(product, a), close);
  EXPECT_LT(difference(f.apply(near, 'C', product), f.triangle()), close);

  // The first column of A alone must turn into the first column of the triangle. This holds only
  // where Q is on the left, so the kinds by rows are left out.
  if (!f.kind.rowwise) {
    Dense<T> column(a.rows, 1), expected(a.rows, 1);
    std::copy_n(&a(0, 0), a.rows, column.ptr());
    std::copy_n(&f.triangle()(0, 0), a.rows, expected.ptr());
    EXPECT_LT(difference(f.apply("L", 'C', column), expected), close) << "one column";
  }

  const auto some = f.form(f.k), all = f.form(f.order());
  // The adjoint of Q times its own vectors gives the matching part of the identity.
  EXPECT_LT(difference(f.apply(near, 'C', some), f.unit(f.k)), close);
  // Here the identity is multiplied from the other side, which must give the same Q as forming it,
  // and its adjoint must then lead back to the identity.
  EXPECT_LT(difference(f.apply(far, 'N', f.unit(f.order())), all), close);
  EXPECT_LT(difference(f.apply(far, 'C', all), f.unit(f.order())), close);
}

struct Case {
  int64_t m, n;
  int threads, granted;  // granted 0: as asked
};
constexpr Case cases[] = {{130, 130, 4, 0}, {150, 71, 2, 0}, {71, 150, 7, 0}, {133, 90, 7, 2},
                          {90, 90, 4, 1},   {99, 67, 1, 0},  {290, 70, 4, 0}};

template <class T>
struct Orthogonal : ::testing::Test {};
TYPED_TEST_SUITE(Orthogonal, Elements);

TYPED_TEST(Orthogonal, FactorsGiveTheMatrixBack) {
  using T = TypeParam;
  for (const Kind& kind : kinds)
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << kind.name << " of " << c.m << " x " << c.n << ", " << c.threads << " threads");
      const Threads use(c.threads);
      // Stays in force for the whole round, so that applying and forming Q also have to manage
      // with a smaller team than they asked for.
      const Switch limit(&core::Switches::team_limit, c.granted);
      const core::TuningAnswer lead(query::step_threads, "GEQRF",
                                    c.threads / 2);  // threads that factor panels together
      // These two are set up before the factorization, and the next pair after it, since each must
      // be there before the calls that it counts.
      const Road on_team("lapack.geqrf.team"), by_rows("lapack.geqrf.rows");
      const auto a = random_matrix<T>(c.m, c.n, 3, 1);
      Factored<T> f(kind, a);
      const Road applied("lapack.orthogonal.apply"), generated("lapack.orthogonal.generate");

      expect_sound(f, a);
      // For all kinds these are the five products with whole matrices. QR and QL also multiply a
      // single column, which is not expected to be counted on this road.
      EXPECT_EQ(applied.runs(), 5);
      EXPECT_EQ(generated.runs(), 2);
      if (kind.name == kinds[0].name) {
        // For QR on several threads exactly one of the two roads is taken, and on one thread
        // neither.
        EXPECT_EQ(on_team.runs() + by_rows.runs(), c.threads > 1);
      }
    }
}

TYPED_TEST(Orthogonal, WideAndTallFactorsToo) {
  using T = TypeParam;
  for (const Kind& kind : kinds)
    for (const auto& [m, n, threads, all] :
         {Case{40, 700, 3, 0}, Case{700, 40, 3, 0}, Case{6, 900, 1, 0}, Case{900, 6, 1, 0}}) {
      SCOPED_TRACE(testing::Message() << kind.name << " of " << m << " x " << n);
      const Threads use(threads);
      const auto a = random_matrix<T>(m, n, 3, 1);
      Factored<T> f(kind, a);
      expect_sound(f, a);
    }
}

// Against the product with the vectors of Q that are formed.
TYPED_TEST(Orthogonal, LongVectorsOfQTimesAFewOthersAndShortOnesTimesMany) {
  using T = TypeParam;
  struct Shape {
    int64_t order, k, others;
    int threads;
  };
  for (const Kind& kind : kinds)
    for (const auto& [order, k, others, threads] :
         {Shape{4100, 50, 1, 3}, {4100, 50, 6, 4}, {4100, 50, 21, 3}, {12, 9, 1000, 1}, {12, 9, 60'000, 3}}) {
      const Threads use(threads);
      // Shaped so that Q has the given order and k reflectors: tall for the kinds by columns, wide
      // for those by rows.
      Factored<T> f(kind, kind.rowwise ? random_matrix<T>(k, order, 3, 1) : random_matrix<T>(order, k, 3, 1));
      const auto q = f.form(k);
      for (const bool left : {true, false}) {
        SCOPED_TRACE(testing::Message() << kind.name << (left ? " left " : " right ") << others);
        const auto c = left ? random_matrix<T>(order, others, 5, 2) : random_matrix<T>(others, order, 5, 2);
        const char* const side = left ? "L" : "R";
        // Picks the operation that pairs the formed vectors of Q with C: the adjoint from the left
        // or Q from the right if they are columns, and the other way round if they are rows.
        const char op = left == kind.rowwise ? 'N' : 'C';
        const auto product = f.apply(side, op, c);
        double worst = 0;
        for (int64_t i = 0; i < others; ++i)
          for (int64_t v = 0; v < k; ++v) {
            // One entry of the product, summed directly from the formed vectors. Where the adjoint
            // is applied, the element of Q is conjugated.
            T sum = 0;
            for (int64_t e = 0; e < order; ++e) {
              const T x = kind.rowwise ? q(v, e) : q(e, v);
              sum += left ? (kind.rowwise ? x : conjugate(x)) * c(e, i) : c(i, e) * (kind.rowwise ? conjugate(x) : x);
            }
            // The vectors formed for backward kinds are the last of Q, so with order 4100 and k =
            // 50 the first of them is found at 4050.
            const int64_t at = v + (kind.backward ? order - k : 0);
            worst = std::max<double>(worst, std::abs(sum - (left ? product(at, i) : product(i, at))));
          }
        EXPECT_LT(worst, tolerance<T>(order));
        // The opposite operation has to restore C. This also covers the part of the product that
        // belongs to the order - k vectors which were not formed.
        EXPECT_LT(difference(f.apply(side, op == 'N' ? 'C' : 'N', product), c), tolerance<T>(order));
      }
    }
}

TYPED_TEST(Orthogonal, SmallMatricesOfAnySize) {
  using T = TypeParam;
  using Limits = std::numeric_limits<real_t<T>>;
  for_each_width([] {
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{1, 1}, {2, 5}, {3, 3}, {10, 2}, {17, 9}, {64, 32}, {65, 3}})
      for (const real_t<T> scale : {real_t<T>(1), Limits::min() * 16, Limits::max() / 1024, real_t<T>(0)}) {
        auto a = random_matrix<T>(m, n, 3, 1);
        for (T& x : a.data) x *= scale;
        Factored<T> f(kinds[0], a);
        auto product = f.apply("L", 'N', f.triangle());
        // Both sides are scaled back before they are compared, so the tolerance applies to numbers
        // of ordinary size. Zero has no reciprocal and keeps a factor of 1.
        const real_t<T> back = scale == 0 ? 1 : 1 / scale;
        for (T& x : product.data) x *= back;
        for (T& x : a.data) x *= back;
        EXPECT_LT(difference(product, a), tolerance<T>(m)) << m << " x " << n << " times " << scale;
      }
  });
}

// The sums of equal numbers in a long row are rounded the same way again and again.
TEST(LongRows, KeepTheirDigits) {
  Dense<float> ones(3, 50000);
  std::fill(ones.data.begin(), ones.data.end(), 1.0f);
  Factored<float> f(kinds[2], ones);
  auto& q = f.a;
  // Replaces the reflectors in f.a, which q refers to, by the three rows of Q.
  entry::orgl2(&q.rows, &q.columns, &f.k, q.ptr(), &q.ld, f.tau.data(), f.work.data(), &f.info);
  for (int64_t i = 0; i < 3; ++i)
    for (int64_t k = 0; k <= i; ++k) {
      double product = 0;
      // Summed in double, so that the check adds next to no rounding of its own to the errors of
      // the float rows.
      for (int64_t j = 0; j < q.columns; ++j) product += double(q(i, j)) * q(k, j);
      // Rows of Q have length 1 and are orthogonal to each other. If the rounding of 50000 float
      // sums all went one way, the error could reach 50000 * 6e-8 = 3e-3, far beyond this limit.
      EXPECT_NEAR(product, i == k, 5e-5);
    }
}

}  // namespace
}  // namespace ozr::test
