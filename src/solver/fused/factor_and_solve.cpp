// The one body of all drivers that factor and solve in one region.
#include <memory>

#include "core/service/service.h"
#include "solver/fused/factor_stage.h"

namespace ozr::solver::fused {
namespace {

// Factors, solves or does both in one parallel region, as the phase asks. factor_and_solve() finds
// the record and turns away calls with nothing to do; the Driver it builds sizes the work block,
// run() takes the remaining memory before the team starts, and in_region() is the part of each
// thread. There the right sides are gathered into x in the factor's order, the factorization and
// the sweeps follow, and the solutions go through the work block back into x. Barriers part these
// stages, since each reads what other threads wrote in the one before.
bool factors_in(int64_t phase) {
  return phase == OZR_SOLVER_ANALYSE_FACTOR || phase == OZR_SOLVER_ANALYSE_FACTOR_SOLVE || phase == OZR_SOLVER_FACTOR ||
         phase == OZR_SOLVER_FACTOR_SOLVE;
}

Steps steps_in(int64_t phase) {
  const bool all =
      phase == OZR_SOLVER_ANALYSE_FACTOR_SOLVE || phase == OZR_SOLVER_FACTOR_SOLVE || phase == OZR_SOLVER_SOLVE;
  return {all || phase == OZR_SOLVER_FORWARD, all || phase == OZR_SOLVER_DIAGONAL, all || phase == OZR_SOLVER_BACKWARD};
}

template <class I, class T>
class Driver {
 public:
  // Members are initialized in the order of their declarations below, not of this list: steps_
  // must come before solves_, solves_ before nrhs_, and nrhs_ before block_, whose size depends on
  // it. A pure factorization has nrhs_ 0, and a negative count of right sides is taken as 0 too.
  Driver(SolverData<I>& data, const FusedArguments<I, T>& a, const FusedMember& member)
      : data_(data),
        a_(a),
        member_(member),
        factors_(factors_in(*a.phase)),
        steps_(steps_in(*a.phase)),
        solves_(steps_.forward || steps_.diagonal || steps_.backward),
        nrhs_(!solves_      ? 0
              : member.many ? std::max<int64_t>(data.fused.nrhs, 0)
                            : 1) {}

  I run() {
    if (!factors_ && !solves_) return OZR_SOLVER_BAD_INPUT;
    // All memory is taken here, outside the region. begin_solve() goes first because
    // begin_factorization() marks the old factor as incomplete when it succeeds; if the solve
    // lacks memory, the old factor is still whole.
    if (!block_ || (solves_ && !begin_solve()) || (factors_ && !begin_factorization())) return OZR_SOLVER_NO_MEMORY;
    if (!data_.factor->l_values) return OZR_SOLVER_NOT_READY;
    // The view is made only now, since begin_factorization() may have taken new storage for the
    // factor.
    job_ = {data_.template view<T>(), member_.method(), member_.op, steps_, data_.tallest, {a_.x, nrhs_, data_.order}};
    run_team(threads_, [&](Team team) { in_region(team); });
    if (factorization_) factorization_->finish();
    if (*a_.statistics == 1) print_statistics();
    return error();
  }

 private:
  // The serial names of the transposed complex LU are second names of the parallel driver.
  bool on_calling_thread() const {
    return member_.serial && !(is_complex<T> && member_.kind == Kind::lu && member_.op == Op::transposed);
  }
  bool swaps_maps() const { return member_.op != Op::plain && !(member_.hermitian && member_.kind == Kind::diagonal); }
  I error() const { return factorization_ ? factorization_->error() : 0; }
  double now() const { return *a_.statistics == 1 ? ozr_serv_dsecnd() : 0; }

  bool begin_factorization() {
    // True without a stage: factorization_ stays empty, and a phase that also solves goes on with
    // the factor it has.
    if (refactors_changes(data_, a_) && a_.changes[0] == 0) return true;
    return factorization_.emplace(data_, a_, block_).begin(member_.method(), threads_);
  }

  bool begin_solve() {
    const int64_t work_size = solve_work_size<T>(data_.tallest, nrhs_);
    if (!(work_ = WorkArray<T>(threads_ * work_size))) return false;
    // The work block is raw bytes, so a Meeting has to be constructed in each thread's slot before
    // the sweepers use it.
    std::uninitialized_default_construct_n(block_.meetings(), threads_);
    sums_ = SweepSums<T>(data_.layout(), data_.tree(), nrhs_);
    space_ = {work_.data(), work_size, block_.meetings(), &sums_};
    return static_cast<bool>(sums_);
  }

