/* Graph operations as products of sparse matrices and vectors over a semiring.
 *
 *   int32_t start[] = {0, 2, 3, 5}, column[] = {0, 2, 1, 0, 2};  // rows 1 0 2 / 0 3 0 / 4 0 5
 *   float value[] = {1, 2, 3, 4, 5}, x_values[] = {1, 1, 1}, y_values[3];
 *   graph_matrix_handle* a;
 *   graph_vector_handle *x, *y;
 *   ozr_graph_matrix_create_internal(&a);
 *   ozr_graph_vector_create_internal(&x);
 *   ozr_graph_vector_create_internal(&y);
 *   ozr_graph_matrix_set_csr_internal(a, 3, 3, start, OZR_GRAPH_INDEX32, column, OZR_GRAPH_INDEX32, value,
 *                                     OZR_GRAPH_FP32);
 *   ozr_graph_vector_set_dense_internal(x, 3, x_values, OZR_GRAPH_FP32);
 *   ozr_graph_vector_set_dense_internal(y, 3, y_values, OZR_GRAPH_FP32);
 *   ozr_graph_mxv_internal(y, NULL, OZR_GRAPH_REPLACE, OZR_GRAPH_PLUS_TIMES_FP32, a, x, NULL, 0, 0);  // 3 3 9
 *   ozr_graph_vector_destroy_internal(&y);
 *   ozr_graph_vector_destroy_internal(&x);
 *   ozr_graph_matrix_destroy_internal(&a);
 *
 * Nearly every real graph has an empty row (for x A: column). Then y becomes a sparse vector, and the values of a dense
 * y are closed up in the caller's own array: y_values[i] is no longer row i. So take y as sparse, and as dense if that
 * gives OZR_GRAPH_NOT_SUPPORTED, and set a dense y anew before the next product, which else answers
 * OZR_GRAPH_INVALID_VALUE. With an accumulate code y stays dense, and rows that get nothing keep their values.
 *
 * Every function returns a graph_status_code. Arrays given to a handle stay the caller's and must outlive it;
 * arrays taken from a handle belong to it. Indices count from 0. One handle serves one call at a time.
 *
 * No status tells when one of these rules is broken:
 * - Indices and pointers are not checked: one out of range reads or writes outside the arrays.
 * - The indices of a sparse mask ascend.
 * - Values changed in place need a new call of the setter: products with sparse vectors use a copy by columns.
 * - Arrays taken from a handle live until a setter is called on it, it receives a result, or it is destroyed. Those
 *   that the setter itself is given live on. */
#ifndef OZR_GRAPH_H
#define OZR_GRAPH_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct graph_matrix_handle graph_matrix_handle;
typedef struct graph_vector_handle graph_vector_handle;
typedef struct graph_descriptor graph_descriptor;
typedef struct graph_vbsr_matrix graph_vbsr_matrix;

enum graph_status_code {
  OZR_GRAPH_SUCCESS = 0,
  OZR_GRAPH_NULL_HANDLE = 1,
  OZR_GRAPH_NO_MEMORY = 2,
  OZR_GRAPH_INVALID_VALUE = 3,
  OZR_GRAPH_INTERNAL_ERROR = 4, /* also: no memory for what a step of a matrix product works with */
  /* also: inputs that differ in the type of their values, or of their pointers or indices, a sparse vector's from the
   * matrix's too; and a y that had values of another type than the semiring's */
  OZR_GRAPH_NOT_SUPPORTED = 5
};

enum graph_value_type_code {
  OZR_GRAPH_BOOL = 0, /* one byte, 0 or 1 */
  OZR_GRAPH_INT32 = 1,
  OZR_GRAPH_INT64 = 2,
  OZR_GRAPH_FP32 = 3,
  OZR_GRAPH_FP64 = 4
};

enum graph_index_type_code { OZR_GRAPH_INDEX32 = 1, OZR_GRAPH_INDEX64 = 2 };

