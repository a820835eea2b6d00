// QR factorization of tall panels by a few threads, each with rows of its own, and their reflectors applied to more
// columns. Panels are factored by halves, so that most of the work is matrix products; the threads meet once a column
// and once a product, to sum what each got from its rows.
//
//   PanelQr<T, Crew> qr(crew, width, columns, work);   // one object a thread, all with the same work memory
//   qr.factor(m, n, a, lda, tau, t, ldt);              // m >= n; the leader's t is the result, all need one
//   qr.apply(t, ldt, c, ldc, columns);                 // C = H^H * C for the panel factored last
//
// A crew has rank, size, leads(), barrier() and share(n). Other calls on the same rows need a barrier in between.
#pragma once

#include "common/splits.h"
#include "core/lapack/block_reflector.h"
#include "core/lapack/householder.h"

namespace ozr::core {

struct Alone {
  static constexpr int rank = 0, size = 1;
  static bool leads() { return true; }
  static void barrier() {}
  static Range share(int64_t n) { return {0, n}; }
};

template <class T, class Crew>
class PanelQr {
 public:
  // Elements of work memory. Panels have up to `width` columns, and apply takes up to `columns` at a time.
  static int64_t work_size(int64_t members, int64_t width, int64_t columns) {
    return members * member_size(width, columns);
  }
  PanelQr(const Crew& crew, int64_t width, int64_t columns, T* work)
      : crew_(crew), columns_(columns), slot_(member_size(width, columns) / 3), work_(work) {}

  void factor(int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt) {
    const Range share = crew_.share(m - n);  // the leader has the first n rows too
    m_ = m, n_ = n, a_ = a, lda_ = lda, tau_ = tau, t_ = t, ldt_ = ldt;
    first_ = crew_.leads() ? 0 : n + share.first;
    end_ = n + share.end();
    factor_by_halves(0, n);
  }

  void apply(const T* t, int64_t ldt, T* c, int64_t ldc, int64_t columns) {
    for (int64_t j = 0; j < columns; j += columns_)
      apply(reflectors(0, n_), t, ldt, c + first_ + j * ldc, ldc, std::min(columns_, columns - j));
  }

 private:
  static constexpr int64_t few_columns = 8;

  static int64_t member_size(int64_t width, int64_t columns) {
    return 3 * (std::max({width * columns, width * width / 2, 2 * few_columns}) + 16);
  }

  // This thread's rows of the panel that lie below row `top`; the leader's begin there.
  int64_t begin(int64_t top) const { return crew_.leads() ? top : first_; }
  T* at(int64_t i, int64_t j) const { return a_ + i + j * lda_; }

  // Two for each member, in turns: a slow thread may still read one while a fast one fills the next.
  T* slot(int member) const { return work_ + (3 * member + turn_) * slot_; }
  T* own() const { return slot(crew_.rank); }

  // The sum of the first `count` elements of all slots; every thread gets the same numbers.
  T* sum(int64_t count) {
    T* result = own();
    if (crew_.size > 1) {
      crew_.barrier();
      result = work_ + (3 * crew_.rank + 2) * slot_;
      std::copy_n(slot(0), count, result);
      for (int member = 1; member < crew_.size; ++member) {
        const T* const other = slot(member);
        for (int64_t i = 0; i < count; ++i) result[i] += other[i];
      }
    }
    turn_ ^= 1;
    return result;
  }

  // This thread's rows of some finished reflectors.
  BlockReflector<T> reflectors(int64_t first, int64_t k) const {
    if (!crew_.leads()) return {k, end_ - first_, nullptr, at(first_, first), lda_};
    return {k, end_ - first - k, at(first, first), at(first + k, first), lda_};
  }

  void apply(const BlockReflector<T>& v, const T* t, int64_t ldt, T* c, int64_t ldc, int64_t columns) {
    v.multiply(c, ldc, columns, own());
    T* const w = sum(v.k * columns);
    serial::trmm('L', 'U', 'C', 'N', v.k, columns, T(1), t, ldt, w, v.k);
    v.subtract(w, columns, c, ldc);
  }

  void factor_by_halves(int64_t first, int64_t n) {
    if (n <= few_columns) return factor_columns(first, n);
    const int64_t half = (n / 2 + few_columns - 1) / few_columns * few_columns, rest = n - half, middle = first + half;
    factor_by_halves(first, half);
    apply(reflectors(first, half), t_ + first * (ldt_ + 1), ldt_, at(begin(first), middle), lda_, rest);
    factor_by_halves(middle, rest);
    join(first, half, rest);
  }

