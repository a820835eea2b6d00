/*
 * Prepares the operands of a matrix product: one function makes the wanted storage form from the
 * other one if needed, the second tells whether two forms have types that one kernel can take.
 */
#include "graph/mxm/operands.h"

namespace ozr::graph {

int32_t make_form(graph_matrix_handle* m, bool by_columns, bool structure_only) {
  const Form& wanted = by_columns ? m->csc : m->csr;
  const Form& other = by_columns ? m->csr : m->csc;
  if (is_there(wanted, other, m->nnz, structure_only)) return OZR_GRAPH_SUCCESS;
  // The wanted form is computed from the other one, so that one must be usable.
  if (!other.usable(m->nnz, structure_only)) return OZR_GRAPH_INVALID_VALUE;
  return ozr_graph_create_transposed_format_thr(m, by_columns ? 0 : 1, 0, structure_only) ? OZR_GRAPH_INTERNAL_ERROR
                                                                                          : OZR_GRAPH_SUCCESS;
}

int32_t check_types(const Form& a, const Form& b, bool any_structure_only) {
  if (!a.ptr || !b.ptr) return OZR_GRAPH_SUCCESS;  // no entries, nothing to read
  const bool known = is_index_type(a.ptr.type()) && is_index_type(a.idx.type());
  // Only the types of `a` were looked up, as those of `b` must equal them.
  const bool same = a.ptr.type() == b.ptr.type() && a.idx.type() == b.idx.type();
  const bool same_values = any_structure_only || a.values.type() == b.values.type();
  return known && same && same_values ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

}  // namespace ozr::graph
