// C = A B: the semiring gives the result's type and the inputs that count by structure alone, the mask the road.
#include "graph/mxm/drivers.h"
#include "graph/mxm/operands.h"

namespace ozr::graph {
namespace {

// A result replaces what C held only when all went well.
int32_t multiply(int32_t output, graph_matrix_handle* c, graph_matrix_handle* mask, graph_matrix_handle* a,
                 graph_matrix_handle* b, const graph_descriptor* descriptor, int32_t reserved_code_1,
                 int32_t reserved_code_2) {
  if (reserved_code_1 != 0 || reserved_code_2 != 0) return OZR_GRAPH_NOT_SUPPORTED;
  // The result is built apart from c, so c may also be an operand or the mask: the inputs stay
  // whole until the product is done. On failure c keeps what it had.
  graph_matrix_handle product;
  int32_t status;
  // A mask with a negative number of rows counts as no mask.
  if (!mask || mask->nrows < 0) {
    status = gustavson_product(output, &product, a, b, descriptor);
  } else if (is_dense_mask(mask)) {
    // Asked before the product, so that a mask that can't be applied costs no multiplication. The
    // product itself is then computed in full, and the mask drops entries afterwards.
    status = ozr_graph_is_supported_apply_matrix_mask_thr(output, mask, descriptor);
    if (status == OZR_GRAPH_SUCCESS) status = gustavson_product(output, &product, a, b, descriptor);
    if (status == OZR_GRAPH_SUCCESS) status = ozr_graph_apply_matrix_mask_thr(&product, mask, descriptor);
  } else {
    status = masked_product(output, &product, mask, a, b, descriptor);
  }
  if (status == OZR_GRAPH_SUCCESS) *c = std::move(product);
  return status;
}

}  // namespace
}  // namespace ozr::graph

using namespace ozr::graph;

// Three entry points for each result type. `dispatch` chooses by the mask and goes through
// multiply; `dot` and `gus` go straight to one driver, which gets the caller's c. The unnamed
// number is ignored. None of them adds structure bits to the descriptor, as ozr_graph_mxm_internal
// does. The int32_t{} gives both arms of the choice the same type.
#define STEPS(name, type)                                                                                              \
  int32_t ozr_graph_mxm_plus_times_##name##_dispatch_thr(                                                              \
      graph_matrix_handle* c, graph_matrix_handle* mask, int32_t, graph_matrix_handle* a, graph_matrix_handle* b,      \
      graph_descriptor* descriptor, int32_t reserved_code_1, int32_t reserved_code_2) {                                \
    return multiply(type, c, mask, a, b, descriptor, reserved_code_1, reserved_code_2);                                \
  }                                                                                                                    \
  int32_t ozr_graph_mxm_plus_times_##name##_dot_thr(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t,        \
                                                    graph_matrix_handle* a, graph_matrix_handle* b,                    \
                                                    graph_descriptor* descriptor) {                                    \
    return masked_product(type, c, mask, a, b, descriptor);                                                            \
  }                                                                                                                    \
  int32_t ozr_graph_mxm_plus_times_##name##_gus_thr(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t,        \
                                                    graph_matrix_handle* a, graph_matrix_handle* b,                    \
                                                    graph_descriptor* descriptor) {                                    \
    return mask && mask->nrows >= 0 ? int32_t{OZR_GRAPH_NOT_SUPPORTED} : gustavson_product(type, c, a, b, descriptor); \
  }

extern "C" {

STEPS(fp32, OZR_GRAPH_FP32)
STEPS(int32, OZR_GRAPH_INT32)
STEPS(int64, OZR_GRAPH_INT64)

int32_t ozr_graph_mxm_internal(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t accumulate, int32_t semiring,
                               graph_matrix_handle* a, graph_matrix_handle* b, graph_descriptor* descriptor,
                               int32_t reserved_code_1, int32_t reserved_code_2) {
  if (!c || !a || !b) return OZR_GRAPH_NULL_HANDLE;
  if (accumulate != OZR_GRAPH_REPLACE) return OZR_GRAPH_NOT_SUPPORTED;
  // Unlike the mask, an operand with a negative number of rows is an error.
  if (a->nrows < 0 || b->nrows < 0) return OZR_GRAPH_INVALID_VALUE;
  struct Rule {
    int32_t semiring, output;
    bool first_structure_only, second_structure_only;
  };
  // An input whose values the semiring doesn't read is taken by structure: "first" needs no values
  // of B, "second" none of A, "pair" neither. gustavson_product refuses structure-only inputs, so
  // these semirings work only with a sparse mask.
  static constexpr Rule rules[] = {{OZR_GRAPH_PLUS_TIMES_FP32, OZR_GRAPH_FP32, false, false},
                                   {OZR_GRAPH_PLUS_FIRST_FP32, OZR_GRAPH_FP32, false, true},
                                   {OZR_GRAPH_PLUS_SECOND_FP32, OZR_GRAPH_FP32, true, false},
                                   {OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_INT32, false, false},
                                   {OZR_GRAPH_PLUS_PAIR_INT32, OZR_GRAPH_INT32, true, true},
                                   {OZR_GRAPH_PLUS_TIMES_INT64, OZR_GRAPH_INT64, false, false},
                                   {OZR_GRAPH_PLUS_PAIR_INT64, OZR_GRAPH_INT64, true, true}};
  const Rule* rule =
      std::find_if(std::begin(rules), std::end(rules), [&](const Rule& r) { return r.semiring == semiring; });
  if (rule == std::end(rules)) return OZR_GRAPH_NOT_SUPPORTED;
  // A copy, because the rule's bits are added below and the caller's descriptor must stay as it
  // was. No descriptor means the default one.
  graph_descriptor in_force = descriptor ? *descriptor : graph_descriptor();
  // Added with |=, so that a transpose bit from the caller stays in force.
  if (rule->first_structure_only) in_force.first_input |= structure_only_bit;
  if (rule->second_structure_only) in_force.second_input |= structure_only_bit;
  return multiply(rule->output, c, mask, a, b, &in_force, reserved_code_1, reserved_code_2);
}

}  // extern "C"
