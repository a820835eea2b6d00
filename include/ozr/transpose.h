/* Scaled copies and transpositions of matrices. Arguments go by value.
 *
 *   const double a[] = {1, 2, 3, 4, 5, 6};
 *   double b[6];
 *   ozr_trans_ozr_domatcopy('R', 'T', 2, 3, 1.0, a, 3, b, 2);  // 1 2 3 / 4 5 6 becomes 1 4 / 2 5 / 3 6
 *
 *   ordering  C the elements of a column are neighbours, R those of a row
 *   trans     N copy, T transpose, R conjugate, C transpose and conjugate
 *
 * Other letters do nothing. Names: ozr_trans_ozr_<p><function> for p = s, d, c, z. In C++, ozr::entry::omatcopy(...)
 * picks the function of the right precision. */
#ifndef OZR_TRANSPOSE_H
#define OZR_TRANSPOSE_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* clang-format off */
#define OZR_DECLARE_COPIES(p, T)                                                                                  \
  /* B = alpha * op(A), A of rows x cols */                                                                       \
  OZR_API void ozr_trans_ozr_##p##omatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha,        \
                                           const T* a, int64_t lda, T* b, int64_t ldb);                           \
  /* the same with a stride between neighbours */                                                                 \
  OZR_API void ozr_trans_ozr_##p##omatcopy2(char ordering, char trans, int64_t rows, int64_t cols, T alpha,       \
                                            const T* a, int64_t lda, int64_t stridea, T* b, int64_t ldb,          \
                                            int64_t strideb);                                                     \
  /* A = alpha * op(A), from leading dimension lda to ldb; gives 1, and changes nothing, without work memory */   \
  OZR_API int32_t ozr_trans_ozr_##p##imatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha,     \
                                              T* a, int64_t lda, int64_t ldb);
OZR_DECLARE_COPIES(s, float)
OZR_DECLARE_COPIES(d, double)
OZR_DECLARE_COPIES(c, ozr_complex8)
OZR_DECLARE_COPIES(z, ozr_complex16)
#undef OZR_DECLARE_COPIES
/* clang-format on */

#ifdef __cplusplus
}

namespace ozr {
namespace entry {
#define OZR_OVERLOAD_COPIES(p, T)                                                                                     \
  inline void omatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, const T* a, int64_t lda, T* b, \
                       int64_t ldb) {                                                                                 \
    ozr_trans_ozr_##p##omatcopy(ordering, trans, rows, cols, alpha, a, lda, b, ldb);                                  \
  }                                                                                                                   \
  inline int32_t imatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, T* a, int64_t lda,          \
                          int64_t ldb) {                                                                              \
    return ozr_trans_ozr_##p##imatcopy(ordering, trans, rows, cols, alpha, a, lda, ldb);                              \
  }
OZR_OVERLOAD_COPIES(s, float)
OZR_OVERLOAD_COPIES(d, double)
OZR_OVERLOAD_COPIES(c, ozr_complex8)
OZR_OVERLOAD_COPIES(z, ozr_complex16)
#undef OZR_OVERLOAD_COPIES
}  // namespace entry
}  // namespace ozr
#endif
#endif
