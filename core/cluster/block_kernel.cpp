// The block kernel: rank 0 analyses as on one machine, with a tree cut for the ranks, and the drivers deal it out.
#include "common/work.h"
#include "core/cluster/distribution.h"
#include "core/cluster/kernel.h"
#include "core/cluster/threaded/block.h"
#include "core/cluster/threaded/input.h"
#include "core/solver/kernels/factor.h"

namespace ozr::cluster {
namespace {

using namespace solver;

// The arrays of the analysis count from 0 and the counting driver takes them from 1, so each
// number is copied plus 1: 0, 2, 5 becomes 1, 3, 6. False means that the ledger gave no memory.
template <class I>
bool copy_from_one(Ledger& ledger, const I* numbers, int64_t count, Array<I>& copy) {
  if (!copy.take(ledger, count)) return false;
  std::transform(numbers, numbers + count, copy.data(), [](I number) { return number + 1; });
  return true;
}

// Rank 0 is called through analyse(), factor() and solve(). Each announces an Order, on which the
// others run the same private function from serve(), so that all ranks meet in the same collective
// calls. settle() has to come before run_factor() and run_solve(), because it spreads sizes_ and
// takes the tables for the factors. The user's arrays are touched on rank 0 only; the others work
// from store_ and their own tables.
template <class I, class T>
class BlockKernel : public Kernel<I, T>, ColumnCounter<I> {
 public:
  using Kernel<I, T>::Kernel;
  ~BlockKernel() override {
    // take_table() constructs the inner arrays in place, so they are destroyed by hand before the
    // outer arrays go. Rank 0 takes no such tables, and the loops find nothing there.
    for (Array<Array<T>>* table : {&l_values_, &u_values_}) std::destroy(table->begin(), table->end());
    std::destroy(pivots_.begin(), pivots_.end());
  }

  int analyse(AnalysisWishes<I> wishes) override {
    wishes.ranks = std::min<int64_t>(comm_.size(), most_domains);
    // The distribution halves the tree level by level, which needs a power of two: 6 wished ranks
    // ask for 8 domains.
    wishes.domains = std::bit_ceil<uint64_t>(wishes.ranks);
    if (comm_.size() > 1) wishes.counter = this;
    // An error leaves before settle_step is announced, so no rank is left waiting in settle().
    if (const int error = analyse_structure(data_, wishes)) return error;
    // The work space is counted in whole blocks, rounded up: 100 values with block size 3 give
    // (100 + 8) / 9 = 12.
    const int64_t block = int64_t{data_.block_size} * data_.block_size;
    // Matched to the fields of sizes_ by position alone, so both lists must keep the same order.
    sizes_ = {data_.block_count,
              data_.supernode_count,
              data_.block_size,
              data_.domains,
              I((factor_work_size<T>(data_.method(), data_.widest, data_.tallest) + block - 1) / block),
              I(data_.ja.size()),
              I(data_.order),
              I(data_.storage)};
    this->announce({settle_step});
    return settle();
  }

  int factor(int64_t factor, const Exports<I, T>&) override {
    solver::Factor<I>& own = *data_.factor;
    Array<T> blocks;
    // Memory is taken before the order goes out: once the others are in the driver, a return from
    // here would leave them there. shares_ holds what map_panels() found for rank 0.
    if (!data_.template take_factor<T>(shares_.l, shares_.u) ||
        (data_.storage == Storage::bsr && !data_.values_in_blocks(blocks)))
      return OZR_SOLVER_NO_MEMORY;
    this->announce({factor_step, factor});
    // Only BSR storage can fill `blocks`; while it is empty, the driver reads the factor's own
    // values.
    const I status = run_factor(factor, blocks ? blocks.data() : own.values.template as<T>());
    // Has to follow run_factor(), which overwrites all the counts.
    if (data_.method().kind == Kind::cholesky) own.counts.positive = data_.order;
    // Any positive status of the driver becomes the one code for a matrix that isn't definite; 0
    // and negative ones pass as they are.
    return status > 0 ? int{OZR_SOLVER_NOT_DEFINITE} : static_cast<int>(status);
  }

  int solve(int64_t factor, const SolveCall<T>& call) override {
    Order order{solve_step, factor, call.nrhs, static_cast<int64_t>(call.op), static_cast<int64_t>(call.stage)};
    this->announce(order);
    return run_solve(order, call.b, call.x);
  }

