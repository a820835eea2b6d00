// A whole solve in one call: gathers the right sides, sweeps, and scatters the solution.
#include <algorithm>

#include "common/road.h"
#include "common/work.h"
#include "core/solver/threaded/permute.h"
#include "core/solver/threaded/solve.h"
#include "solver/solve/stages.h"

namespace ozr::solver {
namespace {

using threaded::SolveArguments;
namespace word = threaded::solve_word;
namespace option = threaded::solve_option;

// The permutation of scalar rows from one of n blocks. `block_first` gives the caller's blocks if their sizes vary.
template <class I, class Row>
void expand_blocks(I n, const I* perm, I block_size, const Row* block_first, I* rows) {
  for (I i = 0; i < n; ++i) {
    const I block = perm[i] - 1;
    // Numbers in perm and in the block starts count from one. With blocks of 3, an entry 2 is
    // block 1 here and yields rows 4, 5 and 6; with starts 1, 3, 6 it yields rows 3, 4 and 5.
    const Row first = block_first ? block_first[block] : block * block_size + 1;
    const Row end = block_first ? block_first[block + 1] : first + block_size;
    for (Row row = first; row < end; ++row) *rows++ = static_cast<I>(row);
  }
}

// The state of one call. The initializers read the control words, choose_ranges() then settles
// which supernodes and rows take part, and gather(), sweep() and scatter() work on x_ in that
// order. Only a reference to the arguments is kept, so they must outlive the object.
template <class I, class T>
class Dispatch {
  using R = real_t<T>;

 public:
  explicit Dispatch(const SolveArguments<I, R>& a) : a_(a) {}

  // False without memory.
  bool run() {
    // Comes first, as a failure here leaves the caller's arrays untouched.
    if (!expand_permutation()) return false;
    choose_ranges();
    a_.marks[0] = at(word::one_thread) == 1 || at(word::no_tree) == 1;
    // Must follow choose_ranges(), which may reset partial_ to 0.
    a_.marks[1] = partial_;
    gather();
    // The scatter runs whatever the sweep returned, so the result is held until after it.
    const bool swept = sweep();
    scatter();
    return swept;
  }

 private:
  I at(int word) const { return static_cast<I>(a_.control[word]); }

  bool expand_permutation() {
    // Blocks of one row each make perm a permutation of scalar rows already.
    if (!varying_ && block_size_ <= 1) return true;
    expanded_ = WorkArray<I>(rows_);
    if (!expanded_) return false;
    // perm names blocks of the caller, so their starts are needed in the caller's order;
    // block_first follows the factor.
    expand_blocks(n_, a_.perm, block_size_, varying_ ? a_.input_block_first : nullptr, expanded_.data());
    perm_ = expanded_.data();
    return true;
  }

  // The supernode in which the last so many scalar rows begin.
  int64_t supernode_of_last(int64_t rows) const {
    // One past the last supernode, so that none counts as marked.
    if (rows <= 0) return count_;
    const int64_t row = rows_ - rows;
    // Finds the block that holds a row. With starts 1, 4, 6 and 8 rows in all, the last 4 begin at
    // row 4 from zero; the search for 5 stops at the start 6, which gives block 1.
    const int64_t block = varying_ ? std::upper_bound(a_.block_first, a_.block_first + n_, row + 1) - a_.block_first - 1
                                   : row / block_size_;
    return a_.column_supernode[block] - 1;
  }

  void choose_ranges() {
    const int64_t marked = a_.options[option::marked], schur_rows = at(word::schur) ? at(word::schur_rows) : 0;
    // Without marked rows there is nothing to restrict, and the solve is a full one.
    if (marked <= 0) partial_ = 0;
    // A partial solve takes its border from the marked rows, and only otherwise does the Schur
    // block set it.
    stages_ = stages_of(stage_, partial_, schur_rows > 0, supernode_of_last(partial_ ? marked : schur_rows), count_);
    if (partial_) {
      // Counted from one: 3 marked rows of 10 begin at row 8.
      const I first_row = static_cast<I>(rows_ - marked + 1);
      // Rows of b before the marked ones need not be read, as gather() sets them to zero. A
      // backward stage starts from an intermediate vector, so with only b marked it still takes
      // all rows.
      if (partial_ == OZR_SOLVER_MARKED_B_AND_X || (partial_ == OZR_SOLVER_MARKED_B && stage_ != Stage::backward))
        first_gathered_ = first_row;
      if (partial_ == OZR_SOLVER_MARKED_B_AND_X || partial_ == OZR_SOLVER_MARKED_X) first_scattered_ = first_row;
    }
  }

  // Between the stages, only vectors of the types with a diagonal stage are kept in the caller's scale.
  I scaling(bool between_stages) const {
    // Other types get 0 between the stages, which makes the permutations skip Q as well as the
    // scales.
    const bool keeps = is_complex<T> ? !is_definite(type_) && !is_general(type_) : type_ == OZR_SOLVER_REAL_SYMMETRIC;
    return between_stages && !keeps ? 0 : at(word::scaling);
  }

  void gather() const {
    const I divide = stage_ == Stage::backward, scaled = scaling(divide);
    const threaded::GatherArguments<I, T> arguments{.threads = &threads_,
                                                    .n = &rows_,
                                                    .type = &type_,
                                                    .nrhs = a_.nrhs,
                                                    .x = x_,
                                                    .b = reinterpret_cast<T*>(a_.b),
                                                    .perm = perm_,
                                                    .q = a_.q,
                                                    .scales = a_.scales,
                                                    .scaling = &scaled,
                                                    .divide = &divide,
                                                    .first_row = &first_gathered_,
                                                    .transpose = &op_};
    if (nrhs_ == 1) threaded::gather_by_rows(arguments);
    else threaded::gather_by_columns(arguments);
    // The sweep works on whole columns, so the rows that were not gathered must hold zeros. With a
    // first row of 8 these are the first 7 of each column.
    for (int64_t c = 0; c < nrhs_; ++c) std::fill_n(x_ + c * rows_, first_gathered_ - 1, T(0));
  }

