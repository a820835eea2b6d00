// Sums and products of two matrices in compressed rows, with indices from 1: into compressed rows (csradd, csrmultcsr)
// and into a dense matrix (csrmultd). Each thread builds its own rows of the result; a transposed operand is turned
// into rows first.
#include "spblas/csr_with_csr.h"

#include "core/service/waking.h"
#include "spblas/entries.h"
#include "spblas/line_shares.h"
#include "spblas/merged_sum.h"
#include "spblas/shape.h"
#include "spblas/sort_row.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
Rows<T, I> from_one(const T* value, const I* column, const I* start) {
  return operand(0, 1, value, column, start, start + 1);
}

template <class T, class I, class F>
void entries(const Rows<T, I>& a, int64_t row, F f) {
  for (int64_t p = a.first(row); p < a.end(row); ++p) f(a.column(p), a.values[p]);
}

// The rows of op(A), for A of m rows and n columns. False when there is no memory for the transpose.
template <class T, class I>
class Operand {
 public:
  Operand(char op, int64_t m, int64_t n, Rows<T, I> a) : rows_(a) {
    if (op == 'n') return;
    const int64_t count = m > 0 ? a.first(m) : 0;
    value_ = WorkArray<T>(count);
    column_ = WorkArray<I>(count);
    start_ = WorkArray<I>(n + 2);
    there_ = value_ && column_ && start_;
    if (!there_) return;
    rows_ = from_one(value_.data(), column_.data(), start_.data());
    std::fill_n(start_.data(), n + 2, I(0));
    start_[0] = start_[1] = 1;
    for (int64_t p = 0; p < count; ++p) ++start_[a.col_index[p] + 1];
    for (int64_t j = 2; j <= n + 1; ++j) start_[j] += start_[j - 1];
    // Filling row j moves start_[j + 1] from its start to its end, which is where the next row starts.
    for (int64_t i = 0; i < m; ++i)
      entries(a, i, [&](int64_t j, T v) {
        const int64_t p = start_[j + 1]++ - 1;
        column_[p] = static_cast<I>(i + 1);
        value_[p] = op == 'c' ? conjugate(v) : v;
      });
  }
  explicit operator bool() const { return there_; }
  const Rows<T, I>& rows() const { return rows_; }

 private:
  Rows<T, I> rows_;
  bool there_ = true;
  WorkArray<T> value_;
  WorkArray<I> column_, start_;
};

// Of the first so many rows.
template <class T, class I>
int64_t entries_of(const Rows<T, I>& a, int64_t rows) {
  return rows > 0 ? a.first(rows) : 0;
}

// As many as are worth rows that take one thread so many microseconds. `late`: what a team costs for each of its
// threads.
int64_t threads_for_time(int64_t rows, double microseconds, double late) {
  if (microseconds < 2 * late && ozr_serv_get_dynamic()) return 1;
  const int64_t threads = threads_for_rows(rows);
  return core::useful_threads(threads, microseconds, {.late = late * static_cast<double>(threads), .regions = 2});
}
constexpr double late_for_stages = 5.5;  // of a result that is counted, then filled

template <class F>
void on_rows(int64_t rows, double microseconds, F f) {
  const int64_t threads = threads_for_time(rows, microseconds, 3);
  const core::AloneAfterPause pause(threads, microseconds);
  run_hot_team(threads, [&](Team team) { f(last_takes_rest(rows, team.size, team.rank)); });
}

template <class T, class I>
void sort_rows(Range rows, T* value, I* column, const I* start) {
  for (int64_t i = rows.first; i < rows.end(); ++i)
    sort_row(column + start[i] - 1, value + start[i] - 1, start[i + 1] - start[i]);
}
template <class T, class I>
void sort_operand(int64_t rows, T* value, I* column, const I* start) {  // mostly it is sorted
  const double microseconds = rows > 0 ? 1e-3 * static_cast<double>(start[rows]) : 0;
  on_rows(rows, microseconds, [&](Range mine) { sort_rows(mine, value, column, start); });
}

// Multiplications in each row, if the second operand has so many.
template <class T, class I>
double length_of(const Product<T, I>& product, int64_t rows, int64_t inner) {
  const auto each = [](const Rows<T, I>& x, int64_t lines) {
    return static_cast<double>(entries_of(x, lines)) / static_cast<double>(std::max<int64_t>(lines, 1));
  };
  return each(product.a, rows) * each(product.b, inner);
}

