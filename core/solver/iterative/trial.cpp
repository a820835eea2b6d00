// Trials with random vectors: whether a factor serves where solutions can't be measured, and whether its signs are
// right.
#include <cmath>
#include <limits>
#include <random>

#include "common/hot_team.h"
#include "core/lapack/kernels.h"
#include "core/solver/iterative/product.h"
#include "core/solver/iterative/system.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I, class T>
T* row_of_schur(const SolverData<I>& data, const Exports<I, T>& exports, int64_t i) {
  return exports.schur_ia ? &(*exports.schur_values)[(*exports.schur_ia)[i]] : exports.schur + i * data.marked;
}

// visit(row, column, value) for the whole Schur complement that was handed out.
template <class I, class T, class Visit>
void for_each_of_schur(const SolverData<I>& data, const Exports<I, T>& exports, Visit visit) {
  const bool lower = exports.schur_ia && !data.method().has_u();
  for (int64_t i = 0; i < data.marked; ++i) {
    const T* const row = row_of_schur(data, exports, i);
    for (int64_t j = 0; j < (lower ? i + 1 : data.marked); ++j) {
      visit(i, j, row[j]);
      if (lower && j < i) visit(j, i, is_hermitian(data.settings.type) ? conjugate(row[j]) : row[j]);
    }
  }
}

template <class T>
void fill_with_random(Array<T>& x) {
  std::minstd_rand generator;
  for (T& value : x) value = real_t<T>(generator() * 2.0 / generator.max() - 1);
}

template <class I, class T>
void clear_marks(const SolverData<I>& data, Array<T>& x) {
  for (int64_t i = 0; i < data.order; ++i)
    if (data.row_marks[i]) x[i] = 0;
}

// The marked rows of one vector that is random in the units of B, and of the same in those of A.
template <class I, class T>
bool fill_marked(const System<I, T>& system, int64_t count, Array<T>& x) {
  SolverData<I>& data = system.data;
  const int64_t n = data.order, size = data.marked;
  const auto* const marked = data.record.perm.data() + n - size;
  real_t<T> least = std::numeric_limits<real_t<T>>::max();
  for (int64_t k = 0; k < size; ++k) least = std::min(least, system.scales.column(marked[k]));
  Array<T> v;
  if (!v.take(data, size)) return false;
  fill_with_random(v);
  for (int64_t k = 0; k < size; ++k) {
    x[marked[k]] = v[k];
    if (count > 1) x[marked[k] + n] = v[k] * (least / system.scales.column(marked[k]));
  }
  return true;
}

// S v for so many v. Let x be v in the marked rows, and in the others what makes the rest of B x vanish. What the
// factor left there after all, the forward stage takes off the product. So S v comes out far more exactly than S
// itself, if the product isn't rounded before. `x` has v, `product` gets B x; of `result` the marked rows count.
template <class I, class T>
int multiply_by_schur(const System<I, T>& system, int64_t columns, Array<T>& x, Array<T>& product, Array<T>& result) {
  if (const int error =
          system.engine.solve({.stage = Stage::backward, .nrhs = columns, .b = x.data(), .x = result.data()}))
    return error;
  std::swap(x, result);
  if (!multiply_exactly(system.data, system.values, system.op, x.data(), product.data(), columns))
    return OZR_SOLVER_NO_MEMORY;
  return system.engine.solve({.stage = Stage::forward, .nrhs = columns, .b = product.data(), .x = result.data()});
}

// op(A11) x = b, where A11 are the rows without a mark by themselves. b is lost.
template <class I, class T>
int solve_others(const System<I, T>& system, Array<T>& b, Array<T>& x) {
  clear_marks(system.data, b);
  if (const int error = system.engine.solve({system.op, Stage::forward, 1, b.data(), x.data()})) return error;
  clear_marks(system.data, x);
  std::swap(b, x);
  return system.engine.solve({system.op, Stage::backward, 1, b.data(), x.data()});
}

// A null vector of op(A11), the rows without a mark by themselves, if it may have one. The factor is that of A11 + E,
// with rounding errors in E. So v - (A11 + E)^-1 A11 v leaves a null space as it is, and next to nothing of all else.
template <class I, class T>
int find_null_vector(const System<I, T>& system, Array<T>& v, bool& found) {
  constexpr int steps = 4;  // the first ones bring in what rounding takes for the null space
  SolverData<I>& data = system.data;
  Array<T> from, to;
  if (!v.take(data, data.order) || !from.take(data, data.order) || !to.take(data, data.order))
    return OZR_SOLVER_NO_MEMORY;
  fill_with_random(v);
  clear_marks(data, v);
  found = true;
  for (int step = 0; found && step < steps; ++step) {
    if (!multiply_exactly(data, system.values, system.op, v.data(), from.data(), 1)) return OZR_SOLVER_NO_MEMORY;
    if (const int error = solve_others(system, from, to)) return error;
    Largest left;
    for (int64_t i = 0; i < data.order; ++i) left.add(size_of(v[i] -= to[i]));
    found = !(left.value < (step == 0 ? 1e-8 : 0.01));
    for (T& value : v) value /= real_t<T>(left.value);
  }
  return OZR_SOLVER_SUCCESS;
}

}  // namespace

