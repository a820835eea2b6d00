// Large products whose threads share no packed operands: blocks of C in free pieces.
#pragma once

#include "blas/engine/free_pieces.h"
#include "blas/gemm/bodies.h"
#include "blas/gemm/thread_options.h"
#include "common/road.h"

namespace ozr::blas {

// The grid of `blocks` over C that packs least: rows once for every widest piece of columns, columns once a block.
template <class T>
Grid grid_of_free_blocks(int64_t m, int64_t n, int64_t blocks) {
  const auto packed = [&](int64_t gm) {  // elements for each multiplication
    return double(gm) / m + 1 / std::min<double>(widest_piece<T>, double(n) * gm / blocks);
  };
  int64_t best = 1;
  for (int64_t gm = 2; gm <= blocks; ++gm)
    if (blocks % gm == 0 && packed(gm) < packed(best)) best = gm;
  return {best, blocks / best, 1};
}

// False: the product is not of this kind, or there is no memory; nothing is done then.
template <class T>
bool multiply_in_free_pieces(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b,
                             const blas_matrix& c, const gemm_thread_opts& opts) {
  if (opts.cpu_class == cpu::many_core) return false;
  const double operations = (is_complex<T> ? 8.0 : 2.0) * c.rows * c.cols * a.cols;
  if (!is_worth_pieces(operations)) return false;
  gemm_thread_opts plan = opts;
  set_thread_opts(ctxt, a, b, c, plan);
  if (plan.body == Body::simple_3d || plan.decomposition == Decomposition::depth) return false;

  const ThreadCall<T> whole{ctxt, a, b, c, opts, kernel_info(ctxt, a, b, c, opts)};
  const int64_t blocks = opts.team_size, mr = whole.info.map.mr, nr = whole.info.map.nr;
  const Grid grid = grid_of_free_blocks<T>(c.rows, c.cols, blocks);
  const bool by_columns = c.cols * grid.m >= c.rows * grid.n;  // the longer side of a block
  const auto rows = [&](int64_t block) { return block_split(c.rows, grid.m, block % grid.m, mr); };
  const auto columns = [&](int64_t block) { return block_split(c.cols, grid.n, block / grid.m, nr); };
  const bool done = run_free_pieces(
      operations, blocks, blocks, by_columns ? nr : mr, widest_piece<T>,
      [&](int64_t block) { return (by_columns ? columns(block) : rows(block)).count; },
      [&](int64_t block, Range lines) {
        Range r = rows(block), s = columns(block);
        Range& cut = by_columns ? s : r;
        cut = {cut.first + lines.first, lines.count};
        if (r.empty() || s.empty()) return;
        ThreadCall<T> piece = whole;
        piece.a = getSubmatrix(r.first, r.count, 0, a.cols, a);
        piece.b = getSubmatrix(0, b.rows, s.first, s.count, b);
        piece.c = getSubmatrix(r.first, r.count, s.first, s.count, c);
        piece.whole();
      },
      [&] { whole.whole(); });
  if (done) OZR_ROAD("gemm.free_pieces");
  return done;
}

}  // namespace ozr::blas
