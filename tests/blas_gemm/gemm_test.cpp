// ozr_blas_?gemm on all its roads.
#include <array>
#include <cstring>

#include "ozr/blas.h"
#include "support/product.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Runs the threaded gemm along its different roads and checks the products, plus what must hold on
// failure, for odd shapes and for exact bits. The processor class, team size and block size are
// set through scoped objects, which have to be in place before the product is computed because
// they steer the choice of road. Product carries the operands and judges a result, while Road
// counts how often a named road was taken. Some tests compare bit by bit instead of within a
// tolerance.
template <class T>
class Gemm : public ::testing::Test {};
TYPED_TEST_SUITE(Gemm, Elements);

// One case that should lead to a road. The choice can differ between element types, so precisions
// lists the letters the row is meant for, and other types skip it.
struct Route {
  const char *road, *precisions;
  int cpu_class;
  Shape shape;
  int threads;
};
const Route routes[] = {
    {"gemm.no_copy_3d", "d", 5, {33, 65, 48}, 4},           {"gemm.no_copy_3d", "sd", 5, {32, 48, 300}, 8},
    {"gemm.no_copy_3d", "d", 6, {50, 50, 41}, 4},           {"gemm.no_copy_3d", "d", 7, {65, 65, 24}, 4},
    {"gemm.no_copy_3d", "sd", 5, {100, 3001, 3}, 8},        {"gemm.own_blocks", "sdcz", 5, {130, 65, 24}, 4},
    {"gemm.own_blocks", "dcz", 5, {24, 130, 33}, 4},        {"gemm.own_blocks", "sdcz", 5, {400, 65, 16}, 4},
    {"gemm.own_blocks", "sdcz", 7, {400, 130, 16}, 4},      {"gemm.shared_a", "sdcz", 5, {1001, 4000, 16}, 4},
    {"gemm.shared_a", "dc", 7, {1001, 4000, 9}, 4},         {"gemm.shared_a_and_b", "dcz", 6, {65, 65, 24}, 4},
    {"gemm.shared_a_and_b", "sdcz", 6, {600, 600, 400}, 8}, {"gemm.look_ahead", "sd", 5, {2001, 400, 1537}, 4},
    {"gemm.look_ahead", "z", 5, {2001, 100, 1537}, 4},      {"gemm.look_ahead", "z", 7, {2001, 100, 1537}, 4},
    {"gemm.look_ahead", "dcz", 6, {601, 300, 800}, 4},      {"gemm.split_k", "sdcz", 5, {1305, 130, 1305}, 8},
    {"gemm.split_k", "sdcz", 7, {140, 140, 1537}, 4},       {"gemm.split_k", "dc", 6, {65, 65, 400}, 4},
    {"gemm.free_pieces", "d", 7, {1300, 1301, 1300}, 4},    {"gemm.free_pieces", "sc", 5, {2100, 640, 1600}, 6},
    {"gemm.free_pieces", "z", 7, {1001, 4100, 123}, 3},     {"gemm.long_sums", "sdcz", 5, {5, 8, 20000}, 3},
    {"gemm.long_sums", "sdcz", 7, {40, 43, 1537}, 4}};

TYPED_TEST(Gemm, EveryRoadGivesTheProduct) {
  const AllThreads all;
  using T = TypeParam;
  for (const Route& r : routes) {
    if (!std::strchr(r.precisions, letter<T>)) continue;
    SCOPED_TRACE(::testing::Message() << r.road << " class " << r.cpu_class << ' ' << r.shape.m << ' ' << r.shape.n);
    const Switch cpu(&Switches::cpu_class, r.cpu_class);
    const Threads threads(r.threads);
    const Product<T> plain(r.shape);
    expect_products_on(r.road, plain);
    // The road is no longer checked here, only the product: work planned for four or eight threads
    // has to be finished by three at most.
    const Switch limit(&Switches::team_limit, 3);  // the machine grants fewer threads than asked for
    EXPECT_TRUE(plain.is_right(plain.threaded()));
  }
}

// Letters, factors and edges on small blocks, so that every body goes through many of them.
TYPED_TEST(Gemm, AllLettersOnManySmallBlocks) {
  using T = TypeParam;
  // Small blocks make these moderate shapes cross many block edges.
  const Switch blocks(&Switches::block_size, 48);
  const struct {
    int cpu_class;
    Shape shape;
  } cases[] = {
      {5, {150, 77, 41}}, {7, {1000, 4000, 9}}, {7, {200, 200, 1537}}, {6, {203, 320, 70}}, {6, {520, 230, 680}}};
  for (const auto& c : cases) {
    const Switch cpu(&Switches::cpu_class, c.cpu_class);
    int threads = 0;
    for (const char* ta : {"N", "T", "C"})
      for (const char* tb : {"N", "T", "C"}) {
        // The counter steps through the team sizes here and, already raised, through beta on the
        // next line. The first pair runs 1 thread with beta 0.5, the second 2 threads with 1.5,
        // the third 4 threads with -0.5.
        const Threads team(std::array{1, 2, 4, 7}[threads++ % 4]);
        const Product<T> p(c.shape, ta, tb, T(real_t<T>(threads % 3 - 0.5)));
        EXPECT_TRUE(p.is_right(p.threaded())) << ta << tb << " class " << c.cpu_class << " m " << c.shape.m;
      }
  }
}

