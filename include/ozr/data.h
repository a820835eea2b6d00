/* Small jobs on long arrays of data. Arguments go by value.
 *
 *   const double x[] = {1, 2, 3}, y[] = {1, 1}, sites[] = {1.5, 9};
 *   double z[4], values[2];
 *   ozr_hrq_summary summary;
 *   ozr_hrq_dsummary(3, x, &summary);                      // a mean of 2, a variance of 1
 *   ozr_df_dinterpolate(2, x, y, 2, sites, values, NULL);  // 1 1, and one site lies outside
 *   ozr_conv_dconvolve(3, x, 2, y, z);                     // 1 3 5 3
 */
#ifndef OZR_DATA_H
#define OZR_DATA_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct {
  double minimum, maximum, mean, variance; /* variance over n - 1; 0 for one value */
} ozr_hrq_summary;
/* Gives 0, or 1 without values. */
OZR_API int32_t ozr_hrq_dsummary(int64_t n, const double* x, ozr_hrq_summary* summary);

/* The broken line through n points with ascending x, at `count` sites; beyond its ends the value of the nearest end.
 * The positions of such sites go to `outside` in ascending order, if it isn't null. Gives how many there are.
 * `values` may be `sites`. */
OZR_API int64_t ozr_df_dinterpolate(int64_t n, const double* x, const double* y, int64_t count, const double* sites,
                                    double* values, int64_t* outside);

/* z[k] = sum of x[i] * y[k - i]: nx + ny - 1 values, which must not lie in x or y. Short arrays are summed as it stands
 * here. From 128 values in the shorter one and half a million products on, Fourier transforms can take over: z[k] is
 * then off by at most 1e-12 times the sum of |x[i] * y[k - i]|. Whole numbers still give exact results as long as the
 * square root of (sum of x[i]^2) * (sum of y[j]^2) is below 1e14. Infinities and NaN reach only the values that they
 * belong to. */
OZR_API void ozr_conv_dconvolve(int64_t nx, const double* x, int64_t ny, const double* y, double* z);

#ifdef __cplusplus
}
#endif
#endif
