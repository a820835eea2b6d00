// Single panels with their triangular factor, and QR of tall matrices in two levels.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Factors single panels on teams of different sizes and tall matrices block by block, then checks
// the results. A Panel does its factorization while it is constructed, so a test builds one with
// the threads set, builds a second through reference and compares what both leave in their fields.
// The tall matrices have no reference: Q is applied from both sides and must turn the triangle
// into the matrix and back. The last test watches which part of its workspace the block reflector
// writes.
template <class T>
struct Panels : ::testing::Test {};
TYPED_TEST_SUITE(Panels, Elements);

enum PanelKind { qr, qr_without_factor, lq, ql };

template <class T>
struct Panel {
  // The order of these fields matters: t is sized from a, and tau from t.rows, so a has to be
  // initialized first.
  Dense<T> a, t;
  std::vector<T> tau, work;
  int64_t info = 7;

  Panel(PanelKind kind, const Dense<T>& matrix, int64_t room = 1 << 14)
      : a(matrix), t(std::min(a.rows, a.columns), std::min(a.rows, a.columns), 1), tau(t.rows), work(room) {
    const real_t<T> unused = 0;
    T *const p = a.ptr(), *const w = work.data();
    if (kind == qr) entry::geqrf_pf(&a.rows, &a.columns, p, &a.ld, tau.data(), t.ptr(), &t.ld, w, &unused, &info);
    if (kind == lq) entry::gelqf_pf(&a.rows, &a.columns, p, &a.ld, tau.data(), t.ptr(), &t.ld, w, &room, &info);
    if (kind == ql) entry::geqlf_pf(&a.rows, &a.columns, p, &a.ld, tau.data(), t.ptr(), &t.ld, w, &room, &info);
    // This routine has no info argument and makes no triangular factor, so info is cleared by hand
    // and t stays as constructed.
    if (kind == qr_without_factor) {
      entry::geqrf_pfnr(&a.rows, &a.columns, p, &a.ld, tau.data(), w, &room);
      info = 0;
    }
    EXPECT_EQ(info, 0);
  }
};

// The same by the published unblocked routines.
template <class T>
Panel<T> reference(PanelKind kind, const Dense<T>& a) {
  // The switch lives until the panel has been constructed, so the entry point runs with its
  // allocation refused and must take its fallback.
  const Switch fail(&core::Switches::fail_allocation, 1);
  return Panel<T>(kind, a);
}

TYPED_TEST(Panels, MatchTheUnblockedRoutinesOnEveryTeam) {
  using T = TypeParam;
  struct Case {
    PanelKind kind;
    int64_t m, n;
    int threads;
  };
  constexpr Case cases[] = {{qr, 5100, 21, 4},
                            {qr, 300, 40, 7},
                            {qr, 40, 70, 2},
                            {qr_without_factor, 500, 70, 7},
                            {qr_without_factor, 30, 50, 4},
                            {lq, 33, 400, 7},
                            {lq, 50, 30, 2},
                            {ql, 400, 33, 4},
                            {ql, 30, 50, 2},
                            {ql, 211, 17, 1}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "kind " << c.kind << ", " << c.m << " x " << c.n);
    auto a = random_matrix<T>(c.m, c.n, 5, 1);
    for (int64_t i = 0; i < c.m && c.kind != lq; ++i) {  // columns whose squared norms leave the range of numbers
      // In double this is a factor of about 2e-305: the squares underflow to zero, and a norm
      // taken without scaling would miss the column. Column 5 has no norm at all.
      a(i, 3) *= std::numeric_limits<real_t<T>>::min() * 1000;
      a(i, 5) = 0;
    }
    const Threads use(c.threads);
    const Road team("lapack.panel");
    const Panel<T> found(c.kind, a);
    // Read before the reference runs, which could add to the count. True compares as 1, so 500 x
    // 70 on 7 threads must start exactly one team, and 300 x 40 none.
    EXPECT_EQ(team.runs(), std::max(c.m, c.n) >= 400 && c.threads > 1);
    const Panel<T> expected = reference(c.kind, a);
    const double close = tolerance<T>(std::max(c.m, c.n));
    EXPECT_LT(difference(found.a, expected.a), close);
    EXPECT_LT(difference(found.tau, expected.tau), close);
    for (int64_t j = 0; j < found.t.rows; ++j)
      for (int64_t i = 0; i <= j && c.kind != qr_without_factor; ++i) {
        // The factor is lower triangular for ql and upper for the others: i = 0, j = 2 means t(2,
        // 0) there and t(0, 2) elsewhere. The other half is not compared.
        const auto [row, column] = c.kind == ql ? std::pair(j, i) : std::pair(i, j);
        ASSERT_LT(std::abs(found.t(row, column) - expected.t(row, column)), 10 * close);
      }
  }
}

