// A fixed grid over C: bands of rows times parts of the columns, a serial multiply on each tile.
#pragma once

#include "blas/gemm/bodies.h"
#include "common/team.h"
#include "core/blas/kernels.h"
#include "ozr/serv.h"

namespace ozr::blas {

inline bool is_plain(const char* letter) { return *letter == 'N' || *letter == 'n'; }

// The arguments of a multiply by value; the letters stay the caller's.
template <class T>
struct GemmArguments {
  const char *transa, *transb;
  int64_t m, n, k;
  T alpha;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t ldb;
  T beta;
  T* c;
  int64_t ldc;

  void run_serially() const {
    kernel::gemm(transa, transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
  }
  GemmArguments tile(Range rows, Range columns) const {
    GemmArguments g = *this;
    g.m = rows.count;
    g.n = columns.count;
    g.a += rows.first * (is_plain(transa) ? 1 : lda);
    g.b += columns.first * (is_plain(transb) ? ldb : 1);
    g.c += rows.first + columns.first * ldc;
    return g;
  }
  GemmArguments at_depth(Range depth) const {
    GemmArguments g = *this;
    g.k = depth.count;
    g.a += depth.first * (is_plain(transa) ? lda : 1);
    g.b += depth.first * (is_plain(transb) ? 1 : ldb);
    return g;
  }
};

template <class T>
void omp_driver_stripes(const GemmArguments<T>& g, int32_t stripes) {
  OZR_ROAD("gemm.stripes");
  run_team(ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), [&](Team team) {
    constexpr int64_t unit = 64 / sizeof(T);
    const auto part = [](int64_t n, int64_t parts, int64_t i) {
      const int64_t each = ((n + parts - 1) / parts + unit - 1) / unit * unit, first = i * each;
      return Range{first, std::min(each, n - first)};
    };
    const int64_t bands = std::min<int64_t>(stripes, team.size), columns = std::max(1, team.size / stripes);
    const Range r = part(g.m, bands, team.rank % bands), s = part(g.n, columns, team.rank / bands);
    if (!r.empty() && !s.empty()) g.tile(r, s).run_serially();
  });
}

}  // namespace ozr::blas
