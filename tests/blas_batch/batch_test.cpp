// Batches of multiplies and solves against the same problems one by one.
#include "ozr/blas_batch.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Builds groups of random problems, solves them one at a time on a single thread with gemm or
// trsm, and compares with what one batch call makes of the same inputs. `Arguments` collects the
// arrays for that call: `add_group` once per group, `add` once per problem, then `list` before the
// call. The two `error_of_` functions return the largest difference, and the tests run them with
// 64-bit and 32-bit integers and count through `Road` which way the work went. The later tests
// cover wrong sizes, strided batches, direct entries and prepared kernels.
template <class T>
class Batches : public ::testing::Test {};
TYPED_TEST_SUITE(Batches, Elements);

struct Group {
  char transa, transb;  // for solves: side and uplo
  // k is ignored for solves. A size of 0 is allowed and adds no matrices, though the group still
  // takes its place in the argument arrays.
  int64_t m, n, k, size;
};

// The arguments of a batch as its callers hold them, with integers of type I.
template <class T, class I>
struct Arguments {
  // `plain` and `nonunit` are the transposition and diagonal letters of trsm_batch, N for each
  // group.
  std::vector<char> transa, transb, plain, nonunit;
  std::vector<I> m, n, k, lda, ldb, ldc, size;
  std::vector<T> alpha, beta;
  // From here on there is one entry per problem, running through the groups in order, while the
  // vectors above have one per group.
  std::vector<Dense<T>> a, b, c;
  std::vector<const T*> a_list, b_list;
  std::vector<T*> c_list;

  void add(Dense<T> first, Dense<T> second, Dense<T> result) {
    a.push_back(std::move(first));
    b.push_back(std::move(second));
    c.push_back(std::move(result));
  }
  void add_group(const Group& g, int64_t ld_a, int64_t ld_b, int64_t ld_c) {
    transa.push_back(g.transa), transb.push_back(g.transb), plain.push_back('N'), nonunit.push_back('N');
    m.push_back(g.m), n.push_back(g.n), k.push_back(g.k), size.push_back(g.size);
    lda.push_back(ld_a), ldb.push_back(ld_b), ldc.push_back(ld_c);
    // `size` already includes this group, so beta is 0.5 for the first group, 1 for the second, 0
    // for the third, and then starts over.
    alpha.push_back(T(real_t<T>(1.5))), beta.push_back(T(real_t<T>(0.5) * (size.size() % 3)));
  }
  // Call it once, after the last `add`: it appends, so a second call would list the matrices
  // twice.
  void list() {
    for (size_t i = 0; i < c.size(); ++i)
      a_list.push_back(a[i].ptr()), b_list.push_back(b[i].ptr()), c_list.push_back(c[i].ptr());
  }
};
ozr_in wide(const std::vector<int64_t>& v) { return v.data(); }
// Only the pointer type changes; the integers stay 32 bits wide. The last argument of the batch
// calls, 1 for 32-bit integers and 0 for 64-bit ones, must match, or they would be read in pairs.
ozr_in wide(const std::vector<int32_t>& v) { return reinterpret_cast<ozr_in>(v.data()); }

template <class T, class I>
double error_of_products(const std::vector<Group>& groups, bool three_products) {
  Arguments<T, I> x;
  std::vector<Dense<T>> expected;
  for (const Group& g : groups) {
    const bool ta = g.transa != 'N', tb = g.transb != 'N';
    // The leading dimensions are one more than the stored rows, matching the gap of 1 given to
    // `random_matrix` below. A transposed A is stored as k by m, so its rows are k.
    x.add_group(g, (ta ? g.k : g.m) + 1, (tb ? g.n : g.k) + 1, g.m + 1);
    for (int64_t i = 0; i < g.size; ++i) {
      // Seeds are 10 apart, so no two matrices share one: problem 3 takes 30, 31 and 32.
      const uint64_t seed = 10 * x.c.size();
      x.add(random_matrix<T>(ta ? g.k : g.m, ta ? g.m : g.k, seed, 1),
            random_matrix<T>(tb ? g.n : g.k, tb ? g.k : g.n, seed + 1, 1), random_matrix<T>(g.m, g.n, seed + 2, 1));
      // Copied before anything runs, because gemm needs the old C wherever beta isn't zero.
      expected.push_back(x.c.back());
      const auto &a = x.a.back(), &b = x.b.back();
      // Lives for one pass of the loop, so the batch call further down runs with the thread count
      // of the test.
      const Threads alone(1);
      entry::gemm(&g.transa, &g.transb, &g.m, &g.n, &g.k, &x.alpha.back(), a.ptr(), &a.ld, b.ptr(), &b.ld,
                  &x.beta.back(), expected.back().ptr(), &expected.back().ld);
    }
  }
  x.list();
  const I count = groups.size();
  // The routines come wrapped in generic lambdas, as the name of an overloaded function can't be
  // passed to an `auto` parameter.
  const auto run = [&](auto routine) {
    routine(x.transa.data(), x.transb.data(), wide(x.m), wide(x.n), wide(x.k), x.alpha.data(), x.a_list.data(),
            wide(x.lda), x.b_list.data(), wide(x.ldb), x.beta.data(), x.c_list.data(), wide(x.ldc),
            reinterpret_cast<ozr_in>(&count), wide(x.size), int32_t{sizeof(I) == 4});
  };
  // gemm3m is for complex elements only. Real types fall through to gemm_batch even when three
  // products are asked for, so exactly one batch call is made either way.
  if constexpr (is_complex<T>) {
    if (three_products) run([](auto... v) { entry::gemm3m_batch(v...); });
  }
  if (!is_complex<T> || !three_products) run([](auto... v) { entry::gemm_batch(v...); });
  // Results without elements are skipped. A group with k = 0 still counts, since its C must become
  // beta * C.
  double largest = 0;
  for (size_t i = 0; i < expected.size(); ++i)
    if (x.c[i].rows * x.c[i].columns > 0) largest = std::max(largest, difference(x.c[i], expected[i]));
  return largest;
}