  void scatter() const {
    // Each stage undoes the scaling of the one before. With a scale of 2, a forward value 6 is
    // stored as 3, and the gather of the diagonal stage doubles it to 6. That stage's scatter
    // multiplies, and the backward gather divides again.
    const I divide = stage_ == Stage::forward, scaled = scaling(divide), into_b = at(word::into_b);
    // A copy, because the scatter by columns writes its reduced thread count back through the
    // pointer.
    I threads = threads_;
    const threaded::ScatterArguments<I, T> arguments{.into_b = &into_b,
                                                     .threads = &threads,
                                                     .n = &rows_,
                                                     .type = &type_,
                                                     .nrhs = a_.nrhs,
                                                     .x = x_,
                                                     .b = reinterpret_cast<T*>(a_.b),
                                                     .work = reinterpret_cast<T*>(a_.work),
                                                     .perm = perm_,
                                                     .scales = a_.scales,
                                                     .q = a_.q,
                                                     .most_threads = a_.nrhs,
                                                     .scaling = &scaled,
                                                     .divide = &divide,
                                                     .first_row = &first_scattered_,
                                                     .transpose = &op_};
    if (nrhs_ == 1 || is_complex<T>) threaded::scatter_by_rows(arguments);
    else threaded::scatter_by_columns(arguments);
  }

  bool has_factor() const {
    if (is_complex<T>)
      return is_hermitian(type_) || type_ == OZR_SOLVER_COMPLEX_SYMMETRIC || type_ == OZR_SOLVER_COMPLEX_GENERAL;
    return type_ == OZR_SOLVER_REAL_DEFINITE || type_ == OZR_SOLVER_REAL_SYMMETRIC || type_ == OZR_SOLVER_REAL_GENERAL;
  }

  bool takes_tree() const {
    if (is_complex<T> || nrhs_ != 1 || threads_ <= 1 || threads_ < at(word::domains)) return false;
    if (at(word::schur) || partial_ || a_.options[option::marked] || at(word::no_tree) == 1) return false;
    // A table that begins like this describes a single domain, for 5 supernodes 1, 4, 5, 5, and is
    // left to the sweep by columns.
    const I count = at(word::supernodes), one_domain[] = {1, static_cast<I>(count - 1), count, count};
    return !std::equal(one_domain, one_domain + 4, a_.tree);
  }

  bool sweep() const {
    // For the remaining types the call only permutes and scales.
    if (!has_factor()) return true;
    const Method method = method_of(type_, at(word::pivoting) == 0 || at(word::pivoting) == 2);
    const SolveJob<I, T> job{factor_among<T, I>(a_, at(word::supernodes), block_size_, varying_, method.has_u()),
                             method,
                             op_of(op_),
                             stages_.steps,
                             block_size_ * a_.control[word::work_rows],
                             {x_, nrhs_, rows_}};
    if (takes_tree()) {
      OZR_ROAD("solver.solve.tl");
      // No range of supernodes is passed on, which is why takes_tree() turns away Schur and
      // partial solves.
      return sweep_by_tree(job, SolveTree<I>{{a_.tree, std::max<I>(1, at(word::domains))}}, threads_);
    }
    OZR_ROAD("solver.solve.ll");
    // One thread sweeps here, however many threads_ allows for the permutations.
    return sweep_by_columns(job, stages_.supernodes, partial_, 1);
  }

  const SolveArguments<I, R>& a_;
  T* const x_ = reinterpret_cast<T*>(a_.x);
  // The initializers below use members declared above them, so the order of declaration matters.
  const I n_ = at(word::n), nrhs_ = *a_.nrhs, type_ = at(word::type), op_ = at(word::op);
  const I block_size_ = at(word::block_size);
  const bool varying_ = at(word::varying_blocks) == 1;
  // The entry after the last block start is one past the last row: starts 1, 4, 6, 9 mean 8 rows.
  const I rows_ = static_cast<I>(varying_ ? a_.block_first[n_] - 1 : n_ * block_size_);
  const I threads_ =
      n_ < threaded::least_order_for_solve_threads || (at(word::one_thread) && nrhs_ == 1) ? 1 : at(word::threads);
  I partial_ = static_cast<I>(std::max<int64_t>(0, a_.options[option::partial]));

  const I* perm_ = a_.perm;  // of scalar rows
  WorkArray<I> expanded_;
  const Stage stage_ = static_cast<Stage>(at(word::stage));
  const int64_t count_ = at(word::supernodes);
  Stages stages_;
  I first_gathered_ = 1, first_scattered_ = 1;
};

template <class I, class R>
void dispatch(const SolveArguments<I, R>& a) {
  const bool real = static_cast<I>(a.control[word::real]) == 1;
  const bool solved = real ? Dispatch<I, R>(a).run() : Dispatch<I, std::complex<R>>(a).run();
  // On success error keeps its earlier value, while failed is written either way.
  if (!solved) a.control[word::error] = -1;
  a.control[word::failed] = !solved;
}

}  // namespace

#define EXPORT(b, I, R) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##sssslv_thr_quorbex, dispatch, SolveArguments, OZR_QBX_SOLVE, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
