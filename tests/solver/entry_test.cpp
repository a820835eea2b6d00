// What the user's entry does around the engines: input, matching, refinement, iteration, errors.
#include <functional>
#include <thread>

#include "solver/engines.h"

namespace ozr::test {
namespace {

using Real = DirectSolver<int32_t, double>;

// Holds no state, as each test builds its own matrix and solver. The typed tests read the index
// and number types from TypeParam. The plain TEST(Entry, ...) cases share only the name and don't
// derive from this class: googletest registers typed suites with a suffix, such as Entry/0, so the
// two kinds don't clash.
template <class B>
struct Entry : ::testing::Test {};
TYPED_TEST_SUITE(Entry, SparseBuilds);

// Rows in any order and of any size; of a symmetric type, a saddle point with such rows and columns.
template <class T>
SparseSystem<T> hard_system(int type) {
  // 132 unknowns on a 12 by 11 grid. What follows depends on the type: general matrices lose the
  // order of their rows, indefinite ones gain constraints, and definite ones are only scaled,
  // because a row without a diagonal entry would make them indefinite.
  SparseSystem<T> a = grid_system<T>(type, {12, 11}, false);
  // The seed is fixed, so that a failure comes back in the next run of the same build. The order
  // that std::shuffle makes of it may still differ between standard libraries.
  std::mt19937_64 generator(5);
  const int64_t n = a.n(), constraints = 40;
  if (a.general()) {
    // Whole rows change places while their column keys stay, so what stood on the diagonal is now
    // scattered, and a solver that trusts the diagonal meets small or absent pivots.
    std::shuffle(a.rows.begin(), a.rows.end(), generator);
  } else if (!a.definite()) {
    // The 40 new rows get no diagonal entry, so each can only be eliminated together with, or
    // after, an unknown that it is coupled to. The largest index that the loop couples is 3 * 39 +
    // 4 = 121, which is still below the 132 grid unknowns.
    a.rows.resize(n + constraints);
    for (int64_t k = 0; k < constraints; ++k)
      for (const int64_t j : {3 * k, 3 * k + 1, 3 * k + 4}) a.set(j, n + k, random_value<T>(generator));
  }
  // Twice as many factors as unknowns: general matrices take the first half for rows and the
  // second for columns. The other types use the first half on both sides, since only equal factors
  // for row i and column i keep them symmetric, or Hermitian and definite, as the factors are
  // real.
  std::vector<real_t<T>> scale(2 * a.n());
  // The exponent is multiplied by 6 in double precision and by 2 in single, by the sizes 8 and 4
  // of the numbers, so the spread of units fits what each precision can hold.
  for (auto& s : scale) s = std::pow(10.0, (sizeof(real_t<T>) - 2) * random_value<double>(generator));
  for (int64_t i = 0; i < a.n(); ++i)
    for (auto& [j, value] : a.rows[i]) value *= scale[i] * scale[a.general() ? a.n() + j : j];
  return a;
}

// Analyses and factors each type once, then solves with all three operators from that single
// factor. No parameter but the operator is set, so scaling and the order of rows must come from
// the defaults.
TYPED_TEST(Entry, SolvesHardMatricesWithoutAnySetting) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    const SparseSystem<T> a = hard_system<T>(type);
    DirectSolver<typename TypeParam::Index, T> s(a);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    // A replaced pivot would mean that the order and the scales left one too small to divide by.
    // Refinement might hide that in the solution, so it is asked for here, before any solve.
    EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0) << type;
    for (const int op : {0, 1, 2}) {
      s.params[OZR_SOLVER_OPERATOR] = op;
      // Operators 0, 1 and 2 come with 1, 2 and 3 right sides, so the loop covers single and
      // multiple solves at no extra cost.
      s.random_right_sides(1 + op);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << type;
      // backward_error counts in units of the precision's epsilon, so one bound of 20 does for
      // float and double alike.
      EXPECT_LT(a.backward_error(s.b, s.x, op), 20) << "type " << type << ", operator " << op;
    }
  }
}

// Solutions that LU with partial pivoting finds in the same precision.
TYPED_TEST(Entry, KnowsWhatThePrecisionAllows) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  // The three systems below have real values, but are stored in the element type of the build, so
  // complex builds need the complex type code for them.
  const int type = is_complex<T> ? OZR_SOLVER_COMPLEX_GENERAL : OZR_SOLVER_REAL_GENERAL;
  // Two equations with one growing and one fading solution, and a condition at each end. The scales of a matching grow
  // with the length, far beyond any number.
  SparseSystem<T> chain{type, {}};
  // 1500 unknowns in 750 pairs. Each pair follows from the one before through the 2 by 2 matrix of
  // steps, which gives 1498 equations; the last two rows are the conditions at the ends.
  chain.rows.resize(1500);
  const int64_t last = chain.n() - 2;
  // The eigenvalues of this matrix are about 3.06 and 0.24. Over the 749 steps of the chain the
  // growing solution gains a factor of about 1e363, more than a double can hold, though each entry
  // is near 1.
  const R steps[2][2] = {{R(0.3), R(0.4)}, {R(0.4), R(3)}};
  // Row t + i says that unknown t + 2 + i is the sum of steps[i][j] times unknown t + j. It has a
  // 1 two places to the right of the diagonal and the negated steps in the columns of its own
  // pair.
  for (int64_t t = 0; t < last; t += 2)
    for (int64_t i : {0, 1}) {
      chain.set(t + i, t + 2 + i, 1);
      for (int64_t j : {0, 1}) chain.set(t + i, t + j, -steps[i][j]);
    }
  // One condition fixes the first unknown and the other the last one. With both at the same end
  // the growing solution would swamp the fading one; with one at each end the solution is well
  // determined.
  chain.set(last, 0, 1);
  chain.set(last + 1, last + 1, 1);
  // Separate unknowns make it fall into blocks.
  SparseSystem<T> in_units = grid_system<T>(type, {8, 8}, false);
  // Each of these rows holds a lone 1 on the diagonal, in the columns 64 to 83, which no other row
  // uses.
  for (int64_t i = 0; i < 20; ++i) in_units.rows.push_back({{64 + i, T(1)}});
  // Rows 0 to 31 are multiplied by 2^341 and rows 32 to 63 by 2^-341 in double precision, as 1024
  // / 3 is 341 in integers; in single precision it is 42. Powers of two add no rounding errors,
  // and the solution stays the same because only rows are scaled.
  for (int64_t i = 0; i < 64; ++i)
    for (auto& [j, value] : in_units.rows[i])
      value *= std::exp2(R(std::numeric_limits<R>::max_exponent / 3 * (i < 32 ? 1 : -1)));

  // With pivots from whole columns, the last column would grow with every one of them.
  SparseSystem<T> sums{type, {}};
  // Each row has 1 on the diagonal, 1 in the last column and -0.9 in up to two columns before the
  // diagonal. The diagonal is the largest entry of its column, so pivoting by columns would keep
  // it.
  sums.rows.resize(300);
  // Elimination in that order makes the last column 1, 1.9, 3.61 and so on, by u(i) = 1 + 0.9
  // (u(i-1) + u(i-2)). It grows 1.5 times per row in the long run, which is beyond 1e52 after 300
  // rows, and leaves no digits.
  for (int64_t i = 0; i < sums.n(); ++i) {
    sums.set(i, sums.n() - 1, 1);
    sums.set(i, i, 1);
    for (int64_t j = std::max<int64_t>(i - 2, 0); j < i; ++j) sums.set(i, j, R(-0.9));
  }

  for (const SparseSystem<T>* const a : {&chain, &in_units, &sums}) {
    DirectSolver<typename TypeParam::Index, T> s(*a);
    // Makes b for a solution of ones, so that the loop below can compare each unknown with 1 and
    // needs no second solver.
    s.right_side_for(*a, [](int64_t) { return 1; });
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << a->n();
    // This measures the error of x itself and not a residual: each of these systems determines its
    // solution well, though a poor order or poor scales would lose it.
    for (const T x : s.x) ASSERT_LT(std::abs(x - T(1)), 1000 * std::numeric_limits<R>::epsilon()) << a->n();
  }

  // The small entry comes from no rounding, so large solutions are true ones.
  const T small = std::numeric_limits<R>::epsilon();
  // The rows say x0 + x1 = b0, small x1 + x2 = b1 and x2 = b2. So x1 is (b1 - b2) / small, about 1
  // / epsilon in size, and the matrix looks nearly singular although no entry is in doubt.
  DirectSolver<typename TypeParam::Index, T> s({type, {{{0, 1}, {1, 1}}, {{1, small}, {2, 1}}, {{2, 1}}}});
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // Multiplied back by the small entry, the large unknown has to give b1 - b2. A solver that took
  // the small entry for a rounding error and replaced it would miss this by far.
  EXPECT_LT(std::abs(s.x[1] * small / (s.b[1] - s.b[2]) - T(1)), 1e-5);
}

// Fluxes that cost little or much, and their balance in each cell. Under even scales some unknowns are so large that
// equations drown in their errors.
TYPED_TEST(Entry, SolvesEquationsOfEverySize) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  // The unknowns 0 to 30 are the fluxes and 31 to 60 the cells between them. Fluxes have costs on
  // the diagonal; cells have no diagonal entry at all and depend on their two fluxes.
  SparseSystem<T> a{is_complex<T> ? OZR_SOLVER_COMPLEX_GENERAL : OZR_SOLVER_REAL_GENERAL, {}};
  constexpr int64_t cells = 30;
  a.rows.resize(2 * cells + 1);
  for (int64_t i = 0; i <= cells; ++i) {
    // i * 7 % 13 runs through 0 to 12 in a mixed order, so neighbours differ a lot. The exponents
    // reach from -9.6 to 9.6 in double precision, and from -4.8 to 4.8 in single.
    a.set(i, i, std::pow(R(10), R(i * 7 % 13 - 6) * (sizeof(R) / R(5))));
    // Flux i touches cell i with +1 and cell i - 1 with -1, by 2 (cell - i) + 1. Both the entry
    // and its mirror image are set, so the values are symmetric though the type is general. The
    // first and the last flux have one cell only.
    for (const int64_t cell : {i - 1, i})
      if (cell >= 0 && cell < cells)
        for (const auto& [row, column] : {std::pair{i, cells + 1 + cell}, {cells + 1 + cell, i}})
          a.set(row, column, R(cell - i) * 2 + 1);
  }
  DirectSolver<typename TypeParam::Index, T> s(a);
  for (const int op : {0, 2}) {
    s.params[OZR_SOLVER_OPERATOR] = op;
    // Called for its sizes alone: it makes room for one b and one x. The values are overwritten by
    // the product of the operator with a vector of ones.
    s.random_right_sides(1);
    std::ranges::fill(s.b, T(0));
    a.for_each(op, [&](int64_t i, int64_t, T value) { s.b[i] += value; });
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    std::vector<T> residual = s.b;
    // For each row, the sum of the absolute values of the terms that its equation adds up. This is
    // the size against which the rounding errors of that row are fair.
    std::vector<R> terms(a.n(), 0);
    a.for_each(op, [&](int64_t i, int64_t j, T value) {
      residual[i] -= value * s.x[j];
      terms[i] += std::abs(value * s.x[j]);
    });
    // A bound by the norm of the whole matrix would let the equations with small entries be quite
    // wrong. Here each row answers for itself.
    for (int64_t i = 0; i < a.n(); ++i)
      EXPECT_LT(std::abs(residual[i]), rounding * std::numeric_limits<R>::epsilon() * terms[i]) << op << ' ' << i;
  }
}

// Keeps one factor and changes only the values, so each solve must iterate with a factor that fits
// less and less. Right sides that are zero, the other operators and a matrix of zeros are covered
// on the way.
TYPED_TEST(Entry, IteratesOnTheFactorOfOlderValues) {
  using T = typename TypeParam::Element;
  // ITERATE holds the number of decimal digits that are asked for. 11 in double and 4 in single
  // precision leave some room above epsilon.
  const int digits = sizeof(real_t<T>) == 4 ? 4 : 11;
  for (const int type : solver_types<T>()) {
    SparseSystem<T> a = grid_system<T>(type, {9, 8});
    DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_ITERATE, digits}});
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    for (const int op : {0, 1, 2}) {  // the first round has the factor's own values
      // Made anew in each round, so that runs() counts the passes of this solve alone.
      const Road road("solver.cgs");
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(3);
      // The first of three right sides is zero, and its solution is known without iterating. That
      // is why just two runs are expected below.
      std::fill_n(s.b.begin(), a.n(), T(0));
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << "type " << type << ", operator " << op;
      // Times epsilon, the backward error is a plain ratio that can be compared with the digits
      // asked for: 1e-11 in double precision.
      EXPECT_LT(a.backward_error(s.b, s.x, op) * std::numeric_limits<real_t<T>>::epsilon(), std::pow(10, -digits));
      EXPECT_EQ(road.runs(), 2);
      // With the factor's own values one step may be enough. From the second round on the values
      // have changed, so at least two are needed.
      EXPECT_GE(s.params[OZR_SOLVER_STEPS_TAKEN], 1 + (op > 0));
      // Every other diagonal entry grows by 1.2 after each round, to 1.2 and then 1.44 times the
      // value that was factored. No phase with a factorization follows, so the older factor stays
      // in use.
      for (int64_t i = 0; i < a.n(); i += 2) a.set(i, i, a.rows[i][i] * T(1.2));
      s.give(a);
    }
    // A matrix of zeros has no solution for a b that isn't zero. The older factor still divides
    // well, so only the residual of the new values can show it.
    std::fill(s.values.begin(), s.values.end(), T(0));
    EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION) << type;
  }
}

// Diffusion in the wind of an eddy, by central differences.
SparseSystem<double> eddy(int64_t side, double wind) {
  // Gives a five-point stencil on a square of side by side points. Row i belongs to the point in
  // column i % side and line i / side.
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(side * side)};
  for (int64_t i = 0; i < a.n(); ++i) {
    // Places lie strictly between -1 and 1, as the boundary itself is left out. With side 30 the
    // first one is 2 / 31 - 1, about -0.94.
    const double x = 2.0 * (i % side + 1) / (side + 1) - 1, y = 2.0 * (i / side + 1) / (side + 1) - 1;
    // The wind turns around the centre and fades to zero at the walls. At a strength of 40 the
    // couplings reach about 37 beside a diagonal of 4, so the matrix is far from diagonally
    // dominant.
    const double east = wind * y * (1 - x * x), north = -wind * x * (1 - y * y);
    a.rows[i][i] = 4;
    // The wind enters neighbours on opposite sides with opposite signs, so it cancels in the sum
    // of a row. At inner points the four neighbours add up to -4, against the 4 on the diagonal.
    if (i % side > 0) a.rows[i][i - 1] = -1 - east;
    if (i % side < side - 1) a.rows[i][i + 1] = -1 + east;
    if (i >= side) a.rows[i][i - side] = -1 - north;
    if (i < a.n() - side) a.rows[i][i + side] = -1 + north;
  }
  return a;
}

// Steps in time: the factor is of far shorter ones, and preconditioned residuals look small.
TEST(Entry, IteratesUntilLittleOfBIsLeft) {
  // Adds 0.1 / length to the diagonal: 1e4 for the length 1e-5 that is factored, but only 100 to
  // 0.1 for the lengths that are solved.
  const auto step = [](double length) {
    SparseSystem<double> a = eddy(30, 40);
    for (int64_t i = 0; i < a.n(); ++i) a.rows[i][i] += 0.1 / length;
    return a;
  };
  for (const double length : {1e-3, 1e-2, 1e-1, 1.0})
    for (const int digits : {2, 3, 6}) {
      // This factor is close to 1e4 times the identity. A residual that it is applied to shrinks
      // by about 1e-4 without being solved, so a test on preconditioned residuals would stop far
      // too early.
      Real s(step(1e-5), {{OZR_SOLVER_ITERATE, digits}});
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      const SparseSystem<double> a = step(length);
      s.give(a);
      s.right_side_for(a, [](int64_t) { return 1; });
      // To give up is allowed, because the factor is a poor guide for the longest steps. What is
      // checked is that a solution reported as good is one.
      if (s.run(OZR_SOLVER_SOLVE)) continue;
      std::vector<double> r = s.b;
      a.for_each(0, [&](int64_t i, int64_t j, double value) { r[i] -= value * s.x[j]; });
      // The largest absolute value, by a projection that compares sizes and keeps the element, so
      // the sign goes only at the end.
      const auto largest = [](const std::vector<double>& x) {
        return std::abs(*std::ranges::max_element(x, {}, [](double v) { return std::abs(v); }));
      };
      // With 3 digits the residual may be about 1% of the largest entry of b. The factor 1.01
      // forgives the rounding in this check.
      EXPECT_LE(largest(r), 1.01 * std::pow(10, 1 - digits) * largest(s.b)) << length << ' ' << digits;
    }
}

// Without a matching nothing is scaled, and pivots of the older values may be lost among larger entries.
TEST(Entry, IterationsSolveEquationsInAnyUnits) {
  // The same seed gives the same pattern and nearly the same values on each call, so changed_by(0)
  // can be factored and changed_by(1e-4) solved with that factor.
  constexpr int64_t n = 24;
  for (int seed = 1; seed < 6; ++seed) {
    const auto changed_by = [&](double change) {
      // The generator starts afresh in each call, and draws once per row for the column and once
      // per entry for the change, even if the change is zero. Were a draw left out for zero, the
      // two matrices would differ in pattern.
      std::minstd_rand generator(seed);
      SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(n)};
      // Three entries per row at most: the diagonal, the next column and a random one that may
      // fall on either. Row i is in units of 2^(i * 11 % 61) and column j in units of 2^(j * 17 %
      // 61), so the powers lie between 2^-60 and 2^60.
      for (int64_t i = 0; i < n; ++i)
        for (const int64_t j : {i, (i + 1) % n, static_cast<int64_t>(generator() % n)})
          a.rows[i][j] = std::exp2(i * 11 % 61 + j * 17 % 61 - 60) * ((i == j ? 3 : 1) + change * (generator() % 7));
      return a;
    };
    Real s(changed_by(0), {{OZR_SOLVER_ITERATE, 8}, {OZR_SOLVER_MATCHING, -1}});
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    const SparseSystem<double> a = changed_by(1e-4);
    s.give(a);
    // The solution undoes the units of the columns, so all terms of an equation are of like size,
    // and each unknown can be checked to the same number of digits.
    s.right_side_for(a, [&](int64_t j) { return std::exp2(-(j * 17 % 61)); });
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << seed;
    // Multiplied by its column's unit each unknown is 1, whatever its own size, which is anything
    // from 1 down to 2^-60.
    for (int64_t i = 0; i < n; ++i) EXPECT_NEAR(s.x[i] * std::exp2(i * 17 % 61), 1, 1e-6) << seed << ", " << i;
  }
}

// Factors one matrix and solves another, of which one equation is 1e-18 times the size of the
// others. A norm over all equations wouldn't notice that it is left unsolved.
TEST(Entry, IterationsTellWhenASmallEquationIsLeftUnsolved) {
  const double small = 1e-18;
  Real s({OZR_SOLVER_REAL_DEFINITE, {{{0, 2}, {1, 0.5}, {2, 0.3}}, {{1, 3}, {2, 0.3}}, {{2, 4}}}},
         {{OZR_SOLVER_ITERATE, 6}});
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  // Only the diagonal is left, 0.6, 1e-18 and 0.8. The other entries are given as explicit zeros,
  // because new values must come in the analysed pattern.
  s.give({OZR_SOLVER_REAL_DEFINITE, {{{0, 0.6}, {1, 0}, {2, 0}}, {{1, small}, {2, 0}}, {{2, 0.8}}}});
  s.random_right_sides(1);
  // The solution would be 0.5, 0.4 and 0.625. The factor has 3 where the second equation now has
  // 1e-18, so corrections to the second unknown are far too small to get there.
  s.b = {0.3, 0.4 * small, 0.5};
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION);
}

// The rounding errors of large unknowns are no measure for the equations of others.
TEST(Entry, IterationsGiveAllDigitsAskedBesideLargeUnknowns) {
  constexpr int64_t n = 40;
  // The second half of the unknowns is in units of 2^-30, so its solution is about 1e9 where that
  // of the first half is 1.
  const auto unit = [](int64_t i) { return i < n / 2 ? 1 : std::exp2(-30); };
  const auto chain = [&](double change) {
    SparseSystem<double> a{OZR_SOLVER_REAL_DEFINITE, std::vector<std::map<int64_t, double>>(n)};
    for (int64_t i = 0; i < n; ++i) {
      // Only the first half changes with the parameter, by up to 0.6 on a diagonal of 2.5. The
      // second half stays as it was factored and is right at once, so that all the work is left
      // beside the large unknowns.
      a.set(i, i, unit(i) * unit(i) * (2.5 + (i < n / 2 ? i * i % 7 * change : 0)));
      // i % 20 is zero at 0 and at 20, so no entry joins the halves: these are two separate chains
      // in one matrix.
      if (i % (n / 2)) a.set(i - 1, i, -unit(i) * unit(i));
    }
    return a;
  };
  for (const int digits : {3, 7, 11}) {
    Real s(chain(0), {{OZR_SOLVER_ITERATE, digits}});
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    const SparseSystem<double> a = chain(0.1);
    s.give(a);
    s.right_side_for(a, [&](int64_t j) { return 1 / unit(j); });
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << digits;
    // Each unknown is checked in its own unit. An iteration that measured its residual by the
    // largest unknown would stop with few digits in the first half, and fail here.
    for (int64_t i = 0; i < n; ++i) EXPECT_NEAR(s.x[i] * unit(i), 1, 10 * std::pow(10, -digits)) << digits << ", " << i;
  }
}

// Heat in a closed ring of rods has no steady state. The older factor is of rods that lose some.
TEST(Entry, IterationsFindNoSolutionWhereThereIsNone) {
  // Not a constant: the lambda below captures it by reference, and the loops further down change
  // it to get rings of 5 to 39 rods. After each of them it is 40 again, which the last part of the
  // test relies on.
  int64_t n = 40;
  const auto ring = [&](double loss) {
    SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
    for (int64_t i = 0; i < n; ++i) {
      // The conductances run through 1 to 5. Each rod adds its own to the diagonal of both ends
      // and subtracts it between them, so without a loss every row adds up to zero.
      const double conducts = 1 + i * 7 % 5;
      a.rows[i][i] += conducts + loss;
      a.rows[(i + 1) % n][(i + 1) % n] += conducts;
      // The rod that closes the ring joins the last point with point 0, so the smaller index is
      // put first to stay in the upper triangle.
      a.rows[std::min(i, (i + 1) % n)][std::max(i, (i + 1) % n)] = -conducts;
    }
    return a;
  };
  for (const double loss : {1e-3, 1e-2, 1e-1})
    for (n = 5; n < 40; ++n) {
      Real s(ring(loss), {{OZR_SOLVER_ITERATE, 10}});
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      // Without the loss a constant can be added to any solution, and only a b that adds up to
      // zero has one. A random b doesn't, so every ring must be refused.
      s.give(ring(0));
      s.random_right_sides(1);
      EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION) << loss << ' ' << n;
    }

  // With losses there is one, in any units.
  const auto in_units = [&](double loss) {
    // Rows and columns get the same powers of two, from 2^-30 to 2^30, which keeps the matrix
    // symmetric and adds no rounding errors.
    SparseSystem<double> a = ring(loss);
    for (int64_t i = 0; i < n; ++i)
      for (auto& [j, value] : a.rows[i]) value *= std::exp2(i * 11 % 61 - 30) * std::exp2(j * 11 % 61 - 30);
    return a;
  };
  // The factor has a loss of 1 and the values that are solved one of 1.01, so a solution exists
  // and lies close. This guards against refusing every ring.
  Real s(in_units(1), {{OZR_SOLVER_ITERATE, 10}});
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  s.give(in_units(1.01));
  s.random_right_sides(1);
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
}

