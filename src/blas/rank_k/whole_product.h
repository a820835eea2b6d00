// Updates of a small triangle with long sums: one product W = alpha*op(A)*op(B) on the team holds all there is to add,
// for a rank-2k update as W and its transpose.
#pragma once

#include "blas/gemm/cost_model.h"
#include "blas/rank_k/update.h"
#include "common/road.h"
#include "common/work.h"
#include "ozr/blas.h"

namespace ozr::blas {

// False: the update is not of this kind, or there is no memory; nothing is done then.
template <class T>
bool update_by_whole_product(const TriangleUpdate<T>& x) {
  const int64_t n = x.n, ldw = (n + 63) / 64 * 64 + 32;
  if (n > (x.has_two_passes() ? 128 : 32) || 16 * n > x.k || x.alpha == T(0)) return false;
  const GemmArguments<T> g{x.transa, x.transb, n, n, x.k, x.alpha, x.a, x.lda, x.b, x.ldb, T(0), nullptr, ldw};
  constexpr double own_share = 0.8;  // the threads share the product, but not what follows
  if (threads_for_operations<T>(own_share * weighed_operations(g)) <= 1) return false;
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
