// An orthonormal Krylov basis V with its projected matrix H:  operator V = V H + (next vector) (last row of H).
// Lengths and angles are those of the operator's inner product.
#pragma once

#include "sparse/eigen/problem.h"

namespace ozr::eigen {

// The eigenproblem of H, the wanted end first.
template <class T>
struct RitzPairs {
  int64_t size = 0;
  WorkArray<T> values, vectors;
  WorkArray<T> couplings;  // with the next vector; their sizes are the lengths of the residuals

  // Reads the lower triangle of h, which has a row more.
  int find(int64_t order, const T* h, bool largest);
  // The same for a tridiagonal h without couplings to a next vector, where so many vectors are enough.
  int find_outer(int64_t order, const T* h, bool largest, int64_t count);

 private:
  int take(int64_t order);
};

// x^T B y, the inner product of the operator. Without a B it costs no product.
template <class T>
class InnerProduct {
 public:
  explicit InnerProduct(Operator<T>& op) : op_(op), product_(op.symmetric() ? 0 : op.order) {}
  explicit operator bool() const { return static_cast<bool>(product_); }

  // B x, until the next call.
  const T* weigh(const T* x);
  // Gives the length that x had, and leaves B x.
  T normalize(T* x);
  const T* left_by_normalize(const T* x) const { return op_.symmetric() ? x : product_.data(); }

  int failure = OZR_SPARSE_SUCCESS;  // of any product so far

 private:
  Operator<T>& op_;
  const WorkArray<T> product_;
};

// New Lanczos vectors wait to be orthogonalized while their overlaps with the basis can't have grown too large.
template <class T>
class Waiting {
 public:
  int64_t first = 0;  // all vectors before it are orthogonal to working precision

  // An eigenvalue, or the diagonal of H and what is beside it.
  void enclose(double value, double beside = 0);
  double spread_from(double value) const { return std::max(highest_ - value, value - lowest_); }
  // After a step that gave the vector these coefficients.
  bool may_go_on(double diagonal, double coupling_before, double coupling);
  void settled(int64_t next);
  // From now on steps leave out a coupling of this size between the basis and the new vectors.
  void neglect(double coupling) { neglected_ = std::max(neglected_, coupling); }

 private:
  double lowest_ = INFINITY, highest_ = -INFINITY;  // enclose the eigenvalues of H
  double drift_ = 0, drift_before_ = 0;             // bound the overlaps of the last two vectors with the others
  double neglected_ = 0;
};

template <class T>
class Krylov {
 public:
  Krylov(Operator<T>& op, int64_t capacity, Random random)
      : op_(op), n_(op.order), capacity_(capacity), ld_(capacity + 1), random_(random), inner_(op) {}

  int start();
  // Makes room for more vectors, right after a restart. Without memory it stays as it is.
  bool grow(int64_t capacity);
  // Lanczos steps until the basis is full.
  int extend();
  // Only `count` vectors are sure to be there, if the basis is one of the whole space.
  int find_ritz_pairs(bool largest, int64_t count, RitzPairs<T>& ritz) const {
    return capacity_ == n_ && kept_ == 0 ? ritz.find_outer(capacity_, h_.data(), largest, count)
                                         : ritz.find(capacity_, h_.data(), largest);
  }
  // The first `count` vectors become Ritz vectors.
  void rotate(const RitzPairs<T>& ritz, int64_t count) { combine(capacity_, ritz.vectors.data(), capacity_, 0, count); }
  // Drops all but `kept` of the rotated vectors.
  void restart(const RitzPairs<T>& ritz, int64_t kept);
  // The same for vectors that have converged. The basis goes on with a random vector in place of the next one.
  void restart_apart(const RitzPairs<T>& ritz, int64_t kept);

  int64_t size() const { return capacity_; }
  T* vector(int64_t j) const { return v_.data() + j * n_; }
  const T* next_vector() const { return vector(capacity_); }
  double spread_from(double value) const { return waiting_.spread_from(value); }
  // To products with a nearly dependent B, which leave overlaps between the vectors.
  bool loses_digits() const { return loses_digits_; }
  WorkArray<T> hand_over() { return std::move(v_); }

 private:
  T& h(int64_t i, int64_t j) const { return h_[i + j * ld_]; }
  int step(int64_t j);
  void subtract_neighbours(int64_t j);
  T settle(int64_t last, T length);
  T orthogonalize(int64_t last);
  void combine(int64_t terms, const T* c, int64_t ldc, int64_t first, int64_t count);
  void keep(const RitzPairs<T>& ritz, int64_t count);
  void draw(int64_t j);

  Operator<T>& op_;
  const int64_t n_;
  int64_t capacity_, ld_;
  Random random_;
  WorkArray<T> v_, h_, overlaps_, tiles_;
  InnerProduct<T> inner_;
  int64_t threads_ = 1;
  int64_t kept_ = 0;  // by the last restart
  bool loses_digits_ = false;
  T scale_ = 0;  // the largest coefficient so far
  Waiting<T> waiting_;
};

}  // namespace ozr::eigen
