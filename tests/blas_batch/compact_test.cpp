// Compact storage: packed, computed and unpacked, against the plain matrices.
#include "ozr/blas_batch.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Packs 37 matrices into compact storage, runs one product or triangular solve on the packed data,
// unpacks it and compares single matrices with what the plain routines give. Compact picks the
// typed library functions for an element type, and Batch keeps the plain matrices next to their
// packed buffer. Data has to go through pack() before a compute call and through unpacked() after
// it. Unpacking writes over the plain matrices, so a test that needs the old contents copies the
// batch first.
template <class T>
struct Compact;
#define ENTRIES(p, T)                                              \
  template <>                                                      \
  struct Compact<T> {                                              \
    static constexpr auto gemm = ozr_blas_##p##gemm_compact;       \
    static constexpr auto trsm = ozr_blas_##p##trsm_compact;       \
    static constexpr auto pack = ozr_blas_##p##gepack_compact;     \
    static constexpr auto unpack = ozr_blas_##p##geunpack_compact; \
  };
OZR_FOR_ELEMENTS(ENTRIES)

template <class T>
class CompactStorage : public ::testing::Test {};
TYPED_TEST_SUITE(CompactStorage, Elements);

constexpr int64_t count = 37;  // leaves spare lanes in every format
// Indexed together with letters: one index selects the same operation for the compact call and for
// the plain one.
constexpr int32_t codes[] = {111, 112, 113};
constexpr const char* letters[] = {"N", "T", "C"};

template <class T>
auto factor(const T& x) {
  // A complex factor goes by address and a real one by value. The address is that of the caller's
  // object, which has to live until the call ends.
  if constexpr (is_complex<T>) return &x;
  else return x;
}

// Column-major matrices; a row-major layout sees them transposed.
template <class T>
struct Batch {
  int64_t rows, columns, ld;
  int32_t layout, format;
  std::vector<Dense<T>> matrices;
  std::vector<real_t<T>> packed;

  Batch(int32_t l, int32_t f, int64_t m, int64_t n, uint64_t seed) : rows(m), columns(n), layout(l), format(f) {
    // In row-major layout (101) an m by n matrix is held as an n by m column-major one. The seed
    // rises with i, so a matrix that ends up in another one's lane shows as wrong values.
    for (int64_t i = 0; i < count; ++i)
      matrices.push_back(l == 102 ? random_matrix<T>(m, n, seed + i, 1) : random_matrix<T>(n, m, seed + i, 1));
    ld = matrices[0].ld + 1;
    // Room for whole groups of 16 matrices: 37 becomes (37 + 15) / 16 * 16 = 48. The two sizes at
    // the end turn elements into reals, two for a complex element.
    packed.resize((count + 15) / 16 * 16 * ld * (l == 102 ? n : m) * sizeof(T) / sizeof(real_t<T>));
  }
  void pack() {
    std::vector<const T*> list;
    for (auto& m : matrices) list.push_back(m.ptr());
    Compact<T>::pack(layout, rows, columns, list.data(), matrices[0].ld, packed.data(), ld, format, count);
  }
  // Unpacks the whole batch over the plain matrices and then returns matrix i, so plain() gives
  // results instead of inputs from here on.
  Dense<T> unpacked(int64_t i) {
    std::vector<T*> list;
    for (auto& m : matrices) list.push_back(m.ptr());
    Compact<T>::unpack(layout, rows, columns, list.data(), matrices[0].ld, packed.data(), ld, format, count);
    return plain(i);
  }
  Dense<T> plain(int64_t i) const { return layout == 102 ? matrices[i] : test::apply('T', matrices[i]); }
};

