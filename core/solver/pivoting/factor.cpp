// The numeric factorization: each front is assembled from B and its children, eliminated as far as it goes, and stored.
#include "common/road.h"
#include "core/solver/iterative/verdict.h"
#include "core/solver/pivoting/factors.h"
#include "core/solver/pivoting/front_lu.h"
#include "core/solver/progress.h"

namespace ozr::solver::pivoting {
namespace {

// What a front leaves to its parent, which frees it.
template <class I, class T>
struct Contribution {
  Array<T> values;  // rest_rows x rest_columns
  Array<I> places;  // the parent's row for each
};

// What a thread keeps from front to front.
template <class I, class T>
struct alignas(128) Workspace {
  Array<I> row_place, column_place;  // in the current front; -1 elsewhere
  Array<int64_t> row_list, column_list;
  Array<T> matrix, strip;
  int64_t matrix_size = 0, strip_size = 0;
  Pool memory;
  // Each thread counts for itself; factor() adds the counts up when the walk is over.
  int64_t replaced = 0, kept = 0;
  double largest = 0;

  // Takes the arrays at the thread's first front only. Later fronts rely on finding -1 in all
  // places, which eliminate_front() sees to.
  [[nodiscard]] bool take(int64_t order) {
    return row_place || (row_place.take(order, -1) && column_place.take(order, -1) && row_list.take(order) &&
                         column_list.take(order));
  }
};

// Grows by a quarter more than wanted: 1000 values take 1250. Callers must not expect old values
// to survive. After a failure the size is 0, so the next call can't mistake it for room.
template <class V>
[[nodiscard]] bool at_least(Array<V>& array, int64_t& size, int64_t wanted) {
  if (wanted <= size) return true;
  size = wanted + wanted / 4;  // growing often would cost fresh pages each time
  if (array.take(size)) return true;
  size = 0;
  return false;
}

// What all fronts of one factorization share. factors and contributions have an entry for each
// front, spaces one for each thread.
template <class I, class T>
struct Job {
  const Plan<I>& plan;
  const FactorCall<I, T>& call;
  double largest;      // of the values
  bool by_rows;        // see PivotRules
  double most_values;  // of a front
  FrontFactor<I, T>* factors;
  Contribution<I, T>* contributions;
  Workspace<I, T>* spaces;
};

template <class I, class T>
class FrontWork {
 public:
  FrontWork(const Job<I, T>& job, I f, Board& board)
      : job_(job),
        plan_(job.plan),
        f_(f),
        front_(plan_.fronts[f]),
        factor_(job.factors[f]),
        space_(job.spaces[board.owner()]),
        board_(board) {}

  int run() {
    if (!space_.take(plan_.order)) return OZR_SOLVER_NO_MEMORY;
    list_rows_and_columns();
    // Multiplied as doubles, since 70,000 rows by as many columns are 4.9e9 values, too many for a
    // 32-bit I. The places stay set on this return, which does no harm because the error ends the
    // whole run.
    if (double(factor_.rows) * factor_.columns > job_.most_values) {
      OZR_ROAD("solver.too_many_wait");
      return OZR_SOLVER_POOR_SOLUTION;
    }
    return eliminate_front() ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }

 private:
  bool eliminate_front() {
    const bool ready = take_matrix();
    if (ready) assemble();
    // The places hold for the order of assembly, so they are of use only until here. Undoing just
    // the listed ones costs the size of the front, not that of the matrix, and has to happen
    // without memory too.
    for (I i = 0; i < factor_.rows; ++i) space_.row_place[space_.row_list[i]] = -1;
    for (I j = 0; j < factor_.columns; ++j) space_.column_place[space_.column_list[j]] = -1;
    if (!ready) return false;
    // A Schur complement that is only handed out leaves its lists and no factors.
    if (is_schur() && !finish_schur()) return store_lists();
    find_pivots();
    return store();
  }

  bool is_schur() const { return plan_.schur_rows && f_ == plan_.front_count - 1; }

