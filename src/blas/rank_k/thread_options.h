// When an update of one triangle gets a team, and how the team divides it.
#pragma once

#include <algorithm>
#include <cmath>

#include "blas/gemm/cost_model.h"

namespace ozr::blas {

// Many-core processors split a depth from `very_deep` on for middle orders, from 2000 on below them.
struct TriangleLimits {
  int64_t middle_from, middle_to, very_deep;
};
template <class T>
constexpr TriangleLimits triangle_limits = letter<T> == 's'   ? TriangleLimits{800, 3000, 6000}
                                           : letter<T> == 'z' ? TriangleLimits{400, 1500, 3000}
                                                              : TriangleLimits{550, 1500, 6000};

// One thread takes as long as for so many operations at full speed: the products of a small square, or those of half a
// large one and its packing, and C, which is read and written even without a depth. In a team all pack the same rows.
template <class T>
int64_t threads_for_triangle(int64_t n, int64_t k, bool two_passes) {
  constexpr double whole = is_complex<T> ? 8 : 2, half = is_complex<T> ? 3.4 : 0.85, packing = is_complex<T> ? 160 : 85;
  constexpr double an_element = is_complex<T> ? 17 : 6.5, packed_a_microsecond = 4000;
  const auto order = static_cast<double>(n), depth = static_cast<double>(k);
  const bool small = n * n * sizeof(T) <= 48 * 48 * 16;  // then both passes take one product
  const double a_column = !two_passes ? std::min(whole * order, half * order + packing) * depth + an_element * order
                                      : ((small ? whole : 3.3 * half) * depth + 2 * an_element) * order;
  const double alone = order * a_column / operations_a_microsecond<T>();
  const SharedWork work{.late = order * depth / packed_a_microsecond + (two_passes ? 2.5 : 0)};
  return core::awake_threads(threads_for_product<T>(n, n, alone, work), alone, k <= core::most_in_order);
}

template <class T>
bool split_depth_of_triangle(int64_t n, int64_t k, int64_t team, int32_t cpu_class) {
  constexpr TriangleLimits l = triangle_limits<T>;
  if (cbwr::strict()) return false;
  const int64_t memory = (int64_t{1} << 30) / sizeof(T);  // for all partial triangles
  if (std::sqrt(static_cast<double>(memory / team)) <= n) return false;
  // With so little of C for each thread, all would spend their time on packing the same rows.
  if (cpu_class != cpu::many_core) return n < l.middle_from && k >= 10000 && k >= 40 * n;
  return n < l.middle_from ? k >= 2000 : n <= l.middle_to && k >= l.very_deep;
}

// Sets decomposition, body and team size, from the team that was granted (two threads or more).
template <class T>
void set_triangle_thread_opts(int64_t n, int64_t k, gemm_thread_opts& o) {
  const int64_t granted = o.team_size;
  o.decomposition = Decomposition::columns;
  o.body = Body::no_parallel_copy;
  if (split_depth_of_triangle<T>(n, k, granted, o.cpu_class)) {
    o.decomposition = Decomposition::depth;
    return;
  }
  o.team_size = static_cast<int32_t>(std::max<int64_t>(std::min(granted, n / 2), 1));
  constexpr int64_t unit = 896 / sizeof(T);
  if (o.cpu_class == cpu::many_core && k > 0 && 3 * unit / n * 336 <= k && 1008 / k * unit <= n)
    o.body = Body::parallel_acopy;
}

}  // namespace ozr::blas
