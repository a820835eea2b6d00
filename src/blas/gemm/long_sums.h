// A small C with long sums: every thread multiplies a slice of the depth by itself, and their results are added.
#pragma once

#include "blas/gemm/degenerate.h"
#include "common/team.h"
#include "common/work.h"

namespace ozr::blas {

// False: the product is not of this kind, or there is no memory; nothing is done then.
template <class T>
bool multiply_long_sums(const GemmArguments<T>& g, int32_t threads) {
  constexpr int64_t largest = 32 * 32, line = 64 / sizeof(T);
  const int64_t elements = g.m * g.n, apart = (elements / line + 2) * line;
  if (elements > largest || g.k < 2 * std::max(g.m, g.n)) return false;
  const WorkArray<T> others((threads - 1) * apart);
  if (!others) return false;
  OZR_ROAD("gemm.long_sums");
  const int ran = run_team(threads, [&](Team team) {
    GemmArguments<T> slice = g.at_depth(block_split(g.k, team.size, team.rank));
    if (!team.master()) {
      slice.beta = 0;
      slice.c = &others[(team.rank - 1) * apart];
      slice.ldc = g.m;
    }
    slice.run_serially();
  });
  for (int64_t t = 0; t < ran - 1; ++t)
    for (int64_t j = 0; j < g.n; ++j)
      for (int64_t i = 0; i < g.m; ++i) g.c[i + j * g.ldc] += others[t * apart + i + j * g.m];
  return true;
}

}  // namespace ozr::blas
