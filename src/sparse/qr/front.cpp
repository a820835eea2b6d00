// Assembly of a front, and the storing of what comes of it.
#include "sparse/qr/front.h"

#include <numeric>

namespace ozr::sparse::qr {
namespace {

template <class T, class I>
class FrontWork {
 public:
  FrontWork(const Job<T, I>& job, I f, Workspace<T, I>& space, Board& board)
      : job_(job),
        s_(job.analysis),
        f_(f),
        front_(s_.fronts[f]),
        factor_(job.factors[f]),
        space_(space),
        board_(board) {}

  // Each step needs the one before: the staircase gives the sizes for take_matrix, which provides
  // the row_keys that place_rows fills, and assemble writes to the places chosen there.
  bool run() {
    make_staircase();
    if (!take_matrix()) return false;
    place_rows();
    assemble();
    triangularize(matrix_, board_, job_.staircase_work);
    return store();
  }

 private:
  // The rows of a finished front that go to its parent.
  struct Leftover {
    std::span<const I> lead;  // their first columns, as that front counts them
    const I* row_keys;
    const Front<I>& front;
    Contribution<T, I>& block;

    int64_t rows() const { return lead.size(); }
    // The leads ascend, so this counts the rows that reach column j. With leads 3, 5 and 6, column
    // 4 has 1 row and column 5 has 2.
    int64_t rows_at(int64_t j) const { return std::ranges::upper_bound(lead, j) - lead.begin(); }
    // The block starts at column n_piv, so that column has offset 0.
    T* column(int64_t j) const { return &block.values[(j - front.n_piv) * rows()]; }
  };
  // The rows between n_r_rows and n_reflectors: with 5 reflectors and 3 rows of R, rows 3 and 4 go
  // up. This also serves the front itself, once lay_out_factor has set both counts.
  Leftover leftover_of(I f) const {
    const FrontFactor<T, I>& made = job_.factors[f];
    return {{made.lead + made.n_r_rows, made.lead + made.n_reflectors},
            made.row_keys + made.n_r_rows,
            s_.fronts[f],
            job_.contributions[f]};
  }
  // Children without leftover rows are skipped, since store took no block for them.
  template <class Body>
  void for_children(Body body) const {
    for (I c = front_.first_child; c >= 0; c = s_.fronts[c].sibling)
      if (const Leftover child = leftover_of(c); child.rows() > 0) body(child);
  }

  // body(first, end) for runs of `count` rows or columns of about this length, on whatever threads are idle.
  template <class Body>
  void share(int64_t count, int64_t length, Body body) const {
    // For length 999 a run is 50, so a count of 120 gives the runs 0 to 50, 50 to 100 and 100 to
    // 120. Very long rows or columns still go 8 at a time.
    constexpr int64_t elements = 50'000;
    const int64_t run = std::max<int64_t>(elements / (length + 1), 8);
    board_.share((count + run - 1) / run, [&](int64_t i, int) { body(i * run, std::min(i * run + run, count)); });
  }

  // Valid only for positions among this front's columns; other entries are left from earlier
  // fronts.
  int64_t local(I position) const { return space_.local[position]; }
  std::span<const I> own_rows(int64_t j) const { return s_.rows_from(front_.first + j); }

  // First counts the rows that begin at each column, then sums them up, so that stair[j] is the
  // number of rows that reach column j. Counts of 2, 0, 1 become 2, 2, 3.
  void make_staircase() {
    int64_t* const stair = space_.stair;
    for (I j = 0; j < front_.n_cols; ++j) {
      space_.local[front_.cols[j]] = j;
      stair[j] = j < front_.n_piv ? own_rows(j).size() : 0;
    }
    for_children([&](const Leftover& child) {
      for (const I j : child.lead) ++stair[local(child.front.cols[j])];
    });
    std::partial_sum(stair, stair + front_.n_cols, stair);
    matrix_ = {.rows = stair[front_.n_cols - 1], .cols = front_.n_cols, .stair = stair, .lead = space_.lead};
    factor_.n_rows = matrix_.rows;
    if (!job_.thresholds) return;
    matrix_.droppable = front_.n_piv;
    // Shifted so that index 0 is the front's first pivot.
    matrix_.thresholds = job_.thresholds + front_.first;
  }

