// Supernodes: chains of columns with the same rows, then children merged into parents where that costs few zeros.
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

constexpr int64_t narrow = 16, medium = 48;  // scalar columns
// Compared with rows counted in vertices, while the widths above are in scalars.
constexpr int64_t tall = 100;

// A supernode in the making. They are found from the top, so parents have the lower numbers.
template <class I>
struct Candidate {
  I parent = -1;
  I columns = 0, below = 0;
  I width = 0;          // in scalars
  I subtree = 0;        // columns, its own too
  I descendants = 0;    // columns under it before any merging
  int64_t entries = 0;  // blocks that are not mere padding
  bool merged = false;  // into its parent
};

template <class I>
bool worth_merging(const Candidate<I>& child, const Candidate<I>& parent) {
  const double columns = child.columns + parent.columns;
  // The merged shape is a triangle over all columns and a rectangle as high as the parent's. A
  // full child with 2 columns and 3 rows below has 9 blocks, a full parent with 4 and 1 has 14.
  // Together they fill 23 of 27 places, so the share of zeros is 0.148.
  const double zeros = 1 - (child.entries + parent.entries) / (columns * (columns + 1) / 2 + columns * parent.below);
  const int64_t width = child.width + parent.width;
  // Each zero of a tall supernode goes into the updates of many rows.
  if (width <= narrow && parent.below <= tall) return zeros < 0.5;
  if (width <= medium && parent.below <= tall) return zeros < 0.15;
  // A wide child gains nothing by it, and would have to wait for its siblings.
  if (child.width > medium && parent.descendants - child.subtree > child.subtree / 8) return false;
  // A large parent could hide the padding of any small child.
  const bool mostly_padding = parent.columns + parent.below > 2 * int64_t{child.below};
  // If the parent's list has 100 rows, the child must have at least 50 below it.
  return zeros < 0.05 && !mostly_padding;
}

template <class I>
class Finder {
 public:
  Finder(Ledger& ledger, const Vertices<I>& vertices, const ColumnTree<I>& tree, Supernodes<I>& result)
      : ledger_(ledger), vertices_(vertices), tree_(tree), result_(result) {}

  bool run() { return find_chains() && merge_children() && number(); }

 private:
  bool find_chains() {
    const I n = vertices_.count, first_marked = n - vertices_.marked;
    Array<uint8_t> children;  // 2 stands for more
    if (!children.take(ledger_, n, 0) || !found_.take(ledger_, n) || !result_.of_column.take(ledger_, n)) return false;
    // The count stops at 2, since all that matters is whether there is one child or more.
    for (I j = 0; j < n; ++j)
      if (const I p = tree_.parent[j]; p >= 0) children[p] += children[p] < 2;
    const auto continues = [&](I j, I p, const Candidate<I>& above) {
      // Marked columns take in no others, even where the rows would match.
      if (p >= first_marked) return j >= first_marked;
      // Mates share a supernode even if their rows differ or the parent has other children.
      if (vertices_.mate(tree_.vertex[j]) == tree_.vertex[p]) return true;
      // An only child with one row more than its parent's list has the same rows but for itself.
      // Under 3 columns with 4 rows below, that takes a count of 8.
      return children[p] == 1 && tree_.counts[j] == above.columns + above.below + 1;
    };
    // Parents have higher column numbers, so the supernode of `p` is known before `j` needs it.
    for (I j = n - 1; j >= 0; --j) {
      const I p = tree_.parent[j];
      I s = p < 0 ? -1 : result_.of_column[p];
      if (p < 0 || !continues(j, p, found_[s])) {
        found_[count_] = {.parent = s, .below = tree_.counts[j] - 1};
        s = count_++;
      }
      result_.of_column[j] = s;
      found_[s].columns += 1;
      found_[s].width += vertices_.width(tree_.vertex[j]);
      // Sums the real counts, so any padding from mates with different rows shows up as zeros when
      // merging is weighed.
      found_[s].entries += tree_.counts[j];
    }
    return true;
  }

