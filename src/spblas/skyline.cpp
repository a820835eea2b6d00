// Entries for matrices in skyline storage (SKY): the rows of a lower triangle, or the columns of an upper one, each
// from its first entry to the diagonal. The base of the pointers is what the first one says.
#include "spblas/skyline.h"

#include <memory>

#include "common/hot_team.h"
#include "common/work.h"
#include "spblas/entries.h"
#include "spblas/threaded.h"

namespace ozr::spblas {
namespace {

// Fewer columns go one by one. Long rows have neighbouring entries enough to fill a vector.
template <class T>
int64_t least_together(const Skyline<T>& a) {
  return a.stored() < 32 * a.lines() ? 2 : std::max(line_columns<T> / 2, 3);
}
template <class T>
int64_t columns_together(const Skyline<T>& a, int64_t columns) {
  return columns < least_together(a) || vector_bytes() == 16 ? 1 : std::min<int64_t>(columns, line_columns<T>);
}

// Calls f.operator()<whether entries count where they are, whether they count mirrored>().
template <class T, class F>
void with_parts(const Plan<T>& plan, F f) {
  if (!plan.mirrored) f.template operator()<true, false>();
  else if (!plan.own) f.template operator()<false, true>();
  else f.template operator()<true, true>();
}

template <class T>
void multiply_rows(const Plan<T>& plan, const Skyline<T>& a, Range rows, int64_t columns, const T* x, T* y) {
  with_parts(plan, [&]<bool own, bool mirrored> {
    if (columns == 1) return multiply_rows<own, mirrored>(OneVector<T>(), plan, a, rows, x, y);
    with_row<T>(columns, [=]<int width>(Columns<width>) {
      constexpr int row = width * sizeof(T);
      with_vectors<32, row>([=]<int bytes> {
        multiply_rows<own, mirrored>(Vectors<std::min(bytes, row), T, Columns<width>>(), plan, a, rows, x, y);
      });
    });
  });
}

// What the rows of one thread add to a result: its own rows directly, and apart what belongs to other threads. Some
// rows at a time have sums of their own, so that the long columns of single precision keep their digits.
template <class T>
class SkylineShare {
 public:
  void multiply(const Plan<T>& plan, const Skyline<T>& a, Range rows, View<const T, false> x, View<T, false> y,
                int64_t columns) {
    rows_ = rows;
    first_ = rows.first;
    bool directly = true;
    for_pieces([&](Range piece, int64_t) { directly = directly && goes_directly(a, piece, plan, columns); });
    if (!directly && !prepare(a, plan, columns)) {
      left_ = rows;
      return scale(plan.beta, y, rows, {0, columns});
    }
    for_pieces([&](Range piece, int64_t p) {
      if (directly || goes_directly(a, piece, plan, columns)) {
        scale(plan.beta, y, piece, {0, columns});
        for (int64_t c = 0; c < columns; ++c) multiply_rows(plan, a, piece, 1, &x(0, c), &y(0, c));
        return;
      }
      const int64_t first = firsts_[p];
      const Range reach{first, piece.end() - first};
      for (int64_t c = 0, width; c < columns; c += width) {
        width = columns_together(a, columns - c);
        const int64_t step = step_of<T>(width);
        const auto from = x.from_column(c);
        if (width > 1) copy_rows(T(1), from, reach, width, x_.data(), step);
        std::fill_n(sums_.data(), reach.count * step, T(0));
        multiply_rows(plan, a, piece, width, width > 1 ? x_.data() - first * step : from.data,
                      sums_.data() - first * step);
        const auto give = [&, column = c](auto into, int64_t begin, int64_t end, View<T, false> to) {
          rows_to_columns<into>(sums_.data() + (begin - first) * step, step, end - begin, width, &to(begin, column),
                                to.ld);
        };
        constexpr std::integral_constant<Into, Into::set> set;
        constexpr std::integral_constant<Into, Into::add> add;
        if (plan.mirrored) {
          const int64_t own = std::max(first, rows_.first);
          give(add, first, own, apart());
          give(add, own, piece.first, y);
        }
        if (plan.beta == T(0)) {
          give(set, piece.first, piece.end(), y);
        } else {
          scale(plan.beta, y, piece, {c, width});
          give(add, piece.first, piece.end(), y);
        }
      }
    });
    // Whoever gives memory back finds it again in the next call: that must be this thread.
    x_ = WorkArray<T>();
    sums_ = WorkArray<T>();
  }
  // The rows for which there was no memory: they only have beta.
  Range left() const { return left_; }

