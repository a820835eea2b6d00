// A band matrix in full storage to upper bidiagonal form by bulge chasing with reflectors, and the product of
// other matrices with these reflectors. Serial routine and threaded entry run the same steps.
//
// Sweep j clears column j below the diagonal and row j right of the superdiagonal. This raises a bulge, which
// further steps push down the band, kl+ku rows and columns at a time. Column j and row j then have room for
// the reflectors of their sweep: the first one as usual, the others with tau in the place of their leading 1.
#pragma once

#include <algorithm>

#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/lapack/householder.h"
#include "core/lapack/serial.h"

namespace ozr::kernel {

template <class T>
struct BandBidiagonal {
  int64_t m, n, kl, ku;
  T* a;
  int64_t lda;
  bool keep_left, keep_right;  // the reflectors of a sweep's later steps
  T *tauq, *taup;              // by first row, by first column

  static constexpr int64_t shortest = is_complex<T> ? 1 : 2;  // a complex reflector of length 1 makes a number real
  int64_t width() const { return kl + ku; }
  int64_t sweeps() const {
    return width() == 0 && !is_complex<T> ? 0 : std::min(m, n) - (!is_complex<T> && m == n ? 1 : 0);
  }
  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  // Steps of sweep j: the first one, and as many as its bulge needs to leave the matrix.
  int64_t steps(int64_t j) const {
    const int64_t reach = std::min(m - 1 - kl, n) - (j + 1);
    return width() > 1 && reach > 0 ? 1 + (reach + width() - 1) / width() : 1;
  }
  // One of them; the scratch has 2*width() elements.
  void step(int64_t j, int64_t number, T* scratch) const {
    if (number == 0) {
      const int64_t columns = std::min(width(), n - j - 1);
      clear_column(std::min(m - j, kl + 1), columns, j, j, tauq + j, scratch);
      clear_row(std::min(2 * kl + ku, m - j - 1), columns, j, j + 1, taup + j + 1, scratch);
    } else {
      chase(j, j + 1 + kl + (number - 1) * width(), j + 1 + (number - 1) * width(), scratch);
    }
  }

  // Diagonal and superdiagonal, n and n-1 numbers; what a wide matrix doesn't have is zero.
  void copy_result(T* d) const {
    for (int64_t i = 0; i < n; ++i) d[i] = i < m ? *at(i, i) : T(0);
    for (int64_t i = 0; i + 1 < n; ++i) d[n + i] = i < m ? *at(i, i + 1) : T(0);
  }

 private:
  void chase(int64_t j, int64_t row, int64_t column, T* scratch) const {
    const int64_t rows = std::min(width(), m - row), reach = 2 * width() - 1;
    clear_column(rows, std::min(reach, n - column - 1), row, column, tauq + row, scratch);
    T* const below = at(row + 1, column);
    if (keep_left) {
      std::copy_n(below, rows - 1, at(row + 1, j));
      *at(row, j) = tauq[row];
    }
    std::fill_n(below, rows - 1, T(0));

    const int64_t first = column + width(), columns = std::min(width(), n - first);
    if (columns < 2) return;
    clear_row(std::min(reach, m - row - 1), columns, row, first, taup + first, scratch);
    for (int64_t c = first + 1; c < first + columns; ++c) {
      if (keep_right) *at(j, c) = *at(row, c);
      *at(row, c) = 0;
    }
    if (keep_right) *at(j, first) = taup[first];
  }

  // A reflector on `length` rows that clears a column below (i, j), and its product with the columns right of
  // it.
  void clear_column(int64_t length, int64_t columns, int64_t i, int64_t j, T* tau, T* scratch) const {
    if (length < shortest) return;
    T* const v = at(i, j);
    reflect(length, v, v + 1, 1, tau);
    if (columns < 1 || *tau == T(0)) return;
    const T beta = std::exchange(*v, T(1));
    serial::gemv('C', length, columns, T(1), at(i, j + 1), lda, v, 1, T(0), scratch);
    serial::ger(length, columns, -conjugate(*tau), v, 1, scratch, 1, at(i, j + 1), lda);
    *v = beta;
  }