// Request 0 makes all of c, 1 its pointers, any other its entries. Gives `info`.
template <class T, class I, class Terms>
I build(const Terms& of, const Rows<T, I>& c, I request, I room, bool sorted, double microseconds) {
  const Result<T, I> result{c, threads_for_time(c.rows, microseconds, late_for_stages)};
  const core::AloneAfterPause pause(result.threads, microseconds);
  if (request == 0 || request == 1) {
    if (!result.count(of)) return -1;
    const int64_t row = request == 0 ? result.add_up(room) : result.add_up();
    if (row || request == 1) return static_cast<I>(row);
  }
  if (result.fill(of) == OZR_SPARSE_NO_MEMORY) return -1;
  if (sorted)  // each thread has what it needs of them
    run_hot_team(result.threads, [&](Team team) {
      sort_rows(last_takes_rest(c.rows, team.size, team.rank), c.values, c.col_index, c.row_start);
    });
  return 0;
}

// Each thread keeps a mark for every column of c. Where the operands name few of very many, those get numbers instead,
// which go up as the columns do.
template <class I>
class Numbers {
 public:
  struct Named {
    I*& index;
    int64_t count;
  };
  Numbers(int64_t columns, std::initializer_list<Named> named) : columns_(columns) {
    int64_t count = 0;
    for (const Named& x : named) count += x.count;
    if (columns <= 100000 || columns / 16 <= count) return;
    names_ = WorkArray<I>(count);
    numbers_ = WorkArray<I>(count);
    if (!names_ || !numbers_) return;
    I* end = names_.data();
    for (const Named& x : named) end = std::copy_n(x.index, x.count, end);
    std::copy_n(names_.data(), count, numbers_.data());
    std::sort(names_.data(), end);
    end = std::unique(names_.data(), end);
    for (int64_t p = 0; p < count; ++p)
      numbers_[p] = static_cast<I>(std::lower_bound(names_.data(), end, numbers_[p]) - names_.data() + 1);
    I* own = numbers_.data();
    for (const Named& x : named) {
      x.index = own;
      own += x.count;
    }
    columns_ = end - names_.data();
    used_ = true;
  }
  int64_t columns() const { return columns_; }
  void give_names_to(I* index, int64_t count) const {
    for (int64_t p = 0; used_ && p < count; ++p) index[p] = names_[index[p] - 1];
  }

 private:
  int64_t columns_;
  bool used_ = false;
  WorkArray<I> names_, numbers_;
};

// A sum whose rows ascend, as nearly all do. False, with nothing done, for others.
template <class T, class I>
bool merge(const Sum<T, I>& sum, const Rows<T, I>& c, bool known, I room, double microseconds, I* info) {
  const int64_t threads = threads_for_time(c.rows, microseconds, late_for_stages);
  const core::AloneAfterPause pause(threads, microseconds);
  MergedSum<T, I> merged(sum, c.rows, threads);
  if (!merged.merge(c, known)) return false;
  *info = known ? 0 : static_cast<I>(Result<T, I>{c, threads}.add_up(room));
  if (*info == 0) merged.copy_to(c);
  return true;
}

template <class T, class I>
void add(ozr_letter transa, const I* request, const I* sort, const I* m, const I* n, const T* a, const I* ja,
         const I* ia, const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax,
         I* info) {
  *info = -1;
  const char op = BlockLetters::operation<T>(*transa);
  const Operand<T, I> other(op, *n, *m, from_one(b, jb, ib));
  if (!other) return;
  Sum<T, I> sum{from_one(a, ja, ia), other.rows(), *beta};
  const int64_t in_a = entries_of(sum.a, *m), in_b = entries_of(sum.b, *m);
  const double microseconds = 1e-3 * static_cast<double>(in_a + in_b);
  const Rows<T, I> merged{*m, 0, 1, 1, 0, ic, ic + 1, jc, c};
  if (*request != 1 && merge(sum, merged, *request != 0, *nzmax, microseconds, info)) return;
  const int64_t end = std::max(range_of(sum.a.col_index, in_a).end(), range_of(sum.b.col_index, in_b).end());
  const Numbers<I> numbers(std::max<int64_t>(end - 1, 0), {{sum.a.col_index, in_a}, {sum.b.col_index, in_b}});
  const Rows<T, I> result{*m, numbers.columns(), 1, 1, 0, ic, ic + 1, jc, c};
  *info = build(sum, result, *request, *nzmax, true, 3 * microseconds);
  if (*info == 0 && *request != 1) numbers.give_names_to(jc, entries_of(result, *m));
}