  // From the leaves up; of the children, those with the most rows come first.
  bool merge_children() {
    Array<I> first_child, sibling, children;
    if (!first_child.take(ledger_, count_, -1) || !sibling.take(ledger_, count_) || !children.take(ledger_, count_))
      return false;
    // Children have higher numbers, so their own merging is finished. With marked columns,
    // candidate 0 holds them and takes in nobody.
    for (I s = count_ - 1; s >= (vertices_.marked ? 1 : 0); --s) {
      Candidate<I>& node = found_[s];
      // Must come before the merging below, which adds to `node.columns` what `descendants`
      // already includes.
      node.subtree = node.descendants + node.columns;
      I* end = children.data();
      for (I c = first_child[s]; c >= 0; c = sibling[c]) *end++ = c;
      if (end - children.data() > 1)
        std::sort(children.data(), end,
                  [&](I a, I b) { return std::pair(found_[b].below, a) < std::pair(found_[a].below, b); });
      for (const I c : std::span(children.data(), end)) {
        Candidate<I>& child = found_[c];
        // The node grows with each child it takes in, so later children are judged against the
        // larger supernode. Real entries are summed, so padding accepted earlier still counts.
        if (!worth_merging(child, node)) continue;
        child.merged = true;
        node.columns += child.columns;
        node.width += child.width;
        node.entries += child.entries;
      }
      if (node.parent < 0) continue;
      found_[node.parent].descendants += node.subtree;
      sibling[s] = std::exchange(first_child[node.parent], s);
    }
    return true;
  }

  bool number() {
    I left = std::count_if(found_.data(), found_.data() + count_, [](const auto& node) { return !node.merged; });
    result_.count = left;
    Array<I> number;
    if (!number.take(ledger_, count_) || !result_.parent.take(ledger_, left) || !result_.columns.take(ledger_, left) ||
        !result_.below.take(ledger_, left))
      return false;
    // Parents come first here and get the higher new numbers, which turns the order round. If
    // candidate 2 of 0 to 3 was merged into 1, the numbers are 2, 1, 1, 0.
    for (I s = 0; s < count_; ++s) {
      const Candidate<I>& node = found_[s];
      // A parent that was itself merged already has the number of the supernode that took it in.
      number[s] = node.merged ? number[node.parent] : --left;
      if (node.merged) continue;
      result_.parent[left] = node.parent < 0 ? -1 : number[node.parent];
      result_.columns[left] = node.columns;
      result_.below[left] = node.below;
    }
    // The columns of a merged supernode may be scattered until `renumber` makes them a run.
    for (I& s : result_.of_column) s = number[s];
    return true;
  }

  Ledger& ledger_;
  const Vertices<I>& vertices_;
  const ColumnTree<I>& tree_;
  Supernodes<I>& result_;
  Array<Candidate<I>> found_;
  I count_ = 0;
};

// The nodes of a forest in postorder, children and roots ascending.
template <class I>
bool postorder(Ledger& ledger, const I* parent, I count, I* sequence) {
  Array<I> size, end;  // of each subtree; of the room that is left in it
  if (!size.take(ledger, count, 1) || !end.take(ledger, count)) return false;
  // Children have lower numbers, so a size is complete when it is added to that of the parent.
  for (I s = 0; s < count; ++s)
    if (parent[s] >= 0) size[parent[s]] += size[s];
  I roots_end = count;
  // Each node takes the last place in the room left by its parent, and its subtree the places just
  // before. Later siblings are placed first and so end up further back. Parents 2, 2, -1 give the
  // sequence 0 1 2.
  for (I s = count - 1; s >= 0; --s) {
    I& room = parent[s] < 0 ? roots_end : end[parent[s]];
    end[s] = room - 1;
    sequence[end[s]] = s;
    room -= size[s];
  }
  return true;
}

}  // namespace

template <class I>
bool find_supernodes(Ledger& ledger, const Vertices<I>& vertices, const ColumnTree<I>& tree, Supernodes<I>& result) {
  return Finder<I>(ledger, vertices, tree, result).run();
}

