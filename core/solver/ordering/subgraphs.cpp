// Graph records: made of the caller's graph, whole, pruned or compressed, and of the two parts of another record.
#include <array>
#include <numeric>

#include "common/splits.h"
#include "common/team.h"
#include "core/solver/ordering/multilevel.h"
#include "core/solver/threaded.h"

namespace ozr::solver::ordering {
namespace {

// Builds graph records in a few passes: count the entries, turn the counts into starts, allocate,
// then fill in parallel. For a caller's graph a number() per vertex decides who is taken and under
// which index, with this value for those who aren't; whole, pruned and compressed graphs differ
// only in that function and in the weights set afterwards. split_graph() works likewise on a
// record that has been bisected. Lack of memory travels as NoMemory inside and comes out as false.
constexpr int32_t left_out = -1;

template <class T>
T* block_of(int64_t bytes) {
  void* const block = ozr_serv_malloc(bytes, 128);
  if (!block) throw NoMemory{};
  return static_cast<T*>(block);
}

template <class I>
std::span<const I> list_of(const Pattern<I>& pattern, int64_t v) {
  return {pattern.adjncy + pattern.xadj[v], pattern.adjncy + pattern.xadj[v + 1]};
}

// Parts of a loop over all vertices. Their number doesn't follow a team that turns out short.
struct Parts {
  int64_t vertices, count;

