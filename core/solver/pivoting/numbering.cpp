// The places that rows and columns have in a solve. Which pivots a front has is known only after the factorization.
#include <limits>

#include "core/solver/pivoting/factors.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::solver::pivoting {
namespace {

// Numbers the rows, or the columns, as the fronts list them: `rest_of` gives the part of a front's list that is not its
// pivots. Until all tasks have their places, number k of a task's own rest is written as -1 - k.
template <class I>
class Numberer {
 public:
  using RestOf = Callback<std::span<I>(int64_t front)>;
  // `result.place` must already hold the pivot place of each item, even of those eliminated in
  // later tasks: number() compares it with the pivots of the current task.
  Numberer(const Plan<I>& plan, const I* first_pivot, int64_t threads, Pool& memory, RestOf rest_of,
           Numbering<I>& result)
      : plan_(plan),
        tree_(plan.tree),
        first_pivot_(first_pivot),
        threads_(threads),
        memory_(memory),
        rest_of_(rest_of),
        result_(result) {}

  // One pass up the tree gives each task a numbering of its own rest; place_rests() then turns
  // these into places in one long vector. The fronts of a task have to come in order and with the
  // same space, and its child tasks have to be done, since begin() reads what they left.
  bool run() {
    const Objects<Space> spaces(threads_);
    if (!spaces || !left_.take(tree_.count)) return false;
    std::atomic<bool> failed{false};
    const auto visit = [&](I f, const Board& board) {
      const int64_t t = plan_.task_of[f];
      Space& space = spaces[board.owner()];
      // After a failure the remaining visits do nothing, because a task that failed has left no
      // items for its parent to read.
      if (failed || (f == tree_.tasks[t].first && !begin(t, space))) {
        failed = true;
        return;
      }
      for (I& item : rest_of_(f)) item = number(t, item, space);
      if (f == tree_.tasks[t].end - 1 && !end(t, space)) failed = true;
    };
    if (!walk_up(tree_, threads_, visit) || failed) return false;
    for (int64_t rank = 0; rank < threads_; ++rank) memory_.adopt(spaces[rank].memory);
    return place_rests();
  }

 private:
  // The alignment keeps the counters of different threads off each other's cache lines.
  struct alignas(128) Space {
    Array<I> place;  // of each item in the current task's rest; -1 elsewhere
    Array<I> rest;
    I count = 0;
    Pool memory;
  };
  // What a task leaves: the items of B, then where its parent has them.
  struct Left {
    I* items;
    I count;
  };

  // An item that is eliminated within the task keeps its pivot place. Any other gets the next free
  // number of the rest when it is first met, and the same one again in later fronts of the task,
  // so no item is in the rest twice.
  I number(int64_t t, I item, Space& space) const {
    const I pivot = result_.place[item];
    if (pivot >= first_pivot_[tree_.tasks[t].first] && pivot < first_pivot_[tree_.tasks[t].end]) return pivot;
    I& place = space.place[item];
    if (place < 0) space.rest[place = space.count++] = item;
    return -1 - place;
  }
  bool begin(int64_t t, Space& space) const {
    if (!space.place && (!space.place.take(plan_.order, -1) || !space.rest.take(plan_.order))) return false;
    // Each child's items are rewritten in place as numbers of this task. That may happen only
    // once, since afterwards they are no longer items of B.
    for (I c = plan_.first_child_task[t]; c >= 0; c = plan_.sibling_task[c])
      for (I& item : std::span(left_[c].items, left_[c].count)) item = number(t, item, space);
    return true;
  }
  bool end(int64_t t, Space& space) const {
    left_[t].count = space.count;
    if (!space.memory.take(left_[t].items, space.count)) return false;
    std::copy_n(space.rest.data(), space.count, left_[t].items);
    // Only the entries that this task has set are cleared, so the cost follows the size of its
    // rest and not the order of the matrix. It also brings the count back to 0 for the next task.
    for (; space.count > 0; --space.count) space.place[space.rest[space.count - 1]] = -1;
    return true;
  }

  bool place_rests() const {
    if (!result_.rest_start.take(tree_.count + 1)) return false;
    int64_t length = plan_.order;
    // The rests lie behind the pivots, task after task. With order 10 and rests of 3 and 2 items
    // the starts are 10 and 13, and the length is 15. Number 1 of the second rest, written as -2,
    // becomes 13 - 1 + 2 = 14.
    for (int64_t t = 0; t < tree_.count; length += left_[t++].count) result_.rest_start[t] = length;
    result_.rest_start[tree_.count] = length;
    // The lists store places plus 1, so the length itself must fit in I, too.
    if (length >= std::numeric_limits<I>::max() || !result_.rest_place.take(length - plan_.order)) return false;
    result_.order = plan_.order;
    result_.tasks = tree_.count;
    const auto final_place = [&](int64_t t, I place) { return place < 0 ? result_.rest_start[t] - 1 - place : place; };
    for_blocks(threads_, tree_.count, [&](int64_t t) {
      for (I f = tree_.tasks[t].first; f < tree_.tasks[t].end; ++f)
        for (I& item : rest_of_(f)) item = final_place(t, item) + 1;
      I* place = &result_.rest_place[result_.rest_start[t] - plan_.order];
      // These numbers are relative to the parent, hence its start and not that of t.
      for (const I item : std::span(left_[t].items, left_[t].count))
        *place++ = final_place(tree_.tasks[t].parent, item);
    });
    return true;
  }

  const Plan<I>& plan_;
  const fronts::Tree& tree_;
  const I* const first_pivot_;
  const int64_t threads_;
  Pool& memory_;
  const RestOf rest_of_;
  Numbering<I>& result_;
  Array<Left> left_;
};

}  // namespace

// Pivot k of front f has place first_pivot[f] + k: after a front with 3 pivots, pivot 1 of the
// next has place 4. All pivots get their places before the rests are numbered.
template <class I, class T>
bool number(const Plan<I>& plan, int64_t threads, Factors<I, T>& factors) {
  Array<I>& first = factors.first_pivot;
  if (!first.take(plan.front_count + 1) || !factors.rows.place.take(plan.order) ||
      !factors.columns.place.take(plan.order))
    return false;
  first[0] = 0;
  factors.tallest = 0;
  for (int64_t f = 0; f < plan.front_count; ++f) {
    const FrontFactor<I, T>& front = factors.fronts[f];
    for (I k = 0; k < front.pivots; ++k) {
      factors.rows.place[front.row_list[k]] = first[f] + k;
      factors.columns.place[front.column_list[k]] = first[f] + k;
    }
    first[f + 1] = first[f] + front.pivots;
    factors.tallest = std::max<int64_t>({factors.tallest, front.rows, front.columns});
  }
  const auto rest_rows = [&](int64_t f) {
    const FrontFactor<I, T>& front = factors.fronts[f];
    return std::span(front.row_list + front.pivots, front.rest_rows());
  };
  const auto rest_columns = [&](int64_t f) {
    const FrontFactor<I, T>& front = factors.fronts[f];
    return std::span(front.column_list + front.pivots, front.rest_columns());
  };
  return Numberer<I>(plan, first.data(), threads, factors.memory, rest_rows, factors.rows).run() &&
         Numberer<I>(plan, first.data(), threads, factors.memory, rest_columns, factors.columns).run();
}

#define INSTANTIATE(I, T) template bool number(const Plan<I>&, int64_t, Factors<I, T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