  template <class Body>
  void for_children(Body body) const {
    // Children with nothing left over are passed by. store() takes a contribution under the same
    // condition, so every block visited here has its values.
    for (I c = front_.first_child; c >= 0; c = plan_.fronts[c].sibling)
      if (const FrontFactor<I, T>& child = job_.factors[c]; child.rest_rows() > 0 && child.rest_columns() > 0)
        body(child, job_.contributions[c]);
  }
  // visit(row, column, place in B's values) for the entries that begin in this front.
  template <class Visit>
  void for_entries(Visit visit) const {
    const Graph<I>& b = job_.call.matrix;
    // An entry belongs to the earlier of the fronts of its row and its column. Own rows give the
    // entries whose column isn't in an earlier front; the plan's `below` lists give those of own
    // columns in later rows.
    for (const I own : plan_.own_rows(front_)) {
      for (I p = b.starts[own]; p < b.starts[own + 1]; ++p)
        if (plan_.front_of[b.entries[p]] >= f_) visit(own, b.entries[p], p);
      for (I p = plan_.below_start[own]; p < plan_.below_start[own + 1]; ++p)
        visit(plan_.below_row[p], own, plan_.below_place[p]);
    }
  }

  // body(first, end, rank) for runs of `count` rows or columns of about this length, on whatever threads are idle.
  template <class Body>
  void share(int64_t count, int64_t length, Body body) const {
    constexpr int64_t elements = 50'000;
    // About 50,000 values a run, but at least 8 columns. Columns of 999 values go in runs of 50,
    // so 120 of them make 0 to 49, 50 to 99 and 100 to 119. The + 1 avoids a division by zero.
    const int64_t run = std::max<int64_t>(elements / (length + 1), 8);
    if (count > 0)
      board_.share((count + run - 1) / run,
                   [&](int64_t i, int rank) { body(i * run, std::min(i * run + run, count), rank); });
  }

  // Places are given in the order of discovery, and that order matters: own rows and columns
  // first, then those the children delayed, then all others. Pivots can only come from the first
  // two groups, which are complete in this front.
  void list_rows_and_columns() {
    I rows = 0, columns = 0;
    const auto add_row = [&](I i) {
      // The first mention gives a row the next place; further ones change nothing, so children and
      // entries may overlap freely.
      if (space_.row_place[i] < 0) space_.row_list[space_.row_place[i] = rows++] = i;
    };
    const auto add_column = [&](I j) {
      if (space_.column_place[j] < 0) space_.column_list[space_.column_place[j] = columns++] = j;
    };
    for (const I own : plan_.own_rows(front_)) add_row(own), add_column(own);
    for_children([&](const FrontFactor<I, T>& child, auto&) {
      std::for_each_n(child.row_list + child.pivots, child.delayed, add_row);
      std::for_each_n(child.column_list + child.pivots, child.delayed, add_column);
    });
    // Taken before the remaining rows are listed: it marks the end of the part where pivots may be
    // sought.
    summed_ = rows;
    for_children([&](const FrontFactor<I, T>& child, auto&) {
      // The delayed ones come by again here and keep the places they have.
      std::for_each_n(child.row_list + child.pivots, child.rest_rows(), add_row);
      std::for_each_n(child.column_list + child.pivots, child.rest_columns(), add_column);
    });
    for_entries([&](I i, I j, I) { add_row(i), add_column(j); });
    factor_.rows = rows;
    factor_.columns = columns;
  }

  bool take_matrix() {
    const int64_t rows = factor_.rows, columns = factor_.columns;
    if (!at_least(space_.matrix, space_.matrix_size, rows * columns) ||
        !at_least(space_.strip, space_.strip_size, front_work_size(rows, columns, job_.by_rows)))
      return false;
    matrix_ = {rows, columns, summed_, space_.matrix.data(), space_.row_list.data(), space_.column_list.data()};
    return true;
  }

  void assemble() {
    for_children([&](const FrontFactor<I, T>& child, Contribution<I, T>& block) {
      // The places of a child's rows are looked up once, ahead of the loop over columns that uses
      // them for each column.
      for (I i = 0; i < child.rest_rows(); ++i) block.places[i] = space_.row_place[child.row_list[child.pivots + i]];
    });
    share(matrix_.columns, matrix_.rows, [&](int64_t first, int64_t end, int) {
      std::fill_n(matrix_.column(first), (end - first) * matrix_.rows, T(0));
      // Each run goes through all children but adds only to columns of its own range. So no two
      // threads write the same column, and none needs a lock.
      for_children([&](const FrontFactor<I, T>& child, const Contribution<I, T>& block) {
        const int64_t rows = child.rest_rows(), columns = child.rest_columns();
        for (int64_t j = 0; j < columns; ++j) {
          const int64_t place = space_.column_place[child.column_list[child.pivots + j]];
          if (place < first || place >= end) continue;
          const T* const from = &block.values[j * rows];
          T* const to = matrix_.column(place);
          for (int64_t i = 0; i < rows; ++i) to[block.places[i]] += from[i];
        }
      });
    });
    // Frees the children's blocks as soon as they have been added, before the elimination and the
    // storing take more memory.
    for_children([](auto&, Contribution<I, T>& block) { block = {}; });
    // Comes after the zeros and the children, and adds, because a child may have left something in
    // the same place.
    for_entries(
        [&](I i, I j, I p) { matrix_.column(space_.column_place[j])[space_.row_place[i]] += job_.call.values[p]; });
  }

