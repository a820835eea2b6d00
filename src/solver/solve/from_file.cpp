// A solve out of core. The factor passes through the two halves of the buffers in turn: while some threads sweep one
// window, each on its own right sides, the others read the next.
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/solver/threaded.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {
namespace {

// Solves with a factor that is read from a file window by window. In each round of Sweeps::sweep a
// thread substitutes the window in one half of the buffer into its own columns, then helps to read
// the next into the other half. The barrier that ends the round lets the halves change roles. Each
// thread works out the windows for itself, and all arrive at the same ones, so only the failure
// flag and the read counters are shared.
enum Direction : bool { forwards, backwards };

// One thread's part.
template <class I, class T>
class Sweeps {
 public:
  struct Shared {
    // Once set, threads stop substituting and reading but still come to each barrier, so none is
    // left waiting.
    std::atomic<bool> failed{false};
    alignas(64) std::atomic<int64_t> next_to_read[2] = {};  // in each half
  };

  Sweeps(const SolveJob<I, T>& job, const Reach& reach, const FactorInFile<I, T>& from, Shared& shared, Team team,
         T* work)
      : job_(job), reach_(reach), from_(from), shared_(shared), team_(team) {
    // With more threads than right sides some get no columns, and these only read.
    x_ = job.x.part(block_split(job.x.count, team.size, team.rank));
    sweep_ = {job.method, job.op, work};
  }

  void run() {
    if (!from_.forward_done) sweep(reach_.forward, forwards);
    if (job_.method.has_d() && x_.count > 0) divide();
    sweep(reach_.backward, backwards);
  }

 private:
  void divide() const {
    // The diagonals come from the store and not from a window, so the panels need no place for L
    // and U.
    for (int64_t k = 0; k < factor_.supernode_count; ++k)
      between_sweeps(sweep_, from_.store.diagonal_of(factor_.panel_at(k, nullptr, nullptr)), reach_.at(k), x_);
  }

  // All threads meet once a window, and begin with an empty one.
  void sweep(Range rest, Direction direction) {
    if (rest.empty()) return;
    Range window{rest.first, 0};
    do {
      // This half has been read completely, and its counter is drawn from again only after the
      // next barrier, so the reset cannot collide with a draw.
      if (team_.master()) shared_.next_to_read[half_] = 0;
      if (x_.count > 0 && !shared_.failed) substitute(window, direction);
      half_ = !half_;
      window = next_window(rest, direction);
      read(window, direction);
      team_.barrier();
    } while (!window.empty());
  }

  // Takes it off the rest.
  Range next_window(Range& rest, Direction direction) const {
    if (rest.empty()) return {};
    Range window{rest.first, 1};
    if (direction == forwards) {
      const int64_t end = run_that_fits(factor_, rest.first, half_size_).end();
      // Takes at least one supernode, so that the loop advances.
      window.count = std::clamp<int64_t>(end - rest.first, 1, rest.count);
      rest.first += window.count;
    } else {
      // Grows downwards from the end. With panels of 4, 3, 3 and 5 values and a half of 8, the
      // first window is the last two supernodes, the next one the first two.
      int64_t first = rest.end() - 1;
      while (first > rest.first && factor_.l_start(rest.end()) - factor_.l_start(first - 1) <= half_size_) --first;
      window = {first, rest.end() - first};
    }
    rest.count -= window.count;
    return window;
  }

  // Only one of the sweeps needs U.
  FactorView<I, T> view(Range window, Direction direction) const {
    // The plain solve needs U going backwards, the transposed one going forwards.
    const bool needs_u = (direction == backwards) == (job_.op == Op::plain);
    return view_of_run(factor_, window.first,
                       Room<T>{from_.buffer.l, needs_u ? from_.buffer.u : nullptr} + half_ * half_size_);
  }

  void read(Range window, Direction direction) const {
    const FactorView<I, T> factor = view(window, direction);
    // More slices than threads let the faster ones read more: 10 supernodes and 4 threads make 8
    // slices.
    const int64_t slices = std::min<int64_t>(window.count, team_.size == 1 ? 1 : 2 * team_.size);
    for (int64_t slice; !shared_.failed && (slice = shared_.next_to_read[half_]++) < slices;) {
      const Range part = even_cuts(window.count, slices, slice);
      const Panel<I, T> first = factor.panel(window.first + part.first);
      if (!from_.store.read({window.first + part.first, part.count}, {first.l, first.u})) shared_.failed = true;
    }
  }

  void substitute(Range window, Direction direction) const {
    const FactorView<I, T> factor = view(window, direction);
    for (int64_t i = 0; i < window.count; ++i)
      if (direction == forwards) forward(sweep_, factor.panel(window.first + i), x_, x_);
      else backward(sweep_, factor.panel(window.end() - 1 - i), x_);
  }

  const SolveJob<I, T>& job_;
  const Reach& reach_;
  const FactorInFile<I, T>& from_;
  Shared& shared_;
  const Team team_;
  const FactorView<I, T>& factor_ = job_.factor;
  const int64_t half_size_ = from_.buffer_size / 2;
  int half_ = 0;
  Columns<T> x_;
  Sweep<T> sweep_;
};

}  // namespace

template <class I, class T>
int sweep_from_file(const SolveJob<I, T>& job, const Reach& reach, const FactorInFile<I, T>& from, int64_t threads) {
  OZR_ROAD("solver.solve.file");
  if (job.x.count < 1) return OZR_SOLVER_SUCCESS;
  // A window holds at least one whole panel, so the largest must fit into a half.
  if (largest_panel(job.factor) > from.buffer_size / 2) return OZR_SOLVER_FILE_ERROR;
  threads = std::max<int64_t>(threads, 1);
  // Sized for all right sides, which covers the share of each thread.
  const int64_t each = solve_work_size<T>(job.tallest, job.x.count);
  const WorkArray<T> work(threads * each);
  if (!work) return OZR_SOLVER_NO_MEMORY;
  typename Sweeps<I, T>::Shared shared;
  run_team(threads,
           [&](Team team) { Sweeps<I, T>(job, reach, from, shared, team, work.data() + team.rank * each).run(); });
  return shared.failed ? OZR_SOLVER_FILE_ERROR : OZR_SOLVER_SUCCESS;
}

#define INSTANTIATE(I, T) \
  template int sweep_from_file(const SolveJob<I, T>&, const Reach&, const FactorInFile<I, T>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
