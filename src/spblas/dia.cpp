// Entries for matrices in diagonal storage (DIA). Products go along the diagonals, which are vectors for the processor,
// and every thread computes its own rows of the result; solves take the rows one by one, like those of all formats.
#include "common/any_index.h"
#include "common/team.h"
#include "spblas/diagonals.h"
#include "spblas/engine.h"
#include "spblas/entries.h"
#include "spblas/operations.h"

namespace ozr::spblas {
namespace {

// What becomes of the values of a diagonal before they are factors.
template <class T>
struct Signs {
  real_t<T> real, imaginary;
  T operator()(T v) const {
    if constexpr (is_complex<T>) return T(real * v.real(), imaginary * v.imag());
    else return real * v;
  }
};

// sum(i, c) += value(i) * x(i, c)
template <int bytes, int columns, class T>
void add_products(int64_t n, Signs<T> signs, const T* values, View<const T, false> x, View<T, false> sum) {
  using C = Cells<T, bytes>;
  int64_t i = 0;
  for (; i + C::elements <= n; i += C::elements) {
    const auto factors = C::factors(C::load(values[i]), signs.real, signs.imaginary);
    for (int c = 0; c < columns; ++c) C::store(sum(i, c), C::load(sum(i, c)) + factors * C::load(x(i, c)));
  }
  for (; i < n; ++i)
    for (int c = 0; c < columns; ++c) sum(i, c) += signs(values[i]) * x(i, c);
}

// So many rows that the values of some diagonals stay in the first cache for all columns.
template <class T>
constexpr int64_t tile = 2048 / sizeof(T);

// Adds what the own parts of the entries, or the mirrored ones, give to these rows, which lie at `sum`.
template <int columns, class T>
void add_parts(const Plan<T>& plan, const Diagonals<T, AnyIndex>& a, bool own, Range rows, View<const T, false> x,
               View<T, false> sum) {
  const int64_t reach = plan.own && plan.mirrored ? a.order() : a.columns();
  const Conjugation<T> conjugate = own ? plan.conjugate_own : plan.conjugate_mirrored;
  const real_t<T> sign = own || plan.own_factor == plan.mirrored_factor ? 1 : -1;
  const Signs<T> signs{sign, sign * conjugate.sign};
  a.diagonals([&](int64_t distance, const T* values) {
    const bool inside = plan.whole || distance * plan.side < 0;
    if (!inside && (distance != 0 || !plan.stored_diagonal || (!own && plan.own))) return;
    // Entry (i, i + distance) adds to row i its product with x(i + distance), or the other way round.
    const int64_t to = own ? 0 : distance, from = own ? distance : 0;
    const int64_t first = std::max({rows.first - to, int64_t{0}, -distance});
    const int64_t end = std::min({rows.end() - to, a.lines(), reach - distance});
    if (first >= end) return;
    const View<const T, false> operand{&x(first + from, 0), x.ld};
    const View<T, false> result{&sum(first + to - rows.first, 0), sum.ld};
    with_vectors([=]<int bytes> { add_products<bytes, columns>(end - first, signs, values + first, operand, result); });
  });
}

// The first row from here on to which any diagonal may add: most of a very wide result only has beta.
template <class T>
int64_t next_reached(const Plan<T>& plan, const Diagonals<T, AnyIndex>& a, Range rows) {
  int64_t next = rows.end();
  const auto reached = [&](int64_t first) {
    if (rows.first < first + a.lines()) next = std::min(next, std::max(first, rows.first));
  };
  if (plan.own || plan.ones) reached(0);
  if (plan.mirrored) a.diagonals([&](int64_t distance, const T*) { reached(distance); });
  return next;
}

// Y := alpha*op(A)*X + beta*Y, for at most a tile of its rows.
template <int columns, class T>
void multiply_rows(const Plan<T>& plan, const Diagonals<T, AnyIndex>& a, Range rows, View<const T, false> x,
                   View<T, false> y) {
  alignas(64) T sums[columns * tile<T>] = {};
  const View<T, false> sum{sums, tile<T>};
  for (const bool own : {true, false})
    if (own ? plan.own : plan.mirrored) add_parts<columns>(plan, a, own, rows, x, sum);
  scale(plan.beta, y, rows, {0, columns});
  for (int c = 0; c < columns; ++c) {
    with_vectors([n = rows.count, factor = plan.own_factor, from = &sum(0, c), to = &y(rows.first, c)]<int bytes> {
      add_scaled<bytes>(n, factor, Conjugation<T>(), from, to);
    });
    if (plan.ones)
      for (int64_t i = rows.first; i < std::min(rows.end(), a.order()); ++i) y(i, c) += plan.own_factor * x(i, c);
  }
}

template <class T>
void multiply_diagonals(Code code, const Diagonals<T, AnyIndex>& a, T alpha, View<const T, false> x, T beta,
                        View<T, false> y, int64_t columns) {
  const int64_t length = a.result(code).count;
  if (columns < 1 || length < 1 || multiply_without_entries(code, a, alpha, x, beta, y, columns)) return;
  const Plan<T> plan(code, alpha, beta);
  run_team(threads_for_lines(a, columns, 40000), [&](Team team) {
    const Range mine = block_split(length, team.size, team.rank, line_columns<T>);
    for (Range rest = mine; !rest.empty();) {
      const int64_t first = next_reached(plan, a, rest);
      scale(beta, y, {rest.first, first - rest.first}, {0, columns});
      const Range rows{first, std::min(tile<T>, mine.end() - first)};
      rest = {rows.end(), mine.end() - rows.end()};
      if (rows.empty()) return;
      int64_t c = 0;
      for (; c + 4 <= columns; c += 4) multiply_rows<4>(plan, a, rows, x.from_column(c), y.from_column(c));
      for (; c < columns; ++c) multiply_rows<1>(plan, a, rows, x.from_column(c), y.from_column(c));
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
    multiply_diagonals(code, a, *alpha, View<const T, false>{b, *ldb}, *beta, View<T, false>{c, *ldc}, *n);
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
