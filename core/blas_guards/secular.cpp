// ?laed4 finds a root of the secular equation in steps, and subtracts each from the root's distances to the poles. A
// root near several poles that are close together is left with the rounding of the first steps, which were far longer
// than these distances, and eigenvectors made of them are not orthogonal. Such a root is found once more as its
// distance from the nearest pole alone. The same holds for ?lasd4, whose poles and root are square roots of those of
// the equation.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "ozr/blas.h"

namespace {

template <class R>
struct Secular {
  int64_t n;
  const R *poles, *weights;
  R rho, *distances;  // pole - root
  R* sums = nullptr;  // pole + root, where both are square roots

  int64_t nearest(int64_t a, int64_t b) const { return std::abs(distances[b]) < std::abs(distances[a]) ? b : a; }

  bool consistent(int64_t near) const {
    const int64_t other = near == 0 ? 1 : near + 1 == n ? near - 1 : nearest(near - 1, near + 1);
    const R error = (distances[other] - distances[near]) - (poles[other] - poles[near]);
    return std::abs(error) <= 8 * std::numeric_limits<R>::epsilon() * std::abs(distances[other]);
  }

  // Newton's method; gives the root.
  R polish(int64_t near) const {
    R offset = -distances[near];
    constexpr int most_steps = 4;
    for (int step = 0; step < most_steps; ++step) {
      R value = 1 / rho, slope = 0;
      for (int64_t i = 0; i < n; ++i) {
        distances[i] = (poles[i] - poles[near]) - offset;
        R distance = distances[i];
        if (sums) distance *= sums[i] = (poles[i] + poles[near]) + offset;
        const R share = weights[i] / distance;
        value += weights[i] * share;
        slope += share * share;
      }
      const R change = value / (sums ? 2 * (poles[near] + offset) * slope : slope);
      if (!(std::abs(change) > 4 * std::numeric_limits<R>::epsilon() * std::abs(offset)) ||
          !(std::abs(change) < std::abs(offset) / 2) || step + 1 == most_steps)
        break;
      offset -= change;
    }
    return poles[near] + offset;
  }
};

}  // namespace

#define EXPORT(p, T)                                                                                          \
  extern "C" void __real_##p##laed4_(ozr_in, ozr_in, const T*, const T*, T*, const T*, T*, int64_t*);         \
  extern "C" void __wrap_##p##laed4_(ozr_in n, ozr_in number, const T* poles, const T* weights, T* distances, \
                                     const T* rho, T* root, int64_t* info) {                                  \
    __real_##p##laed4_(n, number, poles, weights, distances, rho, root, info);                                \
    if (*n < 3 || *info) return;                                                                              \
    const Secular<T> equation{*n, poles, weights, *rho, distances};                                           \
    const int64_t near = equation.nearest(*number - 1, std::min(*number, *n - 1));                            \
    if (!equation.consistent(near)) *root = equation.polish(near);                                            \
  }                                                                                                           \
  extern "C" void __real_##p##lasd4_(ozr_in, ozr_in, const T*, const T*, T*, const T*, T*, T*, int64_t*);     \
  extern "C" void __wrap_##p##lasd4_(ozr_in n, ozr_in number, const T* poles, const T* weights, T* distances, \
                                     const T* rho, T* root, T* sums, int64_t* info) {                         \
    __real_##p##lasd4_(n, number, poles, weights, distances, rho, root, sums, info);                          \
    if (*n < 3 || *info) return;                                                                              \
    const Secular<T> equation{*n, poles, weights, *rho, distances, sums};                                     \
    const int64_t near = equation.nearest(*number - 1, std::min(*number, *n - 1));                            \
    if (!equation.consistent(near)) *root = equation.polish(near);                                            \
  }
OZR_FOR_REAL(EXPORT)
