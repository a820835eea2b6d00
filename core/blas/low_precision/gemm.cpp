// The serial multiplies of small elements.
#include "core/blas/kernels.h"
#include "core/blas/low_precision/call.h"
#include "core/blas/low_precision/panels.h"
#include "core/blas/low_precision/vectors.h"
#include "core/blas/packed/sums.h"

namespace ozr::core {
namespace {

// Rows and columns as they are stored.
OZR_HOT void widen(const uint16_t* from, int64_t ld, int64_t rows, int64_t columns, float* to) {
  // The copy has no gaps: its leading dimension is `rows`, whatever ld is.
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) to[i + j * rows] = widened(from[i + j * ld]);
}

// Where strips would be used a few times only, the products of floats know better ways. False: nothing done.
bool multiply_widened(const blas::LowCall<blas::bf16bf16f32>& g) {
  constexpr int64_t deep = 256, most = 128 * deep;  // elements of a block
  // A depth of 0 must leave here, because the next statement divides by it.
  if (g.k == 0 || std::min(g.m, g.n) > 256) return false;
  // A shallow product gets longer sides for the same memory: k = 1000 gives depth 256 and side
  // 128, k = 16 gives side 2048.
  const int64_t depth = std::min(g.k, deep), side = most / depth, rows = std::min(g.m, side),
                columns = std::min(g.n, side);
  const WorkArray<float> memory((rows + columns) * depth);
  // C is still untouched, so the caller can go on with strips.
  if (!memory) return false;
  float *const a = memory.data(), *const b = a + rows * depth;
  const bool plain_a = is(g.transa, 'N'), plain_b = is(g.transb, 'N');
  for (int64_t j = 0; j < g.n; j += side)
    for (int64_t l = 0; l < g.k; l += deep) {
      // Blocks keep their stored orientation, so ldb is the number of stored rows and the letters
      // pass on unchanged.
      const int64_t n = std::min(side, g.n - j), k = std::min(deep, g.k - l), ldb = plain_b ? k : n;
      widen(g.b + (plain_b ? l + j * g.ldb : j + l * g.ldb), g.ldb, ldb, plain_b ? n : k, b);
      // Only the first depth block applies the caller's beta; later ones add to what it left in C.
      const float beta = l == 0 ? g.beta : 1;
      for (int64_t i = 0; i < g.m; i += side) {
        const int64_t m = std::min(side, g.m - i), lda = plain_a ? m : k;
        widen(g.a + (plain_a ? i + l * g.lda : l + i * g.lda), g.lda, lda, plain_a ? k : m, a);
        kernel::gemm(g.transa, g.transb, &m, &n, &k, &g.alpha, a, &lda, b, &ldb, &beta, g.c + i + j * g.ldc, &g.ldc);
      }
    }
  return true;
}

template <class F>
void gemm(const blas::LowCall<F>& g) {
  using Panel = typename F::Panel;
  if (g.m < 1 || g.n < 1) return;
  // For bfloat16, false means that nothing was written and the strips below do the whole product.
  if constexpr (!g.is_integer)
    if (multiply_widened(g)) return;
  const auto lines_a = Lines<typename F::A>::of_a(g.matrix_a());
  const auto lines_b = Lines<typename F::B>::of_b(g.matrix_b());
  // Multiplies one rectangle of op(A)*op(B) over the full depth; c points at the rectangle's own
  // first element, not at the start of C.
  const auto run = [&](Range rows, Range columns, Panel alpha, Panel beta, typename F::C* c, int64_t ldc) {
    multiply(rows.count, columns.count, strip_steps<F>(g.k), alpha,
             Small<F, typename F::A>{lines_a.from(rows.first, 0), true, g.k},
             Small<F, typename F::B>{lines_b.from(columns.first, 0), false, g.k}, beta,
             Target<Panel>{reinterpret_cast<Panel*>(c), ldc});
  };
  const Range rows{0, g.m}, columns{0, g.n};
  if constexpr (!g.is_integer) {
    run(rows, columns, g.alpha, g.beta, g.c, g.ldc);
  } else {
    const auto result = g.result();
    // The products go straight into C with alpha 1, and begin returns the beta they start from.
    if (result.direct()) return run(rows, columns, 1, result.begin(rows, columns, g.c, g.ldc), g.c, g.ldc);
    const auto& k = strip_kernels<Panel>();
    const int64_t side = 2 * blocks<Panel>().rows;
    // Raw sums with alpha 1, kept apart from C; the scaling and the offsets are left to `result`.
    const auto add_up = [&](Range r, Range q, Panel beta, int32_t* sums, int64_t ld) { run(r, q, 1, beta, sums, ld); };
    multiply_through_sums(rows, columns, {side, side}, {k.rows, k.columns}, result, g.c, g.ldc, add_up);
  }
}

}  // namespace
}  // namespace ozr::core

#define DEFINE(f) \
  extern "C" void ozr_blas_xgemm_##f(const ozr::blas::LowCall<ozr::blas::f>* call) { ozr::core::gemm(*call); }
// Defines the three kernels declared in call.h, one for each family.
OZR_FOR_LOW_PRECISION(DEFINE)
