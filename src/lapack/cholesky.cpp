// Cholesky factorization by column panels on a thread team: A = L*L^H, and A = U^H*U as the same work on L = U^H.
#include "core/common/row_strides.h"
#include "lapack/panel_graph.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// Subtracts A*A^H from the triangle `uplo` of C, or A^H*A if `trans` is "C". A and C are blocks of
// one matrix, so one lda serves both. For real elements syrk takes "C" as a plain transpose.
template <class T>
void rank_k_update(ozr_letter uplo, ozr_letter trans, int64_t n, int64_t k, const T* a, int64_t lda, T* c) {
  const real_t<T> minus = -1, plus = 1;
  if constexpr (is_complex<T>) kernel::herk(uplo, trans, &n, &k, &minus, a, &lda, &plus, c, &lda);
  else kernel::syrk(uplo, trans, &n, &k, &minus, a, &lda, &plus, c, &lda);
}

template <class T>
struct Cholesky {
  bool upper;
  int64_t n;
  T* a;
  int64_t lda;
  Panels panels;
  int64_t not_definite = 0;  // order of the leading minor that failed; written by the leading crew only

  // Element (i, j) of L, wherever it is kept.
  T* at(int64_t i, int64_t j) const { return upper ? a + j + i * lda : a + i + j * lda; }

  // Subtracts what the finished panel `from` adds to the target panels. The leader alone does the
  // diagonal block, and all members split the rows below it. These parts write different elements,
  // so no barrier is needed between them.
  void update(const Crew& crew, int64_t from, Range targets) {
    const Range source = panels[from], target = panels[targets];
    if (crew.leads())
      rank_k_update(upper ? "U" : "L", upper ? "C" : "N", target.count, source.count, at(target.first, source.first),
                    lda, at(target.first, target.first));
    const Range share = crew.share(n - target.end());
    const int64_t rows = target.end() + share.first;
    const T minus = -1, plus = 1;
    if (share.empty()) return;
    // Rows of L are stored as columns of U here, so the product is formed conjugate-transposed,
    // with target.count rows and share.count columns.
    if (upper)
      kernel::gemm("C", "N", &target.count, &share.count, &source.count, &minus, at(target.first, source.first), &lda,
                   at(rows, source.first), &lda, &plus, at(rows, target.first), &lda);
    else
      kernel::gemm("N", "C", &share.count, &target.count, &source.count, &minus, at(rows, source.first), &lda,
                   at(target.first, source.first), &lda, &plus, at(rows, target.first), &lda);
  }

  // Factors the diagonal block on the leader, then solves for the rows below it with the whole
  // crew. A result of false means that the work should end.
  bool factor(const Crew& crew, int64_t panel) {
    const Range columns = panels[panel];
    T* const corner = at(columns.first, columns.first);
    if (crew.leads()) {
      int64_t failed = 0;
      kernel::potrf(upper ? "U" : "L", &columns.count, corner, &lda, &failed);
      // potrf counts from 1 within the block: if the panel begins at column 128 and minor 3 fails,
      // the order in the whole matrix is 131.
      if (failed) not_definite = columns.first + failed;
    }
    // The others must not go on before the leader is done, because they read both the factored
    // corner and not_definite.
    crew.barrier();
    if (not_definite) return false;
    const Range share = crew.share(n - columns.end());
    T* const rows = at(columns.end() + share.first, columns.first);
    const T one = 1;
    if (share.empty()) {
    } else if (upper) {
      // Solves U^H * X = B, with the columns of B shared out.
      kernel::trsm("L", "U", "C", "N", &columns.count, &share.count, &one, corner, &lda, rows, &lda);
    } else {
      // Solves X * L^H = B, with the rows of B shared out.
      kernel::trsm("R", "L", "C", "N", &share.count, &columns.count, &one, corner, &lda, rows, &lda);
    }
    // Only the leader asks whether to stop; the other members return true.
    return !crew.leads() || !must_stop<T>("POTRF", columns.end());
  }
};

template <class T>
void factor_alone(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  constexpr int64_t most_copied = 2048;
  const core::SpreadColumns<T> own(*n <= most_copied ? *n : 0, *n, a, *lda, uplo);
  kernel::potrf(uplo, n, own.data(), own.ld(), info);
}

template <class T>
void potrf(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  *info = !is(uplo, 'U') && !is(uplo, 'L') ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *n) ? -4 : 0;
  if (rejected<T>("POTRF", *info) || *n == 0) return;

  if (*n < tuning<T>(query::crossover, "POTRF", uplo, *n)) {
    factor_alone(uplo, n, a, lda, info);
    if (*n > 16 && must_stop<T>("POTRF", *n)) *info = stopped_by_request;
    return;
  }
  const int64_t width = tuning<T>(query::block_size, "POTRF", uplo, *n);
  const Panels panels{*n, *n, width};
  // The factor 1.0 / 3 comes first so that the product is formed in double; n * n * n in 64-bit
  // integers would overflow from about n = 2.1 million.
  const double operations = 1.0 / 3 * *n * *n * *n;
  const int64_t threads = threads_for_graph<T>(operations, panels, 20, panels.count());
  if (threads <= 1) return factor_alone(uplo, n, a, lda, info);

  // Processors without a common cache lose more time by sharing a panel than they gain, unless many others wait for it.
  const int64_t order = threads > 4 ? *n : 0;
  PanelGraph graph(panels, tuning<T>(query::step_threads, "POTRF", uplo, order, threads));
  // Nothing has touched the matrix yet, so one thread can still do it all.
  if (!graph) return factor_alone(uplo, n, a, lda, info);
  OZR_ROAD("potrf.team");
  Cholesky<T> work{is(uplo, 'U'), *n, a, *lda, panels};
  // All crews share `work`. Its not_definite is read after the team has ended and goes before a
  // request to stop.
  run_team(threads, [&](Team team) { graph.run(team, work); });
  *info = work.not_definite ? work.not_definite : graph.stopped() ? stopped_by_request : 0;
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_lapack_##p##potrf, potrf<T>, ozr_letter, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
