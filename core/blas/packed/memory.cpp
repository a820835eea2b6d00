// Memory for packed matrices.
#include "core/blas/packed/sizes.h"
#include "core/service/service.h"
#include "ozr/gemm.h"

// Gives each real element type a size query, an allocator and a release for packed matrices. The
// allocator asks the query, whose answer has room for either layout. Its 128-byte alignment equals
// header_bytes, so the header begins right at the buffer's start.
#define DEFINE(p, T)                                                                                \
  size_t ozr_blas_##p##gemm_pack_get_size(ozr_letter which, ozr_in m, ozr_in n, ozr_in k) {         \
    return ozr::core::packed_bytes<ozr::blas::SameElements<T>>(which, *m, *n, *k);                  \
  }                                                                                                 \
  T* ozr_blas_##p##gemm_alloc(ozr_letter which, ozr_in m, ozr_in n, ozr_in k) {                     \
    return static_cast<T*>(ozr_serv_malloc(ozr_blas_##p##gemm_pack_get_size(which, m, n, k), 128)); \
  }                                                                                                 \
  void ozr_blas_##p##gemm_free(T* packed) { ozr_serv_free(packed); }
OZR_FOR_REAL(DEFINE)