// In single precision another solver calls them poor before the iteration begins.
TEST(Entry, IterationsHandOutPoorSolutions) {
  constexpr int64_t n = 40;
  SparseSystem<float> ring{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, float>>(n)};
  // Each row holds 2 and two times -1 and adds up to zero, so the matrix is singular, and random
  // right sides have no solution.
  for (int64_t i = 0; i < n; ++i) ring.rows[i] = {{i, 2}, {(i + 1) % n, -1}, {(i + n - 1) % n, -1}};
  DirectSolver<int32_t, float> s(ring);
  s.random_right_sides(2);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION);
  s.random_right_sides(2, 3);
  s.params[OZR_SOLVER_ITERATE] = 4;
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION);
  // Kept to compare with a plain solve of the same right sides. The two have to agree bit for bit,
  // so with iterations switched on, a poor solution is still handed out as it was found.
  const std::vector<float> x = s.x;
  s.params[OZR_SOLVER_ITERATE] = 0;
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION);
  EXPECT_EQ(s.x, x);
}

TEST(Entry, IterationsTellWhenXIsInfinite) {
  // One equation, 1e-200 x = 1e150. Its solution of 1e350 is beyond the largest double, so x
  // overflows although the matrix and b are finite.
  Real s({OZR_SOLVER_REAL_SYMMETRIC, {{{0, 1e-200}}}}, {{OZR_SOLVER_ITERATE, 8}});
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  s.random_right_sides(1);
  s.b = {1e150};
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), OZR_SOLVER_POOR_SOLUTION);
}

// Checks the short way for diagonal matrices: whole solves in three stages, each half alone for
// definite types, the count of negative pivots, and zeros on the diagonal.
TYPED_TEST(Entry, DividesByADiagonalMatrix) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(9)};
    const std::vector<T> d = random_vector<T>(9);
    // The shift by 2 or -2 keeps entries away from zero. Of types that may be indefinite the last
    // three are shifted down, which makes the 3 negative ones expected below.
    for (int64_t i = 0; i < 9; ++i) a.set(i, i, d[i] + T(a.definite() || i < 6 ? 2 : -2));
    DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_OPERATOR, OZR_SOLVER_CONJUGATE_TRANSPOSED}});
    const Road road("solver.diagonal");
    s.random_right_sides(2);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
    EXPECT_LT(a.backward_error(s.b, s.x, OZR_SOLVER_CONJUGATE_TRANSPOSED), 4);
    // A definite type divides twice, by a square root in the forward and again in the backward
    // stage. The others divide once, in the diagonal stage.
    EXPECT_EQ(road.runs(), a.definite() ? 2 : 1);
    // Either half of a definite factorization divides by the square root of the diagonal. The loop
    // looks at the first right side only, and values[i] is the i-th diagonal entry because each
    // row holds just one.
    for (const int factor : {OZR_SOLVER_FORWARD, OZR_SOLVER_BACKWARD}) {
      if (!a.definite()) break;
      ASSERT_EQ(s.run(factor), 0);
      for (int64_t i = 0; i < 9; ++i)
        EXPECT_LT(std::abs(s.x[i] * std::sqrt(s.values[i]) / s.b[i] - T(1)), 1e-6) << factor;
    }
    // Signs are counted only where eigenvalues are real, so a general or a complex symmetric
    // matrix reports 0.
    EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], a.self_adjoint() && !a.definite() ? 3 : 0);
    // A zero in the middle contradicts the definite type. Of the others it makes a singular
    // matrix, whose equation 4 has no solution with a random b.
    s.values[4] = 0;
    EXPECT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), a.definite() ? OZR_SOLVER_NOT_DEFINITE : OZR_SOLVER_POOR_SOLUTION);

    // An engine that is named takes it as any other matrix, but the attempts after it don't.
    a.rows[4][4] = 0;
    DirectSolver<typename TypeParam::Index, T> named(
        a, {{OZR_SOLVER_ENGINE, OZR_SOLVER_ENGINE_LIST}, {OZR_SOLVER_MATCHING, -1}});
    named.random_right_sides(1);
    // The zero now goes through the engine that is named. However it gets there, the verdict has
    // to be the same as on the short way above.
    EXPECT_EQ(named.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE),
              a.definite() ? OZR_SOLVER_NOT_DEFINITE : OZR_SOLVER_POOR_SOLUTION);
  }
}

// Gives each row unsorted and with every entry split in two, and wants it solved with b
// overwritten and the input arrays untouched.
TEST(Entry, TakesUnsortedRowsWithRepeatsAndSolvesInPlace) {
  for (const int type : solver_types<double>()) {
    const SparseSystem<double> a = grid_system<double>(type, {6, 5});
    // The second solver is never run. It only serves as a tidy copy of the arrays, from which the
    // untidy ones are made.
    Real s(a, {{OZR_SOLVER_IN_PLACE, 1}}), tidy(a);
    s.ja.clear();
    s.values.clear();
    // Each row is written twice, backwards, with a quarter and then three quarters of each value.
    // The solver has to add up repeats to get the matrix back. Pointers are 1-based, so the last
    // entry of row i is at ia[i + 1] - 2.
    for (int64_t i = 0; i < a.n(); ++i) {
      for (const double share : {0.25, 0.75})
        for (int64_t p = tidy.ia[i + 1] - 2; p >= tidy.ia[i] - 1; --p) {
          if (tidy.values[p] == 0) continue;
          s.ja.push_back(tidy.ja[p]);
          s.values.push_back(share * tidy.values[p]);
        }
      // The end of a row is set once both passes are done, in the 1-based counting of the format.
      // ia[0] is left as it was.
      s.ia[i + 1] = s.ja.size() + 1;
    }
    // A copy of all three arrays, to show afterwards that sorting and adding up were done on the
    // solver's own copy.
    const auto given = std::tuple(s.ia, s.ja, s.values);
    s.random_right_sides(2);
    const std::vector<double> b = s.b;
    // No x is given at all. In place the solution goes to b, which is why b was copied above for
    // the residual.
    s.x = {};
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    EXPECT_LT(a.backward_error(b, s.b), rounding);
    EXPECT_EQ(given, std::tuple(s.ia, s.ja, s.values));
  }
}

TEST(Entry, ReturnsAnOrderThatCanBeGivenAgain) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_DEFINITE, {80, 80});
  Real s(a, {{OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_RETURNED}});
  s.perm.resize(a.n());
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // The size of the factor stands for the quality of the order, as a worse one fills in more
  // entries.
  const int mib = s.params[OZR_SOLVER_FACTOR_MIB];
  // perm still holds what the analysis returned, so giving it back must lead to a factor of the
  // same size, but for 1 MiB of rounding.
  s.params[OZR_SOLVER_ORDER] = OZR_SOLVER_ORDER_GIVEN;
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  EXPECT_NEAR(s.params[OZR_SOLVER_FACTOR_MIB], mib, 1);
  // The counter-test: a random order of the 6400 grid points fills in far more. If perm were
  // ignored the size would stay the same, and the check above would prove nothing.
  std::shuffle(s.perm.begin(), s.perm.end(), std::mt19937_64(1));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  EXPECT_GT(s.params[OZR_SOLVER_FACTOR_MIB], 2 * mib);
}

TEST(Entry, ScalesEachFactorForItsOwnValues) {
  // The last row is tied to the first, and to the earth, by two conductances that the analysis knew as 1.
  for (const int type : solver_types<double>()) {
    const auto circuit = [&](double conductance) {
      SparseSystem<double> a = grid_system<double>(type, {8, 8}, false);
      const int64_t last = a.n();
      a.rows.emplace_back();
      // One conductance joins the last row to the first and a second one of the same size joins it
      // to the earth, hence 2 * conductance on its diagonal. Of a general matrix the mirrored
      // entry is set as well.
      a.set(0, 0, a.rows[0][0] + conductance);
      a.set(0, last, -conductance);
      if (a.general()) a.set(last, 0, -conductance);
      a.set(last, last, 2 * conductance);
      return a;
    };
    // 28 decades apart, and each 14 away from the 1 of the analysis, so scales kept from there or
    // from the other factor would fit neither.
    const double conductances[] = {1e-14, 1e14};
    Real s(circuit(1));
    // Room for two factors of one analysis. mnum picks the one that a phase works on.
    s.maxfct = 2;
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    // Both factors are made before either is used, so the solve with the first one comes after the
    // scales of the second were found. It must still use its own.
    for (const int phase : {OZR_SOLVER_FACTOR, OZR_SOLVER_SOLVE})
      for (const int k : {0, 1}) {
        s.mnum = k + 1;
        s.give(circuit(conductances[k]));
        s.random_right_sides(1);
        // The last equation then reads -c x0 + 2 c x = c for any conductance c, so 2 x = 1 + x0.
        // That is what the last check divides out.
        s.b.back() = conductances[k];
        ASSERT_EQ(s.run(phase), 0) << type;
        if (phase == OZR_SOLVER_FACTOR) EXPECT_EQ(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0) << type;
        else EXPECT_NEAR(2 * s.x.back() / (1 + s.x.front()), 1, 1e-12) << type << ' ' << conductances[k];
      }
  }
}

// The second matrix has no diagonal, and needs pairs that an analysis of the first one doesn't find.
TYPED_TEST(Entry, FactorsIndefiniteValuesUnlikeTheAnalysedOnes) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    constexpr int64_t n = 60;
    // The second matrix starts as a copy of the empty first one. Both are filled in the same
    // places below, since values can only be replaced within one pattern.
    SparseSystem<T> first{type, std::vector<std::map<int64_t, T>>(n)}, second = first;
    if (first.definite() || first.general()) continue;
    std::mt19937_64 generator(1);
    for (int64_t i = 0; i < n; ++i) {
      first.set(i, i, 9);
      // An explicit zero keeps the diagonal in the pattern. With 9 on it, the analysis sees good
      // single pivots everywhere; with 0, none of the first pivots can stand alone.
      second.set(i, i, 0);
    }
    // Two draws for each i, so about two entries per row besides the diagonal. A draw that hits
    // the diagonal is left out.
    for (int64_t k = 0; k < 2 * n; ++k)
      if (const int64_t i = k / 2, j = generator() % n; i != j) {
        first.set(i, j, random_value<T>(generator));
        second.set(i, j, random_value<T>(generator));
      }
    // Entries are set to zero and not erased, so this one still fits the analysed pattern.
    SparseSystem<T> singular = second;
    for (const auto& [j, value] : second.rows[5]) singular.set(5, j, 0);
    DirectSolver<typename TypeParam::Index, T> s(first);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    // The order matters: the singular matrix comes between good ones, to show that a failure
    // leaves nothing behind. The return to the first matrix undoes what was fitted to the second,
    // and the last two are alike.
    for (const auto* const a : {&second, &singular, &first, &second, &second}) {
      s.give(*a);
      s.random_right_sides(2);
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), a == &singular ? OZR_SOLVER_POOR_SOLUTION : 0) << type;
      if (a == &singular) continue;
      // The same system once more in three separate stages, which have to find the solution as
      // well as the solve in one go.
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0) << type;
      EXPECT_LT(a->backward_error(s.b, s.x), 1e4) << type;
    }
  }
}

// Other values in each step, with pivots that no analysis can mend.
TEST(Entry, StepsInTimeRepeatNoAnalysisInVain) {
  constexpr int64_t side = 12, n = side * side;
  enum { constraint_given_twice, pressure_without_level, shooting };
  // The first argument only chooses the precision, 1.0 for double and 1.0f for float. A lambda
  // with a template parameter can't be called with the type alone in a convenient way.
  const auto take_steps = []<class T>(T, int what, int type) {
    // Shared by all calls of step, so that each step in time gets new values in the same pattern.
    std::mt19937_64 generator(1);
    const auto step = [&] {
      SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(n + 2)};
      const auto size = [&] { return std::exp(random_value<T>(generator)); };
      // Each point is joined to its right and its lower neighbour. At the edge j falls back to i,
      // with a weight of 0, so these rounds change nothing. All weights are positive and every row
      // adds up to zero.
      for (int64_t i = 0; i < n && what != shooting; ++i)
        for (const int64_t j : {i % side < side - 1 ? i + 1 : i, i + side < n ? i + side : i}) {
          const T k = i == j ? 0 : size();
          a.rows[i][i] += k, a.rows[j][j] += k, a.rows[i][j] -= k, a.rows[j][i] -= k;
        }
      // Two extra unknowns. For the pressure they are just units on the diagonal, and the grid
      // remains free by a constant. For the constraints they couple to the grid.
      for (const int64_t extra : {n, n + 1}) {
        if (what == pressure_without_level) a.set(extra, extra, 1);
        if (what != constraint_given_twice) continue;
        // The constraint has a zero on its diagonal, and grounding the points 0 and 1 makes the
        // grid itself regular. Both extra rows then hold the same entries, 1 at point 3 and -1 at
        // point 137, so the matrix is singular only by the repeat.
        a.set(extra, extra, 0), a.rows[extra - n][extra - n] += 1;
        for (const auto& [j, value] : {std::pair{3, 1}, {n - 7, -1}}) a.rows[extra][j] = a.rows[j][extra] = value;
      }
      // Pairs of unknowns that each lead to the next, and the last to the first, as next is taken
      // modulo 146. One of the two grows about threefold per step and the other fades.
      for (int64_t i = 0; i <= n && what == shooting; i += 2) {
        const int64_t next = (i + 2) % (n + 2);
        a.rows[i] = {{i, -0.3 * size()}, {i + 1, -0.4}, {next, 1}};
        a.rows[i + 1] = {{i, -0.4}, {i + 1, -3 * size()}, {next + 1, 1}};
      }
      return a;
    };
    DirectSolver<int32_t, T> s(step());
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    // Counts analyses that are renewed for later values, from here on. The singular matrices keep
    // a pivot lost in each step, so at most one attempt in five steps may be spent on it.
    const Road road("solver.renewed");
    for (int k = 0; k < 5; ++k) {
      const SparseSystem<T> a = step();
      s.give(a);
      // The right side comes from a known solution of 1, 2 and 3 in turn, so singular systems have
      // solutions too, and the solve has to succeed.
      s.right_side_for(a, [](int64_t j) { return 1 + j % 3; });
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0) << what;
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << what;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << what;
    }
    EXPECT_LE(road.runs(), 1) << what << ", type " << type;
  };
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    take_steps(1.0, constraint_given_twice, type);
    take_steps(1.0, pressure_without_level, type);
    take_steps(1.0f, constraint_given_twice, type);
  }
  take_steps(1.0, shooting, OZR_SOLVER_REAL_GENERAL);
}

// An optimizer's first steps: one constraint is given twice, until the system is made regular.
TEST(Entry, SignsAreKnownAfterASingularMatrix) {
  // Unknowns 0 to 3 are the variables and 4 to 6 the multipliers of three constraints. The rows 4
  // and 6 both say x2 - x3, so without the two shifts the matrix is singular.
  const auto system = [](double primal, double dual) {
    SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(7)};
    for (int64_t i = 0; i < 7; ++i) a.set(i, i, i < 4 ? (i == 0) + primal : -dual);
    for (const auto& [i, j, value] :
         {std::tuple{0, 1, 1}, {0, 3, -4}, {4, 2, 1}, {4, 3, -1}, {5, 0, 2}, {6, 2, 1}, {6, 3, -1}})
      a.rows[i][j] = a.rows[j][i] = value;
    return a;
  };
  Real s(system(0, 0));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // First the singular matrix itself, then a shift of the multipliers alone, then one of both.
  // Each is only factored, and the factorization of the singular one must not count as an error.
  for (const auto& [primal, dual] : {std::pair{0.0, 0.0}, {0.0, 1e-8}, {1e-4, 1e-8}}) {
    s.give(system(primal, dual));
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
  }
  // The signs are asked after the last matrix only, where 4 and 3 account for all 7 rows. What the
  // singular one taught the solver must not keep it from counting.
  EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], 4);
  EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], 3);
}

// The scales that a chain without a diagonal needs grow along it, and out of the range of the precision.
TYPED_TEST(Entry, TakesEveryFiniteMatrixForOne) {
  using T = typename TypeParam::Element;
  // 170 in double and 21 in single precision. Single entries are harmless, but the product of a
  // few of them along the chain leaves the range.
  constexpr int bits = std::numeric_limits<real_t<T>>::max_exponent / 6;
  for (const int type : solver_types<T>())
    for (const int matching : {0, -1})
      for (uint64_t seed = 0; seed < 10; ++seed) {
        std::mt19937_64 generator(seed);
        SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(100)};
        if (a.definite()) continue;
        for (int64_t i = 0; i < a.n(); ++i) a.set(i, i, 0);
        for (int64_t i = 0; i + 1 < a.n(); ++i) {
          // The exponent is uniform from -bits to bits - 1. The cast to int comes before the
          // subtraction, since the draw is unsigned and would wrap around below zero.
          const T value = std::exp2(static_cast<real_t<T>>(static_cast<int>(generator() % (2 * bits)) - bits));
          a.set(i, i + 1, value);
          a.set(i + 1, i, value);
        }
        DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_MATCHING, matching}});
        s.random_right_sides(1);
        const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
        // Some of these matrices are beyond what the precision can solve, so a poor solution is an
        // honest answer. Any other code would mean that a finite matrix was refused, or that
        // overflow was taken for bad input.
        EXPECT_TRUE(error == 0 || error == OZR_SOLVER_POOR_SOLUTION) << type << ' ' << seed << ": " << error;
      }
}

TEST(Entry, FindsAnotherWayWhereCorrectionsFail) {
  // Without scaling, the small pivots of the last rows are replaced by ones far too large for plain corrections.
  const auto with_small_rows = [](int type) {
    SparseSystem<double> a = grid_system<double>(type, {8, 8}, false);
    a.rows.resize(67);
    // Three rows of their own with 1e-12, 2e-12 and 3e-12 on the diagonal, beside a grid whose
    // entries are far larger.
    for (int64_t i = 64; i < 67; ++i) a.set(i, i, 1e-12 * (i - 63));
    return a;
  };
  for (const SparseSystem<double>& a :
       {with_small_rows(OZR_SOLVER_REAL_SYMMETRIC), with_small_rows(OZR_SOLVER_REAL_GENERAL),
        hard_system<double>(OZR_SOLVER_REAL_GENERAL)}) {
    Real s(a, {{OZR_SOLVER_MATCHING, -1}});
    s.random_right_sides(2);
    // Counts the moves to another factorization. At least one is required, as otherwise the memory
    // test below wouldn't reach that way.
    const Road road("solver.climb");
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << a.type;
    EXPECT_GE(road.runs(), 1) << a.type;
    EXPECT_LT(a.backward_error(s.b, s.x), rounding) << a.type;

    // The other way may lack memory, and the first factor has gone to make room.
    std::atomic<int64_t>& fail = ozr_core_switches()->fail_allocation;
    // Lets the k-th allocation of the solve fail, for k = 1, 2, 3 and so on. The loop ends when a
    // solve returns with some of the count left, which means that it made fewer than k allocations
    // and every one of them has failed once.
    for (int64_t k = 1, left = 0; left == 0; ++k) {
      // Factored anew in each round, because the last solve may have put a better factor in place,
      // and the next one has to start from the poor one again.
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
      fail = k;
      const int error = s.run(OZR_SOLVER_SOLVE);
      // exchange reads what is left and switches the failures off in one step, before the next
      // call. Values below zero are taken as none left.
      left = std::max<int64_t>(fail.exchange(0), 0);
      EXPECT_TRUE(error == 0 || error == OZR_SOLVER_NO_MEMORY) << k;
      // The solve is repeated without a new factorization. Whatever the failure left behind, the
      // handle must still lead to a good solution.
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << k;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << k;
    }
  }
}

TEST(Entry, SolvesManyRightSidesInParts) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {95, 95});
  Real s(a);
  // 130 right sides of 9025 unknowns each, more than a million numbers, so blocks of right sides
  // and the odd rest at the end are both likely to be used.
  s.random_right_sides(130);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// Grids whose rows add up to zero, in the units of the scales.
SparseSystem<double> singular_grid(int type, int64_t side, bool in_units) {
  // Takes only the pattern from the grid: neighbours become -1 and the diagonal the number of
  // neighbours. A constant vector is then sent to zero.
  SparseSystem<double> a = grid_system<double>(type, {side, side}, false);
  for (int64_t i = 0; i < a.n(); ++i)
    for (auto& [j, value] : a.rows[i]) value = i == j ? 0 : -1;
  // A general grid need not have a symmetric pattern. Where the mirror image of an entry is absent
  // it is added, and try_emplace leaves those that exist alone.
  if (a.general())
    for (int64_t i = 0; i < a.n(); ++i)
      for (const auto& [j, value] : a.rows[i]) a.rows[j].try_emplace(i, -1);
  // From 2^-12 to 2^12, all powers of two, so the scaled matrix is as exactly singular as the
  // plain one. What it sends to zero is no longer constant but 1 / scale.
  const auto scale = [&](int64_t i) { return in_units ? std::exp2(i % 7 * 4 - 12) : 1; };
  for (int64_t i = 0; i < a.n(); ++i) {
    // The count of entries less the diagonal itself. This must come before the scaling of the row,
    // and after all mirrored entries have been added.
    a.rows[i][i] = a.rows[i].size() - 1.0;
    for (auto& [j, value] : a.rows[i]) value *= scale(i) * scale(j);
  }
  return a;
}

// Runs singular grids through several engines, out of core and with various limits on refinement.
// Rounding leaves the last pivot at zero, tiny or negative as the way goes, but the verdict must
// not depend on it.
TEST(Entry, GivesOneVerdictWhateverIsAsked) {
  struct Asked {
    int engine, out_of_core, refinement;
  };
  for (const int type : {OZR_SOLVER_REAL_DEFINITE, OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL})
    for (const bool in_units : {false, true})
      for (const int64_t side : {3, 30})
        for (const Asked asked :
             {Asked{0, 0, 0}, {0, 0, -1}, {2, 0, 3}, {3, 0, 0}, {4, 0, 20}, {5, 0, -1}, {0, 1, 0}}) {
          SCOPED_TRACE(::testing::Message() << type << ' ' << in_units << ' ' << side << ", engine " << asked.engine
                                            << ", refinement " << asked.refinement);
          const SparseSystem<double> a = singular_grid(type, side, in_units);
          Real s(a, {{OZR_SOLVER_ENGINE, asked.engine},
                     {OZR_SOLVER_OUT_OF_CORE, asked.out_of_core},
                     {OZR_SOLVER_REFINEMENT, asked.refinement}});
          s.random_right_sides(1);
          const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
          // Definite types may find out in the factorization already, if the last pivot isn't
          // positive. All others have to notice it in the solution.
          EXPECT_TRUE(error == OZR_SOLVER_POOR_SOLUTION || (a.definite() && error == OZR_SOLVER_NOT_DEFINITE)) << error;
          if (a.definite()) continue;
          // With a b that A can make there are solutions, and a good one is not refused.
          const std::vector<double> due = s.b;
          std::ranges::fill(s.b, 0);
          a.for_each(0, [&](int64_t i, int64_t j, double value) { s.b[i] += value * due[j]; });
          EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
          EXPECT_LT(a.backward_error(s.b, s.x), 1000);
        }
}

// Of such a b each step could take off a little more, by a constant that is added to x.
TEST(Entry, KeepsSolutionsSmallWhereABalanceHasFewDigits) {
  // Consistent right sides for singular grids, but only to seven digits or so. The rest can't be
  // solved, and chasing it in refinement would let x grow along the constant.
  for (const int64_t side : {19, 20, 26, 30, 35}) {
    const SparseSystem<double> a = singular_grid(OZR_SOLVER_REAL_SYMMETRIC, side, false);
    for (const double frequency : {1.0, 2.0, 3.0}) {
      Real s(a);
      s.random_right_sides(1);
      double sum = 0;
      for (int64_t i = 0; i < a.n(); ++i) sum += s.b[i] = std::sin(frequency * i * i);
      // Taking off the mean makes b add up to zero, and the cast to float spoils that in about the
      // eighth digit.
      for (double& value : s.b) value = static_cast<float>(value - sum / a.n());
      // The result is ignored on purpose: with such a b either verdict can be defended. Only the
      // size of x is checked.
      s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
      for (const double x : s.x) ASSERT_LT(std::abs(x), 1000) << side;
    }
  }
}