  // The same for a row right of (i, j) and the rows below. Vectors are stored conjugated.
  void clear_row(int64_t rows, int64_t length, int64_t i, int64_t j, T* tau, T* scratch) const {
    if (length < shortest) return;
    T* const v = at(i, j);
    const auto conjugate_row = [&] {
      if constexpr (is_complex<T>) lacgv(&length, v, &lda);
    };
    conjugate_row();
    reflect(length, v, v + lda, lda, tau);
    if (rows > 0 && *tau != T(0)) {
      const T beta = std::exchange(*v, T(1));
      serial::gemv('N', rows, length, T(1), v + 1, lda, v, lda, T(0), scratch);
      serial::ger(rows, length, -*tau, scratch, 1, v, lda, v + 1, lda);
      *v = beta;
    }
    conjugate_row();
  }
};

// What some neighbouring sweeps of a real matrix left in their columns (or rows), and its product with a
// matrix T. Reflectors of the same step make a block, one orthogonal matrix; blocks of later steps go first.
template <class T>
struct SweepBlocks {
  bool by_columns;
  int64_t length, sweeps, first_order,
      order;  // rows (columns) in reach; rows of a first and of a later reflector
  const T* v;
  int64_t ldv;
  const T* tau;  // of the first reflectors

  int64_t count() const { return length > first_order ? (length - first_order + order - 1) / order + 1 : 1; }
  int64_t begin(int64_t block) const { return block ? (block - 1) * order + first_order : 0; }
  int64_t size(int64_t block) const {
    return std::min((block ? order : first_order) + sweeps - 1, length - begin(block));
  }

  // The product of a block's reflectors.
  void build(int64_t block, T* w, int64_t ldw) const {
    const int64_t columns = size(block), one = 1, stride = by_columns ? 1 : ldv;
    for (int64_t c = 0; c < columns; ++c) {
      std::fill_n(w + c * ldw, columns, T(0));
      w[c * (ldw + 1)] = 1;
    }
    for (int64_t s = std::min(sweeps, columns - 1); s-- > 0;) {
      const int64_t first = begin(block) + s;
      const int64_t rest = std::min(block ? order : first_order, length - first) - 1;
      if (rest < 1) continue;
      const T* const u = by_columns ? v + first + s * ldv : v + s + first * ldv;
      const T factor = block ? *u : tau[s];
      for (int64_t c = s; c < columns; ++c) {
        T* const x = w + s + c * ldw;
        const T sum = -factor * (*x + dot(&rest, u + stride, &stride, x + 1, &one));
        *x += sum;
        axpy(&rest, &sum, u + stride, &stride, x + 1, &one);
      }
    }
  }
};

// T := T*P (from_right) or P^T*T, where P is the product of all reflectors. `others` is the size of T that P
// leaves alone.
template <class T>
struct SweepBlockProduct {
  SweepBlocks<T> blocks;
  bool from_right;
  int64_t others;
  T* t;
  int64_t ldt;
  T* w;  // room for blocks one above the other, each with `height` rows
  int64_t ldw, height;
  T* product;
  int64_t ldp;

  // All threads of a team call it.
  void run(Team team) const {
    constexpr int64_t at_once = 256;
    const Range mine = block_split(others, team.size, team.rank);
    const int64_t slots = std::max<int64_t>(1, ldw / height);
    for (int64_t end = blocks.count(); end > 0; end -= slots) {
      const int64_t begin = std::max<int64_t>(end - slots, 0);
      for (int64_t b = begin + team.rank; b < end; b += team.size) blocks.build(b, w_of(b - begin), ldw);
      team.barrier();
      for (int64_t i = mine.first; i < mine.end(); i += at_once)
        for (int64_t b = end; b-- > begin;) multiply(b, w_of(b - begin), {i, std::min(at_once, mine.end() - i)});
      team.barrier();
    }
  }

