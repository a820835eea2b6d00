// The serial multiplies of small elements.
#include "core/blas/low_precision/call.h"
#include "core/blas/low_precision/panels.h"
#include "core/blas/packed/sums.h"

namespace ozr::core {
namespace {

template <class F>
void gemm(const blas::LowCall<F>& g) {
  using Panel = typename F::Panel;
  if (g.m < 1 || g.n < 1) return;
  const auto lines_a = Lines<typename F::A>::of_a(g.matrix_a());
  const auto lines_b = Lines<typename F::B>::of_b(g.matrix_b());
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
    if (result.direct()) return run(rows, columns, 1, result.begin(rows, columns, g.c, g.ldc), g.c, g.ldc);
    const auto& k = strip_kernels<Panel>();
    const int64_t side = 2 * blocks<Panel>().rows;
    const auto add_up = [&](Range r, Range q, Panel beta, int32_t* sums, int64_t ld) { run(r, q, 1, beta, sums, ld); };
    multiply_through_sums(rows, columns, {side, side}, {k.rows, k.columns}, result, g.c, g.ldc, add_up);
  }
}

}  // namespace
}  // namespace ozr::core

#define DEFINE(f) \
  extern "C" void ozr_blas_xgemm_##f(const ozr::blas::LowCall<ozr::blas::f>* call) { ozr::core::gemm(*call); }
OZR_FOR_LOW_PRECISION(DEFINE)