  // Hands it out, in the analysis's order of elimination. False if that is all.
  bool finish_schur() {
    const int64_t size = plan_.schur_rows;
    if (T* const schur = job_.call.schur)
      share(size, size, [&](int64_t first, int64_t end, int) {
        for (int64_t i = first; i < end; ++i)
          for (int64_t j = 0; j < size; ++j)
            schur[plan_.schur_place[space_.row_list[i]] * size + plan_.schur_place[space_.column_list[j]]] =
                matrix_.column(j)[i];
      });
    // Counting all rows as pivots leaves no rest, though no values are stored for them.
    if (!job_.call.factor_schur) factor_.pivots = factor_.rows;
    return job_.call.factor_schur;
  }

  void find_pivots() {
    const FoundPivots found =
        eliminate(matrix_, rules_for<T>(job_.largest, front_.closed, job_.by_rows), space_.strip.data(), board_);
    factor_.pivots = found.count;
    // Rows that found no pivot go to the parent, which lists them among its own candidates. Of 10
    // summed rows with 8 pivots, 2 are delayed.
    factor_.delayed = summed_ - found.count;
    space_.replaced += found.replaced;
    space_.kept += found.kept;
  }

  // After an elimination the lists are in the order of the pivots, so they have to be copied after
  // it and not before.
  bool store_lists() {
    if (!space_.memory.take(factor_.row_list, factor_.rows) ||
        !space_.memory.take(factor_.column_list, factor_.columns))
      return false;
    std::copy_n(space_.row_list.data(), factor_.rows, factor_.row_list);
    std::copy_n(space_.column_list.data(), factor_.columns, factor_.column_list);
    return true;
  }

  // Cuts the front in three: l with the pivot columns in full height, u with the pivot rows beyond
  // them, and the rest for the parent. For 5 rows, 6 columns and 2 pivots these are 5 x 2, 2 x 4
  // and 3 x 4 values.
  bool store() {
    const int64_t pivots = factor_.pivots, rows = factor_.rest_rows(), columns = factor_.rest_columns();
    Contribution<I, T>& block = job_.contributions[f_];
    if (!store_lists() || !space_.memory.take(factor_.l, factor_.rows * pivots) ||
        !space_.memory.take(factor_.u, columns * pivots))
      return false;
    // The rest gets arrays of its own, since the parent frees it while the factors in the pool
    // stay.
    if (rows > 0 && columns > 0 && (!block.values.take(rows * columns) || !block.places.take(rows))) return false;
    share(matrix_.columns, matrix_.rows, [&](int64_t first, int64_t end, int rank) {
      double& largest = job_.spaces[rank].largest;
      // A run may straddle the last pivot: with 20 pivots, columns 0 to 49 put 20 into l and 30
      // into u and the rest. For a run beyond the pivots this is zero or less.
      if (const int64_t mine = std::min(end, pivots) - first; mine > 0) {
        T* const to = factor_.l + first * factor_.rows;
        std::copy_n(matrix_.column(first), mine * factor_.rows, to);
        largest = std::max<double>(largest, largest_of(mine * factor_.rows, to));
      }
      for (int64_t j = std::max(first, pivots); j < end; ++j) {
        const T* const from = matrix_.column(j);
        // u is turned to lie by rows, `columns` values for each pivot, while the front lies by
        // columns.
        for (int64_t i = 0; i < pivots; ++i) factor_.u[i * columns + j - pivots] = from[i];
        largest = std::max<double>(largest, largest_of(pivots, from));
        if (rows > 0) std::copy_n(from + pivots, rows, &block.values[(j - pivots) * rows]);
      }
    });
    return true;
  }