 private:
  T* w_of(int64_t slot) const { return w + slot * height; }
  void multiply(int64_t block, const T* p, Range part) const {
    const int64_t size = blocks.size(block), first = blocks.begin(block);
    if (size < 2) return;
    if (from_right) {
      T *const from = t + part.first + first * ldt, *const to = product + part.first;
      serial::gemm('N', 'N', part.count, size, size, T(1), from, ldt, p, ldw, T(0), to, ldp);
      lacpy("A", &part.count, &size, to, &ldp, from, &ldt);
    } else {
      T *const from = t + first + part.first * ldt, *const to = product + part.first * ldp;
      serial::gemm('T', 'N', size, part.count, size, T(1), p, ldw, from, ldt, T(0), to, ldp);
      lacpy("A", &size, &part.count, to, &ldp, from, &ldt);
    }
  }
};

template <class T>
SweepBlockProduct<T> sweep_block_product(ozr_letter storev, int64_t job, int64_t nv, int64_t nb, int64_t k1, int64_t kc,
                                         const T* v, int64_t ldv, const T* tau, int64_t nt, T* t, int64_t ldt,
                                         int64_t ldw, T* w1, int64_t ldw1, T* w2, int64_t ldw2) {
  const bool by_columns = (*storev | 32) == 'c';
  return {{by_columns, nv, nb, k1, kc, v, ldv, tau}, by_columns == (job > 0), nt, t, ldt, w1, ldw1, ldw, w2, ldw2};
}

// The product of all reflectors with the matrices Q and PT of a ?gbbrdm call. Jobs from 1 on form Q*Qtot and
// Ptot^T*PT, so that identity matrices become Q and P^T; the others form Qtot^T*Q and PT*Ptot. With 0 threads
// it does nothing.
template <class T>
class BandTransforms {
 public:
  BandTransforms(const BandBidiagonal<T>& band, int64_t job, int64_t ncc, int64_t block, int64_t threads)
      : b_(band),
        job_(job),
        nq_(band.n >= band.m ? band.m : ncc),
        nb_(block),
        height_(block + std::max(band.width(), band.kl + 1) - 1),
        ldw1_(height_ * threads),
        w1_(ldw1_ * height_),
        w2_(threads ? height_ * std::max(band.n, nq_) : 0) {}
  explicit operator bool() const { return w1_ && w2_; }

  // lasinc is the entry or the serial kernel.
  template <class Lasinc>
  void left(T* q, int64_t ldq, const Lasinc& lasinc) const {
    const int64_t first_order = b_.kl + 1, ldw2 = job_ > 0 ? nq_ : height_;
    for (int64_t j = 0; j < b_.sweeps(); j += nb_)
      update("C", b_.m - j, b_.sweeps() - j, first_order, b_.at(j, j), b_.tauq + j, nq_, q + j * (job_ > 0 ? ldq : 1),
             ldq, ldw2, lasinc);
  }
  template <class Lasinc>
  void right(T* pt, int64_t ldpt, const Lasinc& lasinc) const {
    const int64_t sweeps = std::min(b_.sweeps(), b_.n - 2), ldw2 = job_ > 0 ? height_ : b_.n;
    for (int64_t j = 0; j < sweeps; j += nb_)
      update("R", b_.n - j - 1, sweeps - j, b_.width(), b_.at(j, j + 1), b_.taup + j + 1, b_.n,
             pt + (j + 1) * (job_ > 0 ? 1 : ldpt), ldpt, ldw2, lasinc);
  }

 private:
  template <class Lasinc>
  void update(ozr_letter storev, int64_t length, int64_t sweeps, int64_t first_order, const T* v, const T* tau,
              int64_t others, T* t, int64_t ldt, int64_t ldw2, const Lasinc& lasinc) const {
    const int64_t count = std::min(nb_, sweeps), order = b_.width();
    lasinc(storev, &job_, &length, &count, &first_order, &order, v, &b_.lda, tau, &others, t, &ldt, &height_,
           w1_.data(), &ldw1_, w2_.data(), &ldw2);
  }

  const BandBidiagonal<T>& b_;
  const int64_t job_, nq_, nb_, height_, ldw1_;
  const WorkArray<T> w1_, w2_;
};

}  // namespace ozr::kernel
