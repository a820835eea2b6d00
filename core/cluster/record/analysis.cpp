// The order of the drivers in the record kernel's analysis, and what lies between them. Whatever the ranks don't share
// each computes alike.
#include "core/cluster/record/analysis.h"

#include <limits>

#include "core/cluster/threaded/ordering.h"
#include "core/cluster/threaded/record.h"
#include "core/solver/ordering/threaded.h"

namespace ozr::cluster {
namespace {

using namespace solver;
namespace steps = cluster::threaded::record;

// Carries a matrix from its pattern to the finished layout of its factor over the ranks. run()
// fixes the order of the steps: share the facts of rank 0, choose rows or blocks as vertices,
// gather the graph on every rank, order it, build the column tree, form the panels, and then map
// the matrix values to their ranks. The steps hand results on through the record in data.on_rank,
// and each relies on the ones before it. Steps that can fail on one rank alone agree on success,
// so that no rank waits for one that has left.
template <class I, class R>
class Analysis {
 public:
  // p_, comm_ and vertices_ refer into *data.on_rank, which must be set beforehand; what the steps
  // leave there outlives this object. own_ is declared before them because they are initialised
  // from it.
  Analysis(SolverData<I>& data, const AnalysisWishes<I>& wishes)
      : d_(data), wishes_(wishes), own_(*data.on_rank), p_(own_.pattern), comm_(own_.comm), vertices_(own_.vertices) {}

  bool run() {
    ranks_ = std::min<int64_t>(comm_.size(), most_domains);
    // Rounded up to a power of two: 6 ranks give 8 domains.
    d_.domains = std::bit_ceil<uint64_t>(ranks_);
    if (!share_facts() || !choose_storage() || !gather_graph() || !order() || !make_column_tree() ||
        !comm_.agree_on_success(make_structure()))
      return false;
    release_work();
    if (steps::bring_pattern<R>(d_)) return false;
    const int error = d_.method().has_u() ? steps::map_general<R>(d_) : steps::map_symmetric<R>(d_);
    own_.full_ja.release();
    return comm_.agree_on_success(!error);
  }

 private:
  // An array of rank 0, for each row.
  bool broadcast(Array<I>& array) {
    // Rank 0 asks for no room and keeps its own array; the others receive into a new one.
    Array<I> copy;
    if (!take_on_all(d_, copy, comm_.root() ? 0 : d_.order)) return false;
    if (!comm_.root()) array = std::move(copy);
    comm_.broadcast(array.data(), d_.order);
    return true;
  }

  bool share_facts() {
    // The indices must count both triangles.
    const bool fits = !comm_.root() || d_.ia[d_.order] < std::numeric_limits<I>::max() / 2;
    facts_ = {fits, d_.marked, static_cast<bool>(d_.partner), wishes_.given_order != nullptr,
              wishes_.storage == Storage::vbsr};
    // Only rank 0's answers count. The broadcasts below depend on these shared values and not on
    // local ones, so all ranks make the same calls.
    comm_.broadcast(&facts_.fits, sizeof facts_ / sizeof(int64_t));
    d_.marked = facts_.marked;
    return facts_.fits && (!d_.marked || broadcast(d_.row_marks)) && (!facts_.pairs || broadcast(d_.partner));
  }

  // Sets the fields anew each time, because choose_storage calls it again to undo a merge that
  // didn't suit.
  bool make_graph() {
    const Range rows = rows_of_rank(d_, comm_.rank());
    p_.comm = d_.comm;
    p_.process_rank = comm_.rank();
    p_.row_block_count = comm_.size();
    p_.message_level = d_.message_level;
    p_.parameters = d_.parameters;
    p_.full_storage = d_.method().has_u();
    p_.n = d_.order;
    p_.first_row = rows.first;
    p_.last_row = rows.end() - 1;
    p_.nrows_local = rows.count;
    p_.nnz_local = p_.ja.size();
    return cluster::threaded::create_pattern<R>(p_) == 0;
  }

  bool merge_rows() {
    // The marks are lent to the driver and swapped back whether it succeeds or not, as later steps
    // read them from d_.
    std::swap(p_.row_marks, d_.row_marks);
    const bool done = cluster::threaded::create_vbsr<R>(p_) == 0;
    std::swap(p_.row_marks, d_.row_marks);
    return done;
  }

