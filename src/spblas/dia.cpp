// Entries for matrices in diagonal storage (DIA). Products go along the diagonals, which are vectors for the processor,
// and every thread computes its own rows of the result; solves take the rows one by one, through a list of the
// diagonals.
#include "common/hot_team.h"
#include "spblas/diagonals.h"
#include "spblas/engine.h"
#include "spblas/entries.h"
#include "spblas/operations.h"
#include "spblas/threaded.h"
#include "spblas/together.h"

namespace ozr::spblas {
namespace {

// What becomes of the values of a diagonal before they are factors.
template <class T>
struct Scaled {
  T factor;
  Conjugation<T> conjugate;
  T operator()(T v) const { return factor * conjugate(v); }
  template <class C>
  auto of(const typename C::Cell& values) const {
    return C::factors(C::factor_of_conjugated(factor, conjugate.sign) * values);
  }
};

// sum(i, c) += scaled(value(i)) * x(i, c). Ever shorter vectors take what is left over.
template <int bytes, int columns, class T>
void add_products(int64_t n, Scaled<T> scaled, const T* values, View<const T, false> x, View<T, false> sum) {
  using C = Cells<T, bytes>;
  int64_t i = 0;
  for (; i + C::elements <= n; i += C::elements) {
    const auto factors = scaled.template of<C>(C::load(values[i]));
    for (int c = 0; c < columns; ++c) C::store(sum(i, c), C::load(sum(i, c)) + factors * C::load(x(i, c)));
  }
  if constexpr (bytes > 16) {
    const View<const T, false> operand{&x(i, 0), x.ld};
    return add_products<bytes / 2, columns>(n - i, scaled, values + i, operand, {&sum(i, 0), sum.ld});
  }
  for (; i < n; ++i)
    for (int c = 0; c < columns; ++c) sum(i, c) += scaled(values[i]) * x(i, c);
}

// So many rows that the values of some diagonals stay in the first cache for all columns.
template <class T>
constexpr int64_t tile = 2048 / sizeof(T);

// The lines whose entry at this distance adds to these rows of the result, to its own one or mirrored. Entry
// (i, i + distance) adds to row i its product with x(i + distance), or the other way round.
template <class T>
Range lines_for(const Plan<T>& plan, const Diagonals<T>& a, bool own, int64_t distance, Range rows) {
  const bool inside = plan.whole || distance * plan.side < 0;
  if (!inside && (distance != 0 || !plan.stored_diagonal || (!own && plan.own))) return {0, 0};
  const int64_t reach = plan.own && plan.mirrored ? a.order() : a.columns(), to = own ? 0 : distance;
  const int64_t first = std::max({rows.first - to, int64_t{0}, -distance});
  return {first, std::max<int64_t>(std::min({rows.end() - to, a.lines(), reach - distance}) - first, 0)};
}

// Adds what the own parts of the entries, or the mirrored ones, give to these rows, which lie at `sum`.
template <int bytes, int columns, class T>
void add_parts(const Plan<T>& plan, const Diagonals<T>& a, bool own, Range rows, Scaled<T> scaled,
               View<const T, false> x, View<T, false> sum) {
  a.diagonals([&](int64_t distance, const T* values) {
    const Range lines = lines_for(plan, a, own, distance, rows);
    if (lines.empty()) return;
    const int64_t to = own ? 0 : distance, from = own ? distance : 0;
    const View<const T, false> operand{&x(lines.first + from, 0), x.ld};
    const View<T, false> result{&sum(lines.first + to - rows.first, 0), sum.ld};
    add_products<bytes, columns>(lines.count, scaled, values + lines.first, operand, result);
  });
}

// Adds to y what the entries give, for any number of rows.
template <int columns, class T>
void add_entries(const Plan<T>& plan, const Diagonals<T>& a, Range rows, View<const T, false> x, View<T, false> y) {
  with_vectors<32>([&]<int bytes> {
    for (const bool own : {true, false}) {
      if (!(own ? plan.own : plan.mirrored)) continue;
      const Scaled<T> scaled{own ? plan.own_factor : plan.mirrored_factor,
                             own ? plan.conjugate_own : plan.conjugate_mirrored};
      add_parts<bytes, columns>(plan, a, own, rows, scaled, x, {&y(rows.first, 0), y.ld});
    }
    const int64_t ones = plan.ones ? std::min(rows.end(), a.order()) - rows.first : 0;
    for (int c = 0; c < columns; ++c)
      add_scaled<bytes>(ones, plan.mirrored_factor, Conjugation<T>(), &x(rows.first, c), &y(rows.first, c));
  });
}

// The same entry by entry, each for all columns: for so few rows that vectors along a diagonal would stay empty, and
// for old processors.
template <class T>
void add_few_rows(const Plan<T>& plan, const Diagonals<T>& a, Range rows, View<const T, false> x, View<T, false> y,
                  int64_t columns) {
  const auto add = [=](T factor, int64_t from, int64_t to) {
    for (int64_t c = 0; c < columns; ++c) y(to, c) += factor * x(from, c);
  };
  a.diagonals([&](int64_t distance, const T* values) {
    const Range own = plan.own ? lines_for(plan, a, true, distance, rows) : Range{};
    for (int64_t i = own.first; i < own.end(); ++i)
      add(plan.own_factor * plan.conjugate_own(values[i]), i + distance, i);
    const Range mirrored = plan.mirrored ? lines_for(plan, a, false, distance, rows) : Range{};
    for (int64_t i = mirrored.first; i < mirrored.end(); ++i)
      add(plan.mirrored_factor * plan.conjugate_mirrored(values[i]), i, i + distance);
  });
  for (int64_t i = 0; plan.ones && i < std::min(rows.end(), a.order()); ++i) add(plan.own_factor, i, i);
}

template <class T>
void multiply_diagonals(Code code, const Diagonals<T>& a, T alpha, View<const T, false> x, T beta, View<T, false> y,
                        int64_t columns) {
  const int64_t length = a.result(code).count;
  if (columns < 1 || length < 1 || multiply_without_entries(code, a, alpha, x, beta, y, columns)) return;
  const Plan<T> plan(code, alpha, beta);
  if (vector_bytes() == 16 || (columns > 1 && std::min(length, a.lines()) < (is_complex<T> ? 6 : 10))) {
    scale(beta, y, {0, length}, {0, columns});
    return add_few_rows(plan, a, {0, length}, x, y, columns);
  }
  run_hot_team(threads_for_lines<T>(a, columns, 40000), [&](Team team) {
    const Range mine = block_split(length, team.size, team.rank, line_columns<T>);
    scale(beta, y, mine, {0, columns});
    for (int64_t first = mine.first; first < mine.end(); first += tile<T>) {
      const Range rows{first, std::min(tile<T>, mine.end() - first)};
      int64_t c = 0;
      const auto multiply = [&]<int together>() {
        for (; c + together <= columns; c += together)
          add_entries<together>(plan, a, rows, x.from_column(c), y.from_column(c));
      };
      multiply.template operator()<4>();
      multiply.template operator()<1>();
    }
  });
}

// The diagonals of a triangle in the order of their use, transposed if the solve is. As a row waits for the one solved
// before it, what near ones give is added last. The main diagonal closes the list.
template <class T>
class Triangle {
 public:
  Triangle(Code code, const Diagonals<T>& a)
      : conjugate_(code.op == 's' || code.op == 'c'),
        ones_(code.diagonal == 'u'),
        order_(a.order()),
        many_(a.stored_diagonals() > few ? WorkArray<Diagonal>(a.stored_diagonals()) : WorkArray<Diagonal>()),
        list_(a.stored_diagonals() > few ? many_.data() : few_) {
    const bool transposed = code.op == 't' || code.op == 'c', lower = code.triangle == 'l';
    forward_ = lower != transposed;
    if (!list_) return;
    const auto add = [&](int64_t distance, const T* values) {
      if (distance == 0 ? ones_ : code.type == 'd' || (distance < 0) != lower) return;
      if (!holds({-a.order(), 2 * a.order() + 1}, distance)) return;  // its values may lie outside all addresses
      beside_ += distance != 0;
      list_[all_++] = transposed ? Diagonal{-distance, values - distance} : Diagonal{distance, values};
    };
    // Most matrices have them in ascending order: then there is nothing to sort, which takes as long as a small solve.
    a.diagonals(add, !lower);
    const auto farther = [](auto& a, auto& b) { return std::abs(a.distance) > std::abs(b.distance); };
    if (!std::is_sorted(list_, list_ + all_, farther)) std::sort(list_, list_ + all_, farther);
  }
  Triangle(const Triangle&) = delete;
  explicit operator bool() const { return list_ != nullptr; }

