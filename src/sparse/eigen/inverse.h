// (A - s B)^-1 B with a shift s just outside the wanted end of the spectrum. What lies close together there beside the
// spectrum's width lies far apart in the inverse.
#pragma once

#include "sparse/eigen/problem.h"
#include "sparse/eigen/row_sizes.h"

namespace ozr::eigen {

// Negated beyond the largest eigenvalue, so that its own eigenvalues are positive and the wanted ones are the largest.
template <class T>
class Inverse final : public Operator<T> {
 public:
  Inverse(Operator<T>& op, bool largest) : Operator<T>(op.kind, op.order), op_(op), sign_(largest ? 1 : -1) {}

  // NOT_SUPPORTED if there is nothing to factor.
  [[nodiscard]] int read() {
    if (const int status = op_.triangles(a_, b_)) return status;
    return rows_.read(a_.view(), b_) ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NO_MEMORY;
  }
  const RowSizes<T>& rows() const { return rows_; }
  // False if no factors can be had, or none below so many bytes.
  [[nodiscard]] bool prepare(int64_t most_bytes) {
    if (!shift(a_.view(), b_, sign_, shifted_)) return false;
    return !factors_.analyse(shifted_.view()) && factors_.bytes_of_a_factor() <= most_bytes;
  }
  // With a shift so far beyond a value. False if the spectrum goes on there. The distance is the inverse's unit, as
  // squares of its vectors would otherwise leave the range of T.
  [[nodiscard]] bool factor(double value, double distance) {
    shift_ = static_cast<T>(value + sign_ * distance);
    distance_ = static_cast<T>(distance);
    if (!shift(a_.view(), b_, shift_, shifted_)) return false;
    const int64_t count = shifted_.view().count();
    const T scale = sign_ / distance_;
    entry::scal(&count, &scale, shifted_.values.data(), &unit);
    return !factors_.factor(shifted_.view());
  }
  // The eigenvalue of the pencil that belongs to one of the inverse.
  T value_of(T inverse) const { return shift_ - sign_ * distance_ / inverse; }

  // Beside an eigenvalue of a pencil a solution may be poor. The true residuals will judge.
  int apply(const T* x, T* y, int64_t) override {
    if (op_.symmetric()) entry::copy(&this->order, x, &unit, y, &unit);
    else if (const int status = op_.weigh(x, y)) return status;
    const int error = factors_.solve(1, y, false);
    return error == OZR_SOLVER_POOR_SOLUTION && !op_.symmetric() ? int{OZR_SPARSE_SUCCESS} : status_of_solver(error);
  }
  int weigh(const T* x, T* y) override { return op_.weigh(x, y); }

 private:
  Operator<T>& op_;
  const T sign_;
  T shift_ = 0, distance_ = 1;
  OwnedTriangle<T> a_, shifted_;
  Triangle<T> b_;
  RowSizes<T> rows_;
  Factors<T> factors_{1, true};
};

}  // namespace ozr::eigen
