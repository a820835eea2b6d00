// The graphs of the cluster's nested dissection, and the steps that bisect one. They run on the calling thread of one
// rank, give the same on every rank, and throw std::bad_alloc, which the entry catches.
#pragma once

#include <cstdint>
#include <new>
#include <numeric>
#include <span>
#include <utility>
#include <vector>

#include "common/memory.h"

namespace ozr::cluster::dissection {

template <class T>
struct CoreAllocator {
  using value_type = T;
  CoreAllocator() = default;
  template <class U>
  CoreAllocator(CoreAllocator<U>) {}
  T* allocate(size_t count) {
    if (void* const block = ozr_serv_malloc(count * sizeof(T), 0)) return static_cast<T*>(block);
    throw std::bad_alloc();
  }
  void deallocate(T* block, size_t) { ozr_serv_free(block); }
  bool operator==(const CoreAllocator&) const = default;
};
template <class T>
using List = std::vector<T, CoreAllocator<T>>;
using Numbers = List<int64_t>;

struct Level {
  Numbers xadj{0}, adjncy{};
  Numbers vwgt{}, adjwgt{};  // empty: all 1

  int64_t size() const { return xadj.size() - 1; }
  int64_t degree(int64_t v) const { return xadj[v + 1] - xadj[v]; }
  int64_t weight(int64_t v) const { return vwgt.empty() ? 1 : vwgt[v]; }
  int64_t edge_weight(int64_t place) const { return adjwgt.empty() ? 1 : adjwgt[place]; }
  std::span<const int64_t> operator[](int64_t v) const {
    return {adjncy.data() + xadj[v], adjncy.data() + xadj[v + 1]};
  }
};

// The vertices with each key from 0 to keys - 1, as rows; those with other keys are left out.
inline Level sorted_by(const Numbers& key, int64_t keys) {
  Level rows{Numbers(keys + 2)};
  for (const int64_t k : key)
    if (k >= 0 && k < keys) ++rows.xadj[k + 2];
  std::partial_sum(rows.xadj.begin(), rows.xadj.end(), rows.xadj.begin());
  rows.adjncy.resize(rows.xadj.back());
  for (size_t v = 0; v < key.size(); ++v)
    if (key[v] >= 0 && key[v] < keys) rows.adjncy[rows.xadj[key[v] + 1]++] = v;
  rows.xadj.pop_back();
  return rows;
}

enum Side : int8_t { entering = -1, lower = 0, separator = 1, upper = 2 };
using Sides = List<Side>;
constexpr Side opposite(Side side) { return Side(upper - side); }

// One vertex for each group, with the summed weights of its vertices and edges.
Level contract(const Level& graph, const Numbers& group_of, int64_t groups);
// No edge joins the two sides, and every vertex of the separator touches both.
Sides nd_multilevel_bisect(const Level& graph);

// The steps of that. The first gives no separator.
Sides cut_by_levels(const Level& graph);
void nd_cover_cut_edges(const Level& graph, Sides& where);
void refine_separator(const Level& graph, bool finest, Sides& where);

}  // namespace ozr::cluster::dissection
