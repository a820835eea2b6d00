// When an update of one triangle gets a team, and how the team divides it.
#pragma once

#include <algorithm>
#include <cmath>

#include "blas/engine/region_cost.h"
#include "blas/gemm/thread_opts.h"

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
// large one and its packing, and C, which is read and written even without a depth.
template <class T>
int64_t threads_for_triangle(double n, double k, bool two_passes) {
  constexpr double whole = is_complex<T> ? 8 : 2, half = is_complex<T> ? 3.4 : 0.85, packing = is_complex<T> ? 160 : 85;
  constexpr double an_element = is_complex<T> ? 17 : 6.5;
  const double operations = two_passes ? n * n * (3.3 * half * k + 2 * an_element)
                                       : n * (std::min(whole * n, half * n + packing) * k + an_element * n);
  if (operations < 4000) return 1;  // the questions would take longer
  const double alone = operations / operations_a_microsecond<T>();
  const int64_t threads = threads_for(alone, ozr_serv_get_dynamic() ? 6 : 0, {.late = two_passes ? 9.0 : 6.0});
  return core::awake_threads(threads, alone, k <= core::most_in_order);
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
