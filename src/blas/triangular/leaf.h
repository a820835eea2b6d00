// One triangular solve or multiply in one region: each thread takes a slab of independent vectors, that is columns of B
// when A stands on the left, rows when it stands on the right.
#pragma once

#include <optional>

#include "blas/triangular/call.h"
#include "blas/triangular/shared_triangle.h"
#include "common/caches.h"
#include "common/team.h"
#include "core/blas/free_cuts.h"

namespace ozr::blas {

template <class T>
void omp_driver_v2_leaf(const TriangularCall<T>& call) {
  // Only wide multiplies from the left share the packed triangle: for others packing is a small part of the work.
  const bool shares = !call.solves() && call.left() && call.b.rows > 2500 && call.b.cols > 256;
  TriangleTeam shared;
  run_team(call.opts->team_size, [&](Team team) {
    const gemm_kernel_info<T> info = kernel_info(call.ctxt, call.a, call.b, call.b, *call.opts);
    TriangularCall<T> own = call;
    // From the right, no line of the cache belongs to two threads if all columns of B can be cut between two.
    std::optional<core::FreeCuts> cuts;
    int64_t before = 0;
    if (!call.left() && call.b.ld % cache_line<T> == 0) {
      cuts.emplace();  // results may not depend on where B lies
      before = before_in_line(reinterpret_cast<const T*>(call.b.data));
    }
    const int64_t unit = call.left() ? 1 : cache_line<T>;
    own.b = call.vectors_of_b(split_by_lines(call.vectors(), team.size, team.rank, unit, before));
    if (team.size > 1 && shares) SharedTriangle<T>(own, info, shared, team).run();
    else info.whole(&own.ctxt, &own.a, &own.b, nullptr, nullptr, &info);
  });
}

}  // namespace ozr::blas
