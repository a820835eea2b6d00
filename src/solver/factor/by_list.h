// The factorization in which threads take supernodes from one list, descendants first. The last supernodes can be
// handed out as a Schur complement, and factored in a second pass.
#pragma once

#include "solver/factor/factorization.h"

namespace ozr::solver {

// The marked rows are dense, so the rows of their panels follow each other to the end of the matrix.
template <class I, class T>
void store_schur_complement(Method method, const Panel<I, T>& panel, T* matrix, int64_t size) {
  T* const corner = matrix + (size - panel.height) * (size + 1);
  for (int64_t j = 0; j < panel.width; ++j) {
    const T* const column = panel.l + j * panel.height;
    if (method.has_u()) std::copy_n(panel.u + j * panel.below(), panel.below(), corner + j * size + panel.width);
    else
      for (int64_t i = j + 1; i < panel.height; ++i)
        corner[j * size + i] = method.hermitian ? conjugate(column[i]) : column[i];
  }
  for (int64_t i = 0; i < panel.height; ++i)
    for (int64_t j = 0, end = method.has_u() ? panel.width : std::min(panel.width, i + 1); j < end; ++j)
      corner[i * size + j] = panel.l[i + j * panel.height];
}

template <template <class, class> class Arguments, class I, class T>
I factor_by_list(const Arguments<I, T>& a) {
  OZR_ROAD("solver.factor.list");
  Factorization<I, T> job(a);
  if (*a.export_diagonal == 1) job.input_diagonal = a.input_diagonal, job.factor_diagonal = a.factor_diagonal;
  const int64_t count = job.factor.supernode_count;
  const bool has_schur = *a.schur_mode != threaded::no_schur && *a.schur_mode != threaded::schur_off;
  const int64_t schur_first = has_schur ? a.column_supernode[*a.n - *a.schur_size] - 1 : count;
  const int64_t schur_order = job.factor.order() - job.factor.first_column(schur_first);

  alignas(64) std::atomic<int64_t> next{0}, next_in_schur{schur_first};
  run_team(*a.thread_count, [&](Team team) {
    typename Factorization<I, T>::Worker worker(job, team.rank);
    for (int64_t place; (place = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
      const int64_t k = team.size > 1 ? std::abs(a.supernode_order[place]) - 1 : place;
      if (k < schur_first) {
        worker.run(k);
        continue;
      }
      const Panel<I, T> panel = job.factor.panel(k);
      worker.load(k, panel);
      worker.update(k, panel, {0, schur_first});
      store_schur_complement(job.method(), panel, a.schur_matrix, schur_order);
      worker.count(panel);
    }
    if (*a.schur_mode != threaded::factor_schur) return;
    team.barrier();
    for (int64_t k; (k = next_in_schur.fetch_add(1, std::memory_order_relaxed)) < count;) {
      const Panel<I, T> panel = job.factor.panel(k);
      worker.update(k, panel, {schur_first, k - schur_first});
      worker.factor(k, panel);
    }
  });
  return job.finish(a);
}

}  // namespace ozr::solver
