// ozr_blas_?symm: C := alpha*A*B + beta*C or alpha*B*A + beta*C with a symmetric A, of which one triangle is stored.
// ozr_blas_?hemm: the same with a Hermitian A.
#include "blas/engine/region_cost.h"
#include "blas/interface1/symmetric.h"
#include "blas/symmetric/drivers.h"

namespace ozr::blas {
namespace {

// As many at full speed take as long, with those that short sums and the mirrored triangle cost; as measured.
template <class T>
double operations_of(int64_t order, int64_t vectors) {
  constexpr double a_short_sum = 6, an_element = 5;
  const auto n = static_cast<double>(order);
  return (is_complex<T> ? 8 : 2) * n * (static_cast<double>(vectors) * (n + a_short_sum) + an_element * n);
}

template <Operation operation, class T>
void symm(ozr_letter side, ozr_letter uplo, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* b,
          ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (*m < 1 || *n < 1 || (*alpha == T(0) && *beta == T(1))) return;
  const auto serially = [&] {
    if constexpr (operation == Operation::hemm) kernel::hemm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
    else kernel::symm(side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc);
  };
  const bool interface2 = ozr_blas_get_kernel_api_version() == 2, strict = cbwr::strict();
  const int64_t order = is(side, 'L') ? *m : *n;
  const int64_t useful = threads_for_operations<T>(operations_of<T>(order, is(side, 'L') ? *n : *m));
  // Strict results come from one kernel, whatever the number of threads.
  if (useful <= 1 && interface2 && !strict) return serially();
  const auto ctxt = call_ctxt(operation, side, uplo, nullptr, nullptr, nullptr, *alpha, *beta);
  if (ctxt.side_code < 0 || ctxt.uplo_code < 0 || *lda < order || *ldb < *m || *ldc < *m)
    return serially();  // the kernel reports wrong arguments
  gemm_thread_opts opts;
  const SymmetricCall<T> call{ctxt, blas_initialize_matrix(uplo, nullptr, nullptr, order, order, a, *lda),
                              blas_initialize_matrix(nullptr, nullptr, nullptr, *m, *n, b, *ldb),
                              blas_initialize_matrix(nullptr, nullptr, nullptr, *m, *n, c, *ldc), &opts};
  if (!interface2) return symm_omp_driver_v1(call);
  initialize_thread_opts(opts);
  opts.strict = strict;
  opts.domain_threads = static_cast<int32_t>(useful);
  if (!opts.strict && opts.cpu_class == cpu::many_core && *m >= 1000 && *n > 1000) omp_driver_iterative(call);
  else omp_driver_leaf(call);
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_AS(name, operation, T)                                                                                 \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,         \
                                          const T*, ozr_in, const T*, T*, ozr_in)) {                                  \
    ozr::blas::symm<ozr::blas::Operation::operation, T>(OZR_NAMES(                                                    \
        ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)); \
  }
#define EXPORT_SYMM(p, T) EXPORT_AS(ozr_blas_##p##symm, symm, T)
#define EXPORT_HEMM(p, T) EXPORT_AS(ozr_blas_##p##hemm, hemm, T)
OZR_FOR_ELEMENTS(EXPORT_SYMM)
OZR_FOR_COMPLEX(EXPORT_HEMM)
