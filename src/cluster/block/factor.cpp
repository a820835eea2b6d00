// The block kernel's factorization: rank 0 deals the analysis out, once, and the matrix, each time; then every rank
// loads its own panels and goes up the levels.
#include <optional>

#include "common/road.h"
#include "core/cluster/levels.h"
#include "core/cluster/threaded/block.h"
#include "ozr/cluster.h"
#include "solver/factor/input.h"

namespace ozr::cluster {
namespace {

using solver::Array;
using solver::threaded::indefinite_factor, solver::threaded::method_in, solver::threaded::view_in;
constexpr int piece_tag = 97;

// The driver's arguments become those of this rank: off rank 0 they are pointed at the store.
template <class I, class T>
class Driver {
 public:
  using Arguments = threaded::FactorVbsr<I, T>;  // begins with those for blocks of one size

  Driver(const Comm& comm, const Arguments& a)
      : comm_(comm),
        a_(a),
        method_(method_in<T>(a)),
        scaled_(*a.factor_kind == indefinite_factor && *a.scaling_on > 0),
        n_(*a.n),
        panels_(*a.supernode_count),
        store_(comm.root() ? unused_ : *static_cast<threaded::RankStore<I, T>*>(a.rank_store)),
        ledger_(store_.ledger ? *store_.ledger : uncounted()) {}

  int64_t run() {
    OZR_ROAD("cluster.factor.block");
    // Off rank 0 these arguments can't be relied on, so every choice about what to deal is made
    // from facts_ after the broadcast.
    if (comm_.root())
      facts_ = {a_.ready_flag[0] != 0,         entries(a_.map_column_start) + entries(a_.u_map_column_start),
                a_.update_list_start[panels_], a_.row_start != nullptr,
                a_.block_first != nullptr,     a_.vbsr_input_value_start != nullptr};
    // Sent as a plain row of six int64_t; a member of another type in facts_ would break this
    // count.
    comm_.broadcast(&facts_.blocks_by_rows, sizeof facts_ / sizeof(int64_t));
    real_t<T> sizes[2] = {};
    if (comm_.root()) sizes[0] = *a_.fct_tolerance, sizes[1] = lost_size();
    comm_.broadcast(sizes, 2);
    // The record comes last, so a store that has it is complete.
    const bool first = !comm_.agree_on_success(comm_.root() || store_.rank_record);
    // The order matters: the panels are mapped from the shared structure, and the pieces are cut
    // by that map. Each step returns a result agreed among the ranks, so all of them stop at the
    // same one.
    if (!share_structure(first) || !map_panels() || !share_pieces(first) || !share_values())
      return OZR_SOLVER_NO_MEMORY;
    return factor({.tolerance = sizes[0], .lost = sizes[1]});
  }

 private:
  // Stands in when the store names no ledger, as a store must have one to allocate from.
  static solver::Ledger& uncounted() {
    static thread_local solver::Ledger ledger;
    return ledger;
  }
  // Starts count from 1, so 1, 3, 6 for n_ = 2 means 5 entries. For the map of U the answer is 0
  // when the method has no U, and its starts aren't read.
  int64_t entries(const I* starts) const {
    return starts == a_.map_column_start || method_.has_u() ? starts[n_] - 1 : 0;
  }
  // Only a negative word carries a size, which is returned with its sign turned; otherwise the
  // size is zero.
  real_t<T> lost_size() const { return a_.ready_flag[1] < 0 ? -threaded::FloatWord::read(a_.ready_flag[1]) : 0; }

  // Which elements of rank 0's array a rank gets: all, the row lists of its panels, or its columns of the value maps.
  enum class Part { whole, lists, l_map, u_map, both_maps };
  struct Ranges {
    // Enough for both maps: one range a level for L and one for U.
    std::array<Range, 2 * most_levels> of;
    int count = 0;
    void add(int64_t first, int64_t behind) { of[count++] = {first, behind - first}; }
    const Range* begin() const { return of.data(); }
    const Range* end() const { return of.data() + count; }
  };

