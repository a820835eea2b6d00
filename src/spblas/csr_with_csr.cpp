// Sums and products of two matrices in compressed rows, with indices from 1: into compressed rows (csradd, csrmultcsr)
// and into a dense matrix (csrmultd). Each thread builds its own rows of the result; a transposed operand is turned
// into rows first.
#include <atomic>
#include <limits>

#include "common/team.h"
#include "common/work.h"
#include "spblas/entries.h"
#include "spblas/shape.h"
#include "spblas/sort_row.h"

namespace ozr::spblas {
namespace {

template <class T, class I>
struct Rows {
  const T* value;
  const I *column, *start;
  template <class F>
  void entries(int64_t row, F f) const {
    for (int64_t p = start[row] - 1; p < start[row + 1] - 1; ++p) f(column[p] - 1, value[p]);
  }
};

// The rows of op(A), for A of m rows and n columns. False when there is no memory for the transpose.
template <class T, class I>
class Operand {
 public:
  Operand(char op, int64_t m, int64_t n, Rows<T, I> a) : rows_(a) {
    if (op == 'n') return;
    const int64_t count = m > 0 ? a.start[m] - 1 : 0;
    value_ = WorkArray<T>(count);
    column_ = WorkArray<I>(count);
    start_ = WorkArray<I>(n + 2);
    rows_ = {value_.data(), column_.data(), start_.data()};
    there_ = value_ && column_ && start_;
    if (!there_) return;
    std::fill_n(start_.data(), n + 2, I(0));
    start_[0] = start_[1] = 1;
    for (int64_t p = 0; p < count; ++p) ++start_[a.column[p] + 1];
    for (int64_t j = 2; j <= n + 1; ++j) start_[j] += start_[j - 1];
    // Filling row j moves start_[j + 1] from its start to its end, which is where the next row starts.
    for (int64_t i = 0; i < m; ++i)
      a.entries(i, [&](int64_t j, T v) {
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

// What a row of the result is made of: calls f(column, value), a column any number of times.
template <class T, class I>
struct Sum {
  Rows<T, I> a, b;
  T beta;
  template <class F>
  void terms(int64_t row, F f) const {
    a.entries(row, f);
    b.entries(row, [&](int64_t j, T v) { f(j, beta * v); });
  }
  int64_t width(Range rows) const {
    int64_t last = -1;
    for (int64_t i = rows.first; i < rows.end(); ++i) terms(i, [&](int64_t j, T) { last = std::max(last, j); });
    return last + 1;
  }
};
template <class T, class I>
struct Product {
  Rows<T, I> a, b;
  int64_t columns;
  template <class F>
  void terms(int64_t row, F f) const {
    a.entries(row, [&](int64_t l, T v) { b.entries(l, [&](int64_t j, T w) { f(j, v * w); }); });
  }
  int64_t width(Range) const { return columns; }
};

template <class F>
void on_rows(int64_t rows, int64_t not_worth_a_team, F f) {
  const int64_t threads = rows <= not_worth_a_team && ozr_serv_get_dynamic() ? 1 : threads_for_rows(rows);
  run_team(threads, [&](Team team) { f(last_takes_rest(rows, team.size, team.rank)); });
}

template <class T, class I>
void sort_rows(int64_t rows, T* value, I* column, const I* start) {
  on_rows(rows, 0, [&](Range mine) {
    for (int64_t i = mine.first; i < mine.end(); ++i)
      sort_row(column + start[i] - 1, value + start[i] - 1, start[i + 1] - start[i]);
  });
}

constexpr int64_t small_result = 5000;  // rows

template <class T, class I>
struct Result {
  T* c;
  I *jc, *ic;
  I room;

  // Sets the pointers ic; gives the first row that ends beyond `limit` entries, or 0.
  template <class Terms>
  int64_t count(const Terms& of, int64_t rows, int64_t limit, std::atomic<bool>& no_memory) const {
    on_rows(rows, small_result, [&](Range mine) {
      const int64_t width = of.width(mine);
      const WorkArray<int64_t> seen(width);  // the last row that had this column, from 1
      if (!seen) return no_memory.store(true);
      std::fill_n(seen.data(), width, 0);
      for (int64_t i = mine.first; i < mine.end(); ++i) {
        I found = 0;
        of.terms(i, [&](int64_t j, T) {
          if (seen[j] == i + 1) return;
          seen[j] = i + 1;
          ++found;
        });
        ic[i + 1] = found;
      }
    });
    if (no_memory) return 0;
    ic[0] = 1;
    int64_t total = 0;
    for (int64_t i = 0; i < rows; ++i) {
      total += ic[i + 1];
      if (total > limit) return i + 1;
      ic[i + 1] = static_cast<I>(total + 1);
    }
    return 0;
  }

  // Sets the entries, where ic has room for them.
  template <class Terms>
  void fill(const Terms& of, int64_t rows, bool sorted, std::atomic<bool>& no_memory) const {
    on_rows(rows, small_result, [&](Range mine) {
      const int64_t width = of.width(mine);
      const WorkArray<int64_t> place(width);  // where this column has its entry, from 1; older rows end before
      if (!place) return no_memory.store(true);
      std::fill_n(place.data(), width, 0);
      for (int64_t i = mine.first; i < mine.end(); ++i) {
        const int64_t first = ic[i] - 1;
        int64_t next = first;
        of.terms(i, [&](int64_t j, T v) {
          if (place[j] > first) {
            c[place[j] - 1] += v;
          } else {
            jc[next] = static_cast<I>(j + 1);
            c[next] = v;
            place[j] = ++next;
          }
        });
        if (sorted) sort_row(jc + first, c + first, next - first);
      }
    });
  }

  template <class Terms>
  I build(const Terms& of, I request, int64_t rows, bool sorted) const {
    std::atomic<bool> no_memory{false};
    if (request == 0 || request == 1) {
      const int64_t limit =
          std::min<int64_t>(request == 0 ? room : std::numeric_limits<I>::max(), std::numeric_limits<I>::max() - 1);
      const int64_t row = count(of, rows, limit, no_memory);
      if (row || request == 1) return static_cast<I>(no_memory ? -1 : row);
    }
    if (!no_memory) fill(of, rows, sorted, no_memory);
    return no_memory ? -1 : 0;
  }
};

template <class T, class I>
void add(ozr_letter transa, const I* request, const I* sort, const I* m, const I* n, const T* a, const I* ja,
         const I* ia, const T* beta, const T* b, const I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax,
         I* info) {
  *info = -1;
  const char op = BlockLetters::operation<T>(*transa);
  if (const Operand<T, I> other(op, *n, *m, {b, jb, ib}); other)
    *info = Result<T, I>{c, jc, ic, *nzmax}.build(Sum<T, I>{{a, ja, ia}, other.rows(), *beta}, *request, *m, true);
}

template <class T, class I>
void multiply_sparse(ozr_letter transa, const I* request, const I* sort, const I* m, const I* n, const I* k, T* a,
                     I* ja, const I* ia, T* b, I* jb, const I* ib, T* c, I* jc, I* ic, const I* nzmax, I* info) {
  *info = -1;
  const char op = BlockLetters::operation<T>(*transa);
  const int64_t how = *sort;
  if (how == 1 || how == 3 || how == 4 || how == 6) sort_rows(*m, a, ja, ia);
  if (how == 2 || how == 3 || how == 5 || how == 6) sort_rows(op == 'n' ? *n : *m, b, jb, ib);
  if (const Operand<T, I> first(op, *m, *n, {a, ja, ia}); first)
    *info = Result<T, I>{c, jc, ic, *nzmax}.build(Product<T, I>{first.rows(), {b, jb, ib}, *k}, *request,
                                                  op == 'n' ? *m : *n, how < 4 || how > 7);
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
  const Rows<T, I> given{a, ja, ia}, other{b, jb, ib};
  if (const Operand<T, I> first(op, *m, *n, given); first) {
    const Product<T, I> product{first.rows(), other, columns};
    on_rows(rows, std::max(*m, *n) <= 500 ? rows : 0, [&](Range mine) {
      clear(mine);
      for (int64_t i = mine.first; i < mine.end(); ++i) product.terms(i, [&](int64_t j, T v) { c[i + j * ld] += v; });
    });
  } else {  // without a transpose every row can reach all of C
    clear({0, rows});
    for (int64_t l = 0; l < *m; ++l)
      given.entries(l, [&](int64_t i, T v) {
        other.entries(l, [&](int64_t j, T w) { c[i + j * ld] += (op == 'c' ? conjugate(v) : v) * w; });
      });
  }
}

constexpr auto csradd = [](auto... a) { add(a...); };
constexpr auto csrmultcsr = [](auto... a) { multiply_sparse(a...); };
constexpr auto csrmultd = [](auto... a) { multiply_dense(a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR_WITH_CSR, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
