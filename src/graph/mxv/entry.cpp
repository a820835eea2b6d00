// y = A x and y = x A: checks the operands, shows A as its transpose where asked, and calls the semiring's driver.
#include "graph/forms.h"
#include "graph/mxv/dense.h"
#include "graph/sparse_vector/drivers.h"

namespace ozr::graph {
namespace {

// For these the matrix gives only the places of its entries, so its values need be neither present
// nor of a fitting type.
bool ignores_matrix_values(int32_t semiring) {
  return semiring == OZR_GRAPH_PLUS_SECOND_FP32 || semiring == OZR_GRAPH_ANY_SECOND_FP32 ||
         semiring == OZR_GRAPH_ANY_SECOND_INT32 || semiring == OZR_GRAPH_MIN_SECOND_INT32 ||
         semiring == OZR_GRAPH_ANY_PAIR_BOOL;
}

int32_t check_accumulation(int32_t accumulate, int32_t semiring, const graph_vector_handle* y,
                           const graph_vector_handle* x) {
  if (accumulate == OZR_GRAPH_REPLACE) return OZR_GRAPH_SUCCESS;
  // Old values must be dense and lie apart from x, which is still being read while they change.
  const bool has_old_values = y->length != 0 && y->format == 0 && y->values.data() != x->values.data();
  const bool minimum = semiring == OZR_GRAPH_MIN_PLUS_INT32 || semiring == OZR_GRAPH_MIN_SECOND_INT32;
  const bool fits = accumulate == OZR_GRAPH_ADD       ? semiring == OZR_GRAPH_PLUS_SECOND_FP32
                    : accumulate == OZR_GRAPH_MINIMUM ? minimum
                                                      : false;
  return has_old_values && fits ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

int32_t check_value_types(int32_t semiring, const graph_vector_handle* y, const graph_matrix_handle* a,
                          const graph_vector_handle* x, const graph_descriptor* descriptor) {
  if (y->length > 0 && ozr_graph_compute_semiring_data_type_thr(semiring) != y->values.type())
    return OZR_GRAPH_NOT_SUPPORTED;
  const int32_t type = x->values.type();
  // One form with the type of x is enough.
  const bool same = a->csr.values.type() == type || a->csc.values.type() == type;
  const bool pattern = !a->csr.values && !a->csc.values;
  // With FP64 matrix values and an FP32 x, PLUS_SECOND_FP32 passes since the values are ignored.
  // ANY_SECOND_FP32 is refused unless the matrix has no values at all or the descriptor asks for
  // structure only.
  const bool may_differ = is_set(descriptor, &graph_descriptor::first_input, structure_only_bit) ||
                          (ignores_matrix_values(semiring) && (pattern || semiring != OZR_GRAPH_ANY_SECOND_FP32));
  return same || may_differ ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

}  // namespace
}  // namespace ozr::graph

using namespace ozr::graph;

extern "C" {

// Any code not listed gives FP32, even one that names no semiring, so a result from here does not
// show that a semiring is supported. The search for a driver decides that.
int32_t ozr_graph_compute_semiring_data_type_thr(int32_t semiring) {
  switch (semiring) {
    case 1:
    case 10:
    case 14: return OZR_GRAPH_FP64;
    case 2:
    case 7:
    case 11:
    case 19:
    case 24:
    case 26:
    case 28: return OZR_GRAPH_INT32;
    case 3:
    case 8:
    case 12:
    case 25:
    case 27: return OZR_GRAPH_INT64;
    case 6:
    case 21: return OZR_GRAPH_BOOL;
    default: return OZR_GRAPH_FP32;
  }
}

// Everything that can be refused here is refused before the view of the matrix is made. An empty y
// is allowed and gets its size from the driver.
int32_t ozr_graph_mxv_internal(graph_vector_handle* y, graph_vector_handle* mask, int32_t accumulate, int32_t semiring,
                               graph_matrix_handle* a, graph_vector_handle* x, graph_descriptor* descriptor,
                               int32_t reserved_code_1, int32_t reserved_code_2) {
  if (!y || !a || !x) return OZR_GRAPH_NULL_HANDLE;
  if (x->length == 0 || a->nrows == 0) return OZR_GRAPH_INVALID_VALUE;
  const bool transposed = is_set(descriptor, &graph_descriptor::first_input, transpose_bit);
  // A 3 x 5 matrix takes 5 values and gives 3; transposed it takes 3 and gives 5.
  const int64_t inputs = transposed ? a->nrows : a->ncols, outputs = transposed ? a->ncols : a->nrows;
  if (x->length != inputs || (y->length > 0 && y->length != outputs)) return OZR_GRAPH_INVALID_VALUE;
  const bool dense = x->format == 0;
  // A sparse x with entries needs indices beside its values; one without entries needs neither.
  if (x->format < 0 || (x->nnz > 0 && (!x->values || (!dense && !x->indices)))) return OZR_GRAPH_INVALID_VALUE;
  if (mask && mask->length != 0 && dense) return OZR_GRAPH_NOT_SUPPORTED;
  int32_t status = check_accumulation(accumulate, semiring, y, x);
  if (status == OZR_GRAPH_SUCCESS) status = check_value_types(semiring, y, a, x, descriptor);
  if (status != OZR_GRAPH_SUCCESS) return status;
  MxvDriver* driver = dense ? dense_vector_driver(semiring) : sparse_vector_driver(semiring);
  if (!driver) return OZR_GRAPH_NOT_SUPPORTED;

  // A copy, so that the bits changed below do not show in the caller's descriptor.
  graph_descriptor in_force = descriptor ? *descriptor : graph_descriptor();
  if (ignores_matrix_values(semiring)) in_force.first_input |= structure_only_bit;
  if (semiring == OZR_GRAPH_ANY_PAIR_BOOL) in_force.second_input |= structure_only_bit;
  // The view already shows the matrix transposed, so the driver must not be asked for it a second
  // time.
  in_force.first_input &= ~transpose_bit;
  // Has to live until the driver returns, as the driver works on `a` as the view shows it.
  const TransposedView view(a, transposed);
  return driver(y, mask, accumulate, a, x, &in_force, reserved_code_1, reserved_code_2);
}

// Computes x A as the product of the transposed matrix with x and leaves the checks of lengths and
// types to ozr_graph_mxv_internal.
int32_t ozr_graph_vxm_internal(graph_vector_handle* y, graph_vector_handle* mask, int32_t accumulate, int32_t semiring,
                               graph_vector_handle* x, graph_matrix_handle* a, graph_descriptor* descriptor,
                               int32_t reserved_code_1, int32_t reserved_code_2) {
  if (!y || !x || !a) return OZR_GRAPH_NULL_HANDLE;
  // The matrix is the second input here, and the first one of the product below.
  graph_descriptor exchanged = descriptor ? *descriptor : graph_descriptor();
  // The flags must follow their operands, or a structure-only bit meant for the matrix would be
  // applied to the vector.
  std::swap(exchanged.first_input, exchanged.second_input);
  // The vector moves from first to second operand, so a semiring that takes the first must now
  // take the second. Other codes pass unchanged.
  switch (semiring) {
    case OZR_GRAPH_PLUS_FIRST_FP32: semiring = OZR_GRAPH_PLUS_SECOND_FP32; break;
    case OZR_GRAPH_ANY_FIRST_FP32: semiring = OZR_GRAPH_ANY_SECOND_FP32; break;
    case OZR_GRAPH_ANY_FIRST_INT32: semiring = OZR_GRAPH_ANY_SECOND_INT32; break;
    case OZR_GRAPH_MIN_FIRST_INT32: semiring = OZR_GRAPH_MIN_SECOND_INT32; break;
  }
  // If the descriptor also asks for a transposed matrix, ozr_graph_mxv_internal transposes this
  // view once more and the product uses the matrix as it was given.
  const TransposedView view(a, true);
  return ozr_graph_mxv_internal(y, mask, accumulate, semiring, a, x, &exchanged, reserved_code_1, reserved_code_2);
}

}  // extern "C"
