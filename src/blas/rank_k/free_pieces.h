// Updates of one triangle whose threads share no packed operands: squares of C, and triangles on its diagonal, in free
// pieces.
#pragma once

#include <cmath>

#include "blas/engine/free_pieces.h"
#include "blas/rank_k/bodies.h"
#include "blas/rank_k/thread_options.h"
#include "blas/rank_k/update.h"

namespace ozr::blas {

// Blocks along a side of C. A triangle of g x g blocks has the work of g*g/2 squares, best a multiple of the threads.
template <class T>
int64_t free_blocks_a_side(int64_t n, int64_t threads) {
  const auto least = static_cast<int64_t>(std::ceil(std::sqrt(2.0 * threads)));
  int64_t side = least;
  while (side < 2 * least && side * side % (2 * threads) != 0) ++side;
  if (side == 2 * least) side = least;
  while (n > side * widest_piece<T>) side *= 2;
  return side;
}

// False: the update is not of this kind, or there is no memory; nothing is done then.
template <class T, class Serially>
bool update_in_free_pieces(const TriangleUpdate<T>& update, const gemm_thread_opts& opts, Serially serially) {
  const int64_t n = update.n, side = free_blocks_a_side<T>(n, opts.domain_threads), squares = side * (side - 1) / 2;
  if (opts.cpu_class == cpu::many_core || n < side * (widest_piece<T> / 6)) return false;
  if (split_depth_of_triangle<T>(n, update.k, opts.domain_threads, opts.cpu_class)) return false;

  const ThreadCall<T> first = update.call(opts), second = update.second_pass().call(opts);
  const bool lower = update.is_lower();
  const int64_t mr = first.info.map.mr, nr = first.info.map.nr;
  struct Block {
    Range rows, columns;
  };
  const auto block = [&](int64_t i) -> Block {  // squares first, the triangles have half the work
    const auto lines = [&](int64_t x) { return block_split(n, side, x, mr); };
    if (i >= squares) return {lines(i - squares), lines(i - squares)};
    int64_t far = 1;
    while (i >= far) i -= far++;
    return lower ? Block{lines(far), lines(i)} : Block{lines(i), lines(far)};
  };
  const double operations = (is_complex<T> ? 4.0 : 1.0) * n * n * update.k * (update.has_two_passes() ? 2 : 1);
  const bool done = run_free_pieces(
      operations, opts.domain_threads, squares + side, nr, widest_piece<T>,
      [&](int64_t i) { return block(i).columns.count; },
      [&](int64_t i, Range lines) {
        const auto [r, s] = block(i);
        // The long columns of a triangle come first.
        const Range part{lower ? s.first + lines.first : s.end() - lines.end(), lines.count};
        const auto multiply = [&](const ThreadCall<T>& whole) {
          ThreadCall<T> piece = whole;
          piece.a = getSubmatrix(r.first, r.count, 0, whole.a.cols, whole.a);
          piece.b = getSubmatrix(0, whole.b.rows, part.first, part.count, whole.b);
          piece.c = getSubmatrix(r.first, r.count, part.first, part.count, whole.c);
          rankk_omp_pst(piece, r.first - part.first);
        };
        multiply(first);
        if (update.has_two_passes()) multiply(second);
      },
      serially);
  if (done) OZR_ROAD("rank_k.free_pieces");
  return done;
}

}  // namespace ozr::blas