  // Rank 0 and the receiver both work this out from the same tables, so the lengths of the
  // messages need not be sent.
  Ranges ranges_of(Part part, int rank) const {
    Ranges ranges;
    const auto add_columns = [&](const I* starts, int64_t offset) {
      for (int level = 0; level < tables_.levels(); ++level) {
        const Range run = tables_.run(rank, level);
        // From a panel to its first column to that column's start in the map, each counted from 1.
        // If the panel begins at column 5 and starts[4] is 21, the range begins at offset + 20.
        const auto start_of = [&](int64_t panel) { return offset + starts[a_.supernode_first[panel] - 1] - 1; };
        ranges.add(start_of(run.first), start_of(run.end()));
      }
    };
    if (part == Part::lists) {
      // A rank gets the row lists of its own node on level 0 and of all the panels from the first
      // shared one on, whoever owns those.
      const int64_t above = first_shared_panel(a_.tree_ranges, *a_.leaves, panels_);
      for (const Range panels : {tables_.node(rank, 0), Range{above, panels_ - above}})
        ranges.add(a_.supernode_index_start[panels.first] - 1, a_.supernode_index_start[panels.end()] - 1);
    }
    if (part == Part::l_map || part == Part::both_maps) add_columns(a_.map_column_start, 0);
    if (part == Part::u_map) add_columns(a_.u_map_column_start, 0);
    // In the arrays that serve both maps the part for U lies behind the whole part for L, hence
    // the offset.
    if (part == Part::both_maps && method_.has_u()) add_columns(a_.u_map_column_start, entries(a_.map_column_start));
    return ranges;
  }

  // Arrays that rank 0 hands to the others: first a list of them, then the messages.
  class Deal {
   public:
    // One that isn't fresh only points the arguments at what the store has.
    Deal(Driver& driver, bool fresh) : driver_(driver), comm_(driver.comm_), fresh_(fresh) {}

    template <class V, class W>
    void add(const V*& argument, Array<W>& store, int64_t count, Part part = Part::whole) {
      if (!comm_.root()) {
        // A failure is only noted here. The rank must still get to the agreement in run(), where
        // the others expect it.
        if (fresh_) taken_ &= store.at_least(driver_.ledger_, count);
        // Done even if nothing is sent, because the arguments of each new call have to be pointed
        // at the store again.
        argument = store.data();
      }
      // The cast lets receivers write to their store; rank 0 only sends from its array. There is
      // room for 20 items, and the longest list, in share_structure, has at most 16.
      items_[count_++] = {const_cast<V*>(argument), type_of<V>(), count, part};
    }
    template <class V, class W>
    void add(const V*& argument, Array<W>& store, Part part) {
      int64_t count = 0;
      // The length of this rank's pieces laid end to end, which is what its store must hold. Rank
      // 0 doesn't send by this number: deal() finds the ranges anew for each receiver.
      for (const Range range : driver_.ranges_of(part, comm_.rank())) count += range.count;
      add(argument, store, count, part);
    }

    // False on all ranks if any has no memory.
    bool run() const {
      if (!fresh_) return true;
      // Agreed before the first message, so that no rank waits for one that has given up.
      if (!comm_.agree_on_success(taken_)) return false;
      for (int k = 0; k < count_; ++k) {
        const Buffer data(items_[k].data, items_[k].type);
        if (items_[k].part == Part::whole) comm_.broadcast(data, items_[k].count);
        else deal(data, items_[k].part);
      }
      return true;
    }

   private:
    struct Item {
      void* data;
      Type type;
      int64_t count;
      Part part;
    };

    void deal(Buffer data, Part part) const {
      for (int rank = 1; rank < comm_.size(); ++rank) {
        // Rank 0 goes through all the receivers, while each other rank takes part only in its own
        // turn.
        if (!comm_.root() && rank != comm_.rank()) continue;
        int64_t place = 0;
        for (const Range range : driver_.ranges_of(part, rank)) {
          // Rank 0 sends from the place in the full array, and the receiver closes the gaps:
          // ranges of 5 elements at 10 and 3 at 40 arrive at 0 and 5. That is why keep_own_columns
          // has to renumber the starts afterwards.
          if (comm_.root()) comm_.send(data + range.first, range.count, rank, piece_tag);
          else comm_.receive(data + std::exchange(place, place + range.count), range.count, 0, piece_tag);
        }
      }
    }

    Driver& driver_;
    const Comm& comm_;
    const bool fresh_;
    bool taken_ = true;
    std::array<Item, 20> items_;
    int count_ = 0;
  };

