/*
 * Builds and keeps what a sparse matrix handle needs beside the arrays it came with: the other of
 * its two forms (by rows, csr, or by columns, csc), row pointers, counts of empty lines, 32-bit
 * indices, lists of long lines and partitions for threads. Results are stored in the Form they
 * belong to, mostly after every step that can fail, so that a failed call leaves the old state.
 * Transposing builds the form that is lacking and then swaps the two. Preparing for products
 * narrows the row indices and cuts each usable form into parts.
 */
#include "graph/forms.h"

#include <limits>

#include "core/graph/balance.h"
#include "core/graph/semiring.h"
#include "graph/transposed_copy.h"
#include "ozr/serv.h"

namespace ozr::graph {
namespace {

// Any type but INDEX32 is read as 64-bit, so the caller has to check first that it is an index
// type.
int64_t count_empty(int64_t n, const Array& ptr) {
  return ptr.type() == OZR_GRAPH_INDEX32 ? kernel::count_empty(n, ptr.as<int32_t>())
                                         : kernel::count_empty(n, ptr.as<int64_t>());
}

// Counts the entries of each row from the row indices of the columns, then sums the counts up. C
// must be able to hold nnz, the last pointer.
template <class C>
int32_t count_rows(graph_matrix_handle& matrix) {
  const Form& columns = matrix.csc;
  // The counters are only incremented, so they have to start at zero.
  Array counts = Array::owned(ozr_serv_calloc(matrix.nrows + 1, sizeof(C), alignment),
                              sizeof(C) == 4 ? OZR_GRAPH_INDEX32 : OZR_GRAPH_INDEX64);
  if (!counts) return OZR_GRAPH_NO_MEMORY;
  C* row_ptr = counts.as<C>();
  if (columns.ptr) {
    // Entries are counted from the first pointer on, which needn't be 0. Row i is counted in slot
    // i + 1, so that the sums below give where each row begins: indices 0, 2, 2 in 3 rows make 0,
    // 1, 0, 2 and then 0, 1, 1, 3, with row 1 empty.
    const int64_t end = columns.ptr.index_at(matrix.ncols);
    for (int64_t k = columns.ptr.index_at(0); k < end; ++k) ++row_ptr[columns.idx.index_at(k) + 1];
  }
  for (int64_t i = 0; i < matrix.nrows; ++i) row_ptr[i + 1] += row_ptr[i];
  matrix.csr.nempty = kernel::count_empty(matrix.nrows, row_ptr);
  matrix.csr.ptr = std::move(counts);
  return OZR_GRAPH_SUCCESS;
}

// Cuts more parts than threads, parts_per_thread for each. The form changes only on success.
int32_t store_partition(Form& form, int64_t n, int64_t threads) {
  Partition parts;
  int64_t nempty;
  const int32_t status = make_partition(n, form.ptr, threads * parts_per_thread, parts, nempty);
  if (status != OZR_GRAPH_SUCCESS) return status;
  form.parts = std::move(parts);
  form.nempty = nempty;
  return OZR_GRAPH_SUCCESS;
}

template <class Out>
void convert_values(const Array& from, int64_t first, int64_t end, Out* to) {
  const auto convert_from = [&](const auto* values) {
    for (int64_t k = first; k < end; ++k) to[k] = kernel::convert<Out>(values[k]);
  };
  switch (from.type()) {
    case OZR_GRAPH_BOOL: return convert_from(from.as<uint8_t>());
    case OZR_GRAPH_INT64: return convert_from(from.as<int64_t>());
    case OZR_GRAPH_FP32: return convert_from(from.as<float>());
    case OZR_GRAPH_FP64: return convert_from(from.as<double>());
    default: return convert_from(from.as<int32_t>());
  }
}

}  // namespace

// Entries keep their index, so copy[k] belongs to values[k] for k from first up to end, and the
// room before first isn't filled. Values that have the type already are only lent, so they must
// outlive the result. FP32 and INT64 have their own branches; other types are written as int32_t.
Array as_type(int32_t type, const Array& values, int64_t first, int64_t end) {
  if (values.type() == type) return Array::lent(values.data(), type);
  Array copy = Array::create((end + 1) * ozr_graph_sizeof_type(type), type);
  if (!copy) return copy;
  if (type == OZR_GRAPH_FP32) convert_values(values, first, end, copy.as<float>());
  else if (type == OZR_GRAPH_INT64) convert_values(values, first, end, copy.as<int64_t>());
  else convert_values(values, first, end, copy.as<int32_t>());
  return copy;
}

// Adds a 32-bit copy of 64-bit indices, and succeeds without doing anything where they don't fit,
// are narrow already or were copied before.
int32_t store_narrow_indices(const graph_matrix_handle& matrix, Form& form) {
  constexpr int64_t most = std::numeric_limits<int32_t>::max();
  const bool fits = matrix.nrows < most && matrix.ncols <= most;
  if (!fits || !form.ptr || form.idx.type() != OZR_GRAPH_INDEX64 || form.narrow_idx) return OZR_GRAPH_SUCCESS;
  if (!is_index_type(form.ptr.type())) return OZR_GRAPH_INTERNAL_ERROR;
  // The pointers may begin further on; what lies before their rows is not ours to read.
  const int64_t first = form.ptr.index_at(0), size = (first + matrix.nnz) * sizeof(int32_t);
  // The copy keeps the offset of the original, so the same pointers serve both: with first 10 and
  // nnz 5 it has 60 bytes, and entries 10 to 14 are filled.
  Array narrow = Array::create(size, OZR_GRAPH_INDEX32);
  if (!narrow) return OZR_GRAPH_NO_MEMORY;
  std::copy_n(form.idx.as<int64_t>() + first, matrix.nnz, narrow.as<int32_t>() + first);
  form.narrow_idx = std::move(narrow);
  return OZR_GRAPH_SUCCESS;
}

// Count parts need count + 1 bounds. On failure parts may be half set, which is why
// store_partition works on a local one.
int32_t make_partition(int64_t n, const Array& ptr, int64_t count, Partition& parts, int64_t& nempty) {
  parts.count = count;
  parts.bounds = WorkArray<int64_t>(parts.count + 1);
  if (!parts.bounds) return OZR_GRAPH_NO_MEMORY;
  const int32_t failed = ozr_graph_create_balancing_thr(n, static_cast<int32_t>(parts.count), ptr.data(), ptr.type(),
                                                        parts.bounds.data(), &nempty);
  return failed ? OZR_GRAPH_INTERNAL_ERROR : OZR_GRAPH_SUCCESS;
}

void find_long_lines(int64_t n, Form& form) {
  LongLines& found = form.long_lines;
  // A negative count means that nobody has looked yet. It stays negative if memory runs out, so a
  // later call tries again.
  if (found.count >= 0) return;
  int64_t count = 0;
  const auto for_each = [&](auto f) {
    for (int64_t i = 0, here = form.ptr.index_at(0); i < n; ++i) {
      const int64_t next = form.ptr.index_at(i + 1);
      if (next - here > kernel::most_terms) f(i);
      here = next;
    }
  };
  // The first walk counts, the second fills an array of just that size, in ascending order.
  for_each([&](int64_t) { ++count; });
  WorkArray<int64_t> lines(count);
  if (!lines) return;
  for_each([&, place = lines.data()](int64_t i) mutable { *place++ = i; });
  found = {std::move(lines), count};
}

int32_t ozr_graph_compute_csr_ia_and_nempty_rows_thr(graph_matrix_handle* matrix) {
  if (!matrix) return OZR_GRAPH_NULL_HANDLE;
  Form& rows = matrix->csr;
  // Pointers that exist are kept, and only an unknown number of empty rows, -1, is filled in.
  if (rows.ptr && is_index_type(rows.ptr.type())) {
    if (rows.nempty == -1) rows.nempty = count_empty(matrix->nrows, rows.ptr);
    return OZR_GRAPH_SUCCESS;
  }
  if (!matrix->csc.has_structure(matrix->nnz)) return OZR_GRAPH_INVALID_VALUE;
  // No row pointer exceeds nnz, so nnz alone decides the width.
  const bool narrow = matrix->nnz <= std::numeric_limits<int32_t>::max();
  return narrow ? count_rows<int32_t>(*matrix) : count_rows<int64_t>(*matrix);
}

}  // namespace ozr::graph

