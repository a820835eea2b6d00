// A solve out of core. The factor passes through the two halves of the buffers in turn: while some threads sweep one
// window, each on its own right sides, the others read the next.
#include "common/road.h"
#include "common/team.h"
#include "solver/out_of_core/jobs.h"

namespace ozr::solver::out_of_core {
namespace {

enum Direction : bool { forwards, backwards };

// One thread's part.
template <class I, class T>
class Sweeps {
 public:
  struct Shared {
    std::atomic<bool> failed{false};
    alignas(64) std::atomic<int64_t> next_to_read[2] = {};  // in each half
  };

  Sweeps(const SolveJob<I, T>& job, Shared& shared, Team team) : job_(job), shared_(shared), team_(team) {
    const Range mine = block_split(job.x.count, team.size, team.rank);
    x_ = {job.x.x + mine.first * job.x.ld, mine.count, job.x.ld};
    sweep_ = {job.method, job.op, job.work + mine.first * job.work_rows};
  }

  // All threads must enter a sweep, even one without right sides, because they share its reads and
  // meet at its barriers. divide() touches only a thread's own columns, so an idle thread can skip
  // it.
  void run() {
    if (runs(job_.stage, Stage::forward) && !job_.control->fuses_forward(job_.x.count)) sweep(forwards);
    if (job_.method.has_d() && x_.count > 0) divide();
    if (runs(job_.stage, Stage::backward)) sweep(backwards);
  }

 private:
  void divide() const {
    const bool divides = runs(job_.stage, Stage::diagonal);
    for (int64_t k = 0; k < factor_.supernode_count; ++k) {
      const Panel<I, T> panel = store_.diagonal_of(factor_.panel_at(k, nullptr, nullptr));
      between_stages(sweep_, panel, runs(job_.stage, Stage::forward), divides, x_);
      if (divides) diagonal(sweep_, panel, x_);
      between_stages(sweep_, panel, divides, runs(job_.stage, Stage::backward), x_);
    }
  }

  // The first window is empty, so the first pass only reads; the last one sweeps the final window
  // and finds nothing more to read. After a failure the passes go on without work: threads may
  // notice it at different times, and one that left early would be missing at the barrier.
  void sweep(Direction direction) {
    Range window{direction == forwards ? 0 : factor_.supernode_count, 0};
    do {
      // Nobody draws from this half's counter before the next barrier: the reads below use the
      // other one.
      if (team_.master()) shared_.next_to_read[half_] = 0;
      if (x_.count > 0 && !shared_.failed) substitute(window, room(direction), direction);
      half_ = !half_;
      window = window_after(window, direction);
      read(window, room(direction));
      // Keeps threads from sweeping a window that is still being read, and from reading over a
      // half that is still being swept.
      team_.barrier();
    } while (!window.empty());
  }

  Range window_after(Range last, Direction direction) const {
    if (direction == forwards) return run_that_fits(factor_, last.end(), half_size_);
    // With panel starts 0, 40, 70, 100 and halves of 60, going back from supernode 3 takes 2 and 1
    // (100 - 40 = 60), then 0 alone, then an empty window, which ends the sweep.
    int64_t first = last.first;
    while (first > 0 && factor_.l_start(last.first) - factor_.l_start(first - 1) <= half_size_) --first;
    return {first, last.first - first};
  }

  // Only one of the sweeps needs U.
  Room<T> room(Direction direction) const {
    // True for backwards with the plain operator and for forwards with any other. Else the pointer
    // to U is null.
    const bool needs_u = (direction == backwards) == (job_.op == Op::plain);
    return Room<T>{job_.buffer.l, needs_u ? job_.buffer.u : nullptr} + half_ * half_size_;
  }

  void read(Range window, Room<T> room) const {
    // More slices than threads let those that finish sweeping early read more: 4 threads cut 20
    // supernodes into 8 slices, but 5 supernodes into 5.
    const int64_t slices = std::min<int64_t>(window.count, team_.size == 1 ? 1 : 2 * team_.size);
    for (int64_t slice; !shared_.failed && (slice = shared_.next_to_read[half_]++) < slices;) {
      const Range part = even_cuts(window.count, slices, slice);
      const Panel<I, T> first = panel_in_run(factor_, window.first, room, window.first + part.first);
      if (!store_.read({window.first + part.first, part.count}, {first.l, first.u})) shared_.failed = true;
    }
  }

  void substitute(Range window, Room<T> room, Direction direction) const {
    for (int64_t i = 0; i < window.count; ++i)
      if (direction == forwards) forward(sweep_, panel_in_run(factor_, window.first, room, window.first + i), x_);
      else backward(sweep_, panel_in_run(factor_, window.first, room, window.end() - 1 - i), x_);
  }

  const SolveJob<I, T>& job_;
  Shared& shared_;
  const Team team_;
  const FactorView<I, T>& factor_ = job_.factor;
  const PanelStore<I, T>& store_ = *job_.control->store;
  const int64_t half_size_ = job_.control->buffer_size / 2;
  int half_ = 0;
  Columns<T> x_;
  Sweep<T> sweep_;
};

}  // namespace

template <class I, class T>
void solve(const SolveJob<I, T>& job) {
  OZR_ROAD("solver.out_of_core.solve");
  typename Sweeps<I, T>::Shared shared;
  // A larger panel fits no window, so the solve fails before any thread reads or sweeps.
  shared.failed = largest_panel(job.factor) > job.control->buffer_size / 2;
  run_team(job.threads, [&](Team team) { Sweeps<I, T>(job, shared, team).run(); });
  if (shared.failed) job.control->error = OZR_SOLVER_FILE_ERROR;
}

#define INSTANTIATE(I, T) template void solve(const SolveJob<I, T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::out_of_core