/* <sum>_<product>_<result>. `first` and `second` take one input's values, `pair` takes none: the other input
 * counts by its pattern alone, and a matrix then needs no values. A vector always has some, and `first` and `second`
 * both take them in x A; A x knows only `second`. In MIN_PLUS the largest integer is infinite.
 * Behind each stand the products that take it: with a dense or a sparse vector, and of matrices, without mask or only
 * under a sparse one. */
enum graph_semiring_code {
  OZR_GRAPH_PLUS_TIMES_FP32 = 0,   /* dense, sparse, matrices */
  OZR_GRAPH_PLUS_TIMES_INT32 = 2,  /* dense, sparse, matrices */
  OZR_GRAPH_PLUS_TIMES_INT64 = 3,  /* matrices */
  OZR_GRAPH_PLUS_FIRST_FP32 = 4,   /* dense, masked matrices */
  OZR_GRAPH_PLUS_SECOND_FP32 = 5,  /* dense, masked matrices */
  OZR_GRAPH_MIN_PLUS_INT32 = 7,    /* dense, sparse */
  OZR_GRAPH_ANY_FIRST_FP32 = 15,   /* dense, sparse */
  OZR_GRAPH_ANY_FIRST_INT32 = 16,  /* dense, sparse */
  OZR_GRAPH_ANY_SECOND_FP32 = 17,  /* dense, sparse */
  OZR_GRAPH_ANY_SECOND_INT32 = 19, /* dense, sparse */
  OZR_GRAPH_ANY_PAIR_BOOL = 21,    /* sparse */
  OZR_GRAPH_PLUS_PAIR_INT32 = 22,  /* masked matrices */
  OZR_GRAPH_PLUS_PAIR_INT64 = 23,  /* masked matrices */
  OZR_GRAPH_MIN_SECOND_INT32 = 24, /* dense */
  OZR_GRAPH_MIN_FIRST_INT32 = 26   /* dense */
};

/* What happens with the old values of a dense output vector, for a dense x. */
enum graph_accumulate_code {
  OZR_GRAPH_REPLACE = 0,
  OZR_GRAPH_ADD = 1,    /* with OZR_GRAPH_PLUS_FIRST_FP32 and OZR_GRAPH_PLUS_SECOND_FP32 */
  OZR_GRAPH_MINIMUM = 3 /* with the min semirings */
};

enum graph_property_code {
  OZR_GRAPH_NROWS = 0,   /* int64_t; of a vector its length */
  OZR_GRAPH_NCOLS = 1,   /* int64_t */
  OZR_GRAPH_NNZ = 2,     /* int64_t */
  OZR_GRAPH_HAS_CSR = 3, /* these four: one byte, 0 or 1 */
  OZR_GRAPH_HAS_CSC = 4,
  OZR_GRAPH_IS_DENSE = 5, /* every place has a value, which may be that of a sparse vector */
  OZR_GRAPH_IS_SPARSE = 6
};

/* A mask keeps the result to the places where it has a value other than 0. For a vector result it needs a sparse x, and
 * a vector without entries is no mask. A sparse matrix as mask can't be complemented, and without values it needs
 * OZR_GRAPH_STRUCTURE_ONLY. A dense one (values alone, by rows) is refused if op(A) and op(B) both lie by columns only.
 */
enum graph_field_code {
  OZR_GRAPH_OUTPUT = 0,
  OZR_GRAPH_FIRST_INPUT = 1,
  OZR_GRAPH_SECOND_INPUT = 2,
  OZR_GRAPH_MASK = 3
};

enum graph_field_value_code {
  OZR_GRAPH_COMPLEMENT = 1,         /* mask */
  OZR_GRAPH_TRANSPOSE = 2,          /* inputs */
  OZR_GRAPH_STRUCTURE_ONLY = 4,     /* first input; a matrix as mask */
  OZR_GRAPH_KEEP_MASK_STRUCTURE = 5 /* output: keeps a place for every entry of the mask, whose values don't count */
};

