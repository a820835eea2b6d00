// The factorization of a team out of core: branch after branch, as core/solver/store/branches.h describes.
// All threads pass the same barriers, also after a failure.
#pragma once

#include <array>
#include <span>

#include "common/road.h"
#include "common/work.h"
#include "solver/out_of_core/steps.h"

namespace ozr::solver::out_of_core {

template <class I, class T>
class ByBranches {
 public:
  explicit ByBranches(Factorization<I, T>& shared)
      : shared_(shared), job_(shared.job), control_(*job_.control), tables_(*control_.tables) {}

  void run() {
    if (!tails_ || !places_ || !targets_ || !window_ || !pieces_) {
      shared_.fail(OZR_SOLVER_NO_MEMORY);
      return;
    }
    run_team(job_.threads, [&](Team team) {
      Steps<I, T> steps(shared_, team.rank);
      const int64_t depth = control_.tree_depth;
      for (int64_t level = 0; level < control_.level_count; ++level) {
        const int64_t lowest = tables_.level_first_depth[level] - 1, end = tables_.level_first_depth[level + 1] - 1;
        for (int64_t step = int64_t{1} << lowest, leaf = step - 1; leaf < int64_t{1} << (depth - 1); leaf += step)
          branch(team, steps, {leaf * depth + lowest, end - lowest});
      }
    });
  }

 private:
  struct Node {
    Range supernodes;
    Room<T> room;
    bool factored_here;
  };
  // Neighbouring panels are written together, by whoever finishes the last of them.
  struct Piece {
    I first;       // for each supernode
    I end, to_do;  // for the first of a piece
  };
  static constexpr int64_t piece_size = (1 << 19) / sizeof(T);

  // `path` are the branch's places in the tables.
  void branch(Team team, Steps<I, T>& steps, Range path) {
    single(team, [&] { place_nodes(path); });
    const int64_t lowest = tables_.branch_path[path.first] - 1;
    if (const int64_t leaf = tables_.node_first_leaf[lowest] - 1; leaf >= 0) {
      const int64_t leaves = int64_t{1} << (tables_.node_subtree_depth[lowest] - 1);
      stream(team, steps, supernodes_of({leaf, leaves}));
      if (leaves > 2) stream(team, steps, supernodes_of({lowest - (leaves - 2), leaves - 2}));
    }
    for (int64_t d = 0; d < path.count; ++d) {
      const Node& node = nodes_[d];
      single(team, [&] { cut_into_pieces(node.supernodes); });
      deal(next_target_, node.supernodes.count, [&](int64_t place) {
        const int64_t k = node.supernodes.first + place;
        last_visit(steps, d, team.size > 1 ? tables_.order[k] - 1 : k);
      });
    }
  }

  // From the top down, so that a node stays where it is for the next branch that has it.
  void place_nodes(Range path) {
    node_count_ = path.count;
    window_start_ = 0;
    for (int64_t d = path.count - 1; d >= 0; --d) {
      const Range supernodes = supernodes_of({tables_.branch_path[path.first + d] - 1, 1});
      nodes_[d] = {supernodes, job_.buffer + window_start_, tables_.branch_factor_flag[path.first + d] == 1};
      window_start_ += job_.factor.l_start(supernodes.end()) - job_.factor.l_start(supernodes.first);
    }
    if (window_start_ > control_.buffer_size) shared_.fail_in_store(threaded::no_room);
  }

  // Lets these supernodes, which are in the file, update the branch.
  void stream(Team team, Steps<I, T>& steps, Range sources) {
    single(team, [&] { find_needs(sources); });
    for (;;) {
      single(team, [&] { plan_window(sources.end()); });
      if (window_count_ == 0) return;
      deal(next_source_, window_count_, [&](int64_t i) { steps.read_tail(window_[i], in_window(window_[i])); });
      team.barrier();
      deal(next_target_, target_count_, [&](int64_t i) {
        const int64_t k = targets_[i];
        const Range entries = shared_.entries(k, in_view_);
        if (entries.empty()) return;
        steps.visit(k, resident(k));
        steps.take_updates(entries, [&](int64_t source, int64_t) { return in_window(source); });
      });
    }
  }