// The last pivot of these grids is a sum of rounding errors, and too large to be seen as one.
TEST(Entry, RefusesPartsOfWhatIsNoSolution) {
  // 400 unknowns with the last 20 marked. Each setting reaches the singular pivot by another
  // route: whole stages, the three kinds of partial solves, and a factored Schur complement.
  const SparseSystem<double> a = singular_grid(OZR_SOLVER_REAL_GENERAL, 20, false);
  for (const SolverParams& part : {SolverParams{},
                                   {{OZR_SOLVER_PARTIAL, 1}},
                                   {{OZR_SOLVER_PARTIAL, 2}},
                                   {{OZR_SOLVER_PARTIAL, 3}},
                                   {{OZR_SOLVER_SCHUR, 2}}})
    for (const int op : {0, 2}) {
      Real s(a, part);
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.perm.assign(a.n(), 0);
      std::fill(s.perm.end() - 20, s.perm.end(), 1);
      // Twenty columns, one for each marked row, so that x also has room for a Schur complement of
      // 20 by 20.
      s.random_right_sides(20);
      int error = s.run(OZR_SOLVER_ANALYSE_FACTOR);
      // A failure of the factorization counts as well, since some settings can see it there.
      // Otherwise partial settings solve at once and the others go through the three stages.
      if (!error)
        error = s.params[OZR_SOLVER_PARTIAL]
                    ? s.run(OZR_SOLVER_SOLVE)
                    : s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD});
      EXPECT_EQ(error, OZR_SOLVER_POOR_SOLUTION) << (part.empty() ? 0 : part.front().first) << ", operator " << op;
    }
}

// Conductors in a ring, whose potentials nothing fixes without a ground. Rounding may leave a last pivot all the same.
TYPED_TEST(Entry, StagesOfDefiniteTypesRefuseSingularMatricesButNoUnits) {
  using T = typename TypeParam::Element;
  const int type = is_complex<T> ? OZR_SOLVER_COMPLEX_DEFINITE : OZR_SOLVER_REAL_DEFINITE;
  for (const int most : {0, 20, 40})
    for (int64_t n = 3; n < 30; ++n)
      for (const bool grounded : {true, false}) {
        SCOPED_TRACE(::testing::Message() << n << " in units of 2^" << most << (grounded ? ", grounded" : ""));
        // Five conductances from 0.1 to 0.5, written as float products, so that they aren't exact
        // and the last pivot of a ring without ground is a rounding error and not a clean zero.
        const auto conducts = [&](int64_t i) { return T(0.1F * real_t<T>(1 + i * 7 % 5)); };
        // From 2^-most to 2^(most - 1), mixed by i * 11; for most = 0 all units are 1. Only powers
        // of two, so units alone change no digit.
        const auto unit = [&](int64_t i) { return real_t<T>(std::exp2(most ? i * 11 % (2 * most) - most : 0)); };
        SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(n)};
        for (int64_t i = 0; i < n; ++i) {
          const int64_t next = (i + 1) % n;
          // The diagonal holds the two rods that meet at i, and 1 more if the ring is grounded. n
          // starts at 3, so that both neighbours of a point differ.
          a.set(i, i, (conducts(i) + conducts((i + n - 1) % n) + T(grounded)) * unit(i) * unit(i));
          a.set(std::min(i, next), std::max(i, next), -conducts(i) * unit(i) * unit(next));
        }
        DirectSolver<typename TypeParam::Index, T> s(a);
        s.random_right_sides(1);
        // Only the first entry of b is left. Nothing balances it, so without a ground there is no
        // solution, whatever the units.
        std::fill(s.b.begin() + 1, s.b.end(), T(0));
        const int factored = s.run(OZR_SOLVER_ANALYSE_FACTOR);
        // A pivot that came out as zero or negative has already told that the matrix isn't
        // definite. If rounding left it positive, the stages have to find out themselves, and the
        // grounded ring must pass both.
        if (factored == OZR_SOLVER_NOT_DEFINITE && !grounded) continue;
        ASSERT_EQ(factored, 0);
        EXPECT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}),
                  grounded ? OZR_SOLVER_SUCCESS : OZR_SOLVER_POOR_SOLUTION);
      }
}

TEST(Entry, NeverCallsTheSolutionOfASingularSystemGood) {
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    // The copies are made while this is still a plain grid. The empty row is added only on the
    // next line, so zero_sums and zero keep their 42 rows.
    SparseSystem<double> empty_row = grid_system<double>(type, {7, 6}), zero_sums = empty_row, zero = empty_row;
    empty_row.rows.emplace_back();
    for (int64_t i = 0; i < zero.n(); ++i) {
      for (auto& [j, value] : zero.rows[i]) value = 0;
      for (auto& [j, value] : zero_sums.rows[i]) value = i == j ? zero_sums.rows[i].size() - 1.0 : -1;
    }
    // Every other row has only entries in the columns between, of which there are too few.
    SparseSystem<double> too_few_columns = grid_system<double>(type, {5, 5}, false);
    // With an odd side the parity of i is that of a chessboard. The 13 even points have a zero
    // diagonal and touch only the 12 odd ones, so 13 rows live in 12 columns and can't be
    // independent.
    for (int64_t i = 0; i < 25; ++i) too_few_columns.rows[i][i] = i % 2 * 4;
    // Flows along the edges of a grid and their sums at its points, whose potentials are free by a constant. The units
    // of the flows are up to so many decades apart.
    const auto flows = [type](double resistance, double decades) {
      constexpr int64_t side = 8, points = side * side;
      SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(points)};
      // Each point is joined to its right and lower neighbour. At the right edge j is set to
      // points, which the next line drops, as it does everything below the last line.
      for (int64_t i = 0; i < points; ++i)
        for (const int64_t j : {i % side + 1 < side ? i + 1 : points, i + side}) {
          if (j >= points) continue;
          // The index that the new row is about to get, as rows are appended one per edge after
          // the 64 points.
          const int64_t edge = a.n();
          // For 16 decades the units run from 1e-8 to 1e8. Each applies to the row and the column
          // of its flow, so the diagonal gets it twice: once in the list below and once in the
          // assignment.
          const double unit = std::pow(10, decades * (edge % 7 / 6.0 - 0.5));
          a.rows.emplace_back();
          for (const auto& [k, value] : {std::pair{edge, resistance * (4 + i % 3) * unit}, {i, -1}, {j, 1}})
            a.rows[edge][k] = a.rows[k][edge] = value * unit;
        }
      return a;
    };
    for (const SparseSystem<double>& a :
         {empty_row, zero_sums, zero, too_few_columns, flows(1, 0), flows(1e7, 0), flows(1e-8, 16)}) {
      Real s(a);
      s.random_right_sides(1);
      // Moves all of b to one side, so that it can't happen to add up to nearly zero, which would
      // give these systems a solution after all.
      for (double& value : s.b) value += 2;
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION) << type;
    }
    // 0 x = b is wrong however small b is.
    for (const double little : {1e-13, 1e-30}) {
      Real s(empty_row);
      s.random_right_sides(1);
      s.b.back() = little;
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION) << type;
    }
  }
}

// Least squares with two equal columns whose right sides differ: no x solves that, however large.
TEST(Entry, RefusesContradictionsBetweenEqualColumns) {
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, {}};
  // Rows 1 and 5 are the same, x1 + x2 + x5, but b asks for 1 in the first and for 2 in the other.
  // The small entries of 1e-4 make other unknowns large, so the contradiction is little beside
  // them.
  a.rows = {{{0, 1}, {3, 1e-4}, {4, -1e-4}}, {{1, 1}, {2, 1}, {5, 1}}, {{1, 1}, {3, 1e-4}, {5, 1}},
            {{0, 1e-4}, {2, 1e-4}},          {{0, -1e-4}, {4, 20}},    {{1, 1}, {2, 1}, {5, 1}}};
  Real s(a);
  s.random_right_sides(1);
  s.b = {-3, 1, 1, -2, -3, 2};
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), -23);
}

// The second of three right sides can't be held in the matrix's own scale.
TEST(Entry, SolvesTheRightSidesBesideOneThatOverflows) {
  for (const int type : {OZR_SOLVER_REAL_DEFINITE, OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    SparseSystem<double> a = grid_system<double>(type, {6, 5}, false);
    // At 2^-500, about 3e-151, the solutions are as much larger than b. The right sides of
    // ordinary size still fit.
    for (auto& row : a.rows)
      for (auto& [j, value] : row) value *= 0x1p-500;
    Real s(a);
    s.random_right_sides(3);
    // Fills the second column of b. Divided by 3e-151 it would be beyond 1e450, so this column
    // can't be solved, while its neighbours can.
    for (int64_t i = 0; i < a.n(); ++i) s.b[a.n() + i] = 4e307;
    // One verdict covers all columns, so it has to be that of the worst. The loop below then shows
    // that the others were solved all the same.
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION) << type;
    for (const int64_t column : {0, 2}) {
      // Copies one column out of the array that holds all three one after the other.
      const auto of = [&](const std::vector<double>& all) {
        return std::vector(all.begin() + column * a.n(), all.begin() + (column + 1) * a.n());
      };
      EXPECT_LT(a.backward_error(of(s.b), of(s.x)), 10) << type;
    }
  }
}

// In single precision the solutions of ordinary meshes are so large that they could hide a singular matrix.
TEST(Entry, FindsTheConditionOnceForAFactor) {
  for (const int type : {OZR_SOLVER_REAL_DEFINITE, OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    // The second difference on a line of 1000 points, whose condition number is about 4e5. Times
    // the epsilon of single precision that is about 0.05, close to what a singular matrix would
    // show.
    SparseSystem<float> a{type, {}};
    a.rows.resize(1000);
    for (int64_t i = 0; i < a.n(); ++i) {
      a.set(i, i, 2);
      if (i > 0) a.rows[i][i - 1] = a.rows[i - 1][i] = -1;
    }
    DirectSolver<int32_t, float> s(a);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    const Road road("solver.condition");
    // Two solves with one factor, of 1 and of 7 right sides. The condition is a property of the
    // factor, so the second solve must not estimate it again.
    for (const int nrhs : {1, 7}) {
      s.random_right_sides(nrhs);
      // The inverse has only positive entries. With a b of one sign all contributions add up,
      // which makes the solutions as large as they get and calls for the estimate.
      for (float& value : s.b) value = std::abs(value);
      EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << type;
      EXPECT_LT(a.backward_error(s.b, s.x), 10) << type;
    }
    EXPECT_EQ(road.runs(), 1) << type;
  }
}

TEST(Entry, RefusesAMatrixWithManyEigenvaluesAtZero) {
  for (const int64_t side : {7, 9, 11, 13, 15, 17}) {
    // With 0 on the diagonal and -1 for neighbours, the eigenvalues are sums of two cosines that
    // cancel for `side` pairs. So 7 of the 49 eigenvalues are zero for the smallest grid, and a
    // single doubtful pivot isn't the whole story.
    SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side}, false);
    for (int64_t i = 0; i < a.n(); ++i)
      for (auto& [j, value] : a.rows[i]) value = i == j ? 0 : -1;
    for (const int engine : {1, 2, 3}) {
      Real s(a, {{OZR_SOLVER_ENGINE, engine}});
      s.random_right_sides(1);
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION) << side << ' ' << engine;
    }
  }
}

// The first two say that one unknown is -2 and 1. Under the scales that suit the pattern, the second is nothing.
TEST(Entry, SeesContradictionsInAnyUnits) {
  // Rows 0 and 1 both hold only the last unknown. In its unit, u = unit[2] * x[2], they read -u =
  // 2 and u = 1, with the small factors 2^-34 and 2^-13 in front.
  const double unit[] = {0x1p-34, 0x1p-13, 0x1p34};
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(3)};
  a.set(0, 2, -unit[0] * unit[2]);
  a.set(1, 2, unit[1] * unit[2]);
  Real s(a);
  s.random_right_sides(1);
  s.b = {2 * unit[0], unit[1], 3 * unit[2]};
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION);
  // Now both rows say that u is -2 and the system has solutions. The matrix is unchanged, so this
  // needs only a solve with the factor at hand.
  s.b[1] = -2 * unit[1];
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
}

// Two parts of a circuit, with closed switches of 1e9 S: 1 mA flows into the first, which a meter at most leads to
// ground, and more into the other. Some of the 1 mA may flow out again, and the unit may be any.
template <class T>
void solve_beside_a_large_current(int type) {
  // Without a meter nothing leads the current of the first part away, and there is no solution.
  // With 1e-7 S the current of 1 mA takes 1e4 V, a large but true solution.
  for (const double meter : {0.0, 1e-7, 1e-6}) {
    SCOPED_TRACE(::testing::Message() << "type " << type << ", meter of " << meter << " S");
    SparseSystem<T> a{type, {}};
    a.rows.resize(5);
    // The first part has only the meter to ground, on node 2; the second has 0.01 S on node 3. No
    // conductance joins the two parts.
    a.rows[2][2] = meter, a.rows[3][3] = 0.01;
    // Each conductance is added to the diagonal of both of its ends and subtracted between them.
    // Beside 1e9 S the meter of 1e-7 S is at the edge of what a double keeps on a diagonal.
    for (const auto& [i, j, conductance] : {std::tuple{0, 1, 1e9}, {1, 2, 0.1}, {0, 2, 0.2}, {3, 4, 1e9}}) {
      a.rows[i][i] += conductance, a.rows[j][j] += conductance;
      a.set(i, j, -conductance);
    }
    DirectSolver<int32_t, T> s(a);
    s.random_right_sides(1);
    for (const auto& [unit, out, other] :
         {std::tuple{1.0, 0.0, 1.0}, {1.0, 7e-4, 0.03}, {1e160, 0.0, 1.0}, {1e-300, 0.0, 1.0}}) {
      // Currents into the nodes 0 to 4. The unit scales all of them, up to 1e157 and down to
      // 1e-303, which must not change the verdict.
      s.b = {1e-3 * unit, 0, -out * unit, other * unit, 0};
      const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
      // A refusal is acceptable; a solution that is called good has to be right within 30%. What
      // flows in, less what flows out, over the meter is the voltage expected at node 2. With a
      // meter of 0 the product is 0, so a solution reported as good fails the check.
      if (error) EXPECT_EQ(error, OZR_SOLVER_POOR_SOLUTION);
      else EXPECT_NEAR(std::abs(s.x[2]) / unit * meter / (1e-3 - out), 1, 0.3) << unit << " " << out;
    }

    // The currents of 1 V everywhere. Into the first part they are next to nothing, and rounding errors.
    for (int64_t i = 0; i < a.n(); ++i) {
      s.b[i] = 0;
      for (const auto& [j, value] : a.rows[i]) s.b[i] += value;
    }
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  }
}

TEST(Entry, LosesNoSmallCurrentIntoAPartOfACircuit) {
  solve_beside_a_large_current<double>(OZR_SOLVER_REAL_SYMMETRIC);
  for (const int type : {OZR_SOLVER_COMPLEX_HERMITIAN, OZR_SOLVER_COMPLEX_SYMMETRIC})
    solve_beside_a_large_current<std::complex<double>>(type);
}

TEST(Entry, RefusesSingularSymmetricSystemsWithoutFactoringThemAsGeneralOnes) {
  // Only row 0 has entries, so all 40 rows but two depend on others. It is the case where the
  // pattern alone shows the matrix to be singular.
  SparseSystem<double> star{OZR_SOLVER_REAL_SYMMETRIC, {}};  // of rank 2 by its pattern
  star.rows.resize(40);
  for (int64_t j = 1; j < 40; ++j) star.rows[0][j] = 1 + 0.1 * j;
  const SparseSystem<double> grid = singular_grid(OZR_SOLVER_REAL_SYMMETRIC, 30, false);
  // 25 separate copies of the grid of 900 points, so 25 pivots are lost and not one. Columns move
  // with the block: i - i % 900 is the first index of the block that holds i.
  SparseSystem<double> many{OZR_SOLVER_REAL_SYMMETRIC, {}};  // such grids side by side
  many.rows.resize(25 * grid.n());
  for (int64_t i = 0; i < many.n(); ++i)
    for (const auto& [j, value] : grid.rows[i % grid.n()]) many.rows[i][i - i % grid.n() + j] = value;
  for (const auto& a : {star, grid, many}) {
    Real s(a);
    s.random_right_sides(1);
    // A general factorization would cost much more and couldn't help, as the matrix is singular in
    // any order. The counter has to stay at zero.
    const Road road("solver.as_general");
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION);
    EXPECT_EQ(road.runs(), 0);
  }
}

// The grids above a little way from their eigenvalues at zero. Pivots inside the supernodes are lost in rounding then.
TEST(Entry, SolvesNearAnEigenvalueOfHighMultiplicity) {
  // The shift on the diagonal moves the cluster of `side` eigenvalues from zero to the shift
  // itself. At 1e-9 the matrix is regular, with a condition of about 1e10.
  for (const auto& [side, shift] :
       {std::pair<int64_t, double>{30, 1e-9}, {30, -1e-11}, {7, 1e-9}, {7, -1e-9}, {5, 1e-11}}) {
    SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side}, false);
    for (int64_t i = 0; i < a.n(); ++i)
      for (auto& [j, value] : a.rows[i]) value = i == j ? shift : -1;
    Real s(a);
    // All three ways to a solution: from scratch, with the kept factor, and after the same values
    // are factored again.
    for (const int phase : {OZR_SOLVER_ANALYSE_FACTOR_SOLVE, OZR_SOLVER_SOLVE, OZR_SOLVER_FACTOR_SOLVE}) {
      s.random_right_sides(2);
      // The second right side is 1 in row 3 and 0 elsewhere, which excites the nearly singular
      // directions differently from a random one.
      for (int64_t i = 0; i < a.n(); ++i) s.b[a.n() + i] = i == 3;
      ASSERT_EQ(s.run(phase), 0) << shift;
      EXPECT_LT(a.backward_error(s.b, s.x), 100) << shift;
    }
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], 0);                    // unknown
    // Rows hold the upper triangle, so the first entry of each is its diagonal. With 8 against at
    // most four neighbours of -1 all eigenvalues are positive, and the handle has to count them
    // again after it could not.
    for (int64_t i = 0; i < a.n(); ++i) s.values[s.ia[i] - 1] = 8;  // the diagonal entries
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], a.n());
  }
}

// No eigenvalue of these grids is near zero, but some pivots are.
TEST(Entry, CountsEigenvaluesBesideReplacedPivots) {
  // Once for whole solves and once for marked unknowns, which fixes some rows at the end of the
  // order and leaves less choice for pivots.
  for (const int partial : std::initializer_list<int>{0, OZR_SOLVER_MARKED_X})
    for (const int64_t side : {8, 12}) {
      // Sides of 8 and 10 have no pair of cosines that cancels, so no eigenvalue is zero. The grid
      // splits like a chessboard, which makes the eigenvalues come in pairs of opposite sign: 40
      // and 40 for 80 unknowns.
      SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side + 2}, false);
      for (int64_t i = 0; i < a.n(); ++i)
        for (auto& [j, value] : a.rows[i]) value = i == j ? 0 : -1;
      Real s(a, {{OZR_SOLVER_PARTIAL, partial}});
      s.perm.assign(a.n(), 0);
      std::fill_n(s.perm.begin(), side, 1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      // This makes sure that the case is the one meant: pivots were replaced, and the counts below
      // are still known and exact.
      EXPECT_GT(s.params[OZR_SOLVER_REPLACED_PIVOTS], 0);
      EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], a.n() / 2);
      EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], a.n() / 2);
    }
}

// Pipes in a ring, and a Schur complement of the pressures at their ends. These are free by a constant, so rounding
// decides whether S has all its pivots, but not whether these have signs.
TEST(Entry, SchurComplementsNeedNoSigns) {
  // Counts the matrices that are factored without an error, over all 27 ways to choose three
  // resistances of 1 to 3 from the digits of k in base 3.
  int made = 0;
  for (int k = 0; k < 27; ++k) {
    SparseSystem<float> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, float>>(6)};
    const int resistances[] = {1 + k % 3, 1 + k / 3 % 3, 1 + k / 9};
    // Pipe i joins the ends i and i + 1 of the ring with -1 and 1. The pressures have explicit
    // zeros on the diagonal, so S is made only of what the pipes contribute, and its rows add up
    // to zero.
    for (int i = 0; i < 3; ++i) {
      a.set(i, i, 1e-4f * resistances[i]);
      a.set(i, 3 + i, -1);
      a.set(i, 3 + (i + 1) % 3, 1);
      a.set(3 + i, 3 + i, 0);
    }
    DirectSolver<int32_t, float> s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
    s.perm = {0, 0, 0, 1, 1, 1};
    // Three columns of 6 give x more than the 9 places that the Schur complement of the three ends
    // needs.
    s.random_right_sides(3);
    made += s.run(OZR_SOLVER_ANALYSE_FACTOR) == 0;
  }
  // S is singular but for rounding, so no fixed number can be asked for. That more than 5 of 27
  // pass shows that missing signs alone are no reason to refuse.
  EXPECT_GT(made, 5);
}

TEST(Entry, GivesNoCountOfEigenvaluesThatIsOnlyRounding) {
  for (const int64_t side : {4, 7, 10, 30}) {
    SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side}, false);
    for (int64_t i = 0; i < a.n(); ++i)
      for (auto& [j, value] : a.rows[i]) value = i == j ? 4 : -1;
    Real s(a);
    // With 4 on the diagonal all eigenvalues are positive, and the count is certain. It is the
    // starting point that the analysis sees before the difficult shifts.
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], a.n());
    // `side` eigenvalues are as small as these shifts, and of the others half are larger.
    for (const double shift : {1e-9, 1e-11}) {
      for (int64_t i = 0; i < a.n(); ++i) s.values[s.ia[i] - 1] = shift;
      // The factorization may not fail just because signs are in doubt.
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
      const auto positive = s.params[OZR_SOLVER_POSITIVE];
      // 0 stands for unknown and is allowed. Any other number must be the true one: the shift is
      // positive, so `side` small eigenvalues join half of the rest. For side 4 that is (16 + 4) /
      // 2 = 10 of 16.
      EXPECT_TRUE(positive == 0 || positive == (a.n() + side) / 2) << side << ": " << positive;
    }
  }
}

// An interior-point method hands out k tasks to k persons: [-D A^T; A delta I], where `spread` parts what is chosen
// from the rest. It has k^2 negative eigenvalues, and 2k positive ones.
template <class T>
SparseSystem<T> assignment(int type, int64_t k, double spread, double delta, std::mt19937_64& generator) {
  // One unknown for each pair of a person and a task, then k rows for the persons and k for the
  // tasks. For k = 3 that is 9 + 6 = 15 rows.
  const int64_t pairs = k * k;
  SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(pairs + 2 * k)};
  for (int64_t i = 0; i < pairs; ++i) {
    const int64_t person = i / k, task = i % k;
    // Each person has two chosen tasks, and each task two persons. Pairs that are chosen get a
    // small diagonal, 1 / spread, and the others a large one, so the diagonal spans spread
    // squared.
    const bool chosen = person == task || person == (task + 1) % k;
    a.set(i, i, -(1 + 0.5 * random_value<double>(generator)) * (chosen ? 1 / spread : spread));
    // A pair takes part in the sum of its person and in that of its task, with a 1 in each. Both
    // triangles are filled, so that the result also serves the general type.
    for (const int64_t row : {pairs + person, pairs + k + task}) a.rows[i][row] = a.rows[row][i] = 1;
  }
  // Delta makes the system regular: the sums over all persons and over all tasks are the same, so
  // one constraint follows from the others.
  for (int64_t i = pairs; i < a.n(); ++i) a.set(i, i, delta);
  return a;
}

