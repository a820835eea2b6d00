// How many eigenvalues lie between a point and the wanted end of the spectrum, as a series made of moments.
//
// The moments belong to the spectrum doubled beyond its wanted end. A window of a quarter turn then slides from the
// empty half into the full one, and moving it only turns the phases of the coefficients.
#pragma once

#include "sparse/eigen/chebyshev.h"

namespace ozr::eigen {

class OZR_API CountSeries {
 public:
  CountSeries(Interval spectrum, bool largest) : domain_(spectrum.doubled(largest)), largest_(largest) {}

  Interval domain() const { return domain_; }
  int expand(int64_t terms, const double* moments);
  double count_at(double x) const;
  // Where the estimate reaches the target for the last time.
  int find(int64_t target, double& point) const;
  // Cuts ends[0] .. ends[pieces], which holds `count` eigenvalues, into pieces that hold as many each; the highest
  // takes the remainder.
  void subdivide(int64_t count, int64_t pieces, double* ends) const;

 private:
  double grid_point(int64_t j) const;
  double bisect(double outer, double inner, int64_t target) const;

  const Interval domain_;
  const bool largest_;
  int64_t terms_ = 0;
  WorkArray<cdouble> coefficients_;
};

}  // namespace ozr::eigen
