// The analysis as a whole: settles the storage, then takes the steps of steps.h one after the other.
#include "core/solver/symbolic/analysis.h"

#include <limits>

#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

template <class I>
class Analysis {
 public:
  Analysis(SolverData<I>& data, const AnalysisWishes<I>& wishes) : d_(data), wishes_(wishes) {}
  ~Analysis() { give_back_pattern(); }

  bool run() {
    d_.domains = std::min(wishes_.domains, most_domains);
    return choose_storage() && order() && make_structure() && make_update_lists(d_) && make_supernode_order(d_) &&
           make_value_map(d_, stored());
  }

 private:
  Graph<I> graph() const { return {work_.n, work_.graph_xadj.data(), work_.graph_adjncy.data()}; }
  Graph<I> stored() const {
    return {d_.storage == Storage::bsr ? d_.block_count : d_.order, work_.ia.data(), work_.ja.data()};
  }

  void borrow_pattern() {
    work_.ia = std::move(d_.ia);
    work_.ja = std::move(d_.ja);
  }
  void give_back_pattern() {
    if (d_.ia) return;
    d_.ia = std::move(work_.ia);
    d_.ja = std::move(work_.ja);
  }

  // Of the pattern in the work record, which has n rows.
  bool make_graph(I n) {
    PatternData<I>& w = work_;
    w.nthreads = d_.nthreads;
    w.full_storage = d_.method().has_u();
    w.n = w.nrows_local = n;
    w.last_row = n - 1;
    w.nnz_local = w.ia[n];
    for (Array<I>* array : {&w.at_ptr, &w.graph_xadj, &w.graph_ptr, &w.full_ptr, &w.fill_count, &w.row_block_work,
                            &w.row_block_ranges, &w.row_block_displs})
      if (!array->take(d_, n + 1)) return false;
    if (!w.at_ind.take(d_, w.nnz_local) || threaded::make_graph(w) != 0) return false;
    for (Array<I>* array : {&w.at_ptr, &w.at_ind, &w.graph_ptr, &w.full_ptr, &w.fill_count, &w.row_block_work})
      array->release();
    return true;
  }

  // The pattern of the blocks of B, and where their values are.
  bool make_block_pattern(int64_t size) {
    const int64_t n = d_.order / size;
    const bool triangle = !d_.method().has_u();
    if (!work_.ia.take(d_, n + 1, 0)) return false;
    for (int64_t b = 0; b < n; ++b) work_.ia[b + 1] = work_.ia[b] + (d_.ia[b * size + 1] - d_.ia[b * size]) / size;
    if (!work_.ja.take(d_, work_.ia[n]) || !d_.block_value_source.take(d_, work_.ia[n] * size * size)) return false;
    for_blocks(threads_for(d_.order, d_.nthreads), n, [&](int64_t b) {
      for (int64_t q = work_.ia[b], before = 0; q < work_.ia[b + 1]; ++q, before += size) {
        work_.ja[q] = d_.ja[d_.ia[b * size] + before] / size;
        for (int64_t i = 0; i < size; ++i)
          for (int64_t j = 0; j < size; ++j) {
            const int64_t place = before + j - (triangle ? i : 0);
            d_.block_value_source[(q * size + i) * size + j] = place < 0 ? -1 : d_.ia[b * size + i] + place;
          }
      }
    });
    return true;
  }

  bool merge_rows() {
    work_.parameters = d_.parameters;
    std::swap(work_.row_marks, d_.row_marks);
    const bool done = threaded::merge_rows(work_) == 0;
    std::swap(work_.row_marks, d_.row_marks);
    return done;
  }

  // Whether these blocks part no pair and follow a given order.
  bool usable(const Vertices<I>& blocks) const {
    for (int64_t v = 0; d_.partner && v < blocks.count; ++v)
      for (int64_t first = blocks.first_row(v), end = blocks.first_row(v + 1), row = first; row < end; ++row)
        if (d_.partner[row] >= 0 && (d_.partner[row] < first || d_.partner[row] >= end)) return false;
    if (!blocks.first) return true;
    // Long runs of empty or loosely alike rows would become dense.
    for (int64_t v = 0; v < blocks.count; ++v)
      if (blocks.width(v) > widest_panel) return false;
    for (int64_t k = 0; wishes_.given_order && k < d_.order; ++k) {
      const I row = wishes_.given_order[k];
      if (row != blocks.first[work_.row_block[row]] && (k == 0 || wishes_.given_order[k - 1] != row - 1)) return false;
    }
    return true;
  }

