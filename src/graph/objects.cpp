// Matrices, vectors and descriptors as the user sees them: made and ended, filled, read back and asked.
#include "graph/forms.h"
#include "graph/records.h"

namespace ozr::graph {
namespace {

// Writes the handle only on success, so without memory the caller's variable keeps what it had.
// The caller owns the record until it passes the handle to destroy().
template <class Record>
int32_t create(Record** handle) {
  if (!handle) return OZR_GRAPH_INVALID_VALUE;
  Owner<Record> record = make_record<Record>();
  if (!record) return OZR_GRAPH_NO_MEMORY;
  *handle = record.release();
  return OZR_GRAPH_SUCCESS;
}

template <class Record>
int32_t destroy(Record** handle) {
  if (!handle) return OZR_GRAPH_INVALID_VALUE;
  if (!*handle) return OZR_GRAPH_NULL_HANDLE;
  // The temporary owner ends the record within this statement. The caller's variable is null by
  // then, so ending it a second time through the same variable gives OZR_GRAPH_NULL_HANDLE.
  Owner<Record>(std::exchange(*handle, nullptr));
  return OZR_GRAPH_SUCCESS;
}

// Outputs are optional: a null place is skipped. T comes from the place alone, and the value
// converts to it.
template <class T>
void put(T* place, std::type_identity_t<T> value) {
  if (place) *place = value;
}

// Empty arrays may have no address: gives one to those of a matrix without entries, and takes it back later.
void stand_in(Array& array, int32_t type, bool needed) {
  static int64_t nothing;
  if (needed && !array) array.lend(&nothing, type);
  else if (!needed && array.data() == &nothing) array = Array();
}

// Serves both setters; `which` names the form that is set. Null arrays leave what the form has, so
// a user may give the structure first and the values later. Sizes and arrays are stored as the
// call proceeds: an index type that is refused comes back as an error after the new size is in
// place.
int32_t set_form(graph_matrix_handle* matrix, Form graph_matrix_handle::*which, int64_t nrows, int64_t ncols, void* ptr,
                 int32_t ptr_type, void* idx, int32_t idx_type, void* values, int32_t value_type) {
  if (!matrix) return OZR_GRAPH_NULL_HANDLE;
  if (nrows < 1 || ncols < 1) return OZR_GRAPH_INVALID_VALUE;
  const bool by_rows = which == &graph_matrix_handle::csr;
  Form& form = matrix->*which;
  Form& other = by_rows ? matrix->csc : matrix->csr;
  const bool new_size = nrows != matrix->nrows || ncols != matrix->ncols;
  // An array given once more counts as new: its contents may be, also when memory was freed and taken again.
  if (ptr || idx || new_size) form.drop_derived();
  const bool gives = ptr || idx || values;
  Form stale;  // the arrays given may be its own
  // The other form goes if the size changed, or if it was built from arrays that are now being
  // replaced. That holds for new values alone too, since its copy of them would be out of date.
  // One that the user lent stays while the size is the same.
  if (new_size || (gives && other.is_built())) stale = std::exchange(other, Form());
  if (gives) form.moved = false;
  const auto take = [&](Array& array, void* data, int32_t type) {
    // A user may read the built form and set its arrays as this one. Ownership then moves here
    // before `stale` ends and would free them; lend() afterwards sees the same address and only
    // sets the type. All three holders are tried, whatever role the array now has.
    for (Array* holder : {&stale.ptr, &stale.idx, &stale.values}) array.adopt(data, *holder);
    array.lend(data, type);
  };

  matrix->nrows = nrows;
  matrix->ncols = ncols;
  if (ptr) {
    take(form.ptr, ptr, ptr_type);
    // Has to come before the entries are counted: index_at() reads every type but
    // OZR_GRAPH_INDEX32 as 64 bits wide.
    if (!is_index_type(ptr_type)) return OZR_GRAPH_INVALID_VALUE;
    // Last pointer less the first, so the base does not matter: 0, 2, 5 and 1, 3, 6 both give 5
    // entries for two rows.
    const int64_t nnz = form.ptr.index_at(by_rows ? nrows : ncols) - form.ptr.index_at(0);
    if (nnz != std::exchange(matrix->nnz, nnz)) other = Form();  // of another matrix
    stand_in(form.idx, is_index_type(idx_type) ? idx_type : ptr_type, nnz == 0 && !idx);
    stand_in(form.values, value_type, nnz == 0 && !values);
  }
  if (idx) {
    take(form.idx, idx, idx_type);
    if (!is_index_type(idx_type)) return OZR_GRAPH_INVALID_VALUE;
  }
  // Values given alone keep what was derived from the structure, such as the parts and the narrow
  // indices.
  if (values) take(form.values, values, value_type);
  return OZR_GRAPH_SUCCESS;
}

// Hands out the addresses of the matrix's own arrays, not copies, so they last only as long as the
// form keeps them. A form that is missing is first built from the other one. If that fails, no
// output is written.
int32_t get_form(graph_matrix_handle* matrix, Form graph_matrix_handle::*which, int64_t* nrows, int64_t* ncols,
                 void** ptr, int32_t* ptr_type, void** idx, int32_t* idx_type, void** values, int32_t* value_type) {
  if (!matrix) return OZR_GRAPH_NULL_HANDLE;
  const int32_t direction = which == &graph_matrix_handle::csr;
  const Form &form = matrix->*which, &other = direction ? matrix->csc : matrix->csr;
  // Without a place for values the structure is enough, but it must have real arrays. With one, a
  // matrix that has no entries and no arrays in either form passes, and the caller gets null
  // addresses.
  if (values ? !is_there(form, other, matrix->nnz, false) : !form.ptr || !form.idx) {
    // The last argument asks for the structure alone when the caller did not ask for values.
    const int32_t status = ozr_graph_create_transposed_format_thr(matrix, direction, 0, values == nullptr);
    if (status != OZR_GRAPH_SUCCESS) return status;
  }
  put(nrows, matrix->nrows);
  put(ncols, matrix->ncols);
  put(ptr, form.ptr.data());
  put(ptr_type, form.ptr.type());
  put(idx, form.idx.data());
  put(idx_type, form.idx.type());
  put(values, form.values.data());
  put(value_type, form.values.type());
  return OZR_GRAPH_SUCCESS;
}

// Sizes are written as eight bytes and flags as one, so the room behind `answer` must fit the
// property asked for.
int32_t answer_size(void* answer, int64_t value) {
  *static_cast<int64_t*>(answer) = value;
  return OZR_GRAPH_SUCCESS;
}
int32_t answer_flag(void* answer, bool value) {
  *static_cast<uint8_t*>(answer) = value;
  return OZR_GRAPH_SUCCESS;
}

}  // namespace
}  // namespace ozr::graph

