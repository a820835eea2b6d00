// Separators on one graph: a first one by growing a region, and better ones by moving vertices.
#include <bit>

#include "core/solver/ordering/multilevel.h"

namespace ozr::solver::ordering {
namespace {

// Vertices by gain, in classes of a fraction of the mean weight. Within a class the latest comes first: moves then stay
// together, and can carry a whole sheet of the separator across.
class GainQueue {
 public:
  GainQueue(Arena& arena, const Graph& graph)
      : links_(arena.take<Link>(int64_t{graph.n} + classes) + classes),
        shift_(std::max<int>(0, std::bit_width(static_cast<uint32_t>(graph.total_weight / graph.n)) - 3)) {}

  void clear() {
    for (int32_t head = -classes; head < 0; ++head) links_[head] = {head, head};
    top_ = -classes;
  }
  void insert(int32_t v, int32_t gain) {
    const int32_t head = std::clamp(gain >> shift_, -classes + gaining, gaining - 1) - gaining;
    const int32_t next = links_[head].next;
    links_[v] = {head, next};
    links_[head].next = links_[next].previous = v;
    top_ = std::max(top_, head);
  }
  void remove(int32_t v) {
    const Link link = links_[v];
    links_[link.previous].next = link.next;
    links_[link.next].previous = link.previous;
  }
  // Negative if there is none.
  int32_t best() {
    while (top_ > -classes && links_[top_].next < 0) --top_;
    return links_[top_].next;
  }

 private:
  static constexpr int32_t classes = 96, gaining = 16;
  struct Link {
    int32_t previous, next;
  };
  Link* links_;  // rings, with their heads at the negative places
  int shift_;
  int32_t top_ = -classes;
};

class Refiner {
 public:
  Refiner(Arena& arena, const Graph& graph, const Goal& goal, Cut& cut)
      : graph_(graph),
        goal_(goal),
        cut_(cut),
        queue_(arena, graph),
        gain_(arena.take<int32_t>(graph.n)),
        moved_(arena.take<int32_t>(graph.n)) {}

  // Moves separator vertices into one part, each pulling its neighbours of the other into the separator. Goes on for
  // a while when things get worse, then returns to the best state. True if that is a new one.
  bool pass(Side to) {
    const Side from = to == part0 ? part1 : part0;
    queue_.clear();
    for (const int32_t v : std::span(cut_.list, cut_.size)) enqueue(v, from);

    const int32_t patience = 2 * std::min(cut_.size, 400);  // less would cost much fill around random far links
    State now{cut_.weights, 0, cut_.size}, best = now;
    double least = goal_.cost(now.weights);
    while (now.moves - best.moves <= patience) {
      const int32_t v = queue_.best();
      if (v < 0 || now.weights.of[to] + graph_.weight(v) > goal_.largest_part) break;
      move(v, to, from, now);
      if (const double cost = goal_.cost(now.weights); cost < least) least = cost, best = now;
    }
    go_back(now, best, from);
    return best.moves > 0;
  }

 private:
  struct State {
    Weights weights;
    int32_t moves;
    int32_t listed;  // the cut's list grows by the vertices that are pulled
  };

  void enqueue(int32_t v, Side from) {
    int32_t gain = graph_.weight(v);
    for (const int32_t u : graph_.neighbours(v)) gain -= graph_.weight(u) & -int32_t{cut_.side[u] == from};
    queue_.insert(v, gain_[v] = gain);
  }

  void move(int32_t v, Side to, Side from, State& state) {
    queue_.remove(v);
    cut_.side[v] = to;
    moved_[state.moves++] = v;
    state.weights.of[to] += graph_.weight(v);
    state.weights.of[separator] -= graph_.weight(v);
    for (const int32_t u : graph_.neighbours(v))
      if (cut_.side[u] == from) pull(u, from, state);
  }

