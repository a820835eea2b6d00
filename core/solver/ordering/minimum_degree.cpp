// Minimum degree for the leaves of the dissection. The neighbours of a vertex are a set of bits, so that an
// elimination is a few ORs. The halo counts too: vertices next to a separator had better wait.
#include <array>
#include <bit>

#include "core/solver/ordering/multilevel.h"

namespace ozr::solver::ordering {
namespace {

constexpr int words = 8, bits = 64 * words;
using Set = std::array<uint64_t, words>;

void add(Set& set, int32_t bit) { set[bit / 64] |= uint64_t{1} << bit % 64; }
void drop(Set& set, int32_t bit) { set[bit / 64] &= ~(uint64_t{1} << bit % 64); }

// Gives the vertices of the halo the bits after the leaf's own, as long as there are any.
class HaloBits {
 public:
  explicit HaloBits(int32_t first) : next_(first) { labels_.fill(-1); }
  void add_to(Set& set, int32_t label) {
    uint32_t slot = label * 0x9e3779b1u >> 22;
    while (labels_[slot] != label && labels_[slot] >= 0) slot = (slot + 1) % slots;
    if (labels_[slot] < 0) {
      if (next_ == bits) return;
      labels_[slot] = label;
      bit_[slot] = next_++;
    }
    add(set, bit_[slot]);
  }

 private:
  static constexpr int slots = 1024;
  std::array<int32_t, slots> labels_;
  std::array<int16_t, slots> bit_;
  int32_t next_;
};

// Each set holds its own vertex, too.
OZR_HOT void eliminate(int32_t n, Set* sets, int32_t* sequence) {
  constexpr int32_t gone = INT32_MAX;
  int32_t key[leaf_vertices];  // the score, then the vertex in the lowest byte
  Set left{};
  // The fill that the vertex would cause, if its neighbours shared only one clique.
  const auto rate = [&](int32_t v, int32_t clique) {
    int32_t degree = -1;
    for (const uint64_t word : sets[v]) degree += std::popcount(word);
    key[v] = (degree * (degree - 1) - clique * (clique - 1)) << 8 | v;
  };
  for (int32_t v = 0; v < n; ++v) add(left, v), rate(v, 0);

  for (int32_t k = 0; k < n; ++k) {
    int32_t least = gone;
    for (int32_t v = 0; v < n; ++v) least = std::min(least, key[v]);
    const int32_t pivot = sequence[k] = least & 0xff;
    key[pivot] = gone;
    drop(left, pivot);
    const Set clique = sets[pivot];
    int32_t others = -2;
    for (const uint64_t word : clique) others += std::popcount(word);
    for (int w = 0; w * 64 < n; ++w)
      for (uint64_t rest = clique[w] & left[w]; rest; rest &= rest - 1) {
        const int32_t v = 64 * w + std::countr_zero(rest);
        for (int i = 0; i < words; ++i) sets[v][i] |= clique[i];
        drop(sets[v], pivot);
        rate(v, others);
      }
  }
}
static_assert(leaf_vertices <= 256);

}  // namespace

template <class I>
void minimum_degree_order(const metis_graph& graph, I* ordering, I upper) {
  alignas(64) Set sets[leaf_vertices];
  HaloBits halo(graph.n);
  for (int32_t v = 0; v < graph.n; ++v) {
    sets[v] = {};
    add(sets[v], v);
    for (const int32_t u : graph.neighbours(v)) add(sets[v], u);
    for (const int32_t label : graph.halo(v)) halo.add_to(sets[v], label);
  }
  int32_t sequence[leaf_vertices];
  eliminate(graph.n, sets, sequence);
  for (int32_t k = 0; k < graph.n; ++k) ordering[graph.label[sequence[k]]] = upper - graph.n + k;
}

template void minimum_degree_order(const metis_graph&, int32_t*, int32_t);
template void minimum_degree_order(const metis_graph&, int64_t*, int64_t);

}  // namespace ozr::solver::ordering