  // The part of the ranks other than 0. Values, B and X can be null, since run_solve() touches B
  // and X on rank 0 only and call_factor() just passes the values on. The results are dropped, as
  // the caller gets that of rank 0.
  void serve(const Order& order) override {
    const I n = order.count;
    if (order.step == count_step)
      cluster::threaded::help_count(cluster::threaded::HelpCountArguments<I>{&n, this->comm_handle()});
    if (order.step == settle_step) settle();
    if (order.step == factor_step) run_factor(order.factor, nullptr);
    if (order.step == solve_step) run_solve(order, nullptr, nullptr);
  }

 private:
  using Kernel<I, T>::data_, Kernel<I, T>::comm_;
  // Travels as Order.step. A step that is announced needs its branch in serve(), or rank 0 would
  // enter the collective calls alone.
  enum Step { count_step = 1, settle_step, factor_step, solve_step };

  // Shares the counting among all ranks: rank 0 brings the graph and the tree, and the others join
  // through help_count() with nothing but n. False stands for missing memory as well as for an
  // error of the driver.
  bool count_columns(PatternData<I>& p) override {
    Array<I> ia, ja, perm, inverse, parent, row_counts;
    if (!copy_from_one(p, p.graph_xadj.data(), p.n + 1, ia) ||
        !copy_from_one(p, p.graph_adjncy.data(), p.graph_xadj[p.n], ja) ||
        !copy_from_one(p, p.etree_perm.data(), p.n, perm) || !copy_from_one(p, p.etree_iperm.data(), p.n, inverse) ||
        !copy_from_one(p, p.etree_parent.data(), p.n, parent) || !row_counts.take(p, p.n))
      return false;
    // Not before the copies exist: a failure above returns without having called the others.
    this->announce({.step = count_step, .count = p.n});
    int64_t total;
    I error = 0;
    // The column counts go straight into the record. The total and the row counts are demanded by
    // the driver, but nothing here reads them.
    cluster::threaded::count(cluster::threaded::CountArguments<I>{
        &p.n, ia.data(), ja.data(), perm.data(), inverse.data(), parent.data(), &total, row_counts.data(),
        p.column_counts.data(), nullptr, &error, this->comm_handle()});
    return error == 0;
  }

  template <class V>
  bool take_table(Array<Array<V>>& table, int64_t count) {
    if (!table.take(data_, count)) return false;
    // The elements are bare storage until now, and swapping or assigning an Array that was never
    // constructed would be undefined.
    std::uninitialized_default_construct(table.begin(), table.end());
    return true;
  }

  // Tells the others the sizes, and each its share.
  int settle() {
    comm_.broadcast(&sizes_.n, sizeof sizes_ / sizeof(I));
    Array<int64_t> all;
    const bool ready = comm_.root() ? all.take(data_, comm_.size()) && map_panels(all.data())
                                    : take_table(l_values_, this->factors_) && take_table(u_values_, this->factors_) &&
                                          take_table(pivots_, 2 * this->factors_) && all.take(data_, comm_.size());
    // All must know of a failure before the next broadcast, or one rank would leave while the rest
    // wait in it.
    if (!comm_.agree_on_success(ready)) return OZR_SOLVER_NO_MEMORY;
    comm_.broadcast(all.data(), comm_.size());
    this->share_of_values = all[comm_.rank()];
    store_.ledger = &data_;
    // The store gets the whole tables, and factor_slot tells the driver which factor is meant.
    store_.l_values = l_values_.data();
    store_.u_values = u_values_.data();
    return OZR_SOLVER_SUCCESS;
  }

  // Runs on rank 0 alone. Fills the two tables of the distribution, then derives from them how
  // many values of L and U together each rank will hold.
  bool map_panels(int64_t* shares) {
    // Has no tables yet, as it is first asked only for their sizes.
    Distribution<I> tables{nullptr, nullptr, comm_.size(), data_.domains};
    if (!store_.panel_dist.take(data_, tables.panel_dist_size()) ||
        !store_.tree_node_ranks.take(data_, tables.tree_node_ranks_size()))
      return false;
    new_pdist_calc(data_.layout(), data_.tree_words.data(), tables.leaves, tables.ranks, store_.panel_dist.data(),
                   store_.tree_node_ranks.data());
    tables.panel_dist = store_.panel_dist.data();
    tables.tree_node_ranks = store_.tree_node_ranks.data();
    // Downwards, so that shares_ is left with the sizes of rank 0, which factor() needs later.
    for (int rank = comm_.size() - 1; rank >= 0; --rank) {
      const Share<I, T> share({data_.layout()}, tables, rank, data_.tree_words.data(), nullptr);
      shares_ = {share.l_size(), share.u_size()};
      shares[rank] = shares_.l + shares_.u;
    }
    return true;
  }

  // Asks sizes_ and not data_, because sizes_ is what settle() broadcasts, and all ranks have to
  // choose the same driver.
  bool varying() const { return sizes_.storage == static_cast<I>(Storage::vbsr); }

