// Products with a symmetric or Hermitian matrix on kernel interface 1. Each thread has rows or columns of C. Along A it
// needs a square on the diagonal, and what lies before and behind it, which are plain products.
#pragma once

#include "blas/gemm/stripes.h"
#include "blas/symmetric/call.h"

namespace ozr::blas {

template <class T>
void multiply_serially(const SymmetricCall<T>& x) {
  const auto elements = [](const blas_matrix& m) { return reinterpret_cast<T*>(m.data); };
  const auto call = [&](auto kernel) {
    kernel(x.ctxt.side, x.ctxt.uplo, &x.c.rows, &x.c.cols, &x.ctxt.alpha, elements(x.a), &x.a.ld, elements(x.b),
           &x.b.ld, &x.ctxt.beta, elements(x.c), &x.c.ld);
  };
  if constexpr (is_complex<T>)
    if (x.ctxt.operation == Operation::hemm) return call([](auto... a) { kernel::hemm(a...); });
  call([](auto... a) { kernel::symm(a...); });
}

template <class T>
void multiply_along_a(const SymmetricCall<T>& x, Range own) {
  SymmetricCall<T> rest = x;
  rest.ctxt.beta = 1;
  const auto gemm = [](auto... a) { kernel::gemm(a...); };
  multiply_serially(x.diagonal_block(own));
  rest.add_product(own, {0, own.first}, gemm);
  rest.add_product(own, {own.end(), x.order() - own.end()}, gemm);
}

// Whether B and C are too short across A for a team.
template <class T>
bool splits_along_a(const SymmetricCall<T>& x, int64_t threads) {
  const int64_t order = x.order(), vectors = x.vectors();
  if (x.ctxt.operation != Operation::hemm) return vectors / threads < 320 && vectors < order;
  if (x.left()) return order / threads > 192 || order > vectors;
  return vectors / threads < 512 && (order / threads >= 84 || vectors <= order);
}

template <class T>
void symm_omp_driver_v1(const SymmetricCall<T>& x) {
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  if (threads <= 1 || (x.c.rows <= 16 && x.c.cols <= 16) || x.ctxt.alpha == T(0)) return multiply_serially(x);
  OZR_ROAD("interface_1.symmetric");
  run_team(threads, [&](Team team) {
    const bool along = splits_along_a(x, team.size);
    const Range own = last_takes_rest(along ? x.order() : x.vectors(), team.size, team.rank);
    if (own.empty()) return;
    if (along) multiply_along_a(x, own);
    else multiply_serially<T>({x.ctxt, x.a, x.across(x.b, own), x.across(x.c, own), x.opts});
  });
}

}  // namespace ozr::blas