  bool share_structure(bool first) {
    auto& s = store_;
    // Dropped before anything is overwritten: if a later step fails, the store counts as
    // incomplete and the next call deals everything again.
    if (first) s.rank_record.release();
    Deal deal(*this, first);
    deal.add(a_.tree_ranges, s.tree_ranges, 4 * *a_.leaves);
    deal.add(a_.supernode_first, s.supernode_first, panels_ + 1);
    deal.add(a_.supernode_index_start, s.supernode_index_start, panels_ + 1);
    deal.add(a_.column_supernode, s.column_supernode, n_);
    deal.add(a_.new_to_old, s.new_to_old, n_);
    deal.add(a_.factor_column_start, s.factor_column_start, n_ + 1);
    deal.add(a_.map_column_start, s.map_column_start, n_ + 1);
    deal.add(a_.update_list_start, s.update_list_start, panels_ + 1);
    deal.add(a_.update_source, s.update_source, facts_.updates);
    deal.add(a_.update_row_count, s.update_row_count, facts_.updates);
    if (method_.has_u()) deal.add(a_.u_column_start, s.u_column_start, n_ + 1);
    if (method_.has_u()) deal.add(a_.u_map_column_start, s.u_map_column_start, n_ + 1);
    if (facts_.has_rows && !facts_.varying) deal.add(a_.row_start, s.row_start, n_ + 1);
    // Needed for scaling too, even if the matrix came without row starts.
    if (facts_.has_rows || scaled_) deal.add(a_.col_index, s.col_index, facts_.entries);
    if (facts_.varying) {
      deal.add(a_.block_first, s.block_first, n_ + 1);
      deal.add(a_.vbsr_value_start, s.vbsr_value_start, n_ + 1);
      if (facts_.has_value_starts) deal.add(a_.vbsr_input_value_start, s.vbsr_input_value_start, facts_.entries);
    }
    return deal.run();
  }

  solver::FactorView<I, T> view() const { return view_in<I, T>(a_, method_, a_.pivots, a_.column_pivots); }

  bool map_panels() {
    // Without its tables at first, just to learn how long they must be.
    tables_ = {nullptr, nullptr, comm_.size(), *a_.leaves};
    const bool mapped = store_.panel_dist.at_least(ledger_, tables_.panel_dist_size()) &&
                        store_.tree_node_ranks.at_least(ledger_, tables_.tree_node_ranks_size()) &&
                        new_pdist_calc<I>(view(), a_.tree_ranges, *a_.leaves, comm_.size(), store_.panel_dist.data(),
                                          store_.tree_node_ranks.data());
    // Set before the agreement, as ranges_of and own_share read the tables through these pointers.
    tables_.panel_dist = store_.panel_dist.data();
    tables_.tree_node_ranks = store_.tree_node_ranks.data();
    return comm_.agree_on_success(mapped);
  }

  bool share_pieces(bool first) {
    auto& s = store_;
    Deal deal(*this, first);
    // Every rank can find its ranges now, since tables_ is filled in and the starts still have
    // rank 0's numbering.
    deal.add(a_.supernode_index, s.supernode_index, Part::lists);
    if (facts_.varying) deal.add(a_.vbsr_row_offset, s.vbsr_row_offset, Part::lists);
    deal.add(a_.map_factor_pos, s.map_factor_pos, Part::l_map);
    if (method_.has_u()) deal.add(a_.u_map_factor_pos, s.u_map_factor_pos, Part::u_map);
    deal.add(a_.map_input_pos, s.map_input_pos, Part::both_maps);
    if (scaled_) deal.add(a_.map_input_row, s.map_input_row, Part::both_maps);
    if (!deal.run()) return false;
    // Only after the deal, because renumbering the starts would spoil the ranges that the deal is
    // cut by. A store kept from an earlier call has been through this already and must not be
    // renumbered again.
    return !first || comm_.agree_on_success(comm_.root() || complete_store());
  }

  bool complete_store() {
    keep_own_columns(store_.map_column_start);
    if (method_.has_u()) keep_own_columns(store_.u_map_column_start);
    // Its presence marks the store as complete, so it is taken last; nothing after it can fail.
    if (!store_.rank_record.take(ledger_, rank_record::size, 0)) return false;
    const Array<int64_t>& record = store_.rank_record;
    const Range leaf = tables_.node(comm_.rank(), 0), own = tables_.run(comm_.rank(), 0);
    record[rank_record::leaf_list_first] = a_.supernode_index_start[leaf.first];
    record[rank_record::leaf_list_size] = a_.supernode_index_start[leaf.end()] - a_.supernode_index_start[leaf.first];
    record[rank_record::pivot_kind] = *a_.pivot_kind != 0;
    // Writes where the columns of the rank's run on level 0 begin in the factor and how many
    // elements they take, both from rank 0's numbering of the full factor.
    const auto describe = [&](const int64_t* starts, int first_word, int size_word) {
      record[first_word] = starts[a_.supernode_first[own.first] - 1];
      record[size_word] = starts[a_.supernode_first[own.end()] - 1] - record[first_word];
    };
    describe(a_.factor_column_start, rank_record::leaf_l_first, rank_record::leaf_l_size);
    if (method_.has_u()) describe(a_.u_column_start, rank_record::leaf_u_first, rank_record::leaf_u_size);
    return true;
  }

