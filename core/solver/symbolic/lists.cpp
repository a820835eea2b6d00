// The rows of each panel, the panels that update it, and the order in which threads take them.
#include <bit>

#include "common/array.h"
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Numbers that are taken out in ascending order, in a time that doesn't depend on how many there might be: a bit in one
// level stands for a word that is not empty in the level below.
class SortedSet {
 public:
  // Levels are added until a single word covers the one below. 5000 numbers need 79, 2 and 1
  // words, which start at 0, 79 and 81. Adding 1 instead of rounding up leaves room for `count`
  // itself.
  [[nodiscard]] bool take(Ledger& ledger, int64_t count) {
    int64_t total = 0;
    do {
      count = count / bits + 1;
      first_word_[levels_++] = total;
      total += count;
    } while (count > 1);
    return words_.take(ledger, total, 0);
  }
  // True if it wasn't there yet.
  bool add(int64_t number) {
    // Climbs only while the word was empty, because a word with a bit in it is already marked
    // above. Number 130 sets bit 2 of word 2, then bit 2 of word 0 one level up.
    for (int level = 0; level < levels_; ++level, number /= bits) {
      uint64_t& word = words_[first_word_[level] + number / bits];
      const uint64_t old = std::exchange(word, word | uint64_t{1} << number % bits);
      // Above the lowest level the number is certainly new, since its own word was empty before.
      if (old != 0) return level > 0 || word != old;
    }
    return true;
  }
  // Writes the numbers to `to`, and gives its end.
  template <class I>
  I* empty_into(I* to) {
    return empty_word(levels_ - 1, 0, to);
  }

 private:
  static constexpr int64_t bits = 64;

  template <class I>
  I* empty_word(int level, int64_t place, I* to) {
    // Words are cleared as they are read, so the set is empty again without a pass over all of
    // them. Dropping the lowest bit each time gives ascending numbers.
    for (uint64_t left = std::exchange(words_[first_word_[level] + place], 0); left; left &= left - 1) {
      const int64_t number = place * bits + std::countr_zero(left);
      if (level == 0) *to++ = number;
      else to = empty_word(level - 1, number, to);
    }
    return to;
  }

  Array<uint64_t> words_;
  // Each level takes six bits off the number, so 12 are enough for an int64_t.
  int64_t first_word_[12];
  int levels_ = 0;
};

// A supernode has the rows of its own entries and those that its children leave over.
template <class I>
struct RowCollector {
  SolverData<I>& d;
  Graph<I> graph;
  const I* first_panel;
  Children<I> children;

  // Starts count from 1. list(panel + 1) also serves as the end of this panel's list.
  I* list(int64_t panel) const { return d.supernode_index.data() + d.supernode_index_start[panel] - 1; }

  // Rows count from 1 here. `rows` is empty before and afterwards.
  void collect(I s, SortedSet& rows) const {
    const I panel = first_panel[s], first = d.supernode_first[panel], end = d.supernode_first[first_panel[s + 1]];
    I* const below = list(panel) + (end - first);
    std::iota(list(panel), below, first);
    // The number of rows is known from the column counts, so the search can stop once they are all
    // found.
    int64_t left = list(panel + 1) - below;
    // Rows before `end` are not below this supernode, and a row that is already in the set doesn't
    // count again.
    const auto add = [&](I row) { left -= row >= end && rows.add(row); };
    // The last panel of a child lists all rows that the child leaves over, so children must be
    // collected before their parent.
    for (I c = children.first[s]; c >= 0 && left > 0; c = children.next[c])
      std::for_each(list(first_panel[c + 1] - 1), list(first_panel[c + 1]), add);
    for (I column = first; column < end && left > 0; ++column)
      for (const I neighbour : graph[d.new_to_old[column - 1] - 1]) add(d.old_to_new[neighbour]);
    I* const next = rows.empty_into(below);
    // Later panels have the tail of the first list. With columns 5 to 9 split at 8 and rows 12 and
    // 15 below, the first has 5 6 7 8 9 12 15 and the second 8 9 12 15.
    for (I k = panel + 1; k < first_panel[s + 1]; ++k)
      std::copy(list(panel) + (d.supernode_first[k] - first), next, list(k));
  }
};

