// A fixed grid over C: bands of rows times parts of the columns, a serial multiply on each tile.
#pragma once

#include "blas/gemm/bodies.h"
#include "common/team.h"
#include "core/blas/gemm_arguments.h"
#include "ozr/serv.h"

namespace ozr::blas {

template <class T>
void omp_driver_stripes(const GemmArguments<T>& g, int32_t stripes) {
  OZR_ROAD("gemm.stripes");
  run_team(ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), [&](Team team) {
    constexpr int64_t unit = 64 / sizeof(T);
    const auto part = [](int64_t n, int64_t parts, int64_t i) {
      const int64_t each = ((n + parts - 1) / parts + unit - 1) / unit * unit, first = i * each;
      return Range{first, std::min(each, n - first)};
    };
    const int64_t bands = std::min<int64_t>(stripes, team.size), columns = std::max(1, team.size / stripes);
    const Range r = part(g.m, bands, team.rank % bands), s = part(g.n, columns, team.rank / bands);
    if (!r.empty() && !s.empty()) g.tile(r, s).run_serially();
  });
}

}  // namespace ozr::blas
