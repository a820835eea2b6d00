// The two bodies that cut the depth: several threads compute the same block of C, the first one in place, the others
// in panels of their own, which are then added up.
#pragma once

#include "blas/gemm/bodies.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas/engine/strips.h"

namespace ozr::blas {

// Partial results: equal panels one after the other, columns a little off the powers of two.
template <class T>
struct Panels {
  T* first;
  int64_t ld, stride;

  static int64_t padded(int64_t rows) {
    constexpr int64_t unit = 512 / sizeof(T);
    return (rows + unit - 1) / unit * unit + unit / 8;
  }
  T* at(int64_t panel, int64_t i, int64_t j) const { return first + panel * stride + i + j * ld; }
};

// C := beta*C + the sum of `count` panels, in their order, which begin at `first`. With beta 0 C isn't read.
template <class T>
void sum_and_scale_matrices(int64_t rows, Range columns, T beta, T* c, int64_t ldc, const T* first, int64_t ld,
                            int64_t stride, int64_t count) {
  for (int64_t j = columns.first; j < columns.end(); ++j) {
    T* to = c + j * ldc;
    for (int64_t i0 = 0; i0 < rows; i0 += 256) {  // a piece that stays in the first cache
      const int64_t n = std::min<int64_t>(256, rows - i0);
      T sum[256];
      std::copy_n(first + i0 + j * ld, n, sum);
      for (int64_t p = 1; p < count; ++p) {
        const T* from = first + p * stride + i0 + j * ld;
        for (int64_t i = 0; i < n; ++i) sum[i] = core::sum_of(sum[i], from[i]);
      }
      if (beta == T(0)) {
        std::copy_n(sum, n, to + i0);
      } else if (beta == T(1)) {
        for (int64_t i = 0; i < n; ++i) to[i0 + i] = core::sum_of(to[i0 + i], sum[i]);
      } else {
        for (int64_t i = 0; i < n; ++i) to[i0 + i] = beta * to[i0 + i] + sum[i];
      }
    }
  }
}

// Runs inside the driver's region, on a grid of exactly the team's threads.
template <class T>
void gblock_by_k_omp(ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  const int64_t plane = int64_t{o.grid_m} * o.grid_n, t = o.thread, slices = o.grid_k;
  const int64_t slice = t / plane, i = t % plane % o.grid_m, j = t % plane / o.grid_m;
  const Range rows = near_even_split(x.c.rows, o.grid_m, i), columns = near_even_split(x.c.cols, o.grid_n, j);
  const Range depth = block_split(x.a.cols, slices, slice);
  // Many-core processors keep the kernel off a C whose columns lie a multiple of 512 bytes apart.
  const bool all_in_panels = letter<T> == 's' && x.c.ld * sizeof(T) % 512 == 0 && o.many_core_model == 1 && slices > 1;
  const int64_t panel_count = all_in_panels ? slices : slices - 1;
  Panels<T> panels{nullptr, Panels<T>::padded(x.c.rows), Panels<T>::padded(x.c.rows) * x.c.cols};
  if (slices > 1) {
    if (t == 0) {
      OZR_ROAD("gemm.split_k");
      o.first_buffers->base = static_cast<char*>(ozr_serv_allocate(sizeof(T) * panel_count * panels.stride, 4096));
      ozr_serv_check_ptr_and_warn(o.first_buffers->base, x.info.routine);
    }
    ozr_barrier_wait(o.first_barrier, t, o.team_size);
    panels.first = reinterpret_cast<T*>(o.first_buffers->base);
    if (!panels.first) {
      if (t == 0) omp_no_parallel_copy(x);
      return;
    }
  }
  ThreadCall<T> part = x;
  part.a = getSubmatrix(rows.first, rows.count, depth.first, depth.count, x.a);
  part.b = getSubmatrix(depth.first, depth.count, columns.first, columns.count, x.b);
  part.c = getSubmatrix(rows.first, rows.count, columns.first, columns.count, x.c);
  T* const c = reinterpret_cast<T*>(part.c.data);
  const int64_t panel = all_in_panels ? slice : slice - 1;
  if (panel >= 0) {
    part.ctxt.beta = 0;
    part.c = blas_initialize_matrix(nullptr, nullptr, "N", rows.count, columns.count,
                                    panels.at(panel, rows.first, columns.first), panels.ld);
  }
  part.whole();
  if (slices == 1) return;
  ozr_barrier_wait(o.first_barrier, t, o.team_size);
  sum_and_scale_matrices(rows.count, block_split(columns.count, slices, slice), all_in_panels ? x.ctxt.beta : T(1), c,
                         x.c.ld, panels.at(0, rows.first, columns.first), panels.ld, panels.stride, panel_count);
  ozr_barrier_wait(o.first_barrier, t, o.team_size);
  if (t == 0) ozr_serv_deallocate(panels.first);
}

// Opens its own region for a grid of tasks that can be larger than the team. False: no memory, nothing done.
template <class T>
bool omp_simple_3d(const ThreadCall<T>& x) {
  const gemm_thread_opts& o = x.opts;
  const int64_t gm = o.grid_m, gn = o.grid_n, gk = o.grid_k, tasks = gm * gn * gk;
  const int64_t mb = o.blocks.mb, nb = o.blocks.nb, kb = o.blocks.kb;
  // Blocks of C one after the other, the panels of each together.
  Panels<T> panels{nullptr, Panels<T>::padded(mb), Panels<T>::padded(mb) * nb};
  WorkArray<T> memory;
  if (gk > 1) {
    memory = WorkArray<T>(gm * gn * (gk - 1) * panels.stride, 2 << 20);
    if (memory.missing(x.info.routine)) return false;
    panels.first = memory.data();
  }
  OZR_ROAD("gemm.no_copy_3d");
  run_team(std::min<int64_t>(o.domain_threads, tasks), [&](Team team) {
    if (team.size == 1) return x.whole();  // many small blocks would take a thread longer
    const Range own = block_split(tasks, team.size, team.rank);
    const auto for_each_task = [&](auto&& run) {
      for (int64_t t = own.first; t < own.end(); ++t) {
        const int64_t s = t / (gm * gn), i = t % (gm * gn) % gm, j = t % (gm * gn) / gm;
        run(s, Range{i * mb, std::min(mb, x.c.rows - i * mb)}, Range{j * nb, std::min(nb, x.c.cols - j * nb)},
            panels.first + (gk - 1) * (i + j * gm) * panels.stride);
      }
    };
    for_each_task([&](int64_t s, Range rows, Range columns, T* partial) {
      const Range depth{s * kb, std::min(kb, x.a.cols - s * kb)};
      ThreadCall<T> part = x;
      part.a = getSubmatrix(rows.first, rows.count, depth.first, depth.count, x.a);
      part.b = getSubmatrix(depth.first, depth.count, columns.first, columns.count, x.b);
      part.c = getSubmatrix(rows.first, rows.count, columns.first, columns.count, x.c);
      if (s > 0) {
        part.ctxt.beta = 0;
        part.c.data = reinterpret_cast<char*>(partial + (s - 1) * panels.stride);
        part.c.ld = panels.ld;
      }
      part.whole();
    });
    if (gk == 1) return;
    team.barrier();
    for_each_task([&](int64_t s, Range rows, Range columns, const T* partial) {
      sum_and_scale_matrices(rows.count, block_split(columns.count, gk, s), T(1),
                             reinterpret_cast<T*>(x.c.at(rows.first, columns.first)), x.c.ld, partial, panels.ld,
                             panels.stride, gk - 1);
    });
  });
  return true;
}

}  // namespace ozr::blas