  // One part for each full 10000 vertices, at least 1 and at most `threads`: 35,000 vertices on 8
  // threads make 3 parts. Both passes of a loop must use the same Parts, because the second starts
  // from what the first counted for each part.
  Parts(int64_t vertices, int64_t threads)
      : vertices(vertices), count(std::clamp<int64_t>(vertices / 10000, 1, threads)) {}
  // body(vertices, part) on a team.
  template <class Body>
  void run(Body body) const {
    run_team(count, [&](Team team) {
      // Each member takes every team.size-th part, so all are done even by a smaller team: of 4
      // parts, a team of 2 does 0 and 2 on rank 0, 1 and 3 on rank 1.
      for (int64_t part = team.rank; part < count; part += team.size) body(block_split(vertices, count, part), part);
    });
  }
};

// The graph of the n vertices that have a number(v), ascending, with weights of 1.
template <class I, class Number>
void take_vertices(Arena& arena, metis_graph& graph, const Pattern<I>& pattern, int32_t n, Parts parts, Number number) {
  const Arena::Scope scope(arena);
  const auto kept = [&](int32_t v, I u) { return (number(u) != left_out) & (u != v); };
  int64_t* const ends = arena.take<int64_t>(parts.count);
  // The first pass only counts, so that each part knows where its lists begin before any are
  // written.
  parts.run([&](Range range, int64_t part) {
    int64_t entries = 0;
    for (int32_t v = range.first; v < range.end(); ++v)
      if (number(v) != left_out)
        for (const I u : list_of(pattern, v)) entries += kept(v, u);
    ends[part] = entries;
  });
  // Counts of 5 and 3 become ends of 5 and 8: part 0 writes entries 0 to 4, part 1 entries 5 to 7.
  // As numbers ascend with v, the lists lie in the order of the new vertices without gaps.
  std::partial_sum(ends, ends + parts.count, ends);
  allocate_graph(graph, n, ends[parts.count - 1]);
  parts.run([&](Range range, int64_t part) {
    int64_t end = part > 0 ? ends[part - 1] : 0;
    for (int32_t v = range.first; v < range.end(); ++v) {
      const int32_t own = number(v);
      if (own == left_out) continue;
      const int64_t first = end;
      for (const I u : list_of(pattern, v))
        if (kept(v, u)) graph.lists[end++] = number(u);
      graph.vertices[own] = {first, static_cast<int32_t>(end - first), 1};
      graph.label[own] = own;
    }
  });
  // The extra vertex closes the last list, so that vertices[v + 1].first - vertices[v].first is
  // right for the last v too.
  graph.vertices[n].first = ends[parts.count - 1];
  graph.total_weight = n;
}

// Vertices that are neighbours and share all others are twins. Gives the first twin of each vertex.
template <class I>
const int32_t* find_twins(Arena& arena, const Pattern<I>& pattern, Parts parts) {
  const int32_t n = pattern.n;
  // The sum over a vertex and its neighbours doesn't depend on the order of the list. Twins have
  // the same set once each counts itself, and therefore the same hash. Equal hashes prove nothing,
  // so are_twins() still compares the lists.
  const auto scramble = [](uint64_t v) {
    return static_cast<uint32_t>((v + 1) * (v + 0x9e3779b9) * 0x9e3779b97f4a7c15 >> 32);
  };
  uint32_t* const hash = arena.take<uint32_t>(n);
  parts.run([&](Range range, int64_t) {
    for (int32_t v = range.first; v < range.end(); ++v) {
      uint32_t sum = scramble(v);
      for (const I u : list_of(pattern, v)) sum += u != v ? scramble(u) : 0;
      hash[v] = sum;
    }
  });

  int32_t* const twin = arena.take<int32_t>(n);
  const auto others = [&](int32_t v) {
    return std::ranges::count_if(list_of(pattern, v), [v](I u) { return u != v; });
  };
  std::atomic<bool> failed{false};
  parts.run([&](Range range, int64_t) {
    const bool done = had_memory([&] {
      Arena own;
      int32_t* next_to = nullptr;  // the last vertex whose neighbour each one was found to be
      const auto are_twins = [&](int32_t v, int32_t u) {
        // Taken only when a part meets its first pair with equal hashes, since it has an entry for
        // every vertex.
        if (!next_to) next_to = own.take<int32_t>(n, -1);
        if (next_to[v] != v) {
          // v marks itself as well, because it stands in the list of its neighbour u.
          next_to[v] = v;
          for (const I w : list_of(pattern, v)) next_to[w] = v;
        }
        // Equal numbers of neighbours, and all of u's marked as v's or v itself, mean equal sets.
        // This relies on lists that name each neighbour once.
        return others(u) == others(v) && std::ranges::all_of(list_of(pattern, u), [&](I w) { return next_to[w] == v; });
      };
      for (int32_t v = range.first; v < range.end(); ++v) {
        twin[v] = v;
        // Ends at the smallest twin. Twins of twins are twins, so a whole group agrees on one
        // first vertex, which is its own twin.
        for (const I u : list_of(pattern, v))
          if (hash[u] == hash[v] && u < twin[v] && are_twins(v, u)) twin[v] = u;
      }
    });
    // The exception is caught within the part and noted here; it is thrown again only when the
    // team is done.
    if (!done) failed = true;
  });
  if (failed) throw NoMemory{};
  return twin;
}

// The twins side by side. Gives the number of groups.
template <class I>
int32_t group_twins(Arena& arena, const int32_t* twin, int32_t n, I* cptr, I* cind) {
  int32_t* const group = arena.take<int32_t>(n);
  int32_t groups = 0;
  for (int32_t v = 0; v < n; ++v) {
    // twin[v] is never above v, so the group of the first twin is known by the time a later one
    // asks. Groups are numbered in the order of their first vertices.
    group[v] = twin[v] == v ? groups : group[twin[v]];
    if (twin[v] == v) cptr[groups++] = 0;
    ++cptr[group[v]];
  }
  std::exclusive_scan(cptr, cptr + groups, cptr, I{0});
  // Filling moves each start to the end of its group, and the shift below puts the starts back.
  // Sizes 2, 1, 3 give starts 0, 2, 3, then 2, 3, 6 after filling, and 0, 2, 3, 6 at last. So cptr
  // needs room for groups + 1 entries.
  for (int32_t v = 0; v < n; ++v) cind[cptr[group[v]]++] = v;
  std::copy_backward(cptr, cptr + groups, cptr + groups + 1);
  cptr[0] = 0;
  return groups;
}

// Copies the list of v. Neighbours in the separator join the halo.
void copy_list(const metis_graph& graph, int32_t v, const int32_t* number, metis_graph& part) {
  Vertex& vertex = part.vertices[number[v]];
  int32_t* const list = part.lists + vertex.first;
  int32_t inner = 0, outer = graph.vertices[v].degree;
  // The old halo goes behind the first `degree` places, neighbours in the part fill these from the
  // front, and those in the separator from the back. With degree 5, of which 2 in the separator,
  // and a halo of 1, places 0 to 2 are inner, 3 and 4 new halo, 5 old halo. Lowering the degree to
  // 3 then joins the halo into one run. It holds labels, not numbers, because its vertices aren't
  // in the part.
  for (const int32_t label : graph.halo(v)) list[outer++] = label;
  outer = graph.vertices[v].degree;
  for (const int32_t u : graph.neighbours(v)) {
    if (graph.side[u] == graph.side[v]) list[inner++] = number[u];
    else list[--outer] = graph.label[u];
  }
  vertex.degree = inner;
  vertex.weight = graph.weight(v);
  part.label[number[v]] = graph.label[v];
}

}  // namespace

void allocate_graph(metis_graph& graph, int32_t n, int64_t entries) {
  graph.n = n;
  // One block holds n + 1 vertices and the lists behind them; a second holds the separator's list
  // and the sides. Each pointer is stored as soon as its block exists, so a later failure leaves
  // the earlier blocks in the record for its owner to release.
  graph.graph_block = graph.vertices = block_of<Vertex>(sizeof(Vertex) * (n + int64_t{1}) + sizeof(int32_t) * entries);
  graph.lists = reinterpret_cast<int32_t*>(graph.vertices + n + 1);
  graph.cut_block = graph.separator_list = block_of<int32_t>((sizeof(int32_t) + sizeof(Side)) * n);
  graph.side = reinterpret_cast<Side*>(graph.separator_list + n);
  graph.label = block_of<int32_t>(sizeof(int32_t) * n);
}

template <class I>
bool setup_graph(metis_graph& graph, Pattern<I> pattern, int64_t threads) {
  // Vertices are counted in int32_t, and n + 1 must fit too. A graph that is too large gives the
  // same false as missing memory.
  return pattern.n < INT32_MAX && had_memory([&] {
           Arena arena;
           take_vertices(arena, graph, pattern, pattern.n, {pattern.n, threads}, [](int32_t v) { return v; });
         });
}

template <class I>
bool prune_graph(metis_graph& graph, Pattern<I> pattern, I* piperm, float factor, int64_t threads) {
  return pattern.n < INT32_MAX && had_memory([&] {
           Arena arena;
           const int32_t n = pattern.n;
           // The limit is factor times the mean length of a list: with factor 20 and a mean of 5,
           // lists longer than 100 are left out. The max avoids a division by zero for an empty
           // graph.
           const double dense = double{factor} * pattern.xadj[n] / std::max(n, 1);
           int32_t* const number = arena.take<int32_t>(n);
           int32_t kept = 0, last = n;
           for (int32_t v = 0; v < n; ++v) {
             number[v] = list_of(pattern, v).size() > dense ? left_out : kept++;
             // Kept vertices fill piperm from the front, dense ones from the back. If 1 and 3 of
             // five vertices are dense, it becomes 0, 2, 4, 3, 1.
             piperm[number[v] == left_out ? --last : number[v]] = v;
           }
           take_vertices(arena, graph, pattern, kept, {n, threads}, [=](int32_t v) { return number[v]; });
         });
}

template <class I>
bool compress_graph(metis_graph& graph, Pattern<I> pattern, I* cptr, I* cind, int64_t threads) {
  return pattern.n < INT32_MAX && had_memory([&] {
           Arena arena;
           const int32_t n = pattern.n;
           const Parts parts(n, threads);
           const int32_t* const twin = find_twins(arena, pattern, parts);
           const int32_t groups = group_twins(arena, twin, n, cptr, cind);
           // With too few twins the graph is taken whole, each vertex with weight 1. cptr and cind
           // hold the groups even then, though these need not match the graph's vertices.
           if (groups >= paying_compression * n)
             return take_vertices(arena, graph, pattern, n, parts, [](int32_t v) { return v; });
           int32_t* const number = arena.take<int32_t>(n, left_out);
           // Only the first vertex of a group gets a number. That loses no edge between groups:
           // whoever neighbours one twin neighbours all of them, the first included.
           for (int32_t c = 0; c < groups; ++c) number[cind[cptr[c]]] = c;
           take_vertices(arena, graph, pattern, groups, parts, [=](int32_t v) { return number[v]; });
           for (int32_t c = 0; c < groups; ++c) graph.vertices[c].weight = cptr[c + 1] - cptr[c];
           graph.total_weight = n;
         });
}

bool split_graph(metis_ctrl& control, const metis_graph& graph, metis_graph& first, metis_graph& second) {
  return had_memory(control, [&](Hands hands) {
    struct Size {
      int32_t vertices = 0, weight = 0;
      int64_t entries = 0;
    };
    using Sizes = std::array<Size, 3>;
    const auto count = [&](int32_t v, Sizes& sizes) {
      Size& size = sizes[graph.side[v]];
      ++size.vertices;
      size.weight += graph.weight(v);
      // The room for a list includes its halo, since neighbours in the separator move there and
      // none is dropped.
      size.entries += graph.vertices[v + 1].first - graph.vertices[v].first;
    };

    const int pieces = hands.pieces(graph.n);
    Sizes* const before = hands.arena.take<Sizes>(pieces);
    int32_t* const number = hands.arena.take<int32_t>(graph.n);
    Sizes total{};
    // A pass on one thread numbers the vertices of each side and notes the totals before each
    // piece. The parallel pass below goes on from these, so each piece knows its own places.
    for (int k = 0; k < pieces; ++k) {
      before[k] = total;
      const Range range = block_split(graph.n, pieces, k);
      // The number is read before count() raises it, which makes it the rank of v within its side,
      // from 0.
      for (int32_t v = range.first; v < range.end(); ++v) number[v] = total[graph.side[v]].vertices, count(v, total);
    }
    metis_graph* const parts[] = {&first, &second};
    for (const Side side : {part0, part1}) {
      allocate_graph(*parts[side], total[side].vertices, total[side].entries);
      parts[side]->total_weight = total[side].weight;
      parts[side]->vertices[total[side].vertices].first = total[side].entries;
    }

    hands.for_each(pieces, [&](int k, Arena&) {
      Sizes sizes = before[k];
      const Range range = block_split(graph.n, pieces, k);
      for (int32_t v = range.first; v < range.end(); ++v) {
        const Side side = graph.side[v];
        if (side == separator) continue;
        // Must be set before copy_list(), which finds the place to write from it.
        parts[side]->vertices[number[v]].first = sizes[side].entries;
        copy_list(graph, v, number, *parts[side]);
        count(v, sizes);
      }
    });
  });
}

#define INSTANTIATE(b, I)                                                  \
  template bool setup_graph(metis_graph&, Pattern<I>, int64_t);            \
  template bool prune_graph(metis_graph&, Pattern<I>, I*, float, int64_t); \
  template bool compress_graph(metis_graph&, Pattern<I>, I*, I*, int64_t);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver::ordering
