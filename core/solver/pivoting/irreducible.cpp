// The irreducible diagonal blocks: rows that need each other's unknowns, however indirectly.
#include <numeric>

#include "core/solver/engines/table.h"
#include "core/solver/symbolic/analysis.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Follows the entries of B from row to row, depth first. Rows wait until it is known that none of them leads to an
// earlier row outside their block; so blocks are finished after all that they need.
template <class I>
class BlockFinder {
 public:
  explicit BlockFinder(SolverData<I>& data) : d_(data), n_(data.order) {}

  // Entries from row 0 to 1, 1 to 0 and 2 to 0 make rows 0 and 1 the first block and row 2 the
  // second, so `first` becomes 0, 2, 3. False if an array can't be had.
  bool run(IrreducibleBlocks<I>& blocks) {
    if (!number_.take(d_, n_, unseen) || !earliest_.take(d_, n_) || !next_.take(d_, n_) || !path_.take(d_, n_) ||
        !waiting_.take(d_, n_) || !blocks.rows.take(d_, n_) || !starts_.take(d_, n_ + 1))
      return false;
    for (I row = 0; row < n_; ++row)
      if (number_[row] == unseen) follow_from(row, blocks.rows.data());
    if (!blocks.first.take(d_, count_ + 1)) return false;
    starts_[count_] = n_;
    std::copy_n(starts_.data(), count_ + 1, blocks.first.data());
    return true;
  }
  int64_t largest() const { return largest_; }

 private:
  static constexpr I unseen = -1;
  // Larger than every number that enter() gives, so a minimum with it changes nothing: an entry
  // into a finished block doesn't tie a row to that block.
  I finished() const { return n_; }  // the number of rows whose block is known

  // The path is an array, not a recursion, as it can grow as long as the matrix has rows.
  void follow_from(I root, I* rows) {
    I depth = 0;
    enter(path_[depth++] = root);
    while (depth > 0) {
      const I row = path_[depth - 1];
      if (const I found = follow_entries(row); found >= 0) {
        enter(path_[depth++] = found);
        continue;
      }
      --depth;
      // A row that reaches nothing earlier than itself was the first of its block to be entered.
      // Finishing comes before the next line, so that the row above on the path meets finished()
      // there and keeps its own value.
      if (earliest_[row] == number_[row]) finish_block(row, rows);
      if (depth > 0) earliest_[path_[depth - 1]] = std::min(earliest_[path_[depth - 1]], earliest_[row]);
    }
  }

  void enter(I row) {
    number_[row] = earliest_[row] = entered_++;
    next_[row] = d_.ia[row];
    waiting_[waiting_count_++] = row;
  }

  // Gives the next row that is new, or -1.
  I follow_entries(I row) {
    // The reference keeps the position between calls. It stays on an entry that led to a new row,
    // which is looked at again once that row has a number.
    for (I& p = next_[row]; p < d_.ia[row + 1]; ++p) {
      const I other = d_.ja[p];
      if (number_[other] == unseen) return other;
      earliest_[row] = std::min(earliest_[row], number_[other]);
    }
    return -1;
  }

  void finish_block(I first_entered, I* rows) {
    const I start = starts_[count_++] = placed_;
    for (I row = -1; row != first_entered; number_[row] = finished())
      rows[placed_++] = row = waiting_[--waiting_count_];
    // With rising rows inner_row rises within a block, too, so the columns of an inner row keep
    // the order they have in B.
    std::sort(rows + start, rows + placed_);
    earliest_[first_entered] = finished();
    largest_ = std::max<int64_t>(largest_, placed_ - start);
  }

  SolverData<I>& d_;
  const I n_;
  Array<I> number_, earliest_, next_, path_, waiting_, starts_;
  I entered_ = 0, waiting_count_ = 0, placed_ = 0, count_ = 0;
  int64_t largest_ = 0;
};

// The matrix of all blocks that have more than one row, and its structure.
template <class I>
class InnerMaker {
 public:
  explicit InnerMaker(SolverData<I>& data) : d_(data), blocks_(data.irreducible) {}