// Beside entries that grew, pivots that were large enough to be kept were nothing but rounding errors.
TYPED_TEST(Entry, CountsNoRoundingErrorsInLateSteps) {
  using T = typename TypeParam::Element;
  if (std::is_same_v<real_t<T>, float>) return;  // there such counts are only likely
  const SolverParams settings[] = {{},
                                   {{OZR_SOLVER_OUT_OF_CORE, 1}},
                                   {{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_X}},
                                   {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}},
                                   {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}}};
  for (const SolverParams& asked : settings) {
    // Out of how many steps the signs were known. A solver that always said unknown would pass the
    // comparison inside the loop, so the share is checked at the end.
    int known = 0, all = 0;
    for (const int64_t k : {3, 12}) {
      std::mt19937_64 generator(1);
      const auto step = [&](double spread) { return assignment<T>(solver_types<T>()[1], k, spread, 1e-10, generator); };
      // The analysis sees spread 1, where all diagonal entries are alike. Everything it decided is
      // then used for values that drift away from this by up to 16 decades.
      DirectSolver<typename TypeParam::Index, T> s(step(1), asked);
      // Marks two of the pairs, whose diagonal entries are negative. This matters for the settings
      // with marks, and for the correction by 2 further down.
      s.perm.assign(s.n, 0), s.perm[0] = s.perm[k + 2] = 1;
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
      // Eight steps from 10 to 1e8. The counter in the header also runs when the body goes on
      // early, so `all` includes the steps with unknown signs: 16 in total, of which at least 13
      // must be known.
      for (double spread = 10; spread < 1e9; spread *= 10, ++all) {
        s.give(step(spread));
        ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
        const int64_t positive = s.params[OZR_SOLVER_POSITIVE], negative = s.params[OZR_SOLVER_NEGATIVE];
        if (positive + negative == 0) continue;
        ++known;
        // If only the Schur complement is formed, the marked rows get no pivots. Two of the k * k
        // negative ones are missing then, while the 2 * k positive ones stay.
        const int64_t marked = s.params[OZR_SOLVER_SCHUR] == OZR_SOLVER_SCHUR_ONLY ? 2 : 0;
        EXPECT_EQ(std::pair(positive, negative), std::pair(2 * k, k * k - marked))
            << "k " << k << ", spread " << spread << ", setting " << &asked - settings;
      }
    }
    EXPECT_GE(known, 0.8 * all) << "setting " << &asked - settings;
  }
}

// Where a constraint is given twice, a new analysis may leave replaced pivots, and yet tell all signs.
TEST(Entry, LateStepsCountAsManyEigenvaluesAsANewHandle) {
  constexpr int64_t k = 6;
  int lost = 0;
  for (int seed = 0; seed < 15; ++seed) {
    std::mt19937_64 generator(seed);
    const auto step = [&](double spread) {
      SparseSystem<double> a = assignment<double>(OZR_SOLVER_REAL_SYMMETRIC, k, spread, 1e-10, generator);
      // The new row repeats the sum over the first person's k pairs, which are the rows 0 to k -
      // 1. Its own 1e-10 on the diagonal is all that tells it from the first.
      const int64_t again = a.n();  // the constraint of the first person
      a.rows.push_back({{again, 1e-10}});
      for (int64_t i = 0; i < k; ++i) a.rows[i][again] = a.rows[again][i] = 1;
      return a;
    };
    // Returns whether the signs are known, and checks on the way that known ones are right: 13
    // positive, one more than the usual 12 because of the extra row, and 36 negative.
    const auto knows_signs = [](const Real& s) {
      const int positive = s.params[OZR_SOLVER_POSITIVE], negative = s.params[OZR_SOLVER_NEGATIVE];
      EXPECT_TRUE(positive + negative == 0 || (positive == 2 * k + 1 && negative == k * k)) << positive;
      return positive > 0;
    };
    Real s(step(1));
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    const SparseSystem<double> late = step(1e6);
    s.give(late);
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    // A handle that analyses the late values themselves is the yardstick for the one that was
    // analysed at spread 1.
    Real fresh(late);
    ASSERT_EQ(fresh.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // A step is lost only if the new handle knows the signs and the old one doesn't. If the new
    // one has no count either, the old one isn't asked.
    lost += knows_signs(fresh) && !knows_signs(s);
  }
  EXPECT_LE(lost, 1);
}

// One constraint follows from the others, but for less than rounding errors, so no pivots tell all signs.
TEST(Entry, LateStepsRepeatNoAnalysisInVain) {
  std::mt19937_64 generator(1);
  const auto step = [&](double spread) {
    return assignment<double>(OZR_SOLVER_REAL_SYMMETRIC, 12, spread, 1e-14, generator);
  };
  Real s(step(1));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // Renewed analyses are counted over five late steps. One attempt is expected, and as it can't
  // help, the four later steps must do without.
  const Road road("solver.renewed");
  for (int k = 0; k < 5; ++k) {
    s.give(step(1e5));
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    // A delta of 1e-14 is below the rounding errors at spread 1e5, so unknown, given as two zeros,
    // is the only honest answer in each step.
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE] + s.params[OZR_SOLVER_NEGATIVE], 0) << k;
  }
  EXPECT_EQ(road.runs(), 1);
}

// Who allows no steps of refinement wants to save time.
TYPED_TEST(Entry, FewStepsComeBeforeAnotherFactorization) {
  using T = typename TypeParam::Element;
  const bool single = std::is_same_v<real_t<T>, float>;
  for (const int type : solver_types<T>())
    for (const int allowed : {-1, 1}) {
      std::mt19937_64 generator(1);
      SparseSystem<T> a = assignment<T>(type, 8, 1, 1, generator);
      if (a.definite()) continue;
      // In place, so the solution replaces b, and b has to be copied before the solve for the
      // residual.
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_REFINEMENT, allowed}, {OZR_SOLVER_IN_PLACE, 1}});
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
      // Later values of the same pattern, with the spread up from 1 to 1000 and delta down from 1
      // to 1e-8. Single precision gets milder ones. The old order then gives a factor that is
      // usable, but needs corrections.
      a = assignment<T>(type, 8, single ? 30 : 1000, single ? 1e-3 : 1e-8, generator);
      s.give(a);
      s.random_right_sides(3);
      const std::vector<T> b = s.b;
      const Road road("solver.climb");
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      // Even if refinement is all but switched off, a few cheap steps have to come first. A new
      // factorization would cost far more than the 1 to 3 steps that the next lines allow.
      EXPECT_EQ(road.runs(), 0) << type << ' ' << allowed;
      EXPECT_GE(s.params[OZR_SOLVER_STEPS_TAKEN], 1) << type << ' ' << allowed;
      EXPECT_LE(s.params[OZR_SOLVER_STEPS_TAKEN], 3) << type << ' ' << allowed;
      EXPECT_LT(a.backward_error(b, s.b), rounding) << type << ' ' << allowed;
    }
}

// The dense row for the sum has no good pivot below it, but it doesn't need one.
TEST(Entry, FindsTheDistributionOfAMarkovChainAtTheFirstAttempt) {
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
  const int64_t side = 100, n = side * side;
  a.rows.resize(n);
  // Moves probability from one state to another: what enters one row leaves the diagonal of the
  // other, in the same column. So each column adds up to zero, and one of the equations is
  // superfluous.
  const auto add_rate = [&](int64_t from, int64_t to, double rate) {
    a.rows[to][from] += rate;
    a.rows[from][from] -= rate;
  };
  // Steps to the right and down have the rate 0.5 and those back have 1. In balance each state is
  // half as likely as the one before it, so state i has 2^-(line + column) times the probability
  // of state 0.
  for (int64_t i = 0; i < n; ++i)
    for (const auto& [next, within] : {std::pair{i + 1, (i + 1) % side != 0}, {i + side, i + side < n}})
      if (within) add_rate(i, next, 0.5), add_rate(next, i, 1);
  // The superfluous equation gives way to the condition that all probabilities add up to 1. This
  // row is full, with 10000 entries.
  for (int64_t i = 0; i < n; ++i) a.rows[n - 1][i] = 1;
  Real s(a);
  s.random_right_sides(1);
  std::ranges::fill(s.b, 0);
  s.b.back() = 1;
  const Road road("solver.climb");
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_EQ(road.runs(), 0);
  // The balance gives the exact ratio to the first state, so each unknown can be checked without
  // another solver. The errors are absolute, as the ratios go down to 2^-198.
  for (int64_t i = 0; i < n; ++i) EXPECT_NEAR(s.x[i] / s.x[0], std::exp2(-(i / side + i % side)), 1e-13);
}

// The mean of the unknowns is fixed, by an equation whose rounding errors would pile up in an ordinary sum.
TEST(Entry, SolvesALongEquationAsWellAsShortOnes) {
  constexpr int64_t n = 100'001;
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(n)};
    for (int64_t i = 0; i + 1 < n; ++i) {
      // Each of the 100000 short rows says 3 x + y = b, with y as the last unknown. The last row
      // adds up all x and has no entry for y.
      a.rows[i] = {{i, 3}, {n - 1, 1}};
      a.rows[n - 1][i] = 1;
    }
    Real s(a);
    s.random_right_sides(1);
    for (double& value : s.b) value = 1 + value / 10;
    // The x are about a third each, so the sum has to be near 33333. With one error per term in an
    // ordinary sum of this length, several digits could be lost.
    s.b.back() = n / 3.0;
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    // Summed in long double from 0.0L, since a sum in double would add errors like those that are
    // looked for. The last entry is y and is left out.
    EXPECT_NEAR(std::accumulate(s.x.begin(), s.x.end() - 1, 0.0L), s.b.back(), 1e-15 * n) << type;
  }
  // A definite matrix is not refined as a rule, but in single precision half of the digits would be gone.
  SparseSystem<float> a{OZR_SOLVER_REAL_DEFINITE, std::vector<std::map<int64_t, float>>(n)};
  for (int64_t i = 0; i + 1 < n; ++i) {
    a.rows[i] = {{i, 3}, {n - 1, 0.1f}};
    a.rows[n - 1][i] = 0.1f;
  }
  // n / 5 is an integer division and gives 20000. It is large enough for a definite matrix, as the
  // short rows take only 100000 * 0.01 / 3, about 333, from it.
  a.rows[n - 1][n - 1] = n / 5;
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(1);
  // Chosen for solutions near 1: a short row adds up to 3 + 0.1 = 3.1, and the long one to 10000 +
  // 20000, which is 0.3 n but for a little.
  for (int64_t i = 0; i < n; ++i) s.b[i] = i + 1 < n ? 3.1f : 0.3f * n;
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), 30);
}

// One row is joined to all others, whose diagonal entries are of many sizes, and so are their scales.
TEST(Entry, MeasuresSolutionsInTheUsersUnits) {
  constexpr int64_t n = 80;
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i + 1 < n; ++i) {
    // In C++ the remainder takes the sign of the dividend, so -i % 13 runs from 0 down to -12 and
    // the diagonal from 1 down to 1e-12.
    a.set(i, i, std::pow(10, -i % 13));
    a.set(i, n - 1, 1);
  }
  a.set(n - 1, n - 1, 0);
  // As little refinement as can be asked for, so the verdict rests on how the first solution is
  // measured.
  Real s(a, {{OZR_SOLVER_REFINEMENT, -1}});
  s.random_right_sides(1);
  const std::vector<double> due = s.b;
  std::ranges::fill(s.b, 0);
  a.for_each(0, [&](int64_t i, int64_t j, double value) { s.b[i] += value * due[j]; });
  const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
  // The bound of 1e8 roundings is about 2e-8, far from sharp. What it rules out is a solution that
  // looks fine in the solver's scales and is worthless in the user's.
  if (error) EXPECT_EQ(error, OZR_SOLVER_POOR_SOLUTION);
  else EXPECT_LT(a.backward_error(s.b, s.x), 1e8);
}

// The scales of its matching lie as far apart as 1e9, though all its values are near 1.
TEST(Entry, SolvesASaddlePointWithoutCorrections) {
  SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_GENERAL, {32, 32}, false);
  const int64_t n = a.n(), constraints = n / 2;
  a.rows.resize(n + constraints);
  std::mt19937_64 generator(6);
  // Each of the 512 constraints takes up to three random unknowns of the 1024, fewer if a draw
  // repeats. Values go to both sides of the diagonal, and the constraints have no diagonal entry.
  for (int64_t k = n; k < n + constraints; ++k)
    for (int many = 0; many < 3; ++many) {
      const int64_t j = generator() % n;
      a.rows[k][j] = a.rows[j][k] = random_value<double>(generator);
    }
  Real s(a);
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // The first solution must be good enough by itself. A step of refinement here would mean that
  // the spread of the scales was mistaken for a loss of digits.
  EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 0);
  EXPECT_LT(a.backward_error(s.b, s.x), 10);
}

// A player's own pivot is weak, but a few games before it make it good. Beside one of them both would have long rows.
TEST(Entry, PairsNoRowsThatServeAlone) {
  const int64_t games = 12000, players = 2800;
  std::mt19937_64 generator(5);
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, {}};
  a.rows.resize(players + games);
  // The diagonal of a player is only -0.01, but each game that is eliminated before it subtracts
  // 1. With two players in each of 12000 games that is about 8.6 per player, so the pivot becomes
  // large by itself.
  for (int64_t j = 0; j < players; ++j) a.set(j, j, -0.01);
  for (int64_t i = players; i < players + games; ++i) {
    a.set(i, i, 1);
    // A game holds 1 for one player and -1 for another. If both draws hit the same player, the
    // second replaces the first.
    for (const double sign : {1, -1}) a.set(i, generator() % players, sign);
  }
  int mebibytes[2];
  for (const int matching : {-1, 0}) {
    Real s(a, {{OZR_SOLVER_MATCHING, matching}});
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    EXPECT_LT(a.backward_error(s.b, s.x), rounding);
    EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 0);
    // The loop runs over -1 and 0, so the size without matching goes to place 0 and the size with
    // it to place 1.
    mebibytes[matching + 1] = s.params[OZR_SOLVER_FACTOR_MIB];
  }
  // If the matching tied players to games, the pairs would have long rows and the factor would
  // grow. It may cost 1 MiB at most.
  EXPECT_LE(mebibytes[1], mebibytes[0] + 1);
}

// The pairs of a matching are good pivots under its own scales, however far apart these lie.
TEST(Entry, FactorsSymmetricValuesOverManyDecades) {
  constexpr int64_t n = 50;
  for (int seed = 1; seed <= 60; ++seed)
    for (const bool analysed : {true, false}) {
      std::mt19937_64 generator(seed);
      SparseSystem<double> even{OZR_SOLVER_REAL_SYMMETRIC, {}};
      even.rows.resize(n);
      SparseSystem<double> wild = even;
      // Writes to the same place in both matrices, with 1 in one and a number of any size in the
      // other, so that their patterns agree.
      const auto enter = [&](int64_t i, int64_t j) {
        even.rows[i][j] = 1;
        wild.rows[i][j] = std::pow(10, 3 * random_value<double>(generator));
      };
      for (int64_t i = 0; i < n; ++i) {
        // Joins the unknowns in pairs 0-1, 2-3 and so on. With a diagonal of zeros, this ensures
        // that the pattern has a full matching.
        if (i % 2 == 0) enter(i, i + 1);
        if (const int64_t j = std::min<int64_t>(n - 1, i + generator() % 30); j != i) enter(i, j);
        // Explicit zeros, so every pivot has to be part of a pair or get its value from earlier
        // eliminations.
        even.rows[i][i] = wild.rows[i][i] = 0;
      }
      Real s(analysed ? wild : even);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
      s.give(wild);
      s.random_right_sides(1);
      EXPECT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0) << seed << analysed;
      // If all signs are known they add up to n. A pivot that was replaced or in doubt would leave
      // the counts at zero.
      EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE] + s.params[OZR_SOLVER_NEGATIVE], n) << seed << analysed;
    }
}

// The scales have to be uneven here, and an equation that is off by some digits takes them from x.
TEST(Entry, KeepsTheDigitsOfUnknownsInOtherUnits) {
  for (int seed = 1; seed <= 50; ++seed) {
    constexpr int64_t n = 40;
    std::mt19937_64 generator(seed);
    // Both ends are included, hence the + 1. The draw is reduced as an unsigned number and then
    // cast, so negative lower ends work too.
    const auto between = [&](int least, int most) { return least + int(generator() % (most - least + 1)); };
    std::vector<int> row_unit(n), column_unit(n);
    for (int64_t i = 0; i < n; ++i) row_unit[i] = between(-20, 20), column_unit[i] = between(-20, 20);
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
    a.rows.resize(n);
    // Small integers times powers of two, with separate units for rows and columns that differ by
    // up to 2^40 each. No entry is rounded.
    const auto enter = [&](int64_t i, int64_t j, int value) {
      a.rows[i][j] = std::ldexp(value, row_unit[i] + column_unit[j]);
    };
    for (int64_t i = 0; i < n; ++i) {
      enter(i, i, 8);
      // Up to four neighbours of at most 3 stand beside 8, so the diagonal is good but not always
      // dominant.
      for (const int64_t j : {i + 1, i + 6})
        if (j < n) enter(i, j, between(-3, 3)), enter(j, i, between(-3, 3));
    }
    Real s(a);
    s.random_right_sides(1);
    std::vector<double> due(n);
    // A small integer in the inverse unit of its column. In the product the column units cancel
    // and integers are added, so b is exact, and due is the true solution and not just close to
    // it.
    for (int64_t j = 0; j < n; ++j) due[j] = std::ldexp(between(-4, 4), -column_unit[j]);
    std::ranges::fill(s.b, 0);
    a.for_each(0, [&](int64_t i, int64_t j, double value) { s.b[i] += value * due[j]; });  // exact
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << seed;
    double error = 0, size = 0;
    for (int64_t j = 0; j < n; ++j) {
      error = std::max(error, std::abs(s.x[j] - due[j]));
      size = std::max(size, std::abs(due[j]));
    }
    // The error of x is compared with the largest unknown in the user's units. A small residual
    // alone wouldn't do, as an equation in small units can hide an error in a large unknown.
    EXPECT_LT(error, 2e-14 * size) << seed;
  }
}

// A small penalty fixes the mean pressure of a flow, which becomes so large that b is little beside A x.
TEST(Entry, SolvesEachEquationBesideALargePressure) {
  constexpr int64_t side = 5, points = side * side;
  constexpr double viscosity = 20;
  for (const double penalty : {1e-10, 1e-11}) {
    SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side}, false);
    // Two velocities and a pressure at each of 25 points: unknowns 0 to 24, 25 to 49 and 50 to 74.
    a.rows.resize(3 * points);
    for (int64_t i = 0; i < points; ++i) {
      // Turns the grid into a viscous term, with 80 on the diagonal and -20 for neighbours, and
      // writes the same values for the second velocity. The check on j passes over couplings to
      // the pressures.
      for (auto& [j, value] : a.rows[i])
        if (j < points) value = a.rows[points + i][points + j] = i == j ? 4 * viscosity : -viscosity;
      const int64_t pressure = 2 * points + i;
      // The only diagonal entry of a pressure, about -5e-12. It alone keeps the constant pressure
      // from being free, so this pressure becomes about as large as its inverse.
      a.set(pressure, pressure, -penalty / viscosity);
      // The first velocity sees the difference to the pressure on its left and the second that to
      // the one above. A `before` of 0 marks points at the edge, which have no such neighbour.
      for (const auto& [flow, before] : {std::pair{i, i % side > 0 ? 1 : 0}, {points + i, i >= side ? side : 0}})
        if (before) a.set(flow, pressure, 1), a.set(flow, pressure - before, -1);
    }
    Real s(a);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    std::vector<double> r = s.b, sizes(a.n());
    a.for_each(0, [&](int64_t i, int64_t j, double value) {
      r[i] -= value * s.x[j];
      sizes[i] += std::abs(value * s.x[j]);
    });
    // The terms with the pressure are huge and cancel. Each row is measured by its own terms, so
    // rows without a pressure can't hide behind those that have one.
    for (int64_t i = 0; i < a.n(); ++i) EXPECT_LE(std::abs(r[i]), 1e-10 * sizes[i]) << penalty << ", row " << i;
  }
}

// Each unknown is known to all digits, but the last two are 5e23.
TEST(Entry, SolvesASmallEquationBesideHugeUnknowns) {
  constexpr double small = 1e-12;
  // The second row gives x1 = 1e12, and the fourth then x3 = 5e23. The third makes x4 just as
  // large, so in the last row small * x4 = 5e11 fixes x0 at about -5e11. The first row then says
  // x2 = 1 + 0.5.
  Real s({OZR_SOLVER_REAL_GENERAL,
          {{{0, small}, {2, 1}},
           {{1, 2 * small}},
           {{0, 1}, {1, 1}, {2, -small}, {3, -1}, {4, 1}},
           {{1, 1}, {2, 1}, {3, -2 * small}},
           {{0, 1}, {2, 2}, {4, small}}}});
  s.random_right_sides(1);
  s.b = {1, 2, 1, 1, 1};
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // This one is of ordinary size and hangs on all the huge ones. An error in the last row that is
  // nothing beside 5e23 would change it.
  EXPECT_NEAR(s.x[2], 1.5, 1e-9);
}

// A smooth load bends a beam so far that b is little beside A x, yet no correction could do much better.
TEST(Entry, SolvesALoadedBeamWithoutCorrections) {
  constexpr int64_t n = 60;
  SparseSystem<float> a{OZR_SOLVER_REAL_DEFINITE, std::vector<std::map<int64_t, float>>(n)};
  for (int64_t i = 0; i < n; ++i) {
    // The matrix is the square of the second difference, with 5 at the two ends. Under a load of 1
    // the 60 points bend by up to 5 * 61^4 / 384, about 1.8e5, so terms of 1e6 add up to 1.
    a.set(i, i, i > 0 && i + 1 < n ? 6 : 5);
    if (i + 1 < n) a.set(i, i + 1, -4);
    if (i + 2 < n) a.set(i, i + 2, 1);
  }
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(1);
  std::ranges::fill(s.b, 1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // The residual is large beside b in single precision, but only because the terms are. A solver
  // that measured it by b alone would correct without end.
  EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 0);
}

// A lossy line that is fed at one end. Far from there the voltages underflow, and have no digits to correct.
TYPED_TEST(Entry, SolvesWhereTheSolutionUnderflowsWithoutCorrections) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(1000)};
    // Each voltage is about 0.38 times the one before, so it falls below the smallest double after
    // some 775 rows, and below the smallest float after about 110. The rest of the 1000 rows get
    // denormal numbers or zeros.
    for (int64_t i = 0; i < a.n(); ++i) {
      a.set(i, i, 3);
      if (i > 0) a.set(i, i - 1, -1);
      if (i > 0) a.set(i - 1, i, -1);
    }
    DirectSolver<typename TypeParam::Index, T> s(a);
    s.random_right_sides(1);
    std::fill(s.b.begin() + 1, s.b.end(), T(0));
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // Made after the factorization, so that only the solve is counted: neither corrections nor a
    // better factor may be tried for digits that can't exist.
    const Road correction("solver.correction"), climb("solver.climb");
    EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_EQ(correction.runs() + climb.runs(), 0) << type;
    EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
  }
}

// Two of three variables are at their bound. For these x is small and z is 1, and for the others
// it is the other way round.
constexpr bool at_bound(int64_t variable) { return variable % 3 > 0; }

// The Newton system of a linear program near its solution: A dx = r, A^T dy + dz = s, z dx + x dz = t, where
// x or z is small for each variable.
SparseSystem<double> interior_point(int64_t constraints, int64_t variables, double small) {
  std::mt19937_64 generator(3);
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
  // The columns are dx, dy and dz in this order. The rows are the constraints, then one row of A^T
  // dy + dz and one of z dx + x dz for each variable.
  a.rows.resize(constraints + 2 * variables);
  const auto enter = [&](int64_t i, int64_t j, double value) {
    // One entry of A goes to two places: to row i and column j for A dx, and transposed to the row
    // of variable j and the column of dy that belongs to constraint i.
    a.rows[i][j] = a.rows[constraints + j][variables + i] = value;
  };
  for (int64_t i = 0; i < constraints; ++i) {
    enter(i, i, 3);
    for (int k = 0; k < 3; ++k) enter(i, generator() % variables, random_value<double>(generator));
  }
  for (int64_t j = 0; j < variables; ++j) {
    // Serves as a row and as a column: both the third block of rows and the columns of dz start at
    // variables + constraints.
    const int64_t slack = variables + constraints + j;
    a.rows[constraints + j][slack] = 1;
    a.rows[slack][j] = at_bound(j) ? 1 : small;
    a.rows[slack][slack] = at_bound(j) ? small : 1;
  }
  return a;
}

