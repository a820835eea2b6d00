// The six drivers of w = A u for sparse u. All runs on the calling thread: the terms of each row are collected in a
// table, and the rows found become w. A mask that is small beside the work marks its rows in the table first; a large
// one goes over the rows found.
#include "graph/sparse_vector/drivers.h"

#include <cstdio>
#include <limits>

#include "common/road.h"
#include "core/graph/balance.h"
#include "graph/forms.h"
#include "graph/sparse_vector/kernels.h"

namespace ozr::graph {
namespace {

using kernel::RowTable;
using kernel::SelectedColumns;
using kernel::VectorMask;

struct Product {
  int32_t output_type;
  Accumulate* (*accumulate)(const MxspvTypes&);
  bool sums_reals = false;
  // Bytes of an element of the table's values.
  int64_t width() const { return sums_reals ? 8 : output_type == OZR_GRAPH_BOOL ? 1 : 4; }
};
constexpr Product plus_times_fp32{OZR_GRAPH_FP32, extract_mxspv_plus_times_thr_funcptr, true};
constexpr Product plus_times_int32{OZR_GRAPH_INT32, extract_mxspv_plus_times_thr_funcptr};
constexpr Product min_plus_int32{OZR_GRAPH_INT32, extract_mxspv_min_plus_thr_funcptr};
constexpr Product any_times_fp32{OZR_GRAPH_FP32, extract_mxspv_any_times_thr_funcptr};
constexpr Product any_times_int32{OZR_GRAPH_INT32, extract_mxspv_any_times_thr_funcptr};
constexpr Product any_pair_bool{OZR_GRAPH_BOOL, extract_mxspv_any_pair_thr_funcptr};

int32_t make_columns(graph_matrix_handle* a, int32_t idx_type, bool structure_only) {
  if (!a->csc.usable(a->nnz, structure_only)) {
    if (!a->csr.usable(a->nnz, structure_only)) return OZR_GRAPH_INVALID_VALUE;
    const int32_t status = ozr_graph_create_transposed_format_thr(a, 0, idx_type == OZR_GRAPH_INDEX64, structure_only);
    if (status != OZR_GRAPH_SUCCESS) return status;
  }
  // A matrix prepared for vectors takes them with indices of either width.
  const bool narrow = idx_type == OZR_GRAPH_INDEX32 && a->csr.narrow_idx;
  return narrow ? store_narrow_indices(*a, a->csc) : int32_t{OZR_GRAPH_SUCCESS};
}

// A mask without entries counts as none, also when complemented.
int32_t check_mask(const graph_vector_handle* mask, int64_t nrows) {
  if (!mask || mask->nnz == 0) return OZR_GRAPH_SUCCESS;
  const bool dense = mask->nnz == mask->length;
  if (mask->format < 0 || mask->length != nrows || !mask->values || (!dense && !mask->indices))
    return OZR_GRAPH_INVALID_VALUE;
  return dense || is_index_type(mask->indices.type()) ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

int32_t internal_error(const char* message) {
  std::fputs(message, stdout);
  return OZR_GRAPH_INTERNAL_ERROR;
}

// How a mask takes part, and how many rows the table must hold for it.
struct Plan {
  bool marks_rows = false, goes_over_result = false;
  int64_t most_rows = 0;
};

// False when the columns of A can't be right.
bool make_plan(CountTerms* count_terms, const SelectedColumns& columns, const graph_vector_handle* mask,
               bool complement, int64_t nrows, Plan& plan) {
  constexpr int64_t none = std::numeric_limits<int64_t>::min(), all = std::numeric_limits<int64_t>::max();
  if (mask && mask->nnz == mask->length) {
    plan.goes_over_result = true;
  } else if (mask) {
    const int64_t terms = complement
                              ? count_terms(columns, none, all)
                              : count_terms(columns, mask->indices.index_at(0), mask->indices.index_at(mask->nnz - 1));
    plan.goes_over_result = 0.01 * static_cast<double>(mask->nnz) > static_cast<double>(terms);
    plan.marks_rows = !plan.goes_over_result;
  }
  const int64_t terms = count_terms(columns, none, all);
  // Under a mask that is not complemented the product adds no rows to those marked.
  plan.most_rows = (plan.marks_rows ? mask->nnz : 0) + (plan.marks_rows && !complement ? 0 : std::min(nrows, terms));
  return terms >= 0;
}

// Turns the filled rows of the table into w.
template <class Row>
int32_t take_result(const Product& product, const RowTable& table, int32_t idx_type, int64_t nrows,
                    KeepSelected* select, const VectorMask& mask, graph_vector_handle* w) {
  int64_t count = kernel::count_filled(table);
  Array rows = Array::owned(ozr_serv_malloc(count * sizeof(Row), alignment), idx_type);
  if (!rows) return OZR_GRAPH_NO_MEMORY;
  kernel::list_filled(table, rows.as<Row>());
  if (select) count = select(mask, count, rows.data());
  if (!table.in_row_order() && !kernel::sort_indices(count, rows.as<Row>(), nrows))
    return internal_error("Failed to sort the output indices \n");

  const bool flags = product.output_type == OZR_GRAPH_BOOL;
  Array values = Array::owned(ozr_serv_malloc(count * (flags ? 1 : 4), alignment), product.output_type);
  if (!values) return OZR_GRAPH_NO_MEMORY;
  if (flags) kernel::look_up<uint8_t>(table, count, rows.as<Row>(), values.as<uint8_t>());
  else if (product.sums_reals) kernel::look_up<double>(table, count, rows.as<Row>(), values.as<float>());
  else kernel::look_up<uint32_t>(table, count, rows.as<Row>(), values.as<uint32_t>());
  become_sparse(w, nrows, count, std::move(rows), std::move(values));
  return OZR_GRAPH_SUCCESS;
}

int32_t multiply(const Product& product, graph_vector_handle* w, const graph_vector_handle* mask, int32_t accumulate,
                 graph_matrix_handle* a, const graph_vector_handle* u, const graph_descriptor* descriptor) {
  if (accumulate != OZR_GRAPH_REPLACE) return OZR_GRAPH_NOT_SUPPORTED;
  const int32_t idx_type = u->indices.type(), output = product.output_type;
  const bool structure_only = is_set(descriptor, &graph_descriptor::first_input, structure_only_bit);
  int32_t status = check_mask(mask, a->nrows);
  if (status == OZR_GRAPH_SUCCESS) status = make_columns(a, idx_type, structure_only);
  if (status != OZR_GRAPH_SUCCESS) return status;
  const Form& form = a->csc;
  if (u->nnz == 0 || !form.ptr) {
    become_sparse(w, a->nrows, 0, Array::lent(nullptr, idx_type), Array::lent(nullptr, output));
    return OZR_GRAPH_SUCCESS;
  }
  const Array& idx = form.idx.type() == idx_type ? form.idx : form.narrow_idx;
  if (!is_index_type(form.ptr.type()) || !is_index_type(idx_type) || idx.type() != idx_type)
    return OZR_GRAPH_NOT_SUPPORTED;
  if (form.values.type() != u->values.type() && !structure_only) return OZR_GRAPH_NOT_SUPPORTED;

  const SelectedColumns columns{form.ptr.data(), idx.data(),        form.values.data(),
                                u->nnz,          u->indices.data(), u->values.data()};
  if (mask && mask->nnz == 0) mask = nullptr;
  const bool complement = mask && is_set(descriptor, &graph_descriptor::mask, complement_bit);
  Plan plan;
  if (!make_plan(extract_mxspv_work_estimate_thr_funcptr(form.ptr.type(), idx_type), columns, mask, complement,
                 a->nrows, plan))
    return internal_error("Failed to compute the balancing array \n");

  RowTable table = RowTable::for_rows(plan.most_rows, a->nrows);
  const WorkArray<uint64_t> words(table.size);
  const WorkArray<uint8_t> results(table.size * product.width());
  if (!words || !results) return OZR_GRAPH_NO_MEMORY;
  std::fill_n(words.data(), table.size, 0);
  table.words = words.data();
  table.values = results.data();

  VectorMask rows{};
  KeepSelected* select = nullptr;
  if (mask) rows = {mask->nnz, mask->indices.data(), mask->values.data(), mask->nnz == mask->length, complement};
  if (plan.marks_rows) {
    OZR_ROAD("graph.mxspv.marked");
    extract_mark_rows_funcptr(mask->indices.type(), mask->values.type())(rows, table);
    table.takes_marked = !complement;
    table.takes_others = complement;
  } else if (plan.goes_over_result) {
    OZR_ROAD("graph.mxspv.filtered");
    select = extract_apply_vector_mask_thr_funcptr(mask->indices.type(), mask->values.type(), idx_type);
  }
  product.accumulate({output, form.ptr.type(), idx_type, u->values.type(), structure_only})(columns, table);
  const auto take = idx_type == OZR_GRAPH_INDEX32 ? take_result<int32_t> : take_result<int64_t>;
  return take(product, table, idx_type, a->nrows, select, rows, w);
}

template <const Product& product>
int32_t driver(graph_vector_handle* w, graph_vector_handle* mask, int32_t accumulate, graph_matrix_handle* a,
               graph_vector_handle* u, graph_descriptor* descriptor, int32_t, int32_t) {
  return multiply(product, w, mask, accumulate, a, u, descriptor);
}

}  // namespace

MxvDriver* sparse_vector_driver(int32_t semiring) {
  switch (semiring) {
    case OZR_GRAPH_PLUS_TIMES_FP32: return driver<plus_times_fp32>;
    case OZR_GRAPH_PLUS_TIMES_INT32: return driver<plus_times_int32>;
    case OZR_GRAPH_MIN_PLUS_INT32: return driver<min_plus_int32>;
    case OZR_GRAPH_ANY_SECOND_FP32: return driver<any_times_fp32>;
    case OZR_GRAPH_ANY_SECOND_INT32: return driver<any_times_int32>;
    case OZR_GRAPH_ANY_PAIR_BOOL: return driver<any_pair_bool>;
    default: return nullptr;
  }
}

}  // namespace ozr::graph

extern "C" int32_t ozr_graph_mxspv_plus_times_fp32_thr(graph_vector_handle* y, graph_vector_handle* mask,
                                                       int32_t accumulate, graph_matrix_handle* a,
                                                       graph_vector_handle* x, graph_descriptor* descriptor, int32_t,
                                                       int32_t) {
  return ozr::graph::multiply(ozr::graph::plus_times_fp32, y, mask, accumulate, a, x, descriptor);
}
