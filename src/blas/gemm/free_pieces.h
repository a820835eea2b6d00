// Large products whose threads share nothing. Each begins with a block of C of its own, piece by piece, and then helps
// with the others': nobody waits long for a thread that lost its processor.
#pragma once

#include <atomic>

#include "blas/engine/decompose.h"
#include "blas/gemm/bodies.h"
#include "blas/gemm/thread_options.h"
#include "common/team.h"
#include "common/work.h"

namespace ozr::blas {

// Piece `i` of `pieces` of a block. The later ones are smaller, as only they are taken by others as a rule, and each
// packs its operands anew.
inline Range falling_piece(int64_t n, int64_t i, int64_t pieces, int64_t granule) {
  const auto cut = [&](int64_t k) { return k == pieces ? n : (n - (n >> k)) / granule * granule; };
  return {cut(i), cut(i + 1) - cut(i)};
}

inline bool is_worth_pieces(double operations) { return operations >= 4e9; }  // tens of milliseconds on one thread

// False: the product is not of this kind, or there is no memory; nothing is done then.
template <class T>
bool multiply_in_free_pieces(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b,
                             const blas_matrix& c, const gemm_thread_opts& opts) {
  if (!is_worth_pieces((is_complex<T> ? 8.0 : 2.0) * c.rows * c.cols * a.cols)) return false;
  gemm_thread_opts plan = opts;
  set_thread_opts(ctxt, a, b, c, plan);
  if (plan.body != Body::no_parallel_copy || plan.decomposition == Decomposition::depth) return false;

  constexpr int64_t pieces = 4;
  struct alignas(64) Block {
    std::atomic<int64_t> next{0};
  };
  const int64_t blocks = plan.team_size;
  const WorkArray<Block> taken(blocks);
  if (!taken) return false;
  for (int64_t i = 0; i < blocks; ++i) new (&taken[i]) Block;

  OZR_ROAD("gemm.free_pieces");
  // An exact region keeps its team while others need the processors: no thread waits for another here.
  run_team(
      blocks,
      [&](Team team) {
        for (int64_t i = 0; i < blocks; ++i) {
          const int64_t block = (team.rank + i) % blocks;
          gemm_thread_opts o = plan;
          o.thread = static_cast<int32_t>(block);
          ThreadCall<T> x{ctxt, a, b, c, o, kernel_info(ctxt, a, b, c, o)};
          decompose_matrices(x.a, x.b, x.c, x.opts, x.info.map);
          const bool by_columns = x.c.cols >= x.c.rows;
          const int64_t granule = by_columns ? x.info.map.nr : x.info.map.mr;
          for (int64_t p; (p = taken[block].next.fetch_add(1, std::memory_order_relaxed)) < pieces;) {
            const Range all{0, by_columns ? x.c.rows : x.c.cols};
            const Range part = falling_piece(by_columns ? x.c.cols : x.c.rows, p, pieces, granule);
            const Range rows = by_columns ? all : part, columns = by_columns ? part : all;
            if (rows.empty() || columns.empty()) continue;
            ThreadCall<T> piece = x;
            piece.a = getSubmatrix(rows.first, rows.count, 0, x.a.cols, x.a);
            piece.b = getSubmatrix(0, x.b.rows, columns.first, columns.count, x.b);
            piece.c = getSubmatrix(rows.first, rows.count, columns.first, columns.count, x.c);
            piece.whole();
          }
        }
      },
      platform::Region::exact);
  return true;
}

}  // namespace ozr::blas
