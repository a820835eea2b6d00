// The kernel engine behind the threaded level-3 routines, without threads.
#include "core/blas/engine/engine.h"

#include "core/blas/kernels.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

using namespace ozr::blas;

// Calls the engine's kernels directly from the test's own thread and compares the results with
// multiply(). A call context describes the operation, info_for() fills a kernel table from it, and
// view() describes the matrices; the kernels then write into C through its view. Two tests use the
// kernel for a whole product, and the last one packs A itself before it calls the hook for
// triangles.
template <class T>
class Engine : public ::testing::Test {};
TYPED_TEST_SUITE(Engine, Elements);

// Describes the matrix as the product sees it, after the transpose: a 13 by 230 matrix with "T"
// gets 230 rows and 13 columns. The leading dimension stays that of the stored matrix. Without a
// letter nothing is swapped.
template <class T>
blas_matrix view(const Dense<T>& m, const char* trans = nullptr, const char* uplo = nullptr) {
  const bool swapped = trans && *trans != 'N';
  return blas_initialize_matrix(uplo, nullptr, trans, swapped ? m.columns : m.rows, swapped ? m.rows : m.columns,
                                m.ptr(), m.ld);
}

template <class T>
gemm_kernel_info<T> info_for(const gemm_call_ctxt<T>& ctxt) {
  gemm_kernel_info<T> info;
  // The map comes first because the next call takes it as an argument.
  EngineSetup<T>::map_thread_to_kernel(nullptr, &info.map);
  EngineSetup<T>::initialize_kernel_info(&ctxt, nullptr, nullptr, nullptr, &info.map, &info);
  return info;
}

// Edges in all three directions, several depth blocks, all letters; beta 0 must not read C.
TYPED_TEST(Engine, WholeProductMatchesTheReference) {
  for_each_width([&] {
    using T = TypeParam;
    const T alpha = T(real_t<T>(1.5));
    struct Shape {
      int64_t m, n, k;
    };
    // The last shape has no depth, so the product is empty and C is only scaled by beta.
    for (const Shape s : {Shape{1, 1, 1}, {53, 37, 700}, {230, 101, 13}, {5, 9, 0}})
      for (const char* ta : {"N", "T", "C"})
        for (const char* tb : {"N", "T", "C"})
          for (const T beta : {T(0), T(1), T(real_t<T>(-0.5))}) {
            // The stored shape is turned round for T and C, so that op(A) is m by k with each
            // letter.
            const auto a = *ta == 'N' ? random_matrix<T>(s.m, s.k, 1, 3) : random_matrix<T>(s.k, s.m, 1, 3);
            const auto b = *tb == 'N' ? random_matrix<T>(s.k, s.n, 2, 1) : random_matrix<T>(s.n, s.k, 2, 1);
            auto c = random_matrix<T>(s.m, s.n, 3, 2);
            auto expected = multiply(apply(*ta, a), apply(*tb, b));
            for (int64_t j = 0; j < s.n; ++j)
              for (int64_t i = 0; i < s.m; ++i)
                expected(i, j) = alpha * expected(i, j) + (beta == T(0) ? T(0) : beta * c(i, j));
            // Zero times NaN is still NaN, so a kernel that multiplied C by beta instead of
            // overwriting it would fail the comparison.
            if (beta == T(0)) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));
            const auto ctxt = call_ctxt<T>(Operation::gemm, nullptr, nullptr, nullptr, ta, tb, alpha, beta);
            const auto info = info_for(ctxt);
            const auto va = view(a, ta), vb = view(b, tb), vc = view(c);
            info.whole(&ctxt, &va, &vb, &vc, nullptr, &info);
            ASSERT_LE(difference(c, expected), tolerance<T>(s.k)) << s.m << ' ' << s.n << ' ' << s.k << ta << tb;
          }
  });
}

// Symmetric and Hermitian products, from either side and either triangle; the other triangle holds garbage.
TYPED_TEST(Engine, SymmetricProductReadsOneTriangle) {
  using T = TypeParam;
  const int64_t m = 131, n = 75;
  for (const bool hermitian : {false, true})
    for (const char* side : {"L", "R"})
      for (const char* uplo : {"L", "U"}) {
        // A stands next to the m rows on the left and next to the n columns on the right, so its
        // order follows the side.
        const int64_t order = *side == 'L' ? m : n;
        auto a = random_symmetric<T>(order, 1, hermitian);
        const auto b = random_matrix<T>(m, n, 2);
        auto c = random_matrix<T>(m, n, 3);
        // Has to come before the loop below, while A still holds both triangles.
        const auto expected = *side == 'L' ? multiply(a, b) : multiply(b, a);
        for (int64_t j = 0; j < order; ++j)
          for (int64_t i = 0; i < order; ++i)
            if (*uplo == 'L' ? i < j : i > j) a(i, j) = T(std::nan(""));
        const auto ctxt = call_ctxt<T>(hermitian ? Operation::hemm : Operation::symm, side, uplo, nullptr, nullptr,
                                       nullptr, T(1), T(0));
        const auto info = info_for(ctxt);
        const auto va = view(a, nullptr, uplo), vb = view(b), vc = view(c);
        info.whole(&ctxt, &va, &vb, &vc, nullptr, &info);
        EXPECT_LE(difference(c, expected), tolerance<T>(order)) << side << uplo << hermitian;
      }
}

// One triangle of a block wherever the diagonal crosses it, from shared packed rows; the rest of C stays.
TYPED_TEST(Engine, TriangleHookUpdatesOnlyItsPart) {
  using T = TypeParam;
  const int64_t m = 61, n = 47, k = 30;
  const auto a = random_matrix<T>(m, k, 1), b = random_matrix<T>(k, n, 2);
  const auto product = multiply(a, b);
  const T one = 1;
  for (const char* uplo : {"L", "U"})
    for (const int64_t d : {int64_t{0}, int64_t{-20}, int64_t{20}, -m, n}) {
      const auto ctxt = call_ctxt<T>(Operation::syrk, nullptr, uplo, nullptr, nullptr, nullptr, one, one);
      const auto info = info_for(ctxt);
      const auto va = view(a), vb = view(b);
      // Two sets of buffers with the same sizes: buffers holds the packed rows that are shared,
      // own is the set handed to the hook.
      auto buffers = buffer_info(va, vb, info), own = buffers;
      // The mode has to be set before allocate(), which receives the same record.
      buffers.mode = gemm_buffer_info::packed_rows;
      buffers.allocate(&buffers);
      own.allocate(&own);
      // Sets the packed matrix to cover all of A, depth first and rows second, before pack_a fills
      // it.
      resetMatrix(0, k, 0, m, buffers.packed_a);
      info.pack_a(&va, &buffers.packed_a, &one, nullptr);
      // Comes after own is allocated, so the shared rows are what the hook finds there. They
      // belong to buffers, which is released only after the hook has run.
      own.packed_a = buffers.packed_a;
      // Both start from the same values, so the comparison also catches a change outside the
      // chosen part.
      auto c = random_matrix<T>(m, n, 3), expected = c;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i)
          if (*uplo == 'L' ? j <= i + d : j >= i + d) expected(i, j) += product(i, j);
      const auto vc = view(c);
      EXPECT_EQ(info.triangle_hook(&ctxt, &va, &vb, &vc, &d, &own, &info), 0);
      EXPECT_LE(difference(c, expected), tolerance<T>(k)) << uplo << d;
      own.release(&own);
      buffers.release(&buffers);
    }
}

}  // namespace
}  // namespace ozr::test