// Good pivots of the last steps are as small as the rounding errors of others, and so are the equations they solve.
TEST(Entry, SolvesEachEquationOfLaterValues) {
  constexpr int64_t constraints = 60, variables = 150;
  // Analysed at small = 1, where no entry is small. The generator starts from a fixed seed in each
  // call, so the later matrices have the same pattern and the same A.
  Real s(interior_point(constraints, variables, 1));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  for (const double small : {1e-9, 1e-12, 3e-15}) {
    const SparseSystem<double> a = interior_point(constraints, variables, small);
    s.give(a);
    s.random_right_sides(1);
    std::vector<double> due = s.b, sizes(a.n());
    // Makes the part of the solution small that belongs to the large one of x and z. Both terms of
    // the last equations are then of the size of `small`, so these equations are tiny as a whole.
    for (int64_t j = 0; j < variables; ++j) due[at_bound(j) ? j : variables + constraints + j] *= small;
    std::ranges::fill(s.b, 0);
    a.for_each(0, [&](int64_t i, int64_t j, double value) { s.b[i] += value * due[j]; });
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0) << small;
    std::vector<double> r = s.b;
    a.for_each(0, [&](int64_t i, int64_t j, double value) {
      r[i] -= value * s.x[j];
      sizes[i] += std::abs(value * s.x[j]);
    });
    // Three digits in each equation are all that is asked, but in the tiny ones too. Measured by
    // the largest equation they could be entirely wrong at 3e-15.
    for (int64_t i = 0; i < a.n(); ++i) EXPECT_LE(std::abs(r[i]), 1e-3 * sizes[i]) << small << ", row " << i;
  }
}

// Nodes joined by resistors, and amplifiers from some to others: voltages grow along them to 1e20 and more.
TEST(Entry, SolvesCircuitsWithChainsOfAmplifiers) {
  for (const int seed : {1, 2, 3, 5, 7}) {
    constexpr int64_t nodes = 1000;
    std::mt19937_64 generator(seed);
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
    a.rows.resize(nodes);
    // A random size whose logarithm is spread evenly between the two exponents, in a thousand
    // steps.
    const auto size_between = [&](double least, double most) {
      return std::pow(10, least + (most - least) * (generator() % 1000 / 1000.0));
    };
    // One of the 30 nodes before i, or node 0 near the start. The result is always below i, so a
    // node is never joined to itself.
    const auto node_before = [&](int64_t i) { return std::max<int64_t>(i - 1 - generator() % 30, 0); };
    const auto join = [&](int64_t i, int64_t j, double conductance) {
      a.rows[i][i] += conductance, a.rows[j][j] += conductance;
      a.rows[i][j] -= conductance, a.rows[j][i] -= conductance;
    };
    a.rows[0][0] = 1;
    for (int64_t i = 1; i < nodes; ++i) {
      // The chain from each node to the one before connects the whole network to node 0, the only
      // one with a conductance to ground. The second resistor adds shortcuts of up to 13 decades.
      join(i, i - 1, size_between(-6, 0));
      join(i, node_before(i), size_between(-12, 1));
    }
    for (int64_t i = 10; i < nodes; i += 10) {
      const int64_t current = a.n();
      a.rows.emplace_back();
      // The new unknown is the current that the amplifier feeds into node i, and its own row says
      // what the voltage there is. The row has no diagonal entry.
      a.rows[i][current] = a.rows[current][i] = 1;
      const double gain = size_between(0, 5);
      // The voltage of node i becomes gain times the difference of two earlier nodes. Both lines
      // add to the entry, so it cancels to zero if they draw the same node. Gains of up to 1e5 in
      // a row make the voltages grow.
      a.rows[current][node_before(i)] -= gain;
      a.rows[current][node_before(i)] += gain;
    }
    Real s(a);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << seed;
    EXPECT_LT(a.backward_error(s.b, s.x), 1000) << seed;
  }
}

// Each block is a matrix of its own, and so are its units.
TEST(Entry, ScalesIrreducibleBlocksForGoodPivotsWithoutMatching) {
  constexpr int64_t blocks = 12, size = 5;
  std::mt19937_64 generator(1);
  SparseSystem<float> a{OZR_SOLVER_REAL_GENERAL, {}};
  a.rows.resize(blocks * size);
  std::vector<float> units(a.n());
  // Units over several decades, one for each unknown. They are used on both sides, so the diagonal
  // of an unknown carries its unit squared.
  for (float& unit : units) unit = std::pow(10.0, 3 * random_value<double>(generator));
  // j runs through the block of five that holds i and nowhere else. For i = 7 these are the
  // columns 5 to 9. The added 3 makes the diagonal the good pivot, once the units are taken out.
  for (int64_t i = 0; i < a.n(); ++i)
    for (int64_t j = i / size * size; j < (i / size + 1) * size; ++j)
      a.rows[i][j] = units[i] * units[j] * (random_value<float>(generator) + 3 * (i == j));
  DirectSolver<int32_t, float> s(a, {{OZR_SOLVER_MATCHING, -1}});
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), 20);
}

// Two velocities and a pressure in each cell of a square. With many settings there are no good pivots within
// supernodes.
SparseSystem<double> slow_flow(int64_t side) {
  // One pressure fewer than cells: the last cell has none, which fixes the constant that pressures
  // are otherwise free by. For side 9 there are 162 velocities and 80 pressures, so 242 unknowns.
  const int64_t cells = side * side, velocities = 2 * cells, n = velocities + cells - 1;
  constexpr double viscosity = 1e-9;
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i < cells; ++i)
    for (const int64_t u : {i, cells + i}) {
      // Viscous terms of 1e-9 beside couplings of 1 to the pressures. Alone the velocities are
      // weak pivots, and the pressures have none, so good ones come from pairs of both.
      a.set(u, u, 4 * viscosity);
      if (i % side < side - 1) a.set(u, u + 1, -viscosity);
      if (i < cells - side) a.set(u, u + side, -viscosity);
    }
  for (int64_t i = 0; i < cells - 1; ++i) {
    const int64_t p = velocities + i;
    a.set(p, p, 0);
    a.set(i, p, 1);
    a.set(cells + i, p, 1);
    // A cell gains what flows out to the right and below and loses what comes from the left and
    // from above. Cells at the edge have no such neighbour.
    if (i % side) a.set(i - 1, p, -1);
    if (i >= side) a.set(cells + i - side, p, -1);
  }
  return a;
}

TEST(Entry, FindsGoodPivotsWhateverTheSettings) {
  SparseSystem<double> a = slow_flow(9);
  // One more unknown of its own, with 3 on the diagonal. Together with the 162 velocities this
  // gives 163 positive eigenvalues, and the 80 pressures make the negative ones.
  const int64_t apart = a.n(), n = apart + 1, positive = 2 * 81 + 1;
  a.rows.emplace_back();
  a.set(apart, apart, 3);
  for (const SolverParams& settings :
       {SolverParams{{OZR_SOLVER_MATCHING, -1}}, {{OZR_SOLVER_ORDER, 1}}, {{OZR_SOLVER_PIVOTING, 2}}}) {
    SCOPED_TRACE(settings.front().first);
    Real s(a, settings);
    s.params[OZR_SOLVER_EXPORT] = OZR_SOLVER_EXPORT_DIAGONALS;
    s.perm.resize(n);
    // The reverse order as a 1-based permutation. It would eliminate the pressures with their zero
    // diagonal before the velocities, the worst case for pivots. Settings that find their own
    // order have no use for it.
    for (int64_t i = 0; i < n; ++i) s.perm[i] = n - i;  // the zeros first
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    std::vector<double> first;
    // One and four threads have to give the same bits, as the last check in the loop compares x
    // without a tolerance.
    for (const int count : {1, 4}) {
      const Threads threads(count);
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), 0);
      EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], positive);
      EXPECT_EQ(s.params[OZR_SOLVER_NEGATIVE], n - positive);
      // The second exported array holds the diagonal of D. The separate unknown has to show its 3
      // untouched by scales and by pivots elsewhere.
      EXPECT_EQ(static_cast<double*>(s.handle[OZR_SOLVER_FIRST_EXPORT + 1])[apart], 3);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding);
      if (first.empty()) first = s.x;
      EXPECT_EQ(s.x, first);
    }
  }
}

TEST(Entry, FindsGoodPivotsAroundMarkedRows) {
  const SparseSystem<double> a = slow_flow(9);
  constexpr int64_t marked = 20;
  const int64_t n = a.n(), others = n - marked;
  for (const bool sparse : {false, true})
    for (const SolverParams& settings :
         {SolverParams{}, {{OZR_SOLVER_MATCHING, -1}}, {{OZR_SOLVER_PIVOTING, 2}}, {{OZR_SOLVER_OUT_OF_CORE, 1}}}) {
      SCOPED_TRACE(::testing::Message() << sparse << ' ' << (settings.empty() ? 0 : settings.front().first));
      Real s(a, settings);
      s.params[OZR_SOLVER_SCHUR] = OZR_SOLVER_SCHUR_FACTORED;
      s.params[OZR_SOLVER_EXPORT] = sparse ? OZR_SOLVER_EXPORT_SPARSE_SCHUR : 0;
      s.perm.assign(n, 0);
      // Marks the last 20 rows, all of them pressures with a zero on the diagonal, so their
      // velocities must find pivots without them.
      std::fill(s.perm.begin() + others, s.perm.end(), 1);
      // Twenty columns in x make room for the 20 by 20 values of S.
      s.random_right_sides(marked);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      std::vector<double> schur(s.x.begin(), s.x.begin() + marked * marked);
      // The sparse export holds one triangle, row by row, with 210 values. It is spread to both
      // halves here, so that the check below works for either form.
      if (sparse)
        for (int64_t i = 0, p = 0; i < marked; ++i)
          for (int64_t j = 0; j <= i; ++j, ++p)
            schur[i * marked + j] = schur[j * marked + i] =
                static_cast<double*>(s.handle[OZR_SOLVER_FIRST_EXPORT + 2])[p];
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      // After the forward stage the marked rows hold the right side that belongs to S. It is kept,
      // as the whole solve overwrites x.
      const std::vector<double> right = s.x;
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding);
      for (int64_t i = 0; i < marked; ++i) {
        // Checks S against a solution found independently: S times the marked unknowns has to give
        // the reduced right side, row by row, relative to the terms that are added.
        double left = -right[others + i], size = std::abs(left);
        for (int64_t j = 0; j < marked; ++j) {
          left += schur[i * marked + j] * s.x[others + j];
          size += std::abs(schur[i * marked + j] * s.x[others + j]);
        }
        EXPECT_LT(std::abs(left), 1e-6 * size) << i;
      }
    }
}

// A ring of growing steps is well-conditioned, but not what is left of it without the marked row.
TEST(Entry, WholeSolutionsDontNeedAGoodSchurComplement) {
  constexpr int64_t n = 100;
  constexpr double growth = 1.5;
  for (const int type : {OZR_SOLVER_REAL_GENERAL, OZR_SOLVER_REAL_SYMMETRIC}) {
    // The symmetric matrix has the ring in its upper right block, so columns start at n. Each row
    // of the general one becomes a row and a column of a matrix twice the size.
    const int64_t first = type == OZR_SOLVER_REAL_GENERAL ? 0 : n;  // column; the other blocks are zero
    SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(first + n)};
    for (int64_t i = 0; i < n; ++i) {
      a.set(i, first + i, 1);
      // Each unknown is 1.5 times its predecessor, and the first follows the last. Cut open at the
      // marked row, an error grows by 1.5^100, about 4e17.
      a.set(i, first + (i + n - 1) % n, -growth);
    }
    Real s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
    s.perm.assign(a.n(), 0);
    // Marks row 50, and for the symmetric type also row 150, which is the same place in the second
    // half.
    for (int64_t i = n / 2; i < a.n(); i += n) s.perm[i] = 1;
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    // Factored and solved twice, so that the second round meets what the first whole solution left
    // in the handle.
    for (int time = 0; time < 2; ++time) {
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0) << type;
      // Going round the ring once leaves 1 - 1.5^100. For the symmetric type S is 2 by 2 with this
      // value beside the diagonal, hence place 1.
      EXPECT_NEAR(s.x[first ? 1 : 0] / (1 - std::pow(growth, n)), 1, 1e-12) << type;
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << type;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0) << type;
      EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
    }
  }
}

// Entries grow along the chain unless pivots are large in their rows, too.
TEST(Entry, GivesTheSchurComplementOfALongPeriodicChain) {
  constexpr int64_t n = 300;
  // The two unknowns of a pair step forward by a matrix with the eigenvalues e^0.5 and e^-0.5.
  // Over 150 steps one solution grows by e^75, about 4e32, and the other fades as much.
  const double c = std::cosh(0.5), s = std::sinh(0.5);
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i < n; i += 2) {
    a.rows[i] = {{i, -c}, {i + 1, -s}};
    a.rows[i + 1] = {{i, -s}, {i + 1, -c}};
    // Joins each pair to the next one with ones. The last pair leads back to the first, by the
    // index modulo 300.
    a.rows[i][(i + 2) % n] = a.rows[i + 1][(i + 3) % n] = 1;
  }
  Real solver(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
  solver.perm.assign(n, 0);
  // Only the last unknown is marked. The ring is cut there, so S collects all the growth along the
  // chain.
  solver.perm[n - 1] = 1;
  solver.random_right_sides(1);
  EXPECT_EQ(solver.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  EXPECT_EQ(solver.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
  EXPECT_LT(a.backward_error(solver.b, solver.x), 1e5);
}

// The fixed cell is as small as rounding under most scales.
TEST(Entry, SolvesAFlowWhosePressureIsHardlyFixed) {
  // Velocities sit between the cells of a 3 by 3 square, 6 in each direction, and the pressures of
  // the 9 cells follow them: 21 unknowns.
  constexpr int64_t k = 3, velocities = 2 * k * (k - 1), n = velocities + k * k;
  constexpr double viscosity = 1e-8;
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(n)};
    // Symmetric types are set once for both triangles, while a general matrix needs the mirrored
    // entry as well.
    const auto both = [&](int64_t i, int64_t j, double value) {
      a.set(i, j, value);
      if (a.general()) a.set(j, i, value);
    };
    for (int64_t side = 0, row = 0; side < 2; ++side)  // between neighbours in a row of cells, then in a column
      for (int64_t i = 0; i < k - 1; ++i)
        for (int64_t j = 0; j < k; ++j, ++row) {
          // Neighbours in the first round are 3 apart and in the second 1. So velocity 0 lies
          // between the unknowns 12 and 15, and velocity 6 between 12 and 13.
          const int64_t cell = velocities + (side ? j * k + i : i * k + j), next = side ? 1 : k;
          a.set(row, row, 4 * viscosity);
          if (j + 1 < k) both(row, row + 1, -viscosity);
          if (i + 2 < k) both(row, row + k, -viscosity);
          both(row, cell, -1);
          both(row, cell + next, 1);
        }
    // The one entry that fixes the pressures, of the size of the viscosity. All other pressures
    // have nothing on the diagonal.
    a.set(velocities, velocities, -1e-8);
    Real s(a);
    s.random_right_sides(1);
    EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << type;
    EXPECT_LT(a.backward_error(s.b, s.x), rounding) << type;
  }
}

// A chain with entries of all sizes between two full rows. Most of its columns would wait for these, which makes the
// factor of a sparse matrix a full one.
TEST(Entry, LeavesScalesUnderWhichMostColumnsWait) {
  constexpr int64_t chain = 2500, n = chain + 2;
  std::minstd_rand generator(1);
  // A size between 1 and 10^-decades, with its logarithm spread evenly.
  const auto size = [&](double decades) { return std::pow(10, -decades * generator() / generator.max()); };
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i < chain; ++i) {
    // Diagonal entries of either sign over 16 decades. Many are too small to be pivots of their
    // own and depend on the neighbours or on the two full rows.
    a.set(i, i, generator() % 2 ? size(16) : -size(16));
    if (i + 1 < chain) a.set(i, i + 1, size(2));
    a.set(i, chain, 1);
    // The second full row holds the index itself, so the two full rows are independent of each
    // other. Its first entry is an explicit zero.
    a.set(i, chain + 1, i);
  }
  Real s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
  s.perm.assign(n, 0);
  // At most 400 marks, as a place can be drawn twice. The right sides below are sized for 400,
  // enough for S in any case.
  for (int k = 0; k < 400; ++k) s.perm[generator() % chain] = 1;
  s.random_right_sides(400);
  const Road road("solver.too_many_wait");
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  // The way around has to be taken at least once. If the scales changed so that few columns wait,
  // this test would no longer cover it.
  EXPECT_GT(road.runs(), 0);
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// A membrane near a resonance: the factor of the symmetric type lacks a pivot, and few steps can't make up for it.
TEST(Entry, SolvesNearAResonanceWithFewSteps) {
  constexpr int64_t m = 3, n = m * m;
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i < n; ++i) {
    // The 3 by 3 grid with a zero diagonal has three eigenvalues at zero, and -8e-9 moves them
    // only that far away.
    a.set(i, i, -8e-9);
    if (i % m + 1 < m) a.set(i, i + 1, -1);
    if (i + m < n) a.set(i, i + m, -1);
  }
  // The limits of refinement from hardly any to 3. As the steps can't mend the missing pivot, a
  // better factor has to be found whatever the limit is.
  for (const int steps : {-1, 1, 3}) {
    Real s(a, {{OZR_SOLVER_REFINEMENT, steps}});
    s.right_side_for(a, [](int64_t) { return 1; });
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    // The right side belongs to ones. With a condition of a few times 1e8 about seven digits of x
    // can be expected, and 1e-6 allows for that.
    for (const double x : s.x) EXPECT_NEAR(x, 1, 1e-6) << steps;
  }
}

// The values are far from those of the analysis, so each solution needs a step, and many repay a better factor. But it
// must have all its pivots, which the second matrix leaves in doubt, and not too many values. Else the old one stays,
// and no other is made.
TEST(Entry, ManySolvesRepayABetterFactor) {
  // 60 unknowns with three random entries each, between 0.5 and 1.49. The seed is fixed, so both
  // calls have one pattern and differ only in the diagonal: 10 when analysed and 1e-8 when
  // factored.
  const auto network = [](double own) {
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(60)};
    std::minstd_rand generator(24);
    for (int64_t i = 0; i < a.n(); ++i) {
      a.rows[i][i] += own;
      for (int k = 0; k < 3; ++k) {
        const int64_t j = generator() % a.n();
        a.rows[i][j] += 0.5 + generator() % 100 / 100.0;
      }
    }
    return a;
  };
  const auto flow = [](double wind) {  // in space, where it has so many more values that its solves take longer
    constexpr int64_t side = 14;
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(side * side * side)};
    for (int64_t i = 0; i < a.n(); ++i) {
      // The three coordinates of point i in a cube with 14 points per edge. `next` is the distance
      // in i to a neighbour along direction d: 1, 14 or 196.
      const int64_t place[] = {i % side, i / side % side, i / side / side};
      a.rows[i][i] = 6;
      for (int64_t d = 0, next = 1; d < 3; ++d, next *= side) {
        // The wind along direction d depends on the place across it and fades at the walls, and it
        // enters the two neighbours with opposite signs, as in the flat case above.
        const double x = 2.0 * (place[(d + 1) % 3] + 1) / (side + 1) - 1, y = 2.0 * (place[d] + 1) / (side + 1) - 1;
        const double along = wind * x * (1 - y * y);
        if (place[d] > 0) a.rows[i][i - next] = -1 - along;
        if (place[d] < side - 1) a.rows[i][i + next] = -1 + along;
      }
    }
    return a;
  };
  // Each case is analysed with one set of values and factored with another. last_steps is what a
  // late solve needs: 0 if the better factor was taken, 1 if the old one stayed.
  const struct {
    SparseSystem<double> analysed, factored;
    int last_steps;
  } cases[] = {{eddy(12, 0), eddy(12, 1000), 0}, {network(10), network(1e-8), 1}, {flow(0), flow(1000), 1}};
  for (const auto& [analysed, factored, last_steps] : cases) {
    Real s(analysed, {{OZR_SOLVER_REFINEMENT, -1}});
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    s.give(factored);
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    s.random_right_sides(60);
    // Two solves of 60 right sides aren't enough to repay another factorization, and each still
    // needs its step of refinement.
    for (int k = 0; k < 2; ++k) ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], 1);
    const Road road("solver.climb");
    // Forty more solves have to bring the attempt about. Exactly one is counted in each case: a
    // factor that was turned down must not be made again at every later solve.
    for (int k = 0; k < 40; ++k) ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_EQ(s.params[OZR_SOLVER_STEPS_TAKEN], last_steps);
    EXPECT_EQ(road.runs(), 1);
    EXPECT_LT(factored.backward_error(s.b, s.x), 1e4);
  }
}

// So many right sides are multiplied in another way.
TEST(Entry, SolvesSixteenRightSidesInSinglePrecision) {
  const SparseSystem<float> a = grid_system<float>(OZR_SOLVER_REAL_GENERAL, {20, 20});
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(16);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// An equation without entries doesn't spoil the units of the others.
TEST(Entry, SolvesBesideAnEmptyEquationInSinglePrecision) {
  SparseSystem<float> a{OZR_SOLVER_REAL_GENERAL, {}};
  // Column 1 holds only zeros as well as row 1, all given explicitly, so the unknown x1 is free. b
  // is zero in row 1, so the system still has solutions.
  a.rows = {{{1, 0}, {3, 0.499030352f}, {5, 0.977074623f}},
            {{0, 0}, {1, 0}, {2, 0}, {5, 0}},
            {{1, 0}, {2, -0.639146209f}, {3, -0.320990413f}, {5, -0.954166055f}},
            {{2, 0.624892473f}, {4, 0.0278169531f}},
            {{0, 0.0296469796f}, {3, 0.656464994f}, {5, -0.331238925f}},
            {{1, 0}, {4, -0.995838225f}}};
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(1);
  s.b = {1, 0, 1, 0, 1, 0};
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// Nearly singular: free, but for rounding.
TEST(Entry, TriesWhetherComplexSolutionsHoldUp) {
  const double l = 22642161496611.629, m = 2294240126.9626408;
  const cdouble a01(-48937537789.395493, -191219857533.73721), a02(-1889560024240.5327, -22563178857448.723),
      a03(197052903242.81244, 11404816688.140205), a12(194636817795.93335, 32808926809.390106),
      a13(-348144362.5433526, 1093014152.4578958), a23(-27809721589.232544, 195413755670.47641);
  DirectSolver<int32_t, cdouble> s({OZR_SOLVER_COMPLEX_HERMITIAN,
                                    {{{0, l}, {1, a01}, {2, a02}, {3, a03}},
                                     {{1, m}, {2, a12}, {3, a13}},
                                     {{2, 22642161496606.922}, {3, a23}},
                                     {{3, 2294240122.2574496}}}});
  s.random_right_sides(1);
  s.b = {{1.5773025865413941, -0.38561815802581062},
         {-0.18121894572548133, 1.4107140471301736},
         {-0.28623621143493505, 0.78348702386427949},
         {-1.5124105949713302, -0.56675932359800296}};
  const int error = s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE);
  // Rounding decides whether this matrix counts as singular, so both answers are right. Other
  // errors aren't, though the solution and its checks run close to the limits.
  EXPECT_TRUE(error == 0 || error == OZR_SOLVER_POOR_SOLUTION) << error;
}

// The unmarked row alone is singular.
TEST(Entry, WholeSolutionsDontNeedASparseSchurComplement) {
  // The matrix exchanges its two unknowns. Without the marked row only a zero is left to divide
  // by, so there is no S.
  Real s({OZR_SOLVER_REAL_GENERAL, {{{0, 0}, {1, 1}}, {{0, 1}, {1, 0}}}},
         {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}, {OZR_SOLVER_EXPORT, OZR_SOLVER_EXPORT_SPARSE_SCHUR}});
  s.perm = {0, 1};
  s.random_right_sides(1);
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), OZR_SOLVER_POOR_SOLUTION);
  // The factorization has just reported a failure, but that was about S only. The whole matrix is
  // a good one, and the solve must give the two entries of b in exchange, without any rounding
  // error.
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_EQ(s.x, (std::vector{s.b[1], s.b[0]}));
}

// No eigenvalue of these grids is near zero, but pivots within their supernodes are.
TEST(Entry, StagesSolveWhatAWholeSolveDoes) {
  // Once in memory and once out of core, because the stages read the factor in different ways
  // then.
  for (const int out_of_core : {0, 1})
    for (const int64_t side : {4, 6, 10, 12}) {
      SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {side, side + 4}, false);
      for (int64_t i = 0; i < a.n(); ++i)
        for (auto& [j, value] : a.rows[i]) value = i == j ? 1 : -1;
      Real s(a, {{OZR_SOLVER_OUT_OF_CORE, out_of_core}});
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0) << side;
      // The stages go without the refinement of a whole solve, so they are allowed more: 1e5
      // roundings, which is about 2e-11.
      EXPECT_LT(a.backward_error(s.b, s.x), 1e5) << side;
    }
}

