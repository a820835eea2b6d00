/*
 * Multiplies op(B) by vectors, either as plain products, as sums of the terms' sizes, or as
 * residuals in Twofold numbers. One class does the arithmetic for all of these, and the functions
 * below it choose the kind and spread rows over threads. Rows of a transpose or of a stored
 * triangle can be walked only with column lists, which list_columns builds once and keeps in the
 * data. Functions that take the data as const can't build them, so for such an op list_columns
 * must have succeeded before. Products and terms of whole vectors fall back to a serial loop
 * without lists, while the Twofold ones report failure.
 */
#include "core/solver/iterative/product.h"

#include <array>

#include "common/hot_team.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// op(B) x, or only its terms: |op(B)| (|x| + least).
template <class I, class T, class X = T, bool only_sizes = false>
class SparseProduct {
 public:
  using Value = std::conditional_t<only_sizes, double, T>;

  // A Hermitian B equals its conjugate transpose, so with a stored triangle that op needs no
  // conjugation, and the plain transpose does. In all other cases just the conjugate transpose
  // conjugates.
  SparseProduct(const SolverData<I>& data, const T* values, Op op, double least = 0)
      : data_(data),
        values_(values),
        least_(least),
        triangle_(!data.full_storage),
        hermitian_(triangle_ && is_hermitian(data.settings.type)),
        op_(op),
        conjugated_(op == (hermitian_ ? Op::transposed : Op::conjugate_transposed)) {}

  // Some rows of so many columns, which lie so far apart in y. Several together read B once.
  void rows(Range range, const X* x, int64_t columns, Value* y, int64_t apart) const {
    // Seven columns go as 4, 1, 1 and 1. B is then read four times, not seven.
    for (; columns >= 4; columns -= 4, x += 4 * data_.order, y += 4 * apart) rows<4>(range, x, y, apart);
    for (; columns >= 1; columns -= 1, x += data_.order, y += apart) rows<1>(range, x, y, apart);
  }

  // r := b - op(B) x in some rows. No b counts as zeros.
  [[gnu::flatten]] OZR_SCALAR void leave(Range range, const T* b, const Twofold<T>* x, int64_t columns,
                                         Twofold<T>* r) const {
    const int64_t n = data_.order;
    for (int64_t i = range.first; i < range.end(); ++i)
      for (int64_t c = 0; c < columns; ++c) {
        Twofold<T> sum;
        // Without b this leaves -op(B) x, on which multiply_exactly relies.
        if (b) sum.add(b[i + c * n]);
        for_each_list(data_, op_, i, [&](int64_t first, int64_t end, auto entry) {
          for (; first < end; ++first) {
            const Entry e = entry(first);
            sum.add_product(-value(e.place, e.mirrored), x[e.column + c * n]);
          }
        });
        r[i + c * n] = sum;
      }
  }

