// The usual way to order a graph: chains, trees and what else hangs on a circuit or network go first, then the rest is
// dissected. With few neighbours a vertex causes hardly any fill, and separators of the rest are smaller without it.
#include "core/solver/array.h"
#include "core/solver/ordering/threaded.h"

namespace ozr::solver {
namespace {

template <class I>
class Thinning {
 public:
  // Of a graph that counts from `base`. Both this and `take_rest` are false without memory.
  bool run(I n, const I* xadj, const I* adjncy, I base) {
    n_ = n;
    if (!first_.take(ledger_, n, -1) || !degree_.take(ledger_, n, 0) || !touched_.take(ledger_, n, 0) ||
        !depth_.take(ledger_, n) || !order_.take(ledger_, n) || !ends_.take(ledger_, xadj[n] - base))
      return false;
    for (I v = 0, edge = 0; v < n; ++v)
      for (I p = xadj[v] - base; p < xadj[v + 1] - base; ++p)
        if (const I u = adjncy[p] - base; u > v) join(v, u, edge), edge += 2;
    return eliminate_in_rounds();
  }

  // The others, in the order of their numbers in `rest`.
  bool take_rest(Array<I>& starts, Array<I>& entries) {
    Array<I>& number = touched_;
    I count = 0, edges = 0;
    for (I v = 0; v < n_; ++v) {
      number[v] = is_left(v) ? count++ : -1;
      if (number[v] >= 0) order_[eliminated_ + number[v]] = v, edges += degree_[v];
    }
    if (!starts.take(ledger_, count + 1) || !entries.take(ledger_, edges)) return false;
    edges = 0;
    for (I k = 0; k < count; ++k) {
      starts[k] = edges;
      for (I end = first_[order_[eliminated_ + k]]; end >= 0; end = ends_[end].next)
        entries[edges++] = number[ends_[end].vertex];
      std::sort(&entries[starts[k]], &entries[edges]);
      edges = std::unique(&entries[starts[k]], &entries[edges]) - entries.data();
    }
    starts[count] = edges;
    ends_.release();
    return true;
  }

  I eliminated() const { return eliminated_; }
  I rest() const { return n_ - eliminated_; }
  const I* order() const { return order_.data(); }  // the eliminated ones, then the rest

 private:
  static constexpr I most_neighbours = 3, longest_path = 16, gone = -1;

  // In the list of one vertex, the other. That one has the end with the neighbouring even or odd number.
  struct End {
    I vertex, next, previous;
  };

  bool is_left(I v) const { return degree_[v] != gone; }

  void join(I v, I u, I edge) {
    add(edge, v, u);
    add(edge + 1, u, v);
  }
  void add(I end, I v, I neighbour) {
    ends_[end] = {neighbour, first_[v], -1};
    if (first_[v] >= 0) ends_[first_[v]].previous = end;
    first_[v] = end;
    ++degree_[v];
  }
  void drop(I end) {
    const auto [vertex, next, previous] = ends_[end];
    const I owner = ends_[end ^ 1].vertex;
    (previous >= 0 ? ends_[previous].next : first_[owner]) = next;
    if (next >= 0) ends_[next].previous = previous;
    --degree_[owner];
  }

  // Two edges between the same vertices do no harm, so long lists aren't searched to the end.
  bool joined(I v, I u) const {
    if (degree_[u] < degree_[v]) std::swap(v, u);
    int left = 64;
    for (I end = first_[v]; end >= 0 && left > 0; end = ends_[end].next, --left)
      if (ends_[end].vertex == u) return true;
    return v == u;
  }

  // No more edges arise than go.
  template <class Visit>
  void eliminate(I v, Visit visit) {
    I around[most_neighbours], edge[most_neighbours], count = 0, used = 0;
    for (I end = first_[v]; end >= 0; end = ends_[end].next) {
      around[count] = ends_[end].vertex;
      edge[count++] = end & ~I{1};
      drop(end ^ 1);
    }
    for (I i = 0; i < count; ++i)
      for (I j = 0; j < i; ++j)
        if (!joined(around[i], around[j])) join(around[i], around[j], edge[used++]);
    degree_[v] = gone;
    order_[eliminated_++] = v;
    std::for_each_n(around, count, visit);
  }