  // Makes the starts of a map fit the pieces that the rank has.
  void keep_own_columns(const Array<I>& starts) const {
    // For starts 1, 4, 6, 9, 10 and a rank that has the middle two of four columns, the result is
    // 1, 1, 3, 6, 6: its columns keep their lengths 2 and 3, and the others become empty.
    I kept = 1;
    int64_t j = 0;
    for (int level = 0; level < tables_.levels(); ++level) {
      // The position j only moves forward, so the runs must rise from level to level.
      const Range run = tables_.run(comm_.rank(), level);
      if (run.empty()) continue;
      for (; j < a_.supernode_first[run.first] - 1; ++j) starts[j] = kept;
      // Going upwards, starts[j + 1] still has its old value when the length of column j is taken
      // from it.
      for (; j < a_.supernode_first[run.end()] - 1; ++j)
        starts[j] = std::exchange(kept, kept + starts[j + 1] - starts[j]);
    }
    // Includes the closing start at n_, so that starts[n_] - 1 is the number of entries the rank
    // has.
    for (; j <= n_; ++j) starts[j] = kept;
  }

  bool share_values() {
    // Always fresh, as the values differ from call to call while the structure stays.
    Deal deal(*this, true);
    // Every rank gets all the values, since the positions in its piece of the map refer to rank
    // 0's full array.
    deal.add(a_.values, store_.values,
             facts_.varying ? *a_.value_count : facts_.entries * *a_.block_size * *a_.block_size);
    // A method with U has two sets of n_ factors, any other has one.
    if (scaled_) deal.add(a_.scale_factors, store_.scale_factors, (method_.has_u() ? 2 : 1) * n_);
    return deal.run();
  }

  Share<I, T> own_share() const { return {view(), tables_, comm_.rank(), a_.tree_ranges, store_.rank_record.data()}; }

  bool take_factor() {
    // Points the argument at the array even on failure; the caller gives up then and doesn't use
    // it.
    const auto take = [&](auto*& argument, auto& array, int64_t count) {
      const bool taken = array.at_least(ledger_, count);
      argument = array.data();
      return taken;
    };
    // Used for its sizes only, as the factor has no storage on this rank yet.
    const Share<I, T> sizes = own_share();
    // Slots count from 1.
    const int64_t slot = *a_.factor_slot - 1, order = sizes.view().order();
    // Cholesky needs no pivots, and only a method with U has a second factor and column pivots.
    // The first failure skips the rest.
    return take(a_.l_values, store_.l_values[slot], sizes.l_size()) &&
           (method_.kind == solver::Kind::cholesky || take(a_.pivots, store_.pivots, order)) &&
           (!method_.has_u() || (take(a_.u_values, store_.u_values[slot], sizes.u_size()) &&
                                 take(a_.column_pivots, store_.column_pivots, order)));
  }

  // Gives the work for reports of progress.
  int64_t load(const Share<I, T>& share) const {
    solver::Input<I, T> input{.method = method_,
                              .map = {n_, a_.map_column_start, a_.map_factor_pos, a_.map_input_pos,
                                      a_.u_map_column_start, a_.u_map_factor_pos},
                              .values = a_.values,
                              .blocks_by_rows = facts_.blocks_by_rows != 0,
                              .scale_factors = scaled_ ? a_.scale_factors : nullptr,
                              .col_index = a_.col_index,
                              .map_input_row = a_.map_input_row,
                              .new_to_old = a_.new_to_old};
    if (facts_.has_value_starts) input.vbsr_input_value_start = a_.vbsr_input_value_start;
    int64_t work = 0;
    for (int level = 0; level < share.levels(); ++level)
      for (int64_t k = share.run(level).first; k < share.run(level).end(); ++k) {
        // The panel lies in this rank's own storage, while the number k is the one it has in the
        // whole matrix.
        const solver::Panel<I, T> panel = share.panel(share.own(level), k);
        input.load(share.view(k), k, panel, nullptr);
        work += solver::Progress::work_of(panel);
      }
    return work;
  }

