// The phases of the cluster solver: the user's pieces go to rank 0, which leads (kernel.h), and solutions come back.
#include "core/cluster/handle.h"

#include "core/cluster/kernel.h"
#include "core/cluster/threaded/input.h"
#include "core/solver/handle.h"
#include "ozr/cluster.h"

namespace ozr::cluster {
namespace {

using solver::Call;
using solver::EngineRow;
namespace offer = solver::offer;

// Pairs what an engine offers, by which set_up chooses, with the function that makes its kernel.
// The engine's own maker is null, since make_engine wraps the kernel instead.
template <class I, class T>
struct KernelRow {
  EngineRow<I, T> engine;
  KernelPointer<I, T> (*make)(solver::SolverData<I>&, const Comm&, int64_t factors);
};

// In the order of preference.
// clang-format off
template <class I, class T>
constexpr KernelRow<I, T> kernels[] = {
    {{OZR_CLUSTER_ENGINE_BLOCK, offer::in_core | offer::single_precision | offer::bsr | offer::vbsr, nullptr}, make_block_kernel},
    {{OZR_CLUSTER_ENGINE_RECORD, offer::in_core | offer::out_of_core | offer::single_precision | offer::partial | offer::schur | offer::vbsr,
      nullptr}, make_record_kernel},
};
// clang-format on

template <class I, class T>
class KernelEngine : public solver::Engine<I, T> {
 public:
  // Holds only a reference to the kernel and the number of its factor, so several engines can
  // share one kernel, which must outlive their use.
  KernelEngine(solver::SolverData<I>& data, Kernel<I, T>& kernel, int64_t factor)
      : solver::Engine<I, T>(data), kernel_(kernel), factor_(factor) {}
  int factor(const solver::Exports<I, T>& exports) override { return kernel_.factor(factor_, exports); }
  int solve(const solver::SolveCall<T>& call) override { return kernel_.solve(factor_, call); }
  std::optional<int> refine(const solver::SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) override {
    return kernel_.refine(factor_, call, most_steps, steps_taken);
  }

 private:
  Kernel<I, T>& kernel_;
  const int64_t factor_;
};

// What the drivers assemble on rank 0.
template <class V>
struct Assembled {
  V* data = nullptr;
  // The drivers allocate the array, so it goes back through the library's own function and not
  // through delete.
  ~Assembled() { ozr_serv_free(data); }
};

template <class I, class T>
class ClusterSolver : public solver::Solver<I, T>, public OnRanks {
 public:
  explicit ClusterSolver(OwnedComm& own) : OnRanks{std::move(own)} {}

  // Collective. Every rank checks its piece and keeps its pattern, then rank 0 analyses the whole
  // while the others serve it. Each early return follows an agreed error, so that no rank is left
  // waiting in the next step.
  int analyse(const Call<I>& call) override {
    std::copy_n(call.params, OZR_SOLVER_WORDS, given_);
    // Any value but 0 becomes 1, so later code and the drivers see one form of the flag.
    given_[OZR_SOLVER_ZERO_BASED] = given_[OZR_SOLVER_ZERO_BASED] != 0;
    n_ = call.n;
    if (const int error = agree(call, set_up(call))) return error;
    ForRank0 whole(*this, call);
    Matrix matrix;
    if (const int error = assemble(call, whole, matrix)) return error;
    // Comes after assemble, which has found the piece valid: the copy trusts the last entry of ia
    // for its length.
    if (!comm.agree_on_success(keep_pattern(call))) return OZR_SOLVER_NO_MEMORY;

    // An assembled matrix counts from 1, and so does an order that goes with it.
    const I shift =
        in_ranges() && given_[OZR_SOLVER_ZERO_BASED] && given_[OZR_SOLVER_ORDER] && call.perm && comm.root();
    const int error = lead(call, whole, [&]() -> int {
      solver::Array<I> order;
      // Without a shift the order stays empty, so both loops below do nothing and the caller's
      // perm is used as it is.
      if (shift && !order.take(data, call.n)) return OZR_SOLVER_NO_MEMORY;
      if (shift) whole.perm = order.data();
      const bool given = given_[OZR_SOLVER_ORDER] == OZR_SOLVER_ORDER_GIVEN;
      // The limit keeps the + 1 from overflowing, yet leaves a wrong entry wrong. With n = 5,
      // entries 0 and 4 become 1 and 5, while 9 becomes 6, still outside 1 to 5.
      for (int64_t k = 0; given && k < order.size(); ++k) order[k] = std::min<int64_t>(call.perm[k], call.n) + 1;
      const int result = Base::analyse(whole);
      // Rank 0 divides by a diagonal alone, so the whole factor counts as its share.
      if (!result && this->is_diagonal()) kernel_->share_of_values = this->factor_values;
      // An order that the analysis returns counts from 1, and the caller's perm from 0.
      for (int64_t k = 0; !given && !result && k < order.size(); ++k) call.perm[k] = order[k] - 1;
      return result;
    });
    // Written on each rank for itself, after lead, since the shares differ. It isn't among the
    // entries that lead broadcasts.
    call.params[OZR_SOLVER_FACTOR_MIB] = solver::mebibytes(kernel_->share_of_values * sizeof(T));
    return error;
  }