  // Adds what this share has for the rows of another one.
  void add_to(const SkylineShare& other, View<T, false> y, int64_t columns) const {
    const int64_t first = std::max(first_, other.rows_.first), end = std::min(rows_.first, other.rows_.end());
    for_elements<false>({first, end - first}, {0, columns}, [&](int64_t i, int64_t c) { y(i, c) += apart()(i, c); });
  }

 private:
  static constexpr int64_t most_rows = 512;

  // One vector goes without work memory where no row of another thread and no long column is in the way. Where rows are
  // short, few reach far enough to make a column long.
  bool goes_directly(const Skyline<T>& a, Range piece, const Plan<T>& plan, int64_t columns) const {
    // Where copies pay: a row takes as long as two numbers.
    if (columns > 1 && a.stored() * columns * (is_complex<T> ? 2 : 1) > 2 * a.lines() + 200) return false;
    if (!plan.mirrored) return true;
    const int64_t entries = a.before(piece.end()) - a.before(piece.first);
    return (rows_.first == 0 || piece.first - entries >= rows_.first) &&
           (sizeof(real_t<T>) == 8 || entries < 32 * most_rows);
  }

  bool prepare(const Skyline<T>& a, const Plan<T>& plan, int64_t columns) {
    firsts_ = WorkArray<int64_t>(rows_.count / most_rows + 1);
    if (!firsts_) return false;
    int64_t most = 1, lowest = rows_.first;
    for_pieces([&](Range piece, int64_t p) {
      if (goes_directly(a, piece, plan, columns)) return;
      const int64_t first = firsts_[p] = a.first_column(piece);
      if (plan.mirrored) lowest = std::min(lowest, first);
      most = std::max(most, piece.end() - first);
    });
    const int64_t step = step_of<T>(columns_together(a, columns));
    apart_ = WorkArray<T>((rows_.first - lowest) * columns);
    x_ = WorkArray<T>(most * step);
    sums_ = WorkArray<T>(most * step);
    if (!apart_ || !x_ || !sums_) return false;
    first_ = lowest;
    std::fill_n(apart_.data(), (rows_.first - first_) * columns, T(0));
    return true;
  }

  // Calls f(some rows, the number of the piece).
  template <class F>
  void for_pieces(F f) const {
    for (int64_t p = 0, i = rows_.first; i < rows_.end(); ++p, i += most_rows)
      f(Range{i, std::min(most_rows, rows_.end() - i)}, p);
  }
  View<T, false> apart() const { return {apart_.data() - first_, rows_.first - first_}; }

