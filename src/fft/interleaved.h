// Few interleaved transforms over threads. Dealt out whole they would share every cache line that is written, so the
// team takes the lines of all of them, one dimension after the other.
#pragma once

#include "core/fft/grid.h"
#include "core/fft/kernels.h"
#include "fft/passes.h"

namespace ozr::fft {

// Whether to. `distance` and `stride` are those of the results, `unit` the elements of a cache line.
inline bool shares_interleaved(const dft_node* node, int64_t distance, int64_t stride, int64_t unit) {
  constexpr int64_t enough = 4;  // cache lines of each thread, of which only the outer ones are shared
  const int64_t threads = threads_for(node, INT64_MAX);
  return node->rank > 1 && node->howmany > 1 && node->size_prod >= large_together && threads > 1 &&
         std::abs(distance) < std::abs(stride) && node->howmany < enough * unit * threads;
}

// Calls transform(input offset, output offset, lines, work) for the lines along `axis` of a grid whose last dimension
// is the batch.
template <class Transform>
int32_t share_lines(const dft_node* top, const Grid& g, int axis, int64_t enough, void* work, Transform transform) {
  int split = axis == 0 ? 1 : 0;
  for (int d = split + 1; d < g.rank - 1; ++d)
    if (d != axis && g.length[d] >= std::min(g.length[split], threads_for(top, INT64_MAX))) split = d;
  return in_pieces(top, g.length[split], work, [&](Range r, void* buffer) {
    Grid piece = g;
    piece.length[split] = r.count;
    each_group(piece, 0, axis, enough, [&](const LineGroup& lines) {
      transform(r.first * g.in[split] + lines.in, r.first * g.out[split] + lines.out, lines, buffer);
    });
    return int32_t{success};
  });
}

// Complex transforms along the dimension of `node`. The first node knows the threads.
template <class R>
int32_t share_complex_lines(const dft_node* top, dft_node* node, const Grid& g, const std::complex<R>* in,
                            std::complex<R>* out, bool backward, void* work) {
  const int axis = static_cast<int>(node->dim_index);
  return share_lines(
      top, g, axis, lanes<R>() / 2, work, [&](int64_t from, int64_t to, const LineGroup& l, void* buffer) {
        int32_t unused = success;
        kernel::complex_rows_out(in + from, out + to, &g.in[axis], &l.in_distance, &g.out[axis], &l.out_distance,
                                 &l.count, complex_kernel<R>(node, backward), node, &unused, buffer);
      });
}

}  // namespace ozr::fft
