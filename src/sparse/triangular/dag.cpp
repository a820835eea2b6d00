// Solves, sweeps and products along a schedule.
#include "sparse/triangular/dag.h"

#include <numeric>

namespace ozr::sparse {

template <class T, class I>
auto DagMatrix<T, I>::build(const Matrix<T, I>& a, const ColorStructure<I>& colors, int threads, bool wide_vectors)
    -> Owned<DagMatrix> {
  auto dag = make<DagMatrix>();
  if (!dag || !dag->schedule_.build(colors, threads)) return nullptr;
  const bool wide = wide_vectors && std::is_same_v<T, double>;
  if (wide) OZR_ROAD("sparse.dag.wide_layout");
  const SortedPattern<I> pattern(a);
  if (!dag->lower_.build(pattern, a.values, Side::lower, dag->schedule_, wide) ||
      !dag->upper_.build(pattern, a.values, Side::upper, dag->schedule_, wide) || !dag->backward_rhs_.take(a.rows) ||
      !dag->list_dots_.take(dag->schedule_.threads))
    return nullptr;
  dag->work_ = a.rows + a.nnz();
  return dag;
}

template <class T, class I>
bool DagMatrix<T, I>::team_pays() const {
  constexpr int64_t least_work = 100000;
  return work_ >= least_work || !ozr_serv_get_dynamic();
}

template <class T, class I>
void DagMatrix<T, I>::solve(Side side, split_esb::Substitution<T> call) const {
  schedule_.run(team_pays(), [&](const Walker<I>& walker) {
    if (side == Side::lower) walker.forward([&](Task<I> task) { substitute<Side::lower>(lower_.view(), task, call); });
    else walker.backward([&](Task<I> task) { substitute<Side::upper>(upper_.view(), task, call); });
  });
}

// The rows right of a task wait for it, so it still finds their old x: that product needs no pass of its own. Going
// back, the solve leaves U x in the product.
template <class T, class I>
void DagMatrix<T, I>::sweep(Sweep call) const {
  const auto lower = lower_.view(), upper = upper_.view();
  const split_esb::ForwardSweep<T> there{call.alpha, call.b, call.inv_diag, call.x, backward_rhs_.data()};
  const split_esb::Substitution<T> back{T(1), backward_rhs_.data(), call.inv_diag, call.x, call.product};
  const split_esb::Product<T> rest{
      .lower = true, .upper = false, .add = true, .diag = call.diag, .x = call.x, .y = call.product};
  schedule_.run(team_pays(), [&](const Walker<I>& walker) {
    walker.forward([&](Task<I> task) { sweep_forward(lower, upper, task, there); });
    walker.backward([&](Task<I> task) { substitute<Side::upper>(upper, task, back); });
    if (call.product) walker.afterwards([&](Task<I> task) { split_esb::multiply(lower, upper, task, rest); });
  });
}

template <class T, class I>
T DagMatrix<T, I>::multiply(split_esb::Product<T> call) const {
  const int lists = schedule_.threads;
  run_team(team_pays() ? std::min(lists, ozr_serv_get_max_threads()) : 1, [&](Team team) {
    for (int list = team.rank; list < lists; list += team.size) {
      const Range tasks = schedule_.tasks_of(list);
      T dot{};
      for (int64_t k = tasks.first; k < tasks.end(); ++k)
        dot += split_esb::multiply(lower_.view(), upper_.view(), schedule_.tasks[k], call);
      list_dots_[list] = dot;
    }
  });
  return std::accumulate(list_dots_.data(), list_dots_.data() + lists, T{});
}

#define INSTANTIATE(w, p, T, I) template class DagMatrix<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
