// Deals colours to threads, and keeps of the graph between supernodes what a thread can't know by itself.
#include "sparse/triangular/schedule.h"

#include <memory>
#include <numeric>

#include "common/work.h"

namespace ozr::sparse {
namespace {

// Where the supernodes went, and back.
template <class I>
struct Deal {
  const ColorStructure<I>& colors;
  const Schedule<I>& schedule;
  const I* supernode_at;

  int64_t owner(I node) const { return colors.supernode_color[node] % schedule.threads; }
  // The owner's count when it has finished this supernode.
  int64_t steps(I node, bool back) const {
    const Range list = schedule.tasks_of(owner(node));
    const int64_t k = schedule.by_rows[node] - list.first;
    return back ? 2 * list.count - k : k + 1;
  }
};

// Calls put(turn, wait) for all waits in one direction, in order. A wait is left out if a later count of the same
// thread is waited for by this task or an earlier one. `awaited` is scratch, two words a thread.
template <class I, class Put>
void for_each_wait(const Deal<I>& deal, bool back, int64_t* awaited, Put put) {
  const NodeLists<I>& needs = back ? deal.colors.successors : deal.colors.predecessors;
  const int threads = deal.schedule.threads;
  for (int thread = 0; thread < threads; ++thread) {
    std::fill_n(awaited, threads, 0);
    const Range list = deal.schedule.tasks_of(thread);
    for (int64_t k = 0; k < list.count; ++k) {
      const auto needed = needs.of(deal.supernode_at[back ? list.end() - 1 - k : list.first + k]);
      int64_t* const latest = awaited + threads;
      for (const I node : needed) latest[deal.owner(node)] = 0;
      for (const I node : needed) latest[deal.owner(node)] = std::max(latest[deal.owner(node)], deal.steps(node, back));
      for (const I node : needed) {
        const int64_t other = deal.owner(node);
        if (other == thread || latest[other] <= awaited[other]) continue;
        awaited[other] = latest[other];
        put(list.first + k, typename Schedule<I>::Wait{other, latest[other]});
      }
    }
  }
}

template <class I>
bool find_waits(const Deal<I>& deal, bool back, typename Schedule<I>::Waits& waits) {
  using Wait = typename Schedule<I>::Wait;
  const int64_t ntasks = deal.schedule.ntasks;
  const WorkArray<int64_t> scratch(2 * deal.schedule.threads);
  if (!scratch || !waits.ptr.take(ntasks + 1, 0)) return false;
  for_each_wait(deal, back, scratch.data(), [&](int64_t turn, Wait) { ++waits.ptr[turn + 1]; });
  std::partial_sum(waits.ptr.data(), waits.ptr.data() + ntasks + 1, waits.ptr.data());
  if (!waits.list.take(waits.ptr[ntasks])) return false;
  Wait* next = waits.list.data();
  for_each_wait(deal, back, scratch.data(), [&](int64_t, Wait wait) { *next++ = wait; });
  return true;
}

}  // namespace

template <class I>
bool Schedule<I>::build(const ColorStructure<I>& colors, int most_threads) {
  threads = static_cast<int>(std::clamp<int64_t>(colors.ncolors, 1, most_threads));
  ntasks = colors.nsupernodes;
  const WorkArray<I> supernode_at(ntasks);
  if (!supernode_at || !tasks.take(ntasks) || !by_rows.take(ntasks) || !thread_task_ptr.take(threads + 1) ||
      !progress.take(threads))
    return false;
  std::uninitialized_value_construct_n(progress.data(), threads);

  I place = thread_task_ptr[0] = 0;
  for (int thread = 0; thread < threads; ++thread) {
    for (int64_t color = thread; color < colors.ncolors; color += threads) {
      const Range members = colors.members(static_cast<I>(color));
      for (I node = static_cast<I>(members.first); node < members.end(); ++node, ++place) {
        const I first_row = colors.supernode_ptr[node];
        tasks[place] = {first_row, colors.supernode_ptr[node + 1] - first_row, nslices};
        nslices += static_cast<I>(tasks[place].slices());
        supernode_at[place] = node;
        by_rows[node] = place;
      }
    }
    thread_task_ptr[thread + 1] = place;
  }
  const Deal<I> deal{colors, *this, supernode_at.data()};
  return find_waits(deal, false, forward) && find_waits(deal, true, backward);
}

template struct Schedule<int32_t>;
template struct Schedule<int64_t>;

}  // namespace ozr::sparse