/* Objects. A destroy call sets the caller's pointer to null. */
OZR_API int32_t ozr_graph_matrix_create_internal(graph_matrix_handle** matrix);
OZR_API int32_t ozr_graph_matrix_destroy_internal(graph_matrix_handle** matrix);
OZR_API int32_t ozr_graph_vector_create_internal(graph_vector_handle** vector);
OZR_API int32_t ozr_graph_vector_destroy_internal(graph_vector_handle** vector);
OZR_API int32_t ozr_graph_descriptor_create_internal(graph_descriptor** descriptor);
OZR_API int32_t ozr_graph_descriptor_destroy_internal(graph_descriptor** descriptor);
OZR_API int32_t ozr_graph_descriptor_set_field_internal(graph_descriptor* descriptor, int32_t field, int32_t value);

/* Compressed rows or columns. A null array leaves the one set before. Getters build a missing form, and skip
 * null results; without a place for the values they build the pattern alone. */
OZR_API int32_t ozr_graph_matrix_set_csr_internal(graph_matrix_handle* matrix, int64_t nrows, int64_t ncols,
                                                  void* row_ptr, int32_t row_ptr_type, void* col_idx,
                                                  int32_t col_idx_type, void* values, int32_t value_type);
OZR_API int32_t ozr_graph_matrix_set_csc_internal(graph_matrix_handle* matrix, int64_t nrows, int64_t ncols,
                                                  void* col_ptr, int32_t col_ptr_type, void* row_idx,
                                                  int32_t row_idx_type, void* values, int32_t value_type);
OZR_API int32_t ozr_graph_matrix_get_csr_internal(graph_matrix_handle* matrix, int64_t* nrows, int64_t* ncols,
                                                  void** row_ptr, int32_t* row_ptr_type, void** col_idx,
                                                  int32_t* col_idx_type, void** values, int32_t* value_type);
OZR_API int32_t ozr_graph_matrix_get_csc_internal(graph_matrix_handle* matrix, int64_t* nrows, int64_t* ncols,
                                                  void** col_ptr, int32_t* col_ptr_type, void** row_idx,
                                                  int32_t* row_idx_type, void** values, int32_t* value_type);
OZR_API int32_t ozr_graph_matrix_get_property_internal(const graph_matrix_handle* matrix, int32_t property,
                                                       void* answer);

/* A sparse vector is given with at least one entry. */
OZR_API int32_t ozr_graph_vector_set_dense_internal(graph_vector_handle* vector, int64_t length, void* values,
                                                    int32_t value_type);
OZR_API int32_t ozr_graph_vector_get_dense_internal(const graph_vector_handle* vector, int64_t* length, void** values,
                                                    int32_t* value_type);
OZR_API int32_t ozr_graph_vector_set_sparse_internal(graph_vector_handle* vector, int64_t length, int64_t nnz,
                                                     void* indices, int32_t index_type, void* values,
                                                     int32_t value_type);
OZR_API int32_t ozr_graph_vector_get_sparse_internal(const graph_vector_handle* vector, int64_t* length, int64_t* nnz,
                                                     void** indices, int32_t* index_type, void** values,
                                                     int32_t* value_type);
OZR_API int32_t ozr_graph_vector_get_property_internal(const graph_vector_handle* vector, int32_t property,
                                                       void* answer);

/* Products: y = A x, y = x A, C = A B. Mask and descriptor may be null, the last two codes are 0. Store values
 * in the semiring's type: others are refused, or converted as a whole in each call, so that integers lose fractions.
 * A sparse mask of mxm holds flags or the semiring's type, unless its structure alone counts. */
OZR_API int32_t ozr_graph_mxv_internal(graph_vector_handle* y, graph_vector_handle* mask, int32_t accumulate,
                                       int32_t semiring, graph_matrix_handle* a, graph_vector_handle* x,
                                       graph_descriptor* descriptor, int32_t reserved_code_1, int32_t reserved_code_2);
OZR_API int32_t ozr_graph_vxm_internal(graph_vector_handle* y, graph_vector_handle* mask, int32_t accumulate,
                                       int32_t semiring, graph_vector_handle* x, graph_matrix_handle* a,
                                       graph_descriptor* descriptor, int32_t reserved_code_1, int32_t reserved_code_2);
