// The threaded conversions that convert_csr and to_bsr are made of. Arrays that they hand out go back by ozr_serv_free.
#pragma once

#include "core/sparse/handle.h"

namespace ozr::sparse {

// The six words of csrbsr's first argument.
template <class I>
struct BlockJob {
  static constexpr I count = -1, pattern = 0, with_values = 1;
  I to_csr = 0, base = 0, block_layout = 0, drop_zeros = 0, unused = 0, output = with_values;
};

// What bsrbsr answers beside the usual statuses.
enum ReblockStatus { no_work_memory = -2, sizes_unrelated = -9, sizes_not_divisible = -10, no_result = -20 };

template <class T, class I>
struct Conversions;

}  // namespace ozr::sparse

// clang-format off
#define OZR_DECLARE(w, p, T, I)                                                                                        \
  extern "C" {                                                                                                         \
  /* New CSR arrays: sorted, with repeated entries added up; and with every element of every block. */                 \
  OZR_API int32_t ozr_sparse_##p##_convert_coo_to_csr_##w(ozr_sparse_matrix_##w* a, I** start, I** index, T** values); \
  OZR_API int32_t ozr_sparse_##p##_convert_bsr_to_csr_##w(ozr_sparse_matrix_##w* a, I** start, I** index, T** values); \
  /* Closes the gaps, in a copy that the handle keeps. */                                                              \
  OZR_API int32_t ozr_sparse_##p##_convert_4arrays_format_##w(ozr_sparse_matrix_##w* a, T unused);                     \
  /* op(A) in CSR, from any format. `borrowed`: the arrays remain the handle's. */                                     \
  OZR_API int32_t ozr_sparse_##p##_export_csr_data_##w(ozr_sparse_matrix_##w* a, int32_t op, I* rows, I* cols,         \
                                                       I** start, I** index, T** values, I* borrowed);                 \
  /* Between arrays of the caller; blocks lie `stride` elements apart. To BSR, count first: that                       \
   * leaves the number of blocks in bsr_start[0]. To CSR, `rows` counts blocks. */                                     \
  OZR_API int32_t ozr_sparse_##p##_csrbsr_##w(const ozr::sparse::BlockJob<I>* job, const I* rows,                      \
                                              const I* block_size, const I* stride,                                    \
                                              T* csr_values, I* csr_index, I* csr_start, T* bsr_values, I* bsr_index,  \
                                              I* bsr_start);                                                           \
  /* Another block size. `layout` only labels the result: elements keep their order. */                                \
  OZR_API I ozr_sparse_##p##_bsrbsr_##w(ozr_sparse_matrix_##w* a, I block_size, int32_t layout, int32_t unused,        \
                                        ozr_sparse_matrix_##w** c);                                                    \
  OZR_API int32_t ozr_sparse_##p##_convert_bsr_transpose_##w(ozr_sparse_matrix_##w* a, I unused_size,                  \
                                                             int32_t unused_layout, int32_t op,                        \
                                                             ozr_sparse_matrix_##w** c);                               \
  OZR_API int32_t ozr_sparse_copy_sparse_matrix_##w(ozr_sparse_matrix_##w* a);                                         \
  }                                                                                                                    \
  template <>                                                                                                          \
  struct ozr::sparse::Conversions<T, I> {                                                                              \
    static constexpr auto export_csr_data = ozr_sparse_##p##_export_csr_data_##w;                                      \
    static constexpr auto csrbsr = ozr_sparse_##p##_csrbsr_##w;                                                        \
    static constexpr auto bsrbsr = ozr_sparse_##p##_bsrbsr_##w;                                                        \
    static constexpr auto convert_bsr_transpose = ozr_sparse_##p##_convert_bsr_transpose_##w;                          \
    static constexpr auto copy_sparse_matrix = ozr_sparse_copy_sparse_matrix_##w;                                      \
  };
OZR_FOR_SPARSE(OZR_DECLARE)
#undef OZR_DECLARE
// clang-format on
