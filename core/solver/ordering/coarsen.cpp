// Coarsening: vertices pair up along heavy edges, in random order, and each pair becomes one vertex.
#include "common/splits.h"
#include "core/solver/ordering/multilevel.h"

namespace ozr::solver::ordering {
namespace {

constexpr int32_t single = -1;
constexpr int32_t window = 1024;    // vertices are shuffled only among so many, for the cache
constexpr int32_t stretch = 32768;  // vertices that one thread pairs up among themselves

struct Matching {
  const Graph& graph;
  int32_t max_weight;
  bool limited;  // some pairs would be too heavy
  int32_t* mate;

  // The free neighbour behind the heaviest edge, or v. Those outside `own` belong to other threads, and pass as free.
  template <bool weighted, bool limited>
  int32_t choice(int32_t v, Range own, Random& random) const {
    const Vertex vertex = graph.vertices[v];
    const int32_t room = max_weight - vertex.weight;
    uint64_t best = 0;
    uint32_t luck = random.below(INT32_MAX) | 1;
    for (int64_t p = vertex.first; p < vertex.first + vertex.degree; ++p) {
      const int32_t u = graph.lists[p];
      const bool inside = static_cast<uint64_t>(u - own.first) < static_cast<uint64_t>(own.count);
      const bool free = (mate[inside ? u : v] == single) & (!limited || graph.weight(u) <= room);
      luck *= 0x9e3779b1;
      const uint64_t heavy = weighted ? std::min(graph.edge_weights[p], 0xffffffu) : 1;
      best = std::max(best, (heavy << 40 | uint64_t{luck >> 24} << 32 | static_cast<uint32_t>(u)) & -uint64_t{free});
    }
    return best ? static_cast<int32_t>(best) : v;
  }

  // Vertices that choose one outside `own` stay single.
  void pair_up(Range own, Random random) const {
    const auto choose = limited ? graph.edge_weights ? &Matching::choice<true, true> : &Matching::choice<false, true>
                        : graph.edge_weights ? &Matching::choice<true, false>
                                             : &Matching::choice<false, false>;
    int32_t order[window];
    for (int64_t first = own.first; first < own.end(); first += window) {
      int32_t count = 0;
      for (int32_t v = first; v < std::min(first + window, own.end()); ++v) {
        if (mate[v] != single) continue;
        const int32_t place = random.below(count + 1);
        order[count] = v;
        std::swap(order[count++], order[place]);
      }
      for (const int32_t v : std::span(order, count)) {
        if (mate[v] != single) continue;
        const int32_t u = (this->*choose)(v, own, random);
        if (u >= own.first && u < own.end()) mate[v] = u, mate[u] = v;
      }
    }
  }

  // Around hubs most vertices find no mate. They pair up with others that hang on the same vertex, or on none.
  void pair_siblings(Arena& arena) const {
    const Arena::Scope scope(arena);
    int32_t* const waiting = arena.take<int32_t>(graph.n + int64_t{1}, single);
    for (int32_t v = 0; v < graph.n; ++v) {
      if (mate[v] != v || 2 * int64_t{graph.weight(v)} > max_weight) continue;
      int32_t& sibling = waiting[graph.vertices[v].degree ? graph.neighbours(v)[0] : graph.n];
      if (sibling == single) sibling = v;
      else mate[v] = sibling, mate[std::exchange(sibling, single)] = v;
    }
  }
};

void match(Hands hands, const Matching& matching, Random& random) {
  const int32_t n = matching.graph.n, seed = random.below(INT32_MAX);
  const int stretches = std::min(n / stretch, 32);
  if (stretches > 1)
    hands.for_each(stretches,
                   [&](int k, Arena&) { matching.pair_up(block_split(n, stretches, k), Random(seed + 1ull + k)); });
  matching.pair_up({0, n}, Random(seed));
  int32_t lonely = 0;
  for (int32_t v = 0; v < n; ++v) lonely += matching.mate[v] == v;
  if (lonely > n / 4) matching.pair_siblings(hands.arena);
}

struct Contraction {
  const Graph& fine;
  const int32_t* mate;
  const int32_t* to_coarse;
  const int32_t* leader;  // of each pair
  Graph& coarse;

