// Solves with a factored matrix: batches of right sides, and the stages around a Schur complement.
#include "common/work.h"
#include "core/solver/pivoting/sweeps.h"

namespace ozr::solver::pivoting {
namespace {

template <class I, class T>
class Solve {
 public:
  Solve(const Plan<I>& plan, const Factors<I, T>& factors, const SolveCall<T>& call, int64_t threads)
      : plan_(plan), factors_(factors), call_(call), threads_(threads) {}

  // Right sides go in batches of a fixed size, so that the results don't depend on the threads.
  bool run() {
    constexpr int64_t longest_by_batches = 300'000;
    const int64_t batches = (call_.nrhs + batch_columns - 1) / batch_columns;
    const bool by_batches = threads_ > 1 && batches >= threads_ && length_ < longest_by_batches;
    vectors_ = WorkArray<T>((by_batches ? threads_ : 1) * length_ * width_);
    work_ = WorkArray<T>(threads_ * work_size_);
    if (!vectors_ || !work_) return false;
    std::atomic<bool> failed{false};
    const auto solve = [&](int64_t batch, int rank, int64_t threads) {
      if (!failed && !solve_batch(batch, rank, threads)) failed = true;
    };
    if (by_batches) {
      Chunks left(batches, 1);
      run_team(threads_, [&](Team team) { left.share([&](int64_t b) { solve(b, team.rank, 1); }); });
    } else {
      for (int64_t b = 0; b < batches; ++b) solve(b, 0, threads_);
    }
    return !failed;
  }

 private:
  static constexpr int64_t batch_columns = 32;

  // On the vectors and the work space of this rank, and of the next ones.
  bool solve_batch(int64_t batch, int rank, int64_t threads) const {
    const int64_t first = batch * batch_columns, n = plan_.order;
    const Columns<T> x{&vectors_[rank * length_ * width_], std::min(batch_columns, call_.nrhs - first), length_};
    const Stage stage = call_.stage;
    const Range fronts{0, plan_.front_count};
    const Sweeps<I, T> sweeps(plan_, factors_, fronts.count - (plan_.schur_rows && stage != Stage::all), call_.op, x,
                              &work_[rank * work_size_], work_size_);
    // The diagonal stage solves for the marked rows of a Schur complement, and the backward one for the others.
    const auto& equations = sweeps.numbering(up);
    const auto& unknowns = sweeps.numbering(down);
    for_rows(threads, equations, stage == Stage::backward ? unknowns : equations, [&](I row, I place) {
      for (int64_t c = 0; c < x.count; ++c) x.x[place + c * x.ld] = call_.b[row + (first + c) * n];
    });
    if (stage == Stage::diagonal && plan_.schur_rows) {
      Board alone(0);
      sweeps.solve_up(fronts.count - 1, alone);
      sweeps.solve_down(fronts.count - 1, alone);
    }
    if (runs(stage, Stage::forward) && !sweeps.ascend(fronts, threads)) return false;
    if (runs(stage, Stage::backward) && !sweeps.descend(fronts, threads)) return false;
    for_rows(threads, runs(stage, Stage::backward) ? unknowns : equations,
             stage == Stage::forward ? equations : unknowns, [&](I row, I place) {
               for (int64_t c = 0; c < x.count; ++c) call_.x[row + (first + c) * n] = x.x[place + c * x.ld];
             });
    return true;
  }

  // visit(row of B, its place in the vector)
  template <class Visit>
  void for_rows(int64_t threads, const Numbering<I>& numbers, const Numbering<I>& marked_numbers, Visit visit) const {
    const int64_t unmarked = plan_.order - plan_.schur_rows;
    for_blocks(threads_for(plan_.order, threads), plan_.order, [&](int64_t k) {
      const I row = plan_.rows[k];
      visit(row, (k < unmarked ? numbers : marked_numbers).place[row]);
    });
  }

  const Plan<I>& plan_;
  const Factors<I, T>& factors_;
  const SolveCall<T>& call_;
  const int64_t threads_;
  const int64_t length_ = std::max(factors_.rows.length(), factors_.columns.length());
  const int64_t width_ = std::min(call_.nrhs, batch_columns);
  const int64_t work_size_ = solve_work_size<T>(factors_.tallest, width_);
  WorkArray<T> vectors_, work_;
};

}  // namespace

template <class I, class T>
bool solve(const Plan<I>& plan, const Factors<I, T>& factors, const SolveCall<T>& call, int64_t threads) {
  return Solve<I, T>(plan, factors, call, threads).run();
}

#define INSTANTIATE(I, T) template bool solve(const Plan<I>&, const Factors<I, T>&, const SolveCall<T>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
