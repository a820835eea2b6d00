// The drivers that count the entries in the rows and columns of a factor.
#include "core/solver/threaded/analysis.h"
#include "solver/analysis/row_walks.h"

namespace ozr::solver {
namespace {

// Both drivers give a graph, its ordering and the parent array to RowWalks, reserve memory with
// take() and collect what run() reports. This one works on the analysis record and keeps only the
// column counts, while count_rows_and_columns() takes plain arrays and also gives row counts and
// the total.
template <class I>
int32_t count_in_record(PatternData<I>& d) {
  RowWalks<I> walks({.n = d.n,
                     .first_row = d.first_row,
                     .lists = {d.last_row - d.first_row + 1, d.graph_xadj.data(), d.graph_adjncy.data()},
                     .perm = d.etree_perm.data(),
                     .inverse = d.etree_iperm.data(),
                     .parent = d.etree_parent.data()},
                    d.nthreads);
  if (!walks.take(d)) return OZR_SOLVER_NO_MEMORY;
  walks.run([](I, I) {}, [&](int64_t j, I below) { d.column_counts[j] = below + 1; });
  return 0;
}

using threaded::CountArguments;

template <class I>
void count_rows_and_columns(const CountArguments<I>& a) {
  constexpr int64_t most_threads = 16, most_private_counts = 64'000'000;
  const int64_t n = *a.n;
  if (n < 1) return;
  // Halved until threads times n fits the limit: 16 threads and 10 million rows end at 4, with 40
  // million counts.
  int64_t threads = allowed_threads();
  while (threads > 1 && threads * n > most_private_counts) threads /= 2;
  Ledger ledger;
  RowWalks<I> walks({n, 0, {n, a.xadj, a.adjncy, 1}, a.perm, a.invp, a.parent}, std::min(threads, most_threads));
  *a.status = !walks.take(ledger);
  if (*a.status) return;
  *a.nnz = n;
  walks.run([&](I i, I left) { a.rowcount[i] = left; },
            [&](int64_t j, I below) {
              // Added to what the caller left in colcount. The total starts at n, so it needs only
              // below.
              a.colcount[j] += below + 1;
              *a.nnz += below;
            });
}

}  // namespace

#define EXPORT_LISTS(b, I) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##lnnt_quorbex, count_rows_and_columns, CountArguments, OZR_QBX_COUNT, I)
OZR_FOR_SOLVER_INDICES(EXPORT_LISTS)

#define EXPORT(b, I, R) \
  int32_t threaded::ozr_qbx_##b##qbx_nnz_count_omp(PatternData<I>* data) { return count_in_record(*data); }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
