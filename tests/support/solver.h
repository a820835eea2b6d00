// Sparse systems of every type of the direct solver, and a handle as a user keeps it.
#pragma once

#include <array>
#include <map>
#include <optional>

#include "ozr/cluster.h"
#include "support/matrices.h"

namespace ozr::test {

template <class T>
std::vector<int> solver_types() {
  if (!is_complex<T>) return {OZR_SOLVER_REAL_DEFINITE, OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL};
  return {OZR_SOLVER_COMPLEX_DEFINITE, OZR_SOLVER_COMPLEX_HERMITIAN, OZR_SOLVER_COMPLEX_SYMMETRIC,
          OZR_SOLVER_COMPLEX_GENERAL};
}

// A square matrix with both its triangles.
template <class T>
struct SparseSystem {
  int type = 0;
  std::vector<std::map<int64_t, T>> rows;

  int64_t n() const { return rows.size(); }
  bool general() const { return type > 10; }
  bool definite() const { return type == OZR_SOLVER_REAL_DEFINITE || type == OZR_SOLVER_COMPLEX_DEFINITE; }
  bool self_adjoint() const { return !general() && type != OZR_SOLVER_COMPLEX_SYMMETRIC; }

  // Also sets the mirrored entry of a symmetric type.
  void set(int64_t i, int64_t j, T value) {
    rows[i][j] = i == j && self_adjoint() ? T(std::real(value)) : value;
    if (!general() && i != j) rows[j][i] = self_adjoint() ? conjugate(value) : value;
  }
  // visit(i, j, value) for the entries of op(A); op is an ozr_solver_operator.
  template <class Visit>
  void for_each(int op, Visit visit) const {
    for (int64_t i = 0; i < n(); ++i)
      for (const auto& [j, value] : rows[i])
        op == OZR_SOLVER_PLAIN ? visit(i, j, value)
                               : visit(j, i, op == OZR_SOLVER_TRANSPOSED ? value : conjugate(value));
  }
  Dense<T> dense() const {
    Dense<T> a(n(), n());
    for_each(0, [&](int64_t i, int64_t j, T value) { a(i, j) = value; });
    return a;
  }
  // Normwise, of the worst column, in units of the precision; infinite for a NaN.
  double backward_error(const std::vector<T>& b, const std::vector<T>& x, int op = 0) const {
    double worst = 0;
    for (size_t first = 0; first < b.size(); first += n()) {
      std::vector<cdouble> r(&b[first], &b[first] + n());
      std::vector<double> sums(n());
      for_each(op, [&](int64_t i, int64_t j, T value) {
        r[i] -= cdouble(value) * cdouble(x[first + j]);
        sums[i] += std::abs(value);
      });
      double of_r = 0, of_a = 0, of_x = 0, of_b = 0;
      for (int64_t i = 0; i < n(); ++i) {
        if (!std::isfinite(std::abs(r[i]))) return INFINITY;
        of_r = std::max(of_r, std::abs(r[i]));
        of_a = std::max(of_a, sums[i]);
        of_x = std::max<double>(of_x, std::abs(x[first + i]));
        of_b = std::max<double>(of_b, std::abs(b[first + i]));
      }
      if (of_r > 0) worst = std::max(worst, of_r / (of_a * of_x + of_b));
    }
    return worst / std::numeric_limits<real_t<T>>::epsilon();
  }
};

// Stiff springs between two soft ones, of which the Schur complement of the last row is made. Rounding errors of the
// stiff ones alone take half of its digits.
template <class T>
struct SpringsInARow {
  SparseSystem<T> a;
  std::vector<int> marks;
  const real_t<T> stiff = std::is_same_v<real_t<T>, double> ? 1e10 : 1e4;

