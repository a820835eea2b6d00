// The problems and the runs of the direct solver's benchmarks, on one machine and on a cluster.
#pragma once

#include <sys/resource.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "bench/support.h"
#include "ozr/solver.h"

namespace ozr::bench {

// Grids with `size` points a side.
struct Problem {
  std::string_view name;
  int size, type, dimensions;
  int unknowns;  // a point; with more than one, a point has 26 neighbours
  // In "solid" a row has at most 80 other entries of -0.5, which sum to 40 in size, so 40.5 keeps
  // the matrix definite. In "wave" 5.7 is below the 6 of its neighbours, which makes it
  // indefinite. A drift of 0.4 gives -0.6 for the next point in x and -1.4 for the one before, so
  // "flow" is not symmetric.
  double diagonal, drift;
};
constexpr Problem problems[] = {
    {"plate", 1000, OZR_SOLVER_REAL_DEFINITE, 2, 1, 4, 0}, {"flow", 48, OZR_SOLVER_REAL_GENERAL, 3, 1, 6, 0.4},
    {"wave", 56, OZR_SOLVER_REAL_SYMMETRIC, 3, 1, 5.7, 0}, {"solid", 32, OZR_SOLVER_REAL_DEFINITE, 3, 3, 40.5, 0},
    {"cube", 64, OZR_SOLVER_REAL_DEFINITE, 3, 1, 6, 0},
};

inline int order_of(const Problem& p) { return p.size * p.size * (p.dimensions == 3 ? p.size : 1) * p.unknowns; }

// visit(row, column, value), row after row.
template <class Visit>
void for_each_entry(const Problem& p, Visit visit) {
  // A flat problem has depth 1, so its neighbours with dz = -1 or 1 fall outside and are skipped.
  const int m = p.size, depth = p.dimensions == 3 ? m : 1;
  for (int row = 0; row < order_of(p); ++row)
    for (int near = 0, point = row / p.unknowns; near < 27; ++near) {
      // near counts through the 3 x 3 x 3 points around this one, x fastest; 13 is the point
      // itself. This yields the columns of a row in ascending order, which measure relies on when
      // it builds its arrays.
      const int dx = near % 3 - 1, dy = near / 3 % 3 - 1, dz = near / 9 - 1;
      // For m = 48, point 2400 is x = 0, y = 2, z = 1.
      const int x = point % m + dx, y = point / m % m + dy, z = point / m / m + dz;
      if (std::min({x, y, z}) < 0 || std::max(x, y) >= m || z >= depth) continue;
      // With one unknown only the point and its direct neighbours along the axes remain.
      if (p.unknowns == 1 && dx * dx + dy * dy + dz * dz > 1) continue;
      const double coupling = (p.unknowns == 1 ? -1 : -0.5) + p.drift * (dx + 0.5 * dy);
      for (int u = 0, column = ((z * m + y) * m + x) * p.unknowns; u < p.unknowns; ++u, ++column)
        visit(row, column, column == row ? p.diagonal : coupling);
    }
}

// residual comes in as b, by value, and becomes b - A x. The entries come from the formula and not
// from the stored arrays, so both triangles count in symmetric problems too.
inline double backward_error(const Problem& p, std::vector<double> residual, const std::vector<double>& x) {
  std::vector<double> sums(x.size());
  for_each_entry(p, [&](int i, int j, double value) { residual[i] -= value * x[j], sums[i] += std::abs(value); });
  const auto largest = [](const std::vector<double>& v) {
    double most = 0;
    // std::max would drop a NaN, as comparisons with it are false. Turning it into infinity keeps
    // a broken solution visible in the result.
    for (const double value : v) most = std::isnan(value) ? INFINITY : std::max(most, std::abs(value));
    return most;
  };
  return largest(residual) / (largest(sums) * largest(x) + 1);
}

// `Where` has the entry, `solve`; `largest` of a figure of all processes; and `speaks`, true in one of them.
template <class Where>
void measure(const Problem& p, std::vector<int32_t> params) {
  const int32_t n = order_of(p), one = 1, quiet = 0;
  std::vector<int32_t> ia(n + 1, 1), ja;
  std::vector<double> values, b(n), x(n);
  for_each_entry(p, [&](int i, int j, double value) {
    // Symmetric types store the upper triangle only, so the diagonal comes first in its row.
    if (j < i && p.type != OZR_SOLVER_REAL_GENERAL) return;
    ja.push_back(j + 1), values.push_back(value);
    // Indices count from 1. The row's end is moved with each entry: after three entries in the
    // first row, ia[1] is 4.
    ia[i + 1] = ja.size() + 1;
  });
  for (int i = 0; i < n; ++i) b[i] = std::sin(0.37 * i);

  void* handle[OZR_SOLVER_WORDS] = {};
  const auto best_of = [&](int runs, int32_t phase) {
    double best = INFINITY;
    for (int32_t error; runs > 0; --runs) {
      Where::largest(0);  // all start together
      const auto run = [&] {
        Where::solve(handle, &one, &one, &p.type, &phase, &n, values.data(), ia.data(), ja.data(), nullptr, &one,
                     params.data(), &quiet, b.data(), x.data(), &error);
      };
      timed(run, best);
      if (error) std::printf("error %d in phase %d\n", error, phase), std::exit(1);
    }
    return best;
  };
  // The phases share handle and must run in this order: analysis, factorization, solve, release.
  const double analysis = best_of(1, OZR_SOLVER_ANALYSE), first = best_of(1, OZR_SOLVER_FACTOR);
  double factor = INFINITY;
  // The factors are powers of two and cancel in pairs, so values ends exactly as it began and the
  // solve below belongs to the matrix that backward_error checks.
  for (const double scale : {2.0, 0.5, 2.0, 0.5}) {
    for (int i = 0; i < std::min(n, 4); ++i)
      values[std::find(&ja[ia[i] - 1], &ja.back(), i + 1) - ja.data()] *= scale;  // the diagonal
    factor = std::min(factor, best_of(1, OZR_SOLVER_FACTOR));
  }
  const double solve = best_of(3, OZR_SOLVER_SOLVE);
  const double factor_mib = Where::largest(params[OZR_SOLVER_FACTOR_MIB]);
  best_of(1, OZR_SOLVER_RELEASE);
  // ru_maxrss is a high-water mark, so the release above does not lower it. It is in KiB on Linux.
  rusage usage;
  getrusage(RUSAGE_SELF, &usage);
  const double peak_mib = Where::largest(usage.ru_maxrss / 1024.0);
  // Processes that print nothing leave only here, after taking part in both calls of largest.
  if (!Where::speaks()) return;
  std::printf("%-7s %5d %9.3f %13.3f %9.3f %8.4f %11.0f %9.0f %9.1e\n", p.name.data(), p.size, analysis, first, factor,
              solve, factor_mib, peak_mib, backward_error(p, b, x));
}

template <class Where>
int measure_as_told(int count, char** words) {
  std::vector<int32_t> params(OZR_SOLVER_WORDS);
  for (int i = 3, entry, value; i < count; ++i) {
    if (std::sscanf(words[i], "%d=%d", &entry, &value) != 2 || entry < 0 || entry >= OZR_SOLVER_WORDS)
      return std::printf("not ENTRY=VALUE: %s\n", words[i]), 1;
    params[entry] = value;
  }
  if (Where::speaks())
    std::printf("problem  size  analysis  first factor    factor    solve  factor MiB  peak MiB     error\n");
  // A copy, so that the size from the command line does not touch the table.
  for (Problem p : problems) {
    if (count > 1 && p.name != words[1]) continue;
    if (count > 2) p.size = std::atoi(words[2]);
    measure<Where>(p, params);
  }
  return 0;
}

}  // namespace ozr::bench
