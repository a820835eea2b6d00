// The factorization in which threads take supernodes from one list.
#include "solver/factor/by_list.h"

#include "core/solver/threaded.h"

namespace ozr::solver {

// Each thread draws places from a shared counter until they run out, and takes the supernode at
// its place through its Worker. Supernodes before schur.first are factored whole; later ones get
// the updates from before it and are stored. If the complement is to be factored too, a second
// counter hands out its supernodes again, for the updates among themselves.
template <class I, class T>
void factor_by_list(Factorization<I, T>& job, const I* order, const SchurOption<I, T>& schur, int64_t threads) {
  OZR_ROAD("solver.factor.list");
  const int64_t count = job.factor.supernode_count;
  alignas(64) std::atomic<int64_t> next{0}, next_in_schur{schur.first};
  run_team(threads, [&](Team team) {
    typename Factorization<I, T>::Worker worker(job, team.rank);
    for (int64_t place; (place = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
      // The order counts from 1 and its sign is dropped, so -5 gives k = 4.
      const int64_t k = team.size > 1 ? std::abs(order[place]) - 1 : place;
      if (k < schur.first) {
        worker.run(k);
        continue;
      }
      const Panel<I, T> panel = job.factor.panel(k);
      worker.load(k, panel);
      worker.update(panel, job.entries(k, {0, schur.first}));
      if (!job.failed()) schur.store.store(panel);
      worker.count(panel);
    }
    if (!schur.factored) return;
    // A panel must be loaded, updated and stored before another thread goes on with it in the
    // second pass.
    team.barrier();
    for (int64_t k; (k = next_in_schur.fetch_add(1, std::memory_order_relaxed)) < count;) {
      const Panel<I, T> panel = job.factor.panel(k);
      worker.update(panel, job.entries(k, {schur.first, k - schur.first}));
      worker.factor(k, panel);
    }
  });
}

#define INSTANTIATE(I, T) \
  template void factor_by_list(Factorization<I, T>&, const I*, const SchurOption<I, T>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