TYPED_TEST(Batches, ProductsOnEveryRoad) {
  const AllThreads all;
  using T = TypeParam;
  // Ordinary groups stand beside one of size 0, one without rows and one of depth 0, which must
  // not shift the matrices of their neighbours.
  const std::vector<Group> mixed = {{'N', 'N', 20, 3, 7, 2},   {'N', 'N', 5, 5, 5, 0},   {'T', 'N', 0, 4, 4, 3},
                                    {'T', 'C', 33, 25, 9, 30}, {'N', 'T', 150, 4, 4, 5}, {'C', 'N', 60, 2, 0, 4}};
  struct Case {
    // Null where the test checks the results but not the way they were reached.
    const char* road;
    std::vector<Group> groups;
  };
  for (const int threads : {1, 4, 7})
    for (const Case& c : {Case{nullptr, {{'N', 'T', 60, 30, 20, 1}}},
                          {nullptr, {{'C', 'N', 60, 1, 20, 1}}},
                          {nullptr, {{'N', 'N', 12, 7, 5, 300}}},
                          {nullptr, {{'T', 'N', 240, 1, 50, 30}, {'N', 'N', 150, 1, 9, 9}}},
                          {nullptr, {{'N', 'N', 31 * threads + 1, 31 * threads + 1, 31 * threads + 1, 3}}},
                          {nullptr, {}},
                          {"batch.rows", mixed},
                          {"batch.pieces", {{'T', 'N', 300, 100, 20, 1}, {'N', 'C', 40, 333, 20, 1}}},
                          {"batch.pieces", {{'N', 'N', 90, 70, 20, 2}, {'N', 'N', 0, 0, 20, 1}}}}) {
      const Threads use(threads);
      // Without a name to check, some road is still watched, but its count is not read.
      const Road road(c.road ? c.road : "batch.rows");
      // The inner parentheses keep the macro from splitting its arguments at the comma between the
      // template arguments.
      ASSERT_LE((error_of_products<T, int64_t>(c.groups, false)), tolerance<T>(30)) << threads;
      // The bound is three times wider because gemm3m saves a multiplication by forming sums
      // first, which costs accuracy in the single parts.
      ASSERT_LE((error_of_products<T, int32_t>(c.groups, true)), tolerance<T>(90)) << threads;
      if (c.road) {
        // Two runs, one for each integer width. The reference products use one thread and add
        // nothing.
        EXPECT_EQ(road.runs(), threads > 1 ? 2 : 0) << c.road << threads;
      }
    }
}

// A wrong size in one group leaves the others right.
TEST(BatchArguments, WrongSizeInOneGroup) {
  const Threads use(4);
  const double alpha[] = {1, 1}, beta[] = {0, 0};
  for (const int64_t columns : {1, 60}) {
    // The first group has m = -30 and 9 problems, the second is valid with 30, so the pointer
    // lists below need 39 entries.
    const int64_t groups = 2, size[] = {9, 30}, m[] = {-30, 60}, n[] = {columns, columns}, k[] = {60, 60};
    const std::vector<double> ones(60 * 60, 1);
    std::vector<double> c(60 * 60 * 30);
    std::vector<const double*> operands(39, ones.data());
    std::vector<double*> results(39, nullptr);
    // The valid group starts at entry 9: the skipped group must still move the position in the
    // lists forward. Its own results stay null, so nothing can be written there.
    for (int i = 0; i < 30; ++i) results[9 + i] = &c[60 * columns * i];
    // k doubles as the three leading dimensions, 60 for either group.
    ozr_blas_dgemm_batch("NN", "NN", m, n, k, alpha, operands.data(), k, operands.data(), k, beta, results.data(), k,
                         &groups, size, 0);
    // Sixty products 1 * 1 add up to 60. With one column only the first 1800 elements of c may
    // hold it, so a stray 60 elsewhere changes the count.
    EXPECT_EQ(std::count(c.begin(), c.end(), 60), 60 * columns * 30);
  }
}

