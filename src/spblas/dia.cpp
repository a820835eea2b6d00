// Entries for matrices in diagonal storage (DIA). Products go along the diagonals, which are vectors for the processor,
// and every thread computes its own rows of the result; solves take the rows one by one, like those of all formats.
#include "common/team.h"
#include "spblas/any_index.h"
#include "spblas/diagonals.h"
#include "spblas/engine.h"
#include "spblas/entries.h"
#include "spblas/operations.h"

namespace ozr::spblas {
namespace {

template <int bytes, class T>
void add_products(int64_t n, Conjugation<T> conjugate, const T* values, const T* x, T* sum) {
  using C = Cells<T, bytes>;
  int64_t i = 0;
  for (; i + C::elements <= n; i += C::elements)
    C::store(sum[i], C::load(sum[i]) + C::times(C::load(values[i]), conjugate.sign, C::load(x[i])));
  for (; i < n; ++i) sum[i] += conjugate(values[i]) * x[i];
}

template <int bytes, class T>
void add_scaled(int64_t n, T factor, const T* sum, T* y) {
  using C = Cells<T, bytes>;
  int64_t i = 0;
  for (; i + C::elements <= n; i += C::elements) C::store(y[i], C::load(y[i]) + C::times(factor, C::load(sum[i])));
  for (; i < n; ++i) y[i] += factor * sum[i];
}

// So many rows that the values of some diagonals stay in the first cache for all columns.
template <class T>
constexpr int64_t tile = 2048 / sizeof(T);

// sum := what the own parts of the entries, or the mirrored ones, give to these rows.
template <class T>
void sum_up(const Plan<T>& plan, const Diagonals<T, AnyIndex>& a, bool own, Range rows, const T* x, T* sum) {
  const int64_t columns = plan.own && plan.mirrored ? a.order() : a.columns();
  std::fill_n(sum, rows.count, T(0));
  a.diagonals([&](int64_t distance, const T* values) {
    const bool inside = plan.whole || distance * plan.side < 0;
    if (!inside && (distance != 0 || !plan.stored_diagonal || (!own && plan.own))) return;
    // Entry (i, i + distance) adds to row i its product with x(i + distance), or the other way round.
    const int64_t to = own ? 0 : distance, from = own ? distance : 0;
    const int64_t first = std::max({rows.first - to, int64_t{0}, -distance});
    const int64_t end = std::min({rows.end() - to, a.lines(), columns - distance});
    if (first >= end) return;
    const Conjugation<T> conjugate = own ? plan.conjugate_own : plan.conjugate_mirrored;
    with_vectors([=]<int bytes> {
      add_products<bytes>(end - first, conjugate, values + first, x + first + from, sum + first + to - rows.first);
    });
  });
}

// y := alpha*op(A)*x + beta*y, for at most a tile of its rows.
template <class T>
void multiply_rows(const Plan<T>& plan, const Diagonals<T, AnyIndex>& a, Range rows, const T* x, T* y) {
  T sum[tile<T>];
  scale(plan.beta, View<T, false>{y}, rows, {0, 1});
  for (const bool own : {true, false}) {
    if (!(own ? plan.own : plan.mirrored)) continue;
    sum_up(plan, a, own, rows, x, sum);
    const T factor = own ? plan.own_factor : plan.mirrored_factor;
    with_vectors([&, to = y + rows.first]<int bytes> { add_scaled<bytes>(rows.count, factor, sum, to); });
  }
  if (plan.ones)
    for (int64_t i = rows.first; i < std::min(rows.end(), a.order()); ++i) y[i] += plan.own_factor * x[i];
}

template <class T>
void multiply_diagonals(Code code, const Diagonals<T, AnyIndex>& a, T alpha, const T* b, int64_t ldb, T beta, T* c,
                        int64_t ldc, int64_t columns) {
  const int64_t length = code.op == 't' || code.op == 'c' ? a.columns() : a.rows();
  if (columns < 1 || length < 1) return;
  const bool only_scales = alpha == T(0) || !code.type;
  const Plan<T> plan(code, alpha, beta);
  run_team(threads_for_lines(a, columns, 8000), [&](Team team) {
    const Range mine = block_split(length, team.size, team.rank, line_columns<T>);
    if (only_scales) return scale(beta, View<T, false>{c, ldc}, mine, {0, columns});
    for (Range rows{mine.first, 0}; rows.first < mine.end(); rows.first += tile<T>) {
      rows.count = std::min(tile<T>, mine.end() - rows.first);
      for (int64_t j = 0; j < columns; ++j) multiply_rows(plan, a, rows, b + j * ldb, c + j * ldc);
    }
  });
}

// Distances have no base, and dense matrices lie by columns whatever the last letter says.
struct DiagonalFormat : Letters {
  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc,
                       const T* beta) {
    const Diagonals<T, AnyIndex> a(code, *m, *k, val, *lval, idiag, *ndiag);
    multiply_diagonals(code, a, *alpha, b, *ldb, *beta, c, *ldc, *n);
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* lval,
                    const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc) {
    const Diagonals<T, const I*> a(code, *m, *m, val, *lval, idiag, *ndiag);
    spblas::solve(code, a, false, *alpha, b, *ldb, c, *ldc, *n);
  }
};

constexpr auto diamv = [](auto... a) { mv(DiagonalFormat(), a...); };
constexpr auto diamm = [](auto... a) { mm(DiagonalFormat(), a...); };
constexpr auto diasv = [](auto... a) { sv(DiagonalFormat(), a...); };
constexpr auto diasm = [](auto... a) { sm(DiagonalFormat(), a...); };
constexpr auto diagemv = [](auto... a) { gemv(DiagonalFormat(), 1, a...); };
constexpr auto diasymv = [](auto uplo, auto... a) { symv(DiagonalFormat(), 1, lower_or_upper(*uplo), a...); };
constexpr auto diatrsv = [](auto... a) { trsv(DiagonalFormat(), 1, a...); };

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_DIA, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
