// A matrix that falls into irreducible blocks: only these are factored. A solve takes them one after the other, with
// the entries between them as they stand in B.
#include "common/work.h"
#include "core/solver/pivoting/front_lu.h"
#include "core/solver/pivoting/sweeps.h"

namespace ozr::solver::pivoting {
namespace {

// Solves with a matrix in irreducible blocks without factoring what lies between them. Blocks of
// several rows are gathered in one inner matrix, which gets a common plan and factorization; each
// block of one row needs only its diagonal value as pivot. A solve copies b to x and walks the
// blocks in place: it takes the entries between blocks from B's own values, and sweeps over just
// the fronts of the current block or divides by its pivot. solve() therefore needs a factor() that
// succeeded, and B's values unchanged since.
template <class I, class T>
class Blockwise : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>&) override {
    // plan() takes single_pivots_ last, so that array stands for a finished plan. Later calls keep
    // the plan and bring in new values only; after a failure the next call plans afresh.
    if (!single_pivots_ && !plan()) return OZR_SOLVER_NO_MEMORY;
    PivotCounts& counts = data_.factor->counts = {};
    if (blocks_.inner) {
      const SolverData<I>& inner = *blocks_.inner;
      for (int64_t p = 0; p < inner.ja.size(); ++p) inner_values_[p] = values()[blocks_.inner_place[p]];
      const int error = pivoting::factor<I, T>(plan_,
                                               {.matrix = {inner.order, inner.ia.data(), inner.ja.data()},
                                                .values = inner_values_.data(),
                                                .threads = threads_for_work(data_, plan_.work),
                                                .prints = data_.message_level != 0},
                                               factors_, counts);
      if (error) return error;
    }
    // Comes after the inner factorization, which sets the counts anew; the single pivots are added
    // to them.
    find_single_pivots(counts);
    return OZR_SOLVER_SUCCESS;
  }

  // All of it belongs to the forward stage.
  int solve(const SolveCall<T>& call) override {
    // The copy is made in every stage, so a stage other than forward passes its b on as x.
    std::copy_n(call.b, data_.order * call.nrhs, call.x);
    return !runs(call.stage, Stage::forward) || solve_in_place(call) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }

 private:
  using Engine<I, T>::data_;

  const T* values() const { return data_.factor->values.template as<T>(); }

  bool plan() {
    plan_ = {};
    if (blocks_.inner) {
      if (!make_plan<I>(*blocks_.inner, plan_) || !inner_values_.take(blocks_.inner->ja.size()) ||
          !fronts_of_.take(blocks_.count(), {}))
        return false;
      // Blocks of one row keep an empty range, as solve_block() never asks for theirs.
      for (int64_t b = 0; b < blocks_.count(); ++b)
        if (blocks_.rows_of(b).size() > 1) fronts_of_[b] = fronts_of_rows(blocks_.rows_of(b));
    }
    return single_pivots_.take(data_.order);
  }
  // The fronts of a block follow each other.
  Range fronts_of_rows(std::span<const I> rows) const {
    // Starts with an empty range turned inside out, so the first row sets both ends. Rows in
    // fronts 4, 5 and 4 give first 4 and length 2.
    int64_t first = plan_.front_count, end = 0;
    for (const I row : rows) {
      const int64_t front = plan_.front_of[blocks_.inner_row[row]];
      first = std::min(first, front);
      end = std::max(end, front + 1);
    }
    return {first, end - first};
  }

  void find_single_pivots(PivotCounts& counts) const {
    const PivotRules rules = rules_for<T>(largest_of(data_.ja.size(), values()), true);
    for (I row = 0; row < data_.order; ++row) {
      // A row with a place in the inner matrix has got its pivot there.
      if (blocks_.inner_row[row] >= 0) continue;
      // The search needs ascending columns in each row and a stored diagonal entry. The end is
      // formed from &ja[0] because it may lie one past the array.
      const I place = std::lower_bound(&data_.ja[data_.ia[row]], &data_.ja[0] + data_.ia[row + 1], row) - &data_.ja[0];
      const T pivot = values()[place];
      single_pivots_[row] = pivot == T(0) ? T(rules.instead) : pivot;
      // A pivot at or below the limit counts as replaced. One that isn't zero is used as it is and
      // counts as kept too; only a zero gives way to rules.instead.
      if (largest_of(1, &pivot) > rules.doubtful) continue;
      ++counts.replaced;
      counts.kept += pivot != T(0);
    }
  }

  // Right sides go in batches of a fixed size, so that the results don't depend on the threads.
  bool solve_in_place(const SolveCall<T>& call) const {
    constexpr int64_t batch_columns = 16;
    // Rounded up: 40 right sides make batches of 16, 16 and 8.
    const int64_t batches = (call.nrhs + batch_columns - 1) / batch_columns;
    const int64_t threads = threads_for_work(data_, (plan_.factor_values + data_.ja.size()) * 10 * call.nrhs);
    std::atomic<bool> failed{false};
    const auto solve = [&](int64_t batch, int64_t threads) {
      const int64_t first = batch * batch_columns;
      Batch x{.op = call.op, .count = std::min(batch_columns, call.nrhs - first), .threads = threads};
      if (!solve_batch(x, call.x + first * data_.order)) failed = true;
    };
    // A single batch may use all threads within its sweeps. Several batches share the team
    // instead, with one thread each.
    if (batches == 1) {
      solve(0, threads);
    } else {
      Chunks left(batches, 1);
      run_team(std::min(threads, batches), [&](Team) { left.share([&](int64_t batch) { solve(batch, 1); }); });
    }
    return !failed;
  }