  // No long paths in one round, so that chains and trees fall into parts that threads can factor side by side. Leaves,
  // which cause no fill, go first. Vertices with three neighbours wait until there are no others, and go one by one.
  bool eliminate_in_rounds() {
    Array<I> now, later, waiting;
    if (!now.take(ledger_, n_) || !later.take(ledger_, n_) || !waiting.take(ledger_, n_)) return false;
    I count = 0, waiting_count = 0;
    for (I v = 0; v < n_; ++v)
      if (degree_[v] <= most_neighbours) now[count++] = v;
    for (I round = 1, most = 2; count > 0; ++round) {
      I touched = 0;
      const auto eliminate_some = [&](I few) {
        for (I k = 0; k < count; ++k)
          if (const I v = now[k], depth = touched_[v] == round ? depth_[v] : 0;
              is_left(v) && depth < (few == most_neighbours ? 1 : longest_path) && degree_[v] <= few)
            eliminate(v, [&](I u) {
              if (std::exchange(touched_[u], round) != round) later[touched++] = u, depth_[u] = 0;
              depth_[u] = std::max<I>(depth_[u], depth + 1);
            });
      };
      eliminate_some(1);
      eliminate_some(most);
      for (I k = 0; k < count && waiting_count < n_; ++k)
        if (const I v = now[k]; touched_[v] != round && degree_[v] == most_neighbours) waiting[waiting_count++] = v;
      std::swap(now, later);
      count = touched;
      most = 2;
      if (count > 0) continue;
      std::swap(now, waiting);
      count = std::exchange(waiting_count, 0);
      most = most_neighbours;
    }
    return true;
  }

  I n_ = 0, eliminated_ = 0;
  Ledger ledger_;
  Array<I> first_, degree_, touched_, order_;
  Array<I> depth_;  // of the path to a vertex that was touched in this round
  Array<End> ends_;
};

template <class I>
bool dissect(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new, int64_t threads) {
  I options[ordering_option::count];
  std::copy_n(default_ordering_options<I>, +ordering_option::count, options);
  I widest = 0;
  for (I v = 0; v < n; ++v) widest = std::max<I>(widest, xadj[v + 1] - xadj[v]);
  if (widest > 0.1 * usual_prune_factor * std::max(1.0, double(xadj[n] - base) / n))
    options[ordering_option::prune_factor] = usual_prune_factor;

  const I team = static_cast<I>(threads);
  I ranges[4], domains = 1, status = 0;
  threaded::nodend(
      OrderingArguments<I>{&n, xadj, adjncy, &base, options, new_to_old, old_to_new, &team, ranges, &domains, &status});
  return status == 0;
}

}  // namespace

template <class I>
bool fill_reducing_order(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new, int64_t threads) {
  const auto on_threads = [&](I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new) {
    return dissect(n, xadj, adjncy, base, new_to_old, old_to_new, threads);
  };
  return fill_reducing_order<I>(n, xadj, adjncy, base, new_to_old, old_to_new, Dissect<I>(on_threads));
}

template <class I>
bool fill_reducing_order(I n, I* xadj, I* adjncy, I base, I* new_to_old, I* old_to_new, Dissect<I> dissect) {
  if (n == 0) return true;
  constexpr I few_neighbours = 2, worth_thinning = 10;  // if one vertex in so many has so few
  I thin = 0;
  for (I v = 0; v < n; ++v) thin += xadj[v + 1] - xadj[v] <= few_neighbours;
  if (thin <= n / worth_thinning) return dissect(n, xadj, adjncy, base, new_to_old, old_to_new);

  Thinning<I> thinning;
  Array<I> starts, entries;
  if (!thinning.run(n, xadj, adjncy, base) || !thinning.take_rest(starts, entries)) return false;
  const I first = thinning.eliminated(), rest = thinning.rest(), *const order = thinning.order();
  if (rest > 0 && !dissect(rest, starts.data(), entries.data(), 0, new_to_old + first, old_to_new)) return false;
  for (I k = 0; k < n; ++k) new_to_old[k] = k < first ? order[k] : order[first + new_to_old[k]];
  for (I k = 0; k < n; ++k) old_to_new[new_to_old[k]] = k + base;
  for (I k = 0; base && k < n; ++k) new_to_old[k] += base;
  return true;
}

#define INSTANTIATE(b, I)                                           \
  template bool fill_reducing_order(I, I*, I*, I, I*, I*, int64_t); \
  template bool fill_reducing_order(I, I*, I*, I, I*, I*, Dissect<I>);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
