// How many threads a matrix multiply is worth, and when it is best cut up without any packing for others.
#pragma once

#include <cmath>

#include "blas/engine/region_cost.h"
#include "blas/gemm/thread_opts.h"
#include "common/builds.h"
#include "core/blas/engine/engine.h"
#include "core/blas/gemm_arguments.h"
#include "core/blas/small_multiply.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {

// Shorter products never ask for threads.
constexpr double shortest_shared_product = 6.5;

// What else is known of work that takes about as long as a matrix multiply.
struct SharedWork {
  int64_t pieces = INT64_MAX;  // at most so many threads get some
  double late = 0;             // microseconds that threads lose beside those that they lose in every product
};

// How many threads are done soonest with a call like a product of m x n results, which takes one of them so many
// microseconds. Neighbours write to the same lines of C.
template <class T>
int64_t threads_for_product(int64_t m, int64_t n, double alone, SharedWork work = {}) {
  if (alone < shortest_shared_product && ozr_serv_get_dynamic()) return 1;
  const double late = 6 + 0.2 * core::time_to_share(static_cast<double>(m * n * sizeof(T))) + work.late;
  const int64_t most = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  return core::useful_threads(std::min(most, work.pieces), alone, {.late = late});
}
template <class T>
int64_t threads_for_product(const GemmArguments<T>& g, double alone, SharedWork work = {}) {
  return threads_for_product<T>(g.m, g.n, alone, work);
}

// Shorter than the questions are worth.
template <class T>
bool is_soon_done(const GemmArguments<T>& g) {
  return g.m * g.n * g.k * sizeof(T) < 32 << 10;
}

// Lowers a team until every thread has work worth its start: coarsely, and by single threads in small teams.
inline int32_t worthwhile_threads(double work, int32_t most, double per_thread, double fixed, bool coarse) {
  int32_t t = most;
  while (t > 1 && (t - 1) * work <= (per_thread * t + fixed) * t) t -= !coarse ? 1 : t < 10 ? 2 : t < 30 ? 4 : 8;
  return std::max(t, 1);
}

template <class T>
bool is_tiny_for_many_cores(int64_t m, int64_t n, int64_t k) {
  constexpr char p = letter<T>;
  const auto within = [&](int64_t rows, int64_t columns, int64_t depth) {
    return m <= rows && n <= columns && k <= depth;
  };
  if (p == 's') return within(64, 60, 32) || within(256, 112, 32);
  if (p == 'z') return within(16, 30, 32) || within(64, 60, 16);
  return within(32, 60, 32) || within(128, 112, 16);
}

// Sets the domain's thread count and the team size of this multiply, which takes one thread so many microseconds and is
// done soonest by `useful` ones.
template <class T>
void thread_checker(int64_t m, int64_t n, int64_t k, double alone, int64_t useful, gemm_thread_opts& opts) {
  const int32_t domain = opts.domain_threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const bool many_core = opts.cpu_class == cpu::many_core;
  const double cost = (many_core                       ? 0.3125
                       : opts.cpu_class == cpu::avx512 ? 0.03125
                                                       : 0.0625) *
                      (sizeof(real_t<T>) / 8.0);
  int32_t& team = opts.team_size;
  team = static_cast<int32_t>(useful);
  if (many_core && is_tiny_for_many_cores<T>(m, n, k)) team = 1;
  if (team <= 1) return;
  if (letter<T> == 's' && !many_core && opts.cpu_class != cpu::avx512 && m > 10 * n && n < domain && m / domain < 24)
    team = static_cast<int32_t>(std::max<int64_t>(m / 24, 1));
  const double work = alone * operations_a_microsecond<T>() * cost;
  if (many_core) team = worthwhile_threads(work, team, 2500, 3000, true);
  else if (team <= 4) team = worthwhile_threads(work, team, 0, 3000, false);
  else team = worthwhile_threads(work, team, 500, 4000, true);
}

inline bool is_multiple_of_256(int64_t ld) { return ld % 256 == 0; }

// Whether each thread should multiply its blocks straight from the operands (omp_simple_3d). Real types only.
template <class T>
bool nocopy_checker(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                    const gemm_thread_opts& opts) {
  if constexpr (is_complex<T>) return false;
  constexpr bool single = letter<T> == 's';
  constexpr uint32_t all_exceptions_masked = 0x1F80;
  if (opts.strict || (opts.mxcsr & all_exceptions_masked) != all_exceptions_masked) return false;
  const int64_t m = c.rows, n = c.cols, k = a.cols, t = opts.team_size;
  const bool plain_a = ctxt.transa_code == 0, plain_b = ctxt.transb_code == 0;
  const bool deep = (m <= 378 && n <= 378 && 378 * t <= k) || (378 * t <= m && 378 * t <= k);
  switch (opts.cpu_class) {
    case cpu::avx2:
      if (deep) return false;
      if ((m <= 128 && n <= 128) || (single && plain_b && m <= 64)) return true;
      return plain_b ? 16 * t >= n || 2 * t >= k : n <= t || k <= t;
    case cpu::many_core: {
      if (is_multiple_of_256(a.ld) || is_multiple_of_256(b.ld) || is_multiple_of_256(c.ld)) return false;
      const bool transposed_a = ctxt.transa_code == 1, transposed_b = ctxt.transb_code == 1;
      if (ozr_serv_cpuisqjx()) {
        const auto is = [&](int64_t x, int64_t y, int64_t z) { return m == x && n == y && k == z; };
        if (!transposed_a && (transposed_b ? is(9216, 4096, 256) || is(4096, 4096, 256) || is(4096, 1000, 256)
                                           : is(9216, 256, 4096) || is(4096, 256, 4096)))
          return false;
        if (m >= 512 && 2 * n / (single ? 224 : 112) > t && k / 336 >= 2) return false;
        return plain_a ? !(13 * t < m && n > 13 * t && k > 8 * t) : 6 * t >= m || 4 * t >= n || 8 * t >= k;
      }
      if (single && 20000 * t > m * n + m * k + n * k) return true;
      return plain_a ? 13 * t >= m || n <= 13 * t || k <= t : 6 * t >= m || n <= t || k <= t;
    }
    case cpu::avx512:
      if (deep) return false;
      return (m <= 128 && n <= 128) || (!plain_b && 28 * t >= m && m >= n) || n <= 28 * t || k <= t;
    default: return false;
  }
}

}  // namespace ozr::blas
