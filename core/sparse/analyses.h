// The entries of the threaded library that optimize calls: an analysis for each format and kind of request.
//
// Write one as a template, and export it with one line:
//   template <class T, class I> int analyse_mv(Handle<T, I>& a, Plan<T, I>& plan);
//   OZR_SPARSE_EXPORT_ANALYSIS(csr_mv, analyse_mv)
// It replaces the means of the plan; the old ones, made for other settings, may still be of use. One that has nothing
// to offer leaves no procedure, and no copies; NOT_SUPPORTED also removes the plan. The handle has values.
#pragma once

#include "core/sparse/handle.h"

// `plan` is a Plan<T, I> of the handle's types.
#define OZR_SPARSE_ANALYSIS(name, w, ...)                                               \
  extern "C" OZR_API int32_t ozr_sparse_optimize_##name##_##w(ozr_sparse_matrix_##w* a, \
                                                              ozr::sparse::Record* plan __VA_OPT__(, ) __VA_ARGS__)
#define OZR_SPARSE_ANALYSIS_BODY(body)                                                            \
  {                                                                                               \
    return ::ozr::sparse::visit(a, [&]<class T, class I>(::ozr::sparse::Handle<T, I>& h) -> int { \
      return body(h, *static_cast<::ozr::sparse::Plan<T, I>*>(plan));                             \
    });                                                                                           \
  }
#define OZR_SPARSE_EXPORT_ANALYSIS(name, body, ...) \
  OZR_SPARSE_ANALYSIS(name, i4, __VA_ARGS__)        \
  OZR_SPARSE_ANALYSIS_BODY(body) OZR_SPARSE_ANALYSIS(name, i8, __VA_ARGS__) OZR_SPARSE_ANALYSIS_BODY(body)

// clang-format off
// X(width suffix, name, format, kind, an argument that nothing reads)
#define OZR_SPARSE_ANALYSES(X, w)                                               \
  X(w, csr_mv, CSR, MV)        X(w, bsr_mv, BSR, MV)                            \
  X(w, csr_dotmv, CSR, DOTMV)                                                   \
  X(w, csr_mm, CSR, MM)        X(w, bsr_mm, BSR, MM)                            \
  X(w, csr_trsv, CSR, TRSV, void* options) X(w, bsr_trsv, BSR, TRSV, void* options) \
                               X(w, bsr_trsm, BSR, TRSM)                        \
  X(w, csr_symgs, CSR, SYMGS)  X(w, bsr_lu_smoother, BSR, LU_SMOOTHER)
// clang-format on

extern "C" {
// Fills the handle's transposed matrix for op, unless that is done.
OZR_API int32_t ozr_sparse_transposeMatrix_i4(ozr_sparse_matrix_i4* a, int32_t op);
OZR_API int32_t ozr_sparse_transposeMatrix_i8(ozr_sparse_matrix_i8* a, int32_t op);

// What optimize begins with: if the caller's values are new, all copies of them get the new ones. Plans that these
// don't allow are to be made anew.
OZR_API int32_t ozr_sparse_follow_values_i4(ozr_sparse_matrix_i4* a);
OZR_API int32_t ozr_sparse_follow_values_i8(ozr_sparse_matrix_i8* a);
// What it ends with: drops the copies that no plan uses, and notes which values the others were made of.
OZR_API int32_t ozr_sparse_settle_copies_i4(ozr_sparse_matrix_i4* a);
OZR_API int32_t ozr_sparse_settle_copies_i8(ozr_sparse_matrix_i8* a);
}
