// Cuts the tree of supernodes for threads. A forest is halved again and again: its heaviest roots go to the node above
// the halves for as long as the better balance is worth more than the work that the halves lose.
//
// For the ranks of a cluster the work is that of the factorization, a half gets as much as it has ranks, and a node
// above the halves is shared, if poorly.
#include <bit>

#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I>
class Cutter {
 public:
  Cutter(const Supernodes<I>& supernodes, int64_t domains, int64_t ranks, I* node_of)
      : tree_(supernodes), domains_(domains), ranks_(ranks), node_of_(node_of) {}

  bool run(Ledger& ledger, int64_t at_root) {
    const I count = tree_.count;
    if (!children_.link(ledger, tree_.parent.data(), count) || !subtree_.take(ledger, count, 0) ||
        !roots_.take(ledger, count) || !lifted_.take(ledger, count))
      return false;
    for (I s = 0; s < count; ++s) {
      subtree_[s] += weight(s);
      if (tree_.parent[s] >= 0) subtree_[tree_.parent[s]] += subtree_[s];
      node_of_[s] = s < count - at_root ? -1 : 2 * domains_ - 2;
    }
    std::iota(roots_.begin(), roots_.end(), 0);
    cut(roots_.begin(), keep_roots(roots_.begin(), roots_.end()), 0, std::countr_zero<uint64_t>(domains_), ranks_);
    for (I s = count - 1; s >= 0; --s)
      if (node_of_[s] < 0) node_of_[s] = node_of_[tree_.parent[s]];
    return true;
  }

 private:
  // How fast the two halves and the node above them get through their work.
  struct Speeds {
    double side[2] = {1, 1}, above = 1;
  };

  // For threads the time of a solve with it: its entries, its list, and a price for coming to it at all.
  double weight(I s) const {
    const double columns = tree_.columns[s], below = tree_.below[s];
    if (ranks_) return columns * (columns * (columns / 3 + below + 30) + below * (below + 60)) + 2000;
    return columns * (columns / 2 + below) + 2 * (columns + below) + 50;
  }
  auto lighter() const {
    return [this](I a, I b) { return std::pair(subtree_[a], a) < std::pair(subtree_[b], b); };
  }
  I* keep_roots(I* begin, I* end) const {
    return std::remove_if(
        begin, end, [&](I s) { return node_of_[s] >= 0 || (tree_.parent[s] >= 0 && node_of_[tree_.parent[s]] < 0); });
  }

  // Each tree, the heaviest first, goes to the side that ends sooner: to(tree, side). Gives the time of the later side,
  // and leaves the roots a heap.
  template <class To>
  double deal(I* begin, I* end, const Speeds& speeds, To&& to) const {
    std::sort(begin, end, [&](I a, I b) { return lighter()(b, a); });
    double sides[2] = {};
    for (const I s : std::span(begin, end)) {
      const int side = sides[1] + subtree_[s] / speeds.side[1] < sides[0] + subtree_[s] / speeds.side[0];
      sides[side] += subtree_[s] / speeds.side[side];
      to(s, side);
    }
    return std::max(sides[0], sides[1]);
  }

  // Moves supernodes to `node`, and gives the new end of the roots.
  I* lift(I* begin, I* end, I node, const Speeds& speeds) {
    const double both = speeds.side[0] + speeds.side[1];
    constexpr double good_balance = 1.01;
    int deals_left = 64;
    double rest = 0, above = 0, best_time = INFINITY;
    for (const I s : std::span(begin, end)) rest += subtree_[s];
    std::make_heap(begin, end, lighter());
    I lifted = 0, best = 0;
    while (begin < end && deals_left > 0 && above + good_balance * rest / both < best_time) {
      double heavier = subtree_[*begin] / speeds.side[0];
      if (heavier < rest / both) {
        heavier = deal(begin, end, speeds, [](I, int) {});
        --deals_left;
      }
      if (above + heavier < best_time) {
        best_time = above + heavier;
        best = lifted;
      }
      std::pop_heap(begin, end--, lighter());
      const I s = lifted_[lifted++] = *end;
      above += weight(s) / speeds.above;
      rest -= weight(s);
      for (I c = children_.first[s]; c >= 0; c = children_.next[c]) {
        *end++ = c;
        std::push_heap(begin, end, lighter());
      }
    }
    for (I k = 0; k < best; ++k) node_of_[lifted_[k]] = node;
    return keep_roots(begin, std::copy(lifted_.data() + best, lifted_.data() + lifted, end));
  }

  // What lies behind `end` is free.
  void cut(I* begin, I* end, int64_t domain, int level, int64_t ranks) {
    if (level == 0 || ranks == 1) {
      for (const I s : std::span(begin, end)) node_of_[s] = domain;
      return;
    }
    const int64_t second = ranks / 2, first = ranks - second;
    const Speeds speeds = ranks ? Speeds{{1.0 * first, 1.0 * second}, 0.6 + 0.4 * ranks} : Speeds{};
    end = lift(begin, end, node_number(domains_, domain, level), speeds);
    I *middle = begin, *second_end = lifted_.data();
    deal(begin, end, speeds, [&](I s, int side) { *(side ? second_end : middle)++ = s; });
    std::copy(lifted_.data(), second_end, middle);
    cut(middle, end, domain + (int64_t{1} << (level - 1)), level - 1, second);
    cut(begin, middle, domain, level - 1, first);
  }

  const Supernodes<I>& tree_;
  const int64_t domains_, ranks_;
  I* const node_of_;
  Children<I> children_;
  Array<double> subtree_;  // weights
  Array<I> roots_, lifted_;
};

}  // namespace

template <class I>
bool cut_tree(Ledger& ledger, const Supernodes<I>& supernodes, int64_t at_root, int64_t domains, int64_t ranks,
              I* node_of) {
  return Cutter<I>(supernodes, domains, ranks, node_of).run(ledger, at_root);
}

template <class I>
bool make_tree_table(SolverData<I>& data, const I* node_first) {
  const int64_t domains = data.domains, levels = data.tree().levels();
  if (!data.tree_words.take(data, TreeTable<I>::by_thread + 2 * domains * levels)) return false;
  I* word = data.tree_words.data();
  const auto put = [&](I first, I end) {
    *word++ = first + 1;
    *word++ = end;
  };
  const auto put_node = [&](int64_t node) { put(node_first[node], node_first[node + 1]); };
  if (domains == 1) {
    put(0, data.supernode_count - 1);
    put(data.supernode_count - 1, data.supernode_count);
  } else {
    for (int64_t node = 0; node < 2 * domains - 1; ++node) {
      if (node == domains) put(node_first[domains], data.supernode_count);
      put_node(node);
    }
  }
  word = data.tree_words.data() + TreeTable<I>::by_thread;
  for (int64_t domain = 0; domain < domains; ++domain)
    for (int level = 0; level < levels; ++level) put_node(node_number(domains, domain, level));
  return true;
}

#define INSTANTIATE(b, I)                                                               \
  template bool cut_tree(Ledger&, const Supernodes<I>&, int64_t, int64_t, int64_t, I*); \
  template bool make_tree_table(SolverData<I>&, const I*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