  // All rows of one column, without the lists.
  void scatter(const X* x, Value* y) const {
    // Products overwrite y, but terms are added to it, as in the loop by rows. So callers can put
    // |b| there first.
    if (!only_sizes) std::fill_n(y, data_.order, Value(0));
    for (int64_t i = 0; i < data_.order; ++i)
      for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) {
        const int64_t j = data_.ja[p];
        // Each entry of a triangle off the diagonal serves twice, for row i as stored and for row
        // j as its mirror image; the diagonal serves once. Full storage adds to y[i] for plain B
        // and to y[j] otherwise. As y[j] may be any row, threads can't share this loop.
        if (triangle_ || op_ == Op::plain) y[i] += value(p, false) * of_x(x[j]);
        if (triangle_ ? i != j : op_ != Op::plain) y[j] += value(p, true) * of_x(x[i]);
      }
  }

 private:
  using Sum = std::conditional_t<is_complex<Value>, cdouble, double>;

  // y points to the range's first row and moves on with i, while x is indexed from row 0. The sums
  // run in double even for single precision and are rounded to T once, at the end.
  template <int columns>
  void rows(Range range, const X* x, Value* y, int64_t apart) const {
    for (int64_t i = range.first; i < range.end(); ++i, ++y) {
      std::array<Sum, columns> sums{};
      for_each_list(data_, op_, i, [&](int64_t first, int64_t end, auto entry) { add(first, end, x, sums, entry); });
      for (int c = 0; c < columns; ++c) {
        if constexpr (only_sizes) y[c * apart] += sums[c];
        else y[c * apart] = static_cast<T>(sums[c]);
      }
    }
  }

  // Long rows part by part. Else rounding errors pile up, and refinement can't solve the equation well.
  template <size_t columns, class Give>
  void add(int64_t first, int64_t end, const X* x, std::array<Sum, columns>& sums, Give entry) const {
    constexpr int64_t part = 256;
    // Moves first along, which is what brings the loop below to its end.
    const auto add_part = [&](int64_t stop, std::array<Sum, columns>& to) {
      for (; first < stop; ++first) {
        const Entry e = entry(first);
        const Value of_b = value(e.place, e.mirrored);
        for (size_t c = 0; c < columns; ++c) to[c] += of_b * of_x(x[e.column + c * data_.order]);
      }
    };
    // A list of 600 entries is summed as 256, 256 and 88, the last part straight into the sums.
    // One of up to 256 takes no detour.
    while (end - first > part) {
      std::array<Sum, columns> of_part{};
      add_part(first + part, of_part);
      for (size_t c = 0; c < columns; ++c) sums[c] += of_part[c];
    }
    add_part(end, sums);
  }

  // The mirrored half of a Hermitian B is conjugated, and a conjugating op turns that round. With
  // 2+3i stored in row 0, column 1, plain B has 2-3i in row 1, column 0; its transpose has 2+3i
  // there and 2-3i in the stored place.
  Value value(int64_t p, bool mirrored) const {
    if constexpr (only_sizes) return size_of(values_[p]);
    else return conjugated_ != (mirrored && hermitian_) ? conjugate(values_[p]) : values_[p];
  }
  Value of_x(X x) const {
    if constexpr (only_sizes) return size_of(x) + least_;
    else return x;
  }

  const SolverData<I>& data_;
  const T* const values_;
  const double least_;
  const bool triangle_, hermitian_;
  const Op op_;
  const bool conjugated_;
};

// Lacking memory costs speed here but is no error, so callers have nothing to check. With lists,
// each thread writes only its own rows of y.
template <class I, class T, class P>
void run(SolverData<I>& data, Op op, const P& product, const T* x, int64_t columns, typename P::Value* y) {
  if (!list_columns(data, op)) {
    for (int64_t c = 0; c < columns; ++c) product.scatter(x + c * data.order, y + c * data.order);
    return;
  }
  run_hot_team(threads_for_pass(data, data.ja.size() * columns), [&](Team team) {
    constexpr int64_t at_once = 1024;  // whose entries stay in the cache for all columns
    const Range mine = block_split(data.order, team.size, team.rank);
    for (int64_t first = mine.first; first < mine.end(); first += at_once)
      product.rows({first, std::min(at_once, mine.end() - first)}, x, columns, y + first, data.order);
  });
}

}  // namespace

// Sorts the entries by column, with the row and the place in values of each. Changes data, so it
// has to run before a team starts to read the lists. False without memory.
template <class I>
bool list_columns(SolverData<I>& data, Op op) {
  if (data.columns.first || (data.full_storage && op == Op::plain)) return true;
  const int64_t n = data.order;
  ColumnLists<I> lists;
  if (!lists.first.take(data, n + 2, 0) || !lists.row.take(data, data.ja.size()) ||
      !lists.place.take(data, data.ja.size()))
    return false;
  // Counts go two places up, so that after summing first[j + 1] is where column j starts. Filling
  // moves it to the column's end, which is the next one's start. Columns of 2 and 1 entries give 0
  // 0 2 1, summed 0 0 2 3, and after filling 0 2 3 3: column j then spans first[j] to first[j +
  // 1].
  for (const I j : data.ja) ++lists.first[j + 2];
  for (int64_t j = 0; j < n; ++j) lists.first[j + 2] += lists.first[j + 1];
  // Rows come in rising order, so each column's list is sorted by row.
  for (int64_t i = 0; i < n; ++i)
    for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
      const I to = lists.first[data.ja[p] + 1]++;
      lists.row[to] = i;
      lists.place[to] = p;
    }
  // Handed over only when complete. After a failed take the data has no half-built lists, and a
  // later call can try again.
  data.columns = std::move(lists);
  return true;
}

