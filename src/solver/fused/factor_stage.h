// The factorization inside a fused driver's region: of everything, or of what the changed rows reach.
//
// A team that divides the domains takes these as the solves do; what lies above them, or with any other team all,
// is handed out by a counter. Threads wait only for the sources of their updates.
#pragma once

#include <optional>

#include "common/work.h"
#include "solver/factor/factorization.h"
#include "solver/fused/frame.h"
#include "solver/solve/sweeper.h"

namespace ozr::solver::fused {

template <class I, class T>
bool refactors_changes(const SolverData<I>& data, const FusedArguments<I, T>& a) {
  return a.params[OZR_SOLVER_REFACTOR_CHANGES] == 1 && data.factor->complete;
}

template <class I, class T>
class FactorStage {
 public:
  FactorStage(SolverData<I>& data, const FusedArguments<I, T>& a, const WorkBlock<I, T>& block)
      : data_(data),
        a_(a),
        in_part_(refactors_changes(data, a)),
        ready_(block.supernode_words()),
        counter_(block.counters()) {}

  // Before the region. False without memory; the old factor is untouched then.
  bool begin(Method method, int64_t threads) {
    const int64_t work_size = factor_work_size<T>(method, data_.widest, data_.tallest);
    const bool scales = data_.fused.scaling && a_.params[OZR_SOLVER_MATCHING] >= 1;
    if (!(work_ = WorkArray<T>(threads * work_size)) || !(index_maps_ = WorkArray<int64_t>(threads * data_.order)) ||
        !(order_above_ = WorkArray<I>(data_.supernode_count)) || (scales && !scale_values()) ||
        !data_.template take_factor<T>(data_.l_size() + entries(), data_.u_size()) ||
        !data_.factor->panel_counts.at_least(data_, data_.supernode_count))
      return false;
    FactorJob<I, T> job = factor_job_of<T>(data_, method, scales ? scaled_.data() : a_.values, *a_.tolerance);
    job.ready = ready_;
    job.threads = threads;
    job.work = {index_maps_.data(), work_.data()};
    job.work_size = work_size;
    job_.emplace(job);
    data_.factor->complete = false;
    std::fill_n(ready_, data_.supernode_count, in_part_);
    *counter_ = 0;
    const I first_above = data_.tree().above_domains().first + 1;
    std::copy_if(data_.supernode_order.data(), data_.supernode_order.data() + data_.supernode_count,
                 order_above_.data(), [&](I k) { return std::abs(k) >= first_above; });
    if (in_part_) OZR_ROAD("solver.fused.changes");
    return true;
  }

  // The team meets between this and run().
  void take_values(Team team) const {
    T* const saved = saved_values<T>(data_);
    if (!in_part_) {
      const Range mine = even_cuts(entries(), team.size, team.rank);
      std::copy_n(a_.values + mine.first, mine.count, saved + mine.first);
      return;
    }
    // A row may be listed twice, so all are compared before any is saved.
    for_changed_entries(team, [&](int64_t row, int64_t p) {
      if (a_.values[p] != saved[p]) mark(row, a_.ja[p] - a_.ia[0]);
    });
    team.barrier();
    for_changed_entries(team, [&](int64_t, int64_t p) { saved[p] = a_.values[p]; });
  }

  bool takes_domains(Team team) const { return fitting_team(data_.domains, team.size) == team.size; }

  // done(domain, its supernodes, k) follows each supernode of the thread's domains, while it is in the cache.
  template <class Done>
  void run(Team team, Done done) {
    typename Factorization<I, T>::Worker worker(*job_, team.rank);
    int64_t replaced = 0, flops = 0;
    const auto factor = [&](int64_t k) {
      if (std::atomic_ref(ready_[k]).load(std::memory_order_relaxed) || error()) return;
      worker.run(k);
      replaced += (data_.factor->panel_counts[k] = worker.take_counts()).replaced;
      flops += flops_of(k);
    };

    const bool by_domains = takes_domains(team);
    const Range domains = by_domains ? even_cuts(data_.domains, team.size, team.rank) : Range{};
    for (int64_t d = domains.first; d < domains.end(); ++d) {
      const Range run = data_.tree().node(d, 0);
      for (int64_t k = run.first; k < run.end(); ++k) {
        factor(k);
        if (!error()) done(d, run, k);
      }
    }
    const I* const order = by_domains ? order_above_.data() : data_.supernode_order.data();
    const int64_t count = by_domains ? data_.tree().above_domains().count : data_.supernode_count;
    for (int64_t place; ozr_qbx_get_jpanel(1, &place, counter_), place < count;) factor(std::abs(order[place]) - 1);

    std::atomic_ref(a_.params[OZR_SOLVER_REPLACED_PIVOTS]) += replaced;
    flops_ += flops;
  }

  I error() const { return job_->error(); }
  int64_t flops() const { return flops_; }

  // After the region.
  void finish() {
    Factor<I>& factor = *data_.factor;
    if (job_->finish(factor.counts)) return;  // none yet: run() keeps them by panel
    factor.complete = true;
    for (const PivotCounts& counts : factor.panel_counts) factor.counts += counts;
  }

 private:
  int64_t entries() const { return a_.ia[data_.order] - a_.ia[0]; }

  template <class Visit>
  void for_entries_of(int64_t row, Visit&& visit) const {
    for (int64_t p = a_.ia[row] - a_.ia[0]; p < a_.ia[row + 1] - a_.ia[0]; ++p) visit(row, p);
  }
  template <class Visit>
  void for_changed_entries(Team team, Visit visit) const {
    const Range mine = even_cuts(a_.changes[0], team.size, team.rank);
    for (int64_t c = mine.first; c < mine.end(); ++c) for_entries_of(a_.changes[1 + 2 * c], visit);
  }

  bool scale_values() {
    if (!(scaled_ = WorkArray<T>(entries()))) return false;
    const double *of_column = data_.fused.scaling, *of_row = of_column + data_.order;
    for (int64_t i = 0; i < data_.order; ++i)
      for_entries_of(
          i, [&](int64_t, int64_t p) { scaled_[p] = a_.values[p] * of_row[i] * of_column[a_.ja[p] - a_.ia[0]]; });
    return true;
  }

  // The supernode of an entry and its ancestors are to be factored again. Whoever marks one goes on to its parent.
  void mark(int64_t row, int64_t column) const {
    if (data_.fused.row_perm) row = data_.fused.row_iperm[row] - 1;
    I k = data_.column_supernode[std::min(data_.old_to_new[row], data_.old_to_new[column]) - 1];
    for (; k != 0; k = data_.super_parent[k - 1]) {
      const std::atomic_ref ready(ready_[k - 1]);
      if (!ready.load(std::memory_order_relaxed)) return;
      ready.store(0, std::memory_order_relaxed);
    }
  }

  // Of the elimination of its columns, wherever their updates land.
  int64_t flops_of(int64_t k) const {
    const int64_t w = job_->factor.width(k), m = job_->factor.height(k) - w;
    return (w * m * (w + m) + w * w * w / 3 + w) * (job_->method().has_u() ? 2 : 1) * (is_complex<T> ? 4 : 1);
  }

  SolverData<I>& data_;
  const FusedArguments<I, T>& a_;
  const bool in_part_;
  I* const ready_;
  int64_t* const counter_;
  WorkArray<T> work_, scaled_;
  WorkArray<int64_t> index_maps_;
  WorkArray<I> order_above_;  // the supernodes above the domains, as they are handed out
  std::optional<Factorization<I, T>> job_;
  std::atomic<int64_t> flops_ = 0;
};

}  // namespace ozr::solver::fused