  bool take_matrix() {
    matrix_.ld = Staircase<T>::ld_for(matrix_.rows);
    // The buffer is kept from front to front and only grows. Its old contents are cleared in
    // assemble.
    if (const int64_t size = matrix_.ld * matrix_.cols; size > space_.front_capacity) {
      // Room for the fronts to come costs nothing until it is touched; growing often would cost fresh pages each time.
      constexpr int64_t most_spare = 8'000'000;
      space_.front_capacity = size + std::min(s_.max_front_size, most_spare);
      if (!space_.front_matrix.take(space_.front_capacity)) return false;
    }
    // These arrays belong to the factors and outlive the workspace's matrix, so they come from the
    // pool.
    Pool& pool = space_.factor_memory;
    if (!pool.take(factor_.row_keys, matrix_.rows) || !pool.take(factor_.tau, std::min(matrix_.rows, matrix_.cols)))
      return false;
    matrix_.values = space_.front_matrix.data();
    matrix_.tau = factor_.tau;
    return true;
  }

  int64_t step_start(int64_t j) const { return j > 0 ? matrix_.stair[j - 1] : 0; }

  // Of the rows that begin at a column, those of A come first.
  void place_rows() {
    int64_t* const next = space_.next;
    for (int64_t j = 0; j < front_.n_cols; ++j) {
      // A cursor for each column. With a staircase of 2, 2, 3, rows that begin at column 0 get
      // places 0 and 1, and the one at column 2 gets place 2. Since rows of A go first, assemble
      // can find them again as step_start(j) + k.
      next[j] = step_start(j);
      if (j >= front_.n_piv) continue;
      for (const I row : own_rows(j)) factor_.row_keys[next[j]++] = row;
    }
    for_children([&](const Leftover& child) {
      for (int64_t k = 0; k < child.rows(); ++k) {
        child.block.places[k] = next[local(child.front.cols[child.lead[k]])]++;
        factor_.row_keys[child.block.places[k]] = child.row_keys[k];
      }
    });
  }

  // Each row of the front comes from one child row or one row of A, so child values can be copied
  // instead of added.
  void assemble() {
    share(matrix_.cols, matrix_.rows, [&](int64_t first, int64_t end) {
      for (int64_t j = first; j < end; ++j) std::fill_n(matrix_.column(j), matrix_.rows_read(j), T(0));
      for_children([&](const Leftover& child) { take_columns(child, first, end); });
    });
    // Frees the children's blocks early, which is possible only after all columns have been taken
    // from them.
    for_children([](const Leftover& child) { child.block = {}; });
    for (int64_t j = 0; j < front_.n_piv; ++j) {
      const std::span<const I> rows = own_rows(j);
      // The runs write to different rows, so threads never add to the same element.
      share(rows.size(), matrix_.cols, [&](int64_t first, int64_t end) {
        for (int64_t k = first; k < end; ++k) take_row(rows[k], step_start(j) + k);
      });
    }
  }

  // What the child has for these columns of the front.
  void take_columns(const Leftover& child, int64_t first, int64_t end) const {
    const I *const cols = child.front.cols, *const places = child.block.places.data(), count = child.front.n_cols;
    // Both column lists ascend by position, so local columns ascend with j too, and the loop can
    // stop at the first one past the run.
    int64_t j = std::lower_bound(cols + child.front.n_piv, cols + count, front_.cols[first]) - cols;
    for (int64_t height = child.rows_at(j - 1); j < count && local(cols[j]) < end; ++j) {
      // Grows by at most one for each column, which relies on no two leftover rows beginning at
      // the same column. Rows beyond the height are not set in the block and must not be read.
      height += height < child.rows() && child.lead[height] == j;
      const T* const from = child.column(j);
      T* const to = matrix_.column(local(cols[j]));
      for (int64_t k = 0; k < height; ++k) to[places[k]] = from[k];
    }
  }

