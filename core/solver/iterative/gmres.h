// One round of flexible GMRES on a factor.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "common/road.h"
#include "core/blas/kernels.h"
#include "core/solver/iterative/system.h"
#include "ozr/blas.h"

namespace ozr::solver {

// The Hessenberg matrix of GMRES, kept triangular by rotations. Its entries are near 1, but for directions that the
// factor's replaced pivots had made small. Those of a singular matrix's null space have only rounding left.
template <class T, int64_t most>
class SmallLeastSquares {
 public:
  explicit SmallLeastSquares(real_t<T> first_residual) { right_[0] = first_residual; }
  T* column(int64_t k) { return &h_[k * (most + 1)]; }

  // Takes column k in and gives the new residual's norm; negative if the column adds nothing but rounding.
  double add(int64_t k) {
    T* const h = column(k);
    for (int64_t i = 0; i < k; ++i) rotate(i, h);
    const real_t<T> length = std::hypot(std::abs(h[k]), std::abs(h[k + 1]));
    if (!(length > noise)) return -1;
    cosine_[k] = h[k] / length;
    sine_[k] = h[k + 1] / length;
    rotate(k, h);
    rotate(k, right_.data());
    return std::abs(right_[k + 1]);
  }
  const T* solve(int64_t count) {
    for (int64_t k = count - 1; k >= 0; --k) {
      right_[k] /= column(k)[k];
      for (int64_t i = 0; i < k; ++i) right_[i] -= column(k)[i] * right_[k];
    }
    return right_.data();
  }

 private:
  const double noise = 100 * std::sqrt(std::numeric_limits<real_t<T>>::epsilon());
  void rotate(int64_t i, T* x) const {
    const T upper = conjugate(cosine_[i]) * x[i] + conjugate(sine_[i]) * x[i + 1];
    x[i + 1] = cosine_[i] * x[i + 1] - sine_[i] * x[i];
    x[i] = upper;
  }
  std::array<T, most*(most + 1)> h_{};
  std::array<T, most + 1> right_{}, cosine_{}, sine_{};
};

//   Gmres<I, T> round(system);
//   if (!round.take_arrays()) ...          // then put what x leaves of b into round.vector()
//   round.run(enough, most, steps);        // that has the correction of x now
template <class I, class T>
class Gmres {
 public:
  static constexpr int64_t most_steps = 20;
  explicit Gmres(const System<I, T>& system) : system_(system), data_(system.data), n_(system.data.order) {}

  bool take_arrays() { return basis_.take(data_, n_ * (most_steps + 1)) && solved_.take(data_, n_ * most_steps); }
  T* vector() const { return basis_.data(); }

  // Until so much is left of the residual, beside what it was. The solved vectors are kept: solving their sum again
  // would bring new errors.
  int run(double enough, int64_t most, int64_t& steps) {
    OZR_ROAD("solver.gmres");
    real_t<T> length = norm_of(vector());
    enough *= length;
    SmallLeastSquares<T, most_steps> small(length);
    most = std::min(most_steps, most);
    steps = 0;
    for (double left = length; steps < most && left > enough && std::isnormal(length); ++steps) {
      T *const v = &basis_[steps * n_], *const next = v + n_, *const h = small.column(steps);
      const T inverse = 1 / length;
      const int64_t columns = steps + 1;
      entry::scal(&n_, &inverse, v, &unit);
      if (const int error = system_.solve(1, v, &solved_[steps * n_])) return error;
      system_.multiply(&solved_[steps * n_], next);
      for (int twice = 0; twice < 2; ++twice) {
        T part[most_steps];
        project(columns, vector(), next, part);
        combine(columns, minus_one, vector(), part, one, next);
        for (int64_t i = 0; i < columns; ++i) h[i] += part[i];
      }
      h[columns] = length = norm_of(next);
      if ((left = small.add(steps)) < 0) break;
    }
    if (steps > 0) combine(steps, one, solved_.data(), small.solve(steps), zero, vector());
    return OZR_SOLVER_SUCCESS;
  }

 private:
  static constexpr int64_t unit = 1;
  static constexpr T zero = 0, one = 1, minus_one = -1;

  // All of these add up in the same order whatever the threads, as those of the BLAS don't.
  static constexpr int64_t most_parts = 16;
  template <class Body>
  int64_t in_parts(Body body) const {
    constexpr int64_t least_part = 16384;
    const int64_t parts = std::clamp<int64_t>(n_ / least_part, 1, most_parts);
    run_team(std::min<int64_t>(data_.nthreads, parts), [&](Team team) {
      const Range mine = block_split(parts, team.size, team.rank);
      for (int64_t k = mine.first; k < mine.end(); ++k) body(k, block_split(n_, parts, k));
    });
    return parts;
  }
  real_t<T> norm_of(const T* x) const { return kernel::nrm2(&n_, x, &unit); }

  // y := alpha V factors + beta y for so many vectors V.
  void combine(int64_t columns, T alpha, const T* v, const T* factors, T beta, T* y) const {
    in_parts([&](int64_t, Range rows) {
      kernel::gemv("N", &rows.count, &columns, &alpha, v + rows.first, &n_, factors, &unit, &beta, y + rows.first,
                   &unit);
    });
  }

  // products := V^H x for so many vectors V.
  void project(int64_t columns, const T* v, const T* x, T* products) const {
    T sums[most_parts][most_steps];
    const int64_t parts = in_parts([&](int64_t k, Range rows) {
      kernel::gemv("C", &rows.count, &columns, &one, v + rows.first, &n_, x + rows.first, &unit, &zero, sums[k], &unit);
    });
    std::copy_n(sums[0], columns, products);
    for (int64_t k = 1; k < parts; ++k)
      for (int64_t c = 0; c < columns; ++c) products[c] += sums[k][c];
  }

  const System<I, T>& system_;
  SolverData<I>& data_;
  const int64_t n_;
  Array<T> basis_, solved_;
};

}  // namespace ozr::solver
