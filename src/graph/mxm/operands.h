// What the two ways to multiply matrices share: operands seen by rows or columns, and rows dealt to threads.
#pragma once

#include <atomic>

#include "common/splits.h"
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

// Deals out rows of very uneven cost: each thread takes the next few when it is free.
class RowQueue {
 public:
  RowQueue(int64_t rows, int64_t threads)
      : rows_(rows), chunk_(threads == 1 ? rows : std::clamp<int64_t>(rows / (threads * 64), 1, 64)) {}

  template <class Body>
  void drain(Body&& body) {
    for (;;) {
      const int64_t first = next_.fetch_add(chunk_, std::memory_order_relaxed);
      if (first >= rows_) return;
      body(first, std::min(rows_, first + chunk_));
    }
  }
  // False when every thread had to leave before the work was done.
  bool finished() const { return next_.load(std::memory_order_relaxed) >= rows_; }

 private:
  const int64_t rows_, chunk_;
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr::graph