  // T of two neighbours V1, V2 gets the block -T1 * (V1^H * V2) * T2.
  void join(int64_t first, int64_t n1, int64_t n2) {
    const int64_t middle = first + n1;
    reflectors(middle, n2).multiply(at(begin(middle), first), lda_, n1, own());
    const T* const products = sum(n1 * n2);
    T* const block = t_ + first + middle * ldt_;
    for (int64_t j = 0; j < n2; ++j)
      for (int64_t i = 0; i < n1; ++i) block[i + j * ldt_] = conjugate(products[j + i * n2]);
    serial::trmm('L', 'U', 'N', 'N', n1, n2, T(-1), t_ + first * (ldt_ + 1), ldt_, block, ldt_);
    serial::trmm('R', 'U', 'N', 'N', n1, n2, T(1), t_ + middle * (ldt_ + 1), ldt_, block, ldt_);
  }

  struct Reflector {
    T beta, tau, scale;  // scale turns the column below the diagonal into v
  };

  void factor_columns(int64_t first, int64_t n) {
    for (int64_t j = 0; j < n; ++j) {
      const int64_t column = first + j;
      T* y = multiply_column(first, n, j);
      const Reflector h = reflect(first, n, j, y);
      kernel::dfirstval<T>(n, y, y + n, 1, h.scale, h.tau);
      update(first, n, j, y, h);

      const int64_t one = 1;
      T* const t = t_ + first + column * ldt_;
      std::copy_n(y, j, t);
      kernel::trmv("U", "N", "N", &j, t_ + first * (ldt_ + 1), &ldt_, t, &one);
      t[j] = h.tau;
      if (crew_.leads()) tau_[column] = h.tau;
    }
  }

  // The products of column j, below the diagonal, with all n columns, and behind them the diagonal row.
  T* multiply_column(int64_t first, int64_t n, int64_t j) {
    const int64_t column = first + j, top = begin(column + 1);
    T* const y = own();
    std::fill_n(y, 2 * n, T(0));
    if (end_ > top) serial::gemv('C', end_ - top, n, T(1), at(top, first), lda_, at(top, column), 1, T(0), y);
    if (crew_.leads())
      for (int64_t i = 0; i < n; ++i) y[n + i] = *at(column, first + i);
    return sum(2 * n);
  }

  Reflector reflect(int64_t first, int64_t n, int64_t j, T*& y) {
    Reflector h{y[n + j], 0, y[j]};
    int64_t unsafe;
    kernel::checkvec<T>(n - j, y + j, kernel::smallest_square<T>, &unsafe);
    const int64_t column = first + j, one = 1, length = m_ - column;
    if (!unsafe) {
      kernel::larfgn<T>(length, &h.beta, nullptr, one, &h.scale, &h.tau, &unsafe);
      return h;
    }
    // The leader makes the reflector from the whole column, and the products begin anew.
    std::fill_n(own(), 2, T(0));
    if (crew_.leads()) {
      kernel::larfg(&length, &h.beta, at(column + 1, column), &one, &h.tau);
      own()[0] = h.beta, own()[1] = h.tau;
    }
    const T* const made = sum(2);
    h = {made[0], made[1], T(1)};
    y = multiply_column(first, n, j);
    return h;
  }

  // The column becomes v, those on its right H^H times their values.
  void update(int64_t first, int64_t n, int64_t j, const T* y, const Reflector& h) {
    const int64_t column = first + j, top = begin(column + 1), rows = end_ - top, one = 1;
    if (rows > 0) {
      if (h.scale != T(1)) kernel::scal(&rows, &h.scale, at(top, column), &one);
      serial::ger(rows, n - 1 - j, T(1), at(top, column), 1, y + j + 1, 1, at(top, column + 1), lda_);
    }
    if (!crew_.leads()) return;
    *at(column, column) = h.beta;
    for (int64_t i = j + 1; i < n; ++i) *at(column, first + i) += conjugate(y[i]);
  }

  const Crew crew_;
  const int64_t columns_, slot_;
  T* const work_;
  int turn_ = 0;

  int64_t m_ = 0, n_ = 0;  // the panel, and this thread's rows of it
  T* a_ = nullptr;
  int64_t lda_ = 1;
  T *tau_ = nullptr, *t_ = nullptr;
  int64_t ldt_ = 1, first_ = 0, end_ = 0;
};

}  // namespace ozr::core