  // Adds instead of assigning, so repeated entries of A are summed.
  void take_row(I row, int64_t place) const {
    const Rows<T, I>& a = job_.a;
    for (int64_t p = a.first(row); p < a.end(row); ++p)
      matrix_.column(local(s_.col_iperm[a.column(p)]))[place] += a.values[p];
  }

  bool store() {
    if (!lay_out_factor()) return false;
    // Must follow lay_out_factor, which sets the counts and leads that this reads. The block is a
    // reference, so the memory taken next shows up in it.
    const Leftover up = leftover_of(f_);
    const int64_t up_cols = front_.n_cols - front_.n_piv;
    if (up.rows() > 0 && (!up.block.values.take(up.rows() * up_cols) || !up.block.places.take(up.rows()))) return false;
    share(matrix_.cols, matrix_.rows, [&](int64_t first, int64_t end) {
      // The run of columns serves here as a run of reflectors, of which there are no more than
      // columns.
      store_reflectors(first, std::min<int64_t>(end, factor_.n_reflectors));
      store_r(first, end);
      // Copies only the rows that reach this column; below them lie parts of reflectors.
      for (int64_t j = std::max<int64_t>(first, front_.n_piv); j < end && up.rows() > 0; ++j)
        std::copy_n(matrix_.column(j) + factor_.n_r_rows, up.rows_at(j), up.column(j));
    });
    return true;
  }

  bool lay_out_factor() {
    Pool& pool = space_.factor_memory;
    const int64_t count = matrix_.n_reflectors, *const lead = matrix_.lead;
    factor_.n_reflectors = count;
    // Rows that begin at a pivot belong to R, the others go to the parent. Leads of 0, 2, 3, 5
    // with 3 pivots give 2 rows of R.
    factor_.n_r_rows = std::lower_bound(lead, lead + count, front_.n_piv) - lead;
    if (!pool.take(factor_.lead, count) || !pool.take(factor_.v_start, count + 1)) return false;
    std::copy_n(lead, count, factor_.lead);
    factor_.v_start[0] = 0;
    // The reflector's first element is not stored. With i = 1 and a staircase of 5 at its lead,
    // rows 2 to 4 remain, which is 5 - 1 - 1 = 3 elements.
    for (int64_t i = 0; i < count; ++i) factor_.v_start[i + 1] = factor_.v_start[i] + matrix_.stair[lead[i]] - i - 1;
    return pool.take(factor_.v_block, factor_.v_start[count]) &&
           pool.take(factor_.r_block, factor_.r_start(factor_.n_r_rows, front_.n_cols));
  }

  void store_reflectors(int64_t first, int64_t end) const {
    const int64_t* const start = factor_.v_start;
    for (int64_t i = first; i < end; ++i)
      std::copy_n(matrix_.column(factor_.lead[i]) + i + 1, start[i + 1] - start[i], factor_.v_block + start[i]);
  }

  // These columns of R.
  void store_r(int64_t first, int64_t end) const {
    // Each row is stored from its lead on: with lead 2 and 5 columns it has 3 elements. As leads
    // ascend, the loop ends at the first row that begins past the run.
    for (int64_t i = 0; i < factor_.n_r_rows && factor_.lead[i] < end; ++i) {
      const int64_t lead = factor_.lead[i], ld = matrix_.ld;
      T* const row = factor_.r_block + factor_.r_start(i, front_.n_cols);
      for (int64_t j = std::max(first, lead); j < end; ++j) row[j - lead] = matrix_.values[i + j * ld];
    }
  }

  const Job<T, I>& job_;
  const Analysis<I>& s_;
  const I f_;
  const Front<I>& front_;
  FrontFactor<T, I>& factor_;
  Workspace<T, I>& space_;
  Board& board_;
  Staircase<T> matrix_;
};

}  // namespace

template <class T, class I>
bool factor_front(const Job<T, I>& job, I f, Workspace<T, I>& space, Board& board) {
  return FrontWork<T, I>(job, f, space, board).run();
}

#define INSTANTIATE(w, p, T, I) template bool factor_front(const Job<T, I>&, I, Workspace<T, I>&, Board&);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
