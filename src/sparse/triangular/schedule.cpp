// Deals colours to threads, and keeps of the graph between supernodes what a thread can't know by itself.
#include "sparse/triangular/schedule.h"

#include "common/work.h"

namespace ozr::sparse {
namespace {

using Wait = Schedule::Wait;

// For each supernode its thread, and that thread's count when it has finished it.
void note_finishes(const Schedule& schedule, const Index* supernode_at, bool back, Wait* finish) {
  for (int thread = 0; thread < schedule.threads; ++thread) {
    const Range list = schedule.tasks_of(thread);
    // With 3 tasks the counts are 1, 2, 3 going forward and 6, 5, 4 going back, since the last
    // task of the list is then finished first.
    for (int64_t k = 0; k < list.count; ++k)
      finish[supernode_at[list.first + k]] = {thread, back ? 2 * list.count - k : k + 1};
  }
}

// A wait is left out if this task, or an earlier one of its list, waits for a later count of the same thread.
template <class I>
bool find_waits(const Schedule& schedule, const NodeLists<I>& needs, const Index* supernode_at, bool back,
                Schedule::Waits& waits) {
  const int64_t ntasks = schedule.ntasks, threads = schedule.threads;
  // Each wait comes from at least one edge, and a task has at most one for each thread, so the
  // smaller of the two bounds has room for all.
  const WorkArray<Wait> finish(ntasks), found(std::min<int64_t>(needs.ptr[ntasks], ntasks * threads));
  const WorkArray<int64_t> awaited(threads), needed(threads);
  if (!finish || !found || !awaited || !needed || !waits.ptr.take(ntasks + 1, 0)) return false;
  note_finishes(schedule, supernode_at, back, finish.data());

  int64_t count = 0;
  for (int thread = 0; thread < threads; ++thread) {
    std::fill_n(awaited.data(), threads, 0);
    std::fill_n(needed.data(), threads, 0);
    const Range list = schedule.tasks_of(thread);
    for (int64_t k = 0; k < list.count; ++k) {
      for (const I node : needs.of(supernode_at[back ? list.end() - 1 - k : list.first + k]))
        needed[finish[node].thread] = std::max(needed[finish[node].thread], finish[node].steps);
      // Once count 5 of a thread is awaited, a need for 3 adds nothing, and one for 7 adds a wait.
      // Needs within the own list are met by its order.
      for (int64_t other = 0; other < threads; ++other)
        if (other != thread && needed[other] > awaited[other]) found[count++] = {other, awaited[other] = needed[other]};
      // Indexed by step, not by place in `tasks`: going back, entry k of a list belongs to the
      // k-th task from its end, which is how Walker reads it.
      waits.ptr[list.first + k + 1] = count;
    }
  }
  if (!waits.list.take(count)) return false;
  std::copy_n(found.data(), count, waits.list.data());
  return true;
}

}  // namespace

// Expects a fresh schedule, as nslices is counted up from its initial 0.
template <class I>
bool Schedule::build(const ColorStructure<I>& colors, int most_threads) {
  // A thread beyond the number of colours would have an empty list. Without colours one thread
  // remains.
  threads = static_cast<int>(std::clamp<int64_t>(colors.ncolors, 1, most_threads));
  ntasks = static_cast<Index>(colors.nsupernodes);
  const WorkArray<Index> supernode_at(ntasks);
  if (!supernode_at || !tasks.take(ntasks) || !by_rows.take(ntasks) || !thread_task_ptr.take(threads + 1)) return false;

  Index place = thread_task_ptr[0] = 0;
  for (int thread = 0; thread < threads; ++thread) {
    // With 5 colours and 2 threads, thread 0 gets 0, 2, 4 and thread 1 gets 1, 3. Supernodes thus
    // ascend within a list, and find_waits relies on that when it skips the own thread.
    for (int64_t color = thread; color < colors.ncolors; color += threads) {
      const Range members = colors.members(static_cast<I>(color));
      for (Index node = static_cast<Index>(members.first); node < members.end(); ++node, ++place) {
        const I first_row = colors.supernode_ptr[node], rows = colors.supernode_ptr[node + 1] - first_row;
        // Here nslices still counts the slices of earlier tasks only, which makes it the number of
        // this task's first slice.
        tasks[place] = {static_cast<Index>(first_row), static_cast<Index>(rows), nslices};
        nslices += static_cast<Index>(tasks[place].slices());
        supernode_at[place] = node;
        by_rows[node] = place;
      }
    }
    thread_task_ptr[thread + 1] = place;
  }
  // Waits are counted in steps of whole lists, so all lists must stand first. Going back, a task
  // waits for its successors instead.
  return find_waits(*this, colors.predecessors, supernode_at.data(), false, forward) &&
         find_waits(*this, colors.successors, supernode_at.data(), true, backward);
}

template bool Schedule::build(const ColorStructure<int32_t>&, int);
template bool Schedule::build(const ColorStructure<int64_t>&, int);

}  // namespace ozr::sparse
