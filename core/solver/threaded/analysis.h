// The threaded steps of the analysis, and what they ask of the core.
#pragma once

#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::solver::threaded {

// What ozr_qbx_qbx_f_alloc_data is asked to take.
inline constexpr int32_t graph_adjncy_code = -1002;

// clang-format off
// Steps on the record, which give 0 or a negative status. The caller takes the arrays that they fill, unless noted.
//   make_graph       graph_xadj, graph_adjncy (taken here), graph_ptr, full_ptr and the transpose, from ia and ja
//   count_columns    column_counts, from the graph, etree_perm, etree_iperm and etree_parent
//   merge_rows       joins neighbouring rows that are alike into blocks, and puts the graph of those in place
#define OZR_DECLARE_BUILD(b, I, R) \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_create_pattern_for_metis_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_nnz_count_omp(PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_qbx_##b##qbx_create_vbsr_omp(PatternData<I>* data); \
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

template <class I> struct ValueMapArguments { OZR_QBX_VALUE_MAP(OZR_FIELD, I) };
template <class I> struct SortArguments { OZR_QBX_SORT(OZR_FIELD, I) };

#define OZR_DECLARE_BUILD(b, I) \
  inline int32_t make_graph(PatternData<I>& data) { return ozr_qbx_##b##qbx_create_pattern_for_metis_omp(&data); } \
  inline int32_t count_columns(PatternData<I>& data) { return ozr_qbx_##b##qbx_nnz_count_omp(&data); } \
  inline int32_t merge_rows(PatternData<I>& data) { return ozr_qbx_##b##qbx_create_vbsr_omp(&data); } \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##invs_perm_mod_quorbex, map_triangle, ValueMapArguments, OZR_QBX_VALUE_MAP, I) \
  OZR_DECLARE_DRIVER(void, ozr_qbx_##b##kgiqsort_quorbex, sort_by_keys, SortArguments, OZR_QBX_SORT, I)
OZR_FOR_SOLVER_INDICES(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::solver::threaded
