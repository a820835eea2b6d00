// The analysis as a whole: settles the storage, then takes the steps of steps.h one after the other.
#include "core/solver/symbolic/analysis.h"

#include <limits>

#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

// One run of the analysis. Its steps hand results on through work_ and vertices_, and each gives
// false when memory runs out.
template <class I>
class Analysis {
 public:
  Analysis(SolverData<I>& data, const AnalysisWishes<I>& wishes) : d_(data), wishes_(wishes) {}
  // However run() ends, the caller gets its pattern back.
  ~Analysis() { give_back_pattern(); }

  // The order is fixed: choose_storage() settles the vertices and their graph, order() numbers
  // them in etree_perm, and make_structure() uses both up. The value map comes last and still
  // reads ia and ja of the work record.
  bool run() {
    d_.domains = std::min(wishes_.domains, most_domains);
    return choose_storage() && order() && make_structure() && count_updates(d_) && list_updates(d_) &&
           make_supernode_order(d_) && make_value_map(d_, stored());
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
  // If d_ still has its row starts, nothing was borrowed: with bsr the work record holds a block
  // pattern of its own, which must not replace the scalar one.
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
    // The graph stays in graph_xadj and graph_adjncy; the rest was scratch for the threads.
    for (Array<I>* array : {&w.at_ptr, &w.at_ind, &w.graph_ptr, &w.full_ptr, &w.fill_count, &w.row_block_work})
      array->release();
    return true;
  }

  // The pattern of the blocks of B, and where their values are.
  bool make_block_pattern(int64_t size) {
    const int64_t n = d_.order / size;
    const bool triangle = !d_.method().has_u();
    if (!work_.ia.take(d_, n + 1, 0)) return false;
    // The first row of a block row meets all of its blocks, also in a triangle, so its length
    // gives their count: with size 2, 6 entries make 3 blocks.
    for (int64_t b = 0; b < n; ++b) work_.ia[b + 1] = work_.ia[b] + (d_.ia[b * size + 1] - d_.ia[b * size]) / size;
    if (!work_.ja.take(d_, work_.ia[n]) || !d_.block_value_source.take(d_, work_.ia[n] * size * size)) return false;
    for_blocks(threads_for(d_.order, d_.nthreads), n, [&](int64_t b) {
      for (int64_t q = work_.ia[b], before = 0; q < work_.ia[b + 1]; ++q, before += size) {
        work_.ja[q] = d_.ja[d_.ia[b * size] + before] / size;
        for (int64_t i = 0; i < size; ++i)
          for (int64_t j = 0; j < size; ++j) {
            // In a triangle, row i of a block row lacks the i entries left of its diagonal, so its
            // places shift by i. With size 2, row 1 of the diagonal block gets -1 for j = 0, which
            // has no stored value, and 0 for j = 1, its first stored entry.
            const int64_t place = before + j - (triangle ? i : 0);
            d_.block_value_source[(q * size + i) * size + j] = place < 0 ? -1 : d_.ia[b * size + i] + place;
          }
      }
    });
    return true;
  }

  bool merge_rows() {
    work_.parameters = d_.parameters;
    // The marks are lent to the work record for the merge and come back also when it fails.
    std::swap(work_.row_marks, d_.row_marks);
    const bool done = threaded::merge_rows(work_) == 0;
    std::swap(work_.row_marks, d_.row_marks);
    return done;
  }

  // Whether these blocks part no pair and follow a given order.
  bool usable(const Vertices<I>& blocks) const {
    if (!blocks_suit(blocks, d_.partner.data())) return false;
    if (!blocks.first) return true;
    // Each row must be the first of its block or directly follow the row before it in number. For
    // a block of rows 4 and 5, the order 4, 5 passes, but 5, 4 does not, as 5 neither begins the
    // block nor comes after 4.
    for (int64_t k = 0; wishes_.given_order && k < d_.order; ++k) {
      const I row = wishes_.given_order[k];
      if (row != blocks.first[work_.row_block[row]] && (k == 0 || wishes_.given_order[k - 1] != row - 1)) return false;
    }
    return true;
  }

  // The assignment yields vertices_ itself, so use_vertices() fills in the marks there. The result
  // is true so that this can end a chain of steps.
  bool use(Storage storage, const Vertices<I>& vertices) {
    use_vertices(d_, storage, vertices_ = vertices);
    return true;
  }

