// The threaded steps of the analysis, and what they ask of the core.
#pragma once

#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

// What ozr_qbx_qbx_f_alloc_data is asked to take.
inline constexpr int32_t graph_adjncy_code = -1002;

// clang-format off
// Steps on the record, which give 0 or a negative status. The caller takes the arrays that they fill, unless noted.
//   create_pattern   graph_xadj, graph_adjncy (taken here), graph_ptr, full_ptr and the transpose, from ia and ja
//   nnz_count        column_counts, from the graph, etree_perm, etree_iperm and etree_parent
//   create_vbsr      joins neighbouring rows that are alike into blocks, and puts their graph in place; takes its arrays
//   create_full_ja   full_ja_perm (taken here): the rows of both triangles in the order `perm`; reads the `_point` fields
// f_alloc_data is the core's.
#define OZR_DECLARE_BUILD(b, I, R) \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_create_pattern_for_metis_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_nnz_count_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_create_vbsr_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_create_full_ja_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_f_alloc_data(PatternData<I>* data, int32_t code);
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD

// Where the entries of one triangle, each row with its diagonal first, lie in the panels. All counts from 1. On the way
// it makes the sorted pattern of both triangles in the new order; `full_source` is negative for a stored entry off
// the diagonal and positive for its image. The work arrays have n elements.
#define OZR_QBX_VALUE_MAP(X, I) \
  X(const I*, n) X(const I*, row_start) X(const I*, col_index) X(const I*, new_to_old) X(const I*, old_to_new) \
  X(const I*, supernode_count) X(const I*, supernode_first) X(const void*, spare) \
  X(const int64_t*, supernode_index_start) X(const I*, supernode_index) X(const int64_t*, factor_column_start) \
  X(I*, map_input_pos) X(I*, full_row_start) X(I*, full_col_index) X(I*, full_source) X(I*, work_a) \
  X(int64_t*, work_b) X(I*, sort_work) X(I*, map_column_start) X(int64_t*, map_factor_pos) X(I*, map_input_row) \
  X(const I*, want_input_rows)
// Of the core: sorts the keys, and moves their companions with them. The work arrays are as long as the keys.
#define OZR_QBX_SORT(X, I) X(const I*, length) X(I*, keys) X(I*, companions) X(int64_t*, places) X(I*, work)
// Entries of each row of L left of the diagonal, and of each column, added to colcount. All counts from 1. The status
// is 1 without memory.
#define OZR_QBX_COUNT(X, I) \
  X(const I*, n) X(const I*, xadj) X(const I*, adjncy) X(const I*, perm) X(const I*, invp) X(const I*, parent) \
  X(int64_t*, nnz) X(I*, rowcount) X(I*, colcount) X(const void*, reserved) X(I*, status)
// The neighbours of each row of a symmetric pattern that has every diagonal entry. All counts from 1. input_kind 1 is
// the upper triangle, diagonal first; unless serial_flag is set, two threads mirror it with 2 (n + 1) cursors.
#define OZR_QBX_ADJACENCY(X, I) \
  X(const I*, n) X(const void*, spare_1) X(const void*, spare_2) X(const I*, thread_count) X(const I*, serial_flag) \
  X(const I*, row_start) X(const I*, col_index) X(const void*, spare_3) X(I*, adj_start) X(I*, adj_index) \
  X(I*, adj_cursor) X(const I*, input_kind)
// A copy of a matrix with sorted rows in dense blocks, each by columns; neighbouring rows that are alike share a block.
// All counts from 1. An array whose pointer is null comes from ozr_serv_malloc. Without memory no result is set.
#define OZR_QBX_TO_VBSR(X, I, R) \
  X(const I*, n) X(const R*, values) X(const I*, row_start) X(const I*, col_index) X(I*, block_count) \
  X(R**, block_values) X(I**, block_row_start) X(I**, block_col_index) X(I**, block_first) X(I*, max_block_size) \
  X(I, similarity_percent) X(I*, value_count) X(I, value_words)

template <class I> struct CountArguments { OZR_QBX_COUNT(OZR_FIELD, I) };
template <class I> struct AdjacencyArguments { OZR_QBX_ADJACENCY(OZR_FIELD, I) };
template <class I, class R> struct VbsrArguments { OZR_QBX_TO_VBSR(OZR_FIELD, I, R) };
template <class I> struct ValueMapArguments { OZR_QBX_VALUE_MAP(OZR_FIELD, I) };
template <class I> struct SortArguments { OZR_QBX_SORT(OZR_FIELD, I) };

#define OZR_DECLARE_BUILD(b, I) \
  inline int32_t make_graph(PatternData<I>& data) { return ozr_qbx_##b##qbx_create_pattern_for_metis_omp(&data); } \
  inline int32_t count_columns(PatternData<I>& data) { return ozr_qbx_##b##qbx_nnz_count_omp(&data); } \
  inline int32_t merge_rows(PatternData<I>& data) { return ozr_qbx_##b##qbx_create_vbsr_omp(&data); } \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##invs_perm_mod_quorbex, map_triangle, ValueMapArguments, OZR_QBX_VALUE_MAP, I) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##lnnt_quorbex, count_entries, CountArguments, OZR_QBX_COUNT, I) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##ladj_mod_quorbex, list_neighbours, AdjacencyArguments, OZR_QBX_ADJACENCY, I) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##kgiqsort_quorbex, sort_by_keys, SortArguments, OZR_QBX_SORT, I)
OZR_FOR_SOLVER_INDICES(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
#define OZR_DECLARE_BUILD(b, I, R) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##convert_to_vbsr, convert_to_vbsr, VbsrArguments, OZR_QBX_TO_VBSR, I, R)
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::solver::threaded