// The scales that suit this matrix are so uneven that a solution in its own units would lose a row.
TEST(Entry, StagesSolveFewRowsInVeryUnevenUnits) {
  SparseSystem<float> a{OZR_SOLVER_REAL_GENERAL, {}};
  a.rows = {{{1, -0x1p-14f}, {2, -0x1p-5f}}, {{0, -0x1p-8f}, {1, -8}}, {{0, 0x1p-25f}, {1, -0x1p-14f}, {2, 0x1p-5f}}};
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(1);
  // The solution is about 2730.7, -2.33 and -0.0013, so both the entries and the unknowns differ
  // by many powers of two.
  s.b = {3 * 0x1p-14f, 8, 3 * 0x1p-14f};
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// y'' = y with a condition at each end: only the second solution is large enough to show that the factor is poor, for
// some of these steps. Rounding decides for which.
TEST(Entry, StagesGoOnWithAnyFactor) {
  for (const int schur : {0, int{OZR_SOLVER_SCHUR_FACTORED}}) {
    int64_t climbs = 0;
    for (int64_t steps = 10; steps < 60; steps += 4) {
      // A value and its slope at each of steps + 1 points over a length of 8, over which the
      // growing solution gains a factor of about e^8 and the fading one loses it.
      const int64_t n = 2 * steps + 2;
      const double h = 8.0 / steps;
      SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(n)};
      // The first and the last row fix the value at either end. The rows between come in pairs,
      // for the two equations of each step.
      a.rows[0][0] = a.rows[n - 1][n - 2] = 1;
      for (int64_t i = 1; i < n - 1; i += 2) {
        // The trapezoidal rule: the change of y over a step is h / 2 times the sum of the slopes
        // at its ends, and the next row says the same of the slope and y.
        a.rows[i] = {{i - 1, -1}, {i, -h / 2}, {i + 1, 1}, {i + 2, -h / 2}};
        a.rows[i + 1] = {{i - 1, -h / 2}, {i, -1}, {i + 1, -h / 2}, {i + 2, 1}};
      }
      Real s(a, {{OZR_SOLVER_SCHUR, schur}});
      if (schur) s.perm.assign(n, 0), s.perm[n / 2] = 1;
      s.right_side_for(a, [](int64_t) { return 1; });
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      // The state between the stages, made with the first factor from a right side whose solution
      // is all ones.
      const std::vector<double> between = s.x;
      // Another right side for a whole solve in between. It can show that the factor is poor and
      // bring in a better one.
      for (int64_t i = 0; i < n; ++i) s.b[i] = std::sin(i);
      const Road road("solver.climb");
      ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
      climbs += road.runs();
      // The stages go on from the saved state. It belongs to the first factor, so the handle has
      // to finish with that one even if the solve has put another in place.
      s.b = between;
      ASSERT_EQ(s.run_stages({OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
      for (const double x : s.x) EXPECT_NEAR(x, 1, 1e-9) << steps << " steps";
    }
    // At least one number of steps must really have changed the factor between the stages, or the
    // test would pass without having tried it.
    EXPECT_GT(climbs, 0);
  }
}

// Each set of values needs an order of the rows that no earlier one did.
TEST(Entry, FactorsGeneralValuesUnlikeTheAnalysedOnes) {
  constexpr int64_t n = 600;
  const auto with_large = [](int64_t shift) {
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(n)};
    // Four entries per row, at the distances 0, 1, 97 and 211 from the diagonal. One of them is 3
    // and the others are 1e-14 at most, so only one order of the rows has good pivots.
    for (int64_t i = 0; i < n; ++i)
      for (const int64_t j : {0, 1, 97, 211}) a.rows[i][(i + j) % n] = j == shift ? 3 : 1e-14 * std::sin(i * n + j);
    return a;
  };
  Real s(with_large(0));
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // Each shift moves the large entries to another diagonal. The last one returns to what was
  // analysed first, and still needs a new order after the others.
  for (const int64_t shift : {1, 97, 211, 0}) {
    const SparseSystem<double> a = with_large(shift);
    s.give(a);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0) << shift;
    // Made after the factorization, so that it counts the solve only. One move to a better factor
    // is expected for each set of values: without it the pivots would be rounding errors.
    const Road road("solver.climb");
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << shift;
    EXPECT_EQ(road.runs(), 1) << shift;
    EXPECT_LT(a.backward_error(s.b, s.x), rounding) << shift;
  }
}

// The analysis knows only zeros, and finds no order of the rows.
TEST(Entry, ExportsPivotsThatAreThere) {
  for (const int out_of_core : {0, 1}) {
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
    a.rows.resize(30);
    // Three times a permutation that shifts by one, with explicit zeros on the diagonal. Good
    // pivots exist only if rows are exchanged.
    for (int64_t i = 0; i < a.n(); ++i) a.rows[i] = {{i, 0}, {(i + 1) % a.n(), 3}};
    Real s(a, {{OZR_SOLVER_EXPORT, OZR_SOLVER_EXPORT_DIAGONALS}, {OZR_SOLVER_OUT_OF_CORE, out_of_core}});
    // Takes the true values out and leaves as many zeros in their place for the analysis. They are
    // put back before the factorization.
    const auto values = std::exchange(s.values, std::vector<double>(s.values.size()));
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
    s.values = values;
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    const auto* const pivots = static_cast<double*>(s.handle[OZR_SOLVER_FIRST_EXPORT + 1]);
    // Whatever order was found, the only numbers other than zero are 3, so each pivot has to be
    // exactly that. A replaced pivot that later corrections make up for would show here.
    for (int64_t j = 0; j < a.n(); ++j) EXPECT_EQ(pivots[j], 3) << j;
  }
}

// A ring whose values are free but for a little, and marked rows that each hang on all of them.
TEST(Entry, GivesTheSchurComplementOfANearlySingularPart) {
  constexpr int64_t ring = 100, marked = 2;
  constexpr double bound = 1e-9, links[marked] = {1, 2};
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    SparseSystem<double> a{type, std::vector<std::map<int64_t, double>>(ring + marked)};
    for (int64_t i = 0; i < ring; ++i) {
      // The rows of the ring add up to 1e-9. A constant load is therefore answered by values of
      // 1e9, which the marked rows then collect.
      a.rows[i] = {{i, 2 + bound}, {(i + 1) % ring, -1}, {(i + ring - 1) % ring, -1}};
      for (int64_t k = 0; k < marked; ++k) a.rows[i][ring + k] = a.rows[ring + k][i] = links[k];
    }
    for (int64_t k = 0; k < marked; ++k) a.rows[ring + k][ring + k] = 3;
    Real s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm.assign(ring + marked, 0);
    std::fill(s.perm.end() - marked, s.perm.end(), 1);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    // The inverse of the ring turns ones into 1 / bound, so each entry of S is 3 on the diagonal
    // less links[i] * links[j] * 100 / 1e-9. The first one is about -1e11 and the one beside it
    // -2e11.
    for (int64_t i = 0; i < marked; ++i)
      for (int64_t j = 0; j < marked; ++j)
        EXPECT_NEAR(s.x[i * marked + j] / (3 * (i == j) - links[i] * links[j] * ring / bound), 1, 1e-5) << type;
    // The stages must also run through around such an S, without the diagonal stage because S was
    // only formed and not factored.
    EXPECT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_BACKWARD}), 0) << type;
  }
}

TYPED_TEST(Entry, SchurComplementsKeepTheirDigitsBehindLargeNumbers) {
  using T = typename TypeParam::Element;
  for (const int type : solver_types<T>()) {
    const SpringsInARow<T> springs(type);
    DirectSolver<typename TypeParam::Index, T> s(springs.a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm = {springs.marks.begin(), springs.marks.end()};
    // S has a single entry, which goes to x[0]. The right sides are made only to give x its size.
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    EXPECT_LT(springs.error_of_schur(s.x[0]), 1) << type;
    const bool has_signs = !springs.a.general() && type != OZR_SOLVER_COMPLEX_SYMMETRIC;
    // One row is marked and gets no pivot, hence n - 1. General and complex symmetric matrices
    // have no signs to count.
    EXPECT_EQ(s.params[OZR_SOLVER_POSITIVE], has_signs ? springs.a.n() - 1 : 0) << type;
  }
}

// A soft spring to the ground takes the digits of S, or those of the pivots before it.
TYPED_TEST(Entry, SchurComplementsKeepHalfOfTheirDigitsOnSoftGround) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  // A chain of springs: a soft one to the ground, a stiff one and a last one to the marked point.
  // In double precision `soft` is about 2.8e-14, so adding it to 3 keeps only a few of its bits,
  // but it is chosen to be exact.
  constexpr R eps = std::numeric_limits<R>::epsilon(), soft = 128 * eps, stiff = 3;
  // In single precision the softest takes all of them.
  const R softest = std::is_same_v<R, float> ? 2 * eps : soft;
  for (const auto& [ground, last] : {std::pair{soft, stiff}, {soft, soft / 4}, {softest, stiff}})
    for (const int type : solver_types<T>()) {
      SCOPED_TRACE(::testing::Message() << type << ' ' << ground << ' ' << last);
      // Both triangles are given, so that the general type gets the same matrix as the symmetric
      // ones.
      const SparseSystem<T> a{
          type,
          {{{0, stiff + ground}, {1, -stiff}}, {{0, -stiff}, {1, stiff + last}, {2, -last}}, {{1, -last}, {2, last}}}};
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
      s.perm = {0, 0, 1};
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      const T schur = s.x[0];
      // Springs in a row add up their inverses, so S is 1 / (1 / ground + 1 / stiff + 1 / last).
      // The terms are taken in double to keep this check free of the errors that it looks for.
      EXPECT_NEAR(std::real(schur) * (1 / double(ground) + 1 / double(stiff) + 1 / double(last)), 1, std::sqrt(eps));
      const std::vector<T> b = s.b;
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      s.b = s.x;
      // Solves for the marked unknown in the user's place: S is a single number, so dividing by it
      // is all there is between the two stages.
      s.b[2] /= schur;
      ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
      EXPECT_LT(a.backward_error(b, s.x), rounding);
    }
}

// A small pivot takes the marked row's own digits. S and refined solutions stay right, but stages can lose theirs.
TYPED_TEST(Entry, StagesAroundASchurComplementKeepHalfOfTheDigits) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  constexpr double eps = std::numeric_limits<R>::epsilon();
  for (const int type : solver_types<T>())
    for (const int schur : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED})
      for (double pivot = 0.1; pivot > eps; pivot /= 10) {
        SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(4)};
        if (a.definite()) continue;
        SCOPED_TRACE(::testing::Message() << type << ' ' << schur << ' ' << pivot);
        // The first pivot shrinks tenfold in each round, while the others stay. All three are
        // joined to the marked row only.
        const double diagonal[] = {pivot, 1.98468, -1.4641}, links[] = {-0.362546, 1.42497, -2.25295};
        double due = 0;
        for (int i = 0; i < 3; ++i) {
          a.set(i, i, R(diagonal[i]));
          a.rows[i][3] = a.rows[3][i] = R(links[i]);
          // What S should be, as each unknown takes its link squared over its pivot. With the
          // pivot 0.1 this is -1.314 - 1.023 + 3.467, about 1.13; with smaller ones the first term
          // outgrows the rest.
          due -= links[i] * links[i] / diagonal[i];
        }
        DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_SCHUR, schur}});
        s.perm = {0, 0, 0, 1};
        s.random_right_sides(1);
        ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
        const T complement = s.x[0];
        // S is asked to nearly all digits for every pivot, however much the stages below may lose.
        EXPECT_NEAR(std::real(complement) / due, 1, 100 * eps);

        const std::vector<T> b = s.b;
        int error = s.run(OZR_SOLVER_FORWARD);
        s.b = s.x;
        // If S was only formed, the user divides by it. If it was factored, the diagonal stage
        // does this, and its x becomes the b of the last stage.
        if (schur == OZR_SOLVER_SCHUR_ONLY) s.b[3] /= complement;
        else if (!error) error = s.run_stages({OZR_SOLVER_DIAGONAL}), s.b = s.x;
        if (!error) error = s.run(OZR_SOLVER_BACKWARD);
        // The stages may give up only where the pivot is below the square root of epsilon, 1.5e-8
        // in double precision. Above it they have to deliver half of the digits.
        if (error) EXPECT_TRUE(error == OZR_SOLVER_POOR_SOLUTION && pivot < std::sqrt(eps)) << error;
        else EXPECT_LT(a.backward_error(b, s.x), 1 / std::sqrt(eps));
        if (schur == OZR_SOLVER_SCHUR_ONLY) continue;
        // b was overwritten between the stages and has to be restored. A whole solve can refine,
        // so it must succeed for each pivot.
        s.b = b;
        EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        EXPECT_LT(a.backward_error(s.b, s.x), rounding);
      }
}

// Every entry of S is right, and yet its rounding takes all that x depends on.
TYPED_TEST(Entry, StagesAroundASchurComplementTellWhenItsRoundingTakesTheSolution) {
  using T = typename TypeParam::Element;
  const double half = std::sqrt(std::numeric_limits<real_t<T>>::epsilon());
  for (const int type : solver_types<T>())
    for (double small = 0.1; small > half / 100; small /= 10) {
      SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(3)};
      if (a.definite()) continue;
      SCOPED_TRACE(::testing::Message() << type << ' ' << small);
      // The second row fixes x0 = 1 by 2 x0 = 2, and the third then gives x2 = 1 / small. The
      // elimination divides by `small`, so S holds numbers like -4 / small beside which its own
      // `small` is lost.
      a.rows = {{{0, T(small)}, {1, 2}, {2, 1}}, {{0, 2}, {1, 0}}, {{0, 1}, {2, T(small)}}};
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
      s.perm = {0, 1, 1};
      s.random_right_sides(1);
      // S has four entries, one more than a solution has rows, so x has to be enlarged by hand.
      s.x.resize(4);  // more than the rows of a solution
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      const std::vector<T> schur(s.x.begin(), s.x.begin() + 4);
      s.b = {2, 2, 2};
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      // An elimination by hand on the 2 by 2 matrix S. In exact numbers the second pivot would be
      // `small`, the rest of -1 / small and 1 / small after they cancel.
      const T ratio = schur[2] / schur[0], pivot = schur[3] - ratio * schur[1];
      // Nothing is left of the second row, so there is no way to solve with S, and this round
      // ends.
      if (pivot == T(0)) continue;
      s.b = s.x;
      s.b[2] = (s.x[2] - ratio * s.x[1]) / pivot;
      s.b[1] = (s.x[1] - schur[1] * s.b[2]) / schur[0];
      const int error = s.run(OZR_SOLVER_BACKWARD);
      // To give up is accepted only for a small pivot. If the stage reports success, x2 * small
      // must be 1 within about 30 times the square root of epsilon.
      if (error) EXPECT_TRUE(error == OZR_SOLVER_POOR_SOLUTION && small < 0.05) << error;
      else EXPECT_LT(std::abs(s.x[2] * T(small) - T(1)), 30 * half);
    }
}

// Two nodes of a network that hardly has a ground are held by sources: S is huge in all places, and x depends on what
// is small beside it.
TEST(Entry, StagesAroundASchurComplementKeepWhatIsSmallBesideIt) {
  for (double ground = 1e-3; ground > 1e-12; ground /= 10)
    for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL})
      for (const int schur : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED}) {
        SCOPED_TRACE(::testing::Message() << ground << ' ' << type << ' ' << schur);
        // The last two rows hold x0 and x2 at given values, b[3] and b[4]. Only node 1 is free:
        // with these numbers it is (0.1 + 0.78 - 0.63) / 2 = 0.125, whatever the ground is.
        const std::vector<std::map<int64_t, double>> rows{{{0, 1.3 + ground}, {1, -1.3}, {3, 1}},
                                                          {{0, -1.3}, {1, 2}, {2, -0.7}},
                                                          {{1, -0.7}, {2, 0.7}, {4, 1}},
                                                          {{0, 1}},
                                                          {{2, 1}}};
        DirectSolver<int32_t, double> s({type, rows}, {{OZR_SOLVER_SCHUR, schur}});
        s.perm = {0, 0, 0, 1, 1};
        s.random_right_sides(1);
        ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
        // Taken as long double, so that solving with S by hand adds as little rounding as possible
        // to what S itself has lost.
        const std::vector<long double> of_s(s.x.begin(), s.x.begin() + 4);
        s.b = {0.3, 0.1, -0.2, 0.6, -0.9};
        const std::vector<double> b = s.b;
        ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
        s.b = s.x;
        if (schur == OZR_SOLVER_SCHUR_ONLY) {
          // The entries of S grow like 1 / ground and are nearly alike, so the determinant is a
          // small difference of large products.
          const long double determinant = of_s[0] * of_s[3] - of_s[1] * of_s[2];
          s.b[3] = (of_s[3] * s.x[3] - of_s[1] * s.x[4]) / determinant;
          s.b[4] = (of_s[0] * s.x[4] - of_s[2] * s.x[3]) / determinant;
        } else {
          ASSERT_EQ(s.run_stages({OZR_SOLVER_DIAGONAL}), 0);
          s.b = s.x;
        }
        if (const int error = s.run(OZR_SOLVER_BACKWARD)) {
          // Giving up is accepted only for grounds below 1e-7, where S has lost more than half of
          // its digits. In all other cases the next lines check each unknown.
          EXPECT_TRUE(error == OZR_SOLVER_POOR_SOLUTION && ground < 1e-7) << error;
          continue;
        }
        EXPECT_NEAR(s.x[0], b[3], 1e-6);
        EXPECT_NEAR(s.x[1], (b[1] + 1.3 * b[3] + 0.7 * b[4]) / 2, 1e-6);
        EXPECT_NEAR(s.x[2], b[4], 1e-6);
      }
}

// The first stage may have had another right side, operator or factor.
TEST(Entry, TheLastStageAroundASchurComplementTakesWhatItGets) {
  const double b[] = {1, 2, 3};  // the last one is what the marked unknown will be
  // What changes between the first and the last stage: the first entry of b, a factor on all
  // values, or the operator. The defaults change nothing.
  struct Change {
    double b0 = 1, factor = 1;
    int op = 0;
  };
  for (const Change& change : {Change{}, Change{.b0 = 7}, Change{.factor = 3}, Change{.op = OZR_SOLVER_TRANSPOSED}}) {
    SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL,
                           {{{0, 4}, {1, 1}, {2, 1}}, {{0, 2}, {1, 5}, {2, 3}}, {{0, 6}, {2, 9}}}};
    Real s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm = {0, 0, 1};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    s.b.assign(std::begin(b), std::end(b));
    // Run with the old state only to leave something behind in the handle. Its result is never
    // used.
    ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
    if (change.factor != 1) {
      for (double& value : s.values) value *= change.factor;
      // A new factorization of the scaled values. What the first stage kept belongs to the old
      // factor from here on and must not be used.
      ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
    }
    s.params[OZR_SOLVER_OPERATOR] = change.op;
    s.b[0] = change.b0;
    // The first two entries of b are right sides and the third is the marked unknown itself.
    // Without a change the stage solves 4 x0 + x1 = -2 and 2 x0 + 5 x1 = -7, which gives -1/6 and
    // -4/3.
    ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
    std::vector<double> product(3);
    a.for_each(change.op, [&](int64_t i, int64_t j, double value) { product[i] += change.factor * value * s.x[j]; });
    EXPECT_NEAR(product[0], change.b0, 1e-14);
    EXPECT_NEAR(product[1], b[1], 1e-14);
    // Compared without a tolerance: the marked unknown is handed through as it was given.
    EXPECT_EQ(s.x[2], b[2]);
  }
}

// Here x[0] is what the rounding of x[1] leaves of b[0]. Who solves with S may have coupled it with something small.
TEST(Entry, StagesAroundASchurComplementTellWhenARoundedRightSideTakesTheSolution) {
  const float small = 1e-8F, b[] = {0.59114146F, 0.3652634F};
  for (const int schur : {OZR_SOLVER_SCHUR_ONLY, OZR_SOLVER_SCHUR_FACTORED}) {
    // The first row says x1 = b0 + 1e-8 x0. So x0 is found from the difference of x1 and b0, which
    // is about 4e-9, while one unit of rounding in x1 is already 6e-8.
    DirectSolver<int32_t, float> s({OZR_SOLVER_REAL_SYMMETRIC, {{{0, -small}, {1, 1}}, {{0, 1}, {1, 5 * small}}}},
                                   {{OZR_SOLVER_SCHUR, schur}});
    s.perm = {0, 1};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    const float complement = s.x[0];
    s.b = {b[0], b[1]};
    if (schur == OZR_SOLVER_SCHUR_ONLY) {
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
      // This division rounds x1 to a float, and with it goes all that x0 depended on. The last
      // stage can't get it back and has to say so.
      s.b[1] = s.x[1] / complement;
      EXPECT_EQ(s.run(OZR_SOLVER_BACKWARD), OZR_SOLVER_POOR_SOLUTION);
      continue;
    }
    // If S was factored by the solver, it keeps what it needs between the stages. So the whole
    // solve and the three stages both have to find x0, which is nearly b[1].
    EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_NEAR(s.x[0], b[1], 1e-6);
    EXPECT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
    EXPECT_NEAR(s.x[0], b[1], 1e-6);
  }
}

// The first unknown is what two large terms leave, so the last digits of the marked one make a difference.
TEST(Entry, StagesAroundASchurComplementFindDigitsThatWereLostBetweenThem) {
  const std::vector<std::map<int64_t, float>> rows{{{0, 0.01635F}, {3, -2.559F}},
                                                   {{1, 1.207F}, {3, -0.3243F}},
                                                   {{0, 1.197F}, {2, -0.06645F}},
                                                   {{0, -1.126F}, {2, 6.863F}, {3, -0.02488F}}};
  DirectSolver<int32_t, float> s({OZR_SOLVER_REAL_GENERAL, rows}, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
  s.perm = {0, 0, 0, 1};
  s.random_right_sides(1);
  s.maxfct = 2;
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE), 0);
  // Both factors are made from the same values, the second one first, so that x holds the S of
  // factor 1 when it is read below.
  for (const int factor : {2, 1}) {
    s.mnum = factor;
    ASSERT_EQ(s.run(OZR_SOLVER_FACTOR), 0);
  }
  const float schur = s.x[0];
  for (const float load : {1, 3, 7}) {
    s.b = {load, 0, 0, 0};
    ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
    const float reduced = s.x[3];
    // Another right side goes through the first stage of the other factor. What was kept for
    // factor 1 must survive this, so each factor needs its own record.
    s.mnum = 2;  // whose stages are others
    s.b = {0, load, 0, 5};
    ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
    s.mnum = 1;
    s.b = {load, 0, 0, reduced / schur};
    ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
    // The third equation gives x2 = 1.197 / 0.06645 x0, and the last one x3.
    const double ratio = (-1.126F + 6.863F * (double{1.197F} / 0.06645F)) / 0.02488F;
    EXPECT_NEAR(s.x[0] * (0.01635F - 2.559F * ratio) / load, 1, 1e-4);
  }
}

