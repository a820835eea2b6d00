// Runs one multiply on a team: thread options, decomposition and body on every thread.
#pragma once

#include "blas/engine/decompose.h"
#include "blas/gemm/free_pieces.h"
#include "blas/gemm/look_ahead.h"
#include "blas/gemm/shared_grid.h"
#include "blas/gemm/split_depth.h"
#include "blas/gemm/thread_options.h"

namespace ozr::blas {

template <class T>
using RegionBody = void (*)(ThreadCall<T>&);

template <class T>
RegionBody<T> region_body(const gemm_thread_opts& o) {
  if (o.decomposition == Decomposition::depth) return gblock_by_k_omp<T>;
  switch (o.body) {
    case Body::parallel_acopy: return omp_parallel_acopy<T>;
    case Body::parallel_acopy_lookahead: return omp_parallel_acopy_lookahead<T>;
    case Body::parallel_abcopy: return omp_parallel_abcopy<T>;
    default: return omp_no_parallel_copy<T>;
  }
}

// Opens the region. On each thread `choose(opts, team)` decides how the team shares the multiply, `call(opts)` gives
// the thread's call, and `own_block` multiplies a block that no other thread has a part in. `opts` is the entry's own
// record, which holds what the team shares; its team size is at least 2, and neither alpha nor the depth is zero.
template <class T, class Choose, class Call, class OwnBlock>
void multiply_on_team(const gemm_thread_opts& opts, Choose&& choose, Call&& call, OwnBlock&& own_block) {
  const int64_t slots = opts.team_size / 2 + 3;
  const WorkArray<gemm_buffer_info> buffers(slots);
  const WorkArray<ozr_barrier> barriers(slots);
  if (!buffers || !barriers) {
    ThreadCall<T> x = call(opts);
    return own_block(x);
  }
  for (int64_t i = 0; i < slots; ++i) new (&barriers[i]) ozr_barrier;

  const gemm_thread_opts plan = opts;  // the first threads write into `opts` while late ones still copy
  run_team(opts.team_size, [&](Team team) {
    gemm_thread_opts o = plan;
    o.team_size = team.size;
    o.thread = team.rank;
    if (team.size > 1) choose(o, team);
    ThreadCall<T> x = call(o);
    if (team.size == 1) return own_block(x);
    const RegionBody<T> body = region_body<T>(o);
    const bool alone = body == RegionBody<T>(omp_no_parallel_copy<T>);
    if (o.decomposition != Decomposition::depth) decompose_matrices(x.a, x.b, x.c, x.opts, x.info.map);
    if (alone && x.opts.thread == 0) OZR_ROAD("gemm.own_blocks");
    x.opts.first_buffers = &buffers[std::max(x.opts.first_index, 0)];
    x.opts.first_barrier = &barriers[std::max(x.opts.first_index, 0)];
    x.opts.second_buffers = &buffers[std::max(x.opts.second_index, 0)];
    x.opts.second_barrier = &barriers[std::max(x.opts.second_index, 0)];
    if (x.opts.thread >= x.opts.team_size) return;
    if (alone) own_block(x);
    else body(x);
  });
}

template <class T>
void gemm_omp_driver_v2(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                        const gemm_thread_opts& opts) {
  const auto call = [&](const gemm_thread_opts& o) {
    return ThreadCall<T>{ctxt, a, b, c, o, kernel_info(ctxt, a, b, c, o)};
  };
  if (nocopy_checker(ctxt, a, b, c, opts)) {
    gemm_thread_opts o = opts;
    set_thread_opts(ctxt, a, b, c, o);
    if (omp_simple_3d(call(o))) return;
  }
  if (multiply_in_free_pieces(ctxt, a, b, c, opts)) return;
  const auto choose = [&](gemm_thread_opts& o, Team) {
    const int32_t team = o.team_size;
    set_thread_opts(ctxt, a, b, c, o);
    if (o.body != Body::simple_3d) return;
    o.team_size = team;  // only for a team smaller than asked, or without memory for panels
    o.decomposition = c.rows > c.cols ? Decomposition::rows : Decomposition::columns;
  };
  multiply_on_team<T>(opts, choose, call, omp_no_parallel_copy<T>);
}

}  // namespace ozr::blas
