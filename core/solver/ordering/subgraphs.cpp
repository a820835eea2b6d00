// Graph records: made of the caller's graph, whole, pruned or compressed, and of the two parts of another record.
#include <array>
#include <numeric>

#include "common/splits.h"
#include "core/solver/ordering/multilevel.h"
#include "core/solver/threaded.h"

namespace ozr::solver::ordering {
namespace {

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

// The graph of the n vertices that have a number(v), ascending, with weights of 1.
template <class I, class Number>
void take_vertices(metis_graph& graph, const Pattern<I>& pattern, int32_t n, Number number) {
  int64_t end = 0;
  for (int32_t v = 0; v < pattern.n; ++v)
    if (number(v) != left_out) end += list_of(pattern, v).size();
  allocate_graph(graph, n, end);
  end = 0;
  for (int32_t v = 0; v < pattern.n; ++v) {
    if (number(v) == left_out) continue;
    const int64_t first = end;
    for (const I u : list_of(pattern, v)) {
      graph.lists[end] = number(u);
      end += (number(u) != left_out) & (u != v);
    }
    graph.vertices[number(v)] = {first, static_cast<int32_t>(end - first), 1};
  }
  graph.vertices[n].first = end;
  graph.total_weight = n;
  std::iota(graph.label, graph.label + n, 0);
}

// Groups the vertices that are neighbours and share all others. Gives the number of groups.
template <class I>
int32_t find_twins(Arena& arena, const Pattern<I>& pattern, I* cptr, I* cind) {
  const int32_t n = pattern.n;
  const auto scramble = [](uint64_t v) {
    return static_cast<uint32_t>((v + 1) * (v + 0x9e3779b9) * 0x9e3779b97f4a7c15 >> 32);
  };
  uint32_t* const hash = arena.take<uint32_t>(n);
  for (int32_t v = 0; v < n; ++v) {
    uint32_t sum = scramble(v);
    for (const I u : list_of(pattern, v)) sum += u != v ? scramble(u) : 0;
    hash[v] = sum;
  }

  bool* const grouped = arena.take<bool>(n, false);
  int32_t* const next_to = arena.take<int32_t>(n, -1);
  const auto others = [&](int32_t v) {
    return std::ranges::count_if(list_of(pattern, v), [v](I u) { return u != v; });
  };
  int32_t groups = 0, end = 0;
  for (int32_t v = 0; v < n; ++v) {
    if (grouped[v]) continue;
    cptr[groups++] = end;
    cind[end++] = v;
    for (const I u : list_of(pattern, v)) {
      if (hash[u] != hash[v] || u <= v || grouped[u]) continue;
      if (next_to[v] != v) {
        next_to[v] = v;
        for (const I w : list_of(pattern, v)) next_to[w] = v;
      }
      if (others(u) != others(v) || !std::ranges::all_of(list_of(pattern, u), [&](I w) { return next_to[w] == v; }))
        continue;
      grouped[u] = true;
      cind[end++] = u;
    }
  }
  cptr[groups] = end;
  return groups;
}

// Copies the list of v. Neighbours in the separator join the halo.
void copy_list(const metis_graph& graph, int32_t v, const int32_t* number, metis_graph& part) {
  Vertex& vertex = part.vertices[number[v]];
  int32_t* const list = part.lists + vertex.first;
  int32_t inner = 0, outer = graph.vertices[v].degree;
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
  graph.graph_block = graph.vertices = block_of<Vertex>(sizeof(Vertex) * (n + int64_t{1}) + sizeof(int32_t) * entries);
  graph.lists = reinterpret_cast<int32_t*>(graph.vertices + n + 1);
  graph.cut_block = graph.separator_list = block_of<int32_t>((sizeof(int32_t) + sizeof(Side)) * n);
  graph.side = reinterpret_cast<Side*>(graph.separator_list + n);
  graph.label = block_of<int32_t>(sizeof(int32_t) * n);
}

template <class I>
bool setup_graph(metis_graph& graph, Pattern<I> pattern) {
  return pattern.n < INT32_MAX &&
         had_memory([&] { take_vertices(graph, pattern, pattern.n, [](int32_t v) { return v; }); });
}

template <class I>
bool prune_graph(metis_graph& graph, Pattern<I> pattern, I* piperm, float factor) {
  return pattern.n < INT32_MAX && had_memory([&] {
           Arena arena;
           const int32_t n = pattern.n;
           const double dense = double{factor} * pattern.xadj[n] / std::max(n, 1);
           int32_t* const number = arena.take<int32_t>(n);
           int32_t kept = 0, last = n;
           for (int32_t v = 0; v < n; ++v) {
             number[v] = list_of(pattern, v).size() > dense ? left_out : kept++;
             piperm[number[v] == left_out ? --last : number[v]] = v;
           }
           take_vertices(graph, pattern, kept, [=](int32_t v) { return number[v]; });
         });
}

template <class I>
bool compress_graph(metis_graph& graph, Pattern<I> pattern, I* cptr, I* cind) {
  return pattern.n < INT32_MAX && had_memory([&] {
           Arena arena;
           const int32_t n = pattern.n, groups = find_twins(arena, pattern, cptr, cind);
           if (groups >= paying_compression * n) return take_vertices(graph, pattern, n, [](int32_t v) { return v; });
           int32_t* const number = arena.take<int32_t>(n, left_out);
           for (int32_t c = 0; c < groups; ++c) number[cind[cptr[c]]] = c;
           take_vertices(graph, pattern, groups, [=](int32_t v) { return number[v]; });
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
      size.entries += graph.vertices[v + 1].first - graph.vertices[v].first;
    };

    const int pieces = hands.pieces(graph.n);
    Sizes* const before = hands.arena.take<Sizes>(pieces);
    int32_t* const number = hands.arena.take<int32_t>(graph.n);
    Sizes total{};
    for (int k = 0; k < pieces; ++k) {
      before[k] = total;
      const Range range = block_split(graph.n, pieces, k);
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
        parts[side]->vertices[number[v]].first = sizes[side].entries;
        copy_list(graph, v, number, *parts[side]);
        count(v, sizes);
      }
    });
  });
}

#define INSTANTIATE(b, I)                                         \
  template bool setup_graph(metis_graph&, Pattern<I>);            \
  template bool prune_graph(metis_graph&, Pattern<I>, I*, float); \
  template bool compress_graph(metis_graph&, Pattern<I>, I*, I*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver::ordering
