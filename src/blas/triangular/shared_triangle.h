// B := alpha*op(A)*B for a team whose threads have all rows and some columns of B each: every block beside the diagonal
// is packed once, by all of them together.
#pragma once

#include <atomic>

#include "blas/engine/splits.h"
#include "blas/triangular/call.h"
#include "common/barrier.h"
#include "common/road.h"
#include "common/team.h"
#include "core/service/service.h"

namespace ozr::blas {

template <class T>
constexpr const char* trmm_name = letter<T> == 's'   ? "STRMM"
                                  : letter<T> == 'd' ? "DTRMM"
                                  : letter<T> == 'c' ? "CTRMM"
                                                     : "ZTRMM";

struct TriangleTeam {  // what the threads share
  // Every thread has to reach the same sequence of meetings, so the loops in run() go only by
  // sizes that all threads have in common, never by a thread's own columns.
  ozr_barrier barrier;
  // Allocated and released by the master alone; the others use it between the meetings.
  gemm_buffer_info rows;  // a packed block of op(A)
  std::atomic<bool> short_of_memory{false};
};

template <class T>
class SharedTriangle {
 public:
  SharedTriangle(const TriangularCall<T>& x, const gemm_kernel_info<T>& info, TriangleTeam& shared, Team team)
      : x_(x), info_(info), shared_(shared), team_(team) {}

  void run() {
    // Without memory each thread multiplies its own columns by the whole triangle, which needs
    // nothing shared.
    if (!allocate()) return info_.plain(&x_.ctxt, &x_.a, &x_.b, nullptr);
    // Block by block along the depth, from the end at which B may be overwritten.
    const int64_t m = x_.b.rows, deep = shared_.rows.kb, blocks = (m + deep - 1) / deep;
    for (int64_t block = 0; block < blocks; ++block) {
      // With m = 10 and deep = 4 there are 3 blocks: a lower triangle takes first = 8, 4, 0, an
      // upper one 0, 4, 8.
      const int64_t first = (x_.lower() ? blocks - 1 - block : block) * deep;
      const Range depth{first, std::min(deep, m - first)};
      // These rows have had their own diagonal block already, so they only lack products with
      // later depths. B[depth] still has its old values here, as the products need.
      const Range finished = x_.lower() ? Range{depth.end(), m - depth.end()} : Range{0, first};
      for (int64_t i = 0; i < finished.count; i += shared_.rows.mb)
        add_product({finished.first + i, std::min(shared_.rows.mb, finished.count - i)}, depth);
      // Comes after the products, because it overwrites the rows of B that they read.
      const TriangularCall<T> on_diagonal = x_.diagonal_block(depth);
      info_.plain(&x_.ctxt, &on_diagonal.a, &on_diagonal.b, nullptr);
    }
    own_.release(&own_);
    // Another thread may still be multiplying with the shared block, so the master waits for all
    // before it releases it.
    meet();
    if (team_.master()) shared_.rows.release(&shared_.rows);
  }

 private:
  void meet() const { ozr_barrier_wait(&shared_.barrier, team_.rank, team_.size); }

  gemm_buffer_info buffers(gemm_buffer_info::Mode mode) const {
    gemm_buffer_info r = buffer_info(x_.a, x_.b, info_);
    // Half the usual depth: the blocks on the diagonal are not shared.
    const int64_t granule = info_.map.mr;
    // Half the depth, rounded up to whole granules: kb = 200 with mr = 24 gives 100, then 120.
    r.kb = (r.kb / 2 + granule - 1) / granule * granule;
    // The block grows with the team, up to tenfold, so that each thread has a fair piece of it to
    // pack.
    r.mb *= std::min(10, team_.size);
    r.mode = mode;
    r.allocate(&r);
    if (!r.base) shared_.short_of_memory = true;
    return r;
  }
  bool allocate() {
    if (team_.master()) {
      OZR_ROAD("triangular.shared_triangle");
      shared_.rows = buffers(gemm_buffer_info::packed_rows);
    }
    own_ = buffers(gemm_buffer_info::packed_columns);
    // After this all threads see the master's buffer and the final state of the flag, so all take
    // the same branch below.
    meet();
    if (!shared_.short_of_memory) return true;
    own_.release(&own_);
    if (team_.master()) {
      ozr_serv_check_ptr_and_warn(nullptr, trmm_name<T>);
      shared_.rows.release(&shared_.rows);
    }
    return false;
  }

  // B[rows] += alpha*op(A)[rows, depth] * B[depth]
  void add_product(Range rows, Range depth) {
    meet();  // nobody reads the last block any more
    blas_matrix packed_rows = getSubmatrix(0, depth.count, 0, rows.count, shared_.rows.packed_a);
    pack_slice(rows, depth, packed_rows);
    // A thread multiplies with the whole block, including the slices packed by others, so all
    // slices must be ready.
    meet();
    const T one = 1;
    for (int64_t j = 0; j < x_.b.cols; j += own_.nb) {
      const int64_t width = std::min(own_.nb, x_.b.cols - j);
      const blas_matrix source = getSubmatrix(depth.first, depth.count, j, width, x_.b);
      const blas_matrix target = getSubmatrix(rows.first, rows.count, j, width, x_.b);
      const blas_matrix panel = getSubmatrix(0, depth.count, 0, width, own_.packed_b);
      // Packed with a factor of one, since the kernel call below applies alpha.
      info_.pack_b(&source, &panel, &one, nullptr);
      info_.packed_kernel(&x_.ctxt.alpha, &packed_rows, &panel, &one, &target);
    }
  }
  void pack_slice(Range rows, Range depth, blas_matrix packed) const {
    // Cut at multiples of mr, so that no two threads write to the same packed panel.
    const Range mine = granular_split(rows.count, team_.size, team_.rank, info_.map.mr);
    // With fewer granules than threads some have nothing to pack, but they still go back to the
    // meeting in add_product.
    if (mine.empty()) return;
    const T one = 1;
    // The view is a copy, so narrowing it to this thread's slice leaves the caller's view of the
    // whole block as it was.
    resetMatrix(0, depth.count, mine.first, mine.count, packed);
    const blas_matrix block = getSubmatrix(rows.first + mine.first, mine.count, depth.first, depth.count, x_.a);
    info_.pack_a(&block, &packed, &one, nullptr);
  }

  TriangularCall<T> x_;
  const gemm_kernel_info<T>& info_;
  TriangleTeam& shared_;
  Team team_;
  gemm_buffer_info own_;
};

}  // namespace ozr::blas
