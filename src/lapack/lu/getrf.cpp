// LU factorization with partial pivoting, A = P*L*U, by column panels on a thread team.
#include "lapack/lu/panel_lu.h"
#include "lapack/support.h"
#include "lapack/teams/panel_graph.h"

namespace ozr::lapack {
namespace {

template <class T>
struct PivotedLu {
  int64_t m;
  T* a;
  int64_t lda;
  int64_t* pivots;
  Panels panels;
  int64_t first_zero = 0;  // written by the leading crew only

  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  void update(const Crew& crew, Range sources, Range targets) {
    const Range columns = panels[targets], share = crew.share(columns.count);
    const int64_t mine = columns.first + share.first, one = 1;
    const T minus = -1, plus = 1;
    for (int64_t s = sources.first; s < sources.end(); ++s) {
      const Range source = panels[s];
      const int64_t from = source.first + 1, to = source.end();
      if (share.count > 0) {
        kernel::laswp(&share.count, at(0, mine), &lda, &from, &to, pivots, &one);
        kernel::trsm("L", "L", "N", "U", &source.count, &share.count, &plus, at(source.first, source.first), &lda,
                     at(source.first, mine), &lda);
      }
      crew.barrier();
      const Range rows = crew.share(m - source.end());
      if (rows.count > 0)
        kernel::gemm("N", "N", &rows.count, &columns.count, &source.count, &minus,
                     at(source.end() + rows.first, source.first), &lda, at(source.first, columns.first), &lda, &plus,
                     at(source.end() + rows.first, columns.first), &lda);
      crew.barrier();
    }
  }

  bool factor(const Crew& crew, int64_t panel) {
    const Range columns = panels[panel];
    const int64_t rows = m - columns.first;
    const int64_t zero = panel_lu(crew, rows, columns.count, at(columns.first, columns.first), lda,
                                  pivots + columns.first);
    if (!crew.leads()) return true;
    for (int64_t j = columns.first; j < columns.end(); ++j) pivots[j] += columns.first;
    if (zero && !first_zero) first_zero = columns.first + zero;
    return !must_stop<T>("GETRF", columns.end());
  }

  // The columns of a factored panel still miss the interchanges of all later ones.
  void finish(int64_t panel) const {
    const Range columns = panels[panel];
    const int64_t from = columns.end() + 1, to = panels.factored, one = 1;
    if (from <= to) kernel::laswp(&columns.count, at(0, columns.first), &lda, &from, &to, pivots, &one);
  }
};

template <class T>
void getrf(ozr_in m, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (rejected<T>("GETRF", *info) || *m == 0 || *n == 0) return;

  const int64_t least = std::min(*m, *n);
  const int64_t width = tuning<T>(1, "GETRF", " ", least);
  const Panels panels{*n, least, width};
  const int64_t threads = std::min<int64_t>(ozr_serv_get_max_threads(), panels.count());
  if (threads <= 1 || width >= least || tuning<T>(3, "GETRF", " ", least) != 0)
    return kernel::getrf(m, n, a, lda, ipiv, info);

  PanelGraph graph(panels, tuning<T>(7, "GETRF", " ", threads));
  if (!graph) return kernel::getrf(m, n, a, lda, ipiv, info);
  OZR_ROAD("getrf.team");
  PivotedLu<T> work{*m, a, *lda, ipiv, panels};
  std::atomic<int64_t> next{0};
  run_team(threads, [&](Team team) {
    graph.run(team, work);
    team.barrier();
    if (graph.stopped()) return;
    for (int64_t p; (p = next.fetch_add(1, std::memory_order_relaxed)) < panels.factored_count();) work.finish(p);
  });
  *info = graph.stopped() ? stopped_by_request : work.first_zero;
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##getrf, getrf<T>, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
