// ozr_blas_?gemm3m: a complex multiply out of three real ones instead of four. With real parts, imaginary parts and their
// sums multiplied with each other, the result is (first - second) + i*(third - first - second).
#include "blas/interface1/gemm.h"

namespace ozr::blas {
namespace {

constexpr const char* name_of(char p) { return p == 'c' ? "CGEMM3M" : "ZGEMM3M"; }

template <class T>
void run_serial_3m(const GemmArguments<T>& g) {
  kernel::gemm3m(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
}

// Three real matrices of the same size.
template <class R>
struct Parts {
  int64_t size;
  WorkArray<R> memory;
  explicit Parts(int64_t elements) : size(elements), memory(3 * elements) {}
  void at(int64_t offset, R* (&to)[3]) const {
    for (int64_t p = 0; p < 3; ++p) to[p] = memory.data() + p * size + offset;
  }
};

// C := alpha*(the product) + beta*C, for whole columns.
template <class R>
OZR_HOT void combine(int64_t m, int64_t n, const R* const (&part)[3], std::complex<R> alpha, std::complex<R> beta,
                     std::complex<R>* c, int64_t ldc) {
  const bool fresh = beta == std::complex<R>(0);
  for (int64_t j = 0; j < n; ++j, c += ldc)
    for (int64_t i = 0; i < m; ++i) {
      const R first = part[0][i + j * m], second = part[1][i + j * m], third = part[2][i + j * m];
      const std::complex<R> product = alpha * std::complex<R>(first - second, third - first - second);
      c[i] = fresh ? product : product + beta * c[i];
    }
}

// The work of one thread: its columns of C, band by band. All pack each block of A together.
template <class T, class R = real_t<T>>
void multiply_columns(const GemmArguments<T>& g, const gemm_kernel_desc<R>& desc, const Parts<R>& packed_a,
                      const Parts<R>& packed_b, const Parts<R>& sums, Range columns, Team team) {
  const R one = 1;
  R *a[3], *b[3], *sum[3];
  for (int64_t i = 0; i < g.m; i += desc.row_block) {
    const int64_t h = std::min(desc.row_block, g.m - i);
    for (int64_t l = 0; l < g.k; l += desc.depth_block) {
      const GemmArguments<T> band = g.tile({i, h}, columns).at_depth(chunk(g.k, l, desc.depth_block));
      const Range slice = block_split(h, team.size, team.rank, desc.row_granule);
      packed_a.at(slice.first * band.k, a);
      const GemmArguments<T> own = band.tile(slice, {0, 0});
      desc.pack_parts_of_a(g.transa, own.m, own.k, reinterpret_cast<const R*>(own.a), 2 * g.lda, a);
      team.barrier();
      packed_a.at(0, a);
      packed_b.at(0, b);
      const R beta = l == 0 ? 0 : 1;
      for (int64_t j = 0; j < columns.count; j += desc.column_block) {
        const GemmArguments<T> block = band.tile({0, h}, chunk(columns.count, j, desc.column_block));
        desc.pack_parts_of_b(g.transb, block.n, block.k, reinterpret_cast<const R*>(block.b), 2 * g.ldb, b);
        sums.at((columns.first + j) * h, sum);
        for (int p = 0; p < 3; ++p)
          Interface1<R>::multiply("N", "N", &h, &block.n, &block.k, &one, a[p], &h, b[p], &block.k, &beta, sum[p], &h,
                                  packed_both, &desc);
      }
      team.barrier();
    }
    sums.at(columns.first * h, sum);
    combine<R>(h, columns.count, {sum[0], sum[1], sum[2]}, g.alpha, g.beta, g.c + i + columns.first * g.ldc, g.ldc);
  }
}

// False, with C untouched, when there is no kernel, no memory or no team for it.
template <class T>
bool multiply_in_parts(const GemmArguments<T>& g, int64_t threads) {
  using R = real_t<T>;
  if (threads > g.n || Interface1<R>::api_support() != 1) return false;
  gemm_kernel_desc<R> desc;
  Interface1<R>::get_optimal_kernel(&desc);
  if ((desc.flags & desc.takes_parts) != desc.takes_parts) return false;
  desc.row_block = std::min<int64_t>(g.m, 1000);
  desc.column_block = std::min<int64_t>((g.n + threads - 1) / threads, 1000);
  desc.depth_block = g.k;
  desc.get_bufs_size(&desc);

  const auto elements = [](const packed_format& f) { return f.bytes / int64_t{sizeof(R)}; };
  const Parts<R> packed_a(elements(desc.a)), sums(desc.row_block * g.n);
  if (packed_a.memory.missing(name_of(letter<T>)) || sums.memory.missing(name_of(letter<T>))) return false;
  std::atomic<bool> possible{true};
  run_team(threads, [&](Team team) {
    const Parts<R> packed_b(elements(desc.b));
    if (team.size == 1 || packed_b.memory.missing(name_of(letter<T>))) possible = false;
    team.barrier();
    if (!possible) return;
    if (team.master()) OZR_ROAD("gemm3m.parts");
    multiply_columns(g, desc, packed_a, packed_b, sums, even_cuts(g.n, team.size, team.rank), team);
  });
  return possible;
}

template <class T>
void split_plainly(const GemmArguments<T>& g, int64_t threads) {
  OZR_ROAD("gemm3m.plain_split");
  run_team(threads, [&](Team team) {
    const bool by_rows = g.m > g.n || g.m * team.size > 100000;
    const Range part = last_takes_rest(by_rows ? g.m : g.n, team.size, team.rank);
    if (!part.empty()) run_serial_3m(by_rows ? g.tile(part, {0, g.n}) : g.tile({0, g.m}, part));
  });
}

template <class T>
void gemm3m(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
            const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (*m < 1 || *n < 1) return;
  const GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  if (!gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))
    return run_serial_3m(g);  // the kernel reports them
  if (std::min({g.m, g.n, g.k}) <= 8) return g.run_serially();
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const int32_t cpu_class = ozr_serv_cpu_detect();
  if ((threads > 16 && cpu_class == 5) || (threads > 2 && cpu_class > 5))  // the plain multiply is faster there
    return entry::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  if (threads <= 1) return run_serial_3m(g);
  if (g.alpha == T(0)) return scale_c(g, threads);
  if (!multiply_in_parts(g, threads)) split_plainly(g, threads);
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T)                                                                                          \
  OZR_EXPORT(void, ozr_blas_##p##gemm3m, ozr::blas::gemm3m<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, \
             const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_COMPLEX(EXPORT)
