// The entries in the rows and columns of a factor, counted by all ranks: each takes every so many chunks of rows.
#include <numeric>

#include "cluster/input/ranges.h"
#include "common/road.h"
#include "solver/analysis/row_walks.h"

namespace ozr::cluster {
namespace {

// Off rank 0 only `n` is given.
template <class I>
bool count_together(const Comm& comm, threaded::CountArguments<I> a) {
  OZR_ROAD("cluster.counts");
  const int64_t n = *a.n;
  // The starts count from 1, so the last one is one above the number of entries.
  int64_t entries = comm.root() ? a.ia[n] - 1 : 0;
  comm.broadcast(&entries, 1);
  solver::Ledger ledger;
  solver::Array<I> room;
  // One block for everything: three arrays of n, the n + 1 starts and the entries, then two arrays
  // of n for the counts, in all 6n + 1 + entries.
  if (!comm.agree_on_success(comm.root() || room.take(ledger, 6 * n + 1 + entries))) return false;
  I* next = room.data();
  // All ranks must go through the arrays in the same order, since each step is a broadcast. Off
  // rank 0 the pointers, in this function's own copy of the arguments, are first set to the next
  // free piece of room.
  for (const auto& [array, count] :
       {std::pair{&a.inverse, n}, {&a.parent, n}, {&a.perm, n}, {&a.ia, n + 1}, {&a.ja, entries}}) {
    if (!comm.root()) *array = std::exchange(next, next + count);
    comm.broadcast(*array, count);
  }
  if (!comm.root()) {
    a.row_counts = next;
    a.column_counts = next + n;
  }

  solver::RowWalks<I> walks({n, 0, {n, a.ia, a.ja, 1}, a.perm, a.inverse, a.parent}, 1);
  if (!comm.agree_on_success(walks.take(ledger))) return false;
  walks.take_only_chunks(comm.rank(), comm.size());
  // Only rank 0 adds the one for the diagonal, or the sum would have it once for each rank: 2, 0
  // and 1 below it on three ranks become 3 + 0 + 1 = 4.
  walks.run([&](I i, I left) { a.row_counts[i] = left; },
            [&](int64_t j, I below) { a.column_counts[j] = below + comm.root(); });
  comm.reduce(a.column_counts, a.column_counts, n);
  comm.reduce(a.row_counts, a.row_counts, n);
  // The row counts leave out the diagonal, so the total starts from n.
  if (comm.root()) *a.total = std::accumulate(a.row_counts, a.row_counts + n, n);
  return true;
}

template <class I>
void count(const threaded::CountArguments<I>& a) {
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  if (!comm) *a.error = OZR_CLUSTER_NO_MPI;
  else if (!count_together(*comm, a)) *a.error = OZR_SOLVER_NO_MEMORY;
}

template <class I>
void help_count(const threaded::HelpCountArguments<I>& a) {
  // The result isn't needed here: success is agreed among all ranks, so rank 0 sees the same
  // failure and reports it.
  if (const std::optional<Comm> comm = Comm::of_caller(a.comm)) count_together<I>(*comm, {.n = a.n});
}

}  // namespace

using threaded::CountArguments, threaded::HelpCountArguments;
#define EXPORT_ONE(result, name, body, ...) OZR_EXPORT_DRIVER(result, name, cluster::body, __VA_ARGS__)
#define EXPORT(b, I) OZR_CQBX_COUNT_DRIVERS(EXPORT_ONE, b, I)
OZR_FOR_SOLVER_INDICES(EXPORT)

}  // namespace ozr::cluster
