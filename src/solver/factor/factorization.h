// What the threads of one factorization share, and the work of one of them on one supernode. A driver only says who
// takes which supernode when: a thread waits for the sources of its updates, so these must have been taken before.
#pragma once

#include <atomic>
#include <mutex>

#include "common/road.h"
#include "common/team.h"
#include "core/solver/data.h"
#include "core/solver/progress.h"
#include "core/solver/threaded/factor.h"
#include "solver/factor/input.h"

namespace ozr::solver {

template <class I, class T>
class Factorization {
 public:
  class Worker;

  // From the arguments of any of the drivers.
  template <class Arguments>
  explicit Factorization(const Arguments& a)
      : updates_{a.update_list_start, a.update_source, a.update_row_count},
        update_count_(a.update_count),
        pivoting_{*a.fct_tolerance},
        ready_(a.ready_count),
        index_maps_(a.thread_index_map),
        work_(a.thread_work),
        work_size_(int64_t{*a.thread_work_size} * *a.block_size * *a.block_size),
        progress_(*a.total_work, *a.msglvl != 0) {
    const Method method = threaded::method_in<T>(a);
    factor = threaded::view_in<I, T>(a, method, a.column_pivots, a.column_fct_info);
    const bool scaled = *a.factor_kind == threaded::indefinite_factor && *a.scaling_on >= 1;
    input_ = {
        .method = method,
        .map = {*a.n, a.map_column_start, a.map_factor_pos, a.map_input_pos, a.u_map_column_start, a.u_map_factor_pos},
        .values = a.values,
        .blocks_by_rows = a.ready_count[0] != 0,
        .scale_factors = scaled ? a.scale_factors : nullptr,
        .col_index = a.col_index,
        .map_input_row = a.map_input_row,
        .new_to_old = a.new_to_old};
    if constexpr (requires { a.block_first; }) {
      OZR_ROAD("solver.factor.vbsr");
      input_.vbsr_input_value_start = a.vbsr_input_value_start;
    } else if (*a.block_size > 1) {
      OZR_ROAD("solver.factor.bsr");
    }
    std::fill_n(ready_, factor.supernode_count, 0);
  }

  // From a record whose values are scalars. `ready` is the caller's to set; `work` has a share for each thread.
  Factorization(const SolverData<I>& d, Method method, const T* values, real_t<T> tolerance, I* ready,
                const FactorWork<T>& work, int64_t work_size, bool prints_progress = false)
      : factor(d.template view<T>()),
        input_{.method = method,
               .map = {d.block_count, d.map_column_start.data(), d.map_factor_pos.data(), d.map_input_pos.data(),
                       d.u_map_column_start.data(), d.u_map_factor_pos.data()},
               .values = values,
               .new_to_old = d.new_to_old.data()},
        updates_(d.updates()),
        update_count_(d.update_count.data()),
        pivoting_{tolerance},
        ready_(ready),
        index_maps_(work.index_map),
        work_(work.values),
        work_size_(work_size),
        progress_(d.total_work, prints_progress) {}

  // After the region: hands out the counts and the error, which is positive where the matrix is not definite.
  I finish(PivotCounts& counts) {
    progress_.finish(!error_);
    counts = counts_;
    return error_;
  }
  template <class Arguments>
  I finish(const Arguments& a) {
    PivotCounts counts;
    const I error = finish(counts);
    *a.replaced_pivots = counts.replaced;
    *a.positive_pivots = counts.positive;
    *a.negative_pivots = counts.negative;
    a.ready_count[0] = threaded::GrowthWord::of(counts.growth);
    return *a.error = error;
  }

  void fail(I error) {
    I none = 0;
    error_.compare_exchange_strong(none, error);
  }
  bool failed() const { return error() != 0; }

  Method method() const { return input_.method; }
  I error() const { return error_.load(std::memory_order_relaxed); }

  FactorView<I, T> factor;
  T* input_diagonal = nullptr;  // the two are written unless they are null
  T* factor_diagonal = nullptr;

 private:
  Input<I, T> input_;
  const UpdateLists<I> updates_;
  const I* const update_count_;
  const Pivoting<T> pivoting_;
  I* const ready_;
  int64_t* const index_maps_;
  T* const work_;
  const int64_t work_size_;
  std::atomic<I> error_{0};
  PivotCounts counts_;
  Progress progress_;
};

// After a failure every step does nothing, and nobody waits any longer.
template <class I, class T>
class Factorization<I, T>::Worker {
 public:
  Worker(Factorization& shared, int rank)
      : shared_(shared),
        reports_(rank == 0),
        work_{shared.index_maps_ + rank * shared.input_.map.block_count, shared.work_ + rank * shared.work_size_} {}
  ~Worker() {
    std::lock_guard guard(named_lock<"solver.statistics">());
    shared_.counts_ += counts_;
  }

  // Those of the panels since the last call, which then don't reach the shared sum.
  PivotCounts take_counts() { return std::exchange(counts_, {}); }

  // The whole work on a supernode.
  void run(int64_t k) {
    const Panel<I, T> panel = shared_.factor.panel(k);
    load(k, panel);
    update(k, panel, {0, k});
    factor(k, panel);
    count(panel);
  }

  void load(int64_t k, const Panel<I, T>& panel) const {
    if (!shared_.failed() && shared_.input_.map.map_column_start)
      shared_.input_.load(shared_.factor, k, panel, shared_.input_diagonal);
  }

  // Takes the updates of these supernodes only.
  void update(int64_t k, const Panel<I, T>& panel, Range sources) const {
    update(k, panel, sources, [&](int64_t source) { return shared_.factor.panel(source); });
  }
  template <class PanelOf>
  void update(int64_t k, const Panel<I, T>& panel, Range sources, PanelOf panel_of) const {
    if (!shared_.update_count_[k]) return;
    map_rows(panel.list, work_.index_map);
    const Range entries = shared_.updates_.entries(k);
    for (int64_t e = entries.first; e < entries.end(); ++e) {
      const int64_t source = shared_.updates_.source(e);
      if (source < sources.first || source >= sources.end()) continue;
      const std::atomic_ref ready(shared_.ready_[source]);
      wait_until([&] { return ready.load(std::memory_order_acquire) || shared_.failed(); });
      if (shared_.failed()) return;
      solver::update(shared_.method(), panel_of(source), shared_.updates_.tail(e), panel, work_);
    }
  }

  void factor(int64_t k, const Panel<I, T>& panel) {
    if (shared_.failed()) return;
    if (const int64_t column = factor_panel(shared_.method(), shared_.pivoting_, panel, work_, counts_)) {
      int64_t place = 0;
      while (panel.list.rows(place).end() < panel.first + column) ++place;
      return shared_.fail(shared_.input_.new_to_old[panel.list.block(place)]);
    }
    std::atomic_ref(shared_.ready_[k]).store(1, std::memory_order_release);
    if (!shared_.factor_diagonal) return;
    for (int64_t j = 0; j < panel.width; ++j) {
      const T pivot = panel.l[j * (panel.height + 1)];
      shared_.factor_diagonal[panel.first + j] = shared_.method().kind == Kind::cholesky ? pivot * pivot : pivot;
    }
  }

  void count(const Panel<I, T>& panel) {
    if (shared_.failed()) return;
    shared_.progress_.add(Progress::work_of(panel));
    if (reports_ && shared_.progress_.report()) shared_.fail(OZR_SOLVER_STOPPED);
  }

 private:
  Factorization& shared_;
  const bool reports_;
  const FactorWork<T> work_;
  PivotCounts counts_;
};

}  // namespace ozr::solver
