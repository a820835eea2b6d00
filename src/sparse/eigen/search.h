// The parts of the Krylov-Schur road, each in a file of its own: the search, the search in an inverse, the one beside
// huge values, and the look afterwards at how exact the values are. They hand on the wanted pairs.
#pragma once

#include <limits>

#include "sparse/eigen/inverse.h"
#include "sparse/eigen/krylov.h"

namespace ozr::eigen {

// Of the size of the largest eigenvalue, in a residual.
constexpr double roundings = 32;
// A basis that has filled so often is too small for the problem.
constexpr int64_t many_fillings = 100;
constexpr double least_gain = 100;  // in accuracy; less isn't worth another search
// For an inverse's factors.
constexpr int64_t handy_bytes = int64_t{1} << 24, bearable_bytes = int64_t{1} << 28;

// The wanted pairs as far as they are known.
template <class T>
struct Wanted {
  Wanted(Operator<T>& op, const Wish& wish);

  Operator<T>& op;
  const Wish wish;
  const double tolerance;
  Krylov<T> basis;    // begins with their vectors
  RitzPairs<T> ritz;  // begins with their values
  WorkArray<T> residuals, work;
  double largest = 0;     // eigenvalue, by size
  double rounding = 0;    // of a residual
  double rows = 0;        // how large those are on which the vectors live
  bool settled = false;   // the search ended before its limit
  bool inverted = false;  // the pairs are those of an inverse

  double size_of(int64_t j) const { return wish.absolute ? 1 : std::abs(ritz.values[j]); }
  bool has_converged(int64_t j) const { return residuals[j] < tolerance * size_of(j) || residuals[j] <= rounding; }
  int64_t converged() const {
    int64_t count = 0;
    for (int64_t j = 0; j < wish.count; ++j) count += has_converged(j);
    return count;
  }
  // What rounding may leave in a residual.
  double least_error() const { return roundings * std::numeric_limits<T>::epsilon() * largest; }
  // Of the values with the vectors of any basis.
  int find_true_residuals(const Krylov<T>& basis);
};

// How far the eigenvalues may be off, and better ones.
template <class T>
struct Errors {
  WorkArray<T> sizes, quotients;
  bool exact = true;  // all values have the wanted digits

  explicit Errors(int64_t count) : sizes(count), quotients(count) {}
  explicit operator bool() const { return sizes && quotients; }

  // A residual matters where the vector is. What can't be told from 0 is measured by the distance to the others. The
  // next one doesn't count: beside huge ones all that are hidden look like copies of one.
  int find(const Wanted<T>& wanted) {
    exact = true;
    Operator<T>& op = wanted.op;
    const T* const values = wanted.ritz.values.data();
    const int64_t count = wanted.wish.count;
    const double spread = std::abs(double{values[count - 1]} - values[0]);
    for (int64_t j = 0; j < count; ++j) {
      const T* const x = wanted.basis.vector(j);
      if (const int status = op.defect(x, values[j], wanted.work.data())) return status;
      double error = 0, change = 0;
      for (int64_t i = 0; i < op.order; ++i) {
        const double part = double{wanted.work[i]} * x[i];
        change += part;
        error += std::abs(part);
      }
      sizes[j] = error;
      quotients[j] = values[j] + change;
      const double size = std::abs(double{values[j]}), length = entry::nrm2(&op.order, x, &unit);
      exact &= error <= wanted.tolerance * (wanted.wish.absolute ? length * length : size > error ? size : spread);
    }
    return OZR_SPARSE_SUCCESS;
  }
};

template <class T>
int search(Wanted<T>& wanted);
// Needs the pairs that a search has so far. If no factors can be had below so many bytes, or the inverse brings nothing
// better, these stay as they are.
template <class T>
int search_inverse(Wanted<T>& wanted, Inverse<T>& inverse, int64_t most_bytes);
// Finds the others anew beside the largest wanted ones, and keeps what is better.
template <class T>
int search_beside(Wanted<T>& wanted, Errors<T>& errors);
template <class T>
int uncover(Wanted<T>& wanted);

}  // namespace ozr::eigen
