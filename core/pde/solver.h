// A problem as the user describes it, and what a commit makes of it: transforms along all directions but one, and the
// terms of the tridiagonal systems along that one.
#pragma once

#include <memory>
#include <vector>

#include "core/pde/steps.h"
#include "core/pde/trig.h"

namespace ozr::pde {

enum class End : char { dirichlet = 'd', neumann = 'n', periodic = 'p' };

struct Problem {
  int32_t precision, rank;
  bool sphere = false;
  int64_t n[3] = {1, 1, 1};
  double lower[3] = {}, upper[3] = {};
  End ends[3][2] = {};
  double q = 0;
  std::vector<double> mesh = {};  // points of direction 0, if its steps vary

  bool periodic(int d) const { return ends[d][0] == End::periodic; }
  bool whole_sphere() const { return sphere && periodic(0); }
  bool given_nowhere() const;  // u itself, only its derivatives
  bool singular() const { return q == 0 && given_nowhere(); }
  // Interval i of direction d.
  double step(int d, int64_t i) const {
    return d == 0 && !mesh.empty() ? mesh[i + 1] - mesh[i] : (upper[d] - lower[d]) / static_cast<double>(n[d]);
  }
  int64_t distance(int d) const { return d == 0 ? 1 : d == 1 ? n[0] + 1 : (n[0] + 1) * (n[1] + 1); }
  // Weight of circle k of latitude.
  double circle(int64_t k) const;
};

struct Solver {
  virtual ~Solver() = default;
  virtual int32_t solve(void* grid, const void* const* sides) const = 0;
};

// Null without memory.
template <class R>
std::unique_ptr<Solver> make_solver(const Problem& problem);

}  // namespace ozr::pde
