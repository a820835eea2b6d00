// The factorization of the engines that keep the whole factor in memory.
#include <limits>

#include "common/work.h"
#include "core/solver/engines/in_core.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/threaded/factor.h"
#include "core/solver/threaded/supernodes.h"

namespace ozr::solver {
namespace {

// The drivers take everything by address: this holds their words and work arrays for one call.
template <class I, class T>
class FactorCall {
 public:
  // The thread count is fixed here for the whole call, because take_work sizes the arrays by it
  // and the driver has to get the same number.
  FactorCall(SolverData<I>& data, const Exports<I, T>& exports)
      : data_(data), exports_(exports), threads_(threads_worth(data)), tolerance_(data.factor->tolerance) {}

  // Takes the work arrays, then picks one of four drivers by storage and engine. The driver writes
  // its error and pivot counts into members of this object, which are read once it returns.
  int run() {
    if (!take_work()) return OZR_SOLVER_NO_MEMORY;
    const bool varying = data_.storage == Storage::vbsr;
    if (by_tree()) varying ? call<threaded::FactorVbsrByTree<I, T>>() : call<threaded::FactorByTree<I, T>>();
    else varying ? call<threaded::FactorVbsrByList<I, T>>() : call<threaded::FactorByList<I, T>>();
    // The first word of ready_ goes both ways: take_work puts 1 into it, and after the call the
    // growth is read from it.
    data_.factor->counts = {replaced_, positive_, negative_, threaded::GrowthWord::read(ready_[0])};
    return error_ > 0 ? int{OZR_SOLVER_NOT_DEFINITE} : static_cast<int>(error_);
  }

 private:
  bool by_tree() const { return data_.settings.engine == OZR_SOLVER_ENGINE_TREE; }

  bool take_work() {
    const int64_t block = int64_t{data_.block_size} * data_.block_size;
    // Rounded up to whole blocks, as work_size_ counts blocks. With block_size 3 a block has 9
    // values, so a need of 100 becomes (100 + 8) / 9 = 12 blocks, or 108 values a thread.
    const int64_t blocks = (factor_work_size<T>(data_.method(), data_.widest, data_.tallest) + block - 1) / block;
    if (blocks > std::numeric_limits<I>::max()) return false;
    work_size_ = blocks;
    const int64_t indices = int64_t{threads_} * data_.block_count;
    if (!(work_ = WorkArray<T>(threads_ * blocks * block))) return false;
    if (!index_maps_.take(data_, indices) || !ready_.take(data_, data_.supernode_count)) return false;
    ready_[0] = 1;  // blocks are stored by rows
    if (by_tree() && !(children_.take(data_, indices) && node_order_.take(data_, data_.supernode_count))) return false;
    // Other storages leave blocks_ null, by which call knows to pass the factor's own values
    // instead.
    return data_.storage != Storage::bsr || data_.values_in_blocks(blocks_);
  }

  template <class Arguments>
  void describe_structure(Arguments& a) const {
    const SolverData<I>& d = data_;
    a.n = &d.block_count;
    a.block_size = &d.block_size;
    a.supernode_count = &d.supernode_count;
    give_supernodes(d, a);
    a.u_map_column_start = d.u_map_column_start.data();
    a.u_map_factor_pos = d.u_map_factor_pos.data();
    give_updates_and_map(d, a);
    // Only arguments for blocks of varying size have these fields. The test lets one function fill
    // the types of all four drivers.
    if constexpr (requires { a.block_first; }) {
      a.block_first = d.vbsr_block_first.data();
      a.vbsr_value_start = d.vbsr_value_start.data();
      a.vbsr_row_offset = d.vbsr_row_offset.data();
    }
  }

  template <class Arguments>
  void call() {
    // The arguments hold addresses of the locals below and of members, so all of these have to
    // stay in place until threaded::factor returns.
    Arguments a;
    describe_structure(a);
    const threaded::MethodWords<I> words(data_.method());
    const I off = 0;
    const I schur_mode = data_.settings.schur, export_diagonal = exports_.pivots != nullptr;
    a.unsymmetric = &words.unsymmetric;
    a.conjugation_sign = &words.conjugation_sign;
    a.factor_kind = &words.factor_kind;
    a.pivot_kind = &words.pivot_kind;
    a.scaling_on = &off;
    a.fct_tolerance = &tolerance_;
    a.msglvl = &data_.message_level;

    const FactorView<I, T> factor = data_.template view<T>();
    a.values = blocks_ ? blocks_.data() : data_.factor->values.template as<T>();
    a.l_values = factor.l_values;
    a.u_values = factor.u_values;
    a.column_pivots = factor.pivots;
    a.column_fct_info = factor.column_pivots;
    a.replaced_pivots = &replaced_;
    a.positive_pivots = &positive_;
    a.negative_pivots = &negative_;
    a.error = &error_;

    a.thread_count = &threads_;
    a.thread_work_size = &work_size_;
    a.thread_work = work_.data();
    a.thread_index_map = index_maps_.data();
    a.ready_count = ready_.data();
    // The field node_order tells the arguments of the tree drivers apart. Those of the list
    // drivers take a finished order of supernodes instead, and with it the Schur complement and
    // the exported diagonal.
    if constexpr (requires { a.node_order; }) {
      a.subtree_ranges = data_.tree_words.data();
      a.subtree_count = &data_.domains;
      a.super_parent = data_.super_parent.data();
      a.thread_update_rows = children_.data();
      a.node_order = node_order_.data();
    } else {
      a.supernode_order = data_.supernode_order.data();
      a.schur_mode = &schur_mode;
      a.schur_size = &data_.marked_blocks;
      a.schur_matrix = exports_.schur;
      a.export_diagonal = &export_diagonal;
      a.factor_diagonal = exports_.pivots;
    }
    threaded::factor(a);
  }

  SolverData<I>& data_;
  const Exports<I, T>& exports_;
  const I threads_;
  const real_t<T> tolerance_;
  I work_size_ = 0, error_ = 0, replaced_ = 0, positive_ = 0, negative_ = 0;
  WorkArray<T> work_;
  Array<int64_t> index_maps_, children_;
  Array<I> ready_, node_order_;
  Array<T> blocks_;  // the values of B in blocks
};

}  // namespace

template <class I, class T>
int factor_in_core(SolverData<I>& data, const Exports<I, T>& exports) {
  // The factor's arrays have to be there first, because view hands their addresses to the driver.
  return data.template take_factor<T>(data.l_size(), data.u_size()) ? FactorCall<I, T>(data, exports).run()
                                                                    : OZR_SOLVER_NO_MEMORY;
}

#define INSTANTIATE(I, T) template int factor_in_core(SolverData<I>&, const Exports<I, T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