  void in_region(Team team) {
    const Range rows = even_cuts(data_.order, team.size, team.rank);
    const RowMaps<I, T> maps(data_, swaps_maps(), steps_);
    std::optional<Sweeper<I, T>> sweeper;
    // Threads with a rank beyond the sweepers get no Sweeper, but they still gather, factor,
    // scatter and meet at the barriers.
    if (const int64_t sweepers = fitting_team(data_.domains, team.size); nrhs_ > 0 && team.rank < sweepers)
      sweeper.emplace(job_, tree_, space_, team.rank, sweepers);
    // One right side goes up through the domains as they are factored.
    const bool carried = sweeper && factorization_ && !member_.many && factorization_->takes_domains(team);
    // The carried sweep runs during the factorization, so its sums are cleared before that starts.
    // takes_domains() holds only if the whole team fits the domains, so each thread has a sweeper
    // then.
    if (carried) sweeper->clear_sums();
    maps.gather(a_.b, a_.x, rows, nrhs_);

    if (factorization_) {
      factorization_->take_values(team);
      // A thread that went on early could factor from values not yet saved, or skip a supernode
      // that another thread is about to mark as changed.
      team.barrier();
      factorization_->run(team, [&](int64_t domain, Range run, int64_t k) {
        if (carried) sweeper->up_in_domain(domain, run, k);
      });
    }
    // Nobody factors after this barrier, so all threads see the same error() below and leave
    // together or stay together. If only some left, the others would wait at the next barrier for
    // good.
    team.barrier();
    if (team.master() && factorization_) factored_ = now();
    if (nrhs_ == 0 || error()) return;

    if (carried) sweeper->run_from_above_domains();
    else if (sweeper) sweeper->run();
    team.barrier();
    T* const solution = block_.vectors();
    // Scattering writes to permuted places while other threads still read x, so it goes to the
    // work block, and x is overwritten only after the barrier. With order 10, a thread that has
    // rows 5 to 9 then copies from 5, 15 and 25 on for three columns.
    maps.scatter(a_.x, solution, rows, nrhs_);
    team.barrier();
    for (int64_t c = 0, first = rows.first; c < nrhs_; ++c, first += data_.order)
      std::copy_n(solution + first, rows.count, a_.x + first);
  }

  void print_statistics() const {
    const double end = now();
    const long long flops = factorization_ ? factorization_->flops() : 0;
    if (factors_) ozr_serv_printf_s("Numerical factorization time           : %1.7f sec \n", factored_ - start_);
    if (steps_.forward && steps_.backward)
      ozr_serv_printf_s("Forward and Backward substitution time : %1.7f sec \n", end - factored_);
    ozr_serv_printf_s("Total time                             : %1.7f sec \n", end - start_);
    if (factors_) ozr_serv_printf_s("Quorbex FLOPS                      : %lld\n", flops);
  }

  SolverData<I>& data_;
  const FusedArguments<I, T>& a_;
  const FusedMember member_;
  const bool factors_;
  const Steps steps_;
  const bool solves_;
  const int64_t nrhs_;
  const double start_ = now();
  double factored_ = start_;
  const int64_t threads_ = on_calling_thread() ? 1 : std::min(fused_threads(data_.order), data_.fused.most_threads);
  const WorkBlock<I, T> block_{data_, nrhs_, true};
  const SolveTree<I> tree_{data_.tree()};

  std::optional<FactorStage<I, T>> factorization_;
  SolveJob<I, T> job_;
  WorkArray<T> work_;
  SweepSums<T> sums_;
  SweepSpace<T> space_;
};

}  // namespace
}  // namespace ozr::solver::fused

namespace ozr::solver::threaded {

template <class I, class T>
void factor_and_solve(const FusedMember& member, const FusedArguments<I, T>& a) {
  if (member.serial) OZR_ROAD("solver.fused.serial");
  else OZR_ROAD("solver.fused.team");
  if (member.many) OZR_ROAD("solver.fused.many");
  SolverData<I>& data = fused::record_of(a);
  // A pure factorization without changed rows ends before a Driver is built, so it asks for no
  // work block and prints nothing.
  if (*a.phase == OZR_SOLVER_FACTOR && fused::refactors_changes(data, a) && a.changes[0] == 0) return;
  *a.error = fused::has_structure(data) ? fused::Driver<I, T>(data, a, member).run() : I{OZR_SOLVER_NOT_READY};
}

#define INSTANTIATE(I, T) template void factor_and_solve(const FusedMember&, const FusedArguments<I, T>&);
OZR_FOR_FUSED(INSTANTIATE)

}  // namespace ozr::solver::threaded
