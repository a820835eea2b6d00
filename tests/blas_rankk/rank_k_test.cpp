// Updates of one triangle against plain products: rank-k, rank-2k and general ones, on every road.
#include "core/service/service.h"
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Checks updates of one triangle of C against the same sum put together by gemm on one thread. An
// Update holds the options and the random A and B of one call; it makes C as it was before, runs
// the call, forms the reference without beta and measures the error. The tests take such updates
// through sizes, thread counts and CPU classes, and read road counters to see which way the work
// went. Reports of wrong arguments reach a handler defined here, which keeps the last one for a
// test.
template <class T>
class RankK : public ::testing::Test {};
TYPED_TEST_SUITE(RankK, Elements);

enum Operation { syrk, herk, syr2k, her2k, gemmt };

template <class T>
struct Update {
  Operation operation;
  char uplo, transa;
  int64_t n, k;
  T alpha, beta;
  char transb = 'N';  // of gemmt
  // Op(A) is n by k, so A is stored n by k for 'N' and k by n otherwise. Members are initialised
  // in the order of their declaration, so a and b must stay behind the fields they read, transb
  // among them.
  Dense<T> a = random_matrix<T>(transa == 'N' ? n : k, transa == 'N' ? k : n, 1, 2);
  Dense<T> b = operation == gemmt ? random_matrix<T>(transb == 'N' ? k : n, transb == 'N' ? n : k, 2, 1)
                                  : random_matrix<T>(a.rows, a.columns, 2, 1);

  bool hermitian() const { return operation == herk || operation == her2k; }
  bool updates(int64_t i, int64_t j) const { return uplo == 'L' ? i >= j : i <= j; }

