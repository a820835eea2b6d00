// What refinement finds once for a factor: norms, its condition, and whether the pattern alone makes B singular.
#include <cmath>
#include <random>

#include "common/hot_team.h"
#include "common/road.h"
#include "core/solver/iterative/product.h"
#include "core/solver/iterative/system.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/matching.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {

// Finds the largest row sum of |op(B)| in the units of B and of A, and how far the sizes of
// entries lie apart. False if memory is lacking, with norms left as they were.
template <class I, class T>
bool find_norms(const System<I, T>& system, RowNorms& norms) {
  SolverData<I>& data = system.data;
  const T* const values = system.values;
  const int64_t n = data.order, threads = threads_for_pass(data, data.ja.size());
  // Reciprocals are taken once for each column, so that the inner loop multiplies where it would
  // have to divide for each entry.
  Array<double> to_a;  // for the columns of op(B)
  if (!list_columns(data, system.op) || !to_a.take(data, n)) return false;
  run_hot_team(threads, [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) to_a[i] = 1.0 / system.scales.solution(system.op, i);
  });
  SharedLargest of_a, of_b, inverse;
  run_hot_team(threads, [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    Largest own_a, own_b;
    double least = INFINITY;
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      double in_a = 0, in_b = 0;
      // The sums are added up over the calls, so a row that comes in more than one list is still
      // counted whole.
      for_each_list(data, system.op, i, [&](int64_t k, int64_t end, auto entry) {
        double a = 0, b = 0, smallest = INFINITY;
        for (; k < end; ++k) {
          const Entry e = entry(k);
          const double size = size_of(values[e.place]);
          a += size * to_a[e.column];
          b += size;
          // Stored zeros are passed over. One of them would make the reciprocal below infinite,
          // and the unevenness with it.
          smallest = std::min(smallest, size > 0 ? size : INFINITY);
        }
        in_a += a;
        in_b += b;
        least = std::min(least, smallest);
      });
      own_a.add(in_a / system.scales.right(system.op, i));
      own_b.add(in_b);
    }
    of_a.add(own_a);
    of_b.add(own_b);
    // The smallest entry is shared as the largest reciprocal, since only maxima can be merged. A
    // thread that met no nonzero entry adds 1 / INFINITY = 0, which changes nothing.
    inverse.add({1 / least});
  });
  norms.of_a = of_a.value();
  norms.of_b = of_b.value();
  // The largest row sum over the smallest nonzero size: 3 and 0.5 give 6.
  norms.unevenness = of_b.value() * inverse.value();
  return true;
}

// A random vector shows which row of the inverse has the largest sum, or one that is hardly smaller. Where all entries
// have one sign, ones show it at once. Definite types have no scales, so their diagonal gives the units of x.
template <class I, class T>
int find_condition(const System<I, T>& system, RowNorms& norms) {
  OZR_ROAD("solver.condition");
  SolverData<I>& data = system.data;
  constexpr int64_t tried = 2;
  const int64_t n = data.order;
  const bool definite = is_definite(data.settings.type);
  // Reads the diagonal as the first entry of its row, which must hold for definite types. A
  // diagonal of 4 gives a unit of 0.5.
  const auto unit = [&](int64_t i) { return definite ? 1 / std::sqrt(std::real(system.values[data.ia[i]])) : 1; };
  Array<double> sums;
  Array<T> b, x;
  if (!sums.take(data, n, 0) || !b.take(data, n * tried) || !x.take(data, n * tried)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t i = 0; i < n; ++i) x[i] = unit(i);
  // sums := |op(B)| unit. They had to start at zero, as the terms are added to them.
  add_terms(data, system.values, system.op, x.data(), 0, sums.data());
  std::minstd_rand generator;
  // The first right side is the sums themselves, the second has each of them times a random factor
  // between -1 and 1. The generator keeps its default seed, so a matrix gets the same factors in
  // each run.
  for (int64_t i = 0; i < n; ++i) {
    b[i] = real_t<T>(sums[i]);
    b[n + i] = real_t<T>(sums[i] * (generator() * 2.0 / generator.max() - 1));
  }
  if (const int error = system.solve(tried, b.data(), x.data())) return error;
  std::fill(b.begin(), b.end(), T(0));
  // Each solution points to the row where it is largest in its unit. The right side becomes that
  // row's unit vector, divided by the unit so that the result is relative to it.
  for (const int64_t first : {int64_t{0}, n}) {
    const T* const column = &x[first];
    int64_t row = 0;
    for (int64_t i = 0; i < n; ++i)
      if (size_of(column[i]) / unit(i) > size_of(column[row]) / unit(row)) row = i;
    b[first + row] = 1 / unit(row);
  }
  // Solving with the transpose gives a row of the inverse. For the conjugate transpose, plain B
  // gives the conjugate of that row, and its sizes are the same.
  const Op other = system.op == Op::plain ? Op::transposed : Op::plain;
  if (const int error = system.engine.solve({.op = other, .nrhs = tried, .b = b.data(), .x = x.data()})) return error;
  // Each total is one row sum of |inverse| |op(B)|, in the units of x. As both belong to real
  // rows, the larger one can fall short of the true maximum but exceeds it by no more than
  // rounding.
  double in_row[tried] = {};
  for (int64_t i = 0; i < n; ++i)
    for (int64_t k = 0; k < tried; ++k) in_row[k] += size_of(x[k * n + i]) * sums[i];
  Largest found;
  found.add(in_row, tried);
  norms.condition = found.value;
  return OZR_SOLVER_SUCCESS;
}

// The matching works on logarithms, where a stored zero becomes minus infinity. The return value
// tells only whether an answer was found; the answer itself goes to norms.
template <class I, class T>
bool find_singular_pattern(const System<I, T>& system, RowNorms& norms) {
  SolverData<I>& data = system.data;
  Array<double> log2_size;
  if (!log2_size.take(data, data.ja.size())) return false;
  for (int64_t p = 0; p < data.ja.size(); ++p) log2_size[p] = std::log2(size_of(system.values[p]));
  bool singular;
  if (!find_singular_pattern<I>(data, {data.order, data.ia.data(), data.ja.data(), log2_size.data()}, singular))
    return false;
  norms.singular_pattern = singular;
  return true;
}

// Raises each |x| by a little noise, so that entries meeting a tiny or zero x still count. With an
// eps of 1e-15 and a largest x of 2, that is 1e-10 * 2 = 2e-10. The result is added to terms,
// which the caller must have filled.
template <class I, class T>
void add_terms(const System<I, T>& system, const T* x, double* terms) {
  Largest of_x;
  of_x.add(x, system.data.order);
  const double noise = std::pow(Verdict<real_t<T>>::eps, 2.0 / 3) * of_x.value;
  add_terms(system.data, system.values, system.op, x, noise, terms);
}

#define INSTANTIATE(I, T)                                          \
  template void add_terms(const System<I, T>&, const T*, double*); \
  template bool find_norms(const System<I, T>&, RowNorms&);        \
  template int find_condition(const System<I, T>&, RowNorms&);     \
  template bool find_singular_pattern(const System<I, T>&, RowNorms&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
