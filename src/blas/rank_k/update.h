// An update of one triangle as its drivers pass it on.
#pragma once

#include "blas/gemm/bodies.h"
#include "core/blas/engine/engine.h"

namespace ozr::blas {

// C := alpha*op(A)*op(B) + beta*C on the triangle `uplo`. The rank-2k operations add the same product with A and B in
// each other's place.
template <class T>
struct TriangleUpdate {
  Operation operation;
  const char *uplo, *transa, *transb;
  int64_t n, k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  bool changes_nothing() const { return n < 1 || ((alpha == T(0) || k < 1) && beta == T(1)); }
  bool is_sound() const {
    return option_code(uplo, "UL", -1) >= 0 && gemm_arguments_are_sound(transa, transb, n, n, k, lda, ldb, ldc);
  }
  bool is_lower() const { return option_code(uplo, "UL", -1) == uplo_lower; }
  bool has_two_passes() const { return operation == Operation::syr2k_pass || operation == Operation::her2k_pass; }
  // The letters and their places stay: op(X) is n x k for the first factor, k x n for the second one.
  TriangleUpdate second_pass() const {
    TriangleUpdate x = *this;
    std::swap(x.a, x.b);
    std::swap(x.lda, x.ldb);
    x.beta = 1;
    if (operation == Operation::her2k_pass) x.alpha = conjugate(alpha);
    return x;
  }

  ThreadCall<T> call(const gemm_thread_opts& opts) const {
    const int64_t depth = alpha == T(0) ? 0 : k;  // A and B may hold anything then
    const auto ctxt = call_ctxt(operation, nullptr, uplo, nullptr, transa, transb, alpha, beta);
    const auto rows = blas_initialize_matrix(nullptr, nullptr, transa, n, depth, a, lda);
    const auto columns = blas_initialize_matrix(nullptr, nullptr, transb, depth, n, b, ldb);
    const auto target = blas_initialize_matrix(uplo, nullptr, "N", n, n, c, ldc);
    ThreadCall<T> x{ctxt, rows, columns, target, opts, kernel_info(ctxt, rows, columns, target, opts)};
    x.info.routine = routine_name<T>(operation);
    return x;
  }
};

}  // namespace ozr::blas