  // Collective. The matrix is assembled only for a factorization, the right sides only if there
  // are any, and rank 0 then works on the whole. The buffers live in this function because `whole`
  // merely points into them.
  int factor_and_solve(const Call<I>& call) override {
    if (const int error = agree(call, check(call))) return error;
    ForRank0 whole(*this, call);
    Matrix matrix;
    Assembled<real_t<T>> b;
    int error = call.factors ? assemble(call, whole, matrix) : 0;
    const bool vectors = call.nrhs > 0 && n_ > 0 && in_ranges();
    const I n = n_, nrhs = call.nrhs, type = call.type;
    I failure = 0;
    if (!error && vectors) {
      threaded::assemble_rhs(threaded::AssembleRhsArguments<I, real_t<T>>{.n = &n,
                                                                          .nrhs = &nrhs,
                                                                          .type = &type,
                                                                          .params = given_,
                                                                          .piece = static_cast<real_t<T>*>(call.b),
                                                                          .whole = &b.data,
                                                                          .comm = comm_handle(),
                                                                          .error = &failure});
      error = failure;
      whole.b = b.data;
    }
    if (!error) error = lead(call, whole, [&] { return Base::factor_and_solve(whole); });
    // A poor solution is still a solution, so it goes on to the ranks; after any other error there
    // is nothing to hand out.
    if (!vectors || (error && error != OZR_SOLVER_POOR_SOLUTION)) return error;

    if (form() == OZR_CLUSTER_X_EVERYWHERE) comm.broadcast(static_cast<T*>(call.x), n_ * block_size() * call.nrhs);
    // In this form rank 0 solved in place, so the solution lies in the buffer that held the right
    // sides.
    if (form() == OZR_CLUSTER_ALL_IN_RANGES)
      threaded::distribute(threaded::DistributeArguments<I, real_t<T>>{
          .n = &n,
          .nrhs = &nrhs,
          .type = &type,
          .params = given_,
          .whole = b.data,
          .piece = static_cast<real_t<T>*>(call.params[OZR_SOLVER_IN_PLACE] ? call.b : call.x),
          .comm = comm_handle(),
          .error = &failure});
    // An error in handing out the solution takes precedence over a poor solution.
    return failure ? failure : error;
  }

 private:
  using Base = solver::Solver<I, T>;
  using Base::data;
  struct Matrix {
    Assembled<I> ia, ja;
    Assembled<real_t<T>> values;
  };

  static constexpr int written[] = {OZR_SOLVER_STEPS_TAKEN, OZR_SOLVER_REPLACED_PIVOTS, OZR_SOLVER_POSITIVE,
                                    OZR_SOLVER_NEGATIVE};

  // The call as rank 0's solver is to see it. An assembled matrix counts from 1, and its right sides lie in a buffer.
  struct ForRank0 : Call<I> {
    I own_params[OZR_SOLVER_WORDS];

    ForRank0(const ClusterSolver& solver, const Call<I>& call) : Call<I>(call) {
      // The settings are those of the analysis, whatever the caller's params say now; only the
      // entries that a solve may choose are taken from this call.
      std::copy_n(solver.given_, OZR_SOLVER_WORDS, own_params);
      for (const int entry : {OZR_SOLVER_IN_PLACE, OZR_SOLVER_REFINEMENT, OZR_SOLVER_OPERATOR, OZR_SOLVER_ITERATE})
        own_params[entry] = call.params[entry];
      for (const int entry : written) own_params[entry] = call.params[entry];  // a solve leaves most of them
      // The caller's number is one of the cluster's engines, and set_up has already chosen by it;
      // the solver of one machine would read it by its own list.
      own_params[OZR_SOLVER_ENGINE] = 0;
      if (solver.in_ranges()) own_params[OZR_SOLVER_ZERO_BASED] = 0;
      if (solver.form() == OZR_CLUSTER_ALL_IN_RANGES) own_params[OZR_SOLVER_IN_PLACE] = 1;
      this->params = own_params;
    }
    // `params` points into the object itself, so a copy would go on using the array of the first
    // one.
    ForRank0(const ForRank0&) = delete;
  };

