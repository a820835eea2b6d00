// Solves with a factor in memory. One right side goes to the dispatcher, which does it all, or to the driver for the
// tree; many go to the driver that shares columns. Around these two the rows are gathered and scattered here.
#include <algorithm>

#include "common/work.h"
#include "core/solver/engines/in_core.h"
#include "core/solver/threaded/permute.h"
#include "core/solver/threaded/solve.h"

namespace ozr::solver {
namespace {

namespace word = threaded::solve_word;
namespace option = threaded::solve_option;

// Solves with the factor for one call. run first chooses a driver. The dispatcher takes b and x as
// they are, with the permutation. The other two work in place on x, so gather first copies b into
// x in the order of the factor, and scatter afterwards brings x back to the order of B with the
// help of work_. The numbers that the drivers take by address are kept as members. perm_ and
// stage_ may change on the way, so an object is good for a single run.
template <class I, class T>
class InCoreSolve {
  using R = real_t<T>;

 public:
  InCoreSolve(const SolverData<I>& data, const SolveCall<T>& call) : data_(data), call_(call) {}

  // False without memory.
  bool run() {
    // Both arrays are taken by member initializers, which can't return a failure, so it is noticed
    // here.
    if (!work_ || !marks_) return false;
    if (nrhs_ == 1 && !takes_tree()) return dispatch();
    // Has to come before gather: with block storage perm_ still counts blocks, while gather and
    // scatter move scalar rows.
    if (!expand_permutation()) return false;
    gather();
    // After a failure x is not scattered and stays in the order of the factor, so its contents are
    // of no use to the caller.
    if (!(nrhs_ == 1 ? solve_tree() : solve_columns())) return false;
    scatter();
    return true;
  }

 private:
  // A whole solve runs through the marked supernodes like the others. The separate stages have to
  // treat the complement apart.
  bool stops_at_schur() const { return data_.settings.schur && call_.stage != Stage::all; }

  // The dispatcher has only one thread for complex values, or for fewer threads than domains.
  bool takes_tree() const {
    if (data_.settings.partial || stops_at_schur()) return false;
    if (data_.settings.engine == OZR_SOLVER_ENGINE_TREE) return true;
    if (data_.order < threaded::least_order_for_solve_threads) return false;
    // With 8 domains and real values, 4 threads go to the tree driver, while 1 thread or 8 go to
    // the dispatcher.
    return is_complex<T> || (threads_ > 1 && threads_ < data_.domains);
  }

  template <class Arguments>
  Arguments with_factor(Arguments a) const {
    threaded::give_factor(data_.template view<T>(), a);
    return a;
  }

  // What the two drivers that work in place have in common.
  template <class Arguments>
  Arguments in_place(Arguments a) {
    a.block_size = &data_.block_size;
    a.n = &data_.block_count;
    a.work_rows = &work_rows_;
    a.supernodes = &data_.supernode_count;
    a.x = call_.x;
    a.diagonal_pivots = &diagonal_pivots_;
    a.factor_kind = &factor_kind_;
    a.unsymmetric = &unsymmetric_;
    a.symmetry = &symmetry_;
    a.stage = &stage_;
    a.op = &op_;
    a.status = &status_;
    return with_factor(a);
  }

  bool dispatch() {
    // Zeroed, so that word::failed is clear unless the dispatcher sets it.
    int64_t control[word::count] = {}, options[option::count] = {};
    control[word::n] = data_.block_count;
    control[word::real] = !is_complex<T>;
    control[word::type] = type_;
    control[word::threads] = threads_;
    control[word::work_rows] = work_rows_;
    control[word::supernodes] = data_.supernode_count;
    control[word::pivoting] = !diagonal_pivots_;
    control[word::stage] = stage_;
    control[word::domains] = data_.domains;
    control[word::op] = op_;
    control[word::schur] = stops_at_schur();
    control[word::schur_rows] = data_.marked;
    control[word::block_size] = data_.block_size;
    control[word::varying_blocks] = varying_;
    options[option::partial] = data_.settings.partial;
    options[option::marked] = data_.settings.partial ? data_.marked : 0;

    const WorkArray<I> input_blocks(varying_ ? data_.block_count + 1 : -1);
    if (varying_ && !input_blocks) return false;
    // The record keeps these as 64-bit numbers and the dispatcher takes them as I. The entry past
    // the last block marks its end.
    if (varying_) std::copy_n(data_.vbsr_input_block_first.data(), data_.block_count + 1, input_blocks.data());
    threaded::dispatch_solve(
        with_factor(threaded::SolveArguments<I, R>{.nrhs = &nrhs_,
                                                   .x = reinterpret_cast<R*>(call_.x),
                                                   .b = reinterpret_cast<R*>(const_cast<T*>(call_.b)),
                                                   .perm = perm_,
                                                   .column_supernode = data_.column_supernode.data(),
                                                   .control = control,
                                                   .options = options,
                                                   .work = reinterpret_cast<R*>(work_.data()),
                                                   .tree = data_.tree_words.data(),
                                                   .marks = marks_.data(),
                                                   .input_block_first = input_blocks.data()}));
    return !control[word::failed];
  }

  bool solve_tree() {
    marks_[0] = 0;
    const auto arguments = in_place(threaded::SolveTreeArguments<I, T>{
        .domains = &data_.domains, .tree = data_.tree_words.data(), .marks = marks_.data()});
    if (varying_) threaded::solve_tree_vbsr(arguments);
    else threaded::solve_tree(arguments);
    return status_ == 0;
  }