  // What all drivers take. `from` is the record on rank 0, and the store elsewhere.
  template <class Arguments, class From>
  void describe(Arguments& a, const From& from, const solver::threaded::MethodWords<I>& words) const {
    // The arguments hold addresses, so sizes_ and the caller's `words` must outlive the call of
    // the driver.
    a.n = &sizes_.n;
    a.supernode_count = &sizes_.supernode_count;
    a.block_size = &sizes_.block_size;
    a.leaves = &sizes_.leaves;
    a.supernode_first = from.supernode_first.data();
    a.supernode_index_start = from.supernode_index_start.data();
    a.supernode_index = from.supernode_index.data();
    a.factor_column_start = from.factor_column_start.data();
    a.u_column_start = from.u_column_start.data();
    a.tree_ranges = comm_.root() ? data_.tree_words.data() : store_.tree_ranges.data();
    a.unsymmetric = &words.unsymmetric;
    a.factor_kind = &words.factor_kind;
    a.conjugation_sign = &words.conjugation_sign;
    a.comm = this->comm_handle();
    if (varying()) {
      a.block_first = comm_.root() ? data_.vbsr_block_first.data() : store_.block_first.data();
      a.vbsr_value_start = from.vbsr_value_start.data();
      a.vbsr_row_offset = from.vbsr_row_offset.data();
    }
    // The others don't read a factor from data_: call_solve() adds their arrays itself, and
    // call_factor() leaves them to the store.
    if (!comm_.root()) return;
    const FactorView<I, T> own = data_.template view<T>();
    a.l_values = own.l_values;
    a.u_values = own.u_values;
    a.pivots = own.pivots;
    a.column_pivots = own.column_pivots;
  }

  I run_factor(int64_t factor, const T* values) {
    // The store has room for the pivots of one factor only.
    const auto swap_pivots = [&] {
      if (comm_.root()) return;
      // Swapped, not copied: the store borrows the arrays of this factor, and the second call puts
      // them back with what the driver left in them. Factor 1 has entries 2 and 3.
      std::swap(store_.pivots, pivots_[2 * factor]);
      std::swap(store_.column_pivots, pivots_[2 * factor + 1]);
    };
    swap_pivots();
    const I status = call_factor(factor, values);
    // Needed after a failure too, since call_solve() and later factorizations look for the arrays
    // in pivots_.
    swap_pivots();
    return status;
  }

  I call_factor(int64_t factor, const T* values) {
    const solver::threaded::MethodWords<I> words(data_.method());
    const I slot = factor + 1, off = 0;
    // The record of the factor is read on rank 0 only; the others pass 0.
    const real_t<T> tolerance = comm_.root() ? data_.factor->tolerance : 0;
    // The first word goes in as 1 and comes back as the bits of a floating number, which is read
    // into the last of the counts below.
    I flags[2] = {1, cluster::threaded::FloatWord::of(comm_.root() ? -data_.factor->lost : 0)};
    I replaced, positive, negative, status;
    const int64_t value_count = sizes_.entries;
    using namespace ozr::cluster::threaded;
    // Filled as the type for varying blocks, which has the most fields. For uniform blocks a
    // smaller type is made from it, after describe() has added the rest.
    FactorVbsr<I, T> arguments{.rank_store = &store_,
                               .values = values,
                               .update_work_blocks = &sizes_.work_blocks,
                               .update_list_start = data_.update_list_start.data(),
                               .column_supernode = data_.column_supernode.data(),
                               .map_column_start = data_.map_column_start.data(),
                               .map_factor_pos = data_.map_factor_pos.data(),
                               .map_input_pos = data_.map_input_pos.data(),
                               .new_to_old = data_.new_to_old.data(),
                               .msglvl = &data_.message_level,
                               .status = &status,
                               .u_map_column_start = data_.u_map_column_start.data(),
                               .u_map_factor_pos = data_.u_map_factor_pos.data(),
                               .replaced_pivots = &replaced,
                               .fct_tolerance = &tolerance,
                               .pivot_kind = &words.pivot_kind,
                               .scaling_on = &off,
                               .negative_pivots = &negative,
                               .positive_pivots = &positive,
                               .ready_flag = flags,
                               .update_source = data_.update_source.data(),
                               .update_row_count = data_.update_row_count.data(),
                               .factor_slot = &slot,
                               .value_count = &value_count};
    describe(arguments, data_, words);
    if (varying()) threaded::factor(arguments);
    else threaded::factor(OZR_CQBX_PART_OF(Factor, OZR_CQBX_FACTOR));
    if (comm_.root())
      data_.factor->counts = {replaced, positive, negative, cluster::threaded::FloatWord::read(flags[0])};
    return status;
  }

