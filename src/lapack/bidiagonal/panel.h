// The panel of the reduction to bidiagonal form: nb rows and columns are reduced, and X and Y come out, with
// which the caller updates the rest: A -= V*Y^H + X*U^H. V lies in the columns of the panel, U^H in its rows.
// The published ?labrd leaves the same results in the same places.
//
// Reflectors from the left and from the right take turns, and the published algorithm reads the whole rest of
// the matrix for each. Here one pass serves a column and the row that follows: as soon as y = tau*A^H*v is
// known for some columns, so is their part g of the row, and these columns are multiplied by g while they are
// in cache. The reflector of the row is u = scale*(g - beta*e1), which gives A*u from A*g.
//
// A step is a column and a row, and its threads meet twice. Small sums every thread works out for itself.
#pragma once

#include "common/meeting.h"
#include "core/lapack/column_groups.h"
#include "core/lapack/householder.h"
#include "core/lapack/serial.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
struct BidiagonalPanel {
  int64_t m, n, nb;
  T* a;
  int64_t lda;
  real_t<T>*d, *e;
  T *tauq, *taup;
  T* x;
  int64_t ldx;
  T* y;
  int64_t ldy;
};

template <class T>
class BidiagonalPanelReduction {
 public:
  BidiagonalPanelReduction(const BidiagonalPanel<T>& panel, int threads)
      : p_(panel),
        lower_(panel.m < panel.n),
        threads_(threads),
        long_(padded(std::max(panel.m, panel.n))),
        short_(2 * std::max<int64_t>(panel.nb, 0) + 1),
        share_(2 * long_ + padded(areas * short_)),
        memory_(long_ + share_ * threads),
        g_(memory_.data()) {}
  explicit operator bool() const { return static_cast<bool>(memory_); }

  void run() {
    run_team(threads_, [&](Team team) { steps(team); });
  }

 private:
  // Column c loses what is below `row`, then `row` what is right of column c+1. c columns and `row` rows are
  // done. The first step of a lower form has no column, the last step may have no row.
  struct Step {
    int64_t c, row;
    bool has_column, has_row;
    int64_t columns_done() const { return std::max<int64_t>(c, 0); }
  };

  void steps(Team team) {
    for (int64_t c = lower_ ? -1 : 0; c < p_.nb; ++c) {
      const int64_t row = lower_ ? c + 1 : c;
      if (row >= p_.m) return;
      const Step s{c, row, c >= 0, row < p_.nb && c + 1 < p_.n};
      const Range columns = share(team, c + 1, p_.n), later_rows = share(team, row + 1, p_.m);
      T tau = 0;
      if (s.has_column) {
        update_column(team, s, share(team, row, p_.m));
        meeting_.wait(team.size);
        tau = reflect_column(team, s);
      }
      pass(team, s, columns, tau);
      meeting_.wait(team.size);
      if (s.has_column) store_column(team, s, later_rows);
      if (s.has_row) finish_row(team, s, columns, later_rows);
    }
  }
  static Range share(Team team, int64_t begin, int64_t end) {
    const Range part = block_split(end - begin, team.size, team.rank);
    return {begin + part.first, part.count};
  }

  // Brings some rows of the column up to date and forms their products with V and X.
  void update_column(Team team, const Step& s, Range rows) const {
    T *const factors = own(team.rank, scratch), *const column = a(rows.first, s.c);
    for (int64_t k = 0; k < s.c; ++k) factors[k] = conjugate(*y(s.c, k));
    serial::gemv('N', rows.count, s.c, T(-1), a(rows.first, 0), p_.lda, factors, 1, T(1), column);
    // The latest row begins here, with a 1 that its owner may not have stored yet.
    for (int64_t k = 0; k < s.row; ++k) factors[k] = k + 1 < s.row ? *a(k, s.c) : T(1);
    serial::gemv('N', rows.count, s.row, T(-1), x(rows.first, 0), p_.ldx, factors, 1, T(1), column);

    T* const sums = own(team.rank, column_sums);
    std::fill_n(sums, short_, T(0));
    const int64_t pivot = rows.first == s.row && !rows.empty() ? 1 : 0;
    sums[0] = serial::dot(rows.count - pivot, column + pivot, 1, column + pivot, 1);
    serial::gemv('C', rows.count, s.c, T(1), a(rows.first, 0), p_.lda, column, 1, T(0), sums + 1);
    serial::gemv('C', rows.count, s.row, T(1), x(rows.first, 0), p_.ldx, column, 1, T(0), sums + 1 + p_.nb);
  }

  // v = scale*(x - beta*e1). With unsafe norms only the whole vector can give v.
  struct Reflector {
    T tau = 0, scale = 1, beta = 0;
    bool safe = false;
  };
  // Of the vector (alpha, x); x stays as it is when the norm is safe.
  static Reflector reflect(T norm, int64_t length, T alpha, T* x) {
    Reflector h;
    int64_t flag;
    kernel::checkvec<T>(1, &norm, kernel::smallest_square<T>, &flag);
    h.safe = flag == 0;
    if (!h.safe && !x) return h;
    kernel::larfgn(length, &alpha, x, 1, &norm, &h.tau, &flag);
    h.scale = norm;
    h.beta = alpha;
    return h;
  }

