// Kernel interface 1 on the strips of the kernel engine.
#include "core/blas/interface1/descriptor.h"

#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"

namespace ozr::core {
namespace {

using namespace ozr::blas;

// Fills in the descriptor for one element type and multiplies operands that are packed or in
// place. A caller gets the descriptor, sets block sizes itself or through choose_blocks, lets
// get_bufs_size turn them into bytes, packs with the copy or parts routines and hands the panels
// to multiply_by_mode. The packing routines take their strip widths from strip_kernels, the same
// source as the granules in the descriptor. Nothing is kept between calls, and the multiply
// ignores its descriptor argument.
template <bool rows, bool transposed, class T>
void copy(ozr_letter trans, int64_t lines, int64_t depth, const T* source, int64_t ld, T* to, int64_t leading) {
  // The template parameters fix the orientation; `trans` only decides about conjugation. Rows of
  // an untransposed A and columns of a transposed B lie one element apart.
  constexpr bool lines_touch = rows != transposed;  // neighbours in memory
  const Lines<T> operand{source, lines_touch ? 1 : ld, lines_touch ? ld : 1, *trans == 'C' || *trans == 'c'};
  const int64_t width = rows ? strip_kernels<T>().rows : strip_kernels<T>().columns;
  for (int64_t i = 0; i < lines; i += width, to += leading)
    pack(operand.from(i, 0), rows, std::min(width, lines - i), depth, T(1), to);
}

// `filled` of the `width` lines of a strip; the others become zero. The steps count real numbers.
template <class R>
OZR_HOT void fill_parts(const R* source, int64_t line_step, int64_t depth_step, int64_t filled, int64_t width,
                        int64_t depth, R sign, R* re, R* im, R* sum) {
  for (int64_t l = 0; l < depth; ++l, re += width, im += width, sum += width) {
    const R* const from = source + l * depth_step;
    for (int64_t x = 0; x < filled; ++x) {
      re[x] = from[x * line_step];
      im[x] = sign * from[x * line_step + 1];
      // Taken after the sign is applied: 3+2i conjugated gives 3, -2 and the sum 1.
      sum[x] = re[x] + im[x];
    }
    for (int64_t x = filled; x < width; ++x) re[x] = im[x] = sum[x] = 0;
  }
}

template <bool rows, class R>
void pack_parts(ozr_letter trans, int64_t lines, int64_t depth, const R* source, int64_t ld, R* const panels[3]) {
  // 'N' makes the rows of op(A) neighbours, while for columns of op(B) it is the other letters.
  // Neighbours are 2 real numbers apart; ld already counts real numbers and is not doubled.
  const bool lines_touch = rows == (*trans == 'N' || *trans == 'n');
  const int64_t line_step = lines_touch ? 2 : ld, depth_step = lines_touch ? ld : 2;
  const int64_t width = rows ? strip_kernels<R>().rows : strip_kernels<R>().columns;
  const R sign = *trans == 'C' || *trans == 'c' ? -1 : 1;
  // i is a multiple of the width, so i * depth is where a strip starts in each panel: with width 8
  // and depth 100, the second starts at element 800.
  for (int64_t i = 0; i < lines; i += width)
    fill_parts(source + i * line_step, line_step, depth_step, std::min(width, lines - i), width, depth, sign,
               panels[0] + i * depth, panels[1] + i * depth, panels[2] + i * depth);
}

template <class T>
void get_bufs_size(gemm_kernel_desc<T>* desc) {
  // Must come first, since the lambda below reads the depth for both operands. Callers have to
  // step by the lowered value.
  desc->depth_block = std::min(desc->depth_block, blocks<T>().depth);
  const auto bytes = [&](int64_t lines, int64_t granule) {
    // Ten lines of floats with granule 8 and depth 3 need 16 * 3 * 4 = 192 bytes, rounded up to
    // 256.
    return round_up(round_up(lines, granule) * desc->depth_block * int64_t{sizeof(T)}, 128);
  };
  desc->a = {0, bytes(desc->row_block, desc->row_granule), 7, 0};
  desc->b = {0, bytes(desc->column_block, desc->column_granule), 7, 0};
}

template <class T>
void choose_blocks(int64_t m, int64_t n, int64_t k, gemm_kernel_desc<T>* desc) {
  const Blocks most = blocks<T>();
  // Sets no byte counts; those stay as they are until get_bufs_size runs.
  desc->row_block = std::min(m, most.rows);
  desc->column_block = std::min(n, widest_panel<T>());
  desc->depth_block = std::min(k, most.depth);
}

template <class T>
void get_optimal_kernel(gemm_kernel_desc<T>* desc) {
  *desc = {};
  desc->row_granule = strip_kernels<T>().rows;
  desc->column_granule = strip_kernels<T>().columns;
  desc->depth_granule = 1;
  desc->choose_blocks = choose_blocks<T>;
  desc->get_bufs_size = get_bufs_size<T>;
  desc->copy_a = copy<true, false, T>;
  desc->copy_a_transposed = copy<true, true, T>;
  desc->copy_b = copy<false, false, T>;
  desc->copy_b_transposed = copy<false, true, T>;
  // Complex types keep null pointers and no flag here, so a user of the parts routines has to test
  // takes_parts first.
  if constexpr (!is_complex<T>) {
    desc->flags = desc->takes_parts;
    desc->pack_parts_of_a = pack_parts<true, T>;
    desc->pack_parts_of_b = pack_parts<false, T>;
  }
}

template <class T>
void multiply_by_mode(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a,
                      ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc, int32_t mode,
                      const gemm_kernel_desc<T>*) {
  if (*m < 1 || *n < 1) return;
  const Target<T> target{c, *ldc};
  // The views are built only for an operand in place; a packed one is never read through its
  // letter or leading dimension.
  const auto rows = [&] {
    return General<T>{Lines<T>::of_a(blas_initialize_matrix(nullptr, nullptr, transa, *m, *k, a, *lda)), true};
  };
  const auto columns = [&] {
    return General<T>{Lines<T>::of_b(blas_initialize_matrix(nullptr, nullptr, transb, *k, *n, b, *ldb)), false};
  };
  switch (mode) {
    case packed_a_wide:
    case packed_a: return multiply(*m, *n, *k, *alpha, Packed<T>{a}, columns(), *beta, target);
    case packed_b: return multiply(*m, *n, *k, *alpha, rows(), Packed<T>{b}, *beta, target);
    case packed_both:
      // The packed product can only overwrite or add. With beta = 2, C is doubled here and the
      // product added; with 0 it is overwritten without scaling.
      if (*beta != T(0) && *beta != T(1)) scale(*m, *n, *beta, target);
      return packed_product(*m, *n, *k, *alpha, a, b, *beta != T(0), target);
    // The remaining modes are hints, and all of them get the ordinary multiply.
    default: return kernel::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  }
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T)                                                                                                  \
  int32_t ozr_blas_##p##gemm_api_support() { return ozr_core_switches()->descriptors; }                               \
  void ozr_blas_##p##gemm_get_optimal_kernel(ozr::blas::gemm_kernel_desc<T>* d) { ozr::core::get_optimal_kernel(d); } \
  OZR_EXPORT(void, ozr_blas_x##p##gemm_par, ozr::core::multiply_by_mode<T>, ozr_letter, ozr_letter, ozr_in, ozr_in,   \
             ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, int32_t,                     \
             const ozr::blas::gemm_kernel_desc<T>*)
OZR_FOR_ELEMENTS(EXPORT)