  explicit SpringsInARow(int type, int64_t n = 102) : a{type, std::vector<std::map<int64_t, T>>(n)}, marks(n) {
    a.rows[0][0] = marks[n - 1] = 1;
    for (int64_t i = 0; i + 1 < n; ++i) {
      const T spring = i + 2 < n ? stiff : 1;
      a.rows[i][i] += spring;
      a.rows[i + 1][i + 1] += spring;
      a.rows[i][i + 1] = a.rows[i + 1][i] = -spring;
    }
  }
  // Beside what half of the digits leave.
  double error_of_schur(T found) const {
    const double all_springs = 2 + (a.n() - 2) / double(stiff);
    return std::abs(std::complex<double>(found) * all_springs - 1.0) /
           std::sqrt(std::numeric_limits<real_t<T>>::epsilon());
  }
};

struct GridShape {
  int64_t x, y, z = 1;
  int64_t unknowns = 1;  // a point
};

// Random couplings of neighbours on a grid, well conditioned. Types that are not definite get diagonal entries of both
// signs, and with `weak_diagonal` large entries beside the diagonal in place of some, which need interchanges or
// 2 x 2 pivots. General types lose some entries, so that their pattern is not symmetric.
template <class T>
SparseSystem<T> grid_system(int type, GridShape grid, bool weak_diagonal = true, uint64_t seed = 1) {
  const int64_t u = grid.unknowns, points = grid.x * grid.y * grid.z, n = points * u;
  SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(n)};
  std::mt19937_64 generator(seed);
  const auto couple = [&](int64_t p, int64_t q) {
    for (int64_t i = p * u; i < (p + 1) * u; ++i)
      for (int64_t j = q * u; j < (q + 1) * u; ++j) a.set(i, j, random_value<T>(generator));
  };
  for (int64_t p = 0; p < points; ++p) {
    couple(p, p);
    for (const auto& [step, length] : {std::pair{int64_t{1}, grid.x}, {grid.x, grid.y}, {grid.x * grid.y, grid.z}}) {
      if (p / step % length + 1 == length) continue;
      couple(p, p + step);
      if (a.general() && generator() % 5) couple(p + step, p);
    }
  }
  const real_t<T> large = 11 * u;
  for (int64_t i = 0; i < n; ++i) a.set(i, i, a.rows[i][i] + (a.definite() || generator() % 3 ? large : -large));
  for (int64_t i = 0; weak_diagonal && !a.definite() && i + 1 < n; i += u == 1 ? 5 : 2 * u) {
    a.set(i, i, 0);
    a.set(i + 1, i + 1, random_value<T>(generator));
    a.set(i, i + 1, large + random_value<T>(generator));
    if (a.general()) a.set(i + 1, i, large);
  }
  return a;
}

using SolverParams = std::vector<std::pair<int, int>>;  // entry, value

// The arguments of the user's entry. Calls give its error.
template <class I, class T>
struct DirectSolver {
  void* handle[OZR_SOLVER_WORDS] = {};
  std::array<I, OZR_SOLVER_WORDS> params{};
  I maxfct = 1, mnum = 1, type = 0, n = 0, nrhs = 0, msglvl = 0;
  std::vector<T> values, b, x;
  std::vector<I> ia, ja, perm;
  std::optional<const int32_t*> comm;  // if set, calls go to the cluster solver

  explicit DirectSolver(const SparseSystem<T>& a, const SolverParams& settings = {}) {
    params[OZR_SOLVER_SINGLE] = std::is_same_v<real_t<T>, float>;
    for (const auto& [entry, value] : settings) params[entry] = value;
    give(a);
  }
  DirectSolver(const DirectSolver&) = delete;
  ~DirectSolver() { run(OZR_SOLVER_RELEASE); }

  // In the base and the blocks that params name.
  void give(const SparseSystem<T>& a) {
    const int64_t size = std::max<I>(params[OZR_SOLVER_BLOCKS], 1), base = params[OZR_SOLVER_ZERO_BASED] ? 0 : 1;
    type = a.type;
    n = a.n() / size;
    ia.assign(1, base);
    ja.clear();
    values.clear();
    for (int64_t row = 0; row < n; ++row) {
      std::map<int64_t, std::vector<T>> blocks;
      for (int64_t i = 0; i < size; ++i)
        for (const auto& [j, value] : a.rows[row * size + i]) {
          if (!a.general() && j < row * size + i) continue;
          std::vector<T>& block = blocks.try_emplace(j / size, size * size).first->second;
          block[base == 0 ? i * size + j % size : j % size * size + i] = value;
        }
      for (const auto& [column, block] : blocks) {
        ja.push_back(column + base);
        values.insert(values.end(), block.begin(), block.end());
      }
      ia.push_back(ja.size() + base);
    }
  }

  int64_t order() const { return n * std::max<I>(params[OZR_SOLVER_BLOCKS], 1); }
  void random_right_sides(int64_t count, uint64_t seed = 2) {
    nrhs = count;
    b = random_vector<T>(order() * count, seed);
    x.assign(b.size(), T(NAN));
  }
  // One, whose solution is solution(j) in row j.
  template <class Solution>
  void right_side_for(const SparseSystem<T>& a, Solution solution) {
    random_right_sides(1);
    std::fill(b.begin(), b.end(), T(0));
    a.for_each(0, [&](int64_t i, int64_t j, T value) { b[i] += value * T(solution(j)); });
  }

  int run(I phase) {
    I error = 99;
    const auto call = [&](auto entry, auto... more) {
      entry(handle, &maxfct, &mnum, &type, &phase, &n, values.data(), ia.data(), ja.data(), perm.data(), &nrhs,
            params.data(), &msglvl, b.data(), x.data(), &error, more...);
    };
    if constexpr (sizeof(I) == 4) comm ? call(ozr_qbx_lp64_cquorbex, *comm) : call(ozr_qbx_lp64_quorbex);
    else comm ? call(ozr_qbx_cquorbex, *comm) : call(ozr_qbx_quorbex);
    return error;
  }
  // Runs the phases in turn, each on the result of the last, and leaves b as it was.
  int run_stages(std::initializer_list<int> phases) {
    const std::vector<T> first = b;
    int error = 0;
    for (const int phase : phases) {
      if (!error) error = run(phase);
      b = x;
    }
    b = first;
    return error;
  }
};

}  // namespace ozr::test
