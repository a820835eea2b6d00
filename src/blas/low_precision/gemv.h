// Multiplies that are really a matrix times a vector: one row or one column of C.
#pragma once

#include "blas/engine/region_cost.h"
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas/low_precision/call.h"
#include "core/blas/low_precision/vectors.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {

// Threads share the results, and where there are few of them the depth.
struct VectorGrid {
  int64_t count, depth;    // of a task
  int64_t groups, layers;  // tasks along the results and along the depth
};

inline VectorGrid split_results(int64_t count, int64_t depth, int64_t threads) {
  const int64_t each = std::max<int64_t>(1, (count + threads - 1) / threads);
  return {each, depth, (count + each - 1) / each, 1};
}

inline VectorGrid integer_vector_grid(int64_t count, int64_t depth, int64_t ld, int64_t threads) {
  if (threads == 1) return {count, depth, 1, 1};
  const int32_t cpu_class = ozr_serv_cpu_detect();
  const auto round_up = [](int64_t x, int64_t unit) { return (x + unit - 1) / unit * unit; };
  const int64_t depth_unit = cpu_class == cpu::avx512 ? 64 : cpu_class == cpu::avx2 ? 32 : 16;
  const int64_t unit = ld < round_up(depth, 64) && depth % 64 ? 64 : cpu_class == cpu::avx512 ? 16 : 8;
  const int64_t each = round_up(count / std::clamp<int64_t>(count / 64, 1, threads), unit);
  const int64_t groups = std::clamp<int64_t>((count + each - 1) / each, 1, threads);
  int64_t layers = 1;
  while ((layers + 1) * groups <= threads && depth / (layers + 1) >= 3072) ++layers;
  const int64_t deep = round_up(depth / layers, depth_unit);
  return {each, deep, groups, std::max<int64_t>(1, (depth + deep - 1) / deep)};
}

// y := alpha*sums + beta*y, where sums(results, depth, to) gives those of a few results over a part of the depth.
template <class C, class Sums>
void multiply_vector(int64_t count, int64_t depth, VectorGrid g, const Sums& sums, float alpha, float beta, C* y,
                     int64_t incy) {
  using Factor = std::conditional_t<std::is_same_v<C, float>, float, uint32_t>;  // integers come with 0 and 1 only
  const Factor a = static_cast<Factor>(alpha), b = static_cast<Factor>(beta);
  WorkArray<C> partial;
  if (g.layers > 1) partial = WorkArray<C>((g.layers - 1) * count);
  if (!partial) g = split_results(count, depth, g.groups * g.layers);
  OZR_ROAD("low_precision.vector");
  run_team(g.groups * g.layers, [&](Team team) {
    for (int64_t t = team.rank; t < g.groups * g.layers; t += team.size) {
      const int64_t layer = t % g.layers, first = t / g.layers * g.count, deep = layer * g.depth;
      const Range d{deep, std::min(g.depth, depth - deep)};
      for (int64_t i = first, end = std::min(count, first + g.count); i < end; i += 256) {
        const Range r{i, std::min<int64_t>(256, end - i)};
        if (layer > 0) {
          sums(r, d, &partial[(layer - 1) * count + i]);
          continue;
        }
        C found[256];
        sums(r, d, found);
        for (int64_t x = 0; x < r.count; ++x) {
          C& to = y[(i + x) * incy];
          to = b == 0 ? a * found[x] : a * found[x] + b * to;
        }
      }
    }
    if (g.layers == 1) return;
    team.barrier();
    const Range own = block_split(count, team.size, team.rank);
    for (int64_t p = 0; p < g.layers - 1; ++p)
      for (int64_t i = own.first; i < own.end(); ++i) y[i * incy] += a * partial[p * count + i];
  });
}

// `matrix` has the results' lines, contiguous along the depth or not. False: no memory, nothing done.
template <class F, class E, class X>
bool multiply_vector(const LowCall<F>& g, int64_t count, const E* matrix, int64_t ld, bool contiguous, const X* x,
                     int64_t incx, int64_t incy) {
  using C = typename F::Panel;  // unsigned for integers, whose sums may run over
  WorkArray<X> gathered;
  if (incx != 1) {
    gathered = WorkArray<X>(g.k, 64);
    if (!gathered) return false;
    for (int64_t l = 0; l < g.k; ++l) gathered[l] = x[l * incx];
    x = gathered.data();
  }
  const int64_t threads = threads_for_elements<E>(count * g.k);
  const int64_t useful = std::min(threads, (count + 31) / 32), layers = std::min(useful, std::max<int64_t>(1, g.k));
  const VectorGrid layered{count, std::max<int64_t>(1, (g.k + layers - 1) / layers), 1, layers};
  const VectorGrid grid = g.is_integer ? integer_vector_grid(count, g.k, ld, threads)
                          : contiguous ? split_results(count, g.k, useful)
                                       : layered;
  const auto sums = [&](Range r, Range d, C* to) {
    if (contiguous) core::multiply_lines(matrix + r.first * ld + d.first, ld, x + d.first, r.count, d.count, to);
    else core::multiply_across(matrix + r.first + d.first * ld, ld, x + d.first, r.count, d.count, to);
  };
  multiply_vector(count, g.k, grid, sums, g.alpha, g.beta, reinterpret_cast<C*>(g.c), incy);
  return true;
}

// True when the product is done.
template <class F>
bool low_precision_jump_to_gemv(const LowCall<F>& g) {
  if constexpr (g.is_integer) {
    const auto result = g.result();
    if (!result.direct() || result.has_offsets()) return false;
    // Packing the large matrix would take longer than to read it again.
    const int64_t lines = std::min(g.m, g.n), others = std::max(g.m, g.n), few = others * g.k > 1 << 18 ? 3 : 2;
    if (lines > 1 && lines <= few && others > few && g.k >= 32) {
      for (int64_t x = 0; x < lines; ++x) {
        const LowCall<F> line = g.n == lines ? g.block({0, g.m}, {x, 1}) : g.block({x, 1}, {0, g.n});
        if (!low_precision_jump_to_gemv(line)) kernel::gemm(line);
      }
      return true;
    }
  }
  if (g.m != 1 && g.n != 1) return false;
  const bool plain_a = is(g.transa, 'N'), plain_b = is(g.transb, 'N');
  if (g.n == 1) return multiply_vector(g, g.m, g.a, g.lda, !plain_a, g.b, plain_b ? 1 : g.ldb, 1);
  return multiply_vector(g, g.n, g.b, g.ldb, plain_b, g.a, plain_a ? g.lda : 1, g.ldc);
}

}  // namespace ozr::blas
