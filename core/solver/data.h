// The record of one analysis, which both libraries read: the prepared matrix B, its order, and the structure of its
// factors. B = Dr Q A Dc is all that the engines see; the entry applies Q and the scales.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "core/solver/array.h"
#include "core/solver/factor_view.h"
#include "core/solver/method.h"
#include "core/solver/record/fields.h"
#include "core/solver/tree_table.h"

namespace ozr::cluster {
template <class I>
struct RankRecord;
}

namespace ozr::solver {

// What the threaded steps of the analysis work on. All counts from 0. Where rows are merged into blocks of varying
// size, the graph and its sizes become those of the blocks, and the fields named `_point` keep the old ones.
template <class I>
struct PatternData : Ledger {
  int32_t pattern_row_indexing = -1;  // -1: the list of a row is number row - first_row
  int32_t process_rank = 0;
  int32_t row_block_count = 1;  // processes
  I nthreads = 1;               // of the current call
  I full_storage = 0;           // 1: both triangles are stored; 0: the upper one
  I* parameters = nullptr;      // the drivers' copy of params, in which 0 means "off"
  Array<I> ia, ja;              // the scalar pattern of B: sorted, with every diagonal entry
  I n = 0, nrows_local = 0, nnz_local = 0;
  I first_row = 0, last_row = -1;
  Array<I> graph_xadj, graph_ptr, full_ptr, graph_adjncy;  // the pattern of B + B^T without its diagonal
  Array<I> block_ia, block_ja;
  Array<I> row_block_displs_point;
  Array<I> block_first;  // in the order of B
  I n_point = 0, nrows_local_point = 0, first_row_point = 0, last_row_point = -1;
  Array<I> row_block;
  Array<I> full_ptr_point, graph_ptr_point;
  Array<I> perm, full_ja_perm;
  I graph_nnz = 0;
  Array<I> row_block_displs;  // first row of each process
  Array<I> etree_perm, etree_iperm;
  Array<I> row_marks;  // 1 for each marked scalar row; null without marks
  Array<I> etree_parent, column_counts;
  Array<I> at_ptr, at_ind;
  Array<I> row_block_ranges, row_block_work;
  Array<I> fill_count, work_1, work_2, work_3;
  I message_level = 0;
  // Of the cluster solver only.
  int64_t comm = -1;  // for Comm::of_number
  I n_nd_domains = 1, n_nd_levels = 1;
};

// What the user asked of the analysis, checked.
struct Settings {
  int64_t type = 0;  // an ozr_solver_type
  int engine = 0;    // the one chosen: an ozr_solver_engine, or one of engines/table.h
  bool diagonal_pivots = false;
  int partial = 0;  // an ozr_solver_partial
  int schur = 0;    // an ozr_solver_schur
  bool export_diagonals = false, sparse_schur = false;
  bool refactor_changes = false, inverted_blocks = false;
  bool out_of_core = false;
  int64_t memory_bytes = 0;  // for factor values, out of core
};

// One of the factors of an analysis. Its engine takes the arrays that it needs.
template <class I>
struct Factor {
  Values values;  // of B, by `ja`; the entry fills them
  Values l_values, u_values;
  Array<I> column_pivots;    // FactorView::pivots
  Array<I> column_fct_info;  // FactorView::column_pivots
  // Pivots that are smaller than `lost`, or without it than the tolerance, are raised to the tolerance. The entry sets
  // both.
  double tolerance = 0, lost = 0;
  PivotCounts counts;  // the engine sets them

  // The fused drivers keep these to factor again in part, and behind the values of L those that they factored.
  Array<PivotCounts> panel_counts;
  bool complete = false;

