// The panel reduction: nb rows and columns of a symmetric or Hermitian matrix become tridiagonal, and W comes
// out, with which the caller updates the rest: A -= V*W^H + W*V^H. The upper triangle loses its last columns,
// the lower one its first. The published ?latrd leaves the same results in the same places.
//
// Column by column: bring the column up to date, make its reflector v, then w = tau*(A*v - V*(W^H*v) -
// W*(V^H*v)), corrected by a multiple of v. One region runs them all; each thread keeps its rows of V and W
// throughout.
#pragma once

#include "core/lapack/householder.h"
#include "lapack/tridiagonal/team_product.h"

namespace ozr::lapack {

template <class T>
struct Panel {
  bool upper;
  int64_t n, nb;
  T* v;  // the nb columns, all n rows; packed matrices bring a copy
  int64_t ldv;
  real_t<T>* e;
  T* tau;
  T* w;
  int64_t ldw;
};

template <class T, class Columns>
class PanelReduction {
 public:
  // `matrix` gives the columns as they were before the panel, at least those that the panel leaves.
  PanelReduction(const Panel<T>& panel, const Columns& matrix, int threads)
      : p_(panel),
        matrix_(matrix),
        threads_(threads),
        product_(panel.upper, panel.n, 2, 4 * std::max<int64_t>(panel.nb, 0) + 1, threads) {}
  explicit operator bool() const { return static_cast<bool>(product_); }

  void run() {
    run_team(threads_, [&](Team team) { columns(team); });
  }

 private:
  enum { product, reflector };  // vectors of each thread

  struct Column {
    int64_t row;         // of its diagonal element
    int64_t done;        // columns before it
    int64_t begin, end;  // rows of its reflector
    int64_t pivot, k;    // row of the off-diagonal element, place in e and tau
    T *v, *w;
    const T *v_done, *w_done;
  };

  Column column(int64_t done) const {
    const int64_t i = p_.upper ? p_.n - 1 - done : done, c = p_.upper ? p_.nb - 1 - done : done;
    const int64_t first_done = p_.upper ? c + 1 : 0;
    return {i,
            done,
            p_.upper ? 0 : i + 1,
            p_.upper ? i : p_.n,
            p_.upper ? i - 1 : i + 1,
            p_.upper ? i - 1 : i,
            p_.v + c * p_.ldv,
            p_.w + c * p_.ldw,
            p_.v + first_done * p_.ldv,
            p_.w + first_done * p_.ldw};
  }

  void columns(Team team) {
    const Range mine = block_split(p_.n, team.size, team.rank);
    T* const v = product_.vector(team.rank, reflector);
    T last_w = 0;  // of the latest column, in the row that comes next; its owner may not have written it yet
    for (int64_t done = 0; done < p_.nb; ++done) {
      const Column c = column(done);
      bring_up_to_date(team, c, within(mine, std::min(c.row, c.begin), std::max(c.row + 1, c.end)), last_w);
      if (c.begin >= c.end) return;
      product_.meet(team);
      const T tau = make_reflector(team, c, v);
      const Range rows = within(mine, c.begin, c.end);
      multiply(team, c, rows, v);
      product_.meet(team);
      std::copy_n(v + rows.first, rows.count, c.v + rows.first);
      last_w = finish(team, c, rows, v, tau);
    }
  }

  // Subtracts V*W^H + W*V^H of the finished columns.
  void bring_up_to_date(Team team, const Column& c, Range rows, T last_w) {
    T* const factors = sums(team);
    const int64_t last = p_.upper ? 0 : c.done - 1;
    const auto subtract = [&](const T* left, int64_t ldl) {
      serial::gemv('N', rows.count, c.done, T(-1), left + rows.first, ldl, factors, 1, T(1), c.v + rows.first);
    };
    if (c.done > 0) {
      for (int64_t k = 0; k < c.done; ++k) factors[k] = conjugate(k == last ? last_w : c.w_done[c.row + k * p_.ldw]);
      subtract(c.v_done, p_.ldv);
      for (int64_t k = 0; k < c.done; ++k) factors[k] = k == last ? T(1) : conjugate(c.v_done[c.row + k * p_.ldv]);
      subtract(c.w_done, p_.ldw);
    }
    const bool owner = rows.first <= c.row && c.row < rows.end();
    if (is_complex<T> && owner && (c.done > 0 || !p_.upper)) c.v[c.row] = std::real(c.v[c.row]);
  }