  bool run() {
    if (!number_rows()) return false;
    // Single rows alone need no inner matrix, and that is no failure.
    if (order_ == 0) return true;
    blocks_.inner.reset(new InnerMatrix<I>);
    return blocks_.inner && make_pattern(*blocks_.inner) && find_structure(*blocks_.inner);
  }

 private:
  bool number_rows() {
    if (!blocks_.block_of.take(d_, d_.order) || !blocks_.inner_row.take(d_, d_.order, -1) ||
        !part_first_.take(d_, blocks_.count() + 1))
      return false;
    for (int64_t b = 0; b < blocks_.count(); ++b) {
      const std::span<const I> rows = blocks_.rows_of(b);
      for (const I row : rows) blocks_.block_of[row] = b;
      // Blocks of 1, 3 and 2 rows give the part starts 0, 3, 5 and an inner order of 5; the single
      // row keeps its -1.
      if (rows.size() == 1) continue;
      part_first_[parts_++] = order_;
      for (const I row : rows) blocks_.inner_row[row] = order_++;
    }
    part_first_[parts_] = order_;
    return true;
  }

  bool make_pattern(SolverData<I>& inner) {
    inner.settings.type = d_.settings.type;
    inner.order = order_;
    inner.nthreads = d_.nthreads;
    if (!inner.ia.take(inner, order_ + 1, 0)) return false;
    // Goes through the rows in the order of their inner numbers, so the second pass can fill `ja`
    // from front to back. Entries between different blocks are left out.
    const auto for_entries = [&](auto visit) {
      for (const I row : blocks_.rows)
        for (I p = d_.ia[row]; p < d_.ia[row + 1] && blocks_.inner_row[row] >= 0; ++p)
          if (blocks_.block_of[d_.ja[p]] == blocks_.block_of[row]) visit(blocks_.inner_row[row], p);
    };
    // Counted one place later, so that the sums become starts: 2, 3 and 1 entries stand as 0, 2,
    // 3, 1 and become 0, 2, 5, 6.
    for_entries([&](I row, I) { ++inner.ia[row + 1]; });
    std::partial_sum(inner.ia.begin(), inner.ia.end(), inner.ia.begin());
    if (!inner.ja.take(inner, inner.ia[order_]) || !blocks_.inner_place.take(d_, inner.ia[order_])) return false;
    I next = 0;
    for_entries([&](I, I p) {
      inner.ja[next] = blocks_.inner_row[d_.ja[p]];
      blocks_.inner_place[next++] = p;
    });
    return true;
  }

  bool find_structure(SolverData<I>& inner) {
    if (analyse_structure(inner, {.part_first = part_first_.data(), .parts = parts_}) != OZR_SOLVER_SUCCESS)
      return false;
    for (Array<I>* array : {&inner.update_source, &inner.update_row_count, &inner.map_input_pos}) array->release();
    for (Array<int64_t>* array : {&inner.map_factor_pos, &inner.u_map_factor_pos}) array->release();
    return true;
  }

  SolverData<I>& d_;
  IrreducibleBlocks<I>& blocks_;
  Array<I> part_first_;
  int64_t parts_ = 0, order_ = 0;
};

}  // namespace

// False only on failure. A matrix not worth dividing gives true with `irreducible` empty: of 1000
// rows, a largest block of 950 is too large, one of 800 is not.
template <class I>
bool find_irreducible(SolverData<I>& data) {
  constexpr double worthwhile = 0.9;  // of the rows in the largest block
  data.irreducible = {};
  if (!data.method().has_u() || data.marked) return true;
  BlockFinder<I> finder(data);
  bool done = finder.run(data.irreducible);
  const bool pays = finder.largest() < worthwhile * data.order;
  if (done && pays) done = InnerMaker<I>(data).run();
  if (!done || !pays) data.irreducible = {};
  return done;
}

#define INSTANTIATE(b, I) template OZR_API bool find_irreducible(SolverData<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
