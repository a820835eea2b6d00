// Which rank holds which panels of a factor.
//
// The tree of supernodes is cut as a TreeTable describes it. The root node has all ranks, and each node gives the
// larger half of its ranks to its first child; a node without ranks is empty. The members of a node own consecutive
// runs of its panels, and only the last members may own none. So a rank holds one run on each level, and stores them in
// the order of the levels.
#pragma once

#include <array>
#include <bit>

#include "common/builds.h"
#include "core/solver/factor_view.h"

namespace ozr::cluster {

inline constexpr int most_levels = 32;

inline Range overlap(Range a, Range b) {
  const int64_t first = std::max(a.first, b.first);
  return {first, std::max<int64_t>(std::min(a.end(), b.end()) - first, 0)};
}

// The tables as the drivers take them: pairs (first, last) of panels from 1, and of ranks from 0.
template <class I>
struct Distribution {
  const I* panel_dist = nullptr;       // for each rank, its run on each level; (2, 1) is none
  const I* tree_node_ranks = nullptr;  // for each node, as a heap
  int64_t ranks = 1, leaves = 1;

  int levels() const { return std::countr_zero<uint64_t>(leaves) + 1; }
  int64_t panel_dist_size() const { return 2 * ranks * levels(); }
  int64_t tree_node_ranks_size() const { return 4 * leaves; }

  // Panels from 0.
  Range run(int64_t rank, int level) const {
    const I* const pair = panel_dist + 2 * (rank * levels() + level);
    return pair[1] < pair[0] ? Range{} : Range{pair[0] - 1, pair[1] - pair[0] + 1};
  }
  // The ranks that share the node of this one.
  Range members(int64_t rank, int level) const {
    const I* pair = tree_node_ranks + 2 * ((leaves >> level) - 1);
    while (rank < pair[0] || rank > pair[1]) pair += 2;
    return {pair[0], pair[1] - pair[0] + 1};
  }
  Range node(int64_t rank, int level) const {
    const Range all = members(rank, level);
    Range panels = run(all.first, level);
    for (int64_t r = all.first + 1; r < all.end(); ++r) panels.count += run(r, level).count;
    return panels;
  }
};

// Fills the two tables, always alike. `tree_ranges` is the head of a TreeTable. False if it has panels in a node that
// gets no rank.
template <class I>
OZR_API bool new_pdist_calc(const solver::Layout<I>& layout, const I* tree_ranges, int64_t leaves, int64_t ranks,
                            I* panel_dist, I* tree_node_ranks);

// Words of the record that tells a rank other than 0 where its row lists begin. It has those of its leaf, then those of
// all panels above the leaves.
namespace rank_record {
enum {
  leaf_l_size = 1,
  leaf_list_size = 2,
  leaf_l_first = 4,
  leaf_list_first = 5,
  pivot_kind = 21,
  leaf_u_size,
  leaf_u_first,
  size = 100
};
}

// The first panel above the leaves, from 0.
template <class I>
int64_t first_shared_panel(const I* tree_ranges, int64_t leaves, int64_t panels) {
  return leaves > 1 ? tree_ranges[2 * leaves] - 1 : panels;
}

// A factor as one rank has it.
template <class I, class T>
class Share {
 public:
  // `factor` has the rank's own values, and its own lists unless `record` is null.
  Share(const solver::FactorView<I, T>& factor, const Distribution<I>& distribution, int rank, const I* tree_ranges,
        const int64_t* record)
      : distribution(distribution),
        rank(rank),
        leaf_(factor),
        above_(factor),
        first_above_(first_shared_panel(tree_ranges, distribution.leaves, factor.supernode_count)) {
    for (int level = 0; level < levels(); ++level) {
      const Range own = runs_[level] = distribution.run(rank, level);
      l_offsets_[level + 1] = l_offsets_[level] + l_size(own);
      u_offsets_[level + 1] = u_offsets_[level] + u_size(own);
    }
    if (!record) return;
    shift_lists(leaf_, 1 - record[rank_record::leaf_list_first]);
    shift_lists(above_, record[rank_record::leaf_list_size] + 1 - factor.supernode_index_start[first_above_]);
  }

  const Distribution<I> distribution;
  const int rank;

  int levels() const { return distribution.levels(); }
  Range run(int level) const { return runs_[level]; }
  // -1 for a panel of another rank.
  int level_of(int64_t k) const {
    for (int level = 0; level < levels(); ++level)
      if (k >= runs_[level].first && k < runs_[level].end()) return level;
    return -1;
  }

  // Its lists are right only for panels of the rank's leaf, or only for those above the leaves.
  const solver::FactorView<I, T>& view(int64_t k = 0) const { return k < first_above_ ? leaf_ : above_; }
  Range columns(Range panels) const { return span(panels, &solver::Layout<I>::first_column); }
  int64_t l_size(Range panels) const { return span(panels, &solver::Layout<I>::l_start).count; }
  int64_t u_size(Range panels) const { return span(panels, &solver::Layout<I>::u_start).count; }
  int64_t l_size() const { return l_offsets_[levels()]; }
  int64_t u_size() const { return u_offsets_[levels()]; }

  // Where an own panel begins among the rank's values of L, and of U.
  std::pair<int64_t, int64_t> offsets(int64_t k) const {
    const int level = level_of(k);
    const Range before{runs_[level].first, k - runs_[level].first};
    return {l_offsets_[level] + l_size(before), u_offsets_[level] + u_size(before)};
  }
  // As many panels from the front of a run, or from its back, as have at most so many values of L; one in any case.
  Range chunk(Range run, int64_t capacity, bool from_front = true) const {
    const auto of = [&](int64_t count) { return Range{from_front ? run.first : run.end() - count, count}; };
    int64_t count = std::min<int64_t>(run.count, 1);
    while (count < run.count && l_size(of(count + 1)) <= capacity) ++count;
    return of(count);
  }

  // The values of a run of panels, the rank's own or in a buffer.
  struct Values {
    Range panels;
    T *l, *u;
  };
  Values own(int level) const {
    return {runs_[level], leaf_.l_values + l_offsets_[level],
            leaf_.u_values ? leaf_.u_values + u_offsets_[level] : nullptr};
  }
  solver::Panel<I, T> panel(const Values& values, int64_t k) const {
    const Range before{values.panels.first, k - values.panels.first};
    return view(k).panel_at(k, values.l + l_size(before), values.u ? values.u + u_size(before) : nullptr);
  }

  // Clears the columns of a vector that belong to other ranks.
  template <class V>
  void keep_own(V* x) const {
    int64_t done = 0;
    for (int level = 0; level < levels(); ++level) {
      if (runs_[level].empty()) continue;
      std::fill(x + done, x + columns(runs_[level]).first, V(0));
      done = columns(runs_[level]).end();
    }
    std::fill(x + done, x + leaf_.order(), V(0));
  }

 private:
  Range span(Range panels, int64_t (solver::Layout<I>::*start)(int64_t) const) const {
    const int64_t first = (leaf_.*start)(panels.first);
    return {first, (leaf_.*start)(panels.end()) - first};
  }
  static void shift_lists(solver::Layout<I>& layout, int64_t by) {
    layout.supernode_index += by;
    if (layout.vbsr_row_offset) layout.vbsr_row_offset += by;
  }

  solver::FactorView<I, T> leaf_, above_;
  int64_t first_above_;
  std::array<Range, most_levels> runs_;
  std::array<int64_t, most_levels + 1> l_offsets_{}, u_offsets_{};
};

}  // namespace ozr::cluster
