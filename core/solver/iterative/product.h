// Products with B that have the same bits on any number of threads and beside any other columns: each row is summed by
// itself, also where B is a triangle or is transposed. The sparse BLAS would add up what each thread has.
#pragma once

#include "core/solver/data.h"
#include "core/solver/iterative/twofold.h"

namespace ozr::solver {

// y := op(B) x with these values, for so many columns side by side.
template <class I, class T>
OZR_API void multiply_by_b(SolverData<I>& data, const T* values, Op op, const T* x, T* y, int64_t columns = 1);

// Some rows of it, by one thread of a team. `y` has only these rows, and its columns lie so far apart. It needs the
// lists.
template <class I, class T>
void multiply_rows(const SolverData<I>& data, const T* values, Op op, const T* x, Range rows, int64_t columns, T* y,
                   int64_t apart);

// r := b - op(B) x. No b counts as zeros. False without memory.
template <class I, class T>
bool find_exact_residual(SolverData<I>& data, const T* values, Op op, const T* b, const Twofold<T>* x, Twofold<T>* r,
                         int64_t columns);
// y := op(B) x, rounded only at the end. False without memory.
template <class I, class T>
bool multiply_exactly(SolverData<I>& data, const T* values, Op op, const T* x, T* y, int64_t columns);

// terms += |op(B)| (|x| + least)
template <class I, class T>
void add_terms(SolverData<I>& data, const T* values, Op op, const T* x, double least, double* terms);

// Without `least`, in the way of multiply_rows(). Of complex x it takes the sizes, which are dear to find for each
// entry.
template <class T>
using Sized = std::conditional_t<is_complex<T>, double, T>;
template <class I, class T>
void add_terms(const SolverData<I>& data, const T* values, Op op, const Sized<T>* x, Range rows, int64_t columns,
               double* terms, int64_t apart);

// Row i of op(B) x, and the sum of the sizes of its terms. It needs the lists.
template <class T>
struct RowOfProduct {
  T value = 0;
  double terms = 0;
};
template <class I, class T>
RowOfProduct<T> multiply_row(const SolverData<I>& data, const T* values, Op op, const T* x, int64_t i);

// Makes `data.columns`, the lists, if op(B) has to be read by columns. False without memory.
template <class I>
bool list_columns(SolverData<I>& data, Op op);

struct Entry {
  int64_t place, column;  // in B's values, and in op(B)
  bool mirrored;
};
// visit(first, end, entry) for each list of entries that row i of op(B) has, of which entry(k) is one. A triangle has
// two lists a row. It needs the lists by columns. A call for each row would take longer than most rows.
template <class I, class Visit>
[[gnu::always_inline]] inline void for_each_list(const SolverData<I>& data, Op op, int64_t i, Visit visit) {
  const bool triangle = !data.full_storage;
  const ColumnLists<I>& lists = data.columns;
  // The diagonal entry of an upper triangle is the last of its column, and counts with the row.
  if (triangle || op != Op::plain)
    visit(lists.first[i], lists.first[i + 1] - triangle, [&](int64_t k) {
      return Entry{lists.place[k], lists.row[k], true};
    });
  if (triangle || op == Op::plain)
    visit(data.ia[i], data.ia[i + 1], [&](int64_t k) { return Entry{k, data.ja[k], false}; });
}

}  // namespace ozr::solver