  // Messages would take longer than to divide by a diagonal, so rank 0 does that alone.
  const EngineRow<I, T>* find_engine(int number) const override {
    // The number of the chosen row is not compared: set_up has settled the engine, and the
    // diagonal is the one exception.
    return number == solver::engine_diagonal ? Base::find_engine(number) : &row_->engine;
  }
  int find_structure(const solver::AnalysisWishes<I>& wishes) override { return kernel_->analyse(wishes); }
  solver::EnginePointer<I, T> make_engine(int64_t factor) override {
    if (this->is_diagonal()) return Base::make_engine(factor);
    return solver::EnginePointer<I, T>(new KernelEngine<I, T>(data, *kernel_, factor));
  }

  I form() const { return given_[OZR_CLUSTER_FORM]; }
  bool in_ranges() const { return form() != OZR_CLUSTER_ALL_ON_FIRST; }
  int64_t block_size() const { return std::max<I>(given_[OZR_SOLVER_BLOCKS], 1); }
  Range rows() const { return threaded::own_rows(given_); }
  // The drivers get the address of a member, which holds as long as this object does; null stands
  // for a single process.
  const int32_t* comm_handle() const { return comm.number() == Comm::one_process ? nullptr : &comm_handle_; }

  // What a rank may find wrong, and the words for it.
  enum Fault { wrong_params = -1000, wrong_rows, other_matrix, no_vectors, wrong_piece };
  // In the order of Fault, as agree takes the index from the difference: wrong_params, -1000,
  // gives 0 and wrong_piece, -996, gives 4. A new fault needs its words at the same place, and
  // wrong_piece must stay last or the range in agree must change.
  static constexpr const char* faults[] = {
      "an entry of params is not one of its values", "the rows of a rank are not all in the matrix",
      "type or n is not that of the analysis", "b or x is missing on a rank, or can't be in place in this form",
      "ia, ja or values of a rank are wrong: ia begins at the base, and ja names columns of the whole matrix"};

  // As that of the communicator. Of a fault rank 0 prints the words, and all get OZR_SOLVER_BAD_INPUT.
  int agree(const Call<I>& call, int found) const {
    // Codes from -1000 to -996 are faults of this class and never reach the caller; all others
    // pass unchanged. So no error of the solver may lie in that range.
    const int error = comm.agree(found);
    if (error < wrong_params || error > wrong_piece) return error;
    return comm.root() ? call.refuse(faults[error - wrong_params]) : int{OZR_SOLVER_BAD_INPUT};
  }

  int set_up(const Call<I>& call) {
    const I wanted = given_[OZR_SOLVER_ENGINE];
    I params[OZR_SOLVER_WORDS];
    std::copy_n(given_, OZR_SOLVER_WORDS, params);
    // `wanted` keeps the caller's number, which is checked against the cluster's own range below.
    params[OZR_SOLVER_ENGINE] = 0;  // that of one machine
    const auto options = solver::analysis_options(call.type, params);
    if (!options || wanted < 0 || wanted > OZR_CLUSTER_ENGINE_RECORD || form() < 0 || form() > OZR_CLUSTER_X_EVERYWHERE)
      return wrong_params;
    // An empty range may lie anywhere, so a rank without rows needs no sensible bounds.
    if (in_ranges() && !rows().empty() && (rows().first < 0 || rows().end() > n_)) return wrong_rows;
    base_ = options->base;
    data.settings = options->settings;
    data.parameters = data.resolved_parameters;
    solver::resolve_parameters(*options, params, data.parameters);
    // The first row that offers all the settings wins, if its number is wanted or the caller left
    // the choice with 0.
    for (const KernelRow<I, T>& row : kernels<I, T>)
      if (!row_ && (wanted == 0 || wanted == row.engine.number) &&
          solver::offers_all<T>(row.engine.offers, data.settings))
        row_ = &row;
    if (!row_) return OZR_SOLVER_NOT_OFFERED;
    return (kernel_ = row_->make(data, comm, call.maxfct)) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }

  // What rank 0 can't see, or would see too late.
  int check(const Call<I>& call) const {
    if (call.n != n_ || call.type != data.settings.type) return other_matrix;
    if (call.solves && call.params[OZR_SOLVER_ITERATE] != 0) return OZR_SOLVER_NOT_OFFERED;
    // With the whole problem on rank 0 its solver sees the vectors itself, so only the forms in
    // ranges are checked here.
    if (call.nrhs == 0 || n_ == 0 || !in_ranges()) return OZR_SOLVER_SUCCESS;
    // In place is possible only where both b and x come in pieces. A rank without rows needs
    // neither, but if x goes everywhere even that rank must have one.
    const bool in_place = call.params[OZR_SOLVER_IN_PLACE], pieces = form() == OZR_CLUSTER_ALL_IN_RANGES;
    const bool gets_x = pieces ? !in_place && !rows().empty() : form() == OZR_CLUSTER_X_EVERYWHERE;
    const bool bad = (in_place && !pieces) || (gets_x && !call.x) || (!rows().empty() && !call.b);
    return bad ? int{no_vectors} : OZR_SOLVER_SUCCESS;
  }