  // The lists of some coarse vertices, from the place on that the first of them was given.
  template <bool weighted>
  void merge_lists(Range range, Arena& arena) const {
    int64_t* const place = arena.take<int64_t>(coarse.n, -1);
    int32_t* const lists = coarse.lists;
    uint32_t* const weights = coarse.edge_weights;
    int64_t end = coarse.vertices[range.first].first;
    for (int32_t c = range.first; c < range.end(); ++c) {
      const int64_t start = end++;  // a spare entry takes the edge inside the pair
      place[c] = start;
      weights[start] = 0;
      int32_t weight = 0;
      for (int32_t v = leader[c];; v = mate[v]) {
        const Vertex vertex = fine.vertices[v];
        weight += vertex.weight;
        for (int64_t p = vertex.first; p < vertex.first + vertex.degree; ++p) {
          const int32_t u = to_coarse[fine.lists[p]];
          const int64_t known = place[u], fresh = known < start;
          const int64_t q = known + ((end - known) & -fresh);  // no branch: it would be guessed wrong too often
          weights[end] = 0;
          place[u] = q;
          lists[q] = u;
          weights[q] += weighted ? fine.edge_weights[p] : 1;
          end += fresh;
        }
        if (mate[v] <= v) break;
      }
      coarse.vertices[c] = {start + 1, static_cast<int32_t>(end - start - 1), weight};
    }
  }
};

// Null if it would not be much smaller.
const Level* next_level(Hands hands, const Level* level, int32_t max_weight, Random& random) {
  const Graph& fine = level->graph;
  Arena& arena = hands.arena;
  int32_t* const mate = arena.take<int32_t>(fine.n, single);
  int32_t heaviest = 0;
  for (int32_t v = 0; v < fine.n; ++v) heaviest = std::max(heaviest, fine.weight(v));
  match(hands, {fine, max_weight, 2 * int64_t{heaviest} > max_weight, mate}, random);

  int32_t* const to_coarse = arena.take<int32_t>(fine.n);
  int32_t* const leader = arena.take<int32_t>(fine.n);
  Graph coarse{.total_weight = fine.total_weight};
  for (int32_t v = 0; v < fine.n; ++v) {
    leader[coarse.n] = v;
    coarse.n += mate[v] >= v;
  }
  if (coarse.n > 0.9 * fine.n) return nullptr;

  // Each piece gets room for all entries of its pairs, and leaves a gap.
  const int pieces = hands.pieces(coarse.n);
  coarse.vertices = arena.take<Vertex>(coarse.n);
  int64_t* const room = arena.take<int64_t>(pieces);
  hands.for_each(pieces, [&](int k, Arena&) {
    const Range range = block_split(coarse.n, pieces, k);
    int64_t entries = range.count + 1;
    for (int32_t c = range.first; c < range.end(); ++c) {
      const int32_t v = leader[c], u = mate[v];
      to_coarse[v] = to_coarse[u] = c;
      entries += int64_t{fine.vertices[v].degree} + (u != v ? fine.vertices[u].degree : 0);
    }
    room[k] = entries;
  });
  int64_t entries = 0;
  for (int k = 0; k < pieces; entries += room[k++])
    coarse.vertices[block_split(coarse.n, pieces, k).first].first = entries;
  coarse.lists = arena.take<int32_t>(entries);
  coarse.edge_weights = arena.take<uint32_t>(entries);

  const Contraction contraction{fine, mate, to_coarse, leader, coarse};
  hands.for_each(pieces, [&](int k, Arena& own) {
    const Range range = block_split(coarse.n, pieces, k);
    if (fine.edge_weights) contraction.merge_lists<true>(range, own);
    else contraction.merge_lists<false>(range, own);
  });
  return new (arena.take<Level>(1)) Level{coarse, level, to_coarse};
}

}  // namespace

const Level* coarsen(Hands hands, const Level* level, int32_t target, int32_t max_weight, Random& random) {
  while (level->graph.n > target) {
    const Level* const next = next_level(hands, level, max_weight, random);
    if (!next) break;
    level = next;
  }
  return level;
}

}  // namespace ozr::solver::ordering