// Rows of the grid with different numbers of row blocks still pack columns together.
TYPED_TEST(Gemm, UnevenGridRowsMeetAtEveryPanel) {
  const Switch cpu(&Switches::cpu_class, cpu::many_core), blocks(&Switches::block_size, 16);
  const Threads threads(4);
  const Road road("gemm.shared_a_and_b");
  // Twenty heights from 120 to 576. With blocks of 16, a height such as 120 makes seven and a half
  // blocks, which four threads cannot share evenly.
  for (int64_t m = 120; m < 600; m += 24) {
    const Product<TypeParam> p({m, 320, 70});
    EXPECT_TRUE(p.is_right(p.threaded())) << m;
  }
  // Not each height has to take this road, but more than five must, or the test would say little
  // about it.
  EXPECT_GT(road.runs(), 5);
}

TYPED_TEST(Gemm, FailingAllocationsLeaveTheResultWhole) {
  auto& fail = ozr_core_switches()->fail_allocation;
  for (const Route& r : routes) {
    // Each case is repeated once per allocation, so the big ones are left out: 1001 * 4000 * 16 is
    // about 64 million and is skipped, 1001 * 4000 * 9 is about 36 million and runs.
    const bool large = r.shape.m * r.shape.n * r.shape.k > 62'000'000;
    if (large || !std::strchr(r.precisions, letter<TypeParam>)) continue;
    const Switch cpu(&Switches::cpu_class, r.cpu_class);
    const Threads threads(r.threads);
    // With beta 2, a fallback that scaled C again after a failed attempt would give 4C and be
    // noticed.
    const Product<TypeParam> p(r.shape, "N", "N", TypeParam(2));
    // Read once the operands exist, so that only blocks left behind by the calls can change the
    // count.
    const int64_t before = ozr_core_switches()->live_blocks;
    for (int n = 1; n < 100; ++n) {
      fail = n;
      EXPECT_TRUE(p.is_right(p.threaded())) << r.road << " allocation " << n;
      // A value still above zero means the call made fewer than n allocations and none failed, so
      // larger n would add nothing. The exchange also disarms the switch for the next case.
      if (fail.exchange(0) > 0) break;  // the call needs fewer
    }
    EXPECT_EQ(ozr_core_switches()->live_blocks, before) << r.road;
  }
}

TYPED_TEST(Gemm, StrictResultsDependOnNoThreadCount) {
  const Switch strict(&Switches::strict, 1);
  // One of the shapes has a single row, so strict mode is also tested where the product is only a
  // vector times a matrix.
  for (const int cpu_class : {5, 6, 7})
    for (const Shape s : {Shape{211, 150, 400}, {2001, 210, 1600}, {1, 300, 500}}) {
      const Switch cpu(&Switches::cpu_class, cpu_class);
      const Product<TypeParam> p(s, "T", "N", TypeParam(real_t<TypeParam>(0.7)));
      Dense<TypeParam> first;
      for (const int t : {1, 2, 3, 8}) {
        const Threads threads(t);
        const auto found = p.threaded();
        // One thread has to come first in the list: its result is checked against the true
        // product, and the others only have to equal it bit for bit.
        if (t == 1) {
          first = found;
          EXPECT_TRUE(p.is_right(first));
        }
        EXPECT_TRUE(found.data == first.data) << "class " << cpu_class << " m " << s.m << " threads " << t;
      }
    }
}

// Products that are something smaller, with every letter.
// The direct solver cuts its products by the team, and promises the same bits on any.
TYPED_TEST(Gemm, PartsHaveTheBitsOfTheWhole) {
  using T = TypeParam;
  const Threads alone(1);
  const T minus = -1, one = 1;
  const int64_t n = 40;
  for (const int64_t bytes : {512, 1024, 1536, 2048, 4096})  // from one column of A to the next
    for (const int64_t k : {17, 60, 127}) {
      // For double, 512 bytes give m = 64 and pieces of 8 rows; for complex double, 32 and 4. The
      // eight pieces cover all rows with none left over.
      const int64_t m = bytes / sizeof(T), part = m / 8;
      const auto a = random_matrix<T>(m, k, 1), b = random_matrix<T>(k, n, 2);
      auto whole = random_matrix<T>(m, n, 3), parts = whole;
      entry::gemm("N", "N", &m, &n, &k, &minus, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, whole.ptr(), &whole.ld);
      // Each piece starts i rows further down in A and C but keeps the leading dimensions of the
      // whole, and B is the same for all. The pieces have to round exactly as the single call
      // does.
      for (int64_t i = 0; i < m; i += part)
        entry::gemm("N", "N", &part, &n, &k, &minus, a.ptr() + i, &a.ld, b.ptr(), &b.ld, &one, parts.ptr() + i,
                    &parts.ld);
      EXPECT_TRUE(parts.data == whole.data) << bytes << ' ' << k;
    }
}

