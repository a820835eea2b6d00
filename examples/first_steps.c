/* A multiply, a transform, a sparse product and a graph product, in plain C.
 *
 *   cc first_steps.c -lozr */
#include <complex.h>
#include <stdio.h>

#include "ozr/blas.h"
#include "ozr/fft.h"
#include "ozr/graph.h"
#include "ozr/spblas.h"

/* Matrices lie by columns, and every argument goes by address. */
static void multiply(void) {
  const int64_t n = 2;
  /* By columns, a is 1 2 / 3 4 and b is 5 6 / 7 8, so the product is 19 22 / 43 50. */
  const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, b[] = {5, 7, 6, 8};
  double c[4];
  ozr_blas_dgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n);
  /* c[2] comes before c[1] to print the matrix by rows. */
  printf("multiply: %g %g / %g %g\n", c[0], c[2], c[1], c[3]);
}

static int transform(void) {
  const int64_t n = 4;
  ozr_complex16 x[] = {1, 2, 3, 4};
  ozr_fft* fft;
  int status = ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 1, &n);
  /* Each step runs only if those before it succeeded, so status keeps the first failure. */
  if (!status) status = ozr_fft_commit(fft);
  if (!status) status = ozr_fft_forward(fft, x, x);
  ozr_fft_free(fft);
  printf("transform: %g %g%+gi\n", creal(x[0]), creal(x[1]), cimag(x[1]));
  return status;
}

/* Both products take this matrix in compressed rows:  1 0 2 / 0 3 0 / 4 0 5 */
static int64_t start[] = {0, 2, 3, 5}, column[] = {0, 2, 1, 0, 2};
/* Row i takes the entries from start[i] to start[i + 1] - 1; row 1 has just the 3 in column 1. */
static float value[] = {1, 2, 3, 4, 5};

static void sparse_product(void) {
  const int64_t n = 3;
  const float x[] = {1, 1, 1};
  float y[3];
  /* With x all ones, y holds the row sums 3, 3 and 9. */
  ozr_spblas_ozr_cspblas_scsrgemv("N", &n, value, start, column, x, y);
  printf("sparse product: %g %g %g\n", y[0], y[1], y[2]);
}

static int graph_product(void) {
  /* The product is 1 + 2 * 3 = 7, 3 * 2 = 6 and 4 + 5 * 3 = 19. It is printed from y_values, the
     array given to y. */
  float x_values[] = {1, 2, 3}, y_values[3] = {0};
  graph_matrix_handle* a = NULL;
  graph_vector_handle *x = NULL, *y = NULL;
  /* The chain stops at the first nonzero status, so the order matters: handles are made before
     they are filled, and filled before the product. failed becomes 0 or 1. */
  const int failed = ozr_graph_matrix_create_internal(&a) || ozr_graph_vector_create_internal(&x) ||
                     ozr_graph_vector_create_internal(&y) ||
                     ozr_graph_matrix_set_csr_internal(a, 3, 3, start, OZR_GRAPH_INDEX64, column, OZR_GRAPH_INDEX64,
                                                       value, OZR_GRAPH_FP32) ||
                     ozr_graph_vector_set_dense_internal(x, 3, x_values, OZR_GRAPH_FP32) ||
                     ozr_graph_vector_set_dense_internal(y, 3, y_values, OZR_GRAPH_FP32) ||
                     ozr_graph_mxv_internal(y, NULL, OZR_GRAPH_REPLACE, OZR_GRAPH_PLUS_TIMES_FP32, a, x, NULL, 0, 0);
  /* The handles are destroyed on both paths, after success and after failure. */
  ozr_graph_vector_destroy_internal(&y);
  ozr_graph_vector_destroy_internal(&x);
  ozr_graph_matrix_destroy_internal(&a);
  printf("graph product: %g %g %g\n", y_values[0], y_values[1], y_values[2]);
  return failed;
}

int main(void) {
  multiply();
  if (transform()) return 1;
  sparse_product();
  return graph_product();
}
