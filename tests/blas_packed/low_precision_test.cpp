// Multiplies of small integers and bfloat16 numbers, with and without packed operands.
#include <bit>
#include <cstring>

#include "ozr/gemm.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Checks integer and bfloat16 products against results worked out in double precision.
// IntegerProduct and ShortFloatProduct build their operands and the expected matrix in the
// constructor, then offer checks that call the library on a copy of c with plain, transposed or
// packed operands. Integer results must match exactly, bfloat16 results within a tolerance. The
// expected integers depend on the kernel interface in force at construction, so a test has to set
// that switch before it builds the product.
struct Shape {
  int64_t m, n, k;
};

// Ties element types to entry points so that IntegerProduct is written once for both families. A
// is signed and B unsigned here, so the operands can't trade places.
struct Bytes {
  using A = int8_t;
  using B = uint8_t;
  using Offset = int8_t;
  static constexpr auto gemm = ozr_blas_gemm_s8u8s32;
  static constexpr auto pack = ozr_blas_gemm_s8u8s32_pack;
  static constexpr auto compute = ozr_blas_gemm_s8u8s32_compute;
  static constexpr auto size = ozr_blas_gemm_s8u8s32_pack_get_size;
};
struct Words {
  using A = int16_t;
  using B = int16_t;
  using Offset = int16_t;
  static constexpr auto gemm = ozr_blas_gemm_s16s16s32;
  static constexpr auto pack = ozr_blas_gemm_s16s16s32_pack;
  static constexpr auto compute = ozr_blas_gemm_s16s16s32_compute;
  static constexpr auto size = ozr_blas_gemm_s16s16s32_pack_get_size;
};

// The cast keeps the low bits of each random number, so elements cover the whole range of E,
// extremes included.
template <class E>
Dense<E> random_integers(int64_t m, int64_t n, uint64_t seed) {
  std::mt19937_64 generator(seed);
  Dense<E> x(m, n, 1);
  for (E& e : x.data) e = static_cast<E>(generator());
  return x;
}
// Gives the matrix to pass along with trans so that the routine sees x again: transposing here
// cancels the transposition there.
template <class E>
Dense<E> operation(char trans, const Dense<E>& x) {
  if (trans == 'N') return x;
  Dense<E> t(x.columns, x.rows);
  for (int64_t j = 0; j < x.columns; ++j)
    for (int64_t i = 0; i < x.rows; ++i) t(j, i) = x(i, j);
  return t;
}

// The defaults ask for the plain product: factor 1, nothing added, no offsets. While with_co is
// false the offset vector stays all zero, whatever offsetc says.
struct Factors {
  float alpha = 1, beta = 0;
  int ao = 0, bo = 0;
  const char* offsetc = "F";
  bool with_co = false;
};

template <class F>
struct IntegerProduct {
  Shape s;
  Factors f;
  Dense<typename F::A> a;  // op(A), op(B)
  Dense<typename F::B> b;
  typename F::Offset ao, bo;
  // As long as the larger of m and n, so that it serves as one offset per row or per column.
  std::vector<int32_t> co;
  Dense<int32_t> c, expected;