TYPED_TEST(Gemm, DegenerateShapesAndStripes) {
  using T = TypeParam;
  const Threads threads(4);
  for (const int cpu_class : {5, 6, 7})
    for (const Shape s :
         {Shape{1, 90, 70}, {90, 1, 70}, {1, 1, 9}, {400, 300, 1}, {30, 20, 0}, {500, 3, 90}, {5, 40, 64}})
      for (const char* ta : {"N", "T", "C"})
        for (const char* tb : {"N", "T", "C"})
          for (const T beta : {T(0), T(2)}) {
            const Switch cpu(&Switches::cpu_class, cpu_class);
            const Product<T> p(s, ta, tb, beta);
            ASSERT_TRUE(p.is_right(p.threaded())) << s.m << ' ' << s.n << ' ' << s.k << ta << tb;
          }
  // Created after the loop, so that the counts below refer to the products that follow.
  const Road columns("gemmger.pieces"), stripes("gemm.stripes");
  const Product<T> outer({400, 400, 1}, "T", "N"), p({101, 67, 30});
  // Depth 1 makes this an outer product, which has to go to the road for columns exactly once.
  outer.threaded();
  EXPECT_EQ(columns.runs(), 1);
  // Four settings, so four runs are expected below, including the one with a single stripe and the
  // one with more stripes than threads.
  for (const int count : {1, 2, 3, 9}) {
    ozr_serv_set_num_stripes(count);
    EXPECT_TRUE(p.is_right(p.threaded())) << count;
  }
  // The setting outlives this test, so it is put back to zero.
  ozr_serv_set_num_stripes(0);
  EXPECT_EQ(stripes.runs(), 4);
}

// The factors can hold anything then, whatever routine does the work.
TYPED_TEST(Gemm, AlphaZeroOnlyScalesC) {
  using T = TypeParam;
  const Threads threads(4);
  for (const Shape s : {Shape{1, 90, 70}, {90, 1, 70}, {100, 300, 1}, {150, 150, 150}}) {
    Product<T> p(s, "N", "T", T(2));
    // Set after construction, so the same operands now describe a call in which A and B have no
    // effect. Filling them with NaN makes a read of either show up in C.
    p.alpha = 0;
    for (auto* factor : {&p.a, &p.b}) std::fill(factor->data.begin(), factor->data.end(), T(std::nan("")));
    Dense<T> twice = p.c;
    // Doubling is exact in binary floating point, so the comparison can ask for a difference of
    // zero.
    for (T& x : twice.data) x *= T(2);
    EXPECT_EQ(difference(p.threaded(), twice), 0) << s.m << ' ' << s.n << ' ' << s.k;
  }
}

// Others may be reading C, or its memory may be protected.
TYPED_TEST(Gemm, WithoutEffectItWritesNothing) {
  using T = TypeParam;
  // Constant static data can lie in read-only memory, where a write would crash the test instead
  // of passing unnoticed.
  static const T c[4] = {1, 2, 3, 4};
  const int64_t n = 2;
  for (const int64_t k : {0, 1, 2}) {
    // Alpha is 1 when k is 0, and 0 when k is 1 or 2. Either way there is no product to add, and
    // with beta 1 C keeps its value.
    const T alpha = k == 0, one = 1;
    entry::gemm("N", "N", &n, &n, &k, &alpha, c, &n, c, &n, &one, const_cast<T*>(c), &n);
  }
}

TEST(GemmArguments, WrongOnesAreReportedAndNothingIsWritten) {
  const Threads threads(4);
  const Product<double> p({300, 300, 300});
  Dense<double> c = p.c;
  const int64_t n = 300, small = 299, negative = -1, none = 0;
  const double one = 1;
  // Returns what the call printed to the error stream. The calls run while the table below is
  // built, all on the same C.
  const auto call = [&](const char* ta, ozr_in k, ozr_in lda, ozr_in ldb, ozr_in ldc) {
    ::testing::internal::CaptureStderr();
    entry::gemm(ta, "N", &n, &n, k, &one, p.a.ptr(), lda, p.b.ptr(), ldb, &one, c.ptr(), ldc);
    return ::testing::internal::GetCapturedStderr();
  };
  // Each case breaks one rule. In the fourth, k is 0 but a leading dimension still has to be at
  // least 1, so 0 is reported too.
  const std::pair<std::string, std::string> reports[] = {
      {call("X", &n, &n, &n, &n), "Parameter 1 "},      {call("N", &negative, &n, &n, &n), "Parameter 5 "},
      {call("N", &n, &small, &n, &n), "Parameter 8 "},  {call("T", &none, &none, &n, &n), "Parameter 8 "},
      {call("N", &n, &n, &small, &n), "Parameter 10 "}, {call("N", &n, &n, &n, &small), "Parameter 13 "}};
  // The blank after the number matters: without it "Parameter 1" would also match a report about
  // parameter 10 or 13.
  for (const auto& [found, wanted] : reports) EXPECT_NE(found.find(wanted), std::string::npos) << found;
  EXPECT_EQ(std::memcmp(c.ptr(), p.c.ptr(), c.data.size() * sizeof(double)), 0);
}

}  // namespace
}  // namespace ozr::test
