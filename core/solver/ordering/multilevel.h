// The steps of a bisection, for the kernels' own use. All of them throw NoMemory.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/solver/ordering/kernels.h"

namespace ozr::solver::ordering {

// Every bisection seeds its own, so that no order depends on threads or on earlier calls.
class Random {
 public:
  explicit Random(uint64_t seed) : state_((seed + 1) * 0x9e3779b97f4a7c15) {}
  int32_t below(int32_t bound) {
    state_ = state_ * 6364136223846793005 + 1442695040888963407;
    return static_cast<int32_t>((state_ >> 32) * bound >> 32);
  }

 private:
  uint64_t state_;
};

struct Weights {
  int32_t of[3];  // by Side
};

// A separator is the better, the lighter it is for the pairs of vertices that it parts.
struct Goal {
  int32_t total;  // weight of the graph
  int32_t largest_part;
  int32_t largest_piece;  // the same where the parts need no separator

  bool allows(const Weights& w) const {
    return std::max(w.of[part0], w.of[part1]) <= (w.of[separator] ? largest_part : largest_piece);
  }
  double cost(const Weights& w) const {
    if (!allows(w)) return 1e12 * std::max(w.of[part0], w.of[part1]);
    return (w.of[separator] + 0.01) / ((w.of[part0] + 1.0) * (w.of[part1] + 1.0));
  }
};

struct Cut {
  Side* side;
  int32_t* list;  // of the separator
  int32_t size = 0;
  Weights weights{};

  Cut() = default;
  Cut(Arena& arena, int32_t n) : side(arena.take<Side>(n)), list(arena.take<int32_t>(n)) {}
  void assign(const Cut& other, int32_t n) {
    std::copy_n(other.side, n, side);
    std::copy_n(other.list, other.size, list);
    size = other.size;
    weights = other.weights;
  }
};

// A graph and the one it was made from.
struct Level {
  Graph graph;
  const Level* finer = nullptr;
  const int32_t* from_finer = nullptr;  // where each vertex of the finer graph went
};

// Merges pairs along heavy edges until `target` vertices remain or few pairs are found. Gives the last level.
const Level* coarsen(Hands hands, const Level* level, int32_t target, int32_t max_weight, Random& random);

// Grows part 0 breadth first from `seed`, with its front as the separator, and keeps the best moment. Gives the
// vertex that it reached last.
int32_t grow(Arena& arena, const Graph& graph, const Goal& goal, int32_t seed, Cut& cut);

// Improves a cut by moves of single vertices.
void refine(Arena& arena, const Graph& graph, const Goal& goal, Cut& cut);

// Gives a record its blocks for so many vertices and list entries.
void allocate_graph(metis_graph& graph, int32_t n, int64_t entries);

// Runs the body of a kernel; false if memory ran out.
template <class Body>
bool had_memory(Body body) {
  try {
    body();
    return true;
  } catch (const NoMemory&) {
    return false;
  }
}
template <class Body>
bool had_memory(metis_ctrl& control, Body body) {
  const Arena::Scope scope(*control.arena);
  return had_memory([&] { body(Hands{*control.arena, control.crew}); });
}

}  // namespace ozr::solver::ordering
