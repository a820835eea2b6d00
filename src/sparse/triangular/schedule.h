// The static schedule of threaded solves and sweeps. Colours are dealt to the threads in turn; their supernodes are
// the tasks. A thread runs its list from the front for a lower triangle, from the back for an upper one.
//
//   schedule.run(work, [&](const Walker& walker) { walker.forward(on_task); walker.backward(on_task); });
//
// Lists are run in order, so one counter a thread says all that it has finished: a task waits for at most one count of
// each other thread, and needs no barrier, not even between the two directions.
#pragma once

#include <atomic>

#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "ozr/serv.h"
#include "sparse/triangular/colors.h"

namespace ozr::sparse {

using split_esb::Index;
using split_esb::Task;

class Walker;

struct Schedule {
  // Steps of a thread with m tasks: 1 to m going forward, m + 1 to 2m going back.
  struct Wait {
    int64_t thread, steps;
  };
  struct Waits {
    Array<int64_t> ptr;  // by the order in which the threads, one after the other, meet their tasks
    Array<Wait> list;
  };
  struct alignas(128) Progress {
    std::atomic<int64_t> steps;
  };

  int threads = 0;
  Index ntasks = 0, nslices = 0;
  Array<Task> tasks;  // thread by thread; slices are numbered in the same order
  Array<Index> thread_task_ptr;
  Array<Index> by_rows;  // the places in `tasks`, by ascending rows
  Waits forward, backward;

  // Of at most 2^31 rows. False without memory.
  template <class I>
  [[nodiscard]] bool build(const ColorStructure<I>& colors, int most_threads);

  Range tasks_of(int64_t thread) const {
    return {thread_task_ptr[thread], thread_task_ptr[thread + 1] - thread_task_ptr[thread]};
  }

  // The lists wait for each other, so only the team they were made for can run them. In any other, one thread runs
  // all tasks.
  template <class Body>
  void run(bool team_pays, Body body) const;
};

// One thread's part in a run of a schedule.
class Walker {
 public:
  using Progress = Schedule::Progress;
  Walker(const Schedule& schedule, Team team, Progress* progress)
      : schedule_(schedule), team_(team), progress_(progress) {}

  // Each task after those that hold its columns left of the diagonal, and before those that hold the others.
  template <class Work>
  void forward(Work work) const {
    walk(false, work);
  }
  template <class Work>
  void backward(Work work) const {
    walk(true, work);
  }
  // Each task once all threads have come here, in no order.
  template <class Work>
  void afterwards(Work work) const {
    team_.barrier();
    const Range mine = team_.size == 1 ? Range{0, schedule_.ntasks} : schedule_.tasks_of(team_.rank);
    for (int64_t k = mine.first; k < mine.end(); ++k) work(schedule_.tasks[k]);
  }

 private:
  static constexpr int remembered = 32;

  template <class Work>
  void walk(bool back, Work& work) const {
    const Schedule& s = schedule_;
    if (team_.size == 1) {
      for (Index k = 0; k < s.ntasks; ++k) work(s.tasks[s.by_rows[back ? s.ntasks - 1 - k : k]]);
      return;
    }
    const auto& waits = back ? s.backward : s.forward;
    const Range mine = s.tasks_of(team_.rank);
    Schedule::Wait seen[remembered]{};  // spares looks at lines that other cores keep writing
    for (int64_t k = 0; k < mine.count; ++k) {
      for (int64_t w = waits.ptr[mine.first + k]; w < waits.ptr[mine.first + k + 1]; ++w) {
        const auto [thread, steps] = waits.list[w];
        auto& known = seen[thread % remembered];
        if (thread == known.thread && steps <= known.steps) continue;
        const auto& counter = progress_[thread].steps;
        known.thread = thread;
        wait_until([&, steps = steps] { return (known.steps = counter.load(std::memory_order_acquire)) >= steps; });
      }
      work(s.tasks[back ? mine.end() - 1 - k : mine.first + k]);
      progress_[team_.rank].steps.store((back ? mine.count : 0) + k + 1, std::memory_order_release);
    }
  }

  const Schedule& schedule_;
  Team team_;
  Progress* progress_;  // of all threads
};

template <class Body>
void Schedule::run(bool team_pays, Body body) const {
  const bool allowed = team_pays && threads > 1 && threads <= ozr_serv_get_max_threads();
  const WorkArray<Progress> progress = allowed ? WorkArray<Progress>(threads) : WorkArray<Progress>();
  const bool together = static_cast<bool>(progress);
  if (together) std::uninitialized_value_construct_n(progress.data(), threads);
  const int granted = run_team(together ? threads : 1, [&](Team team) {
    if (team.size == threads) body(Walker(*this, team, progress.data()));
    else if (team.master()) body(Walker(*this, Team{}, nullptr));
  });
  if (together && granted == threads) OZR_ROAD("sparse.dag.team");
  else OZR_ROAD("sparse.dag.alone");
}

}  // namespace ozr::sparse
