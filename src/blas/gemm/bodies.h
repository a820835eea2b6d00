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
  resetMatrix(0, packed.rows, r.first, r.count, packed);
  resetMatrix(r.first, r.count, 0, block.cols, block);
  x.info.pack_a(&block, &packed, &x.ctxt.alpha, nullptr);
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
void omp_no_parallel_copy(ThreadCall<T>& x) { x.whole(); }

// The threads of a team have the same rows of A. They pack a block of it together, then each multiplies it with its
// own columns of B.
template <class T>
void omp_parallel_acopy(ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  const int64_t rank = o.thread, team = o.first_size;
  gemm_buffer_info& shared = *o.first_buffers;
  if (rank == 0) {
    OZR_ROAD("gemm.shared_a");
    shared = x.new_buffers();
    shared.mb = shared_rows(shared, team, x.a.rows, x.info);
    shared.mode = gemm_buffer_info::packed_rows;
    allocate(shared, o);
  }
  gemm_buffer_info own = x.new_buffers();
  allocate(own, o);
  blas_thread_barrier(&o, 0);
  if (blas_thread_get_status(&o) != 0) {
    if (rank == 0) {
      ozr_serv_check_ptr_and_warn(nullptr, x.info.routine);
      shared.release(&shared);
    }
    own.release(&own);
    return x.info.plain(&x.ctxt, &x.a, &x.b, &x.c);
  }
  ThreadCall<T> part = x;
  for (int64_t p = 0; p < x.a.cols; p += shared.kb) {
    const int64_t depth = std::min(shared.kb, x.a.cols - p);
    if (p > 0) part.ctxt.beta = 1;
    part.b = getSubmatrix(p, depth, 0, x.b.cols, x.b);
    for (int64_t i = 0; i < x.a.rows; i += shared.mb) {
      const int64_t rows = std::min(shared.mb, x.a.rows - i);
      part.a = getSubmatrix(i, rows, p, depth, x.a);
      part.c = getSubmatrix(i, rows, 0, x.c.cols, x.c);
      own.packed_a = getSubmatrix(0, depth, 0, rows, shared.packed_a);
      blas_thread_barrier(&o, 0);  // nobody reads the last block any more
      pack_slice_of_a(part, part.a, own.packed_a, team, rank);
      blas_thread_barrier(&o, 0);
      part.whole(&own);
    }
  }
  own.release(&own);
  blas_thread_barrier(&o, 0);
  if (rank == 0) shared.release(&shared);
}

}  // namespace ozr::blas