// With null vectors of both sides, u^T A11 v has only the product of their errors.
template <class I, class T>
int find_singular_others(const System<I, T>& system, bool& singular) {
  constexpr double eps = std::numeric_limits<real_t<T>>::epsilon();
  const double least = std::pow(eps, 0.25);  // null vectors may meet no entry, but for their errors
  SolverData<I>& data = system.data;
  const int64_t n = data.order;
  const System<I, T> transposed{data, system.scales, system.engine, Op::transposed, system.values};
  Array<T> u, v;
  if (const int error = find_null_vector(system, v, singular); error || !singular) return error;
  if (const int error = find_null_vector(transposed, u, singular); error || !singular) return error;
  Array<Twofold<T>> x, left;
  Array<double> terms;
  if (!x.take(data, n, {}) || !left.take(data, n) || !terms.take(data, n, 0)) return OZR_SOLVER_NO_MEMORY;
  for (int64_t i = 0; i < n; ++i) x[i].add(v[i]);
  const T* const zeros = nullptr;
  if (!find_exact_residual(data, system.values, system.op, zeros, x.data(), left.data(), 1))
    return OZR_SOLVER_NO_MEMORY;
  add_terms(data, system.values, system.op, v.data(), least, terms.data());
  Twofold<T> product;
  double size = 0;
  for (int64_t i = 0; i < n; ++i) {
    if (data.row_marks[i]) continue;
    product.add_product(u[i], left[i]);
    size += (size_of(u[i]) + least) * terms[i];
  }
  singular = size_of(product.value()) <= std::pow(eps, 1.5) * size;
  return OZR_SOLVER_SUCCESS;
}

