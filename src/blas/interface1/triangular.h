// Triangular solves and multiplies on kernel interface 1: each thread runs the serial kernel on its own columns of B,
// or on its own rows where A stands on the right.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {

struct TriangularPieces {
  bool solve, left;
  int64_t m, n;  // of B
  int32_t cpu_class = 0;

  int64_t order() const { return left ? m : n; }
  int64_t vectors() const { return left ? n : m; }
  bool tiny() const { return m <= 16 && n <= 16; }
};

// Vectors of every thread but the last.
template <class T>
int64_t vectors_a_thread(const TriangularPieces& x, int64_t threads) {
  constexpr char p = letter<T>;
  const int64_t each = x.vectors() / threads;
  const int64_t granule = x.cpu_class < cpu::ssse3 || p == 'z' ? 1
                          : x.left                             ? (is_complex<T> || x.m <= 512 ? 1 : 4)
                                                               : (p == 's' ? 8 : 4);
  return each / granule * granule;
}

// Measured by the memory, about in KiB, of the triangle and of one thread's part of B.
template <class T>
bool chunks_are_small(const TriangularPieces& x, int64_t threads) {
  constexpr char p = letter<T>;
  if (x.cpu_class < cpu::ssse3) return x.tiny();
  if (p == 'd' && x.solve && x.tiny()) return true;
  const int64_t each = x.vectors() / threads, own = vectors_a_thread<T>(x, threads);
  const double order = x.order(), unit = p == 'z' ? 128 : p == 's' && !x.left ? 512 : 256;
  const double triangle = order * (order + 1) / unit, panel = 2 * order * own / unit;
  if (x.left) return is_complex<T> ? triangle < 1 && panel < 2 : (triangle < 1 && panel < 6) || triangle + panel <= 6;
  if (p == 's') return each < 16 || triangle + panel < 8;
  if (p == 'd') return (triangle <= 1 && panel < 4) || triangle + panel <= 10;
  return each <= (p == 'c' ? 4 : 2) || 2 * order * each / unit < 3;
}

// How solves are dealt on classes 3 and 4: evenly, in blocks of so many vectors (0: none).
struct Division {
  int64_t threads, block;
  bool small;
};
template <class T>
Division division(const TriangularPieces& x, int64_t threads) {
  constexpr char p = letter<T>;
  const int64_t total = x.vectors(), each = (total + threads - 1) / threads;
  Division d{threads, 0, x.tiny()};
  const auto small_below = [&](int64_t m, int64_t n) { d.small |= x.m <= m && x.n <= n; };
  if (!x.left) {
    const double order = x.n;
    if constexpr (is_complex<T>) {
      constexpr int64_t least = p == 'c' ? 8 : 4;
      if (each < least) d.threads = total / least;
    } else if (p == 's') {
      d.block = 8;
      d.small |= each < 16 || order * (order + 1) / 512 + order * each / 256 < 8;
    } else {
      const double triangle = order * (order + 1) / 256, panel = order * each / 128;
      d.block = 4;
      d.small |= (triangle <= 1 && panel < 4) || triangle + panel <= 10;
    }
  } else if (x.cpu_class == cpu::sse4_2) {
    if (p != 'd') return d;
    d.block = 4;
    small_below(16, 20);
  } else {
    d.block = p == 'd' || p == 'z' ? 4 : total % threads != 0 ? 8 : 0;
    if (p == 'd') small_below(63, 127);
    else small_below(32, p == 's' ? 128 : 32);
  }
  return d;
}

// `run(vectors)` calls the serial kernel for these columns or rows of B.
template <class T, class Run>
void triangular_omp_driver_v1(TriangularPieces x, Run&& run) {
  const int64_t total = x.vectors(), most = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const auto whole = [&] { run(Range{0, total}); };
  if (most < 2) return whole();
  x.cpu_class = ozr_serv_cpu_detect();
  int64_t threads = x.solve ? std::min(most, total) : most;
  if (x.solve && (x.cpu_class == cpu::sse4_2 || (x.cpu_class == cpu::avx && x.left))) {
    const Division d = division<T>(x, threads);
    if (d.small || d.threads <= 1 || total <= d.block) return whole();
    OZR_ROAD("interface_1.triangular_division");
    run_team(d.threads, [&](Team team) {
      const Range own =
          d.block ? block_split(total, team.size, team.rank, d.block) : block_split(total, team.size, team.rank);
      if (!own.empty()) run(own);
    });
    return;
  }
  if (chunks_are_small<T>(x, threads)) return whole();
  OZR_ROAD("interface_1.triangular_chunks");
  run_team(threads, [&](Team team) {
    if (team.size == 1) return whole();
    const int64_t each = vectors_a_thread<T>(x, team.size), first = team.rank * each;
    const Range own{first, team.rank == team.size - 1 ? total - first : each};
    if (!own.empty()) run(own);
  });
}

}  // namespace ozr::blas