TYPED_TEST(Batches, ProductsAtEqualDistances) {
  using T = TypeParam;
  const Threads use(4);
  // Stride 0 uses one A for all products, a negative stride walks B backwards, and C has 3
  // elements between results that must stay as they were.
  const int64_t m = 13, n = 6, k = 4, count = 10, stridea = 0, strideb = -k * n, stridec = m * n + 3;
  const T one = 1, two = 2;
  const auto a = random_vector<T>(m * k, 1), b = random_vector<T>(k * n * count, 2);
  auto c = random_vector<T>(stridec * count, 3), expected = c;
  // The pointer passed is the B of the first product, which lies last in memory: product i reads
  // from 24 * (9 - i).
  const T* last = b.data() + k * n * (count - 1);
  for (int64_t i = 0; i < count; ++i)
    entry::gemm("N", "N", &m, &n, &k, &two, a.data(), &m, last - i * k * n, &k, &one, &expected[i * stridec], &m);
  entry::gemm_batch_strided("N", "N", &m, &n, &k, &two, a.data(), &m, &stridea, last, &k, &strideb, &one, c.data(), &m,
                            &stridec, &count);
  EXPECT_LE(difference(c, expected), tolerance<T>(k));
}

template <class T, class I>
double error_of_solves(const std::vector<Group>& groups) {
  Arguments<T, I> x;
  std::vector<Dense<T>> expected;
  for (const Group& g : groups) {
    // The triangle has the order of the side it stands on: m from the left, n from the right.
    const int64_t order = g.transa == 'L' ? g.m : g.n;
    // The right-hand sides are kept in `c`, which trsm overwrites, so ldb is a mere filler and `b`
    // stays empty.
    x.add_group(g, order + 1, 1, g.m + 1);
    for (int64_t i = 0; i < g.size; ++i) {
      auto a = random_matrix<T>(order, order, x.c.size(), 1);
      // A heavy diagonal keeps the systems well conditioned, so that the differences show rounding
      // only.
      for (int64_t j = 0; j < order; ++j) a(j, j) += T(order);
      x.add(a, {}, random_matrix<T>(g.m, g.n, 2, 1));
      expected.push_back(x.c.back());
      const Threads alone(1);
      entry::trsm(&g.transa, &g.transb, "N", "N", &g.m, &g.n, &x.alpha.back(), a.ptr(), &a.ld, expected.back().ptr(),
                  &expected.back().ld);
    }
  }
  x.list();
  const I count = groups.size();
  entry::trsm_batch(x.transa.data(), x.transb.data(), x.plain.data(), x.nonunit.data(), wide(x.m), wide(x.n),
                    x.alpha.data(), x.a_list.data(), wide(x.lda), x.c_list.data(), wide(x.ldc),
                    reinterpret_cast<ozr_in>(&count), wide(x.size), int32_t{sizeof(I) == 4});
  double largest = 0;
  for (size_t i = 0; i < expected.size(); ++i) largest = std::max(largest, difference(x.c[i], expected[i]));
  return largest;
}

TYPED_TEST(Batches, Solves) {
  const AllThreads all;
  using T = TypeParam;
  const std::vector<Group> split = {
      {'L', 'U', 25, 100, 0, 10}, {'L', 'L', 5, 5, 0, 0}, {'R', 'L', 300, 7, 0, 4}, {'R', 'U', 20, 12, 0, 9}};
  for (const int threads : {1, 4, 7})
    for (const std::vector<Group>& groups : {std::vector<Group>{{'L', 'L', 50, 40, 0, 1}},
                                             {{'R', 'U', 40, 12, 0, 101}},
                                             {{'L', 'U', 60, 200, 0, 1}, {'R', 'L', 30, 10, 0, 2}},
                                             {},
                                             split}) {
      const Threads use(threads);
      const Road road("batch.vectors");
      ASSERT_LE((error_of_solves<T, int64_t>(groups)), tolerance<T>(50)) << threads;
      ASSERT_LE((error_of_solves<T, int32_t>(groups)), tolerance<T>(50)) << threads;
      // `split` is the only list with four groups, so the size singles it out. At 4 threads its
      // two calls take this road once each; at 1 and 7 threads none is expected.
      EXPECT_EQ(road.runs(), threads == 4 && groups.size() == 4 ? 2 : 0) << threads;
    }
}

