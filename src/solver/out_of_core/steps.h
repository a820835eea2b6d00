// The work on one supernode out of core, whichever road brings its panels into memory.
//
// The forward sweep that rides on a factorization looks left, like the updates: a supernode takes what its sources owe
// its rows while it has their tails at hand. So it needs no lock, and its sums don't depend on the threads.
#pragma once

#include <atomic>
#include <mutex>

#include "common/team.h"
#include "core/solver/progress.h"
#include "solver/out_of_core/jobs.h"

namespace ozr::solver::out_of_core {

// What the threads of one factorization share.
template <class I, class T>
class Factorization {
 public:
  // The last unit of work is the end: until then less than 100 % is reported.
  explicit Factorization(const FactorJob<I, T>& job) : job(job), progress(job.total_work + 1, job.prints) {}

  // The first failure stands. After it every step does nothing, and nobody waits any longer.
  bool fail(int64_t code) {
    int64_t none = 0;
    return error_.compare_exchange_strong(none, code);
  }
  void fail_in_store(threaded::OocError code) {
    if (fail(code)) job.control->error = OZR_SOLVER_FILE_ERROR;
  }
  int64_t error() const { return error_.load(std::memory_order_relaxed); }

  PanelStore<I, T>& store() const { return *job.control->store; }
  Panel<I, T> panel(int64_t k, Room<T> room) const { return job.factor.panel_at(k, room.l, room.u); }

  // The entries of k's update list whose sources are among these.
  Range entries(int64_t k, Range sources) const {
    const I* const list = job.updates.update_source;
    const Range all = job.updates.entries(k);
    const I* const first = std::upper_bound(list + all.first, list + all.end(), sources.first);
    return {first - list, std::upper_bound(first, list + all.end(), sources.end()) - first};
  }

  const FactorJob<I, T>& job;
  Progress progress;
  PivotCounts counts;

 private:
  alignas(64) std::atomic<int64_t> error_{0};
};

enum State : int64_t { untouched, loaded, factored };

// One thread's steps.
template <class I, class T>
class Steps {
 public:
  Steps(Factorization<I, T>& shared, int rank)
      : shared_(shared),
        job_(shared.job),
        reports_(rank == 0),
        work_{job_.index_maps + rank * job_.input.map.block_count, job_.work + rank * job_.work_size},
        sweep_{job_.method, job_.op, work_.values} {}
  ~Steps() {
    std::lock_guard guard(named_lock<"solver.out_of_core.pivot_counts">());
    shared_.counts += counts_;
  }

  // Makes k the target of the following steps. The first visit loads the matrix.
  void visit(int64_t k, const Panel<I, T>& panel) {
    k_ = k;
    target_ = panel;
    if (state(k).exchange(loaded, std::memory_order_relaxed) == untouched)
      job_.input.load(job_.factor, k, panel, job_.input_diagonal);
    if (!job_.updates.entries(k).empty()) map_rows(panel.list, work_.index_map);
  }

  // source_of(supernode, tail) gives a factored panel with at least so many last rows, or fails the factorization.
  template <class SourceOf>
  void take_updates(Range entries, SourceOf&& source_of) const {
    for (int64_t e = entries.first; e < entries.end(); ++e) {
      const int64_t tail = job_.updates.tail(e);
      const Panel<I, T> source = source_of(job_.updates.source(e), tail);
      if (shared_.error()) return;
      update(job_.method, source, tail, target_, work_);
      if (job_.x) take_forward(source, tail);
    }
  }

  void wait_for(int64_t k) const {
    wait_until([&] { return state(k).load(std::memory_order_acquire) == factored || shared_.error(); });
  }

  // False if the target is not factored.
  bool factor() {
    if (shared_.error()) return false;
    if (const int64_t column = factor_panel(job_.method, job_.pivoting, target_, work_, counts_)) {
      shared_.fail(job_.input.new_to_old[target_.first + column - 1]);
      return false;
    }
    if (job_.x) forward_block(sweep_, target_, x());
    state(k_).store(factored, std::memory_order_release);
    shared_.store().keep_diagonal(target_);
    for (int64_t j = 0; job_.factor_diagonal && j < target_.width; ++j) {
      const T pivot = target_.l[j * (target_.height + 1)];
      job_.factor_diagonal[target_.first + j] = job_.squared_diagonal ? pivot * pivot : pivot;
    }
    shared_.progress.add(Progress::work_of(target_));
    if (reports_ && shared_.progress.report()) shared_.fail(OZR_SOLVER_STOPPED);
    return true;
  }

  void write(Range supernodes, Room<T> room) const {
    if (!shared_.error() && !shared_.store().write(supernodes, room)) shared_.fail_in_store(threaded::write_failed);
  }
  void read_tail(int64_t k, const Panel<I, T>& cut) const {
    if (!shared_.error() && !shared_.store().read_tail(k, cut)) shared_.fail_in_store(threaded::read_failed);
  }

 private:
  std::atomic_ref<int64_t> state(int64_t k) const { return std::atomic_ref(job_.state[k]); }
  Columns<T> x() const { return {job_.x, 1, job_.factor.order()}; }

  void take_forward(const Panel<I, T>& source, int64_t tail) const {
    const int64_t first = source.list.count - tail;
    const I* const rows = source.list.entries + first;
    const int64_t count = std::upper_bound(rows, rows + tail, target_.first + target_.width) - rows;
    forward_rows(sweep_, source, {first, count}, x(), x());
  }

  Factorization<I, T>& shared_;
  const FactorJob<I, T>& job_;
  const bool reports_;
  const FactorWork<T> work_;
  const Sweep<T> sweep_;
  PivotCounts counts_;
  int64_t k_ = 0;
  Panel<I, T> target_;
};

}  // namespace ozr::solver::out_of_core
