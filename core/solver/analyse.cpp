// The analysis: check the user's matrix, prepare B, choose the engine, and find the structure of the factors.
#include "core/service/service.h"
#include "core/solver/handle.h"
#include "platform/pages.h"

namespace ozr::solver {

template <class I, class T>
int Solver<I, T>::analyse(const Call<I>& call) {
  const std::optional<AnalysisOptions> options = analysis_options(call.type, call.params);
  if (!options) return call.refuse("an entry of params is not one of its values");
  options_ = *options;
  begin_call(call);
  data.settings = options_.settings;
  data.parameters = data.resolved_parameters;
  resolve_parameters(options_, call.params, data.parameters);
  engine_ = find_engine(options_.settings.engine);
  if (!engine_ || (call.solves && data.settings.schur)) return OZR_SOLVER_NOT_OFFERED;
  if (!take_slots(call.maxfct)) return OZR_SOLVER_NO_MEMORY;
  call.params[OZR_SOLVER_FACTOR_MIB] = 0;
  if (call.n == 0) return OZR_SOLVER_SUCCESS;

  const UserPattern<I> user = pattern_of(call);
  if (user.starts_ascend() && !user.fits()) return OZR_SOLVER_NO_MEMORY;
  const bool valid = user.valid(call.n);
  if (!valid) {
    if (call.msglvl) user.print_fault(call.n);
    return OZR_SOLVER_BAD_INPUT;
  }
  if (!call.values && call.ia[call.n] > options_.base) return call.refuse("the values are missing");
  if (!call.perm && (options_.marks() || options_.order)) return call.refuse("perm is missing");
  fingerprint_ = user.fingerprint();
  data.order = call.n * options_.block_size;
  Array<I> order;
  int error = options_.marks() ? read_marks(call.perm) : 0;
  // The marked rows form a dense block at the end of the factor. Many would make it far larger than a whole solve
  // needs.
  constexpr int64_t most_dense = 16;  // values for each entry given
  const int64_t entries = (call.ia[call.n] - options_.base) * options_.block_size * options_.block_size;
  if (data.settings.partial && offers_last_resort() && data.marked * data.marked / most_dense > entries)
    data.marked = 0;
  if (options_.order == OZR_SOLVER_ORDER_GIVEN) error = read_order(call.perm, order);
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("perm holds no marks, or no order");
  if (!error) error = prepared_.analyse(user, static_cast<const T*>(call.values), options_.matching);
  if (error == OZR_SOLVER_BAD_INPUT) return call.refuse("a value of the matrix is not finite");
  if (error) return error;
  if (!find_long_sums()) return OZR_SOLVER_NO_MEMORY;
  if (offers_last_resort() && data.method().has_d()) analysed_values_ = fingerprint_of_values(call);

  if (data.ja.size() == data.order && !options_.settings.engine && !options_.order)
    if (const auto* diagonal = find_engine(engine_diagonal)) engine_ = diagonal;
  data.settings.engine = engine_->number;
  int64_t factor_values = data.order;
  const bool may_fall_apart = is_general(call.type) && offers_last_resort() && !options_.order &&
                              engine_->number == OZR_SOLVER_ENGINE_LIST && !data.settings.export_diagonals;
  if (may_fall_apart && !find_irreducible(data)) return OZR_SOLVER_NO_MEMORY;
  if (data.irreducible.count()) {
    factor_values = data.irreducible.factor_values();
  } else if (engine_->number != engine_diagonal) {
    error = find_structure(wishes_for(order.data()));
    if (!error && options_.order == OZR_SOLVER_ORDER_RETURNED) error = write_order(call.perm);
    if (error) return error;
    factor_values = data.l_size() + data.u_size();
    // What the ordering has freed would else lie idle beside the factors.
    if (constexpr int64_t many = 1'000'000; data.ja.size() > many) platform::return_free_pages();
  }
  call.params[OZR_SOLVER_FACTOR_MIB] = mebibytes(factor_values * sizeof(T));
  if (call.msglvl)
    ozr_serv_printf_s("Quorbex: %ld rows, %ld entries; the factors have %ld values in %ld supernodes\n", data.order,
                      data.ja.size(), factor_values, int64_t{data.supernode_count});
  return OZR_SOLVER_SUCCESS;
}

// The fused drivers also work on a handle that has only been analysed, so all factors are there from then on.
template <class I, class T>
bool Solver<I, T>::take_slots(int64_t count) {
  if (!slots_.take(data, count, nullptr) || !factors_.take(data, count)) return false;
  for (int64_t i = 0; i < count; ++i) {
    if (!(slots_[i] = new Slot)) return false;
    factors_[i] = &slots_[i]->factor;
  }
  data.fused.factors = factors_.data();
  data.fused.most_threads = data.settings.engine == OZR_SOLVER_ENGINE_FUSED_SERIAL ? 1 : data.nthreads;
  return true;
}

template <class I, class T>
bool Solver<I, T>::find_long_sums() {
  if (!Rule::has_long_sums(data.order)) return true;
  Array<I> length;
  if (!length.take(data, data.order, 0)) return false;
  for (const I j : data.ja) ++length[j];
  for (int64_t i = 0; i < data.order; ++i)
    has_long_sums_ |= Rule::has_long_sums(std::max<int64_t>(length[i], data.ia[i + 1] - data.ia[i]));
  return true;
}

template <class I, class T>
int Solver<I, T>::read_marks(const I* perm) {
  if (!data.row_marks.take(data, data.order)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t i = 0; i < data.order; ++i) data.marked += data.row_marks[i] = perm[i / options_.block_size] == 1;
  return data.marked > 0 ? OZR_SOLVER_SUCCESS : OZR_SOLVER_BAD_INPUT;
}

template <class I, class T>
int Solver<I, T>::read_order(const I* perm, Array<I>& order) {
  const int64_t size = options_.block_size, blocks = data.order / size;
  Array<bool> seen;
  if (!order.take(data, data.order) || !seen.take(data, blocks, false)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t k = 0; k < blocks; ++k) {
    if (perm[k] < options_.base || perm[k] >= blocks + options_.base) return OZR_SOLVER_BAD_INPUT;
    const int64_t block = perm[k] - options_.base;
    if (std::exchange(seen[block], true)) return OZR_SOLVER_BAD_INPUT;
    for (int64_t i = 0; i < size; ++i) order[k * size + i] = block * size + i;
  }
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
AnalysisWishes<I> Solver<I, T>::wishes_for(const I* given_order) {
  AnalysisWishes<I> wishes{.given_order = given_order};
  if (given_order) data.partner.release();
  if (options_.storage == Storage::bsr && (engine_->offers & offer::bsr) && prepared_.keeps_blocks()) {
    wishes.storage = Storage::bsr;
    wishes.block_size = options_.block_size;
  } else if (options_.storage == Storage::vbsr && (engine_->offers & offer::vbsr) && !given_order) {
    wishes.storage = Storage::vbsr;
  }
  wishes.domains = data.given_domains ? data.given_domains
                   : engine_->domains ? engine_->domains(data)
                                      : domains_for(data.order);
  return wishes;
}

// The user's rows or block rows, each where its first scalar row is eliminated.
template <class I, class T>
int Solver<I, T>::write_order(I* perm) {
  const int64_t size = options_.block_size;
  Array<bool> seen;
  if (!seen.take(data, data.order / size, false)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t k = 0; k < data.block_count; ++k) {
    const Range rows = data.rows_of_block(data.new_to_old[k] - 1);
    for (int64_t i = rows.first; i < rows.end(); ++i)
      if (!std::exchange(seen[i / size], true)) *perm++ = i / size + options_.base;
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