  // Blocks that are not usable fall back to scalar storage. The pattern is borrowed only after bsr
  // is ruled out, because make_block_pattern() reads it from d_ while it fills the work record.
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
    // After a merge that was given up, the graph is made anew for single rows. Pairs are passed on
    // here alone, since usable blocks hold both partners.
    return make_graph(d_.order) && use(Storage::scalar, {.count = d_.order, .partner = d_.partner.data()});
  }

  // Fills etree_perm with the vertices in the order of elimination. Parts go before a given order,
  // and without either an order is computed.
  bool order() {
    if (!work_.etree_perm.take(d_, vertices_.count)) return false;
    I* next = work_.etree_perm.data();
    if (wishes_.parts) return order_parts(graph(), wishes_.part_first, wishes_.parts, d_.nthreads, next);
    if (!wishes_.given_order) return order_vertices(d_, graph(), vertices_, d_.nthreads, next);
    for (const I row : std::span(wishes_.given_order, d_.order)) {
      const I vertex = vertices_.first ? work_.row_block[row] : row / vertices_.block_size;
      // A vertex is taken when its first row comes up, and its other rows are skipped. With blocks
      // of 2, the rows 4, 5, 0, 1 give the vertices 2, 0.
      if (vertices_.first_row(vertex) == row) *next++ = vertex;
    }
    return true;
  }

  bool make_structure() {
    ColumnTree<I> tree;
    Supernodes<I> supernodes;
    Array<I> node_first, first_panel;
    if (!make_column_tree(work_, vertices_.marked, wishes_.counter, tree) ||
        !form_panels(d_, graph(), vertices_, tree, wishes_.ranks, wishes_.given_order != nullptr, supernodes,
                     node_first, first_panel) ||
        !make_row_lists(d_, graph(), supernodes, first_panel.data(), node_first.data(), d_.domains))
      return false;
    // The graph and the tree are no longer needed and make room for the steps to come. The pattern
    // stays for the value map.
    for (Array<I>* array : {&work_.graph_xadj, &work_.graph_adjncy, &work_.etree_perm, &work_.etree_iperm,
                            &work_.etree_parent, &work_.column_counts})
      array->release();
    // Until here node_first holds numbers of supernodes before their cut into panels, as
    // make_row_lists() takes them; the tree table needs those of panels. If supernode 3 begins
    // with panel 5, an entry 3 becomes 5.
    for (I& first : node_first) first = first_panel[first];
    return place_values(d_, vertices_) && make_tree_table(d_, node_first.data());
  }

  SolverData<I>& d_;
  const AnalysisWishes<I>& wishes_;
  PatternData<I> work_;  // the threaded steps change the sizes in theirs
  // With vbsr its `first` points into work_.block_first, so that array must stay as long as this
  // is used.
  Vertices<I> vertices_;
};

}  // namespace

// False if a block parts a pair or is wider than widest_panel. The width is checked only for
// blocks with a list of first rows.
template <class I>
bool blocks_suit(const Vertices<I>& blocks, const I* partner) {
  // A null `partner` means no pairs at all, a negative entry a row without one. With a block of
  // rows 4 and 5, a partner 6 of row 5 rules the blocks out.
  for (int64_t v = 0; partner && v < blocks.count; ++v)
    for (int64_t first = blocks.first_row(v), end = blocks.first_row(v + 1), row = first; row < end; ++row)
      if (partner[row] >= 0 && (partner[row] < first || partner[row] >= end)) return false;
  // Long runs of empty or loosely alike rows would become dense.
  for (int64_t v = 0; blocks.first && v < blocks.count; ++v)
    if (blocks.width(v) > widest_panel) return false;
  return true;
}

template <class I>
void use_vertices(SolverData<I>& d, Storage storage, Vertices<I>& vertices) {
  vertices.row_marks = d.row_marks.data();
  // The first row speaks for its whole vertex, so marks must not differ within a block. The count
  // is added to `marked`, which has to be 0 before.
  for (int64_t v = 0; d.marked && v < vertices.count; ++v) vertices.marked += d.row_marks[vertices.first_row(v)] == 1;
  d.storage = storage;
  d.block_size = vertices.block_size;
  d.block_count = vertices.count;
  d.marked_blocks = vertices.marked;
}

// With 32-bit indices, 1073741823 entries or more are refused as a lack of memory. The Analysis is
// a temporary, so the pattern is back in `data` before this returns.
template <class I>
int analyse_structure(SolverData<I>& data, const AnalysisWishes<I>& wishes) {
  // The indices must count both triangles.
  if (data.ia[data.order] >= std::numeric_limits<I>::max() / 2) return OZR_SOLVER_NO_MEMORY;
  return Analysis<I>(data, wishes).run() ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

#define INSTANTIATE(b, I)                                            \
  template bool blocks_suit(const Vertices<I>&, const I*);           \
  template void use_vertices(SolverData<I>&, Storage, Vertices<I>&); \
  template OZR_API int analyse_structure(SolverData<I>&, const AnalysisWishes<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