  // visit(scalar row of B, its place in the factor)
  template <class Visit>
  void in_factor_order(int64_t nrhs, Visit visit) const {
    // Places run on from column to column, while new_to_old counts from 1. With blocks of 2 rows,
    // order 6 and new_to_old 3, 1, 2, places 0 and 1 get rows 4 and 5, places 2 and 3 rows 0 and
    // 1, and place 6 row 10, in the second column.
    for (int64_t column = 0, place = 0; column < nrhs; ++column)
      for (const I block : data_.new_to_old) {
        const Range rows = data_.rows_of_block(block - 1);
        for (int64_t i = rows.first; i < rows.end(); ++i) visit(column * data_.order + i, place++);
      }
  }

  int run_solve(const Order& order, const T* b, T* x) {
    // Every rank takes the full size, and from sizes_, which is known everywhere after settle().
    const WorkArray<T> ordered(sizes_.order * order.count);
    if (!comm_.agree_on_success(static_cast<bool>(ordered))) return OZR_SOLVER_NO_MEMORY;
    if (comm_.root()) in_factor_order(order.count, [&](int64_t i, int64_t place) { ordered[place] = b[i]; });
    const int status = call_solve(order, ordered.data());
    // X is written only after success. B has been read in full by then, so both may be the same
    // array.
    if (comm_.root() && !status) in_factor_order(order.count, [&](int64_t i, int64_t place) { x[i] = ordered[place]; });
    return status;
  }

  int call_solve(const Order& order, T* x) {
    const solver::threaded::MethodWords<I> words(data_.method());
    const I nrhs = order.count, stage = order.stage, op = order.op, diagonal_pivots = data_.settings.diagonal_pivots;
    I status;
    using namespace ozr::cluster::threaded;
    SolveOneVbsr<I, T> arguments{.rank_record = store_.rank_record.data(),
                                 .nrhs = &nrhs,
                                 .x = x,
                                 .diagonal_pivots = &diagonal_pivots,
                                 .panel_dist = store_.panel_dist.data(),
                                 .tree_node_ranks = store_.tree_node_ranks.data(),
                                 .stage = &stage,
                                 .transpose = &op,
                                 .status = &status};
    if (comm_.root()) {
      describe(arguments, data_, words);
    } else {
      describe(arguments, store_, words);
      // The solve points straight at the entries of its factor, without a swap. That relies on
      // run_factor() having put the pivots back.
      arguments.l_values = l_values_[order.factor].data();
      arguments.u_values = u_values_[order.factor].data();
      arguments.pivots = pivots_[2 * order.factor].data();
      arguments.column_pivots = pivots_[2 * order.factor + 1].data();
    }
    // A single right-hand side has a driver of its own, for varying and for uniform blocks; any
    // other number goes to the one for many.
    if (varying())
      return nrhs == 1 ? threaded::solve(arguments)
                       : threaded::solve(OZR_CQBX_PART_OF(SolveManyVbsr, OZR_CQBX_SOLVE_MANY_VBSR));
    return nrhs == 1 ? threaded::solve(OZR_CQBX_PART_OF(SolveOne, OZR_CQBX_SOLVE_ONE))
                     : threaded::solve(OZR_CQBX_PART_OF(SolveMany, OZR_CQBX_SOLVE_MANY));
  }

  // Set by analyse() on rank 0 and by the broadcast in settle() elsewhere. A field of another type
  // would break that broadcast.
  struct {
    I n, supernode_count, block_size, leaves, work_blocks, entries, order, storage;
  } sizes_{};
  cluster::threaded::RankStore<I, T> store_;  // on rank 0 only the two tables of the distribution
  // Rank 0.
  struct {
    // Rank 0's own part of L and U, kept from map_panels() for factor().
    int64_t l, u;
  } shares_{};
  // The others, for each factor.
  Array<Array<T>> l_values_, u_values_;
  // Those of factor f are at 2 * f and 2 * f + 1.
  Array<Array<I>> pivots_;  // of rows, and of columns
};

}  // namespace

template <class I, class T>
KernelPointer<I, T> make_block_kernel(SolverData<I>& data, const Comm& comm, int64_t factors) {
  return KernelPointer<I, T>(new BlockKernel<I, T>(data, comm, factors));
}

// The template is defined in this file only, so the type pairs used elsewhere have to be
// instantiated here.
#define INSTANTIATE(I, T) template KernelPointer<I, T> make_block_kernel(SolverData<I>&, const Comm&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::cluster