OZR_API int32_t ozr_graph_mxm_internal(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t accumulate,
                                       int32_t semiring, graph_matrix_handle* a, graph_matrix_handle* b,
                                       graph_descriptor* descriptor, int32_t reserved_code_1, int32_t reserved_code_2);

/* In place only: c and a are the same matrix. */
OZR_API int32_t ozr_graph_transpose_internal(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t accumulate,
                                             graph_matrix_handle* a, graph_descriptor* descriptor);
/* Prepare a matrix for many products. */
OZR_API int32_t ozr_graph_optimize_mxv_internal(graph_matrix_handle* matrix);
OZR_API int32_t ozr_graph_optimize_mxm_internal(graph_matrix_handle* matrix);

/* The steps behind the functions above, for callers that have checked their arguments themselves. */
OZR_API int32_t ozr_graph_compute_semiring_data_type_thr(int32_t semiring); /* gives a graph_value_type_code */
OZR_API int32_t ozr_graph_create_balancing_thr(int64_t n, int32_t nparts, const void* ptr, int32_t ptr_type,
                                               int64_t* bounds, int64_t* nempty);
OZR_API int32_t ozr_graph_swap_with_transpose_thr(graph_matrix_handle* matrix);
OZR_API int32_t ozr_graph_optimize_mxv_thr(graph_matrix_handle* matrix);
OZR_API int32_t ozr_graph_optimize_mxm_thr(graph_matrix_handle* matrix);
/* direction 0: columns from rows, 1: rows from columns */
OZR_API int32_t ozr_graph_create_transposed_format_thr(graph_matrix_handle* matrix, int32_t direction,
                                                       int32_t wide_indices, int32_t structure_only);
OZR_API int32_t ozr_graph_convert_to_vbsr_thr(graph_matrix_handle* matrix);
OZR_API int32_t ozr_graph_internal_vbsr_create_internal(graph_vbsr_matrix** blocks);
OZR_API int32_t ozr_graph_internal_vbsr_destroy_internal(graph_vbsr_matrix** blocks);

#define OZR_GRAPH_MXV_STEP(name)                                                                                      \
  OZR_API int32_t name(graph_vector_handle* y, graph_vector_handle* mask, int32_t accumulate, graph_matrix_handle* a, \
                       graph_vector_handle* x, graph_descriptor* descriptor, int32_t reserved_code_1,                 \
                       int32_t reserved_code_2)
OZR_GRAPH_MXV_STEP(ozr_graph_mxv_plus_times_fp32_thr);
OZR_GRAPH_MXV_STEP(ozr_graph_mxv_plus_times_int32_thr);
OZR_GRAPH_MXV_STEP(ozr_graph_mxspv_plus_times_fp32_thr);

#define OZR_GRAPH_MXM_STEPS(type)                                                                                  \
  OZR_API int32_t ozr_graph_mxm_plus_times_##type##_dispatch_thr(                                                  \
      graph_matrix_handle* c, graph_matrix_handle* mask, int32_t accumulate, graph_matrix_handle* a,               \
      graph_matrix_handle* b, graph_descriptor* descriptor, int32_t reserved_code_1, int32_t reserved_code_2);     \
  OZR_API int32_t ozr_graph_mxm_plus_times_##type##_dot_thr(graph_matrix_handle* c, graph_matrix_handle* mask,     \
                                                            int32_t accumulate, graph_matrix_handle* a,            \
                                                            graph_matrix_handle* b, graph_descriptor* descriptor); \
  OZR_API int32_t ozr_graph_mxm_plus_times_##type##_gus_thr(graph_matrix_handle* c, graph_matrix_handle* mask,     \
                                                            int32_t accumulate, graph_matrix_handle* a,            \
                                                            graph_matrix_handle* b, graph_descriptor* descriptor);
OZR_GRAPH_MXM_STEPS(fp32)
OZR_GRAPH_MXM_STEPS(int32)
OZR_GRAPH_MXM_STEPS(int64)

#ifdef __cplusplus
}
#endif
#endif
