// The body for a grid of threads over C: those of a grid row share packed rows of A, those of a grid column packed
// columns of B.
#pragma once

#include <optional>

#include "blas/gemm/bodies.h"
#include "common/work.h"
#include "core/blas/engine/strips.h"

namespace ozr::blas {

// Many-core processors lose time on columns of C that lie a multiple of 512 bytes apart. Products go through a small
// block with other distances there. Single precision only.
template <class T>
class SpacedBlock {
 public:
  SpacedBlock(const blas_matrix& c, const gemm_thread_opts& opts, int64_t rows, int64_t columns)
      : rows_(rows), ld_((rows + 127) / 128 * 128 + 16) {
    if (letter<T> == 's' && c.ld * sizeof(T) % 512 == 0 && opts.many_core_model == 1)
      memory_ = WorkArray<T>(ld_ * columns, 4096);
  }
  explicit operator bool() const { return static_cast<bool>(memory_); }

  void multiply(const gemm_kernel_info<T>& info, T alpha, const blas_matrix& a, const blas_matrix& b, bool add,
                const blas_matrix& c) const {
    const T zero = 0;
    for (int64_t i = 0; i < c.rows; i += rows_) {
      const int64_t h = std::min(rows_, c.rows - i);
      const blas_matrix strips = getSubmatrix(0, a.rows, i, h, a);
      const blas_matrix to = blas_initialize_matrix(nullptr, nullptr, nullptr, h, c.cols, memory_.data(), ld_);
      info.packed_kernel(&alpha, &strips, &b, &zero, &to);
      (add ? sum_two_matrices : assign_matrix)(to, getSubmatrix(i, h, 0, c.cols, c));
    }
  }

 private:
  static T* column(const blas_matrix& m, int64_t j) { return reinterpret_cast<T*>(m.data) + j * m.ld; }
  static void assign_matrix(const blas_matrix& from, const blas_matrix& to) {
    for (int64_t j = 0; j < to.cols; ++j) std::copy_n(column(from, j), to.rows, column(to, j));
  }
  static void sum_two_matrices(const blas_matrix& from, const blas_matrix& to) {
    for (int64_t j = 0; j < to.cols; ++j)
      for (int64_t i = 0; i < to.rows; ++i) column(to, j)[i] = core::sum_of(column(to, j)[i], column(from, j)[i]);
  }

  int64_t rows_, ld_;
  WorkArray<T> memory_;
};

template <class T>
void omp_parallel_abcopy(ThreadCall<T>& x) {
  gemm_thread_opts& o = x.opts;
  const int64_t row_rank = o.thread, row_team = o.first_size, column_rank = o.second_rank, column_team = o.second_size;
  gemm_buffer_info &rows = *o.first_buffers, &columns = *o.second_buffers;
  const gemm_buffer_info fresh = x.new_buffers();
  const int64_t kernel_columns = fresh.nb;
  if (blas_thread_is_master(&o, 0)) {
    rows = fresh;
    rows.mb = shared_rows(fresh, row_team, x.a.rows, x.info);
    rows.mode = gemm_buffer_info::packed_rows;
    allocate(rows, o);
  }
  if (blas_thread_is_master(&o, 1)) {
    const int64_t nr = x.info.map.nr;
    columns = fresh;
    columns.nb = std::min(kernel_columns * 2 * column_team, (x.b.cols + nr - 1) / nr * nr);
    columns.mode = gemm_buffer_info::packed_columns;
    allocate(columns, o);
  }
  // Both dimensions, so that a failure anywhere has reached everybody.
  blas_thread_barrier(&o, 1);
  blas_thread_barrier(&o, 0);
  const bool first = row_rank == 0 && column_rank == 0;
  const auto release = [&] {
    if (row_rank == 0) rows.release(&rows);
    if (column_rank == 0) columns.release(&columns);
  };
  if (blas_thread_get_status(&o) != 0) {
    if (first) ozr_serv_check_ptr_and_warn(nullptr, x.info.routine);
    release();
    return x.info.plain(&x.ctxt, &x.a, &x.b, &x.c);
  }
  if (first) OZR_ROAD("gemm.shared_a_and_b");

  if (T& beta = x.ctxt.beta; beta != T(0) && beta != T(1)) {
    x.info.scale_c(&x.c, &beta);
    beta = 1;
  }
  const SpacedBlock<T> spaced(x.c, o, std::min(192 * x.info.map.mr, rows.mb), kernel_columns);
  // Grid rows can have different numbers of row blocks, yet all threads of a column pack and wait together: everybody
  // goes as many rounds as the tallest row needs, the others without rows towards the end.
  const int64_t rows_a_round = std::min<int64_t>(10, row_team) * fresh.mb;
  const int64_t rounds = (o.panel_rows + rows_a_round - 1) / rows_a_round;
  for (int64_t p = 0; p < x.a.cols; p += rows.kb) {
    const int64_t depth = std::min(rows.kb, x.a.cols - p);
    if (p > 0) x.ctxt.beta = 1;
    for (int64_t round = 0; round < rounds; ++round) {
      const int64_t i = round * rows.mb, h = std::clamp<int64_t>(x.a.rows - i, 0, rows.mb);
      const blas_matrix packed_a = getSubmatrix(0, depth, 0, h, rows.packed_a);
      if (h > 0) {
        blas_thread_barrier(&o, 0);
        pack_slice_of_a(x, getSubmatrix(i, h, p, depth, x.a), packed_a, row_team, row_rank);
        blas_thread_barrier(&o, 0);
      }
      for (int64_t j = 0; j < x.c.cols; j += columns.nb) {
        const int64_t w = std::min(columns.nb, x.c.cols - j);
        const blas_matrix packed_b = getSubmatrix(0, depth, 0, w, columns.packed_b);
        blas_thread_barrier(&o, 1);
        pack_slice_of_b(x, getSubmatrix(p, depth, j, w, x.b), packed_b, column_team, column_rank);
        blas_thread_barrier(&o, 1);
        for (int64_t s = 0; h > 0 && s < w; s += kernel_columns) {
          const int64_t width = std::min(kernel_columns, w - s);
          const blas_matrix strips = getSubmatrix(0, depth, s, width, packed_b);
          const blas_matrix c = getSubmatrix(i, h, j + s, width, x.c);
          if (spaced) spaced.multiply(x.info, x.ctxt.alpha, packed_a, strips, x.ctxt.beta == T(1), c);
          else x.info.packed_kernel(&x.ctxt.alpha, &packed_a, &strips, &x.ctxt.beta, &c);
        }
      }
    }
  }
  blas_thread_barrier(&o, 0);
  blas_thread_barrier(&o, 1);
  release();
}

}  // namespace ozr::blas