  IntegerProduct(Shape shape, Factors factors)
      : s(shape),
        f(factors),
        a(random_integers<typename F::A>(s.m, s.k, 1)),
        b(random_integers<typename F::B>(s.k, s.n, 2)),
        ao(f.ao),
        bo(f.bo),
        co(std::max(s.m, s.n)),
        c(random_integers<int32_t>(s.m, s.n, 3)),
        expected(s.m, s.n) {
    // Neighbours differ (7, 1007, 2007), so an offset taken from the wrong row or column shows up.
    for (size_t i = 0; f.with_co && i < co.size(); ++i) co[i] = 1000 * i + 7;
    // Every sum is a whole number below 2^53, so double precision has it exactly.
    Dense<double> x(s.m, s.k), y(s.k, s.n), sums(s.m, s.n);
    // The sum is formed as int, before the conversion to double: -128 with offset -7 gives -135,
    // which int8_t couldn't hold.
    for (int64_t l = 0; l < s.k; ++l)
      for (int64_t i = 0; i < s.m; ++i) x(i, l) = a(i, l) + ao;
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t l = 0; l < s.k; ++l) y(l, j) = b(l, j) + bo;
    const double one = 1, zero = 0;
    entry::gemm("N", "N", &s.m, &s.n, &s.k, &one, x.ptr(), &x.ld, y.ptr(), &y.ld, &zero, sums.ptr(), &sums.ld);
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.m; ++i) {
        // "F" adds co[0] everywhere, "R" goes by column and "C" by row. Another letter, such as
        // the "x" in all_factors, adds nothing.
        const int32_t offset = *f.offsetc == 'F' ? co[0] : *f.offsetc == 'R' ? co[j] : *f.offsetc == 'C' ? co[i] : 0;
        expected(i, j) = result(static_cast<int64_t>(sums(i, j)), c(i, j), offset);
      }
  }
  // Predicts one element from the exact sum. Interface 1 works in double, rounds once and
  // saturates; otherwise factors of 1 and 0 wrap modulo 2^32. With alpha 1, beta 0 and no offset,
  // a sum of 2147483648 becomes 2147483647 on interface 1 and -2147483648 otherwise.
  int32_t result(int64_t sum, int32_t before, int32_t offset) const {
    // Rounds halves away from zero, then clamps before the cast, which would be undefined outside
    // the range of int32_t: -2.5 becomes -3, and 3e9 becomes 2147483647.
    const auto rounded = [](double x) {
      return static_cast<int32_t>(std::clamp(std::trunc(x + (x < 0 ? -0.5 : 0.5)), -2147483648.0, 2147483647.0));
    };
    if (ozr_core_switches()->kernel_interface == 1)
      return rounded(double(f.alpha) * sum + double(f.beta) * before + offset);
    const bool exact = f.alpha == 1 && (f.beta == 0 || f.beta == 1);
    // With other factors the sum wraps to 32 bits first and only the scaled value saturates:
    // 2147483648 turns into -2147483648, and times 2 it is clamped back to -2147483648.
    const uint32_t product = exact ? sum + int64_t(f.beta) * before
                                   : rounded(double(f.alpha) * static_cast<int32_t>(sum) + double(f.beta) * before);
    // The offset comes after rounding and in unsigned arithmetic, so an overflow wraps instead of
    // being undefined.
    return product + uint32_t(offset);
  }

  // Counts the wrong elements and reports once, so a broken kernel gives one message per product
  // and not thousands.
  void check(const Dense<int32_t>& found, const char* what) const {
    int64_t wrong = 0;
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.m; ++i) wrong += found(i, j) != expected(i, j);
    EXPECT_EQ(wrong, 0) << what << ' ' << s.m << ' ' << s.n << ' ' << s.k << " alpha " << f.alpha << " beta " << f.beta
                        << " ao " << f.ao << " bo " << f.bo << ' ' << f.offsetc;
  }
  // Since op() of the passed operands is always a and b, the one expected matrix holds for every
  // pair of ta and tb.
  void check_multiply(const char* ta, const char* tb) const {
    const auto x = operation(*ta, a);
    const auto y = operation(*tb, b);
    Dense<int32_t> found = c;
    F::gemm(ta, tb, f.offsetc, &s.m, &s.n, &s.k, &f.alpha, x.ptr(), &x.ld, &ao, y.ptr(), &y.ld, &bo, &f.beta,
            found.ptr(), &found.ld, co.data());
    check(found, (std::string(ta) + tb).c_str());
  }
  // Neither alpha nor the offsets go into packing; they are given to compute, so one buffer can
  // serve different factors.
  template <class E>
  std::vector<char> packed(const char* which, const char* trans, const Dense<E>& matrix) const {
    const auto x = operation(*trans, matrix);
    std::vector<char> to(F::size(which, &s.m, &s.n, &s.k));
    F::pack(which, trans, &s.m, &s.n, &s.k, x.ptr(), &x.ld, to.data());
    return to;
  }
  void check_compute(const char* ta, const void* x, int64_t ldx, const char* tb, const void* y, int64_t ldy) const {
    Dense<int32_t> found = c;
    F::compute(ta, tb, f.offsetc, &s.m, &s.n, &s.k, &f.alpha, x, &ldx, &ao, y, &ldy, &bo, &f.beta, found.ptr(),
               &found.ld, co.data());
    check(found, (std::string("packed ") + ta + tb).c_str());
  }
  // Packed operands are passed as "P" with a leading dimension of 1. The three calls cover A
  // packed, B packed and both.
  void check_packed(const std::vector<char>& packed_a, const std::vector<char>& packed_b) const {
    check_compute("P", packed_a.data(), 1, "N", b.ptr(), b.ld);
    check_compute("N", a.ptr(), a.ld, "P", packed_b.data(), 1);
    check_compute("P", packed_a.data(), 1, "P", packed_b.data(), 1);
  }
};