// visit(target, blocks from the first one in its columns to the end of the list), for all that the source updates.
template <class I, class Visit>
void for_each_target(const SolverData<I>& d, int64_t source, Visit&& visit) {
  const I* const end = d.supernode_index.data() + d.supernode_index_start[source + 1] - 1;
  const I* row = d.supernode_index.data() + d.supernode_index_start[source] - 1;
  row += d.supernode_first[source + 1] - d.supernode_first[source];
  while (row < end) {
    // Lists ascend, so the rows of one target follow each other and it is visited once. Rows 12 13
    // 20, with targets 12 to 15 and 20 to 22, give visits with 3 and 1 blocks.
    const I target = d.column_supernode[*row - 1] - 1, beyond = d.supernode_first[target + 1];
    visit(target, end - row);
    while (row < end && *row < beyond) ++row;
  }
}

}  // namespace

template <class I>
bool make_row_lists(SolverData<I>& d, Graph<I> graph, const Supernodes<I>& supernodes, const I* first_panel,
                    const I* part_first, int64_t independent) {
  // There is at least one set, since the supernodes after the independent parts use the first.
  const int64_t threads = std::clamp<int64_t>(independent, 1, threads_for(d.block_count, d.nthreads));
  RowCollector<I> collector{d, graph, first_panel, {}};
  const Objects<SortedSet> rows(threads);
  if (!rows || !d.supernode_index.take(d, d.supernode_index_start[d.supernode_count] - 1) ||
      !collector.children.link(d, supernodes.parent.data(), supernodes.count))
    return false;
  for (int64_t t = 0; t < threads; ++t)
    if (!rows[t].take(d, d.block_count + 1)) return false;
  Chunks parts(independent, 1);
  // A thread walks its part in ascending order with its own set, so children are done before their
  // parents. This needs the children to lie in the same part.
  run_team(threads, [&](Team team) {
    parts.share([&](int64_t part) {
      for (I s = part_first[part]; s < part_first[part + 1]; ++s) collector.collect(s, rows[team.rank]);
    });
  });
  // These may have children in several parts, so they wait until the team is done.
  for (I s = part_first[independent]; s < supernodes.count; ++s) collector.collect(s, rows[0]);
  return true;
}

template <class I>
bool count_updates(SolverData<I>& d) {
  if (!d.update_count.take(d, d.supernode_count, 0)) return false;
  for (int64_t k = 0; k < d.supernode_count; ++k) for_each_target(d, k, [&](I target, I) { ++d.update_count[target]; });
  return true;
}

template <class I>
bool list_updates(SolverData<I>& d) {
  const int64_t count = d.supernode_count;
  if (!d.update_list_start.take(d, count + 1, 0)) return false;
  // Counts of 2, 0 and 3 become the starts 0, 2, 2, 5. They are set to zero because the next walk
  // uses them to find free entries, and so builds them up again.
  for (int64_t k = 0; k < count; ++k)
    d.update_list_start[k + 1] = d.update_list_start[k] + std::exchange(d.update_count[k], 0);
  const int64_t total = d.update_list_start[count];
  if (!d.update_source.take(d, total) || !d.update_row_count.take(d, total)) return false;
  for (int64_t k = 0; k < count; ++k)
    for_each_target(d, k, [&](I target, I tail) {
      const int64_t entry = d.update_list_start[target] + d.update_count[target]++;
      d.update_source[entry] = k + 1;
      d.update_row_count[entry] = tail;
    });
  return true;
}

// A panel costs its width times the square of its height, and a path adds up the costs from there
// to the root. Panels with the longest paths go first.
template <class I>
bool make_supernode_order(SolverData<I>& d) {
  struct Path {
    double cost;
    I from;
  };
  const I count = d.supernode_count;
  Array<Path> paths;
  if (!paths.take(d, count) || !d.supernode_order.take(d, count)) return false;
  const Layout<I> layout = d.layout();
  // Parents have higher numbers, so their costs are known when a child needs them.
  for (I k = count - 1; k >= 0; --k) {
    const double height = layout.height(k), above = d.super_parent[k] ? paths[d.super_parent[k] - 1].cost : 0;
    paths[k] = {above + layout.width(k) * height * height, k};
  }
  // Panels from the first marked one on keep their places. Ties go to the lower number, so a child
  // precedes its parent even where rounding makes their costs equal.
  std::sort(paths.data(), paths.data() + d.first_marked_supernode(),
            [](const Path& a, const Path& b) { return std::pair(b.cost, a.from) < std::pair(a.cost, b.from); });
  for (I k = 0; k < count; ++k) d.supernode_order[k] = paths[k].from + 1;
  return true;
}

#define INSTANTIATE(b, I)                                                                                    \
  template bool make_row_lists(SolverData<I>&, Graph<I>, const Supernodes<I>&, const I*, const I*, int64_t); \
  template bool count_updates(SolverData<I>&);                                                               \
  template bool list_updates(SolverData<I>&);                                                                \
  template bool make_supernode_order(SolverData<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
