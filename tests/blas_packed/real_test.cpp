// Packing once and multiplying many times, in single and double precision.
#include <cstring>

#include "blas/packed/blocks.h"
#include "ozr/gemm.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Packs operands once and multiplies with them repeatedly, in float and double, comparing with a
// separately computed product. Product owns the operands and the expected result, Buffer holds a
// packed operand and notices writes past its end, and check_all pairs packed with ordinary
// operands. Alpha enters only through packing, or through a scaled copy of A, because the multiply
// takes no such factor. Further tests look at buffer sizes, the header of a packed matrix, failing
// allocations and how threads are dealt to a grid.
struct Sizes {
  int64_t m, n, k;
};

// The unnamed first argument only selects the precision. The size returned is in bytes.
size_t packed_size(float, const char* which, const Sizes& s) {
  return ozr_blas_sgemm_pack_get_size(which, &s.m, &s.n, &s.k);
}
size_t packed_size(double, const char* which, const Sizes& s) {
  return ozr_blas_dgemm_pack_get_size(which, &s.m, &s.n, &s.k);
}

// A buffer of just the size asked for, at an odd place, with a guard behind it.
template <class T>
class Buffer {
 public:
  // The extra element makes up for the division rounding down: 4001 bytes in float give 1001
  // elements, where 1000 would be a byte short.
  Buffer(const char* which, const Sizes& s)
      : elements_(packed_size(T(), which, s) / sizeof(T) + 1), memory_(3 + elements_ + 100, guard) {}
  T* data() { return memory_.data() + 3; }
  bool keeps_its_size() const {
    return std::all_of(memory_.begin() + 3 + elements_, memory_.end(), [](T x) { return x == guard; });
  }

 private:
  static constexpr T guard = 12345;
  // Must stay declared before memory_, whose initializer uses it; members are initialized in order
  // of declaration.
  int64_t elements_;
  std::vector<T> memory_;
};

template <class T>
struct Product {
  Sizes s;
  T alpha = T(1.5), beta;
  Dense<T> a, b, c, expected;

  explicit Product(Sizes shape, T with_beta = 0)
      : s(shape),
        beta(with_beta),
        a(random_matrix<T>(s.m, s.k, 1)),
        b(random_matrix<T>(s.k, s.n, 2)),
        c(random_matrix<T>(s.m, s.n, 3, 2)),
        expected(multiply(a, b)) {
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.m; ++i) expected(i, j) = alpha * expected(i, j) + (beta == 0 ? 0 : beta * c(i, j));
    if (beta == 0) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));  // must not be read
  }
  Buffer<T> packed(const char* which, const char* trans, T factor) const {
    // Setting bit 32 turns an ASCII capital into its small letter, so "A" and "a" both choose a.
    // Applying trans here undoes the one that packing applies.
    const Dense<T> x = apply(*trans, (*which | 32) == 'a' ? a : b);
    Buffer<T> to(which, s);
    // The factor is multiplied in while packing. Only one operand may carry alpha: with 1.5 in
    // both, the product would be scaled by 2.25.
    entry::gemm_pack(which, trans, &s.m, &s.n, &s.k, &factor, x.ptr(), &x.ld, to.data());
    EXPECT_TRUE(to.keeps_its_size()) << which << s.m << ' ' << s.n << ' ' << s.k;
    return to;
  }
  void check(const char* ta, const T* x, int64_t ldx, const char* tb, const T* y, int64_t ldy) const {
    Dense<T> found = c;
    entry::gemm_compute(ta, tb, &s.m, &s.n, &s.k, x, &ldx, y, &ldy, &beta, found.ptr(), &found.ld);
    EXPECT_LE(difference(found, expected), tolerance<T>(std::sqrt(s.k + 1.0)))
        << ta << tb << ' ' << s.m << ' ' << s.n << ' ' << s.k;
  }
  // Every combination of packed and ordinary operands.
  void check_all(Buffer<T>& packed_a, Buffer<T>& packed_b) const {
    // An ordinary A has to bring alpha with it, as a packed one already does; otherwise the two
    // wouldn't give the same expected result.
    Dense<T> scaled = a;
    for (T& x : scaled.data) x *= alpha;
    const Dense<T> transposed = apply('T', b);
    check("P", packed_a.data(), 1, "N", b.ptr(), b.ld);
    check("p", packed_a.data(), 1, "T", transposed.ptr(), transposed.ld);
    check("N", scaled.ptr(), scaled.ld, "P", packed_b.data(), 1);
    check("P", packed_a.data(), 1, "P", packed_b.data(), 1);
    check("N", scaled.ptr(), scaled.ld, "N", b.ptr(), b.ld);
  }
};

template <class T>
class Packed : public ::testing::Test {};
using Reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(Packed, Reals);

TYPED_TEST(Packed, OnePackServesAllProducts) {
  const Road strips("compute.strips"), layers("compute.layers"), plain("pack.plain");
  const Sizes shapes[] = {{300, 250, 700}, {130, 60, 1700}, {1, 50, 40}, {50, 50, 50}, {521, 300, 338}, {40, 30, 0}};
  for (const int team : {1, 2, 4, 7})
    for (const Sizes& s : shapes) {
      const Threads threads(team);
      // Beta is 1 for the team of 2 and 0.5 for teams of 1, 4 and 7. Beta 0, with its NaN in c, is
      // left to products built with the default.
      const Product<TypeParam> p(s, TypeParam(team % 3 * 0.5));
      auto a = p.packed("A", "T", p.alpha), b = p.packed("b", "N", 1);
      p.check_all(a, b);
    }
  EXPECT_GT(strips.runs(), 40);
  EXPECT_GT(layers.runs(), 0);
  EXPECT_GT(plain.runs(), 0);
}

