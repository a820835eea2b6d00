// ozr_blas_?symm: C := alpha*A*B + beta*C or alpha*B*A + beta*C with a symmetric A, of which one triangle is stored.
// ozr_blas_?hemm: the same with a Hermitian A.
#include "blas/gemm/cost_model.h"
#include "blas/interface1/symmetric.h"
#include "blas/symmetric/drivers.h"

namespace ozr::blas {
namespace {

struct Useful {
  int64_t threads = 1;
  double alone = 0;  // microseconds that one takes
};

// One thread mirrors A and multiplies: from the left, and for a single row of C, it reads A by rows.
template <class T>
Useful useful_threads(bool left, int64_t order, int64_t vectors, const T* a, int64_t lda, const T* b, int64_t ldb, T* c,
                      int64_t ldc) {
  constexpr double an_element = 6e-5;
  const GemmArguments<T> product =
      left ? GemmArguments<T>{"T", "N", order, vectors, order, T(1), a, lda, b, ldb, T(0), c, ldc}
           : GemmArguments<T>{"N", "N", vectors, order, order, T(1), b, ldb, a, lda, T(0), c, ldc};
  if (is_soon_done(product)) return {};
  double alone = core::time_of_product(product);
  // A single vector needs no mirrored A, and a real one half of the time.
  if (vectors > 1) alone += an_element * static_cast<double>(order * order);
  else if (!is_complex<T>) alone *= 0.5;
  return {threads_for_product(product, alone), alone};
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
  const auto [useful, alone] =
      useful_threads<T>(is(side, 'L') || *m == 1, order, *m * *n / order, a, *lda, b, *ldb, c, *ldc);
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
  else {
    // Longer sums can be added up in another order.
    const core::AloneAfterPause pause(useful, alone, order <= core::most_in_order);
    omp_driver_leaf(call);
  }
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