  // Herk takes both factors as real and her2k just beta; product() and error() cut them to their
  // real parts in the same places. For a real T these two operations would call nothing.
  void run(Dense<T>& c) const {
    const real_t<T> real_alpha = std::real(alpha), real_beta = std::real(beta);
    if (operation == syrk) entry::syrk(&uplo, &transa, &n, &k, &alpha, a.ptr(), &a.ld, &beta, c.ptr(), &c.ld);
    if (operation == syr2k)
      entry::syr2k(&uplo, &transa, &n, &k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
    if (operation == gemmt)
      entry::gemmt(&uplo, &transa, &transb, &n, &k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
    if constexpr (is_complex<T>) {
      if (operation == herk)
        entry::herk(&uplo, &transa, &n, &k, &real_alpha, a.ptr(), &a.ld, &real_beta, c.ptr(), &c.ld);
      if (operation == her2k)
        entry::her2k(&uplo, &transa, &n, &k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &real_beta, c.ptr(), &c.ld);
    }
  }

  // sum += factor*x*y, by the serial multiply.
  static void add_product(T factor, const Dense<T>& x, const Dense<T>& y, Dense<T>& sum) {
    // A beta of one makes gemm add to sum, which lets product() gather two terms in it.
    const T one = 1;
    const Threads alone(1);
    entry::gemm("N", "N", &x.rows, &y.columns, &x.columns, &factor, x.ptr(), &x.ld, y.ptr(), &y.ld, &one, sum.ptr(),
                &sum.ld);
  }
  Dense<T> product() const {
    const char turned = hermitian() ? 'C' : 'T';
    const auto x = test::apply(transa, a);
    Dense<T> sum(n, n);
    if (operation == gemmt) {
      add_product(alpha, x, test::apply(transb, b), sum);
    } else if (operation == syrk || operation == herk) {
      add_product(operation == herk ? T(std::real(alpha)) : alpha, x, test::apply(turned, x), sum);
    } else {
      const auto y = test::apply(transa, b);
      add_product(alpha, x, test::apply(turned, y), sum);
      // For her2k the second term is the conjugate transpose of the first, as (alpha*x*y^H)^H =
      // conj(alpha)*y*x^H, and so the sum is Hermitian. For syr2k it is the plain transpose, with
      // alpha as it is.
      add_product(hermitian() ? conjugate(alpha) : alpha, y, test::apply(turned, x), sum);
    }
    return sum;
  }

  // What C holds before. With beta 0 nobody may read it; the diagonal of a Hermitian C counts as real.
  Dense<T> start() const {
    auto c = random_matrix<T>(n, n, 3, 3);
    // Zero times NaN is NaN, so scaling with beta 0 instead of overwriting would show in the
    // result. The other triangle keeps its numbers because error() compares them later.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (beta == T(0) && updates(i, j)) c(i, j) = T(std::nan(""));
    return c;
  }

  // The largest error of the triangle; what lies outside of it must stay.
  double error(const Dense<T>& found, const Dense<T>& before, const Dense<T>& sum) const {
    Dense<T> expected = found;
    for (int64_t j = 0; j < n; ++j) {
      for (int64_t i = 0; i < n; ++i) {
        if (!updates(i, j)) {
          expected(i, j) = before(i, j);
          continue;
        }
        const T old = hermitian() && i == j ? T(std::real(before(i, j))) : before(i, j);
        // Beta 0 has a branch of its own because old is NaN then, and 0*NaN would spoil the
        // expected value.
        expected(i, j) = sum(i, j) + (beta == T(0) ? T(0) : (hermitian() ? T(std::real(beta)) : beta) * old);
        if (hermitian() && i == j) {
          // Rounding may leave a small imaginary part in the reference, which is dropped. The
          // routine itself must store an exact zero, so that is checked without a tolerance.
          expected(i, j) = std::real(expected(i, j));
          EXPECT_EQ(std::imag(found(i, j)), 0) << "diagonal";
        }
      }
      // Expected began as a copy of found, so a change in the rows between n and the leading
      // dimension could not show there. It is looked for here, against C as it was before.
      for (int64_t i = n; i < found.ld; ++i) EXPECT_EQ(found.data[i + j * found.ld], before.data[i + j * found.ld]);
    }
    return difference(found, expected);
  }
  double error() const {
    const auto before = start();
    auto c = before;
    run(c);
    return error(c, before, product());
  }
};

template <class T>
std::vector<Update<T>> all_updates(int64_t n, int64_t k, T alpha, T beta) {
  std::vector<Update<T>> all;
  for (const char uplo : {'L', 'U'})
    for (const char trans : {'N', 'T'}) {
      all.push_back({syrk, uplo, trans, n, k, alpha, beta});
      all.push_back({syr2k, uplo, trans, n, k, alpha, beta});
      all.push_back({gemmt, uplo, trans, n, k, alpha, beta, uplo == 'L' ? 'N' : 'C'});
      if (!is_complex<T>) continue;
      const char turned = trans == 'N' ? 'N' : 'C';
      all.push_back({herk, uplo, turned, n, k, alpha, beta});
      all.push_back({her2k, uplo, turned, n, k, alpha, beta});
    }
  return all;
}
template <class T>
T some_factor() {
  if constexpr (is_complex<T>) return T(1.5, -0.5);
  else return T(1.5);
}

// Sizes beside the limits for one thread, with fewer columns than threads use up, and without any depth.
TYPED_TEST(RankK, AllOperationsOnAllTeams) {
  using T = TypeParam;
  struct Size {
    int64_t n, k;
  };
  for (const Size s : {Size{1, 5}, {1, 70}, {9, 6000}, {133, 40}, {70, 350}, {450, 0}})
    for (const T beta : {T(0), T(1), some_factor<T>()}) {
      if (s.k == 0 && beta == T(1)) continue;  // C stays then, whatever a Hermitian diagonal holds
      for (const auto& u : all_updates<T>(s.n, s.k, some_factor<T>(), beta)) {
        const auto before = u.start(), sum = u.product();
        for (const int threads : {1, 2, 4, 7}) {
          const Threads use(threads);
          auto c = before;
          u.run(c);
          ASSERT_LE(u.error(c, before, sum), tolerance<T>(s.k + 1))
              << u.operation << u.uplo << u.transa << ' ' << s.n << ' ' << s.k << ' ' << beta << ' ' << threads;
        }
      }
    }
}

TYPED_TEST(RankK, FactorOfZeroLeavesAAndBUnread) {
  using T = TypeParam;
  for (const int64_t n : {1, 5, 130})
    for (auto& u : all_updates<T>(n, 40, T(0), T(2))) {
      u.a.data.assign(u.a.data.size(), T(std::nan("")));
      u.b.data = u.a.data;
      EXPECT_LE(u.error(), tolerance<T>(1)) << u.operation << u.uplo << u.transa << n;
    }
}

struct Route {
  const char* road;
  int32_t cpu_class;
  int64_t n, k;
  int threads = 4;
};
// An order of 3072 / sizeof(T) makes a column of C 3072 bytes long for each type: 768 rows of
// float, 384 of double, 192 of double complex.
template <class T>
const Route routes[] = {{"rank_k.panels", 5, 210, 90},
                        {"rank_k.shared_a", 6, 3072 / sizeof(T), 400, 2},
                        {"rank_k.split_k", 6, 131, 2003},
                        {"rank_k.split_k", 7, 131, 10001},
                        {"rank_k.whole_product", 5, 13, 20001},
                        {"rank_k.whole_product", 5, 2, 120001},
                        {"rank_k.free_pieces", 7, 3072 / sizeof(T) + 5, 30, 3}};

TYPED_TEST(RankK, EveryRoadIsTakenAndRight) {
  using T = TypeParam;
  for (const Route& r : routes<T>)
    for (const auto& u : all_updates<T>(r.n, r.k, some_factor<T>(), T(2))) {
      const Threads use(r.threads);
      const Switch cpu(&core::Switches::cpu_class, r.cpu_class);
      const Switch small_blocks(&core::Switches::block_size, 48);
      // The check below accepts the whole product in place of the road named, so it fails when
      // neither of them ran.
      const Road road(r.road), whole_product("rank_k.whole_product");
      ASSERT_LE(u.error(), tolerance<T>(r.k)) << r.road << u.operation << u.uplo << u.transa;
      EXPECT_GT(road.runs() + whole_product.runs(), 0) << r.road << u.operation << u.uplo << u.transa;
    }
}

// A few long columns have the same bits on every team.
TYPED_TEST(RankK, StrictResults) {
  using T = TypeParam;
  const Switch strict(&core::Switches::strict, 1);
  for (const auto& [n, k] : {std::pair<int64_t, int64_t>{9, 30000}, {43, 10001}})
    for (const auto& u : all_updates<T>(n, k, some_factor<T>(), T(2))) {
      // Each run makes its C anew, so start() must repeat its numbers. The storage is compared as
      // a whole, padding included; with beta 2 no NaN is put into C, which would equal nothing.
      const auto run = [&](int threads) {
        const Threads use(threads);
        auto c = u.start();
        u.run(c);
        return c.data;
      };
      const auto alone = run(1);
      for (const int threads : {2, 5}) EXPECT_EQ(run(threads), alone) << u.operation << u.uplo << u.transa << n;
    }
}

// A C with more rows than the team packs at once.
TEST(RankKRoads, SharedRowsInSeveralBlocks) {
  const Threads use(4);
  const Switch small_blocks(&core::Switches::block_size, 16);
  const Switch many_core(&core::Switches::cpu_class, cpu::many_core);
  const Road road("rank_k.shared_a");
  for (const char uplo : {'L', 'U'})
    EXPECT_LE((Update<double>{syrk, uplo, 'N', 2700, 100, 1.5, 2}.error()), tolerance<double>(100)) << uplo;
  EXPECT_EQ(road.runs(), 2);
}

TEST(RankKRoads, FewerThreadsAndNoMemory) {
  const int64_t blocks = ozr_core_switches()->live_blocks;
  for (const Route& r : routes<cdouble>) {
    const Threads use(r.threads);
    const Switch cpu(&core::Switches::cpu_class, r.cpu_class);
    const Update<cdouble> u{her2k, 'L', 'N', r.n, r.k, {1, 2}, 2};
    // Made before a limit or a failure is set, so that those meet the call under test and not the
    // reference.
    const auto before = u.start(), sum = u.product();
    const auto error = [&] {
      auto c = before;
      u.run(c);
      return u.error(c, before, sum);
    };
    for (const int32_t granted : {1, 3}) {
      const Switch limit(&core::Switches::team_limit, granted);
      EXPECT_LE(error(), tolerance<double>(r.k)) << r.road << granted;
    }
    // Lets the first to the seventh allocation fail in turn. The result must stay right, and the
    // count of live blocks must be back where it was at the end.
    for (int64_t nth = 1; nth <= 7; ++nth) {
      const Switch fail(&core::Switches::fail_allocation, nth);
      EXPECT_LE(error(), tolerance<double>(r.k)) << r.road << nth;
    }
  }
  EXPECT_EQ(ozr_core_switches()->live_blocks, blocks);
}

// Each report replaces the one before it, so a test sees the last one.
std::string reported;

}  // namespace
}  // namespace ozr::test

