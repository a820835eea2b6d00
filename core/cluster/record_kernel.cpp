// The record kernel: the ranks analyse together, and the drivers find all that they need in each rank's record.
#include "core/cluster/kernel.h"
#include "core/cluster/record/analysis.h"
#include "core/cluster/threaded/record.h"

namespace ozr::cluster {
namespace {

using namespace solver;
namespace steps = cluster::threaded::record;

// Rank 0 enters through analyse, factor or solve and announces the step; the other ranks get the
// same Order through serve. Both sides then run the same private method, so that its collective
// calls meet on all ranks.
template <class I, class T>
class RecordKernel : public Kernel<I, T> {
 public:
  using Kernel<I, T>::Kernel;
  // The slots are constructed by hand in run_analysis, so they are also destroyed by hand.
  ~RecordKernel() override { std::destroy(slots_.begin(), slots_.end()); }

  int analyse(AnalysisWishes<I> wishes) override {
    this->announce({analysis_step});
    return run_analysis(wishes);
  }

  int factor(int64_t factor, const Exports<I, T>& exports) override {
    this->announce({factor_step, factor});
    data_.record.solution = exports.schur;
    data_.record.pivots = exports.pivots;
    return run_factor(factor);
  }

  int solve(int64_t factor, const SolveCall<T>& call) override {
    const Order order{solve_step, factor, call.nrhs, int64_t(call.op), int64_t(call.stage), call.partial};
    this->announce(order);
    data_.record.rhs = const_cast<T*>(call.b);
    data_.record.solution = call.x;
    return run_solve(order);
  }

  // The results are dropped here, since rank 0 returns its own to the caller. The empty wishes do
  // no harm, as only those of rank 0 count.
  void serve(const Order& order) override {
    if (order.step == analysis_step) run_analysis({});
    if (order.step == factor_step) run_factor(order.factor);
    if (order.step == solve_step) run_solve(order);
  }

 private:
  using Kernel<I, T>::data_, Kernel<I, T>::comm_, Kernel<I, T>::record_;
  enum Step { analysis_step = 1, factor_step, solve_step };
  struct Slot {
    Factor<I> factor;  // rank 0 has the solver's own
    RecordFactor stored;
  };

  int run_analysis(const AnalysisWishes<I>& wishes) {
    const bool taken = slots_.take(data_, this->factors_);
    std::uninitialized_default_construct(slots_.begin(), slots_.end());
    // The ranks agree before the next collective step, so that none enters it alone.
    if (!comm_.agree_on_success(taken) || !this->deal_pattern() || !analyse_together<I, real_t<T>>(data_, wishes))
      return OZR_SOLVER_NO_MEMORY;
    const Share<I, T> share = share_of<T>(data_);
    // Counted in values, not bytes: with 1000 in L and 800 in U, run_factor opens a file of 14400
    // bytes for double.
    this->share_of_values = share.l_size() + share.u_size();
    return OZR_SOLVER_SUCCESS;
  }

  // Must come before any use of data_.factor, which off rank 0 points into the slots.
  void choose(int64_t factor) {
    if (!comm_.root()) data_.factor = &slots_[factor].factor;
    data_.record.factor = &slots_[factor].stored;
  }

  int run_factor(int64_t factor) {
    choose(factor);
    // Off rank 0 the slot's Factor doesn't have the caller's settings, so these come by broadcast,
    // after choose has set where they go.
    comm_.broadcast(&data_.factor->tolerance, 1);
    comm_.broadcast(&data_.factor->lost, 1);
    comm_.broadcast(&data_.message_level, 1);
    if (data_.settings.out_of_core &&
        !comm_.agree_on_success(data_.record.factor->file.open(this->share_of_values * sizeof(T))))
      return OZR_SOLVER_FILE_ERROR;
    // The dealt values are needed only until they are copied, so they go before the factorization
    // takes its memory, also after an error.
    int error = this->deal_values() ? steps::copy_values<T>(data_) : int{OZR_SOLVER_NO_MEMORY};
    record_.local_values.release();
    if (!error) error = steps::factor<T>(data_);
    record_.a2l_values.release();
    return error;
  }

  int run_solve(const Order& order) {
    choose(order.factor);
    this->begin_solve(order);
    // Every rank needs room for all right sides, as gather fills the copy on all of them: order
    // 1000 with 3 right sides takes 3000 values.
    if (!comm_.agree_on_success(data_.record.solution_copy.template at_least<T>(data_, data_.order * order.count)))
      return OZR_SOLVER_NO_MEMORY;
    steps::gather<T>(data_);
    // The drivers give every rank the same error, so either all ranks go on to scatter or none
    // does.
    const int error = order.count == 1 ? steps::solve_one<T>(data_) : steps::solve_many<T>(data_);
    return error ? error : steps::scatter<T>(data_);
  }

  Array<Slot> slots_;
};

}  // namespace

template <class I, class T>
KernelPointer<I, T> make_record_kernel(SolverData<I>& data, const Comm& comm, int64_t factors) {
  return KernelPointer<I, T>(new RecordKernel<I, T>(data, comm, factors));
}

#define INSTANTIATE(I, T) template KernelPointer<I, T> make_record_kernel(SolverData<I>&, const Comm&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::cluster