  // Each thread has its own copy of v. Gives tau.
  T make_reflector(Team team, const Column& c, T* v) {
    std::copy(c.v + c.begin, c.v + c.end, v + c.begin);
    T tau = 0;
    kernel::reflect(c.end - c.begin, v + c.pivot, v + (p_.upper ? 0 : c.pivot + 1), 1, &tau);
    if (team.master()) {
      p_.e[c.k] = std::real(v[c.pivot]);
      p_.tau[c.k] = tau;
    }
    v[c.pivot] = T(1);
    return tau;
  }

  // This thread's shares of A*v, v^H*A*v, W^H*v and V^H*v. The last three go to its `extra`, where all can
  // read them.
  void multiply(Team team, const Column& c, Range rows, const T* v) {
    T* const av = product_.vector(team.rank, product);
    std::fill(av + c.begin, av + c.end, T(0));
    product_.add(team, product, c.begin, c.end, product_.columns(team, c.begin, c.end), matrix_, v, c.done % 2);
    T *const wv = product_.extra(team.rank), *const vv = wv + p_.nb;
    vv[p_.nb] = serial::dot(c.end - c.begin, v + c.begin, 1, av + c.begin, 1);
    std::fill_n(wv, 2 * p_.nb, T(0));
    serial::gemv('C', rows.count, c.done, T(1), c.w_done + rows.first, p_.ldw, v + rows.first, 1, T(0), wv);
    serial::gemv('C', rows.count, c.done, T(1), c.v_done + rows.first, p_.ldv, v + rows.first, 1, T(0), vv);
  }
  T* sums(Team team) const { return product_.extra(team.rank) + 2 * p_.nb + 1; }

  // w on this thread's rows. Gives w in the pivot's row too, whose owner may be another thread.
  T finish(Team team, const Column& c, Range rows, const T* v, T tau) {
    T *const wv = sums(team), *const vv = wv + p_.nb, *const w = c.w + rows.first;
    std::fill_n(wv, 2 * p_.nb, T(0));
    T vav = 0, at_pivot = 0;
    for (int t = 0; t < team.size; ++t) {
      const T* const share = product_.extra(t);
      for (int64_t k = 0; k < 2 * p_.nb; ++k) wv[k] += share[k];
      vav += share[2 * p_.nb];
      at_pivot += product_.vector(t, product)[c.pivot];
    }
    for (int64_t k = 0; k < c.done; ++k) {
      at_pivot -= c.v_done[c.pivot + k * p_.ldv] * wv[k] + c.w_done[c.pivot + k * p_.ldw] * vv[k];
      vav -= real_t<T>(2) * std::real(conjugate(vv[k]) * wv[k]);
    }
    const T multiple = real_t<T>(-0.5) * std::norm(tau) * std::real(vav);  // -tau/2 * w^H*v

    product_.sum(team, product, rows, c.w);
    serial::gemv('N', rows.count, c.done, T(-1), c.v_done + rows.first, p_.ldv, wv, 1, T(1), w);
    serial::gemv('N', rows.count, c.done, T(-1), c.w_done + rows.first, p_.ldw, vv, 1, T(1), w);
    for (int64_t r = 0; r < rows.count; ++r) w[r] = tau * w[r] + multiple * v[rows.first + r];
    return tau * at_pivot + multiple;
  }

  const Panel<T> p_;
  const Columns matrix_;
  const int threads_;
  TeamProduct<T> product_;
};

}  // namespace ozr::lapack
