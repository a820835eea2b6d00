// C = A B row by row: one pass counts the entries of each row, a second one fills them.
#include <limits>

#include "common/road.h"
#include "common/team.h"
#include "graph/forms.h"
#include "graph/kernel_table.h"
#include "graph/mxm/drivers.h"
#include "graph/mxm/operands.h"
#include "graph/threads.h"

namespace ozr::graph {
namespace {

using kernel::CompressedRows;
using CountRows = void(int64_t first, int64_t end, const CompressedRows& a, const CompressedRows& b, void* row_count,
                       int64_t* marker);
using FillRows = void(int64_t first, int64_t end, const CompressedRows& a, const CompressedRows& b, const void* c_ptr,
                      void* c_idx, void* c_values, int64_t* marker);

// Counting needs no values, so the slot is 2 * pointer digit + index digit: 32-bit pointers with
// 64-bit indices are slot 3.
constexpr auto mxm_gus_phase1 = build_table<CountRows, 4>([]<int slot>() -> CountRows* {
  return &kernel::count_product_rows<pointer_at<digit(slot, 2, 2)>, index_at<digit(slot, 1, 2)>>;
});

// The same slot with the result type in front: fp32 with 32-bit pointers and 32-bit indices is 4 *
// 2 + 2 = 10.
constexpr auto mxm_gus_phase2_plus_times = build_table<FillRows, 12>([]<int slot>() -> FillRows* {
  return &kernel::fill_product_rows<product_at<digit(slot, 4, 3)>, pointer_at<digit(slot, 2, 2)>,
                                    index_at<digit(slot, 1, 2)>>;
});

// Runs body(first, end, marker) over all rows, each thread with a marker of its own. False without memory for it.
template <class Body>
bool on_rows(int64_t rows, int64_t columns, int64_t threads, Body body) {
  RowQueue queue(rows, threads);
  run_team(threads, [&](Team) {
    const WorkArray<int64_t> marker(columns);
    if (!marker) return;
    // -1 is no row and no place, so each column starts as not yet seen. Each pass fills its
    // markers afresh and sees none left by the other.
    std::fill_n(marker.data(), columns, -1);
    queue.drain([&](int64_t first, int64_t end) { body(first, end, marker.data()); });
  });
  return queue.finished();
}

// Row pointers from the counts in entries 1 to n. False when they don't fit the type.
template <class P>
bool sum_up(int64_t n, void* ptr_any, int64_t& total) {
  P* ptr = static_cast<P*>(ptr_any);
  // Counts 2, 0, 3 in entries 1 to 3 become the pointers 0, 2, 2, 5. The total is kept in 64 bits
  // and compared before it is narrowed; on false the array is only partly converted and of no use.
  ptr[0] = 0;
  total = 0;
  for (int64_t i = 1; i <= n; ++i) {
    total += ptr[i];
    if (total > std::numeric_limits<P>::max()) return false;
    ptr[i] = static_cast<P>(total);
  }
  return true;
}

}  // namespace

int32_t gustavson_product(int32_t output, graph_matrix_handle* c, graph_matrix_handle* a, graph_matrix_handle* b,
                          const graph_descriptor* d) {
  if (is_set(d, &graph_descriptor::first_input, structure_only_bit) ||
      is_set(d, &graph_descriptor::second_input, structure_only_bit))
    return OZR_GRAPH_NOT_SUPPORTED;
  bool a_by_columns = is_set(d, &graph_descriptor::first_input, transpose_bit);
  bool b_by_columns = is_set(d, &graph_descriptor::second_input, transpose_bit);

  // When both lack the form they need, the transposed product has it: C' = B' A'.
  const auto lacks = [](const graph_matrix_handle* m, bool by_columns) {
    return !view_of(m, by_columns).form->usable(m->nnz);
  };
  // If only one operand lacks its form, make_form below supplies it. Only when both lack it does
  // the exchange pay, as it needs no new form at all.
  const bool exchanged = lacks(a, a_by_columns) && lacks(b, b_by_columns);
  if (exchanged) {
    OZR_ROAD("graph.mxm.exchanged");
    std::swap(a, b);
    std::swap(a_by_columns, b_by_columns);
    // The flags turn over because a transposed operand's rows are its columns. With A and B plain
    // and stored by columns, the left operand is now B by columns and the right one A by columns.
    a_by_columns = !a_by_columns;
    b_by_columns = !b_by_columns;
  }
  int32_t status = make_form(a, a_by_columns, false);
  if (status == OZR_GRAPH_SUCCESS) status = make_form(b, b_by_columns, false);
  if (status != OZR_GRAPH_SUCCESS) return status;
  const View left = view_of(a, a_by_columns), right = view_of(b, b_by_columns);
  status = check_types(*left.form, *right.form, false);
  if (status != OZR_GRAPH_SUCCESS) return status;
  if (left.columns != right.rows) return OZR_GRAPH_INVALID_VALUE;
  // After an exchange left is B' and right is A', so C has as many rows as right has columns and
  // as many columns as left has rows.
  const int64_t c_rows = exchanged ? right.columns : left.rows, c_columns = exchanged ? left.rows : right.columns;
  // An operand without pointers has no entries, hence neither has C. The shapes were compared
  // before, so a mismatch is still reported.
  if (!left.form->ptr || !right.form->ptr) {
    become_empty(c, c_rows, c_columns);
    return OZR_GRAPH_SUCCESS;
  }

  const int32_t ptr_type = left.form->ptr.type(), idx_type = left.form->idx.type();
  // These arrays must live until the second pass is over: left_rows and right_rows hold bare
  // pointers into them.
  const Array left_values = as_type(output, *left.form, left.rows),
              right_values = as_type(output, *right.form, right.rows);
  if (!left_values || !right_values) return OZR_GRAPH_NO_MEMORY;
  const CompressedRows left_rows{left.form->ptr.data(), left.form->idx.data(), left_values.data()},
      right_rows{right.form->ptr.data(), right.form->idx.data(), right_values.data()};
  Array ptr = Array::create((left.rows + 1) * ozr_graph_sizeof_type(ptr_type), ptr_type);
  if (!ptr) return OZR_GRAPH_NO_MEMORY;
  // The work is estimated as A's entries times the mean length of a row of B: 1,000,000 entries
  // and rows of 5 make 5,000,000 steps. The cast comes first, so the product of the two counts
  // can't overflow an integer.
  const int64_t threads = threads_for(static_cast<double>(a->nnz) * b->nnz / right.rows, 3e4, 320, {.late = 60});
  const int slot = 2 * pointer_digit(ptr_type) + index_digit(idx_type);
  CountRows* count = mxm_gus_phase1[slot];
  // Shifted by one entry: the count of row i goes to entry i + 1, as sum_up expects.
  char* counts = ptr.as<char>() + ozr_graph_sizeof_type(ptr_type);
  if (!on_rows(left.rows, right.columns, threads, [&](int64_t first, int64_t end, int64_t* marker) {
        count(first, end, left_rows, right_rows, counts, marker);
      }))
    return OZR_GRAPH_INTERNAL_ERROR;
  int64_t nnz;
  const bool fits = ptr_type == OZR_GRAPH_INDEX32 ? sum_up<int32_t>(left.rows, ptr.data(), nnz)
                                                  : sum_up<int64_t>(left.rows, ptr.data(), nnz);
  // More entries than 32-bit pointers can number. The pointers aren't widened; the call is
  // refused.
  if (!fits) return OZR_GRAPH_NOT_SUPPORTED;

  Array idx = Array::create(nnz * ozr_graph_sizeof_type(idx_type), idx_type);
  Array values = Array::create(nnz * ozr_graph_sizeof_type(output), output);
  if (!idx || !values) return OZR_GRAPH_NO_MEMORY;
  FillRows* fill = mxm_gus_phase2_plus_times[4 * product_digit(output) + slot];
  // The pointers now fix where each row of C begins, so threads can fill different rows without
  // waiting for each other.
  if (!on_rows(left.rows, right.columns, threads, [&](int64_t first, int64_t end, int64_t* marker) {
        fill(first, end, left_rows, right_rows, ptr.data(), idx.data(), values.data(), marker);
      }))
    return OZR_GRAPH_INTERNAL_ERROR;

  become_empty(c, c_rows, c_columns);
  c->nnz = nnz;
  // Rows of the transposed product are columns of C, so after an exchange the arrays are C's
  // column form and C has no row form.
  Form& form = exchanged ? c->csc : c->csr;
  form.ptr = std::move(ptr);
  form.idx = std::move(idx);
  form.values = std::move(values);
  return OZR_GRAPH_SUCCESS;
}

}  // namespace ozr::graph
