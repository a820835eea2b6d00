/* Conjugate gradients for the Poisson problem on a cube, preconditioned by a symmetric Gauss-Seidel step. */
#include <ozr/sparse.h>
#include <stdio.h>
#include <stdlib.h>

/* Stores the lower triangle in static arrays, wraps it in a handle analysed for the two operations
   of the loop, and iterates until the residual is small or the steps run out. Every library call
   passes through check, which ends the program at the first failure. x, p and start[0] rely on
   static storage being zero. */
enum { SIDE = 40, N = SIDE * SIDE * SIDE, MOST_STEPS = 200 };

static int32_t start[N + 1], column[4 * N];
static double value[4 * N], x[N], r[N], z[N], p[N], q[N];

static void check(int32_t status) {
  if (status == OZR_SPARSE_SUCCESS) return;
  fprintf(stderr, "status %d\n", (int)status);
  exit(EXIT_FAILURE);
}

/* The lower triangle of the seven-point Laplacian. */
static void make_matrix(void) {
  int32_t count = 0;
  for (int32_t i = 0; i < N; ++i) {
    /* From the farthest neighbour to the nearest, so that columns ascend within a row: i - 1600, i
       - 40, i - 1, i. */
    for (int32_t stride = SIDE * SIDE; stride > 0; stride /= SIDE)
      if (i / stride % SIDE > 0) {
        column[count] = i - stride;
        value[count++] = -1;
      }
    column[count] = i;
    value[count++] = 6;
    start[i + 1] = count;
  }
}

int main(void) {
  const ozr_sparse_descriptor d = {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  ozr_sparse_matrix_i4* a;
  make_matrix();
  check(ozr_sparse_d_create_csr_i4(&a, 0, N, N, start, start + 1, column, value));
  /* Both requests come before the optimize call that acts on them. */
  check(ozr_sparse_request_i4(a, OZR_SPARSE_DOTMV, OZR_SPARSE_PLAIN, d, 0, MOST_STEPS));
  check(ozr_sparse_request_i4(a, OZR_SPARSE_SYMGS, OZR_SPARSE_PLAIN, d, 0, MOST_STEPS));
  check(ozr_sparse_optimize_i4(a));

  for (int i = 0; i < N; ++i) r[i] = 1; /* the right-hand side; x starts at 0 */
  /* r . r starts at N, so this asks for a residual norm 1e-8 times the first. */
  const double goal = 1e-16 * N;        /* of r . r */
  /* old_rz may start at any nonzero value, as p is still zero in the first step. */
  double rr = N, rz, old_rz = 1, pq;
  int steps = 0;
  for (; rr > goal && steps < MOST_STEPS; ++steps) {
    check(ozr_sparse_d_symgs_i4(OZR_SPARSE_PLAIN, a, d, 0.0, r, z)); /* alpha 0: the step starts from z = 0 */
    check(ozr_sparse_d_dot_i4(N, r, z, &rz));
    for (int i = 0; i < N; ++i) p[i] = z[i] + rz / old_rz * p[i];
    /* One pass gives both q = A p and pq = p . q. */
    check(ozr_sparse_d_dotmv_i4(OZR_SPARSE_PLAIN, 1.0, a, d, p, 0.0, q, &pq));
    for (int i = 0; i < N; ++i) {
      x[i] += rz / pq * p[i];
      r[i] -= rz / pq * q[i];
    }
    check(ozr_sparse_d_dot_i4(N, r, r, &rr));
    old_rz = rz;
  }
  check(ozr_sparse_destroy_i4(a));

  printf("%d unknowns, %d steps, %.4f in the middle\n", N, steps, x[SIDE / 2 * (1 + SIDE + SIDE * SIDE)]);
  return rr <= goal ? EXIT_SUCCESS : EXIT_FAILURE;
}
