// ozr_blas_?trsm: solves op(A)*X = alpha*B or X*op(A) = alpha*B, X in the place of B.
// ozr_blas_?trmm: B := alpha*op(A)*B or alpha*B*op(A).
// The routes of a call, in their order, are in `triangular` below.
#include "blas/gemm/cost_model.h"
#include "blas/interface1/triangular.h"
#include "blas/triangular/drivers.h"
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// Solves with a triangle or multiplies by it in place, on the cheapest route that the size of the
// call, the processor and the kernel interface allow. A call's values are gathered once in a
// record, which the estimate of threads, the vector shortcut and the threaded route then share.
// Special cases go first: empty B, zero alpha, wrong arguments, a single vector. What is left runs
// on one thread if the estimate says so, or else becomes a call record handed to one of three
// drivers.
template <class T>
struct Arguments {
  ozr_letter side, uplo, transa, diag;
  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  T* b;
  int64_t ldb;

  bool left() const { return option_code(side, "LR", 2) == side_left; }
  bool letters_are_sound() const {
    return option_code(side, "LR", -1) >= 0 && option_code(uplo, "UL", -1) >= 0 &&
           option_code(transa, "NTC", -1) >= 0 && option_code(diag, "UN", -1) >= 0;
  }
};

template <Operation operation, class T>
int64_t useful_threads(const Arguments<T>& x) {
  constexpr int64_t line = 64 / sizeof(T);
  // A triangle holds about half of its square, so a product of half the depth costs about the
  // same. From the left with m = 1000 and n = 200 it is 1000 x 200 x 500, or 10^8 multiply-adds,
  // which is n*m*m/2.
  const int64_t order = x.left() ? x.m : x.n, half = (order + 1) / 2;
  const GemmArguments<T> product =
      x.left() ? GemmArguments<T>{x.transa, "N", x.m, x.n, half, x.alpha, x.a, x.lda, x.b, x.ldb, T(1), x.b, x.ldb}
               : GemmArguments<T>{"N", x.transa, x.m, x.n, half, x.alpha, x.b, x.ldb, x.a, x.lda, T(1), x.b, x.ldb};
  if (is_soon_done(product)) return 1;
  // The most parts worth handing out: pairs of columns from the left, whole cache lines of rows
  // from the right. With doubles and m = 100 that is 100 / 8 = 12.
  SharedWork work{.pieces = x.left() ? x.n / 2 : x.m / line};
  double alone = 1.25 * core::time_of_product(product);
  if (x.left()) {
    alone += core::time_to_read(static_cast<double>(x.m * x.n * sizeof(T)));                       // it copies B
    work.late = 0.5 * core::time_to_spread(0.5 * static_cast<double>(order * order * sizeof(T)));  // the triangle
  } else {
    // They write to the same lines of the cache, at the ends of their parts of each column, unless all columns can be
    // cut between two lines.
    work.late = (x.ldb % line == 0 ? 0.05 : 0.15) * static_cast<double>(order);
    // Halving moves most of such a solve into general products, which aren't bound to slabs of
    // rows, so the limit on parts is lifted.
    if (operation == Operation::trsm && order >= smallest_halved_solve<T>) work.pieces = INT64_MAX;  // mostly products
  }
  return core::awake_threads(threads_for_product(product, alone, work), alone, order <= core::most_in_order);
}

// A single column or row of B is a vector.
template <Operation operation, class T>
bool jump_to_level2(const Arguments<T>& x) {
  const int32_t trans = option_code(x.transa, "NTC", -1);
  const int64_t one = 1;
  const auto run = [&](ozr_letter letter, int64_t order, int64_t step) {
    if constexpr (operation == Operation::trsm) entry::trsv(x.uplo, letter, x.diag, &order, x.a, &x.lda, x.b, &step);
    else entry::trmv(x.uplo, letter, x.diag, &order, x.a, &x.lda, x.b, &step);
    return true;
  };
  if (x.n == 1 && x.left()) return run(x.transa, x.m, one);
  // A conjugate transpose of a row would leave a conjugation without transposition.
  if (x.m == 1 && !x.left() && trans != 2) return run(trans == 0 ? "T" : "N", x.n, x.ldb);
  return false;
}

