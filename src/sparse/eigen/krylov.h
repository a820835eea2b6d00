// An orthonormal Krylov basis V with its projected matrix H:  operator V = V H + (next vector) (last row of H).
#pragma once

#include "sparse/eigen/problem.h"

namespace ozr::eigen {

// The eigenproblem of H, the wanted end first: H Q = Q S, with S diagonal or, for a pencil, a real Schur form.
template <class T>
struct RitzPairs {
  int64_t size = 0;
  WorkArray<T> s, q;
  WorkArray<T> values, imaginary;
  WorkArray<T> y;          // of a pencil: the eigenvectors of S, of length 1
  WorkArray<T> estimates;  // of the residuals

  // h has size + 1 rows. Of a symmetric one the lower triangle is read.
  int find(int64_t order, const T* h, bool symmetric, bool largest);
  bool splits_a_pair(int64_t count) const { return count > 0 && count < size && imaginary[count - 1] > 0; }

 private:
  int by_diagonal_form(bool largest);
  int by_schur_form(bool largest);
  int sort_schur_form(bool largest);
  int find_schur_eigenvectors();
};

template <class T>
class Krylov {
 public:
  Krylov(Operator<T>& op, int64_t capacity, Random random)
      : op_(op), n_(op.order), capacity_(capacity), ld_(capacity + 1), random_(random) {}

  int start();
  // Lanczos or Arnoldi steps until the basis is full.
  int extend();
  int find_ritz_pairs(bool largest, RitzPairs<T>& ritz) const {
    return ritz.find(capacity_, h_.data(), op_.symmetric(), largest);
  }
  // The first `count` vectors become those of V Q.
  void rotate(const RitzPairs<T>& ritz, int64_t count) { combine(capacity_, ritz.q.data(), capacity_, 0, count); }
  // Drops all but `kept` of the rotated vectors.
  void restart(const RitzPairs<T>& ritz, int64_t kept);

  T* vector(int64_t j) const { return v_.data() + j * n_; }
  // Vectors first .. first + count - 1 := the first `terms` vectors times c.
  void combine(int64_t terms, const T* c, int64_t ldc, int64_t first, int64_t count);
  WorkArray<T> hand_over() { return std::move(v_); }

 private:
  T& h(int64_t i, int64_t j) const { return h_[i + j * ld_]; }
  int step(int64_t j);
  void subtract_neighbours(int64_t j);
  bool may_wait(int64_t j, T coupling);
  T normalize(T* w) const;
  T settle(int64_t last, T length, T* coefficients);
  T orthogonalize(int64_t last);
  void draw(int64_t j);

  Operator<T>& op_;
  const int64_t n_, capacity_, ld_;
  Random random_;
  WorkArray<T> v_, h_, overlaps_, tiles_;
  int64_t threads_ = 1;
  int64_t kept_ = 0;                                // by the last restart
  int64_t settled_ = 0;                             // vectors that are orthogonal to working precision
  T scale_ = 0;                                     // the largest coefficient so far
  double lowest_ = INFINITY, highest_ = -INFINITY;  // enclose the eigenvalues of H
  double drift_ = 0, drift_before_ = 0;             // bound the overlaps of the last two vectors with the others
};

}  // namespace ozr::eigen
