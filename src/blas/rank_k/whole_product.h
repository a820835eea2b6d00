// Updates of a small triangle with long sums: one product W = alpha*op(A)*op(B) on the team holds all there is to add,
// for a rank-2k update as W and its transpose.
#pragma once

#include "blas/gemm/cost_model.h"
#include "blas/rank_k/thread_options.h"
#include "blas/rank_k/update.h"
#include "common/road.h"
#include "common/work.h"
#include "ozr/blas.h"

namespace ozr::blas {

// False: the update is not of this kind, or there is no memory; nothing is done then. Short ones are done `serially`.
template <class T, class Serially>
bool update_by_whole_product(const TriangleUpdate<T>& x, Serially serially) {
  const int64_t n = x.n, ldw = (n + 63) / 64 * 64 + 32;
  const bool soon_done = n * n * x.k * sizeof(T) < 200'000;  // the estimate would take a good part of the time
  if (n > 128 || 8 * n > x.k || x.alpha == T(0) || soon_done) return false;
  // For one pass it is twice the work, which shorter waits make up for unless there is much of it.
  const auto much = [&] {
    return n > (sizeof(T) > 8 ? 40 : 128) || 16 * n > x.k ||
           split_depth_of_triangle<T>(n, x.k, 1, ozr_serv_cpu_detect());
  };
  if (n > 32 && !x.has_two_passes() && much()) return false;
  const GemmArguments<T> g{x.transa, x.transb, n, n, x.k, x.alpha, x.a, x.lda, x.b, x.ldb, T(0), nullptr, ldw};
  const double own_share = n > 32 ? 0.6 : 0.8;  // the threads share the product, but not what follows
  const bool halves_work = x.has_two_passes() && n * n * sizeof(T) > 32768;  // the kernel does so for smaller ones
  const double fetching = static_cast<double>(n * n * sizeof(T)) / 6000;     // W from the caches of the others
  // Strict results don't depend on the number of threads.
  if (!halves_work && !cbwr::strict() &&
      threads_for_product(g, own_share * core::time_of_product(g), {.late = fetching}) <= 1)
    return serially(), true;
  const WorkArray<T> w(n * ldw, 1024);
  if (!w) return false;
  OZR_ROAD("rank_k.whole_product");
  const bool hermitian = x.operation == Operation::herk || x.operation == Operation::her2k_pass;
  const auto turned = [&](const T& v) { return hermitian ? conjugate(v) : v; };
  entry::gemm(g.transa, g.transb, &n, &n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, w.data(), &ldw);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = x.is_lower() ? j : 0, end = x.is_lower() ? n : j + 1; i < end; ++i) {
      T& to = x.c[i + j * x.ldc];
      if (hermitian && i == j) to = std::real(to);
      to = (x.beta == T(0) ? T(0) : x.beta * to) + w[i + j * ldw];
      if (x.has_two_passes()) to += turned(w[j + i * ldw]);
      if (hermitian && i == j) to = std::real(to);
    }
  return true;
}

}  // namespace ozr::blas