template <Operation operation, class T>
void on_kernel_interface_2(const Arguments<T>& x, int64_t threads) {
  gemm_thread_opts opts{};
  opts.cpu_class = ozr_serv_cpu_detect();
  // The drivers weigh halving against this number, while a leaf opens a team of `team_size`.
  opts.domain_threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  opts.team_size = static_cast<int32_t>(threads);
  opts.interface_level = 2;
  // Points into the record itself, and the call below keeps the record's address, so `opts` must
  // stay in place until the driver returns.
  opts.status = &opts.status_word;
  opts.mxcsr = __builtin_ia32_stmxcsr();
  const int64_t order = x.left() ? x.m : x.n;
  const TriangularCall<T> call{call_ctxt<T>(operation, x.side, x.uplo, x.diag, x.transa, nullptr, x.alpha, T(1)),
                               blas_initialize_matrix(x.uplo, x.diag, x.transa, order, order, x.a, x.lda),
                               blas_initialize_matrix(nullptr, nullptr, nullptr, x.m, x.n, x.b, x.ldb), &opts};
  if (opts.cpu_class == cpu::many_core) omp_driver_iterative(call);
  else if (operation == Operation::trsm || (opts.cpu_class == cpu::avx2 && !x.left())) omp_driver_recursive(call);
  else omp_driver_v2_leaf(call);
}

template <Operation operation, class T>
void triangular(ozr_letter side, ozr_letter uplo, ozr_letter transa, ozr_letter diag, ozr_in m, ozr_in n,
                const T* alpha, const T* a, ozr_in lda, T* b, ozr_in ldb) {
  if (*m < 1 || *n < 1) return;
  const Arguments<T> x{side, uplo, transa, diag, *m, *n, *alpha, a, *lda, b, *ldb};
  // The parameters hide the outer m, n and b, so that a slab of B can be passed with the same A,
  // alpha and ldb.
  const auto serially = [&](ozr_in m, ozr_in n, T* b) {
    if constexpr (operation == Operation::trsm) kernel::trsm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
    else kernel::trmm(side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb);
  };
  const auto whole = [&] { serially(m, n, b); };
  if (x.ldb < x.m) return whole();  // the kernel reports wrong arguments
  // Needs a sound ldb, but neither A nor its letters, so it stands between the two checks.
  if (x.alpha == T(0)) return core::scale(x.m, x.n, T(0), core::Target<T>{b, x.ldb});
  if (!x.letters_are_sound() || x.lda < (x.left() ? x.m : x.n)) return whole();
  // The vector routines take no alpha, so it has to be 1. The letters must have been checked by
  // now.
  if (!cbwr::strict() && x.alpha == T(1) && jump_to_level2<operation>(x)) return;
  if (ozr_blas_get_kernel_api_version() != 2)
    return triangular_omp_driver_v1<T>({operation == Operation::trsm, x.left(), x.m, x.n}, [&](Range part) {
      // Slabs are independent, so each gets the full alpha. From the left, a part of 4 columns
      // from column 8 on with ldb = 100 starts at b + 800; from the right the offset is just the
      // first row.
      if (x.left()) serially(m, &part.count, b + part.first * x.ldb);
      else serially(&part.count, n, b + part.first);
    });
  const int64_t threads = useful_threads<operation>(x);
  if (threads == 1) return whole();
  on_kernel_interface_2<operation>(x, threads);
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_AS(name, operation, T)                                                                               \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
                                          const T*, ozr_in, T*, ozr_in)) {                                          \
    ozr::blas::triangular<ozr::blas::Operation::operation>(OZR_NAMES(                                               \
        ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, T*, ozr_in));   \
  }
// One element letter yields both routines.
#define EXPORT(p, T) EXPORT_AS(ozr_blas_##p##trsm, trsm, T) EXPORT_AS(ozr_blas_##p##trmm, trmm, T)
OZR_FOR_ELEMENTS(EXPORT)