TYPED_TEST(CompactStorage, ProductsAndSolves) {
  using T = TypeParam;
  const T alpha = T(real_t<T>(1.5)), beta = T(real_t<T>(-0.5));
  struct Run {
    int threads;
    int64_t m, n, k;
    std::vector<int32_t> formats;
  };
  const Road road("batch.packs");
  for_each_width([&] {
    for (const auto& [threads, m, n, k, formats] : {Run{1, 5, 7, 6, {181, 182, 183, 0}}, {3, 35, 33, 26, {182}}})
      for (const int32_t format : formats)
        for (const int32_t layout : {101, 102})
          for (int ta = 0; ta < 3; ++ta) {
            const Threads use(threads);
            // Pairs N with C, T with T and C with N, so each letter stands on both sides without
            // running all nine pairs.
            const int tb = 2 - ta;
            Batch<T> a(layout, format, ta ? k : m, ta ? m : k, 1), b(layout, format, tb ? n : k, tb ? k : n, 100),
                c(layout, format, m, n, 200);
            // Taken before the first unpacked(), which replaces the C that the expected value
            // needs.
            const auto before = c;
            a.pack(), b.pack(), c.pack();
            Compact<T>::gemm(layout, codes[ta], codes[tb], m, n, k, factor(alpha), a.packed.data(), a.ld,
                             b.packed.data(), b.ld, factor(beta), c.packed.data(), c.ld, format, count);
            // The first matrix, one beyond the first sixteen, and number 36, the last before the
            // spare lanes.
            for (const int64_t i : {int64_t{0}, int64_t{16}, count - 1}) {
              auto expected = multiply(test::apply(*letters[ta], a.plain(i)), test::apply(*letters[tb], b.plain(i)));
              for (int64_t q = 0; q < n; ++q)
                for (int64_t p = 0; p < m; ++p) expected(p, q) = alpha * expected(p, q) + beta * before.plain(i)(p, q);
              ASSERT_LE(difference(c.unpacked(i), expected), tolerance<T>(k)) << format << ' ' << layout << letters[ta];
            }
            for (const bool left : {true, false})
              for (const bool lower : {true, false})
                for (const bool unit : {true, false}) {
                  const int64_t order = left ? m : n;
                  Batch<T> t(layout, format, order, order, 300), x(layout, format, m, n, 400);
                  // A heavier diagonal keeps the non-unit solve well behaved. In the unit case the
                  // stored diagonal has to be ignored, and reading these raised values would show.
                  for (auto& matrix : t.matrices)
                    for (int64_t j = 0; j < order; ++j) matrix(j, j) += T(real_t<T>(order));
                  const auto old = x;
                  t.pack(), x.pack();
                  // The codes follow the letters of the plain call below: 141 goes with L for the
                  // side, 122 with the lower triangle, 132 with a unit diagonal.
                  Compact<T>::trsm(layout, left ? 141 : 142, lower ? 122 : 121, codes[ta], unit ? 132 : 131, m, n,
                                   factor(alpha), t.packed.data(), t.ld, x.packed.data(), x.ld, format, count);
                  auto expected = old.plain(count - 1);
                  // For row-major layout this is a transposed copy, so the same triangle and
                  // transpose letters fit both calls.
                  const auto triangle = t.plain(count - 1);
                  entry::trsm(left ? "L" : "R", lower ? "L" : "U", letters[ta], unit ? "U" : "N", &m, &n, &alpha,
                              triangle.ptr(), &triangle.ld, expected.ptr(), &expected.ld);
                  ASSERT_LE(difference(x.unpacked(count - 1), expected), tolerance<T>(100))
                      << format << ' ' << layout << letters[ta] << left << lower << unit;
                }
          }
  });
  EXPECT_GT(road.runs(), 0);
}

// The reciprocal of a subnormal pivot is infinite, the solution isn't.
TYPED_TEST(CompactStorage, SolvesWithSubnormalPivots) {
  using T = TypeParam;
  const int64_t n = 3, sides = 2;
  // For double this is 2^-1022 / 16 = 2^-1026. Its reciprocal, 2^1026, is beyond the largest
  // double, so multiplying by it would give infinity where a division gives 1.
  const T pivot = T(std::numeric_limits<real_t<T>>::min() / 16);
  for_each_width([&] {
    Batch<T> t(102, 182, n, n, 1), x(102, 182, n, sides, 1);
    for (int64_t i = 0; i < count; ++i)
      for (int64_t k = 0; k < n; ++k)
        for (int64_t j = 0; j < n; ++j) {
          // One pivot in three is subnormal and its place moves with the matrix: row 0 in matrix
          // 0, row 2 in matrix 1, row 1 in matrix 2. Neighbouring lanes thus mix both kinds.
          const T diagonal = (i + k) % 3 ? T(2) : pivot;
          t.matrices[i](j, k) = j == k ? diagonal : T(0);
          // The right sides repeat the diagonal, so each solution element is a pivot divided by
          // itself, exactly one.
          if (j < sides) x.matrices[i](k, j) = diagonal;
        }
    t.pack(), x.pack();
    Compact<T>::trsm(102, 141, 122, codes[0], 131, n, sides, factor(T(1)), t.packed.data(), t.ld, x.packed.data(), x.ld,
                     182, count);
    Dense<T> ones(n, sides);
    std::fill(ones.data.begin(), ones.data.end(), T(1));
    for (int64_t i = 0; i < count; ++i) ASSERT_LE(difference(x.unpacked(i), ones), tolerance<T>(1)) << i;
  });
}

TEST(CompactFormat, FollowsTheProcessor) {
  // The format does not simply grow with the class: 9 still gives 183, while 10 goes back to 181.
  for (const auto& [cpu_class, format] : {std::pair{3, 181}, {5, 182}, {6, 183}, {9, 183}, {10, 181}}) {
    const Switch cpu(&core::Switches::cpu_class, cpu_class);
    EXPECT_EQ(ozr_blas_get_format_compact(), format) << cpu_class;
  }
}

}  // namespace
}  // namespace ozr::test
