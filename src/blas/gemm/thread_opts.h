// Every decision about threads that one matrix multiply makes, from the entry to the bodies in the region.
//
// The entry owns the record. Threads work on copies; what the team shares (scheduler area, status word) stays in the
// entry's record, and the pointers in each copy lead there: copy the record, never re-aim them.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "common/barrier.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {

enum class Decomposition : int32_t {
  rows = 0,
  columns = 1,
  grid_by_columns = 2,
  grid_by_rows = 3,
  none = 4,
  depth = 5,
  depth_whole_c = 6,
  look_ahead = 7
};
enum class Body : int32_t {
  no_parallel_copy = 0,
  parallel_acopy = 1,
  parallel_acopy_lookahead = 2,
  parallel_abcopy = 4,
  simple_3d = 5
};
enum class Rounding : int32_t { balanced = 0, remainder_first = 1, register_blocks = 2 };

struct gemm_buffer_info;

struct gemm_thread_opts {
  int32_t cpu_class;
  int32_t thread;  // in a copying body: the rank within the first-level team
  int32_t domain_threads;
  int32_t team_size;
  int32_t first_size;   // threads of the first-level team
  int32_t second_rank;  // -1: no second-level team
  int32_t dynamic;      // the setting when the call began: another thread may change it, and all of a team must agree
  int32_t second_size;
  int32_t second_size_again;
  int32_t group_size;  // threads of a look-ahead group: 1, 2 or 4
  int32_t grid_m, grid_n, grid_k;
  int32_t block_divisor;  // of the look-ahead body's column block
  int32_t kernel_block_flag;
  int32_t interface_level;
  int64_t panel_rows;  // row block of the look-ahead body's A buffers when kernel_block_flag is 0;
                       // for parallel_abcopy, the rows of the tallest row of the grid
  int32_t remainder;   // left by the last split that hands it to the first threads
  int32_t unused76;
  Decomposition decomposition;
  Body body;
  Rounding rounding;
  int32_t square_groups;
  int32_t many_core_model;
  int32_t team_slots;
  int32_t first_index;  // slot of the first-level team, -1: none
  int32_t unused108;
  gemm_buffer_info* first_buffers;
  ozr_barrier* first_barrier;
  int32_t second_index;
  int32_t unused132;
  gemm_buffer_info* second_buffers;
  ozr_barrier* second_barrier;
  void* scheduler;  // -> scheduler_area of the entry's record
  union {
    unsigned char scheduler_area[160];
    struct {  // a no-copy split has no scheduler and keeps its block sizes here
      unsigned char before[40];
      int64_t mb, nb, kb;
    } blocks;
  };
  int32_t* status;      // -> status_word of the entry's record
  int32_t status_word;  // 0 well, 1 some thread got no packing buffer
  uint32_t mxcsr;
  int32_t strict;
  int32_t unused340;
  void (*region_body)();
};
static_assert(sizeof(gemm_thread_opts) == 352);
static_assert(offsetof(gemm_thread_opts, panel_rows) == 64 && offsetof(gemm_thread_opts, decomposition) == 80);
static_assert(offsetof(gemm_thread_opts, first_buffers) == 112 && offsetof(gemm_thread_opts, scheduler) == 152);
static_assert(offsetof(gemm_thread_opts, blocks.mb) == 200 && offsetof(gemm_thread_opts, status) == 320);
static_assert(offsetof(gemm_thread_opts, mxcsr) == 332 && offsetof(gemm_thread_opts, region_body) == 344);

// A call's own record, before its team size is known.
inline void initialize_thread_opts(gemm_thread_opts& opts) {
  opts = {};
  opts.block_divisor = 1;
  opts.interface_level = 2;
  opts.team_slots = 3;
  opts.scheduler = opts.scheduler_area;
  opts.status = &opts.status_word;
  opts.mxcsr = __builtin_ia32_stmxcsr();
  opts.cpu_class = ozr_serv_cpu_detect();
  opts.domain_threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  opts.dynamic = ozr_serv_get_dynamic();
}

// Meetings of one team dimension: 0 the first-level team, 1 the second-level one.
inline void blas_thread_barrier(const gemm_thread_opts* r, int32_t dimension) {
  if (dimension == 0) ozr_barrier_wait(r->first_barrier, r->thread, r->first_size);
  else ozr_barrier_wait(r->second_barrier, r->second_rank, r->second_size);
}
inline int32_t blas_thread_is_master(const gemm_thread_opts* r, int32_t dimension) {
  return dimension == 0 ? r->thread == 0 : dimension == 1 ? r->second_rank == 0 : 0;
}
inline void blas_thread_set_status(const gemm_thread_opts* r, int32_t value) {
  std::atomic_ref(*r->status).store(value, std::memory_order_relaxed);
}
inline int32_t blas_thread_get_status(const gemm_thread_opts* r) {
  return std::atomic_ref(*r->status).load(std::memory_order_relaxed);
}

}  // namespace ozr::blas
