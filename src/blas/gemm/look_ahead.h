// The body for large products: groups of threads take tasks from a shared schedule (blas/engine/scheduler.h), nobody
// has a fixed part of C.
#pragma once

#include <new>

#include "blas/engine/scheduler.h"
#include "blas/gemm/bodies.h"

namespace ozr::blas {

// Multiplies large matrices with groups of threads that take packing and multiply tasks from one
// scheduler. The master allocates the buffers and starts the scheduler, then the whole team packs
// the first block of A. From there the first thread of each group leads while the others wait for
// its work, and all tasks end up in do_work. The blocks of A serve the whole team, but each group
// has a panel of B to itself. Barriers separate setup, work and release, so all threads of the
// team have to enter together.
struct GroupPlace {
  int32_t group, rank;
};
inline GroupPlace place_in_groups(const gemm_thread_opts& o) {
  const int32_t g = o.group_size, t = o.thread;
  if (!o.square_groups) return {t / g, t % g};
  // With g = 2 and 6 threads, threads 0 and 2 form group 0, and 1 and 3 form group 1. Threads 4
  // and 5 fill no square and become group 2 in plain order.
  const int32_t square = g * g, in_squares = o.team_size / square * square;  // members of a group sit g threads apart
  if (t < in_squares) return {t / square * g + t % g, t % square / g};
  return {in_squares / g + (t - in_squares) / g, (t - in_squares) % g};
}

// The team's three buffers: two blocks of A and a panel of B for each group.
template <class T>
bool allocate_look_ahead(const ThreadCall<T>& x, int32_t groups) {
  const gemm_thread_opts& o = x.opts;
  gemm_buffer_info* const r = o.first_buffers;
  for (int i = 0; i < 3; ++i) {
    r[i] = x.new_buffers();
    r[i].nb /= o.block_divisor;
    r[i].mode = i < 2 ? gemm_buffer_info::packed_rows : gemm_buffer_info::column_slots;
    r[i].mb = std::min(x.a.rows, o.kernel_block_flag ? r[i].mb * std::min(o.team_size, 64) : o.panel_rows);
    r[i].copies = groups;
  }
  for (int i = 0; i < 3; ++i) r[i].allocate(&r[i]);
  gemm_scheduler& s = *new (o.scheduler) gemm_scheduler{};
  s.m = x.c.rows, s.n = x.c.cols, s.k = x.a.cols;
  s.mb = r[0].mb, s.nb = r[0].nb, s.kb = r[0].kb;
  // The scheduler starts only once all three buffers exist. After any failure all three are
  // released, and the caller multiplies without them.
  if (r[0].base && r[1].base && r[2].base && start_scheduler(s, groups)) return true;
  for (int i = 0; i < 3; ++i) r[i].release(&r[i]);
  return false;
}

// One thread's share of a task. `packed_b` is the panel of its group.
template <class T>
void do_work(const ThreadCall<T>& x, const gemm_scheduler& s, const work_task& task, int32_t rank, int32_t count,
             const blas_matrix& packed_b) {
  const Range rows = s.rows(task), columns = s.columns(task), depth = s.depth(task);
  const blas_matrix a = getSubmatrix(0, depth.count, 0, rows.count, x.opts.first_buffers[task.buffer].packed_a);
  const blas_matrix b = getSubmatrix(0, depth.count, 0, columns.count, packed_b);
  // With 2 pieces and 4 threads on each, rank 3 of piece 1 packs slice 3 + 4 * 1 = 7 of 8.
  if (task.command == work_task::pack_a) {
    return pack_slice_of_a(x, getSubmatrix(rows.first, rows.count, depth.first, depth.count, x.a), a,
                           task.pieces * count, rank + count * task.piece);
  }
  if (task.command == work_task::pack_b) {
    return pack_slice_of_b(x, getSubmatrix(depth.first, depth.count, columns.first, columns.count, x.b), b, count,
                           rank);
  }
  const Range own = granular_split(rows.count, count, rank, x.info.map.mr);
  if (own.empty()) return;
  // Only the first block of the depth applies the caller's beta; later ones add to its result.
  const T beta = task.p == 0 ? x.ctxt.beta : T(1);
  const blas_matrix strips = getSubmatrix(0, depth.count, own.first, own.count, a);
  const blas_matrix c = getSubmatrix(rows.first + own.first, own.count, columns.first, columns.count, x.c);
  x.info.packed_kernel(&x.ctxt.alpha, &strips, &b, &beta, &c);
}

template <class T>
void omp_parallel_acopy_lookahead(ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  const GroupPlace place = place_in_groups(o);
  gemm_buffer_info* const r = o.first_buffers;
  if (blas_thread_is_master(&o, 0)) {
    OZR_ROAD("gemm.look_ahead");
    if (!allocate_look_ahead(x, o.team_size / o.group_size)) {
      blas_thread_set_status(&o, 1);
      ozr_serv_check_ptr_and_warn(nullptr, x.info.routine);
      x.info.plain(&x.ctxt, &x.a, &x.b, &x.c);
    }
  }
  // After a failure the master has finished the whole product before it gets here, so the others
  // can simply leave.
  blas_thread_barrier(&o, 0);
  if (blas_thread_get_status(&o) != 0) return;

  gemm_scheduler& s = *static_cast<gemm_scheduler*>(o.scheduler);
  const int64_t slot_bytes = s.nb * s.kb * static_cast<int64_t>(sizeof(T)) + r[2].extra_b, unit = r[2].alignment_b;
  blas_matrix packed_b = r[2].packed_b;
  // Slots are rounded up to the alignment: with a unit of 4096, 10000 bytes take 12288.
  packed_b.data += r[2].extra_b + place.group * ((slot_bytes + unit - 1) / unit * unit);
  const auto work = [&](const work_task& task, int32_t rank, int32_t count) {
    do_work(x, s, task, rank, count, packed_b);
  };
  work({0, 0, 0, work_task::pack_a, o.thread, o.team_size, 0}, 0, 1);  // the first block of A, by all
  if (place.rank == 0) init_team_info(&s.teams[place.group], o.group_size);
  // Nobody may multiply before the whole first block is packed and the group records are set up.
  blas_thread_barrier(&o, 0);
  if (place.rank == 0) lead_group(s, place.group, work);
  else wait_for_work(s.teams[place.group], place.rank, work);
  // The master may release the buffers only when no group still works with them.
  blas_thread_barrier(&o, 0);
  if (!blas_thread_is_master(&o, 0)) return;
  for (int i = 0; i < 3; ++i) r[i].release(&r[i]);
  free_scheduler(s);
}

}  // namespace ozr::blas