template <class T>
struct TallSkinny : ::testing::Test {};
TYPED_TEST_SUITE(TallSkinny, Elements);

TYPED_TEST(TallSkinny, QTimesTheTriangleGivesTheMatrix) {
  using T = TypeParam;
  struct Case {
    int64_t m, n;
    int threads, granted, height;  // of a block, in widths
  };
  constexpr Case cases[] = {
      {501, 13, 4, 0, 3}, {250, 30, 7, 2, 2}, {60, 60, 2, 0, 8}, {333, 7, 1, 0, 5}, {90, 40, 4, 1, 1}};
  const char adjoint = is_complex<T> ? 'C' : 'T';
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.m << " x " << c.n << ", " << c.threads << " threads");
    const Threads use(c.threads);
    const Switch limit(&core::Switches::team_limit, c.granted);
    const core::TuningAnswer height(query::block_size, "GETSQR", c.height);
    const auto a = random_matrix<T>(c.m, c.n, 2, 1);
    auto f = a;
    std::vector<T> head(5), work(1);
    int64_t size = -1, info = 7, room = 1;
    // With size -1 this call only asks for the length of t, which comes back in head[0].
    entry::getsqr(&c.m, &c.n, f.ptr(), &f.ld, head.data(), &size, work.data(), &room, &info);
    size = static_cast<int64_t>(std::real(head[0]));
    std::vector<T> t(size);
    const Threads more(c.threads + 3);  // than when the sizes were asked for
    entry::getsqr(&c.m, &c.n, f.ptr(), &f.ld, t.data(), &size, work.data(), &room, &info);
    ASSERT_EQ(info, 0);

    const auto apply_q = [&](const char* side, char trans, Dense<T> x) {
      entry::gemtsqr(side, &trans, &x.rows, &x.columns, &c.n, f.ptr(), &f.ld, t.data(), &size, x.ptr(), &x.ld,
                     work.data(), &room, &info);
      EXPECT_EQ(info, 0);
      return x;
    };
    // Only the upper triangle of f is R. Below it lies what gemtsqr needs to apply Q, so R is
    // copied out into a matrix of zeros.
    Dense<T> r(c.m, c.n, 3);
    for (int64_t j = 0; j < c.n; ++j)
      for (int64_t i = 0; i <= j; ++i) r(i, j) = f(i, j);
    const double close = tolerance<T>(c.m);
    // With A = QR, the four checks are QR = A, Q^H A = R, R^H Q^H = A^H and A^H Q = R^H.
    EXPECT_LT(difference(apply_q("L", 'N', r), a), close);
    EXPECT_LT(difference(apply_q("L", adjoint, a), r), close);
    EXPECT_LT(difference(apply_q("R", adjoint, test::apply('C', r)), test::apply('C', a)), close);
    EXPECT_LT(difference(apply_q("R", 'N', test::apply('C', a)), test::apply('C', r)), close);
  }
}

// Callers keep T in the rows of `work` below the block.
TYPED_TEST(Panels, BlockReflectorKeepsToItsBlockOfWork) {
  using T = TypeParam;
  const int64_t m = 5, n = 3, k = 2;
  const auto v = random_matrix<T>(m, m, 1), t = random_matrix<T>(k, k, 2), c = random_matrix<T>(m, n, 3);
  for (const char* trans : {"N", "C"})
    for (const char* direct : {"F", "B"})
      for (const char* storev : {"C", "R"}) {
        const auto applied = [&](Dense<T>& work) {
          auto x = c;
          entry::larfb("L", trans, direct, storev, &m, &n, &k, v.ptr(), &v.ld, t.ptr(), &t.ld, x.ptr(), &x.ld,
                       work.ptr(), &work.ld);
          return x;
        };
        const auto before = random_matrix<T>(m, k, 4);
        // Applied from the left, the reflector needs n x k of work, here 3 x 2. The tight array is
        // just that; the wide one has m = 5 rows, and its rows 3 and 4 must keep their old values.
        Dense<T> tight(n, k), wide = before;
        EXPECT_LT(difference(applied(wide), applied(tight)), tolerance<T>(m)) << trans << direct << storev;
        for (int64_t j = 0; j < k; ++j)
          for (int64_t i = n; i < m; ++i) EXPECT_EQ(wide(i, j), before(i, j));
      }
}

}  // namespace
}  // namespace ozr::test