  bool choose_storage() {
    if (!make_graph()) return false;
    vertices_ = {.count = d_.order, .partner = d_.partner.data()};
    if (facts_.blocks) {
      if (!merge_rows()) return false;
      // Points into p_.block_first, which must therefore live as long as vertices_; release_work
      // clears both.
      const Vertices<I> blocks{.count = p_.n, .first = p_.block_first.data()};
      if (blocks_suit(blocks, d_.partner.data())) vertices_ = blocks;
      else if (!make_graph()) return false;
    }
    own_.full_ptr = std::move(vertices_.first ? p_.full_ptr_point : p_.full_ptr);
    use_vertices(d_, vertices_.first ? Storage::vbsr : Storage::scalar, vertices_);
    return true;
  }

  // The vertices that chains and trees leave over, which all ranks know: each gives the driver an even range.
  bool dissect(Graph<I> graph, I* new_to_old, I* old_to_new) {
    PatternData<I> spread;
    spread.comm = d_.comm;
    spread.message_level = d_.message_level;
    spread.n = graph.count;
    spread.n_nd_domains = d_.domains;
    spread.n_nd_levels = d_.tree().levels();
    const Range own = even_cuts(graph.count, comm_.size(), comm_.rank());
    const I first = graph.starts[own.first], edges = graph.starts[own.end()] - first;
    spread.nrows_local = own.count;
    Array<I> tree_values;
    if (!take_on_all(d_, spread.row_block_displs, comm_.size() + 1, spread.graph_xadj, own.count + 1,
                     spread.graph_adjncy, edges, tree_values, 2 * d_.domains))
      return false;
    for (int rank = 0; rank <= comm_.size(); ++rank)
      spread.row_block_displs[rank] = rank < comm_.size() ? even_cuts(graph.count, comm_.size(), rank).first : spread.n;
    // The starts of the own part are shifted to begin at 0: 120, 125, 131 become 0, 5, 11.
    for (I i = 0; i <= own.count; ++i) spread.graph_xadj[i] = graph.starts[own.first + i] - first;
    std::copy_n(graph.entries + first, edges, spread.graph_adjncy.data());
    if (cluster::threaded::dissect<R>(spread, tree_values.data())) return false;
    std::copy_n(spread.perm.data(), graph.count, old_to_new);
    for (I v = 0; v < graph.count; ++v) new_to_old[old_to_new[v]] = v;
    return true;
  }

  // All ranks come to the dissection or none, but for those without memory, which must still meet the others.
  bool find_order(const Array<I>& new_to_old) {
    // Each rank makes two agreements. One that reaches the dissection makes the first inside it;
    // one that failed earlier makes it below with false, which keeps the others from starting a
    // collective dissection without it. The second shares the final result.
    bool met = false;
    const auto together = [&](I n, I* starts, I* entries, I, I* new_to_old, I* old_to_new) {
      met = true;
      return comm_.agree_on_success(true) && dissect({n, starts, entries}, new_to_old, old_to_new);
    };
    const OwnedGraph<I>& graph = own_.whole_graph;
    Array<I> old_to_new;
    const bool done = old_to_new.take(d_, graph.count) &&
                      fill_reducing_order<I>(graph.count, graph.starts.data(), graph.entries.data(), 0,
                                             new_to_old.data(), old_to_new.data(), Dissect<I>(together));
    if (!met) comm_.agree_on_success(done);
    return comm_.agree_on_success(done);
  }

  // The marked vertices come at the end.
  bool order() {
    const int64_t n = vertices_.count;
    if (!take_on_all(d_, p_.etree_perm, n, p_.etree_iperm, n)) return false;
    if (facts_.given_order) {
      if (comm_.root()) std::copy_n(wishes_.given_order, n, p_.etree_perm.data());
      comm_.broadcast(p_.etree_perm.data(), n);
    } else {
      // etree_iperm is only scratch room here; the loop at the end overwrites it with the true
      // inverse.
      Array<I>& found = p_.etree_iperm;
      if (!find_order(found)) return false;
      const auto unmarked =
          std::stable_partition(found.begin(), found.end(), [&](I v) { return !vertices_.is_marked(v); });
      if (!comm_.agree_on_success(
              put_after_partners<I>(d_, vertices_, {found.begin(), unmarked}, p_.etree_perm.data())))
        return false;
      // The marked vertices fill the tail in ascending order. If vertices 1 and 4 of 6 are marked,
      // places 4 and 5 get 1 and 4, whatever order was found for them.
      I* next = p_.etree_perm.data() + n - vertices_.marked;
      for (I v = 0; v < n; ++v)
        if (vertices_.is_marked(v)) *next++ = v;
    }
    for (I j = 0; j < n; ++j) p_.etree_iperm[p_.etree_perm[j]] = j;
    return true;
  }

