// ozr_blas_?gemm on kernel interface 1: every scheme, on the processor that takes it.
#include <cstring>

#include "ozr/blas.h"
#include "support/product.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Runs gemm on kernel interface 1 and checks each scheme on the kind of processor that leads to
// it. A Processor describes the machine, Machine makes the core report it, and on_every_route()
// sets up machine and team for each table row before it hands over to the test. These settings
// have to stay in place during the product, because the choice of scheme depends on them.
template <class T>
class Interface1Gemm : public ::testing::Test {
  // As a member of the fixture it is set before each test body. The plain TEST further down has no
  // fixture and sets the interface itself.
  const Switch<int32_t> interface { &Switches::kernel_interface, 1 };
};
TYPED_TEST_SUITE(Interface1Gemm, Elements);

// Only the class is required. A row such as {5, 0, 2, 0} sets vkt 0, family 2 and descriptors 0,
// and leaves the cache at 0.
struct Processor {
  int cpu_class, vkt = 0, family = 0, descriptors = 1;
  int64_t cache = 0;
};
// Makes the core answer as this processor.
struct Machine {
  const Switch<int32_t> cpu, vkt, maker, family, descriptors;
  const Switch<int64_t> cache;
  // The maker is not given separately but follows from the family: family 0 sets it to 1, other
  // families set it to 0.
  explicit Machine(const Processor& p)
      : cpu(&Switches::cpu_class, p.cpu_class),
        vkt(&Switches::vkt, p.vkt),
        maker(&Switches::maker, p.family == 0),
        family(&Switches::family, p.family),
        descriptors(&Switches::descriptors, p.descriptors),
        cache(&Switches::cache_bytes, p.cache) {}
};

struct Route {
  const char *road, *precisions;
  Processor processor;
  Shape shape;
  int threads;
};
// 1 MiB and 8 MiB. In the table the double rows for class 2 with vkt 1 use the large one for
// own_copies and the small one for cache_blocks.
constexpr int64_t small_cache = 1 << 20, large_cache = 8 << 20;
const Route routes[] = {
    {"interface_1.rows", "sdcz", {7}, {301, 100, 40}, 7},
    {"interface_1.columns", "sdcz", {6}, {100, 303, 40}, 4},
    {"interface_1.rows", "sdcz", {5, 0, 0, 2}, {301, 200, 40}, 4},  // an unknown kind of descriptors
    {"interface_1.grid", "sd", {2}, {200, 205, 90}, 4},
    {"interface_1.grid", "d", {2}, {901, 100, 90}, 5},
    {"interface_1.group_b", "cz", {2}, {203, 207, 400}, 7},
    {"interface_1.own_copies", "d", {2, 1, 0, 1, large_cache}, {1003, 1001, 150}, 4},
    {"interface_1.own_copies", "cz", {2, 1, 0, 1, small_cache}, {801, 803, 201}, 4},
    {"interface_1.own_copies", "s", {2, 1, 0, 1, large_cache}, {2050, 2051, 513}, 4},
    {"interface_1.cache_blocks", "d", {2, 1, 0, 1, small_cache}, {700, 701, 300}, 24},
    {"interface_1.cache_blocks", "s", {2, 1, 0, 1, small_cache}, {700, 701, 513}, 24},
    {"interface_1.group_a", "d", {3, 0, 0, 1, small_cache}, {1003, 401, 602}, 8},
    {"interface_1.group_a", "d", {4}, {1003, 401, 602}, 8},
    {"interface_1.group_b", "cz", {3}, {401, 403, 404}, 4},
    {"interface_1.grid", "sdcz", {4}, {401, 403, 404}, 4},
    {"interface_1.balanced_grid", "sdcz", {5}, {600, 203, 250}, 12},
    {"interface_1.grid", "d", {5, 0, 1, 0}, {301, 200, 40}, 4},
    {"interface_1.grid", "d", {5, 0, 3, 0}, {301, 200, 40}, 4},
    {"interface_1.grid", "sdz", {5, 0, 2, 0}, {301, 200, 40}, 4}};

// The machine and the thread setting are named locals, so they last until check returns. Rows not
// meant for the element type are skipped, as precisions says.
template <class T, class Check>
void on_every_route(Check check) {
  for (const Route& r : routes) {
    if (!std::strchr(r.precisions, letter<T>)) continue;
    SCOPED_TRACE(::testing::Message() << r.road << " class " << r.processor.cpu_class << ' ' << r.shape.m);
    const Machine machine(r.processor);
    const Threads threads(r.threads);
    check(r);
  }
}

TYPED_TEST(Interface1Gemm, EverySchemeGivesTheProduct) {
  using T = TypeParam;
  on_every_route<T>([](const Route& r) {
    const Product<T> plain(r.shape);
    expect_products_on(r.road, plain);
    // With one thread granted, the whole plan made for the larger team falls to a single thread.
    for (const int granted : {1, 3}) {  // the machine grants fewer threads than asked for
      const Switch limit(&Switches::team_limit, granted);
      EXPECT_TRUE(plain.is_right(plain.threaded())) << granted;
    }
  });
}

