// Graphs as the ordering sees them. Vertices have 32-bit numbers in every build; only places in the lists are wide.
#pragma once

#include <cstdint>
#include <span>

namespace ozr::solver::ordering {

struct Vertex {
  int64_t first;  // of its list
  int32_t degree;
  int32_t weight;
};

struct Graph {
  int32_t n = 0;
  int32_t total_weight = 0;
  Vertex* vertices = nullptr;
  int32_t* lists = nullptr;
  uint32_t* edge_weights = nullptr;  // beside the lists; null: all 1

  std::span<const int32_t> neighbours(int32_t v) const {
    return {lists + vertices[v].first, static_cast<size_t>(vertices[v].degree)};
  }
  int32_t weight(int32_t v) const { return vertices[v].weight; }
};

// Where a bisection puts a vertex. A type of its own, since stores of plain bytes may alias everything.
enum Side : uint8_t { part0, part1, separator };

}  // namespace ozr::solver::ordering