  // The starts already cover all vertices, so each rank puts its part at its final place, and then
  // each in turn broadcasts that part to the others.
  bool gather_graph() {
    OwnedGraph<I>& graph = own_.whole_graph = {vertices_.count, std::move(p_.graph_ptr), {}};
    if (!take_on_all(d_, graph.entries, graph.starts[graph.count])) return false;
    std::copy_n(p_.graph_adjncy.data(), p_.graph_xadj[p_.nrows_local],
                graph.entries.data() + graph.starts[p_.first_row]);
    for (int rank = 0; rank < comm_.size(); ++rank) {
      const int64_t first = graph.starts[p_.row_block_displs[rank]];
      comm_.broadcast(graph.entries.data() + first, graph.starts[p_.row_block_displs[rank + 1]] - first, rank);
    }
    return true;
  }

  // The marked columns become dense.
  bool make_column_tree() {
    const I n = vertices_.count;
    if (!take_on_all(d_, p_.etree_parent, n, p_.column_counts, n, p_.fill_count, n)) return false;
    own_.tree_columns[0] = {0, n};
    steps::find_tree<R>(d_);
    // The marked columns form a chain, each the parent of the one before. With 10 columns and 3
    // marked, the parents of 7 and 8 are 8 and 9, and the counts set below are 3, 2, 1.
    for (I j = n - vertices_.marked; j < n - 1; ++j) p_.etree_parent[j] = j + 1;
    if (steps::count_columns<R>(d_)) return false;
    for (I j = n - vertices_.marked; j < n; ++j) p_.column_counts[j] = n - j;
    return true;
  }

  // No messages.
  bool make_structure() {
    const ColumnTree<I> tree{p_.etree_perm.data(), p_.etree_parent.data(), p_.column_counts.data()};
    Array<I> node_first;
    if (!form_panels(d_, own_.whole_graph.view(), vertices_, tree, ranks_, facts_.given_order, own_.supernodes,
                     node_first, own_.first_panel) ||
        steps::list_rows<R>(d_) || steps::count_updates<R>(d_) || steps::list_updates<R>(d_))
      return false;
    // Turns the entries into panel numbers through first_panel, as make_tree_table gets them.
    for (I& first : node_first) first = own_.first_panel[first];
    const Distribution<I> sizes = distribution_of(d_);
    return make_tree_table(d_, node_first.data()) && own_.panel_dist.take(d_, sizes.panel_dist_size()) &&
           own_.tree_node_ranks.take(d_, sizes.tree_node_ranks_size()) &&
           new_pdist_calc(d_.layout(), d_.tree_words.data(), sizes.leaves, sizes.ranks, own_.panel_dist.data(),
                          own_.tree_node_ranks.data()) &&
           d_.take_permutation();
  }

  // All but what brings values to their ranks.
  void release_work() {
    // own_.full_ptr is untouched, since choose_storage moved it out of p_ before. vertices_ is
    // emptied too, as it may point into block_first.
    for (Array<I>* array :
         {&p_.graph_xadj, &p_.graph_adjncy, &p_.graph_ptr_point, &p_.full_ptr, &p_.block_ia, &p_.block_ja,
          &p_.block_first, &p_.row_block, &p_.etree_perm, &p_.etree_iperm, &p_.etree_parent, &p_.column_counts,
          &p_.at_ind, &p_.fill_count, &p_.work_1, &p_.work_2, &p_.work_3, &own_.first_panel})
      array->release();
    own_.whole_graph = {};
    own_.supernodes = {};
    vertices_ = {};
  }

  SolverData<I>& d_;
  const AnalysisWishes<I>& wishes_;
  RankRecord<I>& own_;
  PatternData<I>& p_;
  const Comm& comm_;
  Vertices<I>& vertices_;
  int64_t ranks_ = 1;  // that get a leaf of their own
  // Sent as one array that starts at fits, so each field must stay an int64_t.
  struct {
    int64_t fits, marked, pairs, given_order, blocks;
  } facts_{};
};

}  // namespace

template <class I, class R>
bool analyse_together(SolverData<I>& data, const AnalysisWishes<I>& wishes) {
  return Analysis<I, R>(data, wishes).run();
}

#define INSTANTIATE(b, I, R) template bool analyse_together<I, R>(SolverData<I>&, const AnalysisWishes<I>&);
OZR_FOR_SOLVER(INSTANTIATE)

}  // namespace ozr::cluster
