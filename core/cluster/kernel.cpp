// What both kernels do alike: B in even ranges of rows, and the refinement on them.
#include "core/cluster/kernel.h"

#include "core/cluster/threaded/record.h"

namespace ozr::cluster {

// Of an array on rank 0 whose items for row i begin at start(i), each rank gets those of its rows and `more`.
template <class I, class T>
template <class V, class Start>
void Kernel<I, T>::scatter(const V* whole, Start start, int64_t more, V* own, int64_t own_count) const {
  constexpr int tag = 76;
  if (!comm_.root()) return comm_.receive(own, own_count, 0, tag);
  // The range of rank 0 starts at the first row, so its part is the front of the array.
  std::copy_n(whole, own_count, own);
  for (int rank = 1; rank < comm_.size(); ++rank) {
    const Range rows = rows_of_rank(data_, rank);
    comm_.send(whole + start(rows.first), start(rows.end()) - start(rows.first) + more, rank, tag);
  }
}

template <class I, class T>
bool Kernel<I, T>::deal_pattern() {
  solver::PatternData<I>& own = record_.pattern;
  if (own.ja) return true;
  // The other ranks need the order of the matrix before they can tell their rows.
  comm_.broadcast(&data_.order, 1);
  const Range rows = rows_of_rank(data_, comm_.rank());
  solver::Array<I> ia, ja;
  if (!take_on_all(data_, ia, rows.count + 1)) return false;
  // With one item more than rows, each rank also gets the end of its last row.
  scatter(data_.ia.data(), std::identity(), 1, ia.data(), ia.size());
  // Runs backwards because ia[0] is subtracted from all and must change last: 7, 9, 12 becomes 0,
  // 2, 5. Forwards, ia[0] would be 0 before the others used it.
  for (int64_t i = rows.count; i >= 0; --i) ia[i] -= ia[0];
  if (!take_on_all(data_, ja, ia[rows.count])) return false;
  scatter(
      data_.ja.data(), [&](int64_t row) { return data_.ia[row]; }, 0, ja.data(), ja.size());
  // Stored only when both arrays are complete, so a failed attempt leaves nothing that the test at
  // the top would take for a dealt pattern.
  own.ia = std::move(ia);
  own.ja = std::move(ja);
  return true;
}

template <class I, class T>
bool Kernel<I, T>::deal_values() {
  // The count comes from the rank's own pattern, so deal_pattern must have succeeded before.
  const int64_t count = record_.pattern.ja.size();
  if (!comm_.agree_on_success(record_.local_values.template take<T>(data_, count))) return false;
  const T* const values = comm_.root() ? data_.factor->values.template as<T>() : nullptr;
  scatter(
      values, [&](int64_t row) { return data_.ia[row]; }, 0, record_.local_values.template as<T>(), count);
  return true;
}

template <class I, class T>
void Kernel<I, T>::begin_solve(const Order& order) {
  data_.parameters[OZR_SOLVER_OPERATOR] = operator_code(static_cast<solver::Op>(order.op));
  data_.record.nrhs = order.count;
  data_.record.solve_stage = static_cast<solver::Stage>(order.stage);
  data_.record.partial = order.partial;
}

template <class I, class T>
int Kernel<I, T>::refine(int64_t factor, const solver::SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) {
  const Order order{Order::refinement, factor, call.nrhs, static_cast<int64_t>(call.op)};
  // Brings the other ranks from obey into run_refinement, where all go on together.
  announce(order);
  data_.parameters[OZR_SOLVER_REFINEMENT] = most_steps;
  data_.parameters[OZR_SOLVER_STEPS_TAKEN] = 0;
  data_.record.rhs = const_cast<T*>(call.b);
  data_.record.solution = call.x;
  const int error = run_refinement(order);
  steps_taken += data_.parameters[OZR_SOLVER_STEPS_TAKEN];
  return error;
}

template <class I, class T>
int Kernel<I, T>::run_refinement(const Order& order) {
  // Kept for solving, which is called without arguments and needs the factor, the operator and the
  // count.
  refining_ = order;
  begin_solve(order);
  // Only rank 0 was told the number of steps.
  comm_.broadcast(data_.parameters + OZR_SOLVER_REFINEMENT, 1);
  const int error = deal_pattern() && deal_values() ? threaded::record::refine<T>(data_) : int{OZR_SOLVER_NO_MEMORY};
  // The next refinement may be for another factor, so the values are dealt anew each time.
  record_.local_values.release();
  return error;
}

// One solve within the refinement, on all ranks. Rank 0's solve announces its step, and the others
// take one order and serve it. So solve must announce exactly one order, or the ranks fall out of
// step.
template <class I, class T>
int Kernel<I, T>::solving() {
  if (comm_.root())
    return comm_.agree(
        solve(refining_.factor, {static_cast<solver::Op>(refining_.op), solver::Stage::all, refining_.count,
                                 static_cast<T*>(data_.record.rhs), static_cast<T*>(data_.record.solution)}));
  Order order;
  order.broadcast(comm_);
  serve(order);
  return comm_.agree(OZR_SOLVER_SUCCESS);
}

#define INSTANTIATE(I, T) template class Kernel<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::cluster
