// How the cluster solver is put together. Rank 0 runs the solver of one machine, with its checks, matching, scales and
// refinement; where that would call an engine it calls a Kernel. The other ranks wait for orders meanwhile: the kernel
// on rank 0 announces a step, theirs serve it, and the step itself is collective.
#pragma once

#include "core/cluster/record/rank_record.h"
#include "core/solver/engines/engine.h"
#include "core/solver/symbolic/analysis.h"

namespace ozr::cluster {

struct Order {
  static constexpr int64_t dismissed = 0, refinement = -1;  // any other step is the kernel's own
  int64_t step = dismissed;
  int64_t factor = 0;  // from 0
  int64_t count = 0;   // right sides, or what else the step needs
  int64_t op = 0, stage = 0;
  int64_t partial = 0;

  void broadcast(const Comm& comm) { comm.broadcast(&step, sizeof(Order) / sizeof(int64_t)); }
};

// One for each analysis, on every rank. Off rank 0 the record has only the settings, `parameters` and the ledger.
template <class I, class T>
class Kernel : public solver::Allocated, Solving {
 public:
  Kernel(solver::SolverData<I>& data, const Comm& comm, int64_t factors)
      : data_(data), comm_(comm), comm_handle_(comm.number() - 1), factors_(factors) {
    record_.comm = comm;
    record_.solver = this;
    data.on_rank = &record_;
    data.comm = comm.number();
    data.process_rank = comm.rank();
  }
  virtual ~Kernel() = default;

  // On rank 0, as analyse_structure and the functions of an Engine.
  virtual int analyse(solver::AnalysisWishes<I> wishes) = 0;
  virtual int factor(int64_t factor, const solver::Exports<I, T>& exports) = 0;
  virtual int solve(int64_t factor, const solver::SolveCall<T>& call) = 0;
  int refine(int64_t factor, const solver::SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken);

  // On the others. A step agrees on its errors, so that rank 0 knows them.
  void obey(const Order& order) { order.step == Order::refinement ? void(run_refinement(order)) : serve(order); }

  int64_t share_of_values = 0;  // of one factor on this rank, after the analysis

 protected:
  virtual void serve(const Order& order) = 0;
  void announce(Order order) const { order.broadcast(comm_); }
  // As the drivers take it.
  const int32_t* comm_handle() const { return comm_.number() == Comm::one_process ? nullptr : &comm_handle_; }
  // Give each rank its even range of B: the pattern once, the values of the current factor each time. Collective; false
  // on all ranks without memory.
  bool deal_pattern();
  bool deal_values();
  // Puts operator, stage and count into the record.
  void begin_solve(const Order& order);

  solver::SolverData<I>& data_;
  const Comm& comm_;
  const int32_t comm_handle_;
  const int64_t factors_;
  RankRecord<I> record_;

 private:
  template <class V, class Start>
  void scatter(const V* whole, Start start, int64_t more, V* own, int64_t own_count) const;
  int run_refinement(const Order& order);
  int solving() override;

  Order refining_;
};

// Null without memory.
template <class I, class T>
using KernelPointer = std::unique_ptr<Kernel<I, T>>;
template <class I, class T>
KernelPointer<I, T> make_block_kernel(solver::SolverData<I>& data, const Comm& comm, int64_t factors);
template <class I, class T>
KernelPointer<I, T> make_record_kernel(solver::SolverData<I>& data, const Comm& comm, int64_t factors);

}  // namespace ozr::cluster
