// The entries of the threaded library that optimize calls: an analysis for each format and kind of request.
//
// Write one as a template, and export it with one line:
//   template <class T, class I> int analyse_mv(Handle<T, I>& a, Request<T, I>& request);
//   OZR_SPARSE_EXPORT_ANALYSIS(csr_mv, analyse_mv)
// That of a trsv has a third parameter, TrsvAnalysisOptions&. The handle has values, and its transposed matrix for a
// transposing request. An analysis that has nothing to offer sets no procedure, or answers NOT_SUPPORTED.
#pragma once

#include "core/sparse/handle.h"

// `request` is a Request<T, I> of the handle's types.
#define OZR_SPARSE_ANALYSIS(name, w) \
  extern "C" OZR_API int32_t ozr_sparse_optimize_##name##_##w(ozr_sparse_matrix_##w* a, ::ozr::sparse::Record* request)
#define OZR_SPARSE_TRSV_ANALYSIS(name, w)                      \
  extern "C" OZR_API int32_t ozr_sparse_optimize_##name##_##w( \
      ozr_sparse_matrix_##w* a, ::ozr::sparse::Record* request, ::ozr::sparse::TrsvAnalysisOptions* options)

// clang-format off
#define OZR_SPARSE_ANALYSIS_BODY(body, ...)                                                         \
  {                                                                                                 \
    return ::ozr::sparse::visit(a, [&]<class T, class I>(::ozr::sparse::Handle<T, I>& h) -> int {   \
      return body(h, *static_cast<::ozr::sparse::Request<T, I>*>(request) __VA_OPT__(, ) __VA_ARGS__); \
    });                                                                                             \
  }
#define OZR_SPARSE_EXPORT_ANALYSIS(name, body)                \
  OZR_SPARSE_ANALYSIS(name, i4) OZR_SPARSE_ANALYSIS_BODY(body) \
  OZR_SPARSE_ANALYSIS(name, i8) OZR_SPARSE_ANALYSIS_BODY(body)
#define OZR_SPARSE_EXPORT_TRSV_ANALYSIS(name, body)                          \
  OZR_SPARSE_TRSV_ANALYSIS(name, i4) OZR_SPARSE_ANALYSIS_BODY(body, *options) \
  OZR_SPARSE_TRSV_ANALYSIS(name, i8) OZR_SPARSE_ANALYSIS_BODY(body, *options)

// X(width suffix, name, format, kind); Y the same for those with options.
#define OZR_SPARSE_ANALYSES(X, Y, w)                                            \
  X(w, csr_mv, CSR, MV)        X(w, bsr_mv, BSR, MV)                            \
  X(w, csr_dotmv, CSR, DOTMV)                                                   \
  X(w, csr_mm, CSR, MM)        X(w, bsr_mm, BSR, MM)                            \
  Y(w, csr_trsv, CSR, TRSV)    Y(w, bsr_trsv, BSR, TRSV)                        \
                               X(w, bsr_trsm, BSR, TRSM)                        \
  X(w, csr_symgs, CSR, SYMGS)  X(w, bsr_lu_smoother, BSR, LU_SMOOTHER)
// clang-format on

// Fills the handle's transposed matrix for op, unless that is done.
extern "C" OZR_API int32_t ozr_sparse_transposeMatrix_i4(ozr_sparse_matrix_i4* a, int32_t op);
extern "C" OZR_API int32_t ozr_sparse_transposeMatrix_i8(ozr_sparse_matrix_i8* a, int32_t op);