  // Which of the branch's supernodes these update, and how many rows of each that takes.
  void find_needs(Range sources) {
    std::fill_n(&tails_[sources.first], sources.count, 0);
    target_count_ = 0;
    in_view_ = {sources.first, 0};
    for (const Node& node : std::span(nodes_.data(), node_count_))
      for (int64_t k = node.supernodes.first; k < node.supernodes.end(); ++k) {
        const Range entries = shared_.entries(k, sources);
        if (!entries.empty()) targets_[target_count_++] = k;
        for (int64_t e = entries.first; e < entries.end(); ++e) {
          I& tail = tails_[job_.updates.source(e)];
          tail = std::max<I>(tail, job_.updates.tail(e));
        }
      }
    // The large ones first, so that the small ones even out the threads.
    std::sort(targets_.data(), targets_.data() + target_count_, [&](I a, I b) { return size_of(a) > size_of(b); });
  }

  // The next sources that are needed, as many as fit.
  void plan_window(int64_t end) {
    window_count_ = 0;
    if (shared_.error()) return;
    int64_t k = in_view_.end();
    for (int64_t place = window_start_; k < end; ++k) {
      if (!tails_[k]) continue;
      places_[k] = place;
      const Panel<I, T> cut = in_window(k);
      if ((place += cut.height * cut.width) > control_.buffer_size) break;
      window_[window_count_++] = k;
    }
    in_view_ = {in_view_.end(), k - in_view_.end()};
    if (window_count_ > 0) OZR_ROAD("solver.out_of_core.window");
    else if (k < end) shared_.fail_in_store(threaded::no_window);
  }

  void cut_into_pieces(Range supernodes) {
    for (int64_t first = supernodes.first, end; first < supernodes.end(); first = end) {
      end = std::clamp(run_that_fits(job_.factor, first, piece_size).end(), first + 1, supernodes.end());
      std::fill(&pieces_[first], pieces_.data() + end, Piece{I(first), I(end), I(end - first)});
    }
  }

  // Takes the updates of the branch's own nodes up to this depth, and factors k if its node is due.
  void last_visit(Steps<I, T>& steps, int64_t depth, int64_t k) {
    steps.visit(k, resident(k));
    for (const Node& node : std::span(nodes_.data(), depth + 1))
      if (node.factored_here)
        steps.take_updates(shared_.entries(k, node.supernodes), [&](int64_t source, int64_t) {
          steps.wait_for(source);
          return panel_in_run(job_.factor, node.supernodes.first, node.room, source);
        });
    if (!nodes_[depth].factored_here || !steps.factor()) return;
    Piece& piece = pieces_[pieces_[k].first];
    if (std::atomic_ref(piece.to_do).fetch_sub(1, std::memory_order_acq_rel) > 1) return;
    const Panel<I, T> first = resident(piece.first);
    steps.write({piece.first, piece.end - piece.first}, {first.l, first.u});
  }

  Range supernodes_of(Range nodes) const {
    const int64_t first = job_.node_ranges[2 * nodes.first] - 1;
    return {first, job_.node_ranges[2 * nodes.end() - 1] - first};
  }
  int64_t size_of(int64_t k) const { return job_.factor.l_start(k + 1) - job_.factor.l_start(k); }
  Panel<I, T> resident(int64_t k) const {
    const Node* node = nodes_.data();
    while (k < node->supernodes.first || k >= node->supernodes.end()) ++node;
    return panel_in_run(job_.factor, node->supernodes.first, node->room, k);
  }
  Panel<I, T> in_window(int64_t k) const {
    return shared_.store().cut_to_tail(shared_.panel(k, job_.buffer + places_[k]), tails_[k]);
  }

  // One thread plans while the others wait, and dealing begins anew.
  template <class Plan>
  void single(Team team, Plan&& plan) {
    team.barrier();
    if (team.master()) {
      plan();
      next_source_ = next_target_ = 0;
    }
    team.barrier();
  }
  template <class Body>
  void deal(std::atomic<int64_t>& next, int64_t count, Body&& body) {
    for (int64_t i; !shared_.error() && (i = next.fetch_add(1, std::memory_order_relaxed)) < count;) body(i);
  }

  Factorization<I, T>& shared_;
  const FactorJob<I, T>& job_;
  const threaded::OocControl<I, T>& control_;
  const BranchTables<I>& tables_;
  const int64_t count_ = job_.factor.supernode_count;

  std::array<Node, 64> nodes_;  // of the branch, the lowest first
  int64_t node_count_ = 0;
  int64_t window_start_ = 0;  // in the buffers
  Range in_view_;             // all needed sources among these are in the window
  const WorkArray<I> tails_{count_}, window_{count_}, targets_{count_};
  int64_t window_count_ = 0, target_count_ = 0;
  const WorkArray<int64_t> places_{count_};
  const WorkArray<Piece> pieces_{count_};
  alignas(64) std::atomic<int64_t> next_source_{0}, next_target_{0};
};

}  // namespace ozr::solver::out_of_core