  void release_factors() {
    for (Values* values : {&l_values, &u_values}) *values = {};
    for (Array<I>* pivots : {&column_pivots, &column_fct_info}) pivots->release();
    panel_counts.release();
    complete = false;
  }
};

// What the fused drivers take from the record beside the structure (threaded/fused.h).
template <class I>
struct FusedData {
  Factor<I>* const* factors = nullptr;  // their argument `mnum` picks one
  int64_t most_threads = 1;
  int64_t nrhs = 1;
  bool corrects_by_tree = true;  // else the threads of a refinement share its right sides
  // The caller's matrix may be A, of which row row_perm[i] is row i of B, and be scaled by n factors for columns and n
  // for rows. The engines give B itself, and leave these null. Both permutations count from 1.
  const I *row_perm = nullptr, *row_iperm = nullptr;
  const double* scaling = nullptr;
  Array<std::byte> work_block;
};

template <class I>
struct InnerMatrix;

// The irreducible diagonal blocks of B, which can be factored one by one. Those that others need come first.
template <class I>
struct IrreducibleBlocks {
  Array<I> rows;      // of B, block by block
  Array<I> first;     // where each block begins in `rows`, and one more
  Array<I> block_of;  // of each row of B
  // The blocks of more than one row, side by side in a matrix of their own.
  std::unique_ptr<InnerMatrix<I>> inner;
  Array<I> inner_row;    // of each row of B, or -1
  Array<I> inner_place;  // of each entry: its place in B's `ja`

  int64_t count() const { return first ? first.size() - 1 : 0; }
  std::span<const I> rows_of(int64_t block) const { return {&rows[first[block]], rows.data() + first[block + 1]}; }
  int64_t factor_values() const;
};

// The entries of B by columns. Null until a product needs them.
template <class I>
struct ColumnLists {
  Array<I> first;       // of each column, and one more
  Array<I> row, place;  // of each entry, the latter in `ja`
};

template <class I>
struct SolverData : PatternData<I> {
  Settings settings;
  I resolved_parameters[OZR_SOLVER_WORDS] = {};
  int64_t order = 0;  // scalar rows
  // Scalar rows with a mark. They are eliminated last, and form a dense block. 0 if a partial solve is always a whole.
  int64_t marked = 0;
  // Of each row of an indefinite B the one without which it has no good pivot, or -1; null if there is none. Two that
  // need each other make a 2 x 2 pivot, any other partner comes before its row.
  Array<I> partner;
  Factor<I>* factor = nullptr;  // the one that the current call works on
  ColumnLists<I> columns;
  IrreducibleBlocks<I> irreducible;  // only where they pay: there is no structure of B as a whole then

  // The structure of the factors. It counts blocks (factor_view.h), and the numbers in its arrays count from 1.
  Storage storage = Storage::scalar;
  I block_size = 1;   // above 1 only with Storage::bsr
  I block_count = 0;  // the order in blocks
  I marked_blocks = 0;
  Array<I> new_to_old, old_to_new;
  I supernode_count = 0;
  Array<I> supernode_first, column_supernode;
  Array<I> super_parent;  // 0 for a root
  Array<int64_t> supernode_index_start;
  Array<I> supernode_index;
  Array<int64_t> factor_column_start, u_column_start;
  Array<int64_t> vbsr_block_first, vbsr_value_start, vbsr_row_offset;
  Array<int64_t> vbsr_input_block_first;  // first scalar row of each block in the order of B
  int64_t widest = 0, tallest = 0;        // panel, in scalars
  int64_t total_work = 0;                 // sum of scalar width x blocks in the list, for reports of progress

  Array<int64_t> update_list_start;
  Array<I> update_source, update_row_count, update_count;

  // Where the values of B go, by block column of the factor: from map_input_pos to map_factor_pos, which is negative
  // for an entry that is stored in the other triangle. The input positions of U follow those of L. Entries are blocks
  // with Storage::bsr, and scalars otherwise.
  Array<I> map_column_start, map_input_pos, u_map_column_start;
  Array<int64_t> map_factor_pos, u_map_factor_pos;
  // Storage::bsr: the input is B in blocks, each by rows. For each of its values, the place in `ja` from 0, or -1 for
  // the lower triangle of a symmetric diagonal block.
  Array<I> block_value_source;

