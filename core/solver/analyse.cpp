// The first phase: checks of the user's matrix, marks and order, and their analysis.
#include "core/service/local_threads.h"
#include "core/service/regions.h"
#include "core/service/service.h"
#include "core/solver/handle.h"

namespace ozr::solver {

// A failure returns without undoing what was filled in, as analyse_and_keep stores the handle only
// after success and otherwise lets it be destroyed.
template <class I, class T>
int Solver<I, T>::analyse(const Call<I>& call) {
  const std::optional<AnalysisOptions> wanted = analysis_options(call.type, call.params);
  if (!wanted) return call.refuse("an entry of params is not one of its values");
  begin_call(call);
  if (this->set(*wanted, call.params) || (call.solves && data.settings.schur)) return OZR_SOLVER_NOT_OFFERED;
  if (!take_slots(call.maxfct)) return OZR_SOLVER_NO_MEMORY;
  // Zeroed here, so that an empty matrix or a later failure reports 0.
  call.params[OZR_SOLVER_FACTOR_MIB] = 0;
  if (call.n == 0) return OZR_SOLVER_SUCCESS;

  const UserPattern<I> user = pattern_of(call);
  // Asked before valid, so that a pattern that doesn't fit is told as lack of memory, not as bad
  // input.
  if (user.starts_ascend() && !user.fits()) return OZR_SOLVER_NO_MEMORY;
  const bool valid = user.valid(call.n);
  if (!valid) {
    if (call.msglvl) user.print_fault(call.n);
    return OZR_SOLVER_BAD_INPUT;
  }
  // With base 1, ia[n] = 1 means that there are no entries, and only then may values be null.
  if (!call.values && call.ia[call.n] > options.base) return call.refuse("the values are missing");
  if (!call.perm && (options.marks() || options.order)) return call.refuse("perm is missing");
  fingerprint_ = user.fingerprint();
  // Counts scalar rows: n = 100 with blocks of 3 gives an order of 300.
  data.order = call.n * options.block_size;
  Array<I> order;
  int error = options.marks() ? read_marks(call.perm) : 0;
  if (options.order == OZR_SOLVER_ORDER_GIVEN) error = read_order(call.perm, order);
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("perm holds no marks, or no order");
  // Lack of memory in the readers skips the analysis and leaves by the return of error below.
  if (!error) {
    // Small matrices are analysed before a team has met for every step. Threads gain most by dissecting the graph, of
    // which trees leave nothing: there it takes longer to fetch what others have written.
    constexpr double a_row = 0.2;  // microseconds, in steps that threads share
    const I allowed = data.nthreads;
    // Twice the cycles, but at most all rows, stand for what is dissected: 1000 rows with 100
    // cycles and blocks of 1 give 200, so 40 microseconds at 0.2 each. One thread needs no
    // estimate.
    const int64_t dissected = allowed > 1 ? std::clamp<int64_t>(2 * user.cycles(), 0, user.rows) * user.block_size : 0;
    const core::TeamCost cost{.late = allowed < 4 ? 500.0 : 250.0, .regions = 29};
    const I useful = static_cast<I>(core::useful_threads(allowed, a_row * static_cast<double>(dissected), cost));
    const LocalThreads threads(useful < allowed ? useful : 0);
    // The lower number holds for this run alone. The allowed one is put back whether or not the
    // run fails, as later attempts copy it from here.
    data.nthreads = useful;
    // Unless read_order filled it, order.data() is null, which tells the analysis that no order is
    // given.
    error = Analysis<I, T>::run(user, static_cast<const T*>(call.values), order.data());
    data.nthreads = allowed;
  }
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("a value of the matrix is not finite");
  if (!error && options.order == OZR_SOLVER_ORDER_RETURNED) error = write_order(call.perm);
  if (error) return error;

  call.params[OZR_SOLVER_FACTOR_MIB] = mebibytes(this->factor_values * sizeof(T));
  if (call.msglvl)
    ozr_serv_printf_s("Quorbex: %ld rows, %ld entries; the factors have %ld values in %ld supernodes\n", data.order,
                      data.ja.size(), this->factor_values, int64_t{data.supernode_count});
  return OZR_SOLVER_SUCCESS;
}

// The fused drivers also work on a handle that has only been analysed, so all factors are there from then on.
template <class I, class T>
bool Solver<I, T>::take_slots(int64_t count) {
  // Null first, so that a failure midway leaves no uninitialised pointers in slots_.
  if (!slots_.take(data, count, nullptr) || !factors_.take(data, count)) return false;
  for (int64_t i = 0; i < count; ++i) {
    // Slot is Allocated, so lack of memory gives null and no exception. Each slot is an object of
    // its own, so the address put in factors_ holds as long as the slot lives.
    if (!(slots_[i] = new Slot(*this, i))) return false;
    factors_[i] = &slots_[i]->asked.factor;
  }
  data.fused.factors = factors_.data();
  data.fused.most_threads = data.settings.engine == OZR_SOLVER_ENGINE_FUSED_SERIAL ? 1 : data.nthreads;
  return true;
}

// Spreads the mark of a block row over its scalar rows and counts these: blocks of 2 with perm 0,
// 1 give marks 0, 0, 1, 1 and marked = 2. Values other than 1 mean unmarked, and no mark at all is
// bad input.
template <class I, class T>
int Solver<I, T>::read_marks(const I* perm) {
  if (!data.row_marks.take(data, data.order)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t i = 0; i < data.order; ++i) data.marked += data.row_marks[i] = perm[i / options.block_size] == 1;
  return data.marked > 0 ? OZR_SOLVER_SUCCESS : OZR_SOLVER_BAD_INPUT;
}

// Turns an order of blocks into one of scalar rows, counted from 0: with base 1 and blocks of 2,
// perm 2, 1 gives 2, 3, 0, 1.
template <class I, class T>
int Solver<I, T>::read_order(const I* perm, Array<I>& order) {
  const int64_t size = options.block_size, blocks = data.order / size;
  Array<bool> seen;
  if (!order.take(data, data.order) || !seen.take(data, blocks, false)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t k = 0; k < blocks; ++k) {
    // The range has to be checked first, as the entry then indexes seen.
    if (perm[k] < options.base || perm[k] >= blocks + options.base) return OZR_SOLVER_BAD_INPUT;
    const int64_t block = perm[k] - options.base;
    // A block that was seen before is a duplicate. As many distinct entries as blocks, all in
    // range, make a permutation.
    if (std::exchange(seen[block], true)) return OZR_SOLVER_BAD_INPUT;
    for (int64_t i = 0; i < size; ++i) order[k * size + i] = block * size + i;
  }
  return OZR_SOLVER_SUCCESS;
}

// The user's rows or block rows, each where its first scalar row is eliminated.
template <class I, class T>
int Solver<I, T>::write_order(I* perm) {
  // With base 1 and blocks of 2, scalar rows eliminated as 3, 0, 2, 1 give 2, 1: row 3 brings in
  // the second block, row 0 the first, and the others find theirs written.
  const int64_t size = options.block_size;
  Array<bool> seen;
  if (!seen.take(data, data.order / size, false)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t k = 0; k < data.block_count; ++k) {
    // new_to_old counts from 1, rows_of_block from 0.
    const Range rows = data.rows_of_block(data.new_to_old[k] - 1);
    for (int64_t i = rows.first; i < rows.end(); ++i)
      if (!std::exchange(seen[i / size], true)) *perm++ = i / size + options.base;
  }
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
std::unique_ptr<Handle<I>> make_handle() {
  return std::unique_ptr<Handle<I>>(new Solver<I, T>);
}

#define INSTANTIATE(I, T)                             \
  template int Solver<I, T>::analyse(const Call<I>&); \
  template std::unique_ptr<Handle<I>> make_handle<I, T>();
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