// Here S itself is wrong by 2.2 units of rounding.
TEST(Entry, StagesAroundASchurComplementForgiveItsRoundingErrors) {
  const std::vector<std::map<int64_t, float>> rows{{{1, 0.449176282F}, {2, 0.890974522F}},
                                                   {{1, 24.1656342F}, {2, -0.917052746F}, {3, 0.319503069F}},
                                                   {{3, -0.383002311F}, {4, 0.318893403F}},
                                                   {{3, -0.686182499F}, {4, -104.231461F}},
                                                   {}};
  DirectSolver<int32_t, float> s({OZR_SOLVER_REAL_SYMMETRIC, rows}, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
  // Only the fourth unknown is marked. Its S is a single float, and the division by it further
  // down carries the error of S into x.
  s.perm = {0, 0, 0, 1, 0};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  const float schur = s.x[0];
  s.b = {0.58883214F, 0.323017359F, -0.434609443F, -0.0198480878F, -0.837011993F};
  ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
  s.b = s.x;
  s.b[3] /= schur;
  // The marked unknown doesn't fit the other equations to the last digit, because S doesn't. The
  // stage has to accept this as ordinary rounding and not report a poor solution.
  ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
  EXPECT_NEAR(s.x[4], -0.00207976, 1e-7);
}

// A network without a ground. S is nothing but a rounding error, and a solve with it gives anything. But with b = 0 the
// same x is right where S is a part of something larger.
TEST(Entry, StagesAroundASchurComplementTellWhenItWasSingular) {
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL})
    for (const double load : {1, 0}) {
      // The elimination gives the pivots 3 and 5 - 3 = 2, and for S then 2 - 4 / 2 = 0. All rows
      // add up to zero, so voltages are free by a constant.
      DirectSolver<int32_t, double> s({type, {{{0, 3}, {1, -3}}, {{0, -3}, {1, 5}, {2, -2}}, {{1, -2}, {2, 2}}}},
                                      {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
      s.perm = {0, 0, 1};
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
      s.b = {load, 0, 0};
      ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0) << type;
      // 1e18 stands for what a division by a rounding error could give. With b = 0 this constant
      // solves all equations; with a load of 1 the sum of the equations is violated, and the stage
      // has to notice.
      s.b = {load, 0, 1e18};
      EXPECT_EQ(s.run(OZR_SOLVER_BACKWARD), load ? OZR_SOLVER_POOR_SOLUTION : 0) << type;
      // x is checked in both cases, as the values found are handed out along with the verdict.
      // Near 1e18 doubles are 128 apart, so 1e4 is a tight bound.
      EXPECT_NEAR(s.x[0], 1e18, 1e4) << type;
    }
}

// A ring at its resonance. All pivots are good, but S is so large that its rows come out alike.
TEST(Entry, StagesAroundASchurComplementTellWhenItLostARow) {
  constexpr double off = 4e-9;
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    std::vector<std::map<int64_t, double>> rows(4);
    // A ring of four with 4e-9 on the diagonal. The first unknown is a good enough pivot by
    // itself, but it adds -2.5e8 to the entries between its two neighbours.
    for (int64_t i = 0; i < 4; ++i) rows[i] = {{i, off}, {(i + 1) % 4, -1}, {(i + 3) % 4, -1}};
    DirectSolver<int32_t, double> s({type, rows}, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm = {0, 1, 1, 1};
    s.random_right_sides(1);
    // S is 3 by 3 and needs nine places, while one solution has four. The first and the last row
    // of S differ by 4e-9 and by less than one rounding of 2.5e8, so they come out the same.
    s.x.resize(9);  // more than the rows of a solution
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    s.b = {1.2127023, 0.5853046, 1.2127024, 0.5853047};
    ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0) << type;
    // b takes the three marked unknowns, and the values are such as a solve with the damaged S
    // yields. The last stage only sees that they don't fit the equations.
    s.b = {s.x[0], 0, 1606172.3, -1.25};  // what LU gives
    EXPECT_EQ(s.run(OZR_SOLVER_BACKWARD), OZR_SOLVER_POOR_SOLUTION) << type;
  }
}

// More conditions than unknowns, and a network without a ground under a balanced source. The marked row doesn't meet
// the null space, so any factor gives the same S.
TYPED_TEST(Entry, ThereIsNoSchurComplementWhereTheOtherRowsAreSingular) {
  using T = typename TypeParam::Element;
  using Rows = std::vector<std::map<int64_t, T>>;
  // Without the marked row, the rows 1 and 2 have an entry in column 0 only. Two rows in one
  // column depend on each other, so this part is singular by its pattern.
  const Rows conditions{{{0, 3}, {1, 1.1}, {2, 0.7}, {3, 1}}, {{0, 1.1}}, {{0, 0.7}}, {{0, 1}}};
  // Here the first three rows add up to zero without the marked column. The marked row has 1 and
  // -1 on this part, so it doesn't see a constant that is added.
  const Rows network{{{0, 10}, {1, -3}, {2, -7}, {3, 1}},
                     {{0, -3}, {1, 8}, {2, -5}},
                     {{0, -7}, {1, -5}, {2, 12}, {3, -1}},
                     {{0, 1}, {2, -1}}};
  for (const int type : solver_types<T>())
    for (const Rows& rows : {conditions, network}) {
      const SparseSystem<T> a{type, rows};
      if (a.definite()) continue;
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
      s.perm = {0, 0, 0, 1};
      s.random_right_sides(1);
      // The error has to come from the factorization. S itself looks harmless and the same for any
      // factor, so there would be no later sign of it.
      EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), OZR_SOLVER_POOR_SOLUTION) << type << ' ' << rows[0].size();
    }
}

// Two rows that are nearly alike. No entry grows before S.
TEST(Entry, SchurComplementsAreExactBehindRowsThatAreNearlyAlike) {
  // p and q agree in their first seven digits, and the pivot that is left after one of them is
  // their difference, about 5.7e-4, times about 2.
  constexpr double p = 6391.6155472706023, q = 6391.6149747168702, link = 0.9;
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    DirectSolver<int32_t, double> s({type, {{{1, link}}, {{0, link}, {1, p}, {2, q}}, {{1, q}, {2, p}}}},
                                    {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm = {1, 0, 0};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    // S is -link^2 p / (p^2 - q^2), about -707. The difference of squares is written as (p - q)(p
    // + q), because p * p - q * q would lose digits in the check itself.
    EXPECT_NEAR(s.x[0] * (p - q) * (p + q) / (-link * link * p), 1, 1e-14) << type;
  }
}

TEST(Entry, SchurComplementsKeepTheirDigitsWhereTheirTermsCancel) {
  constexpr double small = 1.1e-12;
  for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
    // The marked row is joined to the last one only. Without it the matrix is [small 1; 1 1], and
    // the entry of its inverse that counts gives S = small / (1 - small).
    DirectSolver<int32_t, double> s({type, {{{2, 1}}, {{1, small}, {2, 1}}, {{0, 1}, {1, 1}, {2, 1}}}},
                                    {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
    s.perm = {1, 0, 0};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0) << type;
    // The whole of S is about 1.1e-12, what remains of terms near 1. Its relative error is asked
    // to be 1e-14, so these terms can't just be subtracted in double precision.
    EXPECT_NEAR(s.x[0] * (1 - small) / small, 1, 1e-14) << type;
  }
}

// Those of a nearly singular matrix, which the first correction leaves wrong by two percent.
TEST(Entry, SchurComplementsAreCorrectedUntilTheyAreRight) {
  const std::vector<std::map<int64_t, float>> rows{{{0, 8.4270127e-16F}, {3, -2.9498072F}},
                                                   {{1, 5.4493197e-14F}, {3, 37.533405F}, {4, 1.1668261e-05F}},
                                                   {{2, 8.5393982F}, {4, 52.378796F}},
                                                   {{3, -1377.2687F}},
                                                   {{4, -1.3310518e-10F}}};
  DirectSolver<int32_t, float> s({OZR_SOLVER_REAL_SYMMETRIC, rows}, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
  // The third unknown is marked, in the middle of the rows. The entries of the others range from
  // 1e-16 to 1e3 in single precision.
  s.perm = {0, 0, 1, 0, 0};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  EXPECT_NEAR(s.x[0], 12.38679, 1e-4);
}

// A poor solution is handed out, too, not what memory held before.
TEST(Entry, PoorStagesInSinglePrecisionGiveWhatTheyFound) {
  const float pivot = -3.9e-10F, link = 1.57F;
  // The second row is eliminated with its tiny pivot, so S is about 1.57^2 / 3.9e-10, or 6e9, and
  // the entry of S in the first row itself is lost beside it.
  DirectSolver<int32_t, float> s({OZR_SOLVER_REAL_SYMMETRIC, {{{0, 9.5e-10F}, {1, link}}, {{1, pivot}}}},
                                 {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
  s.perm = {1, 0};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  const float schur = s.x[0];
  s.b = {1, 0.5};
  EXPECT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
  const double left = 1 - link / pivot * 0.5;  // so large that nothing is left of the 1
  EXPECT_NEAR(s.x[0] / left, 1, 1e-5);
  // The marked unknown is then about 0.32, which is 0.5 / link. The other one depends on what
  // rounding leaves of 0.5 - link * x0, divided by 3.9e-10, so it can't be right.
  s.b[0] = s.x[0] / schur;
  EXPECT_EQ(s.run(OZR_SOLVER_BACKWARD), OZR_SOLVER_POOR_SOLUTION);
  // The verdict is poor, but x0 was known before the last stage and must still be in x.
  EXPECT_NEAR(s.x[0], 0.5 / link, 1e-5);
}

// Well-conditioned, but nearly singular without the marked row.
TEST(Entry, WholeSolutionsInSinglePrecisionAreRightAfterStages) {
  for (const float unit : {1.0F, 64.0F}) {
    const float small = -3e-9F;
    DirectSolver<int32_t, float> s(
        {OZR_SOLVER_REAL_SYMMETRIC,
         {{{2, small * unit}, {3, -unit}}, {{2, -1 / unit}, {3, 0.9F / unit}}, {{3, small / 10}}, {}}},
        {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
    s.perm = {0, 1, 0, 0};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    s.b = {unit, 0.1F / unit, 1, -0.9F};
    // Its result is ignored on purpose: without the marked row the matrix is nearly singular, and
    // the stage may say so. The whole solve after it must not be misled by what it left behind.
    s.run(OZR_SOLVER_FORWARD);
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0) << unit;
    // Times its unit each unknown is 0 or -1. The first row, for example, says that x3 is -1, but
    // for a term of 3e-9.
    const float solution[] = {0, -1, -1, -1}, units[] = {unit, 1 / unit, 1, 1};
    for (int i = 0; i < 4; ++i) EXPECT_NEAR(s.x[i] * units[i], solution[i], 1e-5) << unit << ' ' << i;
  }
}

// In the units that the solver works in, what the first entry of the last row of S loses is nothing beside the second.
TEST(Entry, SchurComplementsKeepTheirDigitsUnderVeryUnevenScales) {
  Real s({OZR_SOLVER_REAL_GENERAL,
          {{},
           {{1, 0.4}, {5, 0.8}},
           {{4, 1e-12}},
           {{6, 8e-14}},
           {{2, -1e-11}},
           {{1, -0.09}},
           {{0, 4}, {1, -3e-10}, {7, 1e-9}},
           {{8, 1e-13}},
           {{3, -7e-15}}}},
         {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}, {OZR_SOLVER_MATCHING, -1}});
  // The rows 0 and 5 are marked, so S has four entries and x[2] and x[3] are its second row.
  s.perm = {1, 0, 0, 0, 0, 1, 0, 0, 0};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  EXPECT_NEAR(s.x[2], 0, 1e-12);
  // Row 1 gives x1 = -2 x5, and the marked row 5 has -0.09 x1, so the entry is 0.18. Nothing joins
  // row 5 to the first marked unknown, hence the 0 before it.
  EXPECT_NEAR(s.x[3], 0.18, 1e-12);
}

// Without the marked row the matrix is so nearly singular that a plain correction has no digits.
TEST(Entry, StagesAreCorrectedWhereTheOtherRowsAreNearlySingular) {
  Real s({OZR_SOLVER_REAL_GENERAL,
          {{{2, -1}, {3, std::exp2(-8)}, {5, -std::exp2(-10)}, {7, -std::exp2(-9)}, {8, 0.015625}},
           {{0, 0.015625}, {2, 1}, {5, -std::exp2(-9)}, {6, 1}, {7, -std::exp2(-9)}},
           {{1, -0.5}, {2, 1}, {8, -std::exp2(-7)}},
           {{0, -std::exp2(-7)}, {2, 1}},
           {{1, 1}, {2, 1}, {3, std::exp2(-9)}, {7, -std::exp2(-9)}},
           {{4, 1}},
           {{8, -1}},
           {{3, 1}, {5, -1}, {7, -1}},
           {{0, 1}, {3, 0.25}, {5, -0.1875}, {7, -0.25}, {8, 1 + std::exp2(-40)}}}},
         {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}});
  // Row 6 is marked and holds only -x8. The unmarked part has to do without this row, which would
  // have fixed x8.
  s.perm = {0, 0, 0, 0, 0, 0, 1, 0, 0};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  const double schur = s.x[0];
  s.b = {0, 0, 0, 0, 0, 1, -3.7e-7, 0, 3.72e-7};
  ASSERT_EQ(s.run(OZR_SOLVER_FORWARD), 0);
  // Only the marked entry of b is replaced by the unknown. The others stay as the right sides of
  // their equations.
  s.b[6] = s.x[6] / schur;
  ASSERT_EQ(s.run(OZR_SOLVER_BACKWARD), 0);
  EXPECT_NEAR(s.x[8] / 3.7e-7, 1, 1e-9);  // what the marked equation says
}

// Without the marked row the matrix is nearly singular, so S and the whole solution come from factors of their own.
TEST(Entry, StagesKeepTheFactorOfTheSchurComplementAfterAWholeSolution) {
  // With this the 3 by 3 part without the marked row has the determinant -2^-46. With a plain 2 it
  // would be singular.
  const double nearly_two = 2 - std::exp2(-47);
  Real s({OZR_SOLVER_REAL_GENERAL,
          {{{0, 2}, {3, -2}},
           {{0, 1}, {1, -1}, {2, -2}, {3, 1}},
           {{0, 3}, {1, -1}, {2, -nearly_two}, {3, -2}},
           {{0, -1}, {3, -2}}}},
         {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
  s.perm = {0, 0, 0, 1};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  s.b = {1, 3, 1, 3};
  // The whole solve comes before the stages and may put a factor of the whole matrix in place. The
  // stages after it still have to use the one that belongs to S.
  ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
  // The first and the last equation alone give both values: 2 x0 - 2 x3 = 1 and -x0 - 2 x3 = 3, so
  // x0 = -2/3 and x3 = -7/6.
  EXPECT_NEAR(s.x[0], -2 / 3.0, 1e-12);
  EXPECT_NEAR(s.x[3], -7 / 6.0, 1e-12);
}

// The first row alone is nearly singular. The second one has nothing to do with it, however large it is.
TEST(Entry, StagesLoseNoEquationBesideALargeOne) {
  for (const double large : {1.0, 1e9}) {
    const double small = 1e-18;
    // The last row is empty because only the upper triangle is given; its entry is the 1 at the
    // end of the first row. Eliminating 1e-18 makes S about -1e18.
    Real s({OZR_SOLVER_REAL_SYMMETRIC, {{{0, small}, {2, 1}}, {{1, large}}, {}}},
           {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
    s.perm = {0, 0, 1};
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    // The solution is 3, 3 and 0.7. The marked equation gives x0 = 3 directly, but after the
    // elimination x0 comes from a difference divided by 1e-18. The 3 * small is lost beside 0.7 in
    // b, so only the last equation still tells x0.
    s.b = {3 * small + 0.7, 3 * large, 3};
    ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
    EXPECT_NEAR(s.x[0], 3, 1e-9);
    ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
    EXPECT_NEAR(s.x[0], 3, 1e-9);
  }
}

// Least squares with weights in many units: half of the digits of b can be right, and few of x.
TEST(Entry, StagesThatLoseTheSolutionSaySo) {
  constexpr int64_t unknowns = 8, n = 3 * unknowns;
  int solved = 0;
  for (int seed = 26; seed < 34; ++seed) {
    std::minstd_rand generator(seed);
    const auto random = [&] { return 2.0 * generator() / generator.max() - 1; };
    SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
    // Sixteen equations with weights from 1e-9 to 10 on the diagonal, for eight unknowns. Each
    // unknown gets two of them by i % 8, and a random one may be added or replace it.
    for (int64_t i = 0; i < 2 * unknowns; ++i) {
      a.set(i, i, std::pow(10, -4 + 5 * random()));
      a.set(i, 2 * unknowns + i % unknowns, std::pow(10, 2 * random()));
      a.set(i, 2 * unknowns + generator() % unknowns, random());
    }
    Real s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}});
    s.perm.assign(n, 0);
    for (int64_t k = 0; k < unknowns; ++k) s.perm[generator() % n] = 1;
    s.random_right_sides(n);
    // The factorization may refuse, as may the stages two lines below. Neither counts as a failure
    // of the test for a single seed.
    if (s.run(OZR_SOLVER_ANALYSE_FACTOR)) continue;
    s.right_side_for(a, [](int64_t) { return 1; });
    if (s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD})) continue;
    ++solved;
    // If no stage complained, x has to be right to 0.3%. This is the point of the test: losses are
    // allowed, but not in silence.
    for (const double x : s.x) EXPECT_NEAR(x, 1, 0.003) << seed;
  }
  // More than half of the eight seeds have to be solved, so that a solver can't pass by refusing
  // everything.
  EXPECT_GT(solved, 4);
}

// Unknowns whose own entries are small beside an equation over all of them. Under even scales they look like any
// others, but that equation would lose its digits.
TYPED_TEST(Entry, StagesKeepTheDigitsOfAnEquationOverSmallEntries) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  constexpr int64_t n = 12;
  for (const int type : solver_types<T>()) {
    SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(n)};
    if (a.definite()) continue;
    for (int64_t i = 0; i + 1 < n; ++i) {
      // Signs and sizes alternate, 1e-11 and -1.5e-11 in double precision, so that the matrix is
      // indefinite. Each unknown is joined to the last one only, by a number between 1 and 1.7.
      a.set(i, i, R(i % 2 ? 1 : -1.5) * (sizeof(R) == 4 ? R(1e-5) : R(1e-11)));
      a.rows[i][n - 1] = a.rows[n - 1][i] = R(1 + i / 16.0);
    }
    DirectSolver<typename TypeParam::Index, T> s(a);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    for (const int op : {0, 1, 2}) {
      s.params[OZR_SOLVER_OPERATOR] = op;
      s.random_right_sides(1);
      // The random vector is the solution, and b is made from it with the operator at hand. So the
      // equations are consistent to rounding.
      const std::vector<T> x = s.b;
      std::ranges::fill(s.b, T(0));
      a.for_each(op, [&](int64_t i, int64_t j, T value) { s.b[i] += value * x[j]; });
      const std::vector<T> b = s.b;
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0) << type;
      // One over the square root of epsilon, in units of epsilon, stands for half of the digits.
      EXPECT_LT(a.backward_error(b, s.x, op), 1 / std::sqrt(std::numeric_limits<R>::epsilon()))
          << "type " << type << ", operator " << op;
    }
  }
}

// Water that seeps through rock on a ring, one cell of which leaks. The currents in dense rock have hardly a part in
// the equations of the loose one, and can be lost there.
TYPED_TEST(Entry, StagesAndPartsSolveEachEquationOfAFlow) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  constexpr int64_t cells = 9;
  // `allowed` is about 5e-12 in double precision, between half and all of the digits. It is
  // relative to the terms of each single equation.
  const double widest = sizeof(R) == 4 ? 6 : 12, allowed = 3 * std::pow(std::numeric_limits<R>::epsilon(), 0.75);
  for (const int type : solver_types<T>())
    for (int shift = 0; shift < cells; ++shift) {
      SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(2 * cells)};
      if (a.definite()) continue;
      for (int64_t i = 0; i < cells; ++i) {
        // Resistances from 10^-12 to 10^12 in double precision, in an irregular order that the
        // shift changes. Each flow is joined to the pressures of its cell and of the next one.
        a.set(i, i, R(std::pow(10, widest * std::cos(2.0 * i * i + shift))));
        a.rows[i][cells + i] = a.rows[cells + i][i] = 1;
        a.rows[i][cells + (i + 1) % cells] = a.rows[cells + (i + 1) % cells][i] = -1;
      }
      // The leak is the only diagonal entry of a pressure. Without it all pressures would be free
      // by a constant.
      a.set(cells, cells, -2);
      SCOPED_TRACE(::testing::Message() << type << ' ' << shift);
      for (const int partial : std::initializer_list<int>{0, OZR_SOLVER_MARKED_X}) {
        DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_PARTIAL, partial}});
        // All unknowns are marked, so the partial solve has to give the whole solution and can be
        // checked by the same residuals as the stages.
        if (partial) s.perm.assign(a.n(), 1);
        s.right_side_for(a, [](int64_t) { return 1; });
        ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
        const std::vector<T> b = s.b;
        if (partial) ASSERT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
        else ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
        std::vector<T> left = b;
        std::vector<double> terms(a.n());
        a.for_each(0, [&](int64_t i, int64_t j, T value) {
          left[i] -= value * s.x[j];
          terms[i] += std::abs(value * s.x[j]);
        });
        // Equations of dense rock have terms many decades larger than those of loose rock, so each
        // row is compared with its own terms.
        for (int64_t i = 0; i < a.n(); ++i)
          EXPECT_LE(std::abs(left[i]), allowed * terms[i]) << partial << ", row " << i;
      }
    }
}

// As interior-point methods eliminate their variables, which are in any units.
TYPED_TEST(Entry, GivesTheSchurComplementAroundAnyDiagonal) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  constexpr int64_t variables = 12, marked = 4, n = variables + marked;
  const double widest = sizeof(R) == 4 ? 5 : 9;
  std::minstd_rand generator;
  const auto random = [&](double size) { return size * (2.0 * generator() / generator.max() - 1); };
  for (const int type : solver_types<T>())
    for (int i = 0; i < 16; ++i) {
      SparseSystem<T> a{type, std::vector<std::map<int64_t, T>>(n)};
      if (a.definite()) continue;
      double due[marked][marked] = {}, largest = 0;
      for (int64_t j = 0; j < variables; ++j) {
        // The diagonal entries cover 18 decades in double precision and 10 in single, with each
        // variable in a unit of its own.
        const R h = std::pow(10, random(widest));
        R links[marked];
        for (R& link : links) link = generator() % 2 ? random(1) : 0;
        a.set(j, j, h);
        for (int64_t k = 0; k < marked; ++k) {
          // Links of zero are left out of the pattern, so the rows have different lengths, and a
          // variable may have no link at all.
          if (links[k]) a.rows[j][variables + k] = a.rows[variables + k][j] = links[k];
          // The expected S, added up in double: each variable takes the product of its two links
          // over its diagonal entry. It starts from zero, and the -0.5 of the marked rows is added
          // after the loop.
          for (int64_t l = 0; l < marked; ++l) due[k][l] -= double{links[k]} * links[l] / h;
        }
      }
      for (int64_t k = 0; k < marked; ++k) a.set(variables + k, variables + k, R(-0.5)), due[k][k] -= 0.5;
      for (const auto& row : due)
        largest = std::max(largest, std::abs(*std::ranges::max_element(row, {}, [](double x) { return std::abs(x); })));
      SCOPED_TRACE(::testing::Message() << type << ' ' << i);
      // Rounds alternate between the two settings 1 and 2, which have to give the same S.
      DirectSolver<typename TypeParam::Index, T> s(a, {{OZR_SOLVER_SCHUR, 1 + i % 2}});
      s.perm.assign(n, 0);
      std::fill(s.perm.end() - marked, s.perm.end(), 1);
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
      // The error is compared with the largest entry of S, since smaller ones are what remains of
      // larger terms.
      for (int64_t k = 0; k < marked * marked; ++k)
        EXPECT_LE(std::abs(s.x[k] - T(due[k / marked][k % marked])), 100 * std::numeric_limits<R>::epsilon() * largest);
    }
}

// Springs between four points, and two conditions in units that are far smaller. Their forces can be lost without much
// harm to any equation.
TEST(Entry, KeepsSmallUnknownsWithoutMatching) {
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, std::vector<std::map<int64_t, double>>(6)};
  for (int64_t i = 0; i < 4; ++i) {
    // i ^ 1 and i ^ 2 are the two neighbours of i on a square. Each row adds up to 2e8, so the
    // springs alone are well fixed.
    a.rows[i] = {{i, 4e8}, {i ^ 1, -1e8}, {i ^ 2, -1e8}};
    // The two conditions have entries of about 1 beside 4e8, and nothing on their diagonal. After
    // the springs are eliminated their pivots are near 1e-9.
    a.rows[i][4] = a.rows[4][i] = i == 0 ? 1 : i == 3 ? 0 : -0.3;
    a.rows[i][5] = a.rows[5][i] = i == 2 ? 1 : i == 1 ? 0.5 : -0.3;
  }
  for (const int engine : {0, 2, 5}) {
    Real s(a, {{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_ENGINE, engine}});
    s.right_side_for(a, [](int64_t) { return 1; });
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    // All unknowns are 1 in the solution, the two forces too. Their part in the equations of the
    // springs is below 1e-8, so an error there would hardly show in a residual.
    for (const double x : s.x) EXPECT_NEAR(x, 1, 1e-4) << engine;
  }
}

