// C := alpha*op(A)*op(B) + beta*C with a real A and complex B and C. The real and imaginary parts of B's columns stand
// side by side as real columns, so that one real multiply does the work.
#include <algorithm>

#include "core/blas/engine/engine.h"
#include "core/blas/gemm_arguments.h"
#include "core/service/service.h"

namespace ozr::core {
namespace {

// Works through C in blocks. For each block, run goes along the depth k: put_side_by_side copies a
// slice of op(B) as twice as many real columns, and a real gemm adds its product with op(A) to a
// buffer. Only when the whole depth is summed does add_to_c join the two halves into complex
// numbers and apply alpha and beta, so beta meets each element of C once. The entry function
// checks the arguments and provides the memory that both buffers share.
template <class R>
struct Multiply : blas::GemmArguments<std::complex<R>, R> {
  using T = std::complex<R>;
  using G = blas::GemmArguments<T, R>;
  using G::transa, G::transb, G::m, G::n, G::k, G::alpha, G::a, G::lda, G::b, G::ldb, G::beta, G::c, G::ldc;

  int64_t wrong_argument() const { return blas::wrong_gemm_argument(transa, transb, m, n, k, lda, ldb, ldc); }

  // All real columns come first, then all imaginary ones. With depth 2 and columns 3, column 1 has
  // its real part at to + 2 and its imaginary part at to + 8.
  void put_side_by_side(int64_t deep, int64_t depth, int64_t first, int64_t columns, R* to) const {
    const int32_t code = blas::option_code(transb, "NTC", 0);
    // Along a column of op(B) a transposed B is read with stride ldb, and the next column is one
    // element further.
    const int64_t step = code == 0 ? 1 : ldb, column_step = code == 0 ? ldb : 1;
    for (int64_t j = 0; j < columns; ++j) {
      const T* const from = b + deep * step + (first + j) * column_step;
      R *const re = to + j * depth, *const im = re + columns * depth;
      for (int64_t l = 0; l < depth; ++l) {
        re[l] = from[l * step].real();
        im[l] = code == 2 ? -from[l * step].imag() : from[l * step].imag();
      }
    }
  }

  void add_to_c(const R* products, int64_t first_row, int64_t rows, int64_t first, int64_t columns) const {
    for (int64_t j = 0; j < columns; ++j) {
      const R *const re = products + j * rows, *const im = re + columns * rows;
      T* const to = c + first_row + (first + j) * ldc;
      for (int64_t i = 0; i < rows; ++i) {
        const T product = alpha * T(re[i], im[i]);
        // With a beta of zero C isn't read, so what it held before, even if not a number, can't
        // reach the result.
        to[i] = beta == T(0) ? product : product + beta * to[i];
      }
    }
  }

  struct Block {
    int64_t rows, columns, depth;
    // Room for the copy of B, 2 * columns * depth, and for the products, 2 * columns * rows.
    int64_t elements() const { return 2 * columns * (rows + depth); }
  };
  void run(const Block& most, R* memory) const {
    const R one = 1, zero = 0;
    // With alpha zero neither A nor B is read: the products are filled with zeros and C is only
    // scaled by beta. An empty k takes the same path.
    const int64_t depth_of_all = alpha == T(0) ? 0 : k;
    R* const products = memory + 2 * most.columns * most.depth;
    for (int64_t j = 0; j < n; j += most.columns)
      for (int64_t i = 0; i < m; i += most.rows) {
        const int64_t w = std::min(most.columns, n - j), h = std::min(most.rows, m - i), real_columns = 2 * w;
        if (depth_of_all == 0) std::fill_n(products, h * real_columns, zero);
        for (int64_t l = 0; l < depth_of_all; l += most.depth) {
          const int64_t d = std::min(most.depth, k - l);
          put_side_by_side(l, d, j, w, memory);
          // The copy is already transposed and conjugated, hence "N". The first slice overwrites
          // the products, later ones add to them.
          kernel::gemm(transa, "N", &h, &real_columns, &d, &one,
                       a + (blas::option_code(transa, "NTC", 0) == 0 ? i + l * lda : l + i * lda), &lda, memory, &d,
                       l == 0 ? &zero : &one, products, &h);
        }
        add_to_c(products, i, h, j, w);
      }
  }
};

template <class R>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const std::complex<R>* alpha, const R* a,
          ozr_in lda, const std::complex<R>* b, ozr_in ldb, const std::complex<R>* beta, std::complex<R>* c,
          ozr_in ldc) {
  const Multiply<R> multiply{{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc}};
  if (const int64_t position = multiply.wrong_argument())
    return ozr_serv_xerbla(letter<R> == 's' ? "SCGEMM" : "DZGEMM", &position, 6);
  const typename Multiply<R>::Block large{std::min<int64_t>(*m, 768), std::min<int64_t>(*n, 192),
                                          std::min<int64_t>(*k, 672)};
  // Without columns there is nothing to do, and run could not advance by blocks of zero columns.
  if (large.elements() < 1) return;
  if (void* const memory = ozr_serv_allocate(large.elements() * sizeof(R), 4096)) {
    multiply.run(large, static_cast<R*>(memory));
    return ozr_serv_deallocate(memory);
  }
  // If no memory is to be had, small blocks on the stack give the product all the same: 2 * 8 *
  // (48 + 96) = 2304 real numbers.
  constexpr typename Multiply<R>::Block small{48, 8, 96};
  R stack[2 * small.columns * (small.rows + small.depth)];
  multiply.run(small, stack);
}

}  // namespace
}  // namespace ozr::core

#define EXPORT_AS(name, R) OZR_EXPORT(void, name, ozr::core::gemm<R>, OZR_REAL_BY_COMPLEX_TYPES(R, std::complex<R>))
EXPORT_AS(ozr_blas_xdzgemm, double)
EXPORT_AS(ozr_blas_dzgemm, double)
EXPORT_AS(ozr_blas_xscgemm, float)
EXPORT_AS(ozr_blas_scgemm, float)
