// The irreducible diagonal blocks: rows that need each other's unknowns, however indirectly.
#include "core/solver/engines/table.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Follows the entries of B from row to row, depth first. Rows wait until it is known that none of them leads to an
// earlier row outside their block; so blocks are finished after all that they need.
template <class I>
class BlockFinder {
 public:
  explicit BlockFinder(SolverData<I>& data) : d_(data), n_(data.order) {}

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
  I finished() const { return n_; }  // the number of rows whose block is known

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

}  // namespace

template <class I>
bool find_irreducible(SolverData<I>& data) {
  constexpr double worthwhile = 0.9;  // of the rows in the largest block
  data.irreducible = {};
  if (!data.method().has_u() || data.marked) return true;
  BlockFinder<I> finder(data);
  const bool found = finder.run(data.irreducible);
  if (!found || finder.largest() >= worthwhile * data.order) data.irreducible = {};
  return found;
}

#define INSTANTIATE(b, I) template OZR_API bool find_irreducible(SolverData<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
