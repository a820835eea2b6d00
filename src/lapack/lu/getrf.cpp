// getrf: LU factorization with partial pivoting, A = P*L*U.
#include <optional>

#include "core/common/row_strides.h"
#include "lapack/lu/panel_lu.h"

namespace ozr::lapack {
namespace {

struct Plan {
  Panels panels;
  int64_t threads;
  int64_t lead;  // those of them that share each panel
};

// Threads that a panel can keep busy between their meetings. Only a tall matrix has too few panels to go round.
template <class T>
int64_t threads_for_rows(int64_t m, int64_t n) {
  constexpr int64_t rows_each = 8192 / sizeof(T), elements_each = 64 * rows_each;
  return std::min(m / std::max(rows_each, 4 * n), m * n / elements_each);
}

// Nothing for sizes that the serial kernel does best.
template <class T>
std::optional<Plan> plan_team(int64_t m, int64_t n) {
  const int64_t least = std::min(m, n), for_rows = threads_for_rows<T>(m, n);
  if (for_rows < 2 && tuning<T>(query::crossover, "GETRF", " ", least) != 0) return {};
  const int64_t most = ozr_serv_get_max_threads();
  // With all threads on the rows nobody waits for a panel, and wide ones pass over the matrix less often.
  constexpr int64_t wide = 256;
  if (for_rows >= most) return Plan{{n, least, wide}, most, most};

  const Panels panels{n, least, tuning<T>(query::block_size, "GETRF", " ", least)};
  if (for_rows < 2 && panels.width >= least) return {};
  const int64_t lead = std::max(for_rows, tuning<T>(query::step_threads, "GETRF", " ", most));
  const double operations = 1.0 * least * least * (std::max(m, n) - least / 3.0);
  const int64_t useful = std::max(lead, threads_for_graph<T>(operations, panels, 110, most));
  return Plan{panels, std::min({most, lead + panels.count() - 1, useful}), lead};
}

// The columns beside a small square part: its L solves for them, each by itself.
template <class T>
void finish_wide(int64_t m, int64_t n, T* a, int64_t lda, const int64_t* ipiv) {
  const int64_t others = n - m, one = 1;
  const T factor = 1;
  T* const right = a + m * lda;
  entry::laswp(&others, right, &lda, &one, &m, ipiv, &one);
  entry::trsm("L", "L", "N", "U", &m, &others, &factor, a, &lda, right, &lda);
}

template <class T>
void getrf(ozr_in m, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (rejected<T>("GETRF", *info) || *m == 0 || *n == 0) return;

  if (const std::optional<Plan> plan = plan_team<T>(*m, *n)) {
    PanelLu<T> work{*m, a, *lda, ipiv, plan->panels};
    if (plan->threads > 1 && factor_on_team(work, plan->threads, plan->lead, info)) return;
  }
  constexpr int64_t worth_threads = 1 << 16;  // elements
  const bool wide = *m <= 160 && *n >= 4 * *m && *m * *n >= worth_threads;
  {
    constexpr int64_t most_copied = 1 << 22;  // elements
    const core::SpreadColumns<T> own(*m * *n <= most_copied ? *m : 0, wide ? *m : *n, a, *lda);
    kernel::getrf(m, wide ? m : n, own.data(), own.ld(), ipiv, info);
  }
  if (wide) finish_wide(*m, *n, a, *lda, ipiv);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_lapack_##p##getrf, getrf<T>, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