  Range rows_, left_;
  int64_t first_ = 0;
  WorkArray<int64_t> firsts_;
  WorkArray<T> apart_, x_, sums_;
};

template <class T>
void multiply_skyline(Code code, const Skyline<T>& a, T alpha, View<const T, false> x, T beta, View<T, false> y,
                      int64_t columns) {
  const Range result = a.result(code), all{0, columns};
  if (columns < 1 || result.empty() || multiply_without_entries(code, a, alpha, x, beta, y, columns)) return;
  const Plan<T> plan(code, alpha, beta);
  const auto column_by_column = [&](Range rows) {
    for (int64_t c = 0; c < columns && !rows.empty(); ++c) multiply_rows(plan, a, rows, 1, &x(0, c), &y(0, c));
  };
  const int64_t threads =
      plan.mirrored ? threads_for_one_result<T>(a, columns) : threads_for_lines<T>(a, columns, 8000);
  const auto scale_beyond = [&] {  // what a smaller square does not reach
    scale(beta, y, {a.lines(), result.count - a.lines()}, all);
  };
  if (code.type == 'd') {
    run_hot_team(threads, [&](Team team) { multiply_diagonal(plan, a, a.cut(team.size, team.rank), all, x, y); });
    return scale_beyond();
  }
  SkylineShare<T> only;  // one thread needs no memory for shares, which takes as long as a small product
  const std::unique_ptr<SkylineShare<T>[]> several(threads > 1 ? new (std::nothrow) SkylineShare<T>[threads] : nullptr);
  SkylineShare<T>* const shares = threads > 1 ? several.get() : &only;
  if (!shares) {
    scale(beta, y, result, all);
    return column_by_column({0, a.lines()});
  }
  const int ran = run_hot_team(threads, [&](Team team) {
    shares[team.rank].multiply(plan, a, a.cut(team.size, team.rank), x, y, columns);
    if (!plan.mirrored) return;
    team.barrier();
    for (int other = team.rank + 1; other < team.size; ++other) shares[other].add_to(shares[team.rank], y, columns);
  });
  for (int t = 0; t < ran; ++t) column_by_column(shares[t].left());
  scale_beyond();
}

template <class T>
void solve_skyline(Code code, const Skyline<T>& a, T alpha, View<const T, false> b, View<T, false> y, int64_t columns) {
  const bool transposed = code.op == 't' || code.op == 'c', ones = code.diagonal == 'u';
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const auto together = [&]<int width>(Columns<width>, int64_t, T* data, int64_t) {
    constexpr int row = width * sizeof(T);
    with_vectors<32, row>([=]<int bytes> {
      using Loops = Vectors<std::min(bytes, row), T, Columns<width>>;
      if (transposed) solve_rows<true>(Loops(), conjugate, ones, a, data);
      else solve_rows<false>(Loops(), conjugate, ones, a, data);
    });
  };
  const auto apart = [&](int64_t left, View<T, false> to) {
    for (int64_t c = 0; c < left; ++c)
      transposed ? solve_apart<true>(conjugate, ones, a, &to(0, c)) : solve_apart<false>(conjugate, ones, a, &to(0, c));
  };
  share_solves(code, a, alpha, b, y, columns, [&](Range mine) {
    if (code.type == 'd') return solve_diagonal(code, a, alpha, b, y, mine);
    solve_together(alpha, b, y, a.order(), mine, least_together(a), together, apart);
  });
}

struct SkylineFormat : BlockLetters {
  // A general or unknown type is the identity.
  template <class T>
  static Code product(char transa, const char* matdescra) {
    const char type = matrix_type(matdescra[0]);
    if (!type || type == 'g') return {operation<T>(transa), 'd', 'l', 'u'};
    return {operation<T>(transa), type, lower_or_upper(matdescra[1]), ones_or_stored(matdescra[2])};
  }

  // The columns of an upper triangle are the rows of its transpose.
  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* pntr, const I*, const I*, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
    if (*m < 1 || *n < 1 || *k < 1) return;
    const bool lower = code.triangle == 'l';
    if (!lower) code = of_transpose(code);
    multiply_skyline(code, Skyline<T>(code, lower ? *m : *k, lower ? *k : *m, val, pntr), *alpha,
                     View<const T, false>{b, *ldb}, *beta, View<T, false>{c, *ldc}, *n);
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* pntr, const I*,
                    const I*, const T* b, const I* ldb, T* c, const I* ldc) {
    if (*m < 1) return;
    if (code.triangle != 'l') code = of_transpose(code);
    solve_skyline(code, Skyline<T>(code, *m, *m, val, pntr), *alpha, View<const T, false>{b, *ldb},
                  View<T, false>{c, *ldc}, *n);
  }
};

// Two arrays hold a skyline; the places of the other two are not looked at.
constexpr auto skymv = [](auto op, auto m, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mv(SkylineFormat(), op, m, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skymm = [](auto op, auto m, auto n, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mm(SkylineFormat(), op, m, n, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysv = [](auto op, auto m, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sv(SkylineFormat(), op, m, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysm = [](auto op, auto m, auto n, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sm(SkylineFormat(), op, m, n, alpha, descr, val, pntr, pntr, pntr, a...);
};

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_SKY, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