// The first five rows use alpha 1 and beta 0 or 1, the case that result() treats as exact. The
// next two bring in rounding: -0.25 times a sum of 2 is -0.5, which becomes -1. The last has alpha
// 0, so only beta times c remains.
const Factors all_factors[] = {{},
                               {1, 1},
                               {1, 1, 3, -2, "R", true},
                               {1, 0, 0, 5, "C", true},
                               {1, 0, -7, 0, "F", true},
                               {2, 0.5, 1, 2, "C", true},
                               {-0.25, 0, 0, 0, "R", true},
                               {0, 2, 3, 4, "x", true}};

template <class F>
class Integers : public ::testing::Test {};
using IntegerFamilies = ::testing::Types<Bytes, Words>;
TYPED_TEST_SUITE(Integers, IntegerFamilies);

TYPED_TEST(Integers, ResultsAreExactOnEveryRoad) {
  const AllThreads all;
  const struct {
    const char* road;
    int cpu_class, threads;
    Shape shape;
    int version = 2;
  } roads[] = {{"gemm.own_blocks", 5, 4, {130, 65, 200}},  {"gemm.own_blocks", 7, 7, {400, 130, 50}},
               {"gemm.shared_a", 5, 2, {1001, 500, 33}},   {"gemm.shared_a", 7, 4, {1001, 300, 700}},
               {"gemm.split_k", 6, 4, {65, 65, 700}},      {"gemm.shared_a_and_b", 6, 8, {600, 600, 40}},
               {"gemm.look_ahead", 6, 4, {600, 700, 800}}, {"low_precision.in_double", 5, 4, {150, 120, 65}, 1}};
  for (const auto& r : roads) {
    const Switch cpu(&Switches::cpu_class, r.cpu_class), many_core(&Switches::qjx, r.cpu_class == 6);
    // Must come before the products are built, because result() reads the interface while their
    // constructors run.
    const Switch version(&Switches::kernel_interface, r.version);
    const Threads threads(r.threads);
    const IntegerProduct<TypeParam> plain(r.shape, {});
    // Set up after plain, whose constructor multiplies too, so that the single run expected below
    // belongs to check_multiply.
    const Road road(r.road);
    plain.check_multiply("N", "N");
    EXPECT_EQ(road.runs(), 1) << r.road;
    for (const Factors& f : all_factors) {
      const IntegerProduct<TypeParam> p(r.shape, f);
      p.check_multiply("T", "N");
      const Switch limit(&Switches::team_limit, 3);  // the machine grants fewer threads than asked for
      p.check_multiply("N", "T");
    }
  }
}

TYPED_TEST(Integers, PackedOperandsGiveTheSame) {
  const Road strips("compute.strips"), layers("compute.layers");
  // The last shape has depth 0: the sums are empty, and what remains is beta times c plus the
  // offset.
  const Shape shapes[] = {{130, 70, 7000}, {301, 200, 90}, {1, 9, 33}, {20, 30, 0}};
  for (const Shape& s : shapes)
    for (const Factors& f : all_factors) {
      const IntegerProduct<TypeParam> p(s, f);
      // Packs with 3 threads and, for plain_a, under interface 1. Both settings end with the
      // lambda, so the multiplies below run with 8 threads on buffers that another team packed.
      const auto packed = [&](int kernel_interface, const char* which, const auto& x) {
        const Switch version(&Switches::kernel_interface, kernel_interface);
        const Threads threads(3);
        return p.packed(which, "T", x);
      };
      const auto a = packed(2, "A", p.a), b = packed(2, "B", p.b), plain_a = packed(1, "a", p.a);
      const Threads threads(8);
      p.check_packed(a, b);
      p.check_packed(plain_a, b);
    }
  EXPECT_GT(strips.runs(), 50);
  EXPECT_GT(layers.runs(), 0);
}