  // New values may come without the pattern. On rank 0 the solver keeps it, in ranges each rank its own.
  bool keep_pattern(const Call<I>& call) {
    if (!in_ranges() || rows().empty()) return true;
    // ia has one item more than the rows, and the last ends the piece. From base 1, ia = 1, 3, 6
    // means two rows with 5 entries.
    const int64_t entries = call.ia[rows().count] - base_;
    if (!ia_.take(data, rows().count + 1) || !ja_.take(data, entries)) return false;
    std::copy_n(call.ia, ia_.size(), ia_.data());
    std::copy_n(call.ja, ja_.size(), ja_.data());
    return true;
  }

  int assemble(const Call<I>& call, Call<I>& whole, Matrix& matrix) {
    if (!in_ranges() || n_ == 0) return OZR_SOLVER_SUCCESS;
    // A caller who gives no ia means the pattern kept at the analysis, so ja is then taken from
    // there too.
    const I *const ia = call.ia ? call.ia : ia_.data(), *const ja = call.ia ? call.ja : ja_.data();
    const solver::UserPattern<I> piece{rows().count, block_size(), base_, false, ia, ja};
    // The order of the tests matters: a rank without rows may have null arrays, and ia is read
    // only after it was found valid. Values may be missing only if the piece has no entries.
    const bool sound = rows().empty() || (piece.valid(n_) && (call.values || ia[rows().count] == base_));
    if (const int error = agree(call, sound ? 0 : int{wrong_piece})) return error;
    const I n = n_, type = call.type, phase = call.factors ? OZR_SOLVER_FACTOR : OZR_SOLVER_ANALYSE;
    I error;
    threaded::assemble(threaded::AssembleArguments<I, real_t<T>>{.n = &n,
                                                                 .type = &type,
                                                                 .params = given_,
                                                                 .ia = ia,
                                                                 .ja = ja,
                                                                 .values = static_cast<const real_t<T>*>(call.values),
                                                                 .whole_ia = &matrix.ia.data,
                                                                 .whole_ja = &matrix.ja.data,
                                                                 .whole_values = &matrix.values.data,
                                                                 .phase = &phase,
                                                                 .comm = comm_handle(),
                                                                 .error = &error});
    if (error == OZR_SOLVER_BAD_INPUT && comm.root()) return call.refuse("some row is in no rank's range");
    // `whole` borrows the arrays from `matrix`, which must therefore live until lead has returned.
    whole.ia = matrix.ia.data;
    whole.ja = matrix.ja.data;
    whole.values = matrix.values.data;
    return error;
  }

  // Rank 0 runs the phase while the others serve it; all get its error and what it wrote to params.
  template <class Phase>
  int lead(const Call<I>& call, const Call<I>& whole, Phase phase) {
    Order order;
    // During the phase rank 0's kernel announces its steps, and the other ranks meet these
    // broadcasts in the loop below.
    I error = comm.root() ? phase() : 0;
    // On rank 0 `order` still says dismissed, so its one broadcast ends the loop on all ranks. It
    // is sent even if the phase failed; without it the others would wait forever.
    for (order.broadcast(comm); order.step != Order::dismissed; order.broadcast(comm)) kernel_->obey(order);
    // One word for the error and one for each entry of `written`. Only rank 0's values count, as
    // the broadcast replaces those of the others.
    I results[std::size(written) + 1] = {error};
    for (size_t k = 0; k < std::size(written); ++k) results[k + 1] = whole.params[written[k]];
    comm.broadcast(results, std::size(results));
    for (size_t k = 0; k < std::size(written); ++k) call.params[written[k]] = results[k + 1];
    return results[0];
  }

  // The base OnRanks is constructed before any member, so `comm` is ready here.
  const int32_t comm_handle_ = comm.number() - 1;
  I given_[OZR_SOLVER_WORDS];  // the params of the analysis
  solver::Array<I> ia_, ja_;   // of the rank's range
  int64_t n_ = 0, base_ = 1;
  const KernelRow<I, T>* row_ = nullptr;
  // Refers to `data` and `comm`, which belong to the bases and so are destroyed after it.
  KernelPointer<I, T> kernel_;
};

}  // namespace

template <class I, class T>
std::unique_ptr<solver::Handle<I>> make_handle(OwnedComm& comm) {
  // If this gives null, the constructor has not run and the communicator is still the caller's.
  return std::unique_ptr<solver::Handle<I>>(new ClusterSolver<I, T>(comm));
}

#define INSTANTIATE(I, T) template std::unique_ptr<solver::Handle<I>> make_handle<I, T>(OwnedComm&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::cluster