// Solutions of random right sides are large, and mostly of what the matrix makes small. Errors beside its other parts
// are nothing to them, so there is a random solution, too.
template <class I, class T>
int try_factor(const System<I, T>& system, RowNorms& norms, Trial& left) {
  SolverData<I>& data = system.data;
  double* const errors[] = {&left.in_b, &left.in_a, &left.of_solution};
  const int64_t n = data.order, count = std::size(errors);
  Array<T> b, x;
  if (!b.take(data, n * count) || !x.take(data, n * count)) return OZR_SOLVER_NO_MEMORY;
  fill_with_random(b);
  real_t<T> largest = 0, least = std::numeric_limits<real_t<T>>::max();
  for (int64_t i = 0; i < n; ++i) {
    largest = std::max(largest, system.scales.right(system.op, i));
    least = std::min(least, system.scales.solution(system.op, i));
  }
  T* const solution = x.data();
  for (int64_t i = 0; i < n; ++i) {
    b[n + i] *= system.scales.right(system.op, i) / largest;
    solution[i] = b[2 * n + i] * (least / system.scales.solution(system.op, i));
  }
  system.multiply(solution, &b[2 * n]);
  if (const int error = system.solve(count, b.data(), x.data())) return error;
  for (int64_t j = 0; j < count; ++j) {
    Refined found;  // without a step
    const int error = refine(system, norms, 1, &b[j * n], &x[j * n], {.purpose = Purpose::trial}, found);
    if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
    *errors[j] = std::max(*errors[j], found.backward_error);
    if (errors[j] == &left.of_solution) left.of_rows = std::max(left.of_rows, found.worst_row);
  }
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int compare_schur(const System<I, T>& system, const Exports<I, T>& exports, bool& right) {
  using Rule = Verdict<real_t<T>>;
  SolverData<I>& data = system.data;
  const int64_t n = data.order, size = data.marked;
  // Under very uneven scales a vector in the units of B hides errors that are large in those of A.
  const PivotCounts& factor = data.factor->counts;
  const double unevenness = system.scales.own_unevenness();
  const int64_t count = Rule::doubt(factor, unevenness) >= Doubt::small_unknowns ? 2 : 1;
  Array<T> x, product, exact;
  if (!data.take_permutation() || !x.take(data, count * n, 0) || !product.take(data, count * n) ||
      !exact.take(data, count * n))
    return OZR_SOLVER_NO_MEMORY;
  const auto* const marked = data.record.perm.data() + n - size;
  if (!fill_marked(system, count, x)) return OZR_SOLVER_NO_MEMORY;
  if (const int error = multiply_by_schur(system, count, x, product, exact)) return error;
  Array<double> sizes;
  if (!sizes.take(data, count * size, 0)) return OZR_SOLVER_NO_MEMORY;
  for_each_of_schur(data, exports, [&](int64_t i, int64_t j, T value) {
    for (int64_t c = 0; c < count; ++c) {
      const T term = value * x[marked[j] + c * n];
      exact[marked[i] + c * n] -= term;
      sizes[i + c * size] += size_of(term);
    }
  });
  right = true;
  const double allowed = Rule::nearly_exact(factor, unevenness);
  for (int64_t c = 0; c < count; ++c)
    for (int64_t k = 0; k < size; ++k) right &= size_of(exact[marked[k] + c * n]) <= allowed * sizes[k + c * size];
  return OZR_SOLVER_SUCCESS;
}

// Of two vectors, one random in the units of B, and the same in those of A.
template <class I, class T>
int try_schur(const System<I, T>& system, const Exports<I, T>& exports, double& error_of_s, bool& useless,
              Array<bool>& lost) {
  using Rule = Verdict<real_t<T>>;
  SolverData<I>& data = system.data;
  const int64_t n = data.order, size = data.marked, count = 2;
  struct Row {
    T left[count];
    double size[count];
  };
  Array<T> x, product, exact;
  Array<double> terms;
  Array<Row> of_s;
  if (!data.take_permutation() || !x.take(data, count * n, 0) || !product.take(data, count * n) ||
      !exact.take(data, count * n) || !terms.take(data, count * n, 0) || !of_s.take(data, size) ||
      !lost.take(data, size, false))
    return OZR_SOLVER_NO_MEMORY;
  const auto* const rows = data.record.perm.data();
  const auto* const marked = rows + n - size;
  if (!fill_marked(system, count, x)) return OZR_SOLVER_NO_MEMORY;
  if (const int error = multiply_by_schur(system, count, x, product, exact)) return error;
  for (int64_t c = 0; c < count; ++c) add_terms(system, &x[c * n], &terms[c * n]);

  for (int64_t k = 0; k < size; ++k) of_s[k] = {{exact[marked[k]], exact[marked[k] + n]}, {}};
  for_each_of_schur(data, exports, [&](int64_t i, int64_t j, T value) {
    for (int64_t c = 0; c < count; ++c) {
      const T term = value * x[marked[j] + c * n];
      of_s[i].left[c] -= term;
      of_s[i].size[c] += size_of(term);
    }
  });
  Largest worst{error_of_s};
  for (int64_t c = 0; c < count; ++c) {
    Largest unsolved, wrong, all;
    for (int64_t k = 0; k < n - size; ++k)
      if (const T r = product[rows[k] + c * n]; r != T(0)) unsolved.add(size_of(r) / terms[rows[k] + c * n]);
    for (int64_t k = 0; k < size; ++k) {
      const double scale = c ? 1.0 / system.scales.row(marked[k]) : 1, error = size_of(of_s[k].left[c]);
      all.add(scale * of_s[k].size[c]);
      const bool lost_half = !(error <= std::sqrt(Rule::eps) * of_s[k].size[c]);
      useless |= lost_half;
      // Where its terms cancel each other, S has no more digits than their rounding leaves.
      if (lost_half || !(error <= 10 * Rule::eps * terms[marked[k] + c * n])) wrong.add(scale * error);
      if (error > 10 * Rule::eps * of_s[k].size[c]) lost[k] = true;
    }
    if (wrong.value > 0) worst.add(wrong.value / all.value);    // not a number where S left its range
    if (!Rule::is_solved(unsolved.value)) worst.add(INFINITY);  // the other rows are singular
  }
  error_of_s = worst.value;
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
bool copy_schur(SolverData<I>& data, const Exports<I, T>& exports, Array<T>& copy) {
  if (!copy.at_least(data, data.marked * data.marked)) return false;
  for_each_of_schur(data, exports, [&](int64_t i, int64_t j, T value) { copy[i * data.marked + j] = value; });
  return true;
}

template <class I, class T>
int make_schur(const System<I, T>& system, const Exports<I, T>& exports, const Array<bool>& rows, int64_t at_once,
               double& error_of_s) {
  SolverData<I>& data = system.data;
  const int64_t n = data.order, size = data.marked;
  const bool symmetric = !data.method().has_u(), hermitian = is_hermitian(data.settings.type);
  const System<I, T> transposed{data, system.scales, system.engine, Op::transposed, system.values};
  Array<T> x;
  Array<int64_t> row;
  if (!data.take_permutation() || !x.take(data, n * at_once) || !row.take(data, at_once)) return OZR_SOLVER_NO_MEMORY;
  const auto* const marked = data.record.perm.data() + n - size;
  for (int64_t next = 0;;) {
    int64_t columns = 0;
    std::fill(x.begin(), x.end(), T(0));
    for (; next < size && columns < at_once; ++next)
      if (rows[next]) x[marked[next] + columns * n] = 1, row[columns++] = next;
    if (columns == 0) return OZR_SOLVER_SUCCESS;
    double error = 0;
    if (const int failed = solve_exactly<I, T>(transposed, Sought::left, columns, nullptr, x.data(), error))
      return failed;
    error_of_s = std::max(error_of_s, error);
    for (int64_t c = 0; c < columns; ++c)
      for (int64_t i = row[c], j = 0; j < size; ++j) {
        const T value = -x[marked[j] + c * n];
        const bool stored = !exports.schur_ia || !symmetric;
        if (stored || j <= i) row_of_schur(data, exports, i)[j] = hermitian && i == j ? T(std::real(value)) : value;
        if (symmetric && i != j && (stored || j > i))
          row_of_schur(data, exports, j)[i] = conjugate_if(hermitian, value);
      }
  }
}

// The factor is that of B + E, with replaced pivots and rounding errors in E. If an eigenvalue has another sign there,
// B + t E is singular for some t between 0 and 1. Then (B + E)^-1 E, which is what a correction leaves of an error, has
// an eigenvalue of 1 or more. Let w be its left eigenvector. For a random e in [-1, 1]^n, chances are less than
// 1.5 s sqrt(n) that |w^T e| is below s |w|_1, and so are those that the product with e has no element above s. If B is
// singular it is 1, and e ends in the null space.
template <class I, class T>
int try_signs(const System<I, T>& system, Signs& signs) {
  SolverData<I>& data = system.data;
  Array<T> error_left, product, correction;
  if (!error_left.take(data, data.order) || !product.take(data, data.order) || !correction.take(data, data.order))
    return OZR_SOLVER_NO_MEMORY;
  fill_with_random(error_left);
  const bool only_others = data.settings.schur == OZR_SOLVER_SCHUR_ONLY;  // S has no pivots
  if (only_others) clear_marks(data, error_left);
  const double small = 1e-5 / std::sqrt(data.order);
  for (double before = INFINITY;;) {  // the first product may bring out a part that was small
    system.multiply(error_left.data(), product.data());
    if (const int error = only_others ? solve_others(system, product, correction)
                                      : system.solve(1, product.data(), correction.data()))
      return error;
    Largest left, corrected;
    for (int64_t i = 0; i < data.order; ++i) {
      corrected.add(size_of(correction[i]));
      left.add(size_of(error_left[i] -= correction[i]));
    }
    if (left.value < small) {
      signs = Signs::right;
      return OZR_SOLVER_SUCCESS;
    }
    if (!(left.value < 0.5 * before)) {
      Array<double> terms;
      if (!terms.take(data, data.order, 0)) return OZR_SOLVER_NO_MEMORY;
      add_terms(data, system.values, system.op, error_left.data(), 0.0, terms.data());
      Largest of_product;
      of_product.add(terms.data(), data.order);
      const double size_of_b = data.factor->tolerance / replacement<T>;
      const bool singular =
          Verdict<real_t<T>>::is_null(corrected.value / left.value, of_product.value / (size_of_b * left.value));
      signs = singular ? Signs::none : Signs::unsure;
      return OZR_SOLVER_SUCCESS;
    }
    before = left.value;
  }
}

#define INSTANTIATE(I, T)                                                                                   \
  template int try_factor(const System<I, T>&, RowNorms&, Trial&);                                          \
  template int find_singular_others(const System<I, T>&, bool&);                                            \
  template int try_schur(const System<I, T>&, const Exports<I, T>&, double&, bool&, Array<bool>&);          \
  template int compare_schur(const System<I, T>&, const Exports<I, T>&, bool&);                             \
  template bool copy_schur(SolverData<I>&, const Exports<I, T>&, Array<T>&);                                \
  template int make_schur(const System<I, T>&, const Exports<I, T>&, const Array<bool>&, int64_t, double&); \
  template int try_signs(const System<I, T>&, Signs&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