  void pull(int32_t v, Side from, State& state) {
    const int32_t weight = graph_.weight(v);
    Side* const side = cut_.side;
    int32_t gain = weight;
    for (const int32_t u : graph_.neighbours(v)) {
      gain -= graph_.weight(u) & -int32_t{side[u] == from};
      if (side[u] != separator) continue;
      queue_.remove(u);
      queue_.insert(u, gain_[u] += weight);
    }
    side[v] = separator;
    cut_.list[state.listed++] = v;
    state.weights.of[from] -= weight;
    state.weights.of[separator] += weight;
    queue_.insert(v, gain_[v] = gain);
  }

  void go_back(const State& now, const State& best, Side from) {
    for (int32_t k = best.moves; k < now.moves; ++k) cut_.side[moved_[k]] = separator;
    for (int32_t k = best.listed; k < now.listed; ++k) cut_.side[cut_.list[k]] = from;
    const auto gone = [&](int32_t v) { return cut_.side[v] != separator; };
    cut_.size = std::remove_if(cut_.list, cut_.list + best.listed, gone) - cut_.list;
    cut_.weights = best.weights;
  }

  const Graph graph_;
  const Goal goal_;
  Cut& cut_;
  GainQueue queue_;
  int32_t* gain_;  // of separator vertices: by how much a move would make the separator lighter
  int32_t* moved_;
};

}  // namespace

void refine(Arena& arena, const Graph& graph, const Goal& goal, Cut& cut) {
  constexpr int most_passes = 20;
  const Arena::Scope scope(arena);
  Refiner refiner(arena, graph, goal, cut);
  bool first = cut.weights.of[part0] < cut.weights.of[part1];
  for (int pass = 0, vain = 0; pass < most_passes && vain < 2; ++pass, first = !first)
    vain = refiner.pass(first ? part0 : part1) ? 0 : vain + 1;
}

namespace {

// Without weights a neighbour's record need not be read before its turn.
template <bool weighted>
int32_t grow_region(Arena& arena, const Graph& graph, const Goal& goal, int32_t seed, Cut& cut) {
  const Arena::Scope scope(arena);
  const int32_t n = graph.n;
  int32_t* const queue = arena.take<int32_t>(n + int64_t{1});
  Side* const side = cut.side;
  std::fill_n(side, n, part1);

  int32_t head = 0, tail = 0, best_head = 0, best_tail = 0, unseen = 0;
  int32_t inside = 0, reached = 0;  // weights of the queue up to head and tail
  double least = HUGE_VAL;
  const auto reach = [&](int32_t v) {
    const int32_t fresh = side[v] == part1;
    side[v] = part0;
    queue[tail] = v;
    tail += fresh;
    reached += weighted ? graph.weight(v) & -fresh : fresh;
  };
  for (reach(seed); head < n;) {
    const Weights weights{inside, graph.total_weight - reached, reached - inside};
    if (const double cost = goal.cost(weights); cost < least) {
      least = cost;
      best_head = head, best_tail = tail;
      cut.weights = weights;
    }
    if (head == tail) {  // on to the next piece
      while (side[unseen] != part1) ++unseen;
      reach(unseen);
      continue;
    }
    const int32_t v = queue[head++];
    inside += weighted ? graph.weight(v) : 1;
    for (const int32_t u : graph.neighbours(v)) reach(u);
  }

  for (int32_t k = best_head; k < n; ++k) side[queue[k]] = k < best_tail ? separator : part1;
  cut.size = std::copy(queue + best_head, queue + best_tail, cut.list) - cut.list;
  return queue[n - 1];
}

}  // namespace

int32_t grow(Arena& arena, const Graph& graph, const Goal& goal, int32_t seed, Cut& cut) {
  return graph.total_weight == graph.n ? grow_region<false>(arena, graph, goal, seed, cut)
                                       : grow_region<true>(arena, graph, goal, seed, cut);
}

}  // namespace ozr::solver::ordering
