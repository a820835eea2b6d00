/* Dense matrices: a parabola through noisy points by least squares, and how well the points determine it. */
#include <math.h>
#include <stdio.h>
#include <stdlib.h>

#include "ozr/lapack.h"

enum { points = 1000, powers = 3 };
static const int64_t m = points, n = powers, one = 1;

/* A = Q R, so that x = inverse(R) Q^T b, which takes the first places of b. */
static int64_t fit(double* a, double* b) {
  double tau[powers], best;
  int64_t info, length = -1; /* asks for the best length of work */
  ozr_lapack_dgeqrf(&m, &n, a, &m, tau, &best, &length, &info);
  length = (int64_t)best;
  double* work = malloc((size_t)length * sizeof *work);
  ozr_lapack_dgeqrf(&m, &n, a, &m, tau, work, &length, &info);
  if (!info) ozr_lapack_dormqr("L", "T", &m, &one, &n, a, &m, tau, b, &m, work, &length, &info);
  if (!info) ozr_lapack_dtrtrs("U", "N", "N", &n, &one, a, &m, b, &m, &info);
  free(work);
  return info;
}

/* The eigenvalues of A^T A / m, ascending. */
static int64_t eigenvalues(const double* a, double* values) {
  const double scale = 1.0 / points, zero = 0;
  double c[powers * powers], best;
  int64_t info, length = -1, integers = -1, most_integers;
  ozr_blas_dsyrk("L", "T", &n, &m, &scale, a, &m, &zero, c, &n);
  ozr_lapack_dsyevd("N", "L", &n, c, &n, values, &best, &length, &most_integers, &integers, &info);
  length = (int64_t)best;
  integers = most_integers;
  double* work = malloc((size_t)length * sizeof *work);
  int64_t* iwork = malloc((size_t)integers * sizeof *iwork);
  ozr_lapack_dsyevd("N", "L", &n, c, &n, values, work, &length, iwork, &integers, &info);
  free(work), free(iwork);
  return info;
}

int main(void) {
  static double a[powers * points], b[points];
  double values[powers];
  for (int i = 0; i < points; ++i) {
    const double t = (double)i / points;
    for (int k = 0; k < powers; ++k) a[i + k * points] = pow(t, k);
    b[i] = 1 - 2 * t + 3 * t * t + 0.001 * sin(999.0 * i);
  }
  if (eigenvalues(a, values) || fit(a, b)) return 1;
  printf("%.2f %+.2f t %+.2f t^2, condition %.0f\n", b[0], b[1], b[2], sqrt(values[powers - 1] / values[0]));
  return fabs(b[0] - 1) + fabs(b[1] + 2) + fabs(b[2] - 3) > 0.01;
}
