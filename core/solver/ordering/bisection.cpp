// The vertex separator of one graph: the best of two kinds of candidates.
//
// Multilevel ones are found on a small coarse graph and refined on the way back; they suit any graph. Fronts of a
// breadth-first search of the graph itself cost little, and on regular meshes they find the slanted planes that
// coarsening blurs, with far less fill.
#include "core/solver/ordering/multilevel.h"
#include "core/solver/ordering/threaded.h"

namespace ozr::solver::ordering {
namespace {

struct Search {
  const metis_ctrl& control;
  Goal goal;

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

  // The best of some grown regions. From `far_apart` seeds each begins where the last one ended.
  Cut grown(Arena& arena, const Graph& graph, int regions, bool far_apart, Random& random) const {
    Cut best(arena, graph.n), cut(arena, graph.n);
    int32_t seed = random.below(graph.n);
    for (int k = 0; k < regions; ++k) {
      const int32_t last = grow(arena, graph, goal, seed, cut);
      seed = far_apart ? last : random.below(graph.n);
      if (!far_apart) refine(arena, graph, goal, cut);
      if (k == 0 || goal.cost(cut.weights) < goal.cost(best.weights)) std::swap(best, cut);
    }
    if (far_apart) refine(arena, graph, goal, best);
    return best;
  }

  Cut multilevel(Arena& arena, const Level* level, Random& random) const {
    const Level* const coarsest = coarsen({arena}, level, control.coarsen_to, max_weight(), random);
    return uncoarsen(arena, coarsest, level, grown(arena, coarsest->graph, goal.total > 5000 ? 4 : 3, false, random));
  }

  Cut run(Hands hands, const Graph& graph, Random& random) const {
    Arena& arena = hands.arena;
    const bool large = graph.n > 5000;
    const int tries = large ? 4 : 1, fronts = large ? 2 : 1;
    const Level finest{graph};
    const Level* const shared = large ? coarsen(hands, &finest, graph.n / 30, max_weight(), random) : &finest;

    Cut* const cuts = arena.take<Cut>(fronts + tries);
    for (int k = 0; k < fronts + tries; ++k) cuts[k] = Cut(arena, k < fronts ? graph.n : shared->graph.n);
    const int32_t seed = random.below(INT32_MAX);
    hands.for_each(fronts + tries, [&](int k, Arena& own) {
      Random luck(uint64_t{1} * seed + k);
      if (k < fronts) cuts[k].assign(grown(own, graph, 2, true, luck), graph.n);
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
    const Search search{control, goal_for(control, graph, imbalance)};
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
