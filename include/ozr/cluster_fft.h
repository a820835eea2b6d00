/* One long complex transform in place, by the method that spreads its data over the processes of a cluster. This build
 * runs it in one process.
 *
 * direction 1: x[k] = sum of x[j] exp(-2 pi i j k / n); -1: exp(+...). No scaling. Gives 0, or 1 when memory is short
 * or n too large (2^30 and more); x is as it was then. */
#ifndef OZR_CLUSTER_FFT_H
#define OZR_CLUSTER_FFT_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

OZR_API int32_t ozr_cfft_ztransform(int64_t n, ozr_complex16* x, int32_t direction);
OZR_API int32_t ozr_cfft_ctransform(int64_t n, ozr_complex8* x, int32_t direction);

#ifdef __cplusplus
}
#endif
#endif
