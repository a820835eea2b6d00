// Nested dissection by a group of running threads. The master bisects, with the others as its crew; then the lower
// half of the group takes part 1 and the upper half part 0, down to single threads.
#include "solver/ordering/dissection.h"

namespace ozr::solver::ordering {
namespace {

// All threads meet both barriers, whatever fails.
template <class I>
void order_halves(const Dissection<I>& job, ozr_barrier* barriers, int index, const nd_task_record<I>& task,
                  std::atomic<bool>& failed) {
  const int size = task.crew.size(), half = size / 2;
  ozr_barrier_wait(barriers, index, size);
  if (task.halves) {
    const Side side = index < half ? part1 : part0;
    nd_task_record<I>& child = task.children[side];
    if (half > 1 && task.halves->graph[side].n > leaf_vertices)
      dissect_in_group(job, barriers + (side == part1 ? 1 : size), index % half, child, failed);
    else if (index % half == 0 && !order_half<I>(job, *child.control, *task.halves, side, 1, 1)) failed = true;
  }
  ozr_barrier_wait(barriers, index, size);
}

}  // namespace

template <class I>
void dissect_in_group(const Dissection<I>& job, ozr_barrier* barriers, int index, nd_task_record<I>& task,
                      std::atomic<bool>& failed) {
  if (index != 0) {
    task.crew.help();
    return order_halves(job, barriers, index, task, failed);
  }

  Halves<I> halves;
  OwnedControl copy;
  metis_ctrl& control = *task.control;
  control.crew = &task.crew;
  const bool halved = halve(job, control, *task.graph, task.place, halves) && copy.take(control, halves.graph[part0]);
  control.crew = nullptr;
  task.crew.dismiss();

  const int half = task.crew.size() / 2;
  nd_task_record<I> children[] = {nd_task_record<I>(half), nd_task_record<I>(half)};
  if (halved) {
    for (const Side side : {part0, part1}) {
      children[side].control = side == part0 ? &copy : &control;
      children[side].graph = &halves.graph[side];
      children[side].place = halves.place[side];
    }
    task.halves = &halves;
    task.children = children;
  } else {
    failed = true;
  }
  order_halves(job, barriers, index, task, failed);
  task.halves = nullptr;
  task.children = nullptr;
}

#define INSTANTIATE(b, I) \
  template void dissect_in_group(const Dissection<I>&, ozr_barrier*, int, nd_task_record<I>&, std::atomic<bool>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver::ordering
