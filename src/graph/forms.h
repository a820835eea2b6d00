// The two storage forms of a matrix: one built from the other, exchanged for the transpose, cut into parts.
#pragma once

#include "graph/records.h"

namespace ozr::graph {

// Makes `count` parts, by which a product with a vector is dealt out, and counts the empty rows.
// Gives a graph_status_code.
inline constexpr int64_t parts_per_thread = 8;
int32_t make_partition(int64_t n, const Array& ptr, int64_t count, Partition& parts, int64_t& nempty);

// Gives a form a 32-bit copy of 64-bit indices that fit: half the index traffic for products with vectors.
int32_t store_narrow_indices(const graph_matrix_handle& matrix, Form& form);

// Gives a matrix that has compressed columns only its row pointers and its count of empty rows.
int32_t ozr_graph_compute_csr_ia_and_nempty_rows_thr(graph_matrix_handle* matrix);

// Values first <= k < end as a product's type: the array itself if it has that type, else a copy. Null without memory.
Array as_type(int32_t type, const Array& values, int64_t first, int64_t end);
// The same for all entries of a form of n lines.
inline Array as_type(int32_t type, const Form& form, int64_t n) {
  return as_type(type, form.values, form.ptr.index_at(0), form.ptr.index_at(n));
}

// Finds the form's long lines, once. Without memory for them they are summed like all others.
void find_long_lines(int64_t n, Form& form);

// Shows a matrix as its transpose for a scope.
class TransposedView {
 public:
  TransposedView(graph_matrix_handle* matrix, bool wanted) : matrix_(wanted ? matrix : nullptr) { swap(); }
  ~TransposedView() { swap(); }
  TransposedView(const TransposedView&) = delete;

 private:
  void swap() {
    if (matrix_) ozr_graph_swap_with_transpose_thr(matrix_);
  }
  graph_matrix_handle* matrix_;
};

}  // namespace ozr::graph