template <class I>
bool renumber(Ledger& ledger, const I* old_order, const I* part_of, int64_t parts, Supernodes<I>& supernodes,
              I* part_first, I* new_order) {
  // The old record is replaced at the very end, so it stays whole if memory runs out.
  const Supernodes<I>& old = supernodes;
  const I count = old.count, n = old.of_column.size();
  Supernodes<I> fresh;
  Array<I> sequence, number, next;
  for (Array<I>* array : {&sequence, &number, &fresh.parent, &fresh.columns, &fresh.below})
    if (!array->take(ledger, count)) return false;
  // `next` serves first for parts and then for supernodes, so it takes the larger size.
  if (!next.take(ledger, std::max<int64_t>(count, parts)) || !fresh.of_column.take(ledger, n) ||
      !postorder(ledger, old.parent.data(), count, sequence.data()))
    return false;

  // A counting sort by part: supernodes in parts 0, 1, 0 give the starts 0, 2, 3.
  std::fill_n(part_first, parts + 1, 0);
  for (I s = 0; s < count; ++s) ++part_first[part_of[s] + 1];
  std::partial_sum(part_first, part_first + parts + 1, part_first);
  std::copy_n(part_first, parts, next.data());
  // Numbers are handed out in postorder, so each part keeps that order inside.
  for (const I s : sequence) number[s] = next[part_of[s]]++;
  for (I s = 0; s < count; ++s) {
    fresh.parent[number[s]] = old.parent[s] < 0 ? -1 : number[old.parent[s]];
    fresh.columns[number[s]] = old.columns[s];
    fresh.below[number[s]] = old.below[s];
  }

  // From here on, `next` holds the next free column of each supernode.
  std::exclusive_scan(fresh.columns.begin(), fresh.columns.end(), next.data(), I{0});
  for (I j = 0; j < n; ++j) {
    const I s = number[old.of_column[j]], column = next[s]++;
    new_order[column] = old_order[j];
    fresh.of_column[column] = s;
  }
  fresh.count = count;
  supernodes = std::move(fresh);
  return true;
}

// Subtrees are runs of columns, so sorting by the earliest neighbour follows the dissection of what lies below.
template <class I>
bool gather_columns(SolverData<I>& d, Graph<I> graph, const Vertices<I>& vertices, const Supernodes<I>& supernodes,
                    int64_t count) {
  constexpr int64_t least_columns = 8;
  struct Column {
    I earliest, place, vertex;
    bool operator<(const Column& other) const {
      return std::pair(earliest, place) < std::pair(other.earliest, other.place);
    }
  };
  Array<Range> wide;
  Array<Column> columns;
  // Wide supernodes have at least 8 columns each, so an eighth of the columns is room enough for
  // them.
  if (!wide.take(d, d.block_count / least_columns) || !columns.take(d, d.block_count)) return false;
  int64_t wide_count = 0;
  for (int64_t s = 0, first = 0; s < count; first += supernodes.columns[s++])
    if (supernodes.columns[s] >= least_columns) wide[wide_count++] = {first, supernodes.columns[s]};

  Chunks to_sort(wide_count, 16), to_move(wide_count, 16);
  run_team(threads_for(d.block_count, d.nthreads), [&](Team team) {
    to_sort.share([&](int64_t w) {
      for (I j = wide[w].first; j < wide[w].end(); ++j) {
        // Starts at the column's own number, counted from 1 like `old_to_new`, so a column that
        // reaches nothing earlier keeps it.
        Column& c = columns[j] = {j + 1, j, d.new_to_old[j] - 1};
        for (const I neighbour : graph[c.vertex]) c.earliest = std::min(c.earliest, d.old_to_new[neighbour]);
        const I partner = vertices.partner ? vertices.partner[c.vertex] : -1;
        const I before = partner < 0 ? j : d.old_to_new[partner] - 1;
        // A partner matters only if it comes earlier in the same supernode. Its `earliest` is then
        // already set, as the loop ascends.
        if (before < wide[w].first || before >= j) continue;
        I& of_partner = columns[before].earliest;
        // Mates get the same value, so their places keep them side by side. Any other vertex gets
        // at least the value of its partner and can't be sorted before it: with 5 for the partner
        // and 3 of its own, it gets 5.
        if (vertices.mate(c.vertex) >= 0) c.earliest = of_partner = std::min(of_partner, c.earliest);
        else c.earliest = std::max(of_partner, c.earliest);
      }
      std::sort(columns.data() + wide[w].first, columns.data() + wide[w].end());
    });
    // Neighbours may lie in other supernodes, so `old_to_new` must not change until all threads
    // have finished reading it.
    team.barrier();
    to_move.share([&](int64_t w) {
      for (I j = wide[w].first; j < wide[w].end(); ++j) {
        d.new_to_old[j] = columns[j].vertex + 1;
        d.old_to_new[columns[j].vertex] = j + 1;
      }
    });
  });
  return true;
}

#define INSTANTIATE(b, I)                                                                                    \
  template bool find_supernodes(Ledger&, const Vertices<I>&, const ColumnTree<I>&, Supernodes<I>&);          \
  template bool gather_columns(SolverData<I>&, Graph<I>, const Vertices<I>&, const Supernodes<I>&, int64_t); \
  template bool renumber(Ledger&, const I*, const I*, int64_t, Supernodes<I>&, I*, I*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
