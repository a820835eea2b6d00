// What the two roads of the eigensolver are given, and what they give back. Results of type int are an
// ozr_sparse_status in all of this folder.
#pragma once

#include "core/eigen/dense.h"
#include "core/eigen/factors.h"

namespace ozr::eigen {

enum class Kind { standard, pencil, gram };  // A;  B^-1 A;  A^T A or A A^T

// Each is self-adjoint in the inner product (x, y) = x^T B y, where B is the identity unless the kind is a pencil.
template <class T>
class Operator {
 public:
  Operator(Kind what, int64_t rows) : kind(what), order(rows) {}

  const Kind kind;
  const int64_t order;
  bool symmetric() const { return kind != Kind::pencil; }

  // y := operator x. Blocks lie by rows, those of a pencil by columns.
  virtual int apply(const T* x, T* y, int64_t columns = 1) = 0;
  // y := B x. Called for pencils alone.
  virtual int weigh(const T*, T*) { return OZR_SPARSE_NOT_SUPPORTED; }
  // The largest element of B.
  virtual double weight() const { return 1; }
  // The matrices themselves, B as the caller keeps it. NOT_SUPPORTED where nothing could factor them.
  virtual int triangles(OwnedTriangle<T>&, Triangle<T>&) { return OZR_SPARSE_NOT_SUPPORTED; }
  // r := A x - value B x
  virtual int defect(const T* x, T value, T* r) {
    const T minus_value = -value;
    if (const int status = apply(x, r)) return status;
    entry::axpy(&order, &minus_value, x, &unit, r, &unit);
    return OZR_SPARSE_SUCCESS;
  }

 protected:
  ~Operator() = default;
};

// For the direct solver; a road that doesn't factor a matrix doesn't get it.
template <class T>
struct Triangles {
  Triangle<T> a, b;
};

struct Wish {
  bool largest = true;
  int64_t count = 1;  // at most the order
  int64_t digits = 0, basis = 0, iterations = 0, terms = 0;
  bool vectors = true, absolute = false, true_residuals = false;
};

// In any order, and maybe more than were wanted.
template <class T>
struct Pairs {
  int64_t count = 0;
  WorkArray<T> values, residuals;
  WorkArray<T> vectors;  // by columns; may be missing
  double largest = 0;    // an estimate of the operator's largest eigenvalue, by size
};

inline int status_of_solver(int error, int otherwise = OZR_SPARSE_INTERNAL_ERROR) {
  return !error ? OZR_SPARSE_SUCCESS : error == OZR_SOLVER_NO_MEMORY ? OZR_SPARSE_NO_MEMORY : otherwise;
}

constexpr int krylov_iterations = 10000, contour_iterations = 60;  // unless the caller sets a limit

template <class T>
int krylov_schur(Operator<T>& op, const Wish& wish, Pairs<T>& pairs);
template <class T>
int contour_road(Operator<T>& op, const Triangles<T>& matrices, const Wish& wish, Pairs<T>& pairs);

}  // namespace ozr::eigen
