// The vertex separator of one graph: the best of two kinds of candidates.
//
// Multilevel ones are found on a small coarse graph and refined on the way back; they suit any graph. Fronts of a
// breadth-first search of the graph itself cost little, and on regular meshes they find the slanted planes that
// coarsening blurs, with far less fill.
#include "core/solver/ordering/multilevel.h"
#include "core/solver/ordering/threaded.h"

namespace ozr::solver::ordering {
namespace {

// How hard a graph is searched. More than this buys less than a percent of the fill.
struct Effort {
  int tries;    // multilevel candidates
  int regions;  // grown on the coarsest graph of each
  int fronts;   // candidates from searches of the graph itself
};
constexpr Effort for_large{4, 4, 2}, for_small{1, 2, 1};
constexpr int32_t large_graph = 5000;
// A separator is small for its graph if its cube, the work of its elimination, is at most so many times the vertices.
// Where moves gain little, the graph is regular, and another search would hardly find a better one.
constexpr double small_for_any = 30, small_for_regular = 200, regular = 0.8;
constexpr int32_t shared_coarsening = 30;  // the tries for a large graph part ways at this fraction of its size

struct Search {
  const metis_ctrl& control;
  Goal goal;
  Effort effort;

  int32_t max_weight() const { return std::max<int32_t>(2, 1.5 * goal.total / control.coarsen_to); }

  Cut best_of(std::span<const Cut> cuts) const {
    return *std::ranges::min_element(cuts, {}, [&](const Cut& cut) { return goal.cost(cut.weights); });
  }

  // Carries a cut from a coarse level back to a finer one.
  Cut uncoarsen(Arena& arena, const Level* level, const Level* finest, Cut cut) const {
    for (; level != finest; level = level->finer) {
      const Graph& graph = level->finer->graph;
      Cut finer(arena, graph.n);
      finer.weights = cut.weights;
      int32_t size = 0;
      for (int32_t v = 0; v < graph.n; ++v) {
        finer.side[v] = cut.side[level->from_finer[v]];
        finer.list[size] = v;
        size += finer.side[v] == separator;
      }
      finer.size = size;
      refine(arena, graph, goal, finer);
      cut = finer;
    }
    return cut;
  }

  struct Front {
    Cut cut;
    double left;  // of its cost, after moves
  };
  // The first search ends at the rim of the graph, and the second begins there.
  Front front(Arena& arena, const Graph& graph, Random random) const {
    Cut cuts[] = {{arena, graph.n}, {arena, graph.n}};
    int32_t seed = random.below(graph.n);
    for (Cut& cut : cuts) seed = grow(arena, graph, goal, seed, cut);
    Cut best = best_of(cuts);
    const double grown = goal.cost(best.weights);
    refine(arena, graph, goal, best);
    return {best, goal.cost(best.weights) / grown};
  }
  bool suffices(const Front& front, int32_t n) const {
    const double weight = front.cut.weights.of[separator];
    return goal.allows(front.cut.weights) &&
           weight * weight * weight <= (front.left > regular ? small_for_regular : small_for_any) * n;
  }

  Cut best_region(Arena& arena, const Graph& graph, Random& random) const {
    const std::span cuts(arena.take<Cut>(effort.regions), effort.regions);
    for (Cut& cut : cuts) {
      cut = Cut(arena, graph.n);
      grow(arena, graph, goal, random.below(graph.n), cut);
      refine(arena, graph, goal, cut);
    }
    return best_of(cuts);
  }

  Cut multilevel(Arena& arena, const Level* level, Random& random) const {
    const Level* const coarsest = coarsen({arena}, level, control.coarsen_to, max_weight(), random);
    return uncoarsen(arena, coarsest, level, best_region(arena, coarsest->graph, random));
  }

  Cut run(Hands hands, const Graph& graph, Random& random) const {
    Arena& arena = hands.arena;
    const int tries = effort.tries, fronts = effort.fronts;
    const Level finest{graph};
    const Level* const shared =
        tries > 1 ? coarsen(hands, &finest, graph.n / shared_coarsening, max_weight(), random) : &finest;

    Cut* const cuts = arena.take<Cut>(fronts + tries);
    for (int k = 0; k < fronts + tries; ++k) cuts[k] = Cut(arena, k < fronts ? graph.n : shared->graph.n);
    const int32_t seed = random.below(INT32_MAX);
    int found = 0;
    if (control.brief) {
      const Front first = front(arena, graph, Random(seed));
      if (suffices(first, graph.n)) return first.cut;
      cuts[found++] = first.cut;
    }
    hands.for_each(fronts + tries - found, [&](int job, Arena& own) {
      const int k = found + job;
      Random luck(uint64_t{1} * seed + k);
      if (k < fronts) cuts[k].assign(front(own, graph, luck).cut, graph.n);
      else cuts[k].assign(multilevel(own, shared, luck), shared->graph.n);
    });
    cuts[fronts] = uncoarsen(arena, shared, &finest, best_of({cuts + fronts, cuts + fronts + tries}));
    return best_of({cuts, cuts + fronts + 1});
  }
};

Goal goal_for(const metis_ctrl& control, const Graph& graph, float imbalance) {
  const int32_t total = graph.total_weight;
  const auto share = [&](double part) { return std::min<int32_t>(total - 1, part * total); };
  const double part = std::clamp(imbalance - 0.5, 0.5, 0.8);
  return {total, share(part), share(control.flags & ordering_flag::by_components ? 1 : 0.8)};
}

}  // namespace

bool node_bisection(metis_ctrl& control, metis_graph& graph, float imbalance) {
  graph.separator_size = 0;
  if (graph.n == 0) return true;
  return had_memory(control, [&](Hands hands) {
    const Search search{control, goal_for(control, graph, imbalance),
                        !control.brief && graph.n > large_graph ? for_large : for_small};
    Random random(graph.n);
    double least = HUGE_VAL;
    for (int32_t k = 0; k < control.separators; ++k) {
      const Arena::Scope scope(hands.arena);
      const Cut cut = search.run(hands, graph, random);
      if (search.goal.cost(cut.weights) >= least) continue;
      least = search.goal.cost(cut.weights);
      std::copy_n(cut.side, graph.n, graph.side);
      std::copy_n(cut.list, cut.size, graph.separator_list);
      graph.separator_size = cut.size;
    }
  });
}

}  // namespace ozr::solver::ordering