  // The values of a row lie side by side, so that an entry between blocks meets them in one place.
  struct Batch {
    Op op;
    int64_t count, threads;
    T* values = nullptr;
    Columns<T> inner{};  // the vector of the sweeps

    T* row(int64_t i) const { return values + i * count; }
  };

  bool solve_batch(Batch& x, T* columns) const {
    const int64_t n = data_.order;
    // With one column, rows and columns have the same layout, so the work is done in the caller's
    // array without a copy.
    if (x.count == 1) {
      x.values = columns;
      return solve_blocks(x);
    }
    const WorkArray<T> values(n * x.count);
    if (!values) return false;
    x.values = values.data();
    for (int64_t i = 0; i < n; ++i)
      for (int64_t c = 0; c < x.count; ++c) x.row(i)[c] = columns[i + c * n];
    if (!solve_blocks(x)) return false;
    for (int64_t i = 0; i < n; ++i)
      for (int64_t c = 0; c < x.count; ++c) columns[i + c * n] = x.row(i)[c];
    return true;
  }

  bool solve_blocks(Batch& x) const {
    const bool any_inner = plan_.order > 0;
    const int64_t length = any_inner ? std::max(factors_.rows.length(), factors_.columns.length()) : 0;
    // The size for one thread; `work` has such a piece for each of x.threads.
    const int64_t work_size = any_inner ? solve_work_size<T>(factors_.tallest, x.count) : 0;
    const WorkArray<T> vectors(length * x.count), work(x.threads * work_size);
    if (!vectors || !work) return false;
    x.inner = {vectors.data(), x.count, length};
    const Sweeps<I, T> sweeps(plan_, factors_, plan_.front_count, x.op, x.inner, work.data(), work_size);
    const bool conjugated = x.op == Op::conjugate_transposed;
    // Entries between blocks must point to earlier blocks, so going forward each row meets only
    // finished unknowns. For rows (2 0) and (3 4) and b = (2, 11), x0 = 1, then 11 - 3 * 1 = 8 and
    // x1 = 2.
    if (x.op == Op::plain) {
      for (int64_t b = 0; b < blocks_.count(); ++b) {
        for (const I row : blocks_.rows_of(b))
          for_outer_entries(row, [&](I column, T value) { subtract(x.count, value, x.row(column), x.row(row)); });
        if (!solve_block(b, sweeps, x)) return false;
      }
    } else {
      // Transposed, the same entries act on the earlier blocks, so the order turns round: a block
      // is solved first and then subtracted from those before it. With the same matrix and b = (8,
      // 8), x1 = 2, then 8 - 3 * 2 = 2 and x0 = 1.
      for (int64_t b = blocks_.count() - 1; b >= 0; --b) {
        if (!solve_block(b, sweeps, x)) return false;
        for (const I row : blocks_.rows_of(b))
          for_outer_entries(row, [&](I column, T value) {
            subtract(x.count, conjugate_if(conjugated, value), x.row(row), x.row(column));
          });
      }
    }
    return true;
  }

  bool solve_block(int64_t block, const Sweeps<I, T>& sweeps, const Batch& x) const {
    const std::span<const I> rows = blocks_.rows_of(block);
    if (rows.size() == 1) {
      const T pivot = conjugate_if(x.op == Op::conjugate_transposed, single_pivots_[rows[0]]);
      for (int64_t c = 0; c < x.count; ++c) x.row(rows[0])[c] /= pivot;
      return true;
    }
    // Carries the block's rows between x and the vector of the sweeps. The two directions number
    // the places differently, so values go in by the numbering of the ascent and come out by that
    // of the descent.
    const auto for_rows = [&](Direction direction, auto visit) {
      const I* const place = sweeps.numbering(direction).place.data();
      for (const I row : rows)
        for (int64_t c = 0; c < x.count; ++c)
          visit(x.row(row)[c], x.inner.x[place[blocks_.inner_row[row]] + c * x.inner.ld]);
    };
    for_rows(up, [](T outer, T& inner) { inner = outer; });
    constexpr size_t worth_threads = 5000;
    const Range fronts = fronts_of_[block];
    const int64_t threads = rows.size() < worth_threads ? 1 : x.threads;
    if (!sweeps.ascend(fronts, threads) || !sweeps.descend(fronts, threads)) return false;
    for_rows(down, [](T& outer, T inner) { outer = inner; });
    return true;
  }

  template <class Visit>
  void for_outer_entries(I row, Visit visit) const {
    for (I p = data_.ia[row]; p < data_.ia[row + 1]; ++p)
      if (blocks_.block_of[data_.ja[p]] != blocks_.block_of[row]) visit(data_.ja[p], values()[p]);
  }
  // __restrict holds because the two rows belong to different blocks.
  static void subtract(int64_t count, T factor, const T* __restrict from, T* __restrict to) {
    for (int64_t c = 0; c < count; ++c) to[c] -= factor * from[c];
  }

  const IrreducibleBlocks<I>& blocks_ = data_.irreducible;
  Array<T> single_pivots_, inner_values_;
  Plan<I> plan_;  // of the inner matrix
  Factors<I, T> factors_;
  Array<Range> fronts_of_;  // of each block
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_blockwise_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new Blockwise<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_blockwise_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