TYPED_TEST(Integers, FailingAllocationsLeaveTheResultWhole) {
  const Threads threads(4);
  const int64_t before = ozr_core_switches()->live_blocks;
  for (const auto& [f, version] : {std::pair{all_factors[2], 2}, {all_factors[5], 2}, {all_factors[0], 1}}) {
    const Switch kernels(&Switches::kernel_interface, version);
    const IntegerProduct<TypeParam> p({1001, 500, 33}, f);
    const auto a = p.packed("A", "N", p.a);
    // The setting is written anew before each multiply, and n moves the failure to a different
    // allocation. The results must still equal the expected ones, so a failure has to end in
    // another way of computing and not in an early return.
    for (int n = 1; n < 9; ++n) {
      ozr_core_switches()->fail_allocation = n;
      p.check_multiply("N", "N");
      ozr_core_switches()->fail_allocation = n;
      p.check_compute("P", a.data(), 1, "N", p.b.ptr(), p.b.ld);
    }
    ozr_core_switches()->fail_allocation = 0;
  }
  // A road that gives up halfway must still release the blocks it had obtained.
  EXPECT_EQ(ozr_core_switches()->live_blocks, before);
}

TEST(IntegerVectors, OneRowOrColumn) {
  const Road road("low_precision.vector");
  for (const int team : {1, 4, 16}) {
    const Threads threads(team);
    for (const Shape& s : {Shape{300, 1, 10240}, {1, 700, 600}, {1, 1, 100}, {1000, 1, 5000}})
      for (const float beta : {0.f, 1.f}) {
        const IntegerProduct<Bytes> p(s, {1, beta});
        for (const char* ta : {"N", "T"})
          for (const char* tb : {"N", "T"}) p.check_multiply(ta, tb);
      }
  }
  // The loops make 96 products: 3 teams, 4 shapes, 2 values of beta and 4 pairs of operations.
  // More than 40 must take the vector road.
  EXPECT_GT(road.runs(), 40);
}

// Keeps the upper half of the float and cuts off the rest without rounding: 1.0f is 0x3F800000 and
// becomes 0x3F80.
ozr_bfloat16 narrowed(float x) { return std::bit_cast<uint32_t>(x) >> 16; }
// Exact, because the lower 16 bits are simply zero; narrowed() gives the same number back.
float widened(ozr_bfloat16 x) { return std::bit_cast<float>(uint32_t{x} << 16); }

// The expected values come from the operands after narrowing, so the bits lost there don't count
// as an error of the routine.
struct ShortFloatProduct {
  Shape s;
  float alpha, beta;
  Dense<ozr_bfloat16> a, b;
  Dense<float> c;
  Dense<double> expected;

