// Each thread takes its right sides through the whole factor, and meets no other.
#include "common/hot_team.h"
#include "core/solver/threaded.h"
#include "solver/small_work.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {

// Flat, as a tiny panel is solved in less time than its calls would take to describe it.
template <class I, class T>
[[gnu::flatten]] void sweep_alone(const SolveJob<I, T>& job, Range supernodes, int64_t partial, const Columns<T>& x,
                                  T* work) {
  const Sweep<T> sweep{job.method, job.op, work};
  const Reach reach = reach_of(job.steps, supernodes, partial, job.factor.supernode_count);
  if (job.ascends()) ascend(sweep, job.factor, reach, {0, job.factor.supernode_count}, x);
  descend(sweep, job.factor, reach.backward, x);
}

template <class I, class T>
bool sweep_by_columns(const SolveJob<I, T>& job, Range supernodes, int64_t partial, int64_t threads) {
  const Columns<T>& x = job.x;
  if (x.count < 1) return true;
  threads = std::clamp<int64_t>(threads, 1, x.count);
  const int64_t most = (x.count + threads - 1) / threads, each = solve_work_size<T>(job.tallest, most);
  const SmallWork<T, 512> work(threads * each);
  if (!work) return false;
  run_hot_team(threads, [&](Team team) {
    // A team that is short takes its columns in several rounds, since the work space is for the whole one.
    for (int64_t share = team.rank; share < threads; share += team.size) {
      sweep_alone(job, supernodes, partial, x.part(block_split(x.count, threads, share)),
                  work.data() + team.rank * each);
    }
  });
  return true;
}

#define INSTANTIATE(I, T)                                                                  \
  template void sweep_alone(const SolveJob<I, T>&, Range, int64_t, const Columns<T>&, T*); \
  template bool sweep_by_columns(const SolveJob<I, T>&, Range, int64_t, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
