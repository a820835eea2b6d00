// ozr_blas_?gemm: C := alpha*op(A)*op(B) + beta*C. The routes of a call, in their order, are in `gemm` below.
#include "blas/interface1/gemm.h"

#include "blas/gemm/degenerate.h"
#include "blas/gemm/driver.h"
#include "blas/gemm/long_sums.h"
#include "core/blas/small_multiply.h"

namespace ozr::blas {
namespace {

// Tries the roads from the most special to the general one. A helper that returns true has
// finished the product; one that returns false has not touched C, so the next can still apply beta
// once.
template <class T>
void on_kernel_interface_2(const GemmArguments<T>& g, bool strict) {
  gemm_thread_opts opts;
  initialize_thread_opts(opts);
  opts.strict = strict;
  const double alone = core::time_of_product(g);
  const int64_t useful = core::awake_threads(threads_for_product(g, alone), alone, g.k <= core::most_in_order);
  // Fills in the team size that the branches below test, and reads the processor class in `opts`,
  // so it must follow the initialization.
  thread_checker<T>(g.m, g.n, g.k, alone, useful, opts);
  // Strict results come from one kernel, whatever the number of threads.
  if (opts.team_size == 1 && !strict) return g.run_serially();
  // Slicing the depth changes the order of the sums and so the rounding, hence not for strict
  // calls. With doubles, a 32 x 32 C qualifies from k = 64, but 33 x 32 only from k = 660.
  if (!strict && multiply_long_sums(g, opts.team_size)) return;
  if (!strict && use_smalln_kernels(g, opts.cpu_class)) return;
  gemm_omp_driver_v2(call_ctxt(Operation::gemm, nullptr, nullptr, nullptr, g.transa, g.transb, g.alpha, g.beta),
                     blas_initialize_matrix(nullptr, nullptr, g.transa, g.m, g.k, g.a, g.lda),
                     blas_initialize_matrix(nullptr, nullptr, g.transb, g.k, g.n, g.b, g.ldb),
                     blas_initialize_matrix(nullptr, nullptr, nullptr, g.m, g.n, g.c, g.ldc), opts);
}

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // Comes before alpha and beta are read through their pointers: an empty C needs neither.
  if (*m < 1 || *n < 1) return;
  const GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  if (!gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))
    return g.run_serially();  // the kernel reports them
  const bool interface_2 = ozr_blas_get_kernel_api_version() == 2;
  // Must precede the shortcuts below, which choose other kernels by shape or thread count.
  if (interface_2 && cbwr::strict()) return on_kernel_interface_2(g, true);
  if (gemm_jump_to_level2(g)) return;
  if (const int32_t stripes = ozr_serv_get_num_stripes(); stripes > 0) return omp_driver_stripes(g, stripes);
  if (!interface_2) return gemm_omp_driver_v1(g);
  // Asking how many threads would pay takes longer than the smallest products.
  constexpr int64_t smallest = sizeof(T) > 8 ? 16 : 32;
  // The OR stays below a power of two only if each size does: 31, 8 and 5 give 31, which is tiny
  // below 32. 40 x 5 x 5 is tiny by its 1000 steps.
  const bool tiny = (g.m | g.n | g.k) < smallest || g.m * g.n * g.k < 1024;
  if ((tiny || ozr_serv_get_dynamic()) && core::multiply_unpacked(g, tiny ? HUGE_VAL : shortest_shared_product)) return;
  if (tiny) return g.run_serially();
  on_kernel_interface_2(g, false);
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##gemm, ozr::blas::gemm<T>, OZR_GEMM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