// Chains of amplifiers, of which single precision loses the beginning or the end. Whatever is asked comes out as from
// double precision.
TEST(Entry, GivesInSinglePrecisionWhatOnlyDoublePrecisionFinds) {
  constexpr int solve = OZR_SOLVER_ANALYSE_FACTOR_SOLVE, factor = OZR_SOLVER_ANALYSE_FACTOR;
  // Each way is a set of parameters and the phases to run. Together they ask for solutions, parts
  // of them, exports, single stages and Schur complements.
  const struct {
    SolverParams params;
    std::vector<int> phases;
  } ways[] = {
      {{}, {solve}},
      {{{OZR_SOLVER_OPERATOR, OZR_SOLVER_TRANSPOSED}, {OZR_SOLVER_OUT_OF_CORE, 1}}, {solve}},
      {{{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_X}}, {solve}},
      {{{OZR_SOLVER_EXPORT, OZR_SOLVER_EXPORT_DIAGONALS}}, {solve}},
      {{}, {factor, OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}},
      {{{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}}, {factor}},
      {{{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_FACTORED}}, {factor, OZR_SOLVER_SOLVE}},
  };
  for (const auto& [params, phases] : ways) {
    constexpr int64_t links = 8;
    SparseSystem<float> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, float>>(2 * links)};
    for (int64_t i = 0; i < links; ++i) {
      // Each link passes on 5.5 times what it gets. Over the eight links this is 5.5^7, about
      // 1.5e5, and its square, 2e10, is far beyond the digits of a float.
      a.set(i, i, 0.8F);
      a.set(i, links + i, 1);
      if (i > 0) a.set(i, links + i - 1, -5.5F);
    }
    SparseSystem<double> exact{a.type, std::vector<std::map<int64_t, double>>(a.n())};
    // Converts the float values to double without a change, so both solvers have the same matrix
    // and not two roundings of one.
    for (int64_t i = 0; i < a.n(); ++i) exact.rows[i] = {a.rows[i].begin(), a.rows[i].end()};
    DirectSolver<int32_t, float> s(a, params);
    Real due(exact, params);
    s.random_right_sides(1);
    due.random_right_sides(1);
    std::ranges::copy(s.b, due.b.begin());
    s.perm.assign(a.n(), 0);
    s.perm[0] = s.perm[links] = 1;
    due.perm = s.perm;
    const Road road("solver.wider");
    for (const int phase : phases) {
      ASSERT_EQ(s.run(phase), 0) << phase;
      ASSERT_EQ(due.run(phase), 0) << phase;
      // Each stage takes what the one before gave. After the factorization b has to stay, as x
      // holds no solution then.
      if (phase != factor) s.b = s.x, due.b = due.x;
    }
    // The single precision solver must have gone over to wider numbers. Otherwise the agreement
    // below would be luck.
    EXPECT_GT(road.runs(), 0);
    double wrong = 0, size = 0;
    for (int64_t i = 0; i < a.n(); ++i) {
      if (std::isnan(due.x[i])) continue;  // not asked for
      wrong = std::max(wrong, std::abs(s.x[i] - due.x[i]));
      size = std::max(size, std::abs(due.x[i]));
    }
    EXPECT_LE(wrong, 1e-5 * size);
  }
}

// A voltage source on a circuit that hardly touches the ground: a pivot is small enough to be an error, and x would be
// 60 % off with a backward error of a few roundings.
TEST(Entry, TrustsNoDoubtfulPivotInSinglePrecision) {
  const float g = 0.0941963047F;
  SparseSystem<float> a{OZR_SOLVER_REAL_GENERAL, {}};
  // The third row says x0 = x1. The sum of the first two leaves (0.0942059606 - g) x1 = b0 + b1,
  // so 9.656e-6 x1 = 5.781e-6. The pivot is the difference of two floats that agree in four
  // digits, but no error.
  a.rows = {{{0, g}, {1, -g}, {2, 1}}, {{0, -g}, {1, 0.0942059606F}, {2, -1}}, {{0, 1}, {1, -1}}};
  DirectSolver<int32_t, float> s(a);
  s.random_right_sides(1);
  s.b = {-0.950940788F, 0.950946569F, 0};
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  EXPECT_NEAR(s.x[0], 0.598765, 1e-5);
  EXPECT_NEAR(s.x[1], 0.598765, 1e-5);
}

// A chain of rods, light and heavy ones. The forces on the light ones can be lost among the others.
TEST(Entry, SolvesEachEquationOfAChainWithoutMatching) {
  constexpr int64_t rods = 3;
  std::mt19937_64 generator(3);
  const auto any = [&] { return random_value<double>(generator); };
  for (int round = 0; round < 100; ++round) {
    SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(5 * rods)};
    for (int64_t i = 0; i < rods; ++i) {
      // Masses over ten decades and lengths over two. Each draw is a declaration of its own, so
      // their order is fixed.
      const double mass = std::pow(10, 5 * any()), length = std::pow(10, any()), angle = 3 * any();
      // Three coordinates for each rod, followed by the two forces of each joint, which start at
      // 9. The joint i connects rod i to the one before, and the first one to a fixed point.
      const int64_t x = 3 * i, y = x + 1, turn = x + 2, joint = 3 * rods + 2 * i;
      a.set(x, x, mass);
      a.set(y, y, mass);
      // The moment of inertia of a thin rod. The unknowns of one rod therefore differ in size by
      // the square of its length as well.
      a.set(turn, turn, mass * length * length / 12);
      a.set(x, joint, 1);
      a.set(y, joint + 1, 1);
      a.set(turn, joint, length * std::sin(angle));
      a.set(turn, joint + 1, -length * std::cos(angle));
      if (i == 0) continue;
      a.set(x - 3, joint, -1);
      a.set(y - 3, joint + 1, -1);
      for (const int64_t force : {joint, joint + 1}) a.set(turn - 3, force, length * any());
    }
    Real s(a, {{OZR_SOLVER_MATCHING, -1}});
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    for (int64_t i = 0; i < a.n(); ++i) {
      // b is among the terms here, so an equation whose unknowns all come out tiny is still
      // measured fairly.
      double left = s.b[i], terms = std::abs(left);
      for (const auto& [j, value] : a.rows[i]) left -= value * s.x[j], terms += std::abs(value * s.x[j]);
      EXPECT_LE(std::abs(left), 1e-10 * terms) << round << ", row " << i;
    }
  }
}

// Few short columns beside long ones, and chains of amplifiers. Partial pivoting solves each equation in the same
// precision.
TEST(Entry, SolvesEachEquationOfAugmentedSystemsInSinglePrecision) {
  std::mt19937_64 generator(7);
  const auto any = [&] { return random_value<double>(generator); };
  for (int round = 0; round < 100; ++round) {
    // Even rounds are small general matrices with 36 on the diagonal and couplings of at most
    // about 0.005. Odd ones are the symmetric chains of amplifiers with eight links.
    const bool chain = round % 2 != 0;
    const int64_t rows = chain ? 8 : 3, columns = chain ? 8 : 2;
    SparseSystem<float> a{chain ? OZR_SOLVER_REAL_SYMMETRIC : OZR_SOLVER_REAL_GENERAL,
                          std::vector<std::map<int64_t, float>>(rows + columns)};
    for (int64_t i = 0; i < rows; ++i) {
      a.set(i, i, chain ? 0.8F : 36.0F);
      for (int64_t j = 0; j < columns; ++j) {
        if (chain && j != i && j != i - 1) continue;
        const auto value = float(chain ? (j == i ? 1 : -5.5) : 0.005 * any());
        a.set(i, rows + j, value);
        if (!chain) a.set(rows + j, i, value);
      }
    }
    // The chains use the default matching and the others none, so that the weak columns of the
    // latter get no help from scales.
    DirectSolver<int32_t, float> s(a, {{OZR_SOLVER_MATCHING, chain ? 0 : -1}});
    s.random_right_sides(1);
    // The equations of the short columns have tiny entries. A random b would ask for huge
    // unknowns, so b is made from a vector of ordinary size.
    if (!chain) {
      const std::vector<float> x = s.b;
      std::ranges::fill(s.b, 0);
      a.for_each(0, [&](int64_t i, int64_t j, float value) { s.b[i] += value * x[j]; });
    }
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0) << round;
    // Residuals are added up in double, as in single precision the check would only measure its
    // own rounding.
    std::vector<double> left(s.b.begin(), s.b.end()), terms(a.n());
    a.for_each(0, [&](int64_t i, int64_t j, float value) {
      left[i] -= double(value) * s.x[j];
      terms[i] += std::abs(double(value) * s.x[j]);
    });
    for (int64_t i = 0; i < a.n(); ++i)
      EXPECT_LE(std::abs(left[i]), 1e-5 * (terms[i] + std::abs(s.b[i]))) << round << ", row " << i;
  }
}

// Most good pivots join a marked row and another one.
TEST(Entry, SolvesForMarkedRowsThatPairWithOthers) {
  constexpr int64_t n = 48;
  std::mt19937_64 generator(3);
  for (int round = 0; round < 20; ++round) {
    SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
    std::vector<double> unit(n);
    // Rounded exponents make the units exact powers of two.
    for (double& of_row : unit) of_row = std::exp2(std::round(20 * random_value<double>(generator)));
    // These pairs form two chains, 0-3-4-7-8 and so on and 1-2-5-6-9 and so on, with 24 unknowns
    // each. The diagonal is empty, so every pivot has to be a pair of neighbours in a chain.
    for (int64_t i = 0; i < n; i += 4)
      for (const auto& [j, k] : {std::pair{i, i + 3}, {i + 1, i + 2}, {i + 3, i + 4}, {i + 2, i + 5}})
        if (k < n) a.rows[j][k] = a.rows[k][j] = (1 + random_value<double>(generator) / 2) * unit[j] * unit[k];
    Real s(a, {{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_X}}), whole(a);
    s.perm.assign(n, 1);
    // A coin decides which unknowns are marked, so many pairs have one marked member and one that
    // isn't.
    for (int64_t i = 0; i < n; ++i) s.perm[i] = generator() % 2;
    s.random_right_sides(1);
    whole.random_right_sides(1);
    ASSERT_EQ(whole.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
    const double largest = std::abs(*std::ranges::max_element(whole.x, {}, [](double x) { return std::abs(x); }));
    for (int64_t i = 0; i < n; ++i)
      if (s.perm[i]) {
        EXPECT_NEAR(s.x[i], whole.x[i], 1e-10 * largest) << round << ' ' << i;
      }
  }
}

// No solution of an ill-conditioned matrix is known to so many digits, but its equations can be solved.
TEST(Entry, IteratesUpToWhatRoundingAllows) {
  constexpr int64_t n = 30;
  SparseSystem<double> a{OZR_SOLVER_REAL_SYMMETRIC, std::vector<std::map<int64_t, double>>(n)};
  for (int64_t i = 0; i < n; ++i) {
    // The smallest eigenvalue is 1e-8 and the largest about 4. With a condition of 4e8 the
    // solution can't have ten digits in double precision, which is what the parameter asks for.
    a.rows[i][i] = 2 + 1e-8;
    a.rows[i][(i + 1) % n] = a.rows[(i + 1) % n][i] = -1;
  }
  Real s(a, {{OZR_SOLVER_ITERATE, 10}});
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  // The test's matrix and the solver's values are both multiplied by 1.25, so the factor is off by
  // a plain factor and the iteration has something to do.
  for (auto& row : a.rows)
    for (auto& [j, value] : row) value *= 1.25;
  for (double& value : s.values) value *= 1.25;
  EXPECT_EQ(s.run(OZR_SOLVER_SOLVE), 0);
  EXPECT_LT(a.backward_error(s.b, s.x), rounding);
}

// Fills everything that a partial solve has no business with by NaN. If it read such an entry of
// b, or left a wanted entry of x unwritten, a NaN would come through.
TEST(Entry, PartialSolvesHeedOnlyTheRowsThatTheyUse) {
  for (const int type : solver_types<double>())
    for (const int mode : {OZR_SOLVER_MARKED_B_AND_X, OZR_SOLVER_MARKED_B, OZR_SOLVER_MARKED_X}) {
      SCOPED_TRACE(::testing::Message() << "type " << type << ", mode " << mode);
      const SparseSystem<double> a = grid_system<double>(type, {4, 3});
      Real s(a, {{OZR_SOLVER_PARTIAL, mode}});
      s.perm.assign(a.n(), 0);
      s.perm[7] = 1;
      s.random_right_sides(2);
      // Each column of b has 12 rows, and only row 7 is marked. In the third mode all of b counts,
      // so nothing is spoiled there.
      for (size_t k = 0; k < s.b.size(); ++k)
        if (mode != OZR_SOLVER_MARKED_X && k % a.n() != 7) s.b[k] = NAN;
      s.x.assign(s.b.size(), NAN);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      const std::vector<double> whole = s.x;
      s.x.assign(s.b.size(), NAN);
      ASSERT_EQ(s.run_stages({OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD}), 0);
      // The marked row in the first and the second column, compared between a solve in one go and
      // one in three stages.
      for (const int64_t k : {int64_t{7}, 7 + a.n()}) EXPECT_NEAR(s.x[k] / whole[k], 1, 1e-12);

      for (double& value : s.values) value *= 1e-200;
      for (double& value : s.b) value *= 1e200;
      // The values shrink by 1e-200 and b grows by 1e200, so x would be near 1e400. The NaN
      // entries stay what they are and still may not matter.
      EXPECT_EQ(s.run(OZR_SOLVER_FACTOR_SOLVE), OZR_SOLVER_POOR_SOLUTION);  // x is infinite
      // The only entry that all three modes use is NaN now, so the input has to be refused.
      s.b[7] = NAN;
      EXPECT_EQ(s.run(OZR_SOLVER_FORWARD), OZR_SOLVER_BAD_INPUT);
    }
}

TEST(Entry, PartialSolvesTakeComplexNumbersWhoseAbsoluteValueOverflows) {
  DirectSolver<int32_t, cdouble> s({OZR_SOLVER_COMPLEX_GENERAL, {{{0, 0.25}}, {{1, 0.25}}}},
                                   {{OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_B_AND_X}});
  s.perm = {1, 0};
  s.random_right_sides(1);
  s.b = {{3.5e307, 3.5e307}, 0};
  EXPECT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // Divided by 0.25, both parts are 1.4e308 and fit into a double, but the absolute value would be
  // about 1.98e308 and doesn't. A test for infinity by std::abs would refuse a good solution.
  EXPECT_EQ(s.x[0], cdouble(1.4e308, 1.4e308));
}

// The equation of the small entries is lost beside the others if its pivot is replaced.
TEST(Entry, SolvesSmallEquationsForMarkedRightSides) {
  SparseSystem<double> a{OZR_SOLVER_REAL_GENERAL, {}};
  a.rows = {
      {{0, 1e6}, {1, -2.7e8}, {2, 2.5e11}}, {{0, -4e-8}, {1, 1e-4}, {2, 4.5e-3}}, {{0, 0.06}, {1, 9.3}, {2, 2.4e5}}};
  // Only the last row of b is marked, so the solver takes the others as zero, whatever they hold.
  Real s(a, {{OZR_SOLVER_MATCHING, -1}, {OZR_SOLVER_PARTIAL, OZR_SOLVER_MARKED_B}});
  s.perm = {0, 0, 1};
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
  // The residuals below need the b that was really solved, with zeros in the rows that aren't
  // marked.
  s.b[0] = s.b[1] = 0;
  for (const auto& row : a.rows) {
    // The index of the row comes from its address, as the loop runs over the rows themselves. Each
    // equation is measured by its own terms, also the second one, whose entries are 1e-8 to 1e-3.
    double left = -s.b[&row - a.rows.data()], size = 0;
    for (const auto& [j, value] : row) left += value * s.x[j], size += std::abs(value * s.x[j]);
    EXPECT_LT(std::abs(left), 1e-10 * size);
  }
}

// Small pivots that come first take more digits from the marked row than from the others.
TEST(Entry, SchurComplementsAreRightWithoutAMatching) {
  SparseSystem<float> a = grid_system<float>(OZR_SOLVER_REAL_SYMMETRIC, {5, 5}, false);
  // Diagonal entries are a thousandth of the others at most, so without a matching the first
  // pivots are small and the entries after them grow.
  for (int64_t i = 0; i < a.n(); ++i)
    for (auto& [j, value] : a.rows[i]) value = std::sin(310.0 + 7 * i + 13 * j) / (i == j ? 1000 : 1);
  DirectSolver<int32_t, float> s(a, {{OZR_SOLVER_SCHUR, OZR_SOLVER_SCHUR_ONLY}, {OZR_SOLVER_MATCHING, -1}});
  s.perm.assign(a.n(), 0);
  s.perm.back() = 1;
  s.random_right_sides(1);
  ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
  EXPECT_NEAR(s.x[0], -1.73107, 0.01);
}

TEST(Entry, RefusesBadInputAndStaysUsable) {
  const SparseSystem<double> a = grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {4, 3});
  // Returns a function that sets the given parameters. It holds them by value, as it is called
  // long after the braces in the table are gone.
  const auto set = [](SolverParams params) {
    return [=](Real& s) {
      for (const auto& [entry, value] : params) s.params[entry] = value;
    };
  };
  // Each case spoils one thing in a handle that has just been factored, names the phase to run,
  // and the code that must come back. Phases are plain numbers here, so that one that doesn't
  // exist can be asked for as well.
  const struct {
    const char* what;
    int phase;
    std::function<void(Real&)> spoil;
    int error = OZR_SOLVER_BAD_INPUT;
  } cases[] = {
      {"phase", 21, set({})},
      {"type", 11, [](Real& s) { s.type = 5; }},
      {"order", 11, [](Real& s) { s.n = -1; }},
      {"base", 11, set({{OZR_SOLVER_ZERO_BASED, 1}})},
      {"falling pointers", 11, [](Real& s) { s.ia[2] = 1; }},
      {"column too large", 11, [](Real& s) { s.ja[1] = 13; }},
      {"lower triangle", 11, [](Real& s) { s.ja.back() = 1; }},
      {"no values", 11, [](Real& s) { s.values = std::vector<double>(); }},
      {"NaN", 11, [](Real& s) { s.values[3] = NAN; }},
      {"engine", 11, set({{OZR_SOLVER_ENGINE, 6}})},
      {"no mark", 11, set({{OZR_SOLVER_PARTIAL, 1}})},
      {"no permutation", 11, set({{OZR_SOLVER_ORDER, OZR_SOLVER_ORDER_GIVEN}})},
      {"infinite value", 22, [](Real& s) { s.values[3] = INFINITY; }},
      {"another pattern", 22, [](Real& s) { std::swap(s.ja[0], s.ja[1]); }},
      {"another order", 22, [](Real& s) { s.n = 11; }},
      {"another type", 33, [](Real& s) { s.type = OZR_SOLVER_REAL_DEFINITE; }},
      {"factor beyond the analysis", 22, [](Real& s) { s.maxfct = s.mnum = 3; }},
      {"operator", 33, set({{OZR_SOLVER_OPERATOR, 3}})},
      {"right sides", 33, [](Real& s) { s.nrhs = -1; }},
      {"no x", 33, [](Real& s) { s.x = std::vector<double>(); }},
      {"NaN in b", 33, [](Real& s) { s.b[5] = NAN; }},
      {"not factored", 33, [](Real& s) { s.mnum = 2; }, OZR_SOLVER_NOT_READY},
      {"released", 22, [](Real& s) { s.run(OZR_SOLVER_RELEASE); }, OZR_SOLVER_NOT_READY},
      {"Schur and solve", 13, set({{OZR_SOLVER_SCHUR, 2}}), OZR_SOLVER_NOT_OFFERED},
      {"not by this engine", 11, set({{OZR_SOLVER_ENGINE, 2}, {OZR_SOLVER_SCHUR, 1}}), OZR_SOLVER_NOT_OFFERED},
      {"not definite", 13, [](Real& s) { s.type = OZR_SOLVER_REAL_DEFINITE; }, OZR_SOLVER_NOT_DEFINITE},
      {"singular", 23, [](Real& s) { std::ranges::fill(s.values, 0); }, OZR_SOLVER_POOR_SOLUTION},
      {"nothing to solve", 33, [](Real& s) { s.nrhs = 0; }, 0},
      {"no rows", 13, [](Real& s) { s.n = 0; }, 0},
  };
  // Every case starts with a good handle, is spoiled, run and then repaired. The repair shows that
  // a refusal leaves the handle in order.
  for (const auto& c : cases) {
    Real s(a);
    // Room for two factors of which only the first is made. So mnum = 2 is a valid number without
    // a factor, while 3 lies beyond the analysis.
    s.maxfct = 2;
    // Twos are neither marks nor a permutation. The cases that need one of these fail for this
    // reason, and the others ignore perm.
    s.perm.assign(a.n(), 2);
    s.random_right_sides(1);
    ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR), 0);
    c.spoil(s);
    // Messages are switched on after the spoiling, just for the call under test, and caught to see
    // whether they give a reason.
    s.msglvl = 1;
    ::testing::internal::CaptureStdout();
    EXPECT_EQ(s.run(c.phase), c.error) << c.what;
    const std::string said = ::testing::internal::GetCapturedStdout();
    // Each kind of error has to be explained by some words of its own. For the other codes, and
    // for success, the text is empty and is found in any output.
    const char* const reason = c.error == OZR_SOLVER_BAD_INPUT       ? "Quorbex: "
                               : c.error == OZR_SOLVER_NOT_DEFINITE  ? "isn't definite"
                               : c.error == OZR_SOLVER_POOR_SOLUTION ? "singular"
                                                                     : "";
    EXPECT_NE(said.find(reason), std::string::npos) << c.what << " isn't explained";

    // Undoes whatever the case has changed: parameters, the number of the factor, the matrix with
    // its size and type, and the right side.
    s.params = {};
    s.mnum = 1;
    s.msglvl = 0;
    s.give(a);
    s.random_right_sides(1);
    // After a failed factorization or solve the analysis has to be usable still, so only the
    // values are factored again. If the phase began with an analysis, or the handle was released,
    // everything starts anew.
    ASSERT_EQ(s.run(c.phase > 13 && s.handle[0] ? OZR_SOLVER_FACTOR_SOLVE : OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0)
        << c.what;
    EXPECT_LT(a.backward_error(s.b, s.x), rounding) << c.what;
  }
}

TEST(Entry, RefusesAHandleThatWasNotZeroed) {
  Real s(grid_system<double>(OZR_SOLVER_REAL_SYMMETRIC, {4, 3}));
  s.random_right_sides(1);
  for (const int phase : {OZR_SOLVER_ANALYSE_FACTOR_SOLVE, OZR_SOLVER_SOLVE, OZR_SOLVER_RELEASE}) {
    // Fills the handle with the address of something that isn't a solver, as an uninitialised one
    // could hold. Each phase has to refuse it without following the pointer, releasing included.
    std::fill_n(s.handle, OZR_SOLVER_WORDS, &s);
    EXPECT_EQ(s.run(phase), OZR_SOLVER_BAD_INPUT) << phase;
  }
  // Set back to zero before s is destroyed, so that nothing takes these words for a handle
  // afterwards.
  std::fill_n(s.handle, OZR_SOLVER_WORDS, nullptr);
}

TEST(Entry, HandlesWorkSideBySide) {
  // A vector of std::jthread joins all of its threads when it goes out of scope, so the test waits
  // for every user.
  std::vector<std::jthread> users;
  // Four handles at once, two of them of the same type. They share no object of this test, so what
  // they could disturb each other through is only state inside the solver.
  for (const int type : {2, -2, 11, 2})
    users.emplace_back([type] {
      // Each user asks for two threads of its own, so the solvers also run in parallel inside,
      // while others do the same.
      const Threads threads(2);
      const SparseSystem<double> a = grid_system<double>(type, {14, 14, 12});
      Real s(a);
      s.random_right_sides(1);
      ASSERT_EQ(s.run(OZR_SOLVER_ANALYSE_FACTOR_SOLVE), 0);
      EXPECT_LT(a.backward_error(s.b, s.x), rounding);
    });
}

}  // namespace
}  // namespace ozr::test