// Several panels and blocks in each direction, teams that fill no grid, with and without dynamic teams.
TYPED_TEST(Interface1Gemm, AllLettersOnSmallBlocksForAnyTeam) {
  using T = TypeParam;
  const Switch blocks(&Switches::block_size, 32);
  const Processor processors[] = {{2}, {2, 1, 0, 1, large_cache}, {3}, {4}, {5}, {6}, {5, 0, 2, 0}};
  int turn = 0;
  for (const Processor& p : processors)
    for (const char* ta : {"N", "T", "C"})
      for (const char* tb : {"N", "T", "C"}) {
        const Machine machine(p);
        // One counter drives three settings. Turn 1 has 2 threads, dynamic teams on and beta 0.5;
        // turn 2 has 4 threads, dynamic teams off and beta 1.5.
        const Threads threads(std::array{1, 2, 4, 7, 8, 13}[++turn % 6]);
        ozr_serv_set_dynamic(turn % 2);
        const Product<T> x({403, 410, 201}, ta, tb, T(real_t<T>(turn % 3 - 0.5)));
        EXPECT_TRUE(x.is_right(x.threaded())) << ta << tb << " class " << p.cpu_class << " turn " << turn;
      }
  // The setting is global, and the last turn may have left it off.
  ozr_serv_set_dynamic(1);
}

TYPED_TEST(Interface1Gemm, FailingAllocationsLeaveTheResultWhole) {
  using T = TypeParam;
  auto& fail = ozr_core_switches()->fail_allocation;
  on_every_route<T>([&](const Route& r) {
    // Keeps the schemes whose names contain one of these parts: group_a, group_b, own_copies and
    // also cache_blocks. Rows, columns and both grids are left out.
    const bool packs = std::strstr(r.road, "_a") || std::strstr(r.road, "_b") || std::strstr(r.road, "copies");
    if (!packs || r.shape.m > 2000) return;
    const Product<T> x(r.shape, "N", "N", T(2));
    const int64_t before = ozr_core_switches()->live_blocks;
    for (int n = 1; n < 12; ++n) {
      fail = n;
      EXPECT_TRUE(x.is_right(x.threaded())) << "allocation " << n;
      // What is left of the countdown shows that the call needed fewer than n allocations, so the
      // loop can end. The exchange also clears the switch for the next row.
      if (fail.exchange(0) > 0) break;
    }
    EXPECT_EQ(ozr_core_switches()->live_blocks, before);
  });
}

// A scheme for very tall products only: all pack each panel of B together.
TEST(Interface1Tall, PackedColumnsForAllThreads) {
  const Switch interface(&Switches::kernel_interface, 1), cpu(&Switches::cpu_class, cpu::ssse3);
  const Threads threads(5);  // the fifth has no rows
  const Road road("interface_1.shared_b");
  const int64_t m = 8001, n = 3001, k = 5;
  // x is a random vector for checking the result without a second full product.
  const auto a = random_matrix<double>(m, k, 1), b = random_matrix<double>(k, n, 2), x = random_matrix<double>(n, 1, 3);
  Dense<double> c(m, n);
  const double one = 1, zero = 0;
  entry::gemm("N", "N", &m, &n, &k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &zero, c.ptr(), &c.ld);
  // Compares C * x with A * (B * x). That takes about 24 million multiplications for C * x and few
  // for the rest, against 120 million for computing the product again.
  EXPECT_LE(difference(multiply(c, x), multiply(a, multiply(b, x))), tolerance<double>(n));
  EXPECT_EQ(road.runs(), 1);
}

// No product: C is scaled, whatever A and B hold.
TYPED_TEST(Interface1Gemm, WithoutAProductCIsScaled) {
  using T = TypeParam;
  for (const int cpu_class : {2, 4, 5, 6})
    for (const T beta : {T(0), T(1), T(3)})
      for (const int64_t k : {int64_t{0}, int64_t{300}}) {
        const Machine machine({cpu_class});
        const Threads threads(4);
        Product<T> x({400, 300, k}, "N", "N", beta);
        // Two ways to have no product: no depth with alpha 1, or depth 300 with alpha 0.
        x.alpha = k == 0 ? T(1) : T(0);
        std::fill(x.a.data.begin(), x.a.data.end(), T(std::nan("")));
        auto expected = x.c;
        // For beta 0 the expected value is a plain zero, and otherwise one multiplication per
        // element, which the library has to match exactly.
        for (T& element : expected.data) element = beta == T(0) ? T(0) : beta * element;
        EXPECT_EQ(difference(x.threaded(), expected), 0) << "class " << cpu_class << " k " << k;
      }
}

}  // namespace
}  // namespace ozr::test