TYPED_TEST(Packed, ManyShortColumnsTakeLittleMoreThanTheirSize) {
  const int64_t many = 50'000;
  // The bound is twice the bare matrix: 48 x 50,000 floats are 9.6 million bytes, so the buffer
  // must stay below 19.2 million.
  EXPECT_LT(packed_size(TypeParam(), "A", {48, 3, many}), 2 * 48 * many * sizeof(TypeParam));
  EXPECT_LT(packed_size(TypeParam(), "B", {3, many, 40}), 2 * 40 * many * sizeof(TypeParam));
  const Threads threads(1);
  for (const Sizes& s : {Sizes{2, 3, many}, Sizes{3, many, 2}}) {
    const Product<TypeParam> p(s);
    auto a = p.packed("A", "N", p.alpha), b = p.packed("B", "T", 1);
    p.check_all(a, b);
  }
}

TYPED_TEST(Packed, HeaderTellsBlocksAndShares) {
  const Threads threads(8);
  const Product<TypeParam> p({130, 60, 3100});
  auto a = p.packed("A", "N", 1);
  const int64_t* word = blas::packed::header_of(a.data());
  ASSERT_EQ(word[12], 0);
  int64_t tasks = 1;
  // Words 1 to 3 hold the block sizes and words 4 to 6 the shares, both in the order m, n, k that
  // this loop follows.
  for (int side = 0; const int64_t extent : {p.s.m, p.s.n, p.s.k}) {
    const int64_t block = word[1 + side], share = word[4 + side];
    ASSERT_TRUE(block > 0 && block <= share && share < 2 * extent) << side;
    EXPECT_EQ(share % block, 0) << side;
    // Rounds up, since a last, smaller share is a task too: an extent of 130 in shares of 64 makes
    // 3. Multiplied over the three sides, the tasks must come to one per thread.
    tasks *= (extent + share - 1) / share;
    ++side;
  }
  EXPECT_EQ(tasks, 8);
}

// Packed by other teams, for another kernel interface, with another team to multiply.
TYPED_TEST(Packed, PackedMatricesOfAnyOriginGoTogether) {
  const Product<TypeParam> p({200, 130, 1500}, 1);
  // The team and interface last only for the packing, so each multiply below meets buffers made
  // under settings other than its own.
  const auto packed_by = [&](int team, int kernel_interface, const char* which, TypeParam factor) {
    const Threads threads(team);
    const Switch version(&Switches::kernel_interface, kernel_interface);
    return p.packed(which, "N", factor);
  };
  for (const int interface_a : {1, 2})
    for (const int interface_b : {1, 2}) {
      auto a = packed_by(1, interface_a, "A", p.alpha), b = packed_by(8, interface_b, "B", 1);
      const Threads threads(8);
      p.check_all(a, b);
      const Switch limit(&Switches::team_limit, 3);  // the machine grants fewer threads than asked for
      p.check_all(a, b);
    }
}

TYPED_TEST(Packed, FailingAllocationsLeaveTheResultWhole) {
  const Threads threads(8);
  const Product<TypeParam> p({200, 130, 1500}, 1);
  auto a = p.packed("A", "N", p.alpha), b = p.packed("B", "N", 1);
  // Read after both packs, so that only blocks left behind by the failing multiplies can change
  // the count.
  const int64_t before = ozr_core_switches()->live_blocks;
  for (int n = 1; n < 12; ++n) {
    ozr_core_switches()->fail_allocation = n;
    p.check("P", a.data(), 1, "N", p.b.ptr(), p.b.ld);
  }
  ozr_core_switches()->fail_allocation = 0;
  EXPECT_EQ(ozr_core_switches()->live_blocks, before);
}

TEST(PackedGrid, DealsThreadsToBothSides) {
  using blas::packed::partition_2d_minblk;
  // The grid may leave threads idle but never exceeds them: 29 threads become 2 x 14, and 200 x
  // 200 uses just 2 of 28. A long, flat matrix such as 100 x 5000 is cut along n only.
  const struct {
    int64_t m, n, threads, parts_m, parts_n;
  } cases[] = {{1000, 1000, 8, 2, 4},  {1000, 1000, 6, 3, 2}, {1000, 1000, 29, 2, 14}, {1000, 1000, 58, 19, 3},
               {100, 5000, 16, 1, 16}, {200, 200, 28, 1, 2},  {1000, 1000, 31, 3, 10}, {100, 100, 16, 3, 3}};
  for (const auto& c : cases) {
    const auto parts = partition_2d_minblk(c.m, c.n, {64, 64}, {32, 32}, c.threads);
    EXPECT_TRUE(parts.m == c.parts_m && parts.n == c.parts_n)
        << c.m << ' ' << c.n << ' ' << c.threads << ": " << parts.m << " x " << parts.n;
  }
}

}  // namespace
}  // namespace ozr::test
