/* A convection-diffusion problem on a square grid by the direct solver: one analysis, one factor, two solves. */
#include <math.h>
#include <stdio.h>

#include "ozr/solver.h"

/* Builds an unsymmetric five-point matrix by rows, factors it once, and solves with it and then
   with its transpose from the same factors. The phases share the handle, params and arrays at file
   scope, so they must run in order: analyse and factor, solve, release. */
enum { side = 100, n = side * side };
static int32_t ia[n + 1], ja[5 * n], params[OZR_SOLVER_WORDS];
static double a[5 * n], b[n], x[n];
static void* handle[OZR_SOLVER_WORDS];

static int32_t run(int32_t phase) {
  const int32_t one = 1, quiet = 0, type = OZR_SOLVER_REAL_GENERAL, order = n;
  int32_t error;
  ozr_qbx_lp64_quorbex(handle, &one, &one, &type, &phase, &order, a, ia, ja, NULL, &one, params, &quiet, b, x, &error);
  if (error) fprintf(stderr, "phase %d: error %d\n", phase, error);
  return error;
}

int main(void) {
  const int32_t step[] = {-side, -1, 0, 1, side};
  const double stencil[] = {-1, -1.3, 4, -0.7, -1};
  /* Storing count at ia[++i] closes row i; ia[0] is zero as static data. */
  for (int32_t i = 0, count = 0; i < n; ia[++i] = count)
    for (int k = 0; k < 5; ++k) {
      const int32_t j = i + step[k];
      /* A neighbour must share the grid line or the grid column. For i = 99, j = 100 shares
         neither and is dropped. */
      if (j < 0 || j >= n || (j / side != i / side && j % side != i % side)) continue;
      ja[count] = j;
      a[count++] = stencil[k];
    }
  params[OZR_SOLVER_ZERO_BASED] = 1;
  if (run(OZR_SOLVER_ANALYSE_FACTOR)) return 1;

  double error = 0;
  for (int transposed = 0; transposed < 2; ++transposed) {
    /* The right side whose solution is all ones. */
    for (int32_t i = 0; i < n; ++i) b[i] = 0;
    /* Sums over rows suit the plain system, sums over columns the transposed one. */
    for (int32_t i = 0; i < n; ++i)
      for (int32_t p = ia[i]; p < ia[i + 1]; ++p) b[transposed ? ja[p] : i] += a[p];
    params[OZR_SOLVER_OPERATOR] = transposed ? OZR_SOLVER_TRANSPOSED : OZR_SOLVER_PLAIN;
    if (run(OZR_SOLVER_SOLVE)) return 1;
    for (int32_t i = 0; i < n; ++i)
      if (fabs(x[i] - 1) > error) error = fabs(x[i] - 1);
  }
  printf("factors of %d MiB, largest error %.1e\n", params[OZR_SOLVER_FACTOR_MIB], error);
  return run(OZR_SOLVER_RELEASE) || error > 1e-10;
}
