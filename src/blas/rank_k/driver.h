// The road of every update of one triangle, from its entry to the bodies in the region.
#pragma once

#include "blas/interface1/rank_k.h"
#include "blas/rank_k/bodies.h"
#include "blas/rank_k/free_pieces.h"
#include "blas/rank_k/thread_options.h"
#include "blas/rank_k/update.h"
#include "blas/rank_k/whole_product.h"
#include "common/team.h"
#include "ozr/blas.h"
#include "ozr/serv.h"

namespace ozr::blas {

template <class T>
const char* routine_name(Operation operation) {  // for warnings
  static constexpr const char* names[][5] = {{"SSYRK", "", "SSYR2K", "", "SGEMMT"},
                                             {"DSYRK", "", "DSYR2K", "", "DGEMMT"},
                                             {"CSYRK", "CHERK", "CSYR2K", "CHER2K", "CGEMMT"},
                                             {"ZSYRK", "ZHERK", "ZSYR2K", "ZHER2K", "ZGEMMT"}};
  const auto& row = names[letter<T> == 's' ? 0 : letter<T> == 'd' ? 1 : letter<T> == 'c' ? 2 : 3];
  return row[operation == Operation::syrk         ? 0
             : operation == Operation::herk       ? 1
             : operation == Operation::syr2k_pass ? 2
             : operation == Operation::her2k_pass ? 3
                                                  : 4];
}

template <class T>
void run_body(ThreadCall<T> x) {
  if (x.opts.decomposition == Decomposition::depth) return block_by_k_omp(x);
  if (x.opts.body == Body::parallel_acopy) return rankk_copya_omp(x);
  if (x.opts.thread == 0) OZR_ROAD("rank_k.panels");
  rankk_omp(x);
}

// `serially` makes the same call on the serial kernel.
template <class T, class Serially>
void rank_k_omp_driver_v2(const TriangleUpdate<T>& update, gemm_thread_opts& opts, Serially serially) {
  ozr_barrier barrier;
  gemm_buffer_info buffers;
  opts.first_barrier = &barrier;
  opts.first_buffers = &buffers;
  const gemm_thread_opts plan = opts;  // the first threads write into `opts` while late ones still copy
  run_team(opts.domain_threads, [&](Team team) {
    if (team.size == 1) return serially();
    gemm_thread_opts o = plan;
    o.thread = team.rank;
    o.team_size = team.size;
    set_triangle_thread_opts<T>(update.n, update.alpha == T(0) ? 0 : update.k, o);
    o.first_size = o.team_size;
    const bool works = o.thread < o.team_size;
    if (works) run_body(update.call(o));
    if (!update.has_two_passes()) return;
    // Panels of columns stay with their threads; the other bodies move parts of C to others.
    if (o.decomposition != Decomposition::columns || o.body == Body::parallel_acopy) team.barrier();
    if (works) run_body(update.second_pass().call(o));
  });
}

template <class T, class Serially>
void update_triangle_of_c(const TriangleUpdate<T>& update, Serially serially) {
  if (update.changes_nothing()) return;
  if (!update.is_sound()) return serially();  // the kernel reports wrong arguments
  const bool interface_2 = ozr_blas_get_kernel_api_version() == 2;
  // Asking for threads would take as long as these.
  const bool tiny = (update.n | update.k) < 32 || (update.n < 32 && update.n * update.n * update.k < 8192);
  if (interface_2 && tiny) return serially();
  if ((interface_2 || update.has_two_passes()) && update_by_whole_product(update, serially)) return;
  if (!interface_2) return rank_k_omp_driver_v1(update);
  const int64_t threads = threads_for_triangle<T>(update.n, update.k, update.has_two_passes());
  if (threads <= 1) return serially();
  gemm_thread_opts opts;
  initialize_thread_opts(opts);
  opts.domain_threads = static_cast<int32_t>(threads);
  if (update_in_free_pieces(update, opts, serially)) return;
  rank_k_omp_driver_v2(update, opts, serially);
}

}  // namespace ozr::blas