template <class I, class T>
void multiply_by_b(SolverData<I>& data, const T* values, Op op, const T* x, T* y, int64_t columns) {
  run(data, op, SparseProduct<I, T>(data, values, op), x, columns, y);
}

// y is the place of the first row in the range, not of row 0, and columns lie apart from each
// other by the given distance.
template <class I, class T>
void multiply_rows(const SolverData<I>& data, const T* values, Op op, const T* x, Range rows, int64_t columns, T* y,
                   int64_t apart) {
  SparseProduct<I, T>(data, values, op).rows(rows, x, columns, y, apart);
}

// r must not overlap x, as rows are written while others still read x. The lists are built before
// the team starts.
template <class I, class T>
bool find_exact_residual(SolverData<I>& data, const T* values, Op op, const T* b, const Twofold<T>* x, Twofold<T>* r,
                         int64_t columns) {
  if (!list_columns(data, op)) return false;
  const SparseProduct<I, T> product(data, values, op);
  run_hot_team(threads_for_pass(data, data.ja.size() * columns),
               [&](Team team) { product.leave(block_split(data.order, team.size, team.rank), b, x, columns, r); });
  return true;
}

// Takes the residual without b and turns its sign. y is written last and x is copied first, so
// both may be the same array, and on failure y is untouched.
template <class I, class T>
bool multiply_exactly(SolverData<I>& data, const T* values, Op op, const T* x, T* y, int64_t columns) {
  const int64_t count = data.order * columns;
  Array<Twofold<T>> exact, left;
  if (!exact.take(data, count, {}) || !left.take(data, count)) return false;
  for (int64_t i = 0; i < count; ++i) exact[i].add(x[i]);
  // The typed pointer lets T be deduced; a bare nullptr would not.
  const T* const zeros = nullptr;
  if (!find_exact_residual(data, values, op, zeros, exact.data(), left.data(), columns)) return false;
  for (int64_t i = 0; i < count; ++i) y[i] = -left[i].value();
  return true;
}

// Adds |op(B)| (|x| + least) to terms for all rows of one column.
template <class I, class T>
void add_terms(SolverData<I>& data, const T* values, Op op, const T* x, double least, double* terms) {
  run(data, op, SparseProduct<I, T, T, true>(data, values, op, least), x, 1, terms);
}

// The same for some rows and several columns, with nothing added to |x|. Takes sizes or real
// values alike, since size_of is applied again.
template <class I, class T>
void add_terms(const SolverData<I>& data, const T* values, Op op, const Sized<T>* x, Range rows, int64_t columns,
               double* terms, int64_t apart) {
  SparseProduct<I, T, Sized<T>, true>(data, values, op).rows(rows, x, columns, terms, apart);
}

// Walks the row twice, for its value and for its terms. With a single column the distance passed
// on has no effect.
template <class I, class T>
RowOfProduct<T> multiply_row(const SolverData<I>& data, const T* values, Op op, const T* x, int64_t i) {
  RowOfProduct<T> row;
  SparseProduct<I, T>(data, values, op).rows({i, 1}, x, 1, &row.value, 1);
  SparseProduct<I, T, T, true>(data, values, op).rows({i, 1}, x, 1, &row.terms, 1);
  return row;
}

#define INSTANTIATE(I, T)                                                                                             \
  template void multiply_by_b(SolverData<I>&, const T*, Op, const T*, T*, int64_t);                                   \
  template void multiply_rows(const SolverData<I>&, const T*, Op, const T*, Range, int64_t, T*, int64_t);             \
  template bool find_exact_residual(SolverData<I>&, const T*, Op, const T*, const Twofold<T>*, Twofold<T>*, int64_t); \
  template RowOfProduct<T> multiply_row(const SolverData<I>&, const T*, Op, const T*, int64_t);                       \
  template bool multiply_exactly(SolverData<I>&, const T*, Op, const T*, T*, int64_t);                                \
  template void add_terms(SolverData<I>&, const T*, Op, const T*, double, double*);                                   \
  template void add_terms(const SolverData<I>&, const T*, Op, const Sized<T>*, Range, int64_t, double*, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)
#define INSTANTIATE_LISTS(b, I) template bool list_columns(SolverData<I>&, Op);
OZR_FOR_SOLVER_INDICES(INSTANTIATE_LISTS)

}  // namespace ozr::solver
