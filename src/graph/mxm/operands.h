// What the two ways to multiply matrices share: operands seen by rows or columns.
#pragma once

#include "core/graph/mxm.h"
#include "graph/records.h"

namespace ozr::graph {

// One storage form of a matrix, seen as compressed rows of a `rows` x `columns` matrix.
struct View {
  const Form* form;
  int64_t rows, columns;

  kernel::CompressedRows arrays(bool structure_only) const {
    return {form->ptr.data(), form->idx.data(), structure_only ? nullptr : form->values.data()};
  }
};
inline View view_of(const graph_matrix_handle* m, bool by_columns) {
  return by_columns ? View{&m->csc, m->ncols, m->nrows} : View{&m->csr, m->nrows, m->ncols};
}

// Both check that an operand can be read at all, and that two of them fit one kernel. They give a status code.
int32_t make_form(graph_matrix_handle* m, bool by_columns, bool structure_only);
int32_t check_types(const Form& a, const Form& b, bool any_structure_only);

// Makes `m` a matrix without entries.
inline void become_empty(graph_matrix_handle* m, int64_t nrows, int64_t ncols) {
  *m = graph_matrix_handle();
  m->nrows = nrows;
  m->ncols = ncols;
}

}  // namespace ozr::graph