// A program's own handler. Fortran expects blanks behind a name.
extern "C" void ozr_serv_xerbla(const char* routine, const int64_t* position, size_t length) {
  // The name comes with a length and need not end in a zero. The string takes its blanks too, and
  // the position follows directly behind them.
  ozr::test::reported = std::string(routine, length) + std::to_string(*position);
}

namespace ozr::test {
namespace {

// A factor of zero keeps A and B out of it; wrong arguments change nothing.
TEST(RankKArguments, ZeroesAndWrongOnes) {
  const Threads use(2);
  const int64_t n = 900, k = 100;
  const Dense<double> a{random_matrix<double>(n, k)};
  const std::vector<double> nothing(n * k, std::nan(""));
  // Runs three routines one after the other on the same C, so beta is applied three times when the
  // arguments are right. C has n*n elements whatever order is passed.
  const auto call = [&](char uplo, char trans, int64_t order, int64_t depth, int64_t lda, int64_t ldc, double alpha) {
    std::vector<double> c(n * n, 3);
    const double beta = 2, *from = alpha == 0 ? nothing.data() : a.ptr();
    ozr_blas_dsyrk(&uplo, &trans, &order, &depth, &alpha, from, &lda, &beta, c.data(), &ldc);
    ozr_blas_dsyr2k(&uplo, &trans, &order, &depth, &alpha, from, &lda, from, &lda, &beta, c.data(), &ldc);
    ozr_blas_dgemmt(&uplo, &trans, "T", &order, &depth, &alpha, from, &lda, from, &lda, &beta, c.data(), &ldc);
    return c;
  };
  const auto zero = call('L', 'N', n, k, n, n, 0);
  // Elements lie column by column: number n is row 0 of column 1, above the diagonal, and stays 3.
  // Number 1 is row 1 of column 0, in the lower triangle, and becomes 3*2*2*2 = 24.
  EXPECT_EQ(zero[n], 3);
  EXPECT_EQ(zero[1], 24);
  const std::vector<double> unchanged(n * n, 3);
  EXPECT_EQ(call('?', 'N', n, k, n, n, 1), unchanged);
  // Gemmt is called last, so its report is the one kept; uplo is its first argument.
  EXPECT_EQ(reported, "DGEMMT          1");
  EXPECT_EQ(call('L', '?', n, k, n, n, 1), unchanged);
  EXPECT_EQ(call('L', 'N', -1, k, n, n, 1), unchanged);
  EXPECT_EQ(call('L', 'N', n, -1, n, n, 1), unchanged);
  EXPECT_EQ(call('L', 'N', n, k, n - 1, n, 1), unchanged);
  // With 'T' A has as many rows as the depth, here none, yet a leading dimension must be at least
  // 1. Had the call gone on, beta would have changed C even without any depth.
  EXPECT_EQ(call('L', 'T', n, 0, 0, n, 1), unchanged);
  EXPECT_EQ(call('L', 'N', n, k, n, n - 1, 1), unchanged);
}

}  // namespace
}  // namespace ozr::test
