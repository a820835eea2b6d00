// Patterns whose rows lie in consecutive ranges of the ranks. `displs` is the first row of each rank, and their number.
// All functions are collective; false means that some rank had no memory.
#pragma once

#include "core/cluster/together.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::cluster {

using solver::Array;
using solver::Graph;
using solver::OwnedGraph;

// Every rank has filled its own range of `whole`, and gets the others.
template <class I, class Start>
void complete(const Comm& comm, I* whole, Start&& start_of) {
  for (int rank = 0; rank < comm.size(); ++rank)
    comm.broadcast(whole + start_of(rank), start_of(rank + 1) - start_of(rank), rank);
}

// The starts that all rows would have in one array.
template <class I>
void whole_starts(const Comm& comm, Graph<I> own, const I* displs, I* starts) {
  starts[0] = 0;
  for (int64_t i = 0; i < own.count; ++i) starts[displs[comm.rank()] + i + 1] = own[i].size();
  complete(comm, starts + 1, [&](int rank) { return displs[rank]; });
  std::partial_sum(starts, starts + displs[comm.size()] + 1, starts);
}

// Of a graph, and of its matrix with both triangles and the diagonal. `matrix` is read for full storage only.
template <class I>
void whole_starts(const Comm& comm, Graph<I> graph, const Graph<I>* matrix, const I* displs, I* graph_ptr,
                  I* full_ptr) {
  whole_starts(comm, graph, displs, graph_ptr);
  if (matrix) return whole_starts(comm, *matrix, displs, full_ptr);
  for (I k = 0; k <= displs[comm.size()]; ++k) full_ptr[k] = graph_ptr[k] + k;
}

// All rows on all ranks.
template <class I>
bool gather_rows(Together& all, Graph<I> own, const I* displs, OwnedGraph<I>& whole) {
  whole.count = displs[all.comm.size()];
  all.take(whole.starts, whole.count + 1);
  all.take(whole.entries, all.comm.all_reduce<int64_t>(own.starts[own.count] - own.starts[0]));
  if (!all.agree()) return false;
  whole_starts(all.comm, own, displs, whole.starts.data());
  const auto start_of = [&](int rank) { return whole.starts[displs[rank]]; };
  std::copy_n(own.entries + own.starts[0], own.starts[own.count] - own.starts[0],
              whole.entries.data() + start_of(all.comm.rank()));
  complete(all.comm, whole.entries.data(), start_of);
  return true;
}

// Rank q sends the entries from sent[q] on, and gets those from received[q] on; both have an entry for the end.
template <class I>
struct Exchange {
  Array<I> sent, received, sent_counts, received_counts;

  void take(Together& all) {
    for (Array<I>* array : {&sent, &received, &sent_counts, &received_counts}) all.take(*array, all.comm.size() + 1, 0);
  }
  void run(const Comm& comm, const I* from, I* to) const {
    for (int q = 0; q < comm.size(); ++q) {
      sent_counts[q] = sent[q + 1] - sent[q];
      received_counts[q] = received[q + 1] - received[q];
    }
    comm.all_to_all(from, sent_counts.data(), sent.data(), to, received_counts.data(), received.data());
  }
};

// From the ranges `from` to the ranges `to`. `starts` are those of all rows in one array.
template <class I>
bool move_rows(Together& all, const I* own_entries, const I* starts, const I* from, const I* to, OwnedGraph<I>& moved) {
  const int me = all.comm.rank();
  Exchange<I> exchange;
  exchange.take(all);
  moved.count = to[me + 1] - to[me];
  all.take(moved.starts, moved.count + 1);
  all.take(moved.entries, starts[to[me + 1]] - starts[to[me]]);
  if (!all.agree()) return false;
  for (I i = 0; i <= moved.count; ++i) moved.starts[i] = starts[to[me] + i] - starts[to[me]];
  for (int q = 0; q <= all.comm.size(); ++q) {
    exchange.sent[q] = starts[std::clamp(to[q], from[me], from[me + 1])] - starts[from[me]];
    exchange.received[q] = starts[std::clamp(from[q], to[me], to[me + 1])] - starts[to[me]];
  }
  exchange.run(all.comm, own_entries, moved.entries.data());
  return true;
}

}  // namespace ozr::cluster
