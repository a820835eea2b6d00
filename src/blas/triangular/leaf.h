// One triangular solve or multiply in one region: each thread takes a slab of independent vectors, that is columns of B
// when A stands on the left, rows when it stands on the right.
#pragma once

#include "blas/engine/decompose.h"
#include "blas/triangular/call.h"
#include "blas/triangular/shared_triangle.h"
#include "common/team.h"

namespace ozr::blas {

template <class T>
void omp_driver_v2_leaf(const TriangularCall<T>& call) {
  // Only wide multiplies from the left share the packed triangle: for others packing is a small part of the work.
  const bool shares = !call.solves() && call.left() && call.b.rows > 2500 && call.b.cols > 256;
  TriangleTeam shared;
  run_team(call.opts->team_size, [&](Team team) {
    gemm_thread_opts o = *call.opts;
    o.team_size = o.first_size = team.size;
    o.thread = team.rank;
    o.decomposition = call.left() ? Decomposition::columns : Decomposition::rows;
    o.rounding = Rounding::register_blocks;
    const gemm_kernel_info<T> info = kernel_info(call.ctxt, call.a, call.b, call.b, o);
    TriangularCall<T> own = call;
    if (team.size > 1) partition_1d(own.b, o, info.map);
    if (team.size > 1 && shares) SharedTriangle<T>(own, info, shared, team).run();
    else info.whole(&own.ctxt, &own.a, &own.b, nullptr, nullptr, &info);
  });
}

}  // namespace ozr::blas