using namespace ozr::graph;

extern "C" {

// Writes nparts + 1 bounds, part p being lines bounds[p] up to bounds[p + 1], and counts the empty
// lines. A pointer type that is no index type gives -1, with nempty 0 and bounds untouched.
int32_t ozr_graph_create_balancing_thr(int64_t n, int32_t nparts, const void* ptr, int32_t ptr_type, int64_t* bounds,
                                       int64_t* nempty) {
  *nempty = 0;
  if (!is_index_type(ptr_type)) return -1;
  const bool by_entries = ozr_serv_tarvo_cpu() != 0;
  const auto cut = [&](const auto* before) {
    *nempty = ozr::kernel::count_empty(n, before);
    if (by_entries) return ozr::kernel::balance_work(n, nparts, before, bounds);
    // Equal numbers of lines, whatever they hold, with the rest in the last part: 10 lines in 4
    // parts give 0, 2, 4, 6, 10.
    for (int32_t part = 0; part < nparts; ++part) bounds[part] = n / nparts * part;
    bounds[nparts] = n;
  };
  if (ptr_type == OZR_GRAPH_INDEX32) cut(static_cast<const int32_t*>(ptr));
  else cut(static_cast<const int64_t*>(ptr));
  return OZR_GRAPH_SUCCESS;
}

// The rows of a matrix are the columns of its transpose, so exchanging sizes and forms transposes
// it without touching an entry.
int32_t ozr_graph_swap_with_transpose_thr(graph_matrix_handle* matrix) {
  std::swap(matrix->nrows, matrix->ncols);
  std::swap(matrix->csr, matrix->csc);
  return OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_create_transposed_format_thr(graph_matrix_handle* matrix, int32_t direction, int32_t wide_indices,
                                               int32_t structure_only) {
  if (!matrix) return OZR_GRAPH_NULL_HANDLE;
  if (direction != 0 && direction != 1) return OZR_GRAPH_INVALID_VALUE;
  // Direction 0 builds columns from rows, direction 1 rows from columns.
  const bool by_rows = direction == 0;
  const Form& source = by_rows ? matrix->csr : matrix->csc;
  Form& target = by_rows ? matrix->csc : matrix->csr;
  if (by_rows && wide_indices == 1 && source.idx.type() == OZR_GRAPH_INDEX32) return OZR_GRAPH_INVALID_VALUE;
  if (is_there(target, source, matrix->nnz, false)) return OZR_GRAPH_SUCCESS;
  if (!source.ptr || !source.usable(matrix->nnz, structure_only == 1) || !is_index_type(source.ptr.type()) ||
      !is_index_type(source.idx.type()))
    return OZR_GRAPH_INVALID_VALUE;

  TransposedCopy* copy = extract_create_transposed_format_thr_funcptr(source.ptr.type(), source.idx.type(),
                                                                      source.values.type(), structure_only);
  // The copying function always sees its source as stored by rows, so for a source by columns the
  // two sizes change places.
  const int64_t source_rows = by_rows ? matrix->nrows : matrix->ncols;
  const int64_t source_columns = by_rows ? matrix->ncols : matrix->nrows;
  void *new_ptr = nullptr, *new_idx = nullptr, *new_values = nullptr;
  const int32_t status = copy(source_rows, source_columns, source.ptr.data(), source.idx.data(), source.values.data(),
                              &new_ptr, &new_idx, &new_values);
  // Up to here the target is as it was, so a failed copy changes nothing.
  if (status != OZR_GRAPH_SUCCESS) return status;
  Array ptr = Array::owned(new_ptr, source.ptr.type()), idx = Array::owned(new_idx, source.idx.type());
  target.values = Array::owned(new_values, source.values.type());
  // A pattern built before is the same, and stays: the user may have taken its arrays.
  if (target.ptr.is_owned() && target.idx.is_owned()) return OZR_GRAPH_SUCCESS;
  // What was derived from the old pattern must go before the new one is stored.
  target.drop_derived();
  target.ptr = std::move(ptr);
  target.idx = std::move(idx);
  return OZR_GRAPH_SUCCESS;
}

// Transposes in place only: c must be a, without accumulation, and a mask counts as none only if
// it has no rows.
int32_t ozr_graph_transpose_internal(graph_matrix_handle* c, graph_matrix_handle* mask, int32_t accumulate,
                                     graph_matrix_handle* a, graph_descriptor* descriptor) {
  if (!c || !a) return OZR_GRAPH_NULL_HANDLE;
  if (a->nrows == 0) return OZR_GRAPH_INVALID_VALUE;
  if ((mask && mask->nrows != 0) || accumulate != 0 || c != a) return OZR_GRAPH_NOT_SUPPORTED;
  const bool has_rows = a->csr.usable(a->nnz);
  if (!has_rows && !a->csc.usable(a->nnz)) return OZR_GRAPH_INVALID_VALUE;
  const bool structure_only = is_set(descriptor, &graph_descriptor::first_input, structure_only_bit);
  // Builds from the rows if they are usable, else from the columns. Both forms have to exist
  // before the swap.
  const int32_t status = ozr_graph_create_transposed_format_thr(a, has_rows ? 0 : 1, 0, structure_only);
  if (status != OZR_GRAPH_SUCCESS) return status;
  // Both forms get the same value, so the swap that follows doesn't change it.
  a->csr.moved = a->csc.moved = a->csr.is_built() || a->csc.is_built();
  return ozr_graph_swap_with_transpose_thr(a);
}

// Prepares the forms that are there and usable, and succeeds if none is. Only the rows get narrow
// indices. The handle must not be null, which ozr_graph_optimize_mxv_internal checks.
int32_t ozr_graph_optimize_mxv_thr(graph_matrix_handle* matrix) {
  const int64_t threads = ozr_serv_get_max_threads();
  int32_t status = OZR_GRAPH_SUCCESS;
  if (matrix->csr.ptr && matrix->csr.usable(matrix->nnz)) {
    status = store_narrow_indices(*matrix, matrix->csr);
    if (status == OZR_GRAPH_SUCCESS) status = store_partition(matrix->csr, matrix->nrows, threads);
  }
  // Lines of this form are columns, so ncols of them are cut into parts.
  if (status == OZR_GRAPH_SUCCESS && matrix->csc.ptr && matrix->csc.usable(matrix->nnz))
    status = store_partition(matrix->csc, matrix->ncols, threads);
  return status;
}

int32_t ozr_graph_optimize_mxv_internal(graph_matrix_handle* matrix) {
  return matrix ? ozr_graph_optimize_mxv_thr(matrix) : OZR_GRAPH_NULL_HANDLE;
}

}  // extern "C"
