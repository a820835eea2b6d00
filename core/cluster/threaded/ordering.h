// From a pattern whose rows are spread over the ranks to its graph, its blocks and its ordering. The steps are
// collective on the record's `comm`, take the arrays that they fill, and give every rank 0 or the same negative status.
//
// The caller sets comm, process_rank, row_block_count, message_level, full_storage, parameters and n, and the rank's
// rows: first_row, last_row, nrows_local, nnz_local, ia and ja. All count from 0. The ranges follow each other in the
// order of the ranks and may be empty; rows ascend.
#pragma once

#include <concepts>

#include "core/solver/data.h"
#include "core/solver/threaded.h"

namespace ozr::cluster::threaded {

// clang-format off
// create_pattern  graph_xadj, graph_adjncy   the rank's rows of B + B^T, without the diagonal
//                 graph_ptr, full_ptr        starts of all rows, in the graph and in B with both triangles
//                 row_block_displs, row_block_ranges   first rows and n; first and last rows in pairs
//                 at_ptr, at_ind             the transpose of the rank's rows: n lists
//                 row_block_work             at q * nrows_local + i: entries of rank q in column first_row + i
// create_vbsr     as on one machine: the record then describes blocks, and its `_point` fields the rows. A block across
//                 two ranks belongs to the later one. row_block and block_first are whole on every rank.
// my_metis        perm[v] = the new place of vertex v, whole on every rank. With N = n_nd_domains, depth d (from 1 to
//                 n_nd_levels) of the tree of separators fills `tree_values` from 2N - 2^d on, with the size of each
//                 separator, or of the whole part where it isn't divided or at the last depth. It has 2N entries.
#define OZR_DECLARE_BUILD(b, I, R) \
  extern "C" OZR_API int32_t ozr_cqbx_##b##create_pattern_for_metis_omp(solver::PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_cqbx_##b##create_vbsr_omp(solver::PatternData<I>* data); \
  extern "C" OZR_API int32_t ozr_cqbx_##b##my_metis_omp(solver::PatternData<I>* data, I* tree_values); \
  template <std::same_as<R>> int32_t create_pattern(solver::PatternData<I>& data) { return ozr_cqbx_##b##create_pattern_for_metis_omp(&data); } \
  template <std::same_as<R>> int32_t create_vbsr(solver::PatternData<I>& data) { return ozr_cqbx_##b##create_vbsr_omp(&data); } \
  template <std::same_as<R>> int32_t dissect(solver::PatternData<I>& data, I* tree_values) { return ozr_cqbx_##b##my_metis_omp(&data, tree_values); }
OZR_FOR_SOLVER(OZR_DECLARE_BUILD)
#undef OZR_DECLARE_BUILD
// clang-format on

}  // namespace ozr::cluster::threaded
