// Serial LAPACK kernels for batches in compact storage. Arguments are those of the entries, each by address.
//
// `info` tells the earliest zero or non-positive pivot of all matrices; the others are complete all the same.
#pragma once

#include "common/builds.h"
#include "ozr/blas.h"

namespace ozr::core {
template <class T>
struct Compact;
}

#define OZR_COMPACT_KERNELS(p, T)                                                                                     \
  extern "C" {                                                                                                        \
  /* layout, m, n, ap, ldap, info, format, nm */                                                                      \
  OZR_API void ozr_lapack_ps_##p##getrfnp_compact_ps(const int32_t*, ozr_in, ozr_in, ::ozr::real_t<T>*, ozr_in,       \
                                                     int64_t*, const int32_t*, ozr_in);                               \
  /* layout, n, ap, ldap, work, lwork, info, format, nm */                                                            \
  OZR_API void ozr_lapack_ps_##p##getrinp_compact_ps(const int32_t*, ozr_in, ::ozr::real_t<T>*, ozr_in,               \
                                                     ::ozr::real_t<T>*, ozr_in, int64_t*, const int32_t*, ozr_in);    \
  /* layout, m, n, ap, ldap, taup, work, lwork, info, format, nm */                                                   \
  OZR_API void ozr_lapack_ps_##p##geqrf_compact_ps(const int32_t*, ozr_in, ozr_in, ::ozr::real_t<T>*, ozr_in,         \
                                                   ::ozr::real_t<T>*, ::ozr::real_t<T>*, ozr_in, int64_t*,            \
                                                   const int32_t*, ozr_in);                                           \
  /* layout, uplo, n, ap, ldap, info, format, nm */                                                                   \
  OZR_API void ozr_lapack_ps_##p##potrf_compact_ps(const int32_t*, const int32_t*, ozr_in, ::ozr::real_t<T>*, ozr_in, \
                                                   int64_t*, const int32_t*, ozr_in);                                 \
  }                                                                                                                   \
  template <>                                                                                                         \
  struct ozr::core::Compact<T> {                                                                                      \
    static constexpr auto getrfnp = &ozr_lapack_ps_##p##getrfnp_compact_ps;                                           \
    static constexpr auto getrinp = &ozr_lapack_ps_##p##getrinp_compact_ps;                                           \
    static constexpr auto geqrf = &ozr_lapack_ps_##p##geqrf_compact_ps;                                               \
    static constexpr auto potrf = &ozr_lapack_ps_##p##potrf_compact_ps;                                               \
  };
OZR_FOR_ELEMENTS(OZR_COMPACT_KERNELS)
#undef OZR_COMPACT_KERNELS