using namespace ozr::graph;

extern "C" {

int32_t ozr_graph_matrix_create_internal(graph_matrix_handle** matrix) { return create(matrix); }
int32_t ozr_graph_matrix_destroy_internal(graph_matrix_handle** matrix) { return destroy(matrix); }
int32_t ozr_graph_vector_create_internal(graph_vector_handle** vector) { return create(vector); }
int32_t ozr_graph_vector_destroy_internal(graph_vector_handle** vector) { return destroy(vector); }
int32_t ozr_graph_descriptor_create_internal(graph_descriptor** descriptor) { return create(descriptor); }
int32_t ozr_graph_descriptor_destroy_internal(graph_descriptor** descriptor) { return destroy(descriptor); }
int32_t ozr_graph_internal_vbsr_create_internal(graph_vbsr_matrix** blocks) { return create(blocks); }
int32_t ozr_graph_internal_vbsr_destroy_internal(graph_vbsr_matrix** blocks) { return destroy(blocks); }

int32_t ozr_graph_matrix_set_csr_internal(graph_matrix_handle* matrix, int64_t nrows, int64_t ncols, void* row_ptr,
                                          int32_t row_ptr_type, void* col_idx, int32_t col_idx_type, void* values,
                                          int32_t value_type) {
  return set_form(matrix, &graph_matrix_handle::csr, nrows, ncols, row_ptr, row_ptr_type, col_idx, col_idx_type, values,
                  value_type);
}

int32_t ozr_graph_matrix_set_csc_internal(graph_matrix_handle* matrix, int64_t nrows, int64_t ncols, void* col_ptr,
                                          int32_t col_ptr_type, void* row_idx, int32_t row_idx_type, void* values,
                                          int32_t value_type) {
  return set_form(matrix, &graph_matrix_handle::csc, nrows, ncols, col_ptr, col_ptr_type, row_idx, row_idx_type, values,
                  value_type);
}

int32_t ozr_graph_matrix_get_csr_internal(graph_matrix_handle* matrix, int64_t* nrows, int64_t* ncols, void** row_ptr,
                                          int32_t* row_ptr_type, void** col_idx, int32_t* col_idx_type, void** values,
                                          int32_t* value_type) {
  return get_form(matrix, &graph_matrix_handle::csr, nrows, ncols, row_ptr, row_ptr_type, col_idx, col_idx_type, values,
                  value_type);
}

int32_t ozr_graph_matrix_get_csc_internal(graph_matrix_handle* matrix, int64_t* nrows, int64_t* ncols, void** col_ptr,
                                          int32_t* col_ptr_type, void** row_idx, int32_t* row_idx_type, void** values,
                                          int32_t* value_type) {
  return get_form(matrix, &graph_matrix_handle::csc, nrows, ncols, col_ptr, col_ptr_type, row_idx, row_idx_type, values,
                  value_type);
}

int32_t ozr_graph_matrix_get_property_internal(const graph_matrix_handle* matrix, int32_t property, void* answer) {
  if (!matrix) return OZR_GRAPH_NULL_HANDLE;
  if (!answer) return OZR_GRAPH_INVALID_VALUE;
  switch (property) {
    case OZR_GRAPH_NROWS: return answer_size(answer, matrix->nrows);
    case OZR_GRAPH_NCOLS: return answer_size(answer, matrix->ncols);
    case OZR_GRAPH_NNZ: return answer_size(answer, matrix->nnz);
    // Looks at this form alone and builds nothing. A matrix just created has no entries and needs
    // no arrays, so it answers 1 for both forms.
    case OZR_GRAPH_HAS_CSR: return answer_flag(answer, matrix->csr.usable(matrix->nnz));
    case OZR_GRAPH_HAS_CSC: return answer_flag(answer, matrix->csc.usable(matrix->nnz));
    default: return OZR_GRAPH_NOT_SUPPORTED;
  }
}

int32_t ozr_graph_vector_set_dense_internal(graph_vector_handle* vector, int64_t length, void* values,
                                            int32_t value_type) {
  if (!vector) return OZR_GRAPH_NULL_HANDLE;
  if (length < 1) return OZR_GRAPH_INVALID_VALUE;
  // Without new values, a dense vector of 10 can shrink to 5 and keep its array, but asking for 20
  // leaves it without a format.
  if (!values && (vector->format != 0 || length > vector->length)) vector->format = -1;  // the old values are too few
  // Stored before the check for null values: a call that is refused for them still changes the
  // length and the declared format.
  vector->length = vector->nnz = length;
  vector->declared_format = 0;
  if (!values) return OZR_GRAPH_INVALID_VALUE;
  // The address that the vector already owns stays owned; another one replaces the old array and
  // remains the caller's.
  vector->values.lend(values, value_type);
  vector->format = 0;
  return OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_vector_get_dense_internal(const graph_vector_handle* vector, int64_t* length, void** values,
                                            int32_t* value_type) {
  if (!vector) return OZR_GRAPH_NULL_HANDLE;
  // Goes by what the arrays are, not by what was declared last. A new vector has format -1 and is
  // refused.
  if (vector->format != 0) return OZR_GRAPH_NOT_SUPPORTED;
  put(length, vector->length);
  put(values, vector->values.data());
  put(value_type, vector->values.type());
  return OZR_GRAPH_SUCCESS;
}

// All checks come before the first change, so a refused call leaves the vector as it was. A null
// array means that the present one is kept, and there must be one. No entries at all is refused
// here, though products do make such vectors through become_sparse(). The index type is stored
// unchecked; the products check it.
int32_t ozr_graph_vector_set_sparse_internal(graph_vector_handle* vector, int64_t length, int64_t nnz, void* indices,
                                             int32_t index_type, void* values, int32_t value_type) {
  if (!vector) return OZR_GRAPH_NULL_HANDLE;
  if (length < 1 || nnz < 1 || nnz > length) return OZR_GRAPH_INVALID_VALUE;
  if ((!values && !vector->values) || (!indices && !vector->indices)) return OZR_GRAPH_INVALID_VALUE;
  vector->length = length;
  vector->nnz = nnz;
  vector->declared_format = vector->format = 1;
  if (values) vector->values.lend(values, value_type);
  if (indices) vector->indices.lend(indices, index_type);
  return OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_vector_get_sparse_internal(const graph_vector_handle* vector, int64_t* length, int64_t* nnz,
                                             void** indices, int32_t* index_type, void** values, int32_t* value_type) {
  if (!vector) return OZR_GRAPH_NULL_HANDLE;
  if (vector->format != 1) return OZR_GRAPH_NOT_SUPPORTED;
  put(length, vector->length);
  put(nnz, vector->nnz);
  put(indices, vector->indices.data());
  put(index_type, vector->indices.type());
  put(values, vector->values.data());
  put(value_type, vector->values.type());
  return OZR_GRAPH_SUCCESS;
}

int32_t ozr_graph_vector_get_property_internal(const graph_vector_handle* vector, int32_t property, void* answer) {
  if (!vector) return OZR_GRAPH_NULL_HANDLE;
  if (!answer) return OZR_GRAPH_INVALID_VALUE;
  const bool has_values = bool(vector->values), has_indices = bool(vector->indices);
  switch (property) {
    case OZR_GRAPH_NROWS: return answer_size(answer, vector->length);
    case OZR_GRAPH_NCOLS: return answer_size(answer, 1);
    // A vector not declared sparse answers with its length, which is 0 for a new one.
    case OZR_GRAPH_NNZ: return answer_size(answer, vector->declared_format > 0 ? vector->nnz : vector->length);
    // Counts entries instead of asking the format: a sparse vector of length 4 with 4 entries is
    // dense too, and answers 1 to both questions.
    case OZR_GRAPH_IS_DENSE: return answer_flag(answer, has_values && vector->nnz == vector->length);
    // Wants both arrays, or neither if there are no entries. So the empty result of a product
    // counts as sparse, while a vector with values and no indices does not.
    case OZR_GRAPH_IS_SPARSE: return answer_flag(answer, has_values == has_indices && (has_values || vector->nnz == 0));
    default: return OZR_GRAPH_NOT_SUPPORTED;
  }
}

// Adds bits and clears none, so settings pile up in any order, and only a new descriptor starts
// from nothing. Field and value are matched as a pair: OZR_GRAPH_TRANSPOSE is taken for either
// input but not for the mask. Other pairs change nothing.
int32_t ozr_graph_descriptor_set_field_internal(graph_descriptor* descriptor, int32_t field, int32_t value) {
  if (!descriptor) return OZR_GRAPH_NULL_HANDLE;
  const auto is = [&](int32_t f, int32_t v) { return field == f && value == v; };
  // The one setting that touches two words: keeping the mask's structure also makes the mask count
  // by structure alone.
  if (is(OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE)) {
    descriptor->output |= keep_mask_structure_bit;
    descriptor->mask |= structure_only_bit;
  } else if (is(OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_STRUCTURE_ONLY)) {
    descriptor->first_input |= structure_only_bit;
  } else if (is(OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_TRANSPOSE)) {
    descriptor->first_input |= transpose_bit;
  } else if (is(OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSE)) {
    descriptor->second_input |= transpose_bit;
  } else if (is(OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURE_ONLY)) {
    descriptor->mask |= structure_only_bit;
  } else if (is(OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT)) {
    descriptor->mask |= complement_bit;
  } else {
    return OZR_GRAPH_NOT_SUPPORTED;
  }
  return OZR_GRAPH_SUCCESS;
}

}  // extern "C"