  bool solve_columns() {
    // The driver counts supernodes from 1. If 3 of 10 are marked, first_marked is 7 + 1 = 8;
    // without marks it is 11, one past the last.
    const I first_marked = static_cast<I>(data_.first_marked_supernode() + 1);
    const I options[] = {0, static_cast<I>(data_.settings.partial)}, with_diagonal = stops_at_schur();
    I first = data_.settings.partial ? first_marked : 1, last = data_.supernode_count;
    // The complement is solved as a whole on the marked rows, so the driver is told to run all
    // stages, but over supernodes 8 to 10 in the example above.
    if (stops_at_schur() && call_.stage == Stage::diagonal) {
      first = first_marked;
      stage_ = static_cast<I>(Stage::all);
    } else if (stops_at_schur()) {
      // Forward and backward stop short of the complement, at supernode 7 in that example.
      // with_diagonal has the forward stage solve with D as well.
      last = first_marked - 1;
    }
    const auto arguments = in_place(threaded::SolveColumnsArguments<I, T>{.threads = &threads_,
                                                                          .nrhs = &nrhs_,
                                                                          .first_supernode = &first,
                                                                          .last_supernode = &last,
                                                                          .options = options,
                                                                          .diagonal_with_forward = &with_diagonal});
    if (varying_) threaded::solve_columns_vbsr(arguments);
    else threaded::solve_columns(arguments);
    return status_ == 0;
  }

  // Turns the permutation of blocks into one of scalar rows: with blocks of 2 rows the order 2, 1
  // becomes 3, 4, 1, 2. perm_ then points into expanded_, which is a member so that it lives until
  // scatter is done.
  bool expand_permutation() {
    if (data_.storage == Storage::scalar) return true;
    expanded_ = WorkArray<I>(data_.order);
    if (!expanded_) return false;
    threaded::expand_blocks(data_.block_count, perm_, data_.block_size,
                            varying_ ? data_.vbsr_input_block_first.data() : nullptr, expanded_.data());
    perm_ = expanded_.data();
    return true;
  }

  // Leaves b as it is and writes the permuted right sides to x. Scaling is off, since B comes to
  // the engines already scaled.
  void gather() const {
    const threaded::GatherArguments<I, T> arguments{.threads = &threads_,
                                                    .n = &rows_,
                                                    .type = &type_,
                                                    .nrhs = &nrhs_,
                                                    .x = call_.x,
                                                    .b = call_.b,
                                                    .perm = perm_,
                                                    .scaling = &zero,
                                                    .divide = &zero,
                                                    .first_row = &one,
                                                    .transpose = &op_};
    if (nrhs_ == 1) threaded::gather_by_rows(arguments);
    else threaded::gather_by_columns(arguments);
  }

  void scatter() const {
    I threads = threads_;
    const threaded::ScatterArguments<I, T> arguments{.into_b = &zero,
                                                     .threads = &threads,
                                                     .n = &rows_,
                                                     .type = &type_,
                                                     .nrhs = &nrhs_,
                                                     .x = call_.x,
                                                     .work = work_.data(),
                                                     .perm = perm_,
                                                     .most_threads = &nrhs_,
                                                     .scaling = &zero,
                                                     .divide = &zero,
                                                     .first_row = &one,
                                                     .transpose = &op_};
    if (nrhs_ == 1) threaded::scatter_by_rows(arguments);
    else threaded::scatter_by_columns(arguments);
  }

  static constexpr I zero = 0, one = 1;
  const SolverData<I>& data_;
  const SolveCall<T>& call_;
  // Members are set in the order of their declaration, so method_, threads_ and nrhs_ have to stay
  // above those computed from them.
  const Method method_ = data_.method();
  const bool varying_ = data_.storage == Storage::vbsr;

  // The drivers take every number by address.
  const I rows_ = static_cast<I>(data_.order), nrhs_ = static_cast<I>(call_.nrhs);
  const I type_ = static_cast<I>(data_.settings.type), op_ = static_cast<I>(call_.op);
  const I threads_ = data_.nthreads;
  // tallest counts scalars, but the drivers want blocks: 96 rows with block_size 4 give 24. With
  // blocks of varying size block_size is 1, and it stays 96.
  const I work_rows_ = static_cast<I>(data_.tallest / data_.block_size);
  const I diagonal_pivots_ = method_.kind == Kind::diagonal, unsymmetric_ = method_.has_u();
  const I factor_kind_ = method_.kind == Kind::cholesky ? 0 : 2, symmetry_ = method_.hermitian ? -1 : 1;
  // Not const: solve_columns may change the stage, and the drivers report through the status.
  I stage_ = static_cast<I>(call_.stage), status_ = 0;

  const I* perm_ = data_.new_to_old.data();
  WorkArray<I> expanded_;
  // One column for each thread that can have a right side of its own: 1000 rows, 8 threads and 3
  // right sides take 3000 values. order has 64 bits, and so has the product.
  const WorkArray<T> work_{data_.order * std::min(threads_, nrhs_)};
  const WorkArray<I> marks_{data_.supernode_count + 1};
};

}  // namespace

template <class I, class T>
int solve_in_core(SolverData<I>& data, const SolveCall<T>& call) {
  return InCoreSolve<I, T>(data, call).run() ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

#define INSTANTIATE(I, T) template int solve_in_core(SolverData<I>&, const SolveCall<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