template <class T, class I>
void multiply_sparse(ozr_letter transa, const I* request, const I* sort, const I* m, const I* n, const I* k, T* a,
                     I* ja, const I* ia, T* b, I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info) {
  *info = -1;
  const char op = BlockLetters::operation<T>(*transa);
  const int64_t how = *sort;
  if (how == 1 || how == 3 || how == 4 || how == 6) sort_operand(*m, a, ja, ia);
  if (how == 2 || how == 3 || how == 5 || how == 6) sort_operand(op == 'n' ? *n : *m, b, jb, ib);
  const Operand<T, I> first(op, *m, *n, from_one(a, ja, ia));
  if (!first) return;
  const int64_t rows = op == 'n' ? *m : *n, inner = op == 'n' ? *n : *m;
  Product<T, I> product{first.rows(), from_one(b, jb, ib)};
  const bool sorted = how < 4 || how > 7;
  const double length = length_of(product, rows, inner), width = std::min<double>(length, *k),
               sorting = sorted ? std::min(3e-4 * width, 0.025) * width : 0,
               microseconds = static_cast<double>(rows) * (3e-3 * (1 + length) + sorting);
  const Numbers<I> numbers(*k, {{product.b.col_index, entries_of(product.b, inner)}});
  const Rows<T, I> result{rows, numbers.columns(), 1, 1, 0, ic, ic + 1, jc, c};
  *info = build(product, result, *request, *nzmax, sorted, microseconds);
  if (*info == 0 && *request != 1) numbers.give_names_to(jc, entries_of(result, rows));
}

// Adds some rows of a product to c, by columns. A function of its own, or its loops lack registers. Two entries at a
// time: else the speed depends on where the loop lies in memory.
template <class T, class I>
[[gnu::noinline]] void add_rows(const Product<T, I> product, Range rows, T* c, int64_t ld) {
  const Rows<T, I> b = product.b;
  for (int64_t i = rows.first; i < rows.end(); ++i)
    entries(product.a, i, [&](int64_t l, T v) {
      const auto add = [&](int64_t q) { c[i + b.column(q) * ld] += v * b.values[q]; };
      int64_t q = b.first(l);
      const int64_t end = b.end(l);
      for (; q + 2 <= end; q += 2) add(q), add(q + 1);
      if (q < end) add(q);
    });
}

template <class T, class I>
void multiply_dense(ozr_letter transa, const I* m, const I* n, const I* k, const T* a, const I* ja, const I* ia,
                    const T* b, const I* jb, const I* ib, T* c, const I* ldc) {
  const char op = BlockLetters::operation<T>(*transa);
  const int64_t rows = op == 'n' ? *m : *n, columns = *k, ld = *ldc;
  const auto clear = [&](Range mine) {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = mine.first; i < mine.end(); ++i) c[i + j * ld] = T(0);
  };
  const Rows<T, I> given = from_one(a, ja, ia), other = from_one(b, jb, ib);
  if (const Operand<T, I> first(op, *m, *n, given); first) {
    const Product<T, I> product{first.rows(), other};
    const double microseconds = static_cast<double>(rows) * (1.5e-3 * length_of(product, rows, op == 'n' ? *n : *m) +
                                                             1.5e-4 * static_cast<double>(columns));
    on_rows(rows, microseconds, [&](Range mine) {
      clear(mine);
      add_rows(product, mine, c, ld);
    });
  } else {  // without a transpose every row can reach all of C
    clear({0, rows});
    for (int64_t l = 0; l < *m; ++l)
      entries(given, l, [&](int64_t i, T v) {
        entries(other, l, [&](int64_t j, T w) { c[i + j * ld] += (op == 'c' ? conjugate(v) : v) * w; });
      });
  }
}

constexpr auto csradd = [](auto... a) { add(a...); };
constexpr auto csrmultcsr = [](auto... a) { multiply_sparse(a...); };
constexpr auto csrmultd = [](auto... a) { multiply_dense(a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR_WITH_CSR, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
