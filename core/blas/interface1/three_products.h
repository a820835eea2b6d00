// A complex product out of three real ones instead of four. With real parts, imaginary parts and their sums multiplied
// with each other, it is (first - second) + i*(third - first - second).
#pragma once

#include "common/team.h"
#include "common/work.h"
#include "core/blas/gemm_arguments.h"
#include "core/blas/interface1/descriptor.h"

namespace ozr::blas {

// Three real matrices of the same size.
template <class R>
struct Parts {
  int64_t size = 0;
  WorkArray<R> memory;
  Parts() = default;
  explicit Parts(int64_t elements) : size(elements), memory(3 * elements) {}
  void at(int64_t offset, R* (&to)[3]) const {
    for (int64_t p = 0; p < 3; ++p) to[p] = memory.data() + p * size + offset;
  }
};

// C := alpha*(the product) + beta*C, for whole columns.
template <class R>
OZR_HOT void combine(int64_t m, int64_t n, const R* first, const R* second, const R* third, std::complex<R> alpha,
                     std::complex<R> beta, std::complex<R>* c, int64_t ldc) {
  const bool fresh = beta == std::complex<R>(0);
  for (int64_t j = 0; j < n; ++j, first += m, second += m, third += m, c += ldc)
    for (int64_t i = 0; i < m; ++i) {
      const std::complex<R> product = alpha * std::complex<R>(first[i] - second[i], third[i] - first[i] - second[i]);
      c[i] = fresh ? product : product + beta * c[i];
    }
}

template <class T>
class ThreeProducts {
  using R = real_t<T>;

 public:
  // Blocks of up to so many rows and columns at a time; the sums cover all `width` columns.
  ThreeProducts(int64_t rows, int64_t columns, int64_t depth, int64_t width) {
    if (Interface1<R>::api_support() != 1) return;
    Interface1<R>::get_optimal_kernel(&desc_);
    if ((desc_.flags & desc_.takes_parts) != desc_.takes_parts) return;
    desc_.row_block = rows;
    desc_.column_block = columns;
    desc_.depth_block = depth;
    desc_.get_bufs_size(&desc_);
    packed_a_ = Parts<R>(elements(desc_.a));
    sums_ = Parts<R>(rows * width);
    possible_ = !packed_a_.memory.missing(name) && !sums_.memory.missing(name);
  }
  bool possible() const { return possible_; }
  // Each thread needs one.
  Parts<R> new_packed_b() const { return Parts<R>(elements(desc_.b)); }

  // The work of one thread: its columns of C, band by band. All pack each block of A together.
  void multiply(const GemmArguments<T>& g, const Parts<R>& packed_b, Range columns, Team team) const {
    for (int64_t i = 0; i < g.m; i += desc_.row_block) {
      const GemmArguments<T> band = g.tile({i, std::min(desc_.row_block, g.m - i)}, columns);
      for (int64_t l = 0; l < g.k; l += desc_.depth_block) {
        const GemmArguments<T> block = band.at_depth({l, std::min(desc_.depth_block, g.k - l)});
        pack_share_of_a(block, team);
        team.barrier();
        add_products(block, packed_b, columns.first, l == 0 ? 0 : 1);
        team.barrier();
      }
      R* sum[3];
      sums_.at(columns.first * band.m, sum);
      combine<R>(band.m, band.n, sum[0], sum[1], sum[2], g.alpha, g.beta, band.c, g.ldc);
    }
  }

  static constexpr const char* name = letter<T> == 'c' ? "CGEMM3M" : "ZGEMM3M";

 private:
  static int64_t elements(const packed_format& f) { return f.bytes / int64_t{sizeof(R)}; }

  void pack_share_of_a(const GemmArguments<T>& g, Team team) const {
    const Range rows = block_split(g.m, team.size, team.rank, desc_.row_granule);
    const GemmArguments<T> own = g.tile(rows, {});
    R* a[3];
    packed_a_.at(rows.first * g.k, a);
    desc_.pack_parts_of_a(g.transa, own.m, own.k, reinterpret_cast<const R*>(own.a), 2 * g.lda, a);
  }

  void add_products(const GemmArguments<T>& g, const Parts<R>& packed_b, int64_t first, R beta) const {
    const R one = 1;
    R *a[3], *b[3], *sum[3];
    packed_a_.at(0, a);
    packed_b.at(0, b);
    for (int64_t j = 0; j < g.n; j += desc_.column_block) {
      const GemmArguments<T> part = g.tile({0, g.m}, {j, std::min(desc_.column_block, g.n - j)});
      desc_.pack_parts_of_b(g.transb, part.n, part.k, reinterpret_cast<const R*>(part.b), 2 * g.ldb, b);
      sums_.at((first + j) * g.m, sum);
      for (int p = 0; p < 3; ++p)
        Interface1<R>::multiply("N", "N", &part.m, &part.n, &part.k, &one, a[p], &part.m, b[p], &part.k, &beta, sum[p],
                                &part.m, packed_both, &desc_);
    }
  }

  gemm_kernel_desc<R> desc_{};
  Parts<R> packed_a_, sums_;
  bool possible_ = false;
};

}  // namespace ozr::blas