  bool use(Storage storage, const Vertices<I>& vertices) {
    vertices_ = vertices;
    vertices_.row_marks = d_.row_marks.data();
    for (int64_t v = 0; d_.marked && v < vertices.count; ++v)
      vertices_.marked += d_.row_marks[vertices.first_row(v)] == 1;
    d_.storage = storage;
    d_.block_size = vertices.block_size;
    d_.block_count = vertices.count;
    d_.marked_blocks = vertices_.marked;
    return true;
  }

  bool choose_storage() {
    if (wishes_.storage == Storage::bsr) {
      const Vertices<I> blocks{.count = d_.order / wishes_.block_size, .block_size = wishes_.block_size};
      if (usable(blocks))
        return make_block_pattern(blocks.block_size) && make_graph(blocks.count) && use(Storage::bsr, blocks);
    }
    borrow_pattern();
    if (wishes_.storage == Storage::vbsr) {
      if (!make_graph(d_.order) || !merge_rows()) return false;
      const Vertices<I> blocks{.count = work_.n, .first = work_.block_first.data()};
      if (usable(blocks)) return use(Storage::vbsr, blocks);
    }
    return make_graph(d_.order) && use(Storage::scalar, {.count = d_.order, .partner = d_.partner.data()});
  }

  bool order() {
    if (!work_.etree_perm.take(d_, vertices_.count)) return false;
    I* next = work_.etree_perm.data();
    if (!wishes_.given_order) return order_vertices(d_, graph(), vertices_, d_.nthreads, next);
    for (const I row : std::span(wishes_.given_order, d_.order)) {
      const I vertex = vertices_.first ? work_.row_block[row] : row / vertices_.block_size;
      if (vertices_.first_row(vertex) == row) *next++ = vertex;
    }
    return true;
  }

  bool make_structure() {
    const int64_t n = vertices_.count, nodes = 2 * d_.domains - 1;
    ColumnTree<I> tree;
    Supernodes<I> supernodes;
    if (!make_column_tree(work_, vertices_.marked, wishes_.counter, tree) ||
        !find_supernodes(d_, vertices_, tree, supernodes))
      return false;

    Array<I> node_of, node_first, first_panel;
    if (!node_of.take(d_, supernodes.count) || !node_first.take(d_, nodes + 1) || !d_.new_to_old.take(d_, n) ||
        !d_.old_to_new.take(d_, n) ||
        !cut_tree(d_, supernodes, vertices_.marked > 0, d_.domains, wishes_.ranks, node_of.data()) ||
        !renumber(d_, tree.vertex, node_of.data(), nodes, supernodes, node_first.data(), d_.new_to_old.data()))
      return false;
    for_blocks(threads_for(n, d_.nthreads), n, [&](int64_t j) { d_.old_to_new[d_.new_to_old[j]++] = j + 1; });
    const int64_t unmarked = supernodes.count - (vertices_.marked > 0);
    if (!wishes_.given_order && !gather_columns(d_, graph(), vertices_, supernodes, unmarked)) return false;

    if (!first_panel.take(d_, supernodes.count + 1) || !lay_out_panels(d_, vertices_, supernodes, first_panel.data()) ||
        !make_row_lists(d_, graph(), supernodes, first_panel.data(), node_first.data(), d_.domains))
      return false;
    for (Array<I>* array : {&work_.graph_xadj, &work_.graph_adjncy, &work_.etree_perm, &work_.etree_iperm,
                            &work_.etree_parent, &work_.column_counts})
      array->release();
    for (I& first : node_first) first = first_panel[first];
    return place_values(d_, vertices_) && make_tree_table(d_, node_first.data());
  }

  SolverData<I>& d_;
  const AnalysisWishes<I>& wishes_;
  PatternData<I> work_;  // the threaded steps change the sizes in theirs
  Vertices<I> vertices_;
};

}  // namespace

template <class I>
int analyse_structure(SolverData<I>& data, const AnalysisWishes<I>& wishes) {
  // The indices must count both triangles.
  if (data.ia[data.order] >= std::numeric_limits<I>::max() / 2) return OZR_SOLVER_NO_MEMORY;
  return Analysis<I>(data, wishes).run() ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

#define INSTANTIATE(b, I) template OZR_API int analyse_structure(SolverData<I>&, const AnalysisWishes<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