  // y := inverse(A) * y. Row i lies at i * width.
  template <class Loops>
  void solve(const Loops loops, T* y) const {
    const Diagonal* const list = list_;
    const int64_t n = order_, beside = beside_, all = all_;  // or they are read again after each store
    for (int64_t step = 0; step < n; ++step) {
      const int64_t i = forward_ ? step : n - 1 - step;
      auto value = loops.load(y + i * loops.width);
      for (int64_t d = 0; d < beside; ++d) {
        const int64_t j = i + list[d].distance;
        if (holds({0, n}, j)) loops.subtract(value, conjugate_(list[d].values[i]), y + j * loops.width);
      }
      if (!ones_) {
        T diagonal = 0;
        for (int64_t d = beside; d < all; ++d) diagonal += list[d].values[i];
        value = loops.divided(value, conjugate_(diagonal));
      }
      loops.store(y + i * loops.width, value);
    }
  }
  [[gnu::noinline]] void solve_apart(T* y) const { solve(OneVector<T>(), y); }

 private:
  struct Diagonal {
    int64_t distance;
    const T* values;  // entry (i, i + distance) at values[i]
  };
  Conjugation<T> conjugate_;
  bool ones_, forward_;
  int64_t order_, beside_ = 0, all_ = 0;
  static constexpr int64_t few = 16;  // need no work memory, which takes as long as a small solve
  Diagonal few_[few];
  WorkArray<Diagonal> many_;
  Diagonal* list_;
};

template <class T>
void solve_diagonals(Code code, const Diagonals<T>& a, T alpha, View<const T, false> b, View<T, false> y,
                     int64_t columns) {
  share_solves(code, a, alpha, b, y, columns, [&](Range mine) {
    const Triangle<T> triangle(code, a);
    if (!triangle) {
      if (code.type == 'd') return solve_diagonal(code, a, alpha, b, y, mine);
      copy_scaled(alpha, b, y, a.order(), mine);
      const bool spread = code.op == 't' || code.op == 'c';
      for (int64_t c = mine.first; c < mine.end(); ++c)
        spread ? solve_column<true>(code, a, &y(0, c)) : solve_column<false>(code, a, &y(0, c));
      return;
    }
    const auto together = [&]<int width>(Columns<width>, int64_t, T* data, int64_t) {
      constexpr int row = width * sizeof(T);
      with_vectors<32, row>(
          [&]<int bytes> { triangle.solve(Vectors<std::min(bytes, row), T, Columns<width>>(), data); });
    };
    solve_together(alpha, b, y, a.order(), mine, 2, together, [&](int64_t left, View<T, false> to) {
      for (int64_t c = 0; c < left; ++c) triangle.solve_apart(&to(0, c));
    });
  });
}

// Distances have no base, and dense matrices lie by columns whatever the last letter says.
struct DiagonalFormat : Letters {
  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* lval, const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc,
                       const T* beta) {
    const Diagonals<T> a(code, *m, *k, val, *lval, idiag, *ndiag);
    multiply_diagonals(code, a, *alpha, View<const T, false>{b, *ldb}, *beta, View<T, false>{c, *ldc}, *n);
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* lval,
                    const I* idiag, const I* ndiag, const T* b, const I* ldb, T* c, const I* ldc) {
    const Diagonals<T> a(code, *m, *m, val, *lval, idiag, *ndiag);
    solve_diagonals(code, a, *alpha, View<const T, false>{b, *ldb}, View<T, false>{c, *ldc}, *n);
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
