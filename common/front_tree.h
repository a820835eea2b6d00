// Walks of a team over the tree of fronts of a multifrontal factorization.
//
// The tree is cut into tasks: small subtrees at the bottom, single fronts above them. On the way up, threads take the
// bottom tasks one at a time, and whoever finishes the last child of a front goes on with that front: nobody waits for
// a child. A thread that finds no task left helps with the loops that the others share out.
#pragma once

#include <algorithm>
#include <atomic>
#include <span>

#include "common/array.h"
#include "common/team.h"

namespace ozr::fronts {

struct Task {
  int64_t first, end;  // fronts
  int64_t parent;      // a task, or -1
  int64_t children;    // tasks
};

struct Tree {
  int64_t count = 0;
  Array<Task> tasks;  // children come before their parents
};

// Cuts a forest of fronts in postorder; `work` says what each costs. Small siblings go together. False without memory.
template <class ParentOf>
[[nodiscard]] bool cut_tree(int64_t count, ParentOf parent_of, const double* work, double least_tasks, Tree& tree) {
  struct Subtree {
    double work = 0;
    int64_t fronts = 0;
  };
  Array<Subtree> subtrees;
  Array<Task> tasks;  // their parents are fronts at first
  if (!subtrees.take(count, {}) || !tasks.take(count)) return false;
  double total = 0;
  for (int64_t f = 0; f < count; ++f) {
    total += work[f];
    subtrees[f].work += work[f];
    subtrees[f].fronts += 1;
    if (const int64_t parent = parent_of(f); parent >= 0) {
      subtrees[parent].work += subtrees[f].work;
      subtrees[parent].fronts += subtrees[f].fronts;
    }
  }

  const double limit = total / least_tasks;
  int64_t found = 0;
  double last_work = 0;
  for (int64_t f = 0; f < count; ++f) {
    const int64_t parent = parent_of(f);
    const double subtree_work = subtrees[f].work;
    if (parent >= 0 && subtrees[parent].work <= limit) continue;
    if (found > 0 && tasks[found - 1].parent == parent && last_work + subtree_work <= limit) {
      tasks[found - 1].end = f + 1;
      last_work += subtree_work;
    } else {
      tasks[found++] = {subtree_work > limit ? f : f + 1 - subtrees[f].fronts, f + 1, parent, 0};
      last_work = subtree_work;
    }
  }

  if (!tree.tasks.take(found)) return false;
  tree.count = found;
  const std::span all(tree.tasks.data(), found);
  std::copy_n(tasks.data(), found, all.begin());
  for (Task& task : all) {
    if (task.parent < 0) continue;
    task.parent = std::ranges::lower_bound(all, task.parent, {}, &Task::first) - all.begin();
    ++all[task.parent].children;
  }
  return true;
}

// Where a thread offers the steps of a loop to idle ones.
class alignas(128) Board {
 public:
  explicit Board(int owner) : owner_(owner) {}
  int owner() const { return owner_; }

  // Returns when step(i, rank of the thread that runs it) is done for all i below count. They begin in order.
  void share(int64_t count, Callback<void(int64_t, int)> step) {
    if (count == 1) return step(0, owner_);
    step_ = &step;
    count_ = count;
    done_.store(0, std::memory_order_relaxed);
    left_.store(count, std::memory_order_release);
    while (help(owner_)) continue;
    wait_until([&] { return done_.load(std::memory_order_acquire) == count; });
  }

  // Runs one step, if one is to be had.
  bool help(int rank) {
    for (int64_t left = left_.load(std::memory_order_relaxed); left > 0;)
      if (left_.compare_exchange_weak(left, left - 1, std::memory_order_acquire, std::memory_order_relaxed)) {
        (*step_)(count_ - left, rank);  // the loop can't end, nor its fields change, before this step is done
        done_.fetch_add(1, std::memory_order_release);
        return true;
      }
    return false;
  }

 private:
  const int owner_;
  const Callback<void(int64_t, int)>* step_ = nullptr;
  int64_t count_ = 0;
  std::atomic<int64_t> left_{0}, done_{0};
};

using Visit = Callback<void(int64_t front, Board& of_the_thread)>;

// Visits every front after its children; retire(rank) once a thread will get no further front. False without memory,
// and then nothing was visited.
[[nodiscard]] inline bool walk_up(
    const Tree& tree, int64_t threads, Visit visit, Callback<void(int)> retire = [](int) {}) {
  Array<Board> boards;
  Array<int64_t> finished_children;
  if (!boards.take(threads) || !finished_children.take(tree.count, 0)) return false;
  for (int rank = 0; rank < threads; ++rank) new (&boards[rank]) Board(rank);
  std::atomic<int64_t> next{0}, unfinished{tree.count};

  const auto climb = [&](const Task* task, Board& board) {
    for (;; task = &tree.tasks[task->parent]) {
      for (int64_t front = task->first; front < task->end; ++front) visit(front, board);
      --unfinished;
      if (task->parent < 0) return;
      if (++std::atomic_ref(finished_children[task->parent]) < tree.tasks[task->parent].children) return;
    }
  };
  run_team(threads, [&](Team team) {
    for (int64_t t; (t = next++) < tree.count;)
      if (tree.tasks[t].children == 0) climb(&tree.tasks[t], boards[team.rank]);
    retire(team.rank);
    for (Waiter waiter; unfinished > 0; waiter.step())
      for (int k = 1; k < team.size; ++k)
        while (boards[(team.rank + k) % team.size].help(team.rank)) waiter = {};
  });
  return true;
}

// Visits every front after its parent. Only the bottom tasks run side by side; the
// caller takes the others, and idle threads help with the loops that it shares out. False without memory.
[[nodiscard]] inline bool walk_down(const Tree& tree, int64_t threads, Visit visit) {
  Array<Board> boards;
  if (!boards.take(threads)) return false;
  for (int rank = 0; rank < threads; ++rank) new (&boards[rank]) Board(rank);
  std::atomic<int64_t> next{0};
  std::atomic<bool> at_bottom{false};

  const auto descend = [&](const Task& task, Board& board) {
    for (int64_t front = task.end - 1; front >= task.first; --front) visit(front, board);
  };
  run_team(threads, [&](Team team) {
    Board& own = boards[team.rank];
    if (team.master()) {
      for (int64_t t = tree.count - 1; t >= 0; --t)
        if (tree.tasks[t].children > 0) descend(tree.tasks[t], own);
      at_bottom = true;
    }
    for (Waiter waiter; !at_bottom; waiter.step())
      while (boards[0].help(team.rank)) waiter = {};
    for (int64_t t; (t = next++) < tree.count;)
      if (tree.tasks[t].children == 0) descend(tree.tasks[t], own);
  });
  return true;
}

}  // namespace ozr::fronts