  // The thread's own copy of v, and V^H*v and X^H*v. Gives tau.
  T reflect_column(Team team, const Step& s) const {
    const int64_t length = p_.m - s.row, rest = length - 1, one = 1;
    T *const v = own(team.rank, reflector), *const sums = own(team.rank, products);
    T *const vv = sums + 1, *const xv = vv + p_.nb;
    std::copy_n(a(s.row, s.c), length, v);
    add_up(team, column_sums, sums);
    const Reflector h = reflect(sums[0], length, v[0], v + 1);
    v[0] = T(1);
    if (h.safe) {
      kernel::scal(&rest, &h.scale, v + 1, &one);
      for (int64_t k = 0; k < s.c; ++k) vv[k] = h.scale * (vv[k] - h.beta * conjugate(*a(s.row, k)));
      for (int64_t k = 0; k < s.row; ++k) xv[k] = h.scale * (xv[k] - h.beta * conjugate(*x(s.row, k)));
    } else {
      serial::gemv('C', length, s.c, T(1), a(s.row, 0), p_.lda, v, 1, T(0), vv);
      serial::gemv('C', length, s.row, T(1), x(s.row, 0), p_.ldx, v, 1, T(0), xv);
    }
    if (team.master()) {
      (lower_ ? p_.e : p_.d)[s.c] = std::real(h.beta);
      p_.tauq[s.c] = h.tau;
      std::copy_n(xv, s.row, y(0, s.c));  // as the published routine leaves it
    }
    return h.tau;
  }

  // The pass over some columns: y, then their part of the row and its product with them.
  void pass(Team team, const Step& s, Range columns, T tau) const {
    const int64_t done = s.columns_done(), length = p_.m - s.row;
    T *const y_new = s.has_column ? y(columns.first, s.c) : nullptr, *const g = g_ + columns.first;
    if (s.has_column) {
      const T* const vv = own(team.rank, products) + 1;
      std::fill_n(y_new, columns.count, T(0));
      subtract_done(s, columns, vv, vv + p_.nb, y_new);
    }
    if (s.has_row) {
      for (int64_t j = 0; j < columns.count; ++j) g[j] = conjugate(*a(s.row, columns.first + j));
      T *const of_v = own(team.rank, scratch), *const of_x = of_v + p_.nb;
      for (int64_t k = 0; k < done; ++k) of_v[k] = conjugate(*a(s.row, k));
      for (int64_t k = 0; k < s.row; ++k) of_x[k] = conjugate(*x(s.row, k));
      subtract_done(s, columns, of_v, of_x, g);
    }
    T *const v = own(team.rank, reflector), *const ag = own(team.rank, product);
    std::fill_n(ag, length, T(0));

    // Steps take turns going forwards and backwards, and find the columns of the last turn still in cache.
    constexpr int64_t width = kernel::ColumnGroup<T>::width;
    const int64_t groups = (columns.count + width - 1) / width;
    for (int64_t i = 0; i < groups; ++i) {
      const int64_t j = (s.row % 2 ? groups - 1 - i : i) * width, count = std::min(width, columns.count - j);
      const T* const block = a(s.row, columns.first + j);
      if (s.has_column) {
        T sums[width];
        if (count == width) kernel::ColumnGroup<T>::dots(length, block, p_.lda, v, sums);
        else serial::gemv('C', length, count, T(1), block, p_.lda, v, 1, T(0), sums);
        for (int64_t k = 0; k < count; ++k) {
          y_new[j + k] = tau * (y_new[j + k] + sums[k]);
          if (s.has_row) g[j + k] -= y_new[j + k];
        }
      }
      if (!s.has_row) continue;
      if (count == width) kernel::ColumnGroup<T>::add(length - 1, block + 1, p_.lda, g + j, ag);
      else serial::gemv('N', length - 1, count, T(1), block + 1, p_.lda, g + j, 1, T(1), ag);
    }
    if (s.has_row) row_products(team, s, columns);
  }
  // to -= Y*of_v + (rows done)^H*of_x, on some columns of the matrix.
  void subtract_done(const Step& s, Range columns, const T* of_v, const T* of_x, T* to) const {
    serial::gemv('N', columns.count, s.columns_done(), T(-1), y(columns.first, 0), p_.ldy, of_v, 1, T(1), to);
    serial::gemv('C', s.row, columns.count, T(-1), a(0, columns.first), p_.lda, of_x, 1, T(1), to);
  }

  // The norm of these columns' part of the row without its first element, and its products with Y and with
  // the rows before.
  void row_products(Team team, const Step& s, Range columns) const {
    const T* const g = g_ + columns.first;
    T* const sums = own(team.rank, row_sums);
    std::fill_n(sums, short_, T(0));
    const int64_t pivot = columns.first == s.c + 1 && !columns.empty() ? 1 : 0;
    sums[0] = serial::dot(columns.count - pivot, g + pivot, 1, g + pivot, 1);
    serial::gemv('C', columns.count, s.c + 1, T(1), y(columns.first, 0), p_.ldy, g, 1, T(0), sums + 1);
    serial::gemv('N', s.row, columns.count, T(1), a(0, columns.first), p_.lda, g, 1, T(0), sums + 1 + p_.nb);
  }

