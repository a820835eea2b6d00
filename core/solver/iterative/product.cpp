#include "core/solver/iterative/product.h"

#include "common/hot_team.h"
#include "core/solver/prepare/input.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I>
bool list_columns(SolverData<I>& data) {
  if (data.columns.first) return true;
  const int64_t n = data.order;
  ColumnLists<I> lists;
  if (!lists.first.take(data, n + 2, 0) || !lists.row.take(data, data.ja.size()) ||
      !lists.place.take(data, data.ja.size()))
    return false;
  for (const I j : data.ja) ++lists.first[j + 2];
  for (int64_t j = 0; j < n; ++j) lists.first[j + 2] += lists.first[j + 1];
  for (int64_t i = 0; i < n; ++i)
    for (int64_t p = data.ia[i]; p < data.ia[i + 1]; ++p) {
      const I to = lists.first[data.ja[p] + 1]++;
      lists.row[to] = i;
      lists.place[to] = p;
    }
  data.columns = std::move(lists);
  return true;
}

template <class I, class T>
class Product {
 public:
  Product(const SolverData<I>& data, const T* values, Op op, const T* x)
      : data_(data),
        values_(values),
        x_(x),
        triangle_(!data.full_storage),
        hermitian_(triangle_ && is_hermitian(data.settings.type)),
        plain_(op == Op::plain),
        conjugated_(op == (hermitian_ ? Op::transposed : Op::conjugate_transposed)) {}

  bool reads_columns() const { return triangle_ || !plain_; }

  T row(int64_t i) const {
    Sum sum = 0;
    if (reads_columns()) {
      const ColumnLists<I>& lists = data_.columns;
      // The diagonal entry of an upper triangle is the last of its column, and counts with the row.
      add(lists.first[i], lists.first[i + 1] - triangle_, sum,
          [&](int64_t q) { return mirrored(lists.place[q]) * x_[lists.row[q]]; });
    }
    if (triangle_ || plain_)
      add(data_.ia[i], data_.ia[i + 1], sum, [&](int64_t p) { return own(p) * x_[data_.ja[p]]; });
    return static_cast<T>(sum);
  }

  // All rows, without the lists.
  void scatter(T* y) const {
    std::fill_n(y, data_.order, T(0));
    for (int64_t i = 0; i < data_.order; ++i)
      for (int64_t p = data_.ia[i]; p < data_.ia[i + 1]; ++p) {
        const int64_t j = data_.ja[p];
        if (triangle_ || plain_) y[i] += own(p) * x_[j];
        if (triangle_ ? i != j : !plain_) y[j] += mirrored(p) * x_[i];
      }
  }

 private:
  using Sum = std::conditional_t<is_complex<T>, cdouble, double>;

  // Long rows part by part. Else rounding errors pile up, and refinement can't solve the equation well.
  template <class Term>
  static void add(int64_t first, int64_t end, Sum& sum, Term term) {
    constexpr int64_t part = 256;
    for (; end - first > part; first += part) {
      Sum of_part = 0;
      for (int64_t k = first; k < first + part; ++k) of_part += term(k);
      sum += of_part;
    }
    for (; first < end; ++first) sum += term(first);
  }

  T own(int64_t p) const { return conjugated_ ? conjugate(values_[p]) : values_[p]; }
  T mirrored(int64_t p) const { return conjugated_ != hermitian_ ? conjugate(values_[p]) : values_[p]; }

  const SolverData<I>& data_;
  const T *const values_, *const x_;
  const bool triangle_, hermitian_, plain_, conjugated_;
};

}  // namespace

template <class I, class T>
void multiply_by_b(SolverData<I>& data, const T* values, Op op, const T* x, T* y) {
  const Product<I, T> product(data, values, op, x);
  if (product.reads_columns() && !list_columns(data)) return product.scatter(y);
  run_hot_team(threads_for_pass(data, data.ja.size()), [&](Team team) {
    const Range rows = block_split(data.order, team.size, team.rank);
    for (int64_t i = rows.first; i < rows.end(); ++i) y[i] = product.row(i);
  });
}

#define INSTANTIATE(I, T) template void multiply_by_b(SolverData<I>&, const T*, Op, const T*, T*);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
