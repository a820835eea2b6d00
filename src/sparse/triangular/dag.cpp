// Solves, sweeps and products along a schedule.
#include "sparse/triangular/dag.h"

#include <numeric>

#include "common/work.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {

// The schedule moves in first, since both halves cut their slices along its tasks and let its
// threads fill them. Null also if the halves' pointers can't count the entries.
template <class T>
template <class I>
auto DagMatrix<T>::build(const Matrix<T, I>& a, Schedule schedule) -> Owned<DagMatrix> {
  auto dag = make<DagMatrix>();
  if (!dag) return nullptr;
  dag->schedule_ = std::move(schedule);
  const SortedPattern<I> pattern(a);
  if (!dag->lower_.build(pattern, a.values, Side::lower, dag->schedule_) ||
      !dag->upper_.build(pattern, a.values, Side::upper, dag->schedule_))
    return nullptr;
  dag->rows_ = a.rows;
  dag->work_ = a.rows + a.nnz();
  return dag;
}

// With UPPER the lower half takes its values from the upper side, as its mirror image; with LOWER
// it is the reverse; with FULL each half reads its own side. If only the second call fails, the
// lower half has new values and the upper one old values.
template <class T>
template <class I>
bool DagMatrix<T>::renew(const Matrix<T, I>& a) {
  const SortedPattern<I> pattern(a);
  return lower_.renew(pattern, a.values, Side::lower, fill == OZR_SPARSE_UPPER ? Side::upper : Side::lower,
                      schedule_) &&
         upper_.renew(pattern, a.values, Side::upper, fill == OZR_SPARSE_LOWER ? Side::lower : Side::upper, schedule_);
}

template <class T>
bool DagMatrix<T>::team_pays(int64_t work, int64_t threads) {
  // Without dynamic threads a team always pays. Otherwise less work than this stays on one thread;
  // 200000 itself counts as 100 in the unit of worth_a_team.
  constexpr int64_t least_work = 200000;
  if (!ozr_serv_get_dynamic()) return true;
  return work >= least_work && core::worth_a_team(5e-4 * static_cast<double>(work), threads);
}

template <class T>
void DagMatrix<T>::solve(Side side, split_esb::Substitution<T> call) const {
  schedule_.run(team_pays(), [&](const Walker& walker) {
    if (side == Side::lower) walker.forward([&](Task task) { substitute<Side::lower>(lower_.view(), task, call); });
    else walker.backward([&](Task task) { substitute<Side::upper>(upper_.view(), task, call); });
  });
}

// The rows right of a task wait for it, so it still finds their old x: that product needs no pass of its own. Going
// back, the solve leaves U x in the product.
template <class T>
bool DagMatrix<T>::sweep(Sweep call) const {
  // Carries what the forward pass leaves for each row to the backward pass, which takes it as its
  // right-hand side with factor 1.
  const WorkArray<T> backward_rhs(rows_);
  if (!backward_rhs) return false;
  const auto lower = lower_.view(), upper = upper_.view();
  const split_esb::ForwardSweep<T> there{call.alpha, call.b, call.inv_diag, call.x, backward_rhs.data()};
  const split_esb::Substitution<T> back{T(1), backward_rhs.data(), call.inv_diag, call.x, call.product};
  const split_esb::Product<T> rest{
      .lower = true, .upper = false, .add = true, .diag = call.diag, .x = call.x, .y = call.product};
  schedule_.run(team_pays(), [&](const Walker& walker) {
    walker.forward([&](Task task) { sweep_forward(lower, upper, task, there); });
    walker.backward([&](Task task) { substitute<Side::upper>(upper, task, back); });
    // L x needs the new x of earlier rows, which going back reaches last, so these products wait
    // for all threads. They add to the U x already there.
    if (call.product) walker.afterwards([&](Task task) { split_esb::multiply(lower, upper, task, rest); });
  });
  return true;
}

template <class T>
bool DagMatrix<T>::multiply(split_esb::Product<T> call, T* dot) const {
  const int lists = schedule_.threads;
  const WorkArray<Sum<T>> dots(lists);
  if (!dots) return false;
  // Rows of a product don't wait for each other, so fewer threads than lists will do: with 4
  // lists, rank 1 of 2 takes lists 1 and 3.
  run_team(team_pays() ? std::min(lists, ozr_serv_get_max_threads()) : 1, [&](Team team) {
    for (int list = team.rank; list < lists; list += team.size) {
      const Range tasks = schedule_.tasks_of(list);
      Sum<T> sum = 0;
      for (int64_t k = tasks.first; k < tasks.end(); ++k)
        sum += split_esb::multiply(lower_.view(), upper_.view(), schedule_.tasks[k], call);
      // One sum for each list, added up in list order below, so the dot doesn't depend on how many
      // threads ran.
      dots[list] = sum;
    }
  });
  if (dot) *dot = static_cast<T>(std::accumulate(dots.data(), dots.data() + lists, Sum<T>(0)));
  return true;
}

#define INSTANTIATE(p, T) template class DagMatrix<T>;
OZR_FOR_ELEMENTS(INSTANTIATE)
#define INSTANTIATE_BUILD(w, p, T, I)                                              \
  template Owned<DagMatrix<T>> DagMatrix<T>::build(const Matrix<T, I>&, Schedule); \
  template bool DagMatrix<T>::renew(const Matrix<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE_BUILD)

}  // namespace ozr::sparse