// Small products have a kernel of their own; beyond its limits the threaded multiply takes over.
TYPED_TEST(Batches, DirectEntries) {
  using T = TypeParam;
  const Threads use(4);
  const T alpha = T(real_t<T>(1.5));
  struct Shape {
    int64_t m, n, k;
  };
  // The shapes run from a single element to 130 by 70, and the last has depth 0, where C only
  // becomes beta * C.
  for (const Shape s : {Shape{1, 1, 1}, {5, 3, 7}, {16, 16, 16}, {33, 13, 20}, {1, 40, 3}, {130, 70, 40}, {7, 2, 0}})
    for (const char* ta : {"N", "T", "C"})
      for (const char* tb : {"N", "T", "C"})
        for (const T beta : {T(0), T(2)}) {
          const auto a = *ta == 'N' ? random_matrix<T>(s.m, s.k, 1, 3) : random_matrix<T>(s.k, s.m, 1, 3);
          const auto b = *tb == 'N' ? random_matrix<T>(s.k, s.n, 2, 1) : random_matrix<T>(s.n, s.k, 2, 1);
          auto expected = random_matrix<T>(s.m, s.n, 3, 2), c = expected, d = c;
          const auto run = [&](auto routine, Dense<T>& to) {
            routine(ta, tb, &s.m, &s.n, &s.k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, to.ptr(), &to.ld);
          };
          run([](auto... x) { entry::gemm(x...); }, expected);
          // `expected` is finished by now and `d` has its own copy, so only the jit entry meets
          // NaN in C, which it must overwrite without reading.
          if (beta == T(0)) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));
          run([](auto... x) { entry::gemm_direct_jit(x...); }, c);
          run([](auto... x) { entry::gemm_direct(x...); }, d);
          ASSERT_LE(difference(c, expected), tolerance<T>(s.k)) << s.m << ' ' << s.n << ' ' << s.k << ta << tb;
          ASSERT_LE(difference(d, expected), tolerance<T>(s.k)) << s.m << ' ' << s.n << ' ' << s.k << ta << tb;
        }
}

// Described once, run with other matrices each time.
TYPED_TEST(Batches, PreparedProducts) {
  for_each_width([&] {
    using T = TypeParam;
    const T alpha = T(real_t<T>(1.5)), beta = T(2);
    const int64_t m = 5, n = 4, k = 7, wrong = 3;
    ozr_jit_kernel* kernel = nullptr;
    // O asks for the same as N in the reference below. B is stored as n by k for its conjugate
    // transpose, so its leading dimension is n.
    ASSERT_EQ(entry::jit_create_gemm(&kernel, "O", "C", &m, &n, &k, &alpha, &m, &n, &beta, &m), 0);
    // Sizes, factors and leading dimensions were fixed on creation, so only the kernel and three
    // matrices remain to be passed.
    void (*multiply)(const ozr_jit_kernel*, const T*, const T*, T*);
    if constexpr (std::is_same_v<T, float>) multiply = entry::jit_get_sgemm_ptr(kernel);
    else if constexpr (std::is_same_v<T, double>) multiply = entry::jit_get_dgemm_ptr(kernel);
    else if constexpr (std::is_same_v<T, cfloat>) multiply = entry::jit_get_cgemm_ptr(kernel);
    else multiply = entry::jit_get_zgemm_ptr(kernel);
    // One kernel runs twice with different A and B, which would expose anything it kept from the
    // first run.
    for (const uint64_t seed : {1, 2}) {
      const auto a = random_matrix<T>(m, k, seed), b = random_matrix<T>(n, k, seed + 5);
      auto c = random_matrix<T>(m, n, 3), expected = c;
      entry::gemm("N", "C", &m, &n, &k, &alpha, a.ptr(), &m, b.ptr(), &n, &beta, expected.ptr(), &m);
      multiply(kernel, a.ptr(), b.ptr(), c.ptr());
      EXPECT_LE(difference(c, expected), tolerance<T>(k));
    }
    ozr_blas_ozr_jit_destroy(kernel);
    // A leading dimension of 3 can't hold the 5 rows of A, so creation has to fail with status 2.
    EXPECT_EQ(entry::jit_create_gemm(&kernel, "N", "N", &m, &n, &k, &alpha, &wrong, &k, &beta, &m), 2);
    // The variable still held the address of the destroyed kernel, so a failed creation must
    // overwrite it with null for the next line to destroy nothing.
    EXPECT_EQ(kernel, nullptr);
    ozr_blas_ozr_jit_destroy(kernel);
  });
}

}  // namespace
}  // namespace ozr::test
