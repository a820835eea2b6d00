// What the threads of one factorization share, and the work of one of them on one supernode. A schedule only says who
// takes which supernode when: a thread waits for the sources of its updates, so these must have been taken before.
#pragma once

#include <atomic>
#include <mutex>

#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/solver/data.h"
#include "core/solver/kernels/solve.h"
#include "core/solver/progress.h"
#include "core/solver/record/services.h"
#include "solver/factor/input.h"

namespace ozr::solver {

// The same for all schedules. The engines' drivers fill it from the record, the others from their arguments.
template <class I, class T>
struct FactorJob {
  FactorView<I, T> factor{};
  Input<I, T> input{};
  UpdateLists<I> updates{};
  Pivoting<T> pivoting{};
  I* ready = nullptr;  // one for each supernode: 1 once it is factored
  int64_t threads = 1;
  FactorWork<T> work{};  // a share for each thread
  int64_t work_size = 0;
  int64_t total_work = 0;  // for reports of progress
  bool prints = false;

  // Written unless they are null.
  T* input_diagonal = nullptr;
  T* factor_diagonal = nullptr;  // squared for Cholesky

  // One right side may go up on the way, unless x is null. Like the updates this looks left: a supernode takes what its
  // sources owe its rows while it has them at hand. So it needs no lock, and its sums don't depend on the threads.
  T* x = nullptr;
  Op op = Op::plain;
};

// Memory for the rest is the caller's to add.
template <class T, class I>
FactorJob<I, T> factor_job_of(const SolverData<I>& d, Method method, const T* values, real_t<T> tolerance) {
  return {.factor = d.template view<T>(),
          .input = {.method = method,
                    .map = {d.block_count, d.map_column_start.data(), d.map_factor_pos.data(), d.map_input_pos.data(),
                            d.u_map_column_start.data(), d.u_map_factor_pos.data()},
                    .values = values,
                    .blocks_by_rows = true,
                    .new_to_old = d.new_to_old.data()},
          .updates = d.updates(),
          .pivoting = {.tolerance = tolerance, .lost = static_cast<real_t<T>>(d.factor->lost)},
          .total_work = d.total_work};
}

template <class I, class T>
class Factorization {
 public:
  class Worker;

  explicit Factorization(const FactorJob<I, T>& job)
      : factor(job.factor), job_(job), progress_(job.total_work, job.prints) {
    if (factor.block_first) OZR_ROAD("solver.factor.vbsr");
    else if (factor.block_size > 1) OZR_ROAD("solver.factor.bsr");
    if (!enough_work()) fail(OZR_SOLVER_NO_MEMORY);
  }

  // After the region. Gives the error, which is positive where the matrix is not definite. The user can still stop it,
  // unless `when_stopped` is 0.
  I finish(PivotCounts& counts, I when_stopped = OZR_SOLVER_STOPPED) {
    if (when_stopped && !failed() && progress_.report_end()) fail(when_stopped);
    progress_.finish(!failed());
    counts = counts_;
    return error();
  }

  // Only the first failure counts, which this tells.
  bool fail(I error) {
    I none = 0;
    return error_.compare_exchange_strong(none, error);
  }
  bool failed() const { return error() != 0; }
  I error() const { return error_.load(std::memory_order_relaxed); }
  void add(int64_t work) { progress_.add(work); }
  // For one thread: tells the user, who may stop it all.
  void report(I when_stopped = OZR_SOLVER_STOPPED) {
    if (!failed() && progress_.report()) fail(when_stopped);
  }

  Method method() const { return job_.input.method; }
  const UpdateLists<I>& updates() const { return job_.updates; }
  // The entries of k's update list whose sources are among these.
  Range entries(int64_t k, Range sources) const {
    const I* const list = job_.updates.update_source;
    const Range all = job_.updates.entries(k);
    const I* const first = std::upper_bound(list + all.first, list + all.end(), sources.first);
    return {first - list, std::upper_bound(first, list + all.end(), sources.end()) - first};
  }

  FactorView<I, T> factor;  // out of core it moves along

 private:
  // A caller's work space may be as large as one update or one diagonal block, which is less than the kernels take.
  bool enough_work();

  FactorJob<I, T> job_;
  WorkArray<T> own_work_;
  std::atomic<I> error_{0};
  PivotCounts counts_;
  std::mutex counts_lock_;
  Progress progress_;
};

// After a failure every step does nothing, and nobody waits any longer.
template <class I, class T>
class Factorization<I, T>::Worker {
 public:
  Worker(Factorization& shared, int rank)
      : shared_(shared),
        job_(shared.job_),
        reports_(rank == 0),
        work_{job_.work.index_map + rank * job_.input.map.block_count, job_.work.values + rank * job_.work_size},
        sweep_{job_.input.method, job_.op, work_.values} {}
  ~Worker() {
    std::lock_guard guard(shared_.counts_lock_);
    shared_.counts_ += counts_;
  }

  // Those of the panels since the last call, which then don't reach the shared sum.
  PivotCounts take_counts() { return std::exchange(counts_, {}); }

  // The whole work on a supernode.
  void run(int64_t k);

  void load(int64_t k, const Panel<I, T>& panel) const;

  // Takes these entries of the panel's update list. panel_of(source) may be cut to the rows that the entry needs.
  void update(const Panel<I, T>& panel, Range entries) const;
  template <class PanelOf>
  void update(const Panel<I, T>& panel, Range entries, PanelOf panel_of) const {
    if (!entries.empty()) map_rows(panel.list, work_.index_map);
    for (int64_t e = entries.first; e < entries.end(); ++e) {
      const int64_t source = job_.updates.source(e), tail = job_.updates.tail(e);
      const std::atomic_ref ready(job_.ready[source]);
      wait_until([&] { return ready.load(std::memory_order_acquire) || shared_.failed(); });
      if (shared_.failed()) return;
      const Panel<I, T> from = panel_of(source);
      solver::update(job_.input.method, from, tail, panel, work_);
      if (job_.x) take_forward(from, tail, panel);
    }
  }

  void factor(int64_t k, const Panel<I, T>& panel);

  void count(const Panel<I, T>& panel);

 private:
  Columns<T> x() const { return {job_.x, 1, shared_.factor.order()}; }

  void take_forward(const Panel<I, T>& source, int64_t tail, const Panel<I, T>& target) const;

  Factorization& shared_;
  const FactorJob<I, T>& job_;
  const bool reports_;
  const FactorWork<T> work_;
  const Sweep<T> sweep_;
  PivotCounts counts_;
};

}  // namespace ozr::solver