  void store_column(Team team, const Step& s, Range rows) const {
    const T* const v = own(team.rank, reflector);
    std::copy_n(v + rows.first - s.row, rows.count, a(rows.first, s.c));
    if (team.master() && s.c + 1 < p_.n) *a(s.row, s.c) = T(1);
  }

  // Stores the row's reflector on these columns and the new column of X on these rows.
  void finish_row(Team team, const Step& s, Range columns, Range rows) {
    T *const sums = own(team.rank, products), *const yu = sums + 1, *const au = yu + p_.nb;
    add_up(team, row_sums, sums);
    const int64_t first = s.c + 1;
    const T pivot = g_[first];
    Reflector h = reflect(sums[0], p_.n - first, pivot, nullptr);
    if (!h.safe) h = multiply_again(team, s, columns);
    const T inner = h.safe ? h.beta : T(0);  // multiplied again, the products are those of u
    for (int64_t k = 0; k <= s.c; ++k) yu[k] = h.scale * (yu[k] - inner * conjugate(*y(first, k)));
    for (int64_t k = 0; k < s.row; ++k) au[k] = h.scale * (au[k] - inner * *a(k, first));

    T* const to = x(rows.first, s.row);
    std::fill_n(to, rows.count, T(0));
    for (int t = 0; t < team.size; ++t) {
      const T* const part = own(t, product) + rows.first - s.row - 1;
      for (int64_t r = 0; r < rows.count; ++r) to[r] += part[r];
    }
    const T* const pivots = a(rows.first, first);
    for (int64_t r = 0; r < rows.count; ++r) to[r] = h.scale * (to[r] - inner * pivots[r]);
    serial::gemv('N', rows.count, s.c + 1, T(-1), a(rows.first, 0), p_.lda, yu, 1, T(1), to);
    serial::gemv('N', rows.count, s.row, T(-1), x(rows.first, 0), p_.ldx, au, 1, T(1), to);
    for (int64_t r = 0; r < rows.count; ++r) to[r] *= h.tau;

    for (int64_t j = std::max(columns.first, first + 1); j < columns.end(); ++j)
      *a(s.row, j) = conjugate(h.scale * g_[j]);
    if (!team.master()) return;
    *a(s.row, first) = s.row + 1 < p_.m ? T(1) : conjugate(pivot);
    (lower_ ? p_.d : p_.e)[s.row] = std::real(h.beta);
    p_.taup[s.row] = h.tau;
    std::copy_n(au, s.row, x(0, s.row));
  }

  // For rows whose norm is too small or too large to square: every thread makes u from the whole row, and all
  // multiply by it once more.
  Reflector multiply_again(Team team, const Step& s, Range columns) {
    const int64_t first = s.c + 1, length = p_.n - first;
    T *const u = own(team.rank, reflector), *const au = own(team.rank, product);
    std::copy_n(g_ + first, length, u);
    Reflector h = reflect(T(0), length, u[0], u + 1);
    meeting_.wait(team.size);
    u[0] = T(1);
    std::copy_n(u + columns.first - first, columns.count, g_ + columns.first);
    std::fill_n(au, p_.m - s.row - 1, T(0));
    serial::gemv('N', p_.m - s.row - 1, columns.count, T(1), a(s.row + 1, columns.first), p_.lda, g_ + columns.first, 1,
                 T(0), au);
    row_products(team, s, columns);
    meeting_.wait(team.size);
    add_up(team, row_sums, own(team.rank, products));
    return h;
  }

  void add_up(Team team, int area, T* sums) const {
    std::fill_n(sums, short_, T(0));
    for (int t = 0; t < team.size; ++t) {
      const T* const part = own(t, area);
      for (int64_t k = 0; k < short_; ++k) sums[k] += part[k];
    }
  }

  T* a(int64_t i, int64_t j) const { return p_.a + i + j * p_.lda; }
  T* x(int64_t i, int64_t j) const { return p_.x + i + j * p_.ldx; }
  T* y(int64_t i, int64_t j) const { return p_.y + i + j * p_.ldy; }

  // Each thread's memory: two vectors as long as the matrix and some short ones.
  enum { reflector, product, column_sums, row_sums, products, scratch, areas = 4 };
  T* own(int rank, int area) const {
    T* const first = memory_.data() + long_ + rank * share_;
    return area < column_sums ? first + area * long_ : first + 2 * long_ + (area - column_sums) * short_;
  }
  static int64_t padded(int64_t count) { return (count + 31) / 16 * 16; }

  const BidiagonalPanel<T> p_;
  const bool lower_;
  const int threads_;
  const int64_t long_, short_, share_;
  const WorkArray<T> memory_;
  T* const g_;  // the row in progress, conjugated
  Meeting meeting_;
};

}  // namespace ozr::lapack
