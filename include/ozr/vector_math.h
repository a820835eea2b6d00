/* Mathematical functions of whole vectors: ozr_zpk_<p><function>(n, vectors and constants ...), by value, for p = s, d,
 * c, z. The forms that end in I take an increment behind every vector, counted in elements. With a negative one the
 * address is still that of the first element, and the others lie before it; the BLAS has it the other way round. A
 * result may overwrite the arguments of its own element and of earlier ones.
 *
 *   const double a[] = {1, 10, 100};
 *   double r[3];
 *   ozr_zpk_dlog(3, a, r);
 *   ozr_zpk_dlogI(2, a, 2, r, 1);  // of a[0] and a[2]
 *
 * Results are within 4 units in the last place (`ratio`: 5), those of complex numbers in each part, except for complex
 * powers and where `ratio` and products subtract. An element's result is the same in any vector, at any place and on
 * any number of threads.
 *
 * A thread's error status is 0 after a call without faults; else that of the last one in the vector: 1 for an argument
 * outside the function's domain and 2 for a pole. The result holds what the arithmetic gives. */
#ifndef OZR_VECTOR_MATH_H
#define OZR_VECTOR_MATH_H

#include "ozr/args.h"
#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Each thread has its own callback, mode and status. The callback hears of every fault: the status, the element and the
 * input vector of the call. Long vectors call it from several threads at once. It may call these functions itself.
 * Mode 1 keeps it silent. */
typedef void (*ozr_zpk_callback)(int32_t status, const void* element, const void* input);
OZR_API ozr_zpk_callback ozr_zpk_kernel_GetErrorCallBack(void);
OZR_API void ozr_zpk_kernel_SetErrorCallBack(ozr_zpk_callback callback);
OZR_API uint32_t ozr_zpk_kernel_GetMode(void);
OZR_API uint32_t ozr_zpk_kernel_SetMode(uint32_t mode); /* gives the previous one */
OZR_API int32_t ozr_zpk_kernel_GetErrStatus(void);
OZR_API void ozr_zpk_kernel_SetErrStatus(int32_t status);
OZR_API void ozr_zpk_kernel_SetInterfInputVectorPointer(const void* input); /* the library's own business */

/* clang-format off */
#define OZR_ZPK_FUNCTIONS_COMMON(K, p, T)                                                        \
  /* r = ln(a) */                                                                                \
  K(p##log, log, int32_t, const T*, T*)                                                          \
  K(p##logI, log, int32_t, const T*, int32_t, T*, int32_t)                                       \
  /* r = a * b */                                                                                \
  K(p##multiply, multiply, int32_t, const T*, const T*, T*)                                      \
  K(p##multiplyI, multiply, int32_t, const T*, int32_t, const T*, int32_t, T*, int32_t)          \
  /* r1 = sin(a), r2 = cos(a) */                                                                 \
  K(p##waves, waves, int32_t, const T*, T*, T*)                                                  \
  K(p##wavesI, waves, int32_t, const T*, int32_t, T*, int32_t, T*, int32_t)                      \
  /* r = a to the power c */                                                                     \
  K(p##power, power, int32_t, const T*, T, T*)                                                   \
  K(p##powerI, power, int32_t, const T*, int32_t, T, T*, int32_t)
#define OZR_ZPK_FUNCTIONS_REAL(K, p, T, z, Z)                                                    \
  /* r = |a| of a complex a */                                                                   \
  K(z##magnitude, magnitude, int32_t, const Z*, T*)                                              \
  K(z##magnitudeI, magnitude, int32_t, const Z*, int32_t, T*, int32_t)                           \
  /* r = cos(a) + i sin(a) */                                                                    \
  K(p##phase, phase, int32_t, const T*, Z*)                                                      \
  K(p##phaseI, phase, int32_t, const T*, int32_t, Z*, int32_t)                                   \
  /* r = (c1 * a + c2) / (c3 * b + c4) */                                                        \
  K(p##ratio, ratio, int32_t, const T*, const T*, T, T, T, T, T*)                                \
  K(p##ratioI, ratio, int32_t, const T*, int32_t, const T*, int32_t, T, T, T, T, T*, int32_t)
#define OZR_ZPK_FUNCTIONS(K)                                                                     \
  OZR_ZPK_FUNCTIONS_COMMON(K, s, float) OZR_ZPK_FUNCTIONS_COMMON(K, d, double)                   \
  OZR_ZPK_FUNCTIONS_COMMON(K, c, ozr_complex8) OZR_ZPK_FUNCTIONS_COMMON(K, z, ozr_complex16)     \
  OZR_ZPK_FUNCTIONS_REAL(K, s, float, c, ozr_complex8) OZR_ZPK_FUNCTIONS_REAL(K, d, double, z, ozr_complex16)

#define OZR_DECLARE_FUNCTION(name, op, ...) OZR_API void ozr_zpk_##name(__VA_ARGS__);
OZR_ZPK_FUNCTIONS(OZR_DECLARE_FUNCTION)
#undef OZR_DECLARE_FUNCTION
/* clang-format on */

#ifdef __cplusplus
}

namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ...) \
  inline void op(OZR_PARAMS(__VA_ARGS__)) { return ozr_zpk_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_ZPK_FUNCTIONS(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