  const Job<I, T>& job_;
  const Plan<I>& plan_;
  const I f_;
  const Front<I>& front_;
  FrontFactor<I, T>& factor_;
  Workspace<I, T>& space_;
  Board& board_;
  int64_t summed_ = 0;
  FrontMatrix<T> matrix_;
};

template <class I, class T>
int factor(const Plan<I>& plan, const FactorCall<I, T>& call, bool by_rows, Factors<I, T>& factors,
           PivotCounts& counts) {
  // Factors of an earlier run go first, so that the two never need memory at once. A failure
  // therefore leaves no old factors to fall back on.
  factors.memory.release();
  const Objects<Workspace<I, T>> spaces(call.threads);
  const Objects<Contribution<I, T>> contributions(plan.front_count);
  if (!spaces || !contributions || !factors.fronts.take(plan.front_count, {})) return OZR_SOLVER_NO_MEMORY;
  for (int64_t rank = 0; rank < call.threads; ++rank)
    spaces[rank].memory.expect(plan.factor_values / call.threads * sizeof(T));

  const double largest = largest_of(call.matrix.size(), call.values);
  constexpr double least_limit = 4e6;
  // With gives_up, a front may have 16 times the values planned for all factors, but never less
  // than 4 million: a plan of 1e6 allows 16e6, one of 1e5 allows 4e6. Beyond that, too many pivots
  // were delayed.
  const double most_values = call.gives_up ? std::max(least_limit, 16 * plan.factor_values) : INFINITY;
  // A matrix of zeros counts as one with largest value 1, as the growth is divided by it.
  const Job<I, T> job{
      plan,         call, largest > 0 ? largest : 1, by_rows, most_values, factors.fronts.data(), contributions.data(),
      spaces.data()};
  Progress progress(plan.order, call.prints);
  std::atomic<int> error{OZR_SOLVER_SUCCESS};
  const auto visit = [&](I f, Board& board) {
    // After an error the remaining fronts are still visited but do nothing.
    if (error) return;
    if (const int failed = FrontWork<I, T>(job, f, board).run()) error = failed;
    progress.add(plan.fronts[f].count);
    // Only the thread of rank 0 reports, and a nonzero answer stops the run.
    if (board.owner() == 0 && progress.report()) error = OZR_SOLVER_STOPPED;
  };
  if (!walk_up(plan.tree, call.threads, visit, [&](int rank) { spaces[rank].matrix = {}; }))
    error = OZR_SOLVER_NO_MEMORY;
  if (!error && progress.report_end()) error = OZR_SOLVER_STOPPED;
  progress.finish(!error);
  if (error) return error;

  counts = {};
  for (int64_t rank = 0; rank < call.threads; ++rank) {
    Workspace<I, T>& space = spaces[rank];
    // The factors point into the threads' pools, which must outlive the workspaces.
    factors.memory.adopt(space.memory);
    counts.replaced += space.replaced;
    counts.kept += space.kept;
    counts.growth = std::max(counts.growth, space.largest / job.largest);
  }
  for (int64_t f = 0; f < plan.front_count; ++f) {
    const FrontFactor<I, T>& front = factors.fronts[f];
    // l and u together: 2 pivots in a front of 5 x 6 give 2 * (5 + 6 - 2) = 18 values.
    counts.values += int64_t{front.pivots} * (front.rows + front.columns - front.pivots);
  }
  return number(plan, call.threads, factors) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

}  // namespace

// Tries the usual pivot rule first and the one by rows only if values grew too much. The second
// result stays if it replaced no more pivots than the first.
template <class I, class T>
int factor(const Plan<I>& plan, const FactorCall<I, T>& call, Factors<I, T>& factors, PivotCounts& counts) {
  int error = factor(plan, call, false, factors, counts);
  if (error || !Verdict<real_t<T>>::grew_too_much(counts.growth)) return error;
  // Saved because the next run overwrites the counts.
  const int64_t replaced = counts.replaced;
  error = factor(plan, call, true, factors, counts);
  // Before marked rows all pivots must be found, and by this measure there may be none, or too few.
  const bool serves = error ? error != OZR_SOLVER_POOR_SOLUTION : counts.replaced <= replaced;
  // The second run has released the first factors, so going back means computing them again.
  // Errors other than a poor solution, such as missing memory or a stop, are returned as they are.
  return serves ? error : factor(plan, call, false, factors, counts);
}

#define INSTANTIATE(I, T) template int factor(const Plan<I>&, const FactorCall<I, T>&, Factors<I, T>&, PivotCounts&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
