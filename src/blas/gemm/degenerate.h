// Products that are really something smaller: a row or a column of C, or a depth of one.
#pragma once

#include "blas/gemm/stripes.h"
#include "common/work.h"
#include "ozr/blas.h"

namespace ozr::blas {

// Vectors inside the operands: op(A)'s row i and column, op(B)'s row and column.
template <class T>
struct StridedVector {
  const T* data;
  int64_t step;
};

// C's row i := beta*row + alpha*x*op(B), C's column := beta*column + alpha*op(A)*x.
template <class T>
void multiply_row(const GemmArguments<T>& g, int64_t i) {
  const StridedVector<T> x =
      is(g.transa, 'N') ? StridedVector<T>{g.a + i, g.lda} : StridedVector<T>{g.a + i * g.lda, 1};
  const bool plain = is(g.transb, 'N');
  const int64_t rows = plain ? g.k : g.n, columns = plain ? g.n : g.k;
  entry::gemv(plain ? "T" : "N", &rows, &columns, &g.alpha, g.b, &g.ldb, x.data, &x.step, &g.beta, g.c + i, &g.ldc);
}
struct ThreadedGemv {
  void operator()(auto... x) const { entry::gemv(x...); }
};
template <class T, class Gemv = ThreadedGemv>
void multiply_column(const GemmArguments<T>& g, Gemv gemv = {}) {
  const int64_t step = is(g.transb, 'N') ? 1 : g.ldb, one = 1;
  const bool plain = is(g.transa, 'N');
  const int64_t rows = plain ? g.m : g.k, columns = plain ? g.k : g.m;
  gemv(g.transa, &rows, &columns, &g.alpha, g.a, &g.lda, g.b, &step, &g.beta, g.c, &one);
}

template <class T>
void rank_one_update(const GemmArguments<T>& g) {
  StridedVector<T> x{g.a, is(g.transa, 'N') ? 1 : g.lda};
  const int64_t step = is(g.transb, 'N') ? g.ldb : 1, one = 1;
  WorkArray<T> gathered;
  if (x.step != 1 && g.m > 64) {  // every column of C reads it again
    gathered = WorkArray<T>(g.m);
    if (!gathered.missing(gemm_name<T>)) {
      entry::copy(&g.m, x.data, &x.step, gathered.data(), &one);
      x = {gathered.data(), 1};
    }
  }
  entry::gemmger(g.transa, g.transb, &g.m, &g.n, &g.alpha, x.data, &x.step, g.b, &step, &g.beta, g.c, &g.ldc);
}

// A few rows of C against a long B on old processors without threads: pieces of the depth that stay in the cache.
inline void rows_in_depth_pieces(const GemmArguments<float>& g) {
  const float one = 1;
  for (int64_t p = 0; p < g.k; p += 100) {
    const int64_t depth = std::min<int64_t>(100, g.k - p);
    for (int64_t i = 0; i < g.m; ++i)
      entry::gemv("N", &g.n, &depth, &g.alpha, g.b + p * g.ldb, &g.ldb, g.a + i + p * g.lda, &g.lda,
                  p == 0 ? &g.beta : &one, g.c + i, &g.ldc);
  }
}

// True when the whole product is done.
template <class T>
bool gemm_jump_to_level2(const GemmArguments<T>& g) {
  if (g.k == 0) return false;
  const bool conjugated =
      is_complex<T> && (option_code(g.transa, "NTC", 3) == 2 || option_code(g.transb, "NTC", 3) == 2);
  if (g.m == 1 && !conjugated) {
    multiply_row(g, 0);
    return true;
  }
  if constexpr (!is_complex<T>) {
    constexpr int64_t few = 64 / sizeof(T), far = 2048 / sizeof(T);
    if (is(g.transb, 'N') && g.m < few && (g.lda < few || g.lda % far == 0) && g.ldc < few && g.ldb % far == 0 &&
        ozr_serv_cpu_detect() == cpu::many_core) {
      for (int64_t i = 0; i < g.m; ++i) multiply_row(g, i);
      return true;
    }
  }
  if constexpr (letter<T> == 's') {
    if (is(g.transa, 'N') && option_code(g.transb, "NTC", 3) == 1 && g.n >= 50 && g.k >= 130 && g.m < 8 &&
        ozr_serv_cpu_detect() == cpu::avx && ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS) == 1) {
      rows_in_depth_pieces(g);
      return true;
    }
  }
  if (g.n == 1 && !conjugated) {
    multiply_column(g);
    return true;
  }
  if (g.k != 1) return false;
  rank_one_update(g);
  return true;
}

// Very narrow products of a transposed A on the AVX-512 classes: bands of rows.
template <class T>
bool use_smalln_kernels(const GemmArguments<T>& g, int32_t cpu_class) {
  if (is_complex<T> || is(g.transa, 'N') || !is(g.transb, 'N')) return false;
  const bool aligned = g.lda % 256 == 0 || g.ldb % 256 == 0 || g.ldc % 256 == 0;
  const int64_t aligned_below = cpu_class == cpu::avx512 ? 16 : cpu_class == cpu::many_core && letter<T> == 's' ? 8 : 0;
  const bool pair = (cpu_class == cpu::many_core || cpu_class == cpu::avx512) && (g.n == 2 || g.n == 3);
  if (!pair && !(aligned && g.n < aligned_below)) return false;
  if (cpu_class == cpu::avx512 && g.k > 8 * g.m) return false;  // better cut along the depth
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), rows = (g.m + threads - 1) / threads;
  omp_driver_stripes(g, static_cast<int32_t>((g.m + rows - 1) / rows));
  return true;
}

}  // namespace ozr::blas
