// Refinement of a separator. A pass moves vertices of the separator to one side, and their neighbours on the other side
// take their place. It goes on through moves that don't pay, and keeps the best beginning of them.
#include <algorithm>
#include <limits>

#include "cluster/ordering/level.h"

namespace ozr::cluster::dissection {
namespace {

// The heavier side's share of both.
constexpr double worst_balance = 0.58;

// The vertices that may move: those of positive gain in the order of their coming, then those of none, then the best.
class Candidates {
 public:
  Candidates(int64_t n, const Sides& where) : gain(n), where_(where), state_(n) {}

  void file(int64_t v) {
    if (gain[v] >= 0) return refile(v);
    file_as_loss(v);
  }
  void file_as_loss(int64_t v) {
    losses_.push_back(v);
    state_[v] = loss;
    least_loss_ = std::max(least_loss_, gain[v]);
  }
  // After its gain has risen.
  void refile(int64_t v) {
    if (gain[v] < 0) least_loss_ = std::max(least_loss_, gain[v]);
    else if (const State state = gain[v] > 0 ? win : even; std::exchange(state_[v], state) != state)
      (state == win ? wins_ : evens_).push_back(v);
  }

  // -1 if there is none.
  int64_t next() {
    if (next_win_ < wins_.size()) return wins_[next_win_++];
    while (next_even_ < evens_.size())
      if (const int64_t v = evens_[next_even_++]; state_[v] == even) return v;
    const auto gone = [&](int64_t v) { return where_[v] != separator || state_[v] != loss; };
    int64_t best = -1;
    size_t stale = 0;
    for (const int64_t v : losses_) {
      if (gone(v)) ++stale;
      else if (best < 0 || gain[v] > gain[best]) best = v;
      if (best >= 0 && gain[best] >= least_loss_) break;
    }
    if (8 * stale > losses_.size()) std::erase_if(losses_, gone);
    least_loss_ = best < 0 ? none : gain[best];
    return best;
  }

  Numbers gain;  // by how much the separator gets lighter

 private:
  enum State : int8_t { loss, even, win };
  static constexpr int64_t none = std::numeric_limits<int64_t>::min();
  const Sides& where_;
  List<State> state_;
  Numbers wins_, evens_, losses_;
  size_t next_win_ = 0, next_even_ = 0;
  int64_t least_loss_ = none;
};

struct Moves {
  Side to;
  Numbers vertices{};
  int64_t gain = 0;

  void apply(const Level& graph, Sides& where) const {
    for (const int64_t v : vertices) {
      where[v] = to;
      for (const int64_t u : graph[v])
        if (where[u] != to) where[u] = separator;
    }
  }
};

// `to` is the side that receives; `separator` stands for the lighter one.
Moves nd_refine_separator(const Level& graph, bool finest, Sides where, Side to, int64_t limit) {
  int64_t weight[3] = {};
  for (int64_t v = 0; v < graph.size(); ++v) weight[where[v]] += graph.weight(v);
  if (to == separator) to = weight[lower] > weight[upper] ? upper : lower;
  const Side from = opposite(to);
  const auto balance = [&] {
    const int64_t both = weight[lower] + weight[upper];
    return both > 0 ? static_cast<double>(std::max(weight[lower], weight[upper])) / both : 1.0;
  };
  const auto gain_against = [&](int64_t v, Side side) {
    int64_t gain = graph.weight(v);
    for (const int64_t u : graph[v]) gain -= where[u] == side ? graph.weight(u) : 0;
    return gain;
  };

  Candidates candidates(graph.size(), where);
  for (int64_t v = 0; v < graph.size(); ++v) {
    if (where[v] != separator) continue;
    // One that does as well on the other side is left to the pass in that direction.
    const int64_t gain = candidates.gain[v] = gain_against(v, from);
    if (gain > 0 || gain > gain_against(v, to)) candidates.file(v);
  }

  Moves moves{to};
  double now = 0, best_balance = balance();
  int64_t best_weight = weight[separator], gain_sum = 0;
  size_t kept = 0;
  for (int64_t v; std::ssize(moves.vertices) <= limit && (v = candidates.next()) >= 0;) {
    const int64_t gain = candidates.gain[v];
    if (now > worst_balance && now > best_balance && gain <= 0) break;
    const auto shift = [&](int64_t u, Side old, Side side) {
      weight[old] -= graph.weight(u), weight[side] += graph.weight(u);
    };
    where[v] = to;
    shift(v, separator, to);
    moves.vertices.push_back(v);
    gain_sum += gain;
    for (const int64_t u : graph[v])
      if (where[u] == from) where[u] = entering, shift(u, from, separator);
    now = balance();
    if ((weight[separator] < best_weight && now < worst_balance) ||
        (weight[separator] <= best_weight && now < best_balance))
      best_balance = now, best_weight = weight[separator], kept = moves.vertices.size(), moves.gain = gain_sum;

    // On the finest graph, what comes in for a move that paid stays where it is.
    if (gain > 0 && finest) continue;
    for (const int64_t u : graph[v]) {
      if (where[u] != entering) continue;
      candidates.gain[u] = gain_against(u, from);
      for (const int64_t x : graph[u])
        if (where[x] == separator) candidates.gain[x] += graph.weight(u), candidates.refile(x);
    }
    for (const int64_t u : graph[v])
      if (where[u] == entering) where[u] = separator, candidates.file(u);
  }
  moves.vertices.resize(kept);
  return moves;
}

}  // namespace

void refine_separator(const Level& graph, bool finest, Sides& where) {
  int64_t limit = graph.size() / 6;
  const Moves down = nd_refine_separator(graph, finest, where, lower, limit);
  const Moves up = nd_refine_separator(graph, finest, where, upper, limit);
  (down.gain >= up.gain ? down : up).apply(graph, where);
  if (limit == 1) return;
  for (int pass = 0; pass < 2; ++pass) {
    const Moves moves = nd_refine_separator(graph, finest, where, separator, limit);
    moves.apply(graph, where);
    limit = std::max<int64_t>(moves.vertices.size(), 1);
  }
}

}  // namespace ozr::cluster::dissection
