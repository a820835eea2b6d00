// Runs a factorization by column panels on all threads of a region.
//
// The work of every such factorization is the same graph: a panel receives the factored panels on its left in their
// order, then it is factored itself. A factorization brings two operations, which the members of a crew call together:
//
//   struct Work {
//     // Applies a factored panel to others. The moment decides how many these are, but the kernels give the same bits:
//     // see core/blas/free_cuts.h.
//     void update(const Crew& crew, int64_t source, Range targets);
//     // Factors a panel that has received everything; false stops the whole run.
//     bool factor(const Crew& crew, int64_t panel);
//   };
//
//   PanelGraph graph(panels, lead);      // before the region; test it, and go the serial road without memory
//   run_team(threads, [&](Team team) {
//     graph.run(team, work);             // every thread calls it; any granted team size is right
//     team.barrier();                    // only then are all panels final
//   });
//
// Work memory of a crew: one part a thread, the crew takes the part of thread `crew.first`.
//
// The first `lead` threads are one crew, which goes ahead and factors the panels, since everybody waits for those.
// The other threads work alone. No two crews write the same panel at the same time, and what a crew wrote is visible
// to whoever gets a task that depends on it.
#pragma once

#include <atomic>

#include "common/team.h"
#include "common/work.h"
#include "core/blas/free_cuts.h"
#include "core/lapack/panels.h"
#include "core/lapack/threads.h"
#include "lapack/crew.h"

namespace ozr::lapack {

// Threads for a graph that does so many operations. All wait for the first panel, and now and then for later ones.
template <class T>
int64_t threads_for_graph(double operations, const Panels& panels, double late, int64_t most) {
  const double alone = microseconds_for<T>(operations, 57'000);
  const double waiting = 0.2 + 1.0 * panels.width / panels.factored;
  return threads_for(alone, {.late = late + waiting * alone, .regions = 3}, most);
}

class PanelGraph {
 public:
  PanelGraph(const Panels& panels, int64_t lead);
  explicit operator bool() const { return static_cast<bool>(states_); }
  bool stopped() const { return stopped_.load(std::memory_order_relaxed); }

  template <class Work>
  void run(Team team, Work& work) {
    const int lead = std::min(lead_, team.size);
    const Crew crew = team.rank < lead ? Crew{team.rank, lead, &lead_meeting_} : Crew{0, 1, nullptr, team.rank};
    Task own, &task = team.rank < lead ? lead_task_ : own;
    for (;;) {
      if (crew.leads()) task = wait_for_task(team.rank == 0, crew.size, team.size - lead + 1);
      crew.barrier();
      if (task.targets.empty()) return;
      if (task.source >= 0) {
        const core::FreeCuts cuts;
        work.update(crew, task.source, task.targets);
      }
      if (task.factor) {
        crew.barrier();
        if (!work.factor(crew, task.targets.first)) stop();
      }
      crew.barrier();
      if (crew.leads()) commit(task);
    }
  }

 private:
  struct Task {
    int64_t source = -1;  // none for the first panel
    Range targets;        // none: the run is over
    bool factor = false;
  };
  struct State {
    int64_t received = 0;  // so many factored panels were applied
    bool held = false;     // by a crew
  };

  Task wait_for_task(bool leading, int64_t crew, int64_t crews);
  bool take(Task& task, bool leading, int64_t crew, int64_t crews);
  void hold(const Task& task);
  void commit(const Task& task);
  void stop() { stopped_.store(true, std::memory_order_relaxed); }
  // So many factored panels can be applied to the target by now. A panel receives the last one when it is factored.
  int64_t available(int64_t target) const {
    return std::min({next_, to_factor_, target < to_factor_ ? std::max<int64_t>(target - 1, 0) : target});
  }

  Panels panels_;
  int lead_;
  int64_t count_, to_factor_;
  WorkArray<State> states_;

  int32_t lock_ = 0;  // guards what follows, and the states
  int64_t next_ = 0;  // the first panel that is not factored yet
  int64_t unfinished_;
  std::atomic<int64_t> changes_{0};
  std::atomic<bool> stopped_{false};

  Task lead_task_;
  ozr_barrier lead_meeting_;
};

}  // namespace ozr::lapack
