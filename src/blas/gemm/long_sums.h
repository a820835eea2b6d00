// A small C with long sums: every thread multiplies a slice of the depth by itself, and their results are added.
#pragma once

#include "blas/gemm/cost_model.h"
#include "blas/gemm/degenerate.h"
#include "common/barrier.h"
#include "common/team.h"
#include "common/work.h"

namespace ozr::blas {

// False: the product is not of this kind, or there is no memory; nothing is done then.
template <class T>
bool multiply_long_sums(const GemmArguments<T>& g, int32_t threads) {
  constexpr int64_t small = 32 * 32, largest = 128 * 128, line = 64 / sizeof(T);
  const int64_t elements = g.m * g.n, apart = (elements / line + 2) * line;
  // One thread adds the results for a small C, which takes long for more than 8 KB.
  const int64_t least = elements > small || elements * sizeof(T) > 8192 ? 20 : 2;
  if (elements > largest || g.k < least * std::max(g.m, g.n)) return false;
  if (elements > small) {  // the threads meet before they add, which takes those that sleep longer than the start
    const int64_t all = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
    if (!core::worth_a_team(core::time_of_product(g), all, {.late = region_cost.late, .regions = 2}))
      return g.run_serially(), true;
  }
  const WorkArray<T> others((threads - 1) * apart);
  if (!others) return false;
  OZR_ROAD("gemm.long_sums");
  const auto add_others = [&](Range columns, int64_t team) {
    for (int64_t t = 0; t < team - 1; ++t)
      for (int64_t j = columns.first; j < columns.end(); ++j)
        for (int64_t i = 0; i < g.m; ++i) g.c[i + j * g.ldc] += others[t * apart + i + j * g.m];
  };
  ozr_barrier all_done;
  const int ran = run_team(threads, [&](Team team) {
    GemmArguments<T> slice = g.at_depth(block_split(g.k, team.size, team.rank));
    if (!team.master()) {
      slice.beta = 0;
      slice.c = &others[(team.rank - 1) * apart];
      slice.ldc = g.m;
    }
    slice.run_serially();
    if (elements <= small) return;
    ozr_barrier_wait(&all_done, team.rank, team.size);  // sleeping there would take longer than the rest
    add_others(block_split(g.n, team.size, team.rank), team.size);
  });
  if (elements <= small) add_others({0, g.n}, ran);
  return true;
}

}  // namespace ozr::blas
