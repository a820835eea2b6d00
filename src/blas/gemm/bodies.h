// What the threads of a multiply do inside their region. Each works on its own ThreadCall, whose descriptors are
// already cut to its block.
#pragma once

#include "blas/engine/splits.h"
#include "blas/gemm/thread_opts.h"
#include "common/road.h"
#include "core/blas/engine/engine.h"
#include "core/service/service.h"

namespace ozr::blas {

template <class T>
struct ThreadCall {
  gemm_call_ctxt<T> ctxt;
  blas_matrix a, b, c;
  gemm_thread_opts opts;
  gemm_kernel_info<T> info;

  gemm_buffer_info new_buffers() const { return buffer_info(a, b, info); }
  void whole(const gemm_buffer_info* shared = nullptr) const { info.whole(&ctxt, &a, &b, &c, shared, &info); }
};

// Allocates a buffer record; the team's status tells everybody after the next barrier when there was no memory.
inline void allocate(gemm_buffer_info& buffers, const gemm_thread_opts& opts) {
  buffers.allocate(&buffers);
  if (!buffers.base) blas_thread_set_status(&opts, 1);
}

// Rows of A that a team packs at once: up to ten times the kernel's own block, in whole strips.
template <class T>
int64_t shared_rows(const gemm_buffer_info& fresh, int64_t team, int64_t rows, const gemm_kernel_info<T>& info) {
  const int64_t mr = info.map.mr;
  return std::min(std::min<int64_t>(10, team) * fresh.mb, (rows + mr - 1) / mr * mr);
}

// Packs this thread's slice of a block of A into the team's buffer.
template <class T>
void pack_slice_of_a(const ThreadCall<T>& x, blas_matrix block, blas_matrix packed, int64_t pieces, int64_t piece) {
  const Range r = granular_split(block.rows, pieces, piece, x.info.map.mr);
  if (r.empty()) return;
  const T one = 1;
  resetMatrix(0, packed.rows, r.first, r.count, packed);
  resetMatrix(r.first, r.count, 0, block.cols, block);
  x.info.pack_a(&block, &packed, &one, nullptr);
}
template <class T>
void pack_slice_of_b(const ThreadCall<T>& x, blas_matrix block, blas_matrix packed, int64_t pieces, int64_t piece) {
  const Range r = granular_split(block.cols, pieces, piece, x.info.map.nr);
  if (r.empty()) return;
  const T one = 1;
  resetMatrix(0, packed.rows, r.first, r.count, packed);
  resetMatrix(0, block.rows, r.first, r.count, block);
  x.info.pack_b(&block, &packed, &one, nullptr);
}

// Each thread multiplies its block by itself.
template <class T>
void omp_no_parallel_copy(ThreadCall<T>& x) {
  x.whole();
}

// The frame of all bodies whose team needs the same rows of A: the threads pack a block of up to `rows` x kb together,
// then multiply(part, own, i, p) does one thread's work with it. `part` holds the block of A from (i, p) on and the
// beta for it, `own` the packed block and work memory. Without memory every thread runs `plain` instead.
template <class T, class Multiply, class Plain>
void share_rows_of_a(const ThreadCall<T>& x, int64_t rows, Multiply multiply, Plain plain) {
  const gemm_thread_opts& o = x.opts;
  gemm_buffer_info& shared = *o.first_buffers;
  if (o.thread == 0) {
    shared = x.new_buffers();
    shared.mb = rows;
    shared.mode = gemm_buffer_info::packed_rows;
    allocate(shared, o);
  }
  gemm_buffer_info own = x.new_buffers();
  allocate(own, o);
  blas_thread_barrier(&o, 0);
  if (blas_thread_get_status(&o) != 0) {
    if (o.thread == 0) {
      ozr_serv_check_ptr_and_warn(nullptr, x.info.routine);
      shared.release(&shared);
    }
    own.release(&own);
    return plain();
  }
  ThreadCall<T> part = x;
  for (int64_t p = 0; p < x.a.cols; p += shared.kb) {
    const int64_t depth = std::min(shared.kb, x.a.cols - p);
    if (p > 0) part.ctxt.beta = 1;
    for (int64_t i = 0; i < x.a.rows; i += rows) {
      part.a = getSubmatrix(i, std::min(rows, x.a.rows - i), p, depth, x.a);
      own.packed_a = getSubmatrix(0, depth, 0, part.a.rows, shared.packed_a);
      blas_thread_barrier(&o, 0);  // nobody reads the last block any more
      pack_slice_of_a(part, part.a, own.packed_a, o.first_size, o.thread);
      blas_thread_barrier(&o, 0);
      multiply(part, own, i, p);
    }
  }
  own.release(&own);
  blas_thread_barrier(&o, 0);
  if (o.thread == 0) shared.release(&shared);
}

// The threads of a team have the same rows of A, and each its own columns of B.
template <class T>
void omp_parallel_acopy(ThreadCall<T>& x) {
  if (x.opts.thread == 0) OZR_ROAD("gemm.shared_a");
  share_rows_of_a(
      x, shared_rows(x.new_buffers(), x.opts.first_size, x.a.rows, x.info),
      [&](ThreadCall<T>& part, const gemm_buffer_info& own, int64_t i, int64_t p) {
        part.b = getSubmatrix(p, part.a.cols, 0, x.b.cols, x.b);
        part.c = getSubmatrix(i, part.a.rows, 0, x.c.cols, x.c);
        part.whole(&own);
      },
      [&] { x.info.plain(&x.ctxt, &x.a, &x.b, &x.c); });
}

}  // namespace ozr::blas