  Array<I> supernode_order;  // descendants first, long paths to the root first, marked supernodes last
  I domains = 1;
  Array<I> tree_words;

  FusedData<I> fused;
  RecordFields<I> record;

  cluster::RankRecord<I>* on_rank = nullptr;  // in the cluster solver

  Method method() const { return method_of(settings.type, settings.diagonal_pivots); }
  // What a solve with the factor may leave out: an ozr_solver_partial, or 0 where the analysis kept no marks.
  int partial() const { return marked_blocks ? settings.partial : 0; }
  Layout<I> layout() const {
    return {supernode_count,
            supernode_first.data(),
            supernode_index_start.data(),
            supernode_index.data(),
            factor_column_start.data(),
            u_column_start.data(),
            block_size,
            vbsr_block_first.data(),
            vbsr_value_start.data(),
            vbsr_row_offset.data()};
  }
  template <class T>
  FactorView<I, T> view() const {
    return {layout(), factor->l_values.template as<T>(), factor->u_values.template as<T>(),
            factor->column_pivots.data(), factor->column_fct_info.data()};
  }
  UpdateLists<I> updates() const { return {update_list_start.data(), update_source.data(), update_row_count.data()}; }
  TreeTable<I> tree() const { return {tree_words.data(), domains}; }
  int64_t l_size() const { return layout().l_start(supernode_count); }
  int64_t u_size() const { return layout().u_start(supernode_count); }
  // The arrays of the current factor, with so many values; they stay for the next factorization. Nothing is written:
  // pages belong near the thread that first needs them. These two are false without memory.
  template <class T>
  bool take_factor(int64_t l_values, int64_t u_values) {
    if (!factor->l_values.template at_least<T>(*this, l_values)) return false;
    if (method().kind != Kind::cholesky && !factor->column_pivots.at_least(*this, order)) return false;
    return !method().has_u() ||
           (factor->u_values.template at_least<T>(*this, u_values) && factor->column_fct_info.at_least(*this, order));
  }
  // Storage::bsr: the current values of B as the drivers take them.
  template <class T>
  bool values_in_blocks(Array<T>& blocks) {
    if (!blocks.take(*this, block_value_source.size())) return false;
    const T* const values = factor->values.template as<T>();
    std::transform(block_value_source.begin(), block_value_source.end(), blocks.data(),
                   [&](I place) { return place < 0 ? T(0) : values[place]; });
    return true;
  }
  // The scalar rows of a block in the order of B, all from 0.
  Range rows_of_block(int64_t b) const {
    if (storage != Storage::vbsr) return {b * block_size, block_size};
    return {vbsr_input_block_first[b] - 1, vbsr_input_block_first[b + 1] - vbsr_input_block_first[b]};
  }
  // `record.perm` and its inverse, if they are not there yet. False without memory.
  bool take_permutation() {
    if (record.inverse_perm) return true;
    if (!record.perm.take(*this, order) || !record.inverse_perm.take(*this, order)) return false;
    for (int64_t block = 0, i = 0; block < block_count; ++block) {
      const Range rows = rows_of_block(new_to_old[block] - 1);
      for (int64_t row = rows.first; row < rows.end(); ++row, ++i) record.perm[i] = row, record.inverse_perm[row] = i;
    }
    return true;
  }
  // From 0; supernode_count without marks.
  int64_t first_marked_supernode() const {
    return marked_blocks ? column_supernode[block_count - marked_blocks] - 1 : supernode_count;
  }
  int64_t first_schur_supernode() const { return settings.schur ? first_marked_supernode() : supernode_count; }
};

template <class I>
struct InnerMatrix : SolverData<I>, Allocated {};

template <class I>
int64_t IrreducibleBlocks<I>::factor_values() const {
  return rows.size() + (inner ? inner->l_size() + inner->u_size() - inner->order : 0);
}

}  // namespace ozr::solver
