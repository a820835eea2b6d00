// The entries of the sparse handles that the eigensolvers call, by type.
#pragma once

#include "core/sparse/handle.h"

namespace ozr::eigen {

template <class T, class I>
struct Calls;

// clang-format off
#define OZR_CALLS(w, p, T, I)                                           \
  template <>                                                           \
  struct Calls<T, I> {                                                  \
    static constexpr auto create_csr = ozr_sparse_##p##_create_csr_##w; \
    static constexpr auto mv = ozr_sparse_##p##_mv_##w;                 \
    static constexpr auto mm = ozr_sparse_##p##_mm_##w;                 \
    static constexpr auto convert_csr = ozr_sparse_convert_csr_##w;     \
    static constexpr auto request = ozr_sparse_request_##w;             \
    static constexpr auto optimize = ozr_sparse_optimize_##w;           \
  };
#define OZR_FOR_REAL_SPARSE(X) \
  X(i4, s, float, int32_t) X(i4, d, double, int32_t) X(i8, s, float, int64_t) X(i8, d, double, int64_t)
OZR_FOR_REAL_SPARSE(OZR_CALLS)
#undef OZR_CALLS
// clang-format on

inline constexpr int expected_calls = 100;  // of each product

}  // namespace ozr::eigen
