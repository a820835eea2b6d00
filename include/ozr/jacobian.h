/* The Jacobian matrix of a function of n variables with m values, by central differences.
 *
 *   status = ozr_trs_djacobi(f, &n, &m, fjac, x, &eps);
 *
 * fjac receives m x n derivatives by columns. f(&m, &n, x, values) is called by several threads at once; the x forms
 * hand it `user_data` as well. eps is the step, absolute for variables below it and relative for others. A step
 * that is lost in rounding is invalid: in single precision a relative one of 3e-8 and less. */
#ifndef OZR_JACOBIAN_H
#define OZR_JACOBIAN_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

enum ozr_trs_status { OZR_TRS_SUCCESS = 1501, OZR_TRS_INVALID = 1502, OZR_TRS_NO_MEMORY = 1503 };

#define OZR_DECLARE_JACOBIAN(p, T)                                                                               \
  typedef void (*ozr_trs_##p##function)(const int64_t* m, const int64_t* n, const T* x, T* values);              \
  typedef void (*ozr_trs_##p##functionx)(const int64_t* m, const int64_t* n, const T* x, T* values, void* data); \
  OZR_API int32_t ozr_trs_##p##jacobi(ozr_trs_##p##function f, const int64_t* n, const int64_t* m, T* fjac,      \
                                      const T* x, const T* eps);                                                 \
  OZR_API int32_t ozr_trs_##p##jacobix(ozr_trs_##p##functionx f, const int64_t* n, const int64_t* m, T* fjac,    \
                                       const T* x, const T* eps, void* user_data);
OZR_DECLARE_JACOBIAN(s, float)
OZR_DECLARE_JACOBIAN(d, double)
#undef OZR_DECLARE_JACOBIAN

#ifdef __cplusplus
}
#endif
#endif
