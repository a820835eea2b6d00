// Cuts large triangles, so that most of the work becomes threaded matrix multiplies. A solve finishes a block and takes
// it off the rest; a multiply, in the opposite order, adds a block to what is finished before it overwrites it.
#pragma once

#include "blas/triangular/leaf.h"
#include "common/road.h"

namespace ozr::blas {

// Half of the order, rounded up to whole cache lines.
template <class T>
int64_t half_of_triangle(int64_t order) {
  constexpr int64_t line = 64 / sizeof(T);
  return (order / 2 + line - 1) / line * line;
}

template <class T>
constexpr int64_t smallest_halved_solve = letter<T> == 's' ? 1536 : 768;

template <class T>
void solve_by_halves(TriangularCall<T> x) {
  // With that many vectors a thread, slabs of them are as good as multiplies.
  if (x.order() < smallest_halved_solve<T> || x.vectors() / x.opts->domain_threads > 64) return omp_driver_v2_leaf(x);
  OZR_ROAD("triangular.solve_by_halves");
  const int64_t h = half_of_triangle<T>(x.order());
  Range first{0, h}, second{h, x.order() - h};
  if (x.lower() != x.left()) std::swap(first, second);
  solve_by_halves(x.diagonal_block(first));
  x.add_product(second, first, T(-1), x.ctxt.alpha);
  x.ctxt.alpha = 1;
  solve_by_halves(x.diagonal_block(second));
}

// From the right only.
template <class T>
void multiply_by_halves(const TriangularCall<T>& x, int64_t row_granule) {
  const int64_t n = x.order(), threads = x.opts->domain_threads;
  if (n <= threads * row_granule || 256 * x.b.rows >= threads * n) return omp_driver_v2_leaf(x);
  OZR_ROAD("triangular.multiply_by_halves");
  const int64_t h = half_of_triangle<T>(n);
  Range first{0, h}, second{h, n - h};
  if (!x.lower()) std::swap(first, second);
  multiply_by_halves(x.diagonal_block(first), row_granule);
  x.add_product(first, second, x.ctxt.alpha, T(1));
  multiply_by_halves(x.diagonal_block(second), row_granule);
}

template <class T>
void omp_driver_recursive(const TriangularCall<T>& x) {
  if (x.solves()) return solve_by_halves(x);
  gemm_kernel_map map;
  EngineSetup<T>::map_thread_to_kernel(x.opts, &map);
  multiply_by_halves(x, map.mr);
}

// A sweep in blocks as deep as those of the multiply kernels. The short block comes last.
template <class T>
void omp_driver_iterative(TriangularCall<T> x) {
  OZR_ROAD("triangular.sweep");
  const gemm_kernel_info<T> info = kernel_info(x.ctxt, x.a, x.b, x.b, *x.opts);
  const int64_t n = x.order(), deep = std::max<int64_t>(buffer_info(x.a, x.b, info).kb, 1);
  const bool forward = (x.lower() == x.left()) == x.solves();
  for (int64_t done = 0; done < n;) {
    const int64_t size = std::min(deep, n - done), left = n - done - size;
    const Range block{forward ? done : left, size};
    if (x.solves()) {
      omp_driver_v2_leaf(x.diagonal_block(block));
      if (left > 0) x.add_product(forward ? Range{done + size, left} : Range{0, left}, block, T(-1), x.ctxt.alpha);
      x.ctxt.alpha = 1;
    } else {
      if (done > 0) x.add_product(forward ? Range{0, done} : Range{n - done, done}, block, x.ctxt.alpha, T(1));
      omp_driver_v2_leaf(x.diagonal_block(block));
    }
    done += size;
  }
}

}  // namespace ozr::blas
