// What the threads do inside the region of an update of one triangle, C := alpha*A*B + beta*C: panels of columns, with
// or without shared packed rows of A, or slices of the depth.
#pragma once

#include "blas/gemm/bodies.h"
#include "blas/gemm/split_depth.h"

namespace ozr::blas {

// Updates what a block of C has of the triangle; its elements (i, i + diagonal) are C's diagonal. That is a square on
// the diagonal, a rectangle beside it and full rows below or above, some of which can be missing.
template <class T>
void rankk_omp_pst(const ThreadCall<T>& x, int64_t diagonal) {
  const int64_t m = x.c.rows, n = x.c.cols;
  const bool lower = x.ctxt.uplo_code == uplo_lower;
  const int64_t first = std::clamp<int64_t>(-diagonal, 0, m), end = std::clamp(n - diagonal, first, m);
  const auto update = [&](Range rows, Range columns, Operation operation) {
    if (rows.empty() || columns.empty()) return;
    ThreadCall<T> part = x;
    part.ctxt.operation = operation;
    part.a = getSubmatrix(rows.first, rows.count, 0, x.a.cols, x.a);
    part.b = getSubmatrix(0, x.b.rows, columns.first, columns.count, x.b);
    part.c = getSubmatrix(rows.first, rows.count, columns.first, columns.count, x.c);
    part.whole();
  };
  const Range crossed{first, end - first};
  const int64_t left = first + diagonal, right = end + diagonal;
  update(crossed, lower ? Range{0, left} : Range{right, n - right}, Operation::gemm);
  update(crossed, {left, right - left}, x.ctxt.operation);
  update(lower ? Range{end, m - end} : Range{0, first}, {0, n}, Operation::gemm);
}

// As above, but the kernels may know how to do the block at once.
template <class T>
void update_triangle(const ThreadCall<T>& x, int64_t diagonal, const gemm_buffer_info* shared = nullptr) {
  if (x.info.triangle_hook(&x.ctxt, &x.a, &x.b, &x.c, &diagonal, shared, &x.info) != 0) rankk_omp_pst(x, diagonal);
}

// Each thread updates its own columns.
template <class T>
void rankk_omp(ThreadCall<T>& x) {
  const int64_t n = x.c.rows, k = x.a.cols;
  const bool lower = x.ctxt.uplo_code == uplo_lower;
  const Range columns = equal_area_split(n, 0, lower, x.opts.team_size, x.opts.thread);
  if (columns.empty()) return;
  const Range rows = lower ? Range{columns.first, n - columns.first} : Range{0, columns.end()};
  ThreadCall<T> panel = x;
  panel.a = getSubmatrix(rows.first, rows.count, 0, k, x.a);
  panel.b = getSubmatrix(0, k, columns.first, columns.count, x.b);
  panel.c = getSubmatrix(rows.first, rows.count, columns.first, columns.count, x.c);
  update_triangle(panel, rows.first - columns.first);
}

// The same with rows of A that the team packs together, in blocks of rows as long as fit.
template <class T>
void rankk_copya_omp(ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  if (o.thread == 0) OZR_ROAD("rank_k.shared_a");
  const bool lower = x.ctxt.uplo_code == uplo_lower;
  const int64_t n = x.c.rows, most_rows = 104 * x.new_buffers().mb;  // 160 kB a line of the depth
  share_rows_of_a(
      x, std::min(most_rows, n),
      [&](ThreadCall<T>& part, const gemm_buffer_info& own, int64_t i, int64_t p) {
        const int64_t rows = part.a.rows, full_columns = lower ? i : n - i - rows;
        Range columns = equal_area_split(rows, full_columns, lower, o.team_size, o.thread);
        if (columns.empty()) return;
        if (!lower) columns.first += i;
        part.b = getSubmatrix(p, part.a.cols, columns.first, columns.count, x.b);
        part.c = getSubmatrix(i, rows, columns.first, columns.count, x.c);
        update_triangle(part, i - columns.first, &own);
      },
      [&] { rankk_omp(x); });
}

// Every thread computes the whole triangle over its slice of the depth: the first one in C, the others in squares of
// their own, which are then added up.
template <class T>
void block_by_k_omp(ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  const int64_t n = x.c.rows, t = o.thread, team = o.team_size;
  if (t == 0) {
    OZR_ROAD("rank_k.split_k");
    o.first_buffers->base = static_cast<char*>(ozr_serv_allocate(sizeof(T) * (team - 1) * n * n, 128));
    ozr_serv_check_ptr_and_warn(o.first_buffers->base, x.info.routine);
  }
  blas_thread_barrier(&o, 0);
  T* const squares = reinterpret_cast<T*>(o.first_buffers->base);
  if (!squares) return rankk_omp(x);
  ThreadCall<T> part = x;
  const Range depth = depth_slice(x.a.cols, team, t);
  part.a = getSubmatrix(0, n, depth.first, depth.count, x.a);
  part.b = getSubmatrix(depth.first, depth.count, 0, n, x.b);
  if (t > 0) {
    part.ctxt.beta = 0;
    part.c = blas_initialize_matrix(nullptr, nullptr, "N", n, n, squares + (t - 1) * n * n, n);
  }
  update_triangle(part, 0);
  blas_thread_barrier(&o, 0);
  const bool lower = x.ctxt.uplo_code == uplo_lower;
  const Range columns = equal_area_split(n, 0, lower, team, t);
  for (int64_t j = columns.first; j < columns.end(); ++j) {
    const int64_t i = lower ? j : 0, count = lower ? n - j : j + 1;
    sum_and_scale_matrices(count, {0, 1}, T(1), reinterpret_cast<T*>(x.c.at(i, j)), x.c.ld, squares + i + j * n, n,
                           n * n, team - 1);
  }
  blas_thread_barrier(&o, 0);
  if (t == 0) ozr_serv_deallocate(squares);
}

}  // namespace ozr::blas
