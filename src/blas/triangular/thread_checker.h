// How many threads a triangular solve or multiply is worth. Small problems take one; where that ends was measured for
// each processor class, side and precision.
#pragma once

#include <algorithm>

#include "blas/engine/region_cost.h"
#include "core/blas/engine/engine.h"
#include "ozr/serv.h"

namespace ozr::blas {

struct TriangularShape {
  bool solve, left;
  int64_t m, n;  // of B
};

template <class T>
bool small_for_avx2(const TriangularShape& s) {
  constexpr char p = letter<T>;
  if (s.solve && s.left) return s.n < 4 || (s.m <= 32 && s.n < 128);
  if (s.solve) return s.m <= 8 || s.n < (is_complex<T> ? 8 : 16);
  if (s.left) return s.m <= 32 || s.n < (is_complex<T> ? 4 : 8);
  const bool favoured = (p != 's' && s.m == 40) || (p == 'c' && s.m == s.n);
  return s.n < 11 || (s.m <= (p == 'c' ? 96 : 48) && !favoured);
}

// For the classes with AVX-512: by the memory, about in KiB, of the triangle and of one thread's part of B.
template <class T>
bool small_for_avx512(const TriangularShape& s, int64_t threads, bool many_core) {
  constexpr char p = letter<T>;
  if (!many_core) {
    if (s.solve && s.left && !is_complex<T> && s.m == 32) return s.n <= 48;
    if (!s.solve && !s.left && ((p == 'c' && s.n == 32) || (p == 'z' && (s.n == 16 || s.n == 32)))) return s.m <= 48;
  }
  const int64_t order = s.left ? s.m : s.n, vectors = s.left ? s.n : s.m;
  const bool whole_granules = !s.left || (!is_complex<T> && s.m > 512);
  const int64_t each = vectors / threads, own = whole_granules ? each / 4 * 4 : each;
  const double unit = p == 'z' ? 128 : p == 's' && !s.left ? 512 : 256;
  const double triangle = order * (order + 1.0) / unit, panel = own * 2.0 * order / unit;
  if (s.left) {
    if (is_complex<T>) return triangle < 1 && panel < 2;
    return (triangle < 1 && panel < 6) || triangle + panel <= (!many_core ? 6 : p == 's' ? 4 : 2);
  }
  const double many_core_limit = p == 's' ? 4 : p == 'd' ? 3 : p == 'c' ? 2 : 1;
  return (triangle < 1 && panel < 4) || triangle + panel <= (many_core ? many_core_limit : 10);
}

template <class T>
int64_t triangular_threads(const TriangularShape& s, int32_t cpu_class) {
  if (s.m <= 16 && s.n <= 16) return 1;
  const int64_t vectors = s.left ? s.n : s.m, order = s.left ? s.m : s.n;
  const double short_sums = s.left ? 30 : 8;  // cost as much as so many longer ones, as measured
  const double operations = (is_complex<T> ? 4 : 1) * (order + short_sums) * vectors * order;
  const int64_t most = threads_for_operations<T>(operations);
  if (most <= 1) return 1;
  // All threads fetch the triangle, which may lie in the caller's cache. From the right they also write to the same
  // lines of the cache, at the ends of their parts of each column.
  constexpr double a_shared_line = 0.15;
  const double late = region_cost.late + core::time_to_spread(0.5 * order * order * sizeof(T)) +
                      (s.left ? 0 : a_shared_line * static_cast<double>(order));
  const double alone = operations / operations_a_microsecond<T>();
  if (!core::worth_a_team(alone, most, {.late = late})) return 1;
  // At least two vectors a thread.
  const int64_t threads = std::max<int64_t>(vectors / most < 2 ? vectors / 2 : most, 1);
  const bool small = cpu_class == cpu::many_core || cpu_class == cpu::avx512
                         ? small_for_avx512<T>(s, threads, cpu_class == cpu::many_core)
                         : small_for_avx2<T>(s);
  return small ? 1 : awake_threads(threads, order, alone);
}

}  // namespace ozr::blas