  int64_t factor(const solver::Pivoting<T>& pivoting) {
    const WorkArray<int64_t> index_map(n_);
    const WorkArray<T> work(int64_t{*a_.update_work_blocks} * *a_.block_size * *a_.block_size);
    // Rank 0 writes its part of the factor to the caller's arrays, so only the others take storage
    // for it.
    if (!comm_.agree_on_success(index_map && work && (comm_.root() || take_factor()))) return OZR_SOLVER_NO_MEMORY;
    // Built only now, when take_factor has pointed the arguments at this rank's factor.
    const Share<I, T> share = own_share();
    // The call of load() among these arguments is what puts the matrix into the panels, so it has
    // to stay ahead of the levels.
    solver::Progress progress(load(share), comm_.root() && *a_.msglvl, "Quorbex for Clusters: factorization phase");
    LevelFactor<I, T> levels(share, {method_,
                                     pivoting,
                                     {a_.update_list_start, a_.update_source, a_.update_row_count},
                                     a_.column_supernode,
                                     {index_map.data(), work.data()},
                                     comm_.root() ? &progress : nullptr});
    if (!comm_.agree_on_success(levels.take_buffers())) return OZR_SOLVER_NO_MEMORY;
    with_level_comms(comm_, share, [&](const OwnedComm* members) {
      for (int level = 0; level < share.levels(); ++level) levels.factor(members[level], level);
    });

    // A rank without a failure gives n_, which is above any block, so the least is the first that
    // failed: with n_ = 100 and failures of none, 42 and 57 it is 42. Status is then that block's
    // number before reordering.
    const int64_t failed = comm_.all_reduce(levels.failed_block < 0 ? n_ : levels.failed_block, Reduction::least);
    // A stop takes precedence over a failed block.
    int64_t status = comm_.agree(levels.stopped ? OZR_SOLVER_STOPPED : OZR_SOLVER_SUCCESS);
    if (!status && failed < n_) status = a_.new_to_old[failed];
    progress.finish(status == 0);
    I counts[] = {I(levels.counts.replaced), I(levels.counts.positive), I(levels.counts.negative)};
    if (method_.kind != solver::Kind::cholesky && status == 0) {
      comm_.reduce(counts, counts, 3);
      // Rank 0 has the sums now; the others report zeros, so that nothing is counted twice.
      if (!comm_.root()) std::fill_n(counts, 3, 0);
      for (I* const pivots : {a_.pivots, method_.has_u() ? a_.column_pivots : nullptr}) {
        if (!pivots) continue;
        // Each rank leaves only its own pivots in the array, so the sum on rank 0 puts the full
        // list together.
        share.keep_own(pivots);
        comm_.reduce(pivots, pivots, share.view().order());
      }
    }
    const double growth = comm_.all_reduce(levels.counts.growth, Reduction::most);
    // The word that run() read as an input flag now carries the growth out, so it may be written
    // only after facts_ has been filled.
    if (comm_.root()) a_.ready_flag[0] = threaded::FloatWord::of(growth);
    *a_.replaced_pivots = counts[0];
    *a_.positive_pivots = counts[1];
    *a_.negative_pivots = counts[2];
    return status;
  }

  const Comm& comm_;
  Arguments a_;
  const solver::Method method_;
  const bool scaled_;
  const int64_t n_, panels_;
  threaded::RankStore<I, T> unused_;  // rank 0 keeps nothing
  threaded::RankStore<I, T>& store_;
  solver::Ledger& ledger_;
  struct {
    int64_t blocks_by_rows, entries, updates, has_rows, varying, has_value_starts;
  } facts_{};  // what only rank 0 knows
  Distribution<I> tables_;
};

// The counts are cleared first, so they are defined also when MPI is missing or memory runs out
// before the factorization.
template <class I, class T>
I factor(const threaded::FactorVbsr<I, T>& a) {
  *a.replaced_pivots = *a.positive_pivots = *a.negative_pivots = 0;
  const std::optional<Comm> comm = Comm::of_caller(a.comm);
  return *a.status = comm ? Driver<I, T>(*comm, a).run() : int{OZR_CLUSTER_NO_MPI};
}

}  // namespace

using threaded::FactorVbsr;
// Record is ignored: every entry passes the longer FactorVbsr, because Driver handles blocks of
// one size and of varying sizes alike.
#define EXPORT_AS(result, name, body, Record, ...) \
  OZR_EXPORT_DRIVER(result, name, cluster::body, FactorVbsr, __VA_ARGS__)
#define EXPORT(b, I, R) OZR_CQBX_REAL_AND_COMPLEX(OZR_CQBX_FACTOR_DRIVERS, EXPORT_AS, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