  static Dense<ozr_bfloat16> random(int64_t m, int64_t n, uint64_t seed) {
    const auto x = random_matrix<float>(m, n, seed);
    Dense<ozr_bfloat16> y(m, n);
    for (size_t i = 0; i < x.data.size(); ++i) y.data[i] = narrowed(x.data[i]);
    return y;
  }
  // Copies by flat index, so x must be laid out like y, without padding between columns.
  static Dense<double> exact(const Dense<ozr_bfloat16>& x) {
    Dense<double> y(x.rows, x.columns);
    for (size_t i = 0; i < x.data.size(); ++i) y.data[i] = widened(x.data[i]);
    return y;
  }
  ShortFloatProduct(Shape shape, float with_alpha, float with_beta)
      : s(shape),
        alpha(with_alpha),
        beta(with_beta),
        a(random(s.m, s.k, 1)),
        b(random(s.k, s.n, 2)),
        c(random_matrix<float>(s.m, s.n, 3, 2)),
        expected(multiply(exact(a), exact(b))) {
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.m; ++i) expected(i, j) = alpha * expected(i, j) + (beta == 0 ? 0 : beta * c(i, j));
    if (beta == 0) std::fill(c.data.begin(), c.data.end(), std::nanf(""));  // must not be read
  }
  template <class Run>
  void check(Run run, const char* what) const {
    Dense<float> found = c;
    run(found.ptr(), &found.ld);
    Dense<double> result(s.m, s.n);
    for (int64_t j = 0; j < s.n; ++j)
      for (int64_t i = 0; i < s.m; ++i) result(i, j) = found(i, j);
    // The tolerance grows with the square root of the depth, from 1 at k = 0 to about 41 at k =
    // 1700; the added 1 keeps it above zero for an empty sum.
    EXPECT_LE(difference(result, expected), tolerance<float>(std::sqrt(s.k + 1.0)))
        << what << ' ' << s.m << ' ' << s.n << ' ' << s.k << ' ' << alpha << ' ' << beta;
  }
  std::vector<char> packed(const char* which, const Dense<ozr_bfloat16>& x) const {
    std::vector<char> to(ozr_blas_gemm_bf16bf16f32_pack_get_size(which, &s.m, &s.n, &s.k));
    ozr_blas_gemm_bf16bf16f32_pack(which, "N", &s.m, &s.n, &s.k, x.ptr(), &x.ld, to.data());
    return to;
  }
  // Unlike the integer checks, this passes the leading dimensions of the plain matrices along with
  // packed buffers too.
  void check_packed() const {
    const auto compute = [&](const char* ta, const void* x, const char* tb, const void* y) {
      check(
          [&](float* found, ozr_in ldc) {
            ozr_blas_gemm_bf16bf16f32_compute(ta, tb, &s.m, &s.n, &s.k, &alpha, x, &a.ld, y, &b.ld, &beta, found, ldc);
          },
          ta);
    };
    const auto packed_a = packed("A", a), packed_b = packed("B", b);
    compute("P", packed_a.data(), "N", b.ptr());
    compute("N", a.ptr(), "P", packed_b.data());
    compute("P", packed_a.data(), "P", packed_b.data());
  }
};

TEST(ShortFloats, AgreeWithDoublePrecision) {
  const Shape shapes[] = {{130, 65, 77}, {1001, 500, 33}, {65, 65, 1700}, {300, 1, 500}, {1, 300, 500}, {30, 20, 0}};
  for (const int cpu_class : {5, 6, 7})
    for (const int version : {1, 2})
      for (const Shape& s : shapes) {
        const Switch cpu(&Switches::cpu_class, cpu_class), many_core(&Switches::qjx, 1);
        const Switch kernels(&Switches::kernel_interface, version);
        const Threads threads(cpu_class + version);
        // Beta is 0.5 only for class 5. Classes 6 and 7 run with beta 0, where c is full of NaN
        // and must be overwritten unread.
        const ShortFloatProduct p(s, version == 1 ? 1 : -1.5, cpu_class == 5 ? 0.5 : 0);
        for (const char* ta : {"N", "T"})
          for (const char* tb : {"N", "T"}) {
            const auto x = operation(*ta, p.a), y = operation(*tb, p.b);
            p.check(
                [&](float* c, ozr_in ldc) {
                  ozr_blas_gemm_bf16bf16f32(ta, tb, &s.m, &s.n, &s.k, &p.alpha, x.ptr(), &x.ld, y.ptr(), &y.ld, &p.beta,
                                            c, ldc);
                },
                ta);
          }
        p.check_packed();
      }
}

TEST(ShortFloats, PackedOperandsDontMatterWhenAlphaIsZero) {
  ShortFloatProduct p({130, 65, 77}, 0, 0.5);
  // Done after construction on purpose: the constructor multiplies by alpha itself, and 0 times
  // NaN would have spoiled the expected values.
  std::fill(p.a.data.begin(), p.a.data.end(), narrowed(std::nanf("")));
  p.check_packed();
}

}  // namespace
}  // namespace ozr::test
