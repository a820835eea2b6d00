// ev, gv and svd by both roads.
#include "sparse_eigen/problems.h"

namespace ozr::test {
namespace {

// Descriptor, base and block size. The matrices that take these forms have orders divisible by 2
// or 3 where the blocks need it, such as 72, 66 by 48 and 54.
constexpr Form forms[] = {{general, 0, 1}, {lower, 1, 1}, {upper, 0, 3}, {general, 1, 2}, {lower, 1, 3}};

// The fixture holds one thread for the whole test and names the solver for the element and index
// type of the build. The tests that use it run once for each real build.
template <class B>
class Roads : public testing::Test {
 protected:
  using S = Solver<typename B::Element, typename B::Index>;
  const Threads alone{1};

  // The ends take turns with the forms.
  void expect_solved_in_all_forms(Problem problem) {
    // Starts at 1 for 4-byte and at 2 for 8-byte indexes. The first form is thus solved for the
    // largest values in one build and for the smallest in the other, and so on alternately, which
    // covers both ends without doubling the work.
    int turn = sizeof(typename B::Index) / 4;
    for (const Form& form : forms) {
      SCOPED_TRACE(&form - forms);
      // The problem came by value, so changing its form doesn't touch the caller's.
      problem.form = form;
      for (const int method : methods) S(problem, method).expect_solved(turn % 2 ? "L" : "S", 7);
      ++turn;
    }
  }
};
TYPED_TEST_SUITE(Roads, RealBuilds);

TYPED_TEST(Roads, Standard) { this->expect_solved_in_all_forms({ramp(72, 72, -3, 5)}); }

TYPED_TEST(Roads, Pencil) { this->expect_solved_in_all_forms({ramp(72, 72, -3, 5), ramp(72, 72, 2, 1, 0.1)}); }

TYPED_TEST(Roads, SingularValues) {
  // Tall, wide and square, with a form whose block size divides both sides.
  for (const auto& [rows, columns, form] : {std::tuple{66, 48, forms[0]}, {48, 66, forms[3]}, {54, 54, forms[4]}})
    for (const char* side : {"L", "R"})
      for (const int method : methods) {
        SCOPED_TRACE(testing::Message() << rows << " x " << columns << ", side " << side);
        typename TestFixture::S solver({ramp(rows, columns, 1, 2), {}, side, form}, method);
        solver.expect_solved("L", 6);
        // Where the squared operator has the larger order, zeros are certain: order 66 against a
        // rank of at most 48 leaves 18 of them. A residual relative to 0 can't become small, so
        // the contour road is asked for absolute ones.
        solver.pm[OZR_EIGEN_ABSOLUTE] = method == OZR_EIGEN_CONTOUR && solver.n > std::min(rows, columns);  // zeros
        solver.expect_solved("S", 6);
      }
}

TYPED_TEST(Roads, SmallSpaces) {
  // k0 also takes the full order and five more than that, so the solvers must cope with a request
  // for more pairs than there are.
  for (const int n : {1, 2, 3, 12, 30})
    for (const int method : methods)
      for (const int k0 : {1, n, n + 5}) {
        // A single row has only one eigenvalue. FailuresWriteNothing shows that the contour road
        // gives an error where there is just one distinct value.
        if (n == 1 && method == OZR_EIGEN_CONTOUR) continue;
        SCOPED_TRACE(n);
        const Matrix a = ramp(n, n, 1, 4);
        for (const Problem& p : {Problem{a}, {a, ramp(n, n, 2, 1)}, {a, {}, "R"}})
          typename TestFixture::S(p, method).expect_solved("L", k0);
      }
}

TYPED_TEST(Roads, ScaleDoesNotMatter) {
  // With entries near 1e-12, a tolerance that ignored the scale would accept almost anything. Used
  // as B, the same matrix makes the eigenvalues huge instead.
  const Matrix a = ramp(60, 60, 1e-12, 3e-12), b = ramp(60, 60, 2, 1);
  for (const int method : methods)
    for (const Problem& p : {Problem{a}, {a, b}, {b, a}, {a, {}, "L"}})
      for (const int true_residuals : {0, 1}) {
        typename TestFixture::S solver(p, method);
        solver.pm[OZR_EIGEN_TRUE_RESIDUALS] = true_residuals;
        solver.expect_solved("S", 5);
      }
}

// Their squares and quotients leave the range of the type.
TYPED_TEST(Roads, ExtremeNumbers) {
  // The square of 1e-30 is below the range of single precision, and that of 1e-200 below the range
  // of double precision. The reciprocals leave it at the upper end.
  const double tiny = sizeof(typename TypeParam::Element) == 4 ? 1e-30 : 1e-200;
  const Matrix a = ramp(60, 60, 1, 3), b = ramp(60, 60, 2, 1);
  const auto times = [](double factor, Matrix m) {
    for (double& entry : m.data) entry *= factor;
    return m;
  };
  for (const int method : methods)
    for (const double factor : {tiny, 1 / tiny}) {
      // Each case pairs an ordinary problem with a scaled one and the ratio of their results. A
      // factor on A multiplies the eigenvalues, one on B divides them. Singular values take the
      // factor itself and not its square.
      const std::tuple<Problem, Problem, double> cases[] = {
          {{a, b, nullptr, {lower}}, {times(factor, a), b, nullptr, {lower}}, factor},
          {{a, b}, {a, times(factor, b)}, 1 / factor},
          {{a, {}, "R"}, {times(factor, a), {}, "R"}, factor},
          {{a, {}, "L", {upper, 0, 3}}, {times(factor, a), {}, "L", {upper, 0, 3}}, factor}};
      int number = 0;
      for (const auto& [plain, extreme, ratio] : cases) {
        SCOPED_TRACE(testing::Message() << "method " << method << ", factor " << factor << ", case " << number++);
        typename TestFixture::S expected(plain, method), solver(extreme, method);
        ASSERT_EQ(expected.run("L", 5), OZR_SPARSE_SUCCESS);
        ASSERT_EQ(solver.run("L", 5), OZR_SPARSE_SUCCESS);
        ASSERT_EQ(solver.k, expected.k);
        // The quotient is compared with 1, because an absolute difference between numbers near
        // 1e-200 would pass whatever they were.
        for (int j = 0; j < solver.k; ++j) EXPECT_NEAR(solver.e[j] / ratio / expected.e[j], 1, solver.accuracy());
      }
    }
}

using Double = Solver<double, int32_t>;

TEST(KrylovSchur, GoesOnAfterABreakdown) {
  // The values 1 and 2 take turns, 25 times each. Steps from one start vector span at most two
  // dimensions here, yet five pairs are wanted, so the solver must go on with a new direction. The
  // identity and the zero matrix end after a single step.
  const Matrix two_values = diagonal(50, [](int64_t i) { return 1.0 + i % 2; });
  for (const Problem& p : {Problem{identity(50)}, {Matrix(50, 50)}, {two_values}, {two_values, two_values}}) {
    const Road breakdowns("eigen.breakdown");
    Double(p, OZR_EIGEN_KRYLOV_SCHUR).expect_solved("L", 5);
    // Makes sure that the breakdown was really met, and not avoided by some other road.
    EXPECT_GT(breakdowns.runs(), 0);
  }
}

TEST(KrylovSchur, StoredZeros) {
  for (const Problem& p : {Problem{identity(60)}, {identity(60), identity(60)}}) {
    Double solver(p, OZR_EIGEN_KRYLOV_SCHUR);
    // The zeros are written into the stored entries, so the pattern still claims a full diagonal.
    // In the pencil only A is changed, and B stays the identity.
    std::fill(solver.a.rows.values.begin(), solver.a.rows.values.end(), 0);
    ASSERT_EQ(solver.run("L", 3), OZR_SPARSE_SUCCESS);
    EXPECT_EQ(solver.e, std::vector<double>(3));
  }
}

TEST(KrylovSchur, RaisesABasisThatIsTooSmall) {
  Double solver({diagonal(80, [](int64_t i) { return std::pow(1.3, i - 80); })}, OZR_EIGEN_KRYLOV_SCHUR);
  // 1 and 4 leave no room for steps beyond the four wanted pairs, and 500 is more than the 80 rows
  // allow.
  for (const int basis : {1, 4, 500}) {
    solver.pm[OZR_EIGEN_BASIS] = basis;
    solver.expect_solved("L", 4);
  }
}

// The smallest values lie close together beside the largest one, which takes a basis that grows.
TEST(KrylovSchur, GrowsABasisThatWasTooSmall) {
  // The values fall from 1 to about 5e-20, so the wanted ones are tiny beside the largest. The
  // basis of 5 can't even hold the 11 pairs.
  Double solver({diagonal(200, [](int64_t i) { return std::pow(0.8, i); })}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_BASIS] = 5;
  const Road steps("eigen.step");
  solver.expect_solved("S", 11);
  // A right result isn't enough: without growth of the basis the steps would go on far longer.
  EXPECT_LT(steps.runs(), 2000);
}

TEST(KrylovSchur, RestartsInASmallSpace) {
  Double solver({diagonal(7, [](int64_t i) { return 1.0 + i; })}, OZR_EIGEN_KRYLOV_SCHUR);
  // Three vectors can't span the seven dimensions, so the answer must come through restarts.
  solver.pm[OZR_EIGEN_BASIS] = 3;
  solver.expect_solved("L", 1);
}

// Far outliers converge at once, and would come back as copies within a few steps.
TYPED_TEST(Roads, BasisStaysOrthogonalBesideOutliers) {
  // 297 values lie between 1 and 1.99, and the last three are 30, 60 and 90. The eight wanted
  // pairs are these three and five from the dense part, which take many more steps after the
  // outliers are found.
  const Matrix a = diagonal(300, [](int64_t i) { return i < 297 ? 1 + i / 300.0 : 30.0 * (i - 296); });
  typename TestFixture::S(Problem{a}, OZR_EIGEN_KRYLOV_SCHUR).expect_solved("L", 8);
}

// Each eigenvalue but the diagonal ones of a square grid is double, and in two equal blocks all are again.
TYPED_TEST(Roads, KrylovSchurFindsAllCopies) {
  const Matrix grid = square_grid(9), uneven = diagonal(81, [](int64_t i) { return 2.0 + i % 9 * (i / 9); });
  // Three copies of one 20 by 20 block lie on the diagonal, so each eigenvalue of the block comes
  // at least three times.
  const Matrix blocks = matrix_of(
      60, 60, [&](int64_t i, int64_t j) { return i / 20 == j / 20 ? ramp(20, 20, 1, 3)(i % 20, j % 20) : 0; });
  for (const Problem& p : {Problem{grid}, {grid, uneven}, {blocks}, {blocks, blocks}, {blocks, {}, "L"}})
    for (const char* which : {"L", "S"})
      for (const int k0 : {2, 5, 11, 14})
        for (const int basis : {0, 2}) {
          typename TestFixture::S solver(p, OZR_EIGEN_KRYLOV_SCHUR);
          solver.pm[OZR_EIGEN_BASIS] = basis;
          solver.expect_solved(which, k0);
        }
}

// Where a tolerance is loose beside the distances of the eigenvalues, the pairs that are kept have large residuals.
TEST(KrylovSchur, CopiesStayOrthogonalFarFromZero) {
  Matrix grid = square_grid(17);
  // The shift moves the spectrum to about 1e6. With 8 digits a relative residual of 1e-8 then
  // allows a defect of 0.01, while the distances between the eigenvalues stay as they were.
  for (int64_t i = 0; i < grid.rows; ++i) grid(i, i) += 1e6;
  Double solver({grid}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_DIGITS] = 8;
  solver.expect_solved("S", 6);
}

// Each step is less than is allowed, but not what ten missed copies add up to.
TEST(KrylovSchur, FindsAllCopiesInADenseRow) {
  constexpr double allowed = 1e-3;
  // After the single 0 the values come in threes, 1.25e-4 apart: 1 for i = 1 to 3, 1.000125 for i
  // = 4 to 6.
  const auto value = [](int64_t i) { return i == 0 ? 0 : 1 + (i - 1) / 3 * allowed / 8; };
  Solver<double, int32_t> solver({diagonal(450, value)}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_DIGITS] = 4;
  ASSERT_EQ(solver.run("S", 60), OZR_SPARSE_SUCCESS);
  // If only two of each three copies were found, place 59 would show level 29 instead of 19. That
  // is 1.003625 instead of 1.002375, and the difference of 0.00125 is more than is allowed.
  for (int j = 0; j < 60; ++j) EXPECT_NEAR(solver.e[j], value(j), allowed) << "value " << j;
}

TEST(KrylovSchur, FindsAllCopiesFromATightBasis) {
  const Matrix block = ramp(20, 20, 1, 3);
  Double solver({matrix_of(60, 60, [&](int64_t i, int64_t j) { return i / 20 == j / 20 ? block(i % 20, j % 20) : 0; })},
                OZR_EIGEN_KRYLOV_SCHUR);
  for (const int k0 : {2, 3, 5}) {
    // Only two vectors more than wanted, so a restart has little room beside the pairs it keeps.
    solver.pm[OZR_EIGEN_BASIS] = k0 + 2;
    solver.expect_solved("L", k0);
  }
}

TEST(KrylovSchur, FindsAllCopiesWhereSquaresAreOutOfRange) {
  // The squared operator has entries near 1e-200 or 1e200, which double precision still holds.
  // Squaring once more, as in a norm, would leave its range.
  for (const double scale : {1e-100, 1e100})
    for (const int k0 : {6, 12}) {
      Double solver({ramp(30, 45, scale, 3 * scale, 0.2), {}, "R"}, OZR_EIGEN_KRYLOV_SCHUR);
      solver.pm[OZR_EIGEN_BASIS] = 2 * k0 + 10;
      solver.expect_solved("S", k0);
    }
}

// The smallest ones lie closer together than a short basis can tell.
TEST(KrylovSchur, SmallestOfEigenvaluesOverEightDecades) {
  const auto graded = [](int64_t n) {
    return matrix_of(n, n, [=](int64_t i, int64_t j) {
      // The diagonal falls from 1 to about 1e-8. A neighbour entry is a tenth of the smaller of
      // its two diagonal entries, so the diagonal dominates and the matrix is positive definite.
      const double size = std::pow(10, -8.0 * std::max(i, j) / n);
      return i == j ? size : std::abs(i - j) == 1 ? 0.1 * size : 0;
    });
  };
  const Road steps("eigen.step");
  Double({graded(300)}, OZR_EIGEN_KRYLOV_SCHUR).expect_solved("S", 4);
  EXPECT_LT(steps.runs(), 2000);
  // Some squares are no more than rounding.
  Double squares({graded(34), {}, "R"}, OZR_EIGEN_KRYLOV_SCHUR);
  ASSERT_EQ(squares.run("S", 9), OZR_SPARSE_SUCCESS);
  // The smallest squares are near 1e-16 beside values near 1. Relative accuracy is out of reach
  // there, so the comparison with a dense solver is absolute.
  const auto all = dense_eigenvalues(squares.problem.operator_matrix(), identity(34));
  for (int j = 0; j < 9; ++j) EXPECT_NEAR(squares.eigenvalue(j), all[j], 1e-14);
}

// Beside the spectrum's width the wanted ones lie too close together for steps with the matrix itself.
TYPED_TEST(Roads, FindWhatIsTooDenseForSteps) {
  // The matrix with 2 and -1 has its smallest eigenvalues near 1.1e-4 and 4.4e-4, in a spectrum
  // that is almost 4 wide.
  const auto beside = [](double on, double next) {
    return matrix_of(300, 300, [=](int64_t i, int64_t j) { return i == j ? on : std::abs(i - j) == 1 ? next : 0; });
  };
  const Road steps("eigen.step"), inverses("eigen.inverse");
  typename TestFixture::S({beside(2, -1), beside(4, 1), nullptr, {lower, 1, 3}}, 0).expect_solved("S", 5);
  // Counted before the other two solves, so this is the pencil alone: one inverse is made and few
  // steps are needed with it.
  EXPECT_EQ(inverses.runs(), 1);
  EXPECT_LT(steps.runs(), 500);
  typename TestFixture::S narrow({beside(2, -1)}, 0);
  narrow.pm[OZR_EIGEN_BASIS] = 7;
  narrow.expect_solved("S", 2);
  typename TestFixture::S({beside(2, -1)}, OZR_EIGEN_CONTOUR).expect_solved("S", 1);
}

TEST(Eigen, OuterModesOfALongChain) {
  const Threads alone(1);
  for (const auto& [method, n] : {std::pair(OZR_EIGEN_KRYLOV_SCHUR, 20000), {OZR_EIGEN_CONTOUR, 3000}}) {
    Stored<double, int32_t> a({}, grid_laplacian<double, int32_t>(n, 1));
    // A grid one row wide still has 4 on its diagonal. With 2 instead it is the chain whose
    // eigenvalues are known in closed form. The handle reads the changed values from the same
    // array.
    std::replace(a.values.begin(), a.values.end(), 4, 2);
    for (const char* which : {"S", "L"}) {
      const Road steps("eigen.step");
      int32_t pm[] = {0, 10, method, 0, 0, 0, 1, 0, 0}, k = 0;
      std::vector<double> e(5), res(5), x(5 * n);
      ASSERT_EQ(ozr_sparse_d_ev_i4(which, pm, a.handle, general, 5, &k, e.data(), x.data(), res.data()), 0);
      ASSERT_EQ(k, 5);
      for (int i = 0; i < 5; ++i) {
        // The smallest value for 20000 rows is about 2.5e-8. Written as 2 - 2 cos it would lose
        // digits by cancellation, which the squared sine avoids.
        const double sine = std::sin(M_PI * (i + 1) / 2 / (n + 1)), value = 4 * sine * sine;
        // The spectrum is symmetric about 2, so the largest values are 4 minus the smallest.
        // Results come in ascending order, hence the index runs backwards for them.
        EXPECT_NEAR(*which == 'S' ? e[i] : 4 - e[4 - i], value, 1e-14);
      }
      EXPECT_LT(steps.runs(), 5000);
    }
  }
}

// Relative to 0 no residual is small.
TYPED_TEST(Roads, KrylovSchurFindsTheEigenvalueZero) {
  // The two ends have 1e6 on the diagonal and the other rows 2e6, so each row sums to 0 and the
  // constant vector belongs to the eigenvalue 0.
  const Matrix free_chain = matrix_of(150, 150, [](int64_t i, int64_t j) {
    return i == j ? 2e6 - 1e6 * (i % 149 == 0) : std::abs(i - j) == 1 ? -1e6 : 0;
  });
  for (const Problem& p : {Problem{free_chain}, {free_chain, diagonal(150, [](int64_t i) { return 1e-3 + i * 1e-4; })}})
    for (const int vectors : {0, 1}) {
      const Road steps("eigen.step");
      typename TestFixture::S solver(p, OZR_EIGEN_KRYLOV_SCHUR);
      solver.pm[OZR_EIGEN_VECTORS] = vectors;
      ASSERT_EQ(solver.run("S", 3), OZR_SPARSE_SUCCESS);
      solver.expect_values("S");
      // The pair at 0 must be reported as converged too, so its residual can't simply be divided
      // by the eigenvalue.
      EXPECT_LT(*std::max_element(solver.res.begin(), solver.res.end()), solver.accuracy());
      EXPECT_LT(steps.runs(), 5000);
    }
}

// The start vector has so little of the wanted one that its neighbour converges first.
TYPED_TEST(Roads, KrylovSchurFindsTheOutermostOfCloseEigenvalues) {
  // With 2 at the ends the largest eigenvalue of n rows is 2 + 2 cos(pi / (n + 1)). With 1 at the
  // ends the rows sum to 0 and the smallest eigenvalue is 0.
  const auto chain = [](int64_t n, double ends) {
    return matrix_of(n, n, [=](int64_t i, int64_t j) {
      return i == j ? (i % (n - 1) == 0 ? ends : 2) : std::abs(i - j) == 1 ? -1 : 0;
    });
  };
  const struct {
    Problem problem;
    const char* which;
    double expected;
  } cases[] = {{{chain(61, 2)}, "L", 2 + 2 * std::cos(M_PI / 62)},
               {{chain(61, 2), {}, "R"}, "L", 2 + 2 * std::cos(M_PI / 62)},
               {{chain(64, 1), diagonal(64, [](int64_t) { return 2.0; })}, "S", 0},
               {{chain(191, 1)}, "S", 0}};
  for (const auto& [problem, which, expected] : cases) {
    typename TestFixture::S solver(problem, OZR_EIGEN_KRYLOV_SCHUR);
    solver.pm[OZR_EIGEN_DIGITS] = 5;
    // The smallest values wanted here are 0, for which only an absolute residual can be met.
    solver.pm[OZR_EIGEN_ABSOLUTE] = *which == 'S';
    ASSERT_EQ(solver.run(which, 1), OZR_SPARSE_SUCCESS);
    // The bound tells the neighbour apart: for 191 rows the next value after 0 is about 2.7e-4.
    EXPECT_NEAR(solver.e[0], expected, 1e-4) << solver.n << " rows";
  }
}

TEST(KrylovSchur, PencilWithVeryUnevenMasses) {
  // 7 and 90 have no common factor, so the exponents 0 to 89 thirtieths occur once each in
  // scattered order. The masses reach from 1 down to about 1e-3.
  const Matrix b = diagonal(90, [](int64_t i) { return std::pow(10.0, -(i * 7 % 90) / 30.0); });
  for (const char* which : {"L", "S"})
    Double({ramp(90, 90, -1, 1, 0.5), b}, OZR_EIGEN_KRYLOV_SCHUR).expect_solved(which, 9);
}

// A well in a basis of wide Gaussian functions, in which neighbours are nearly the same: up to a condition of 1e14.
TEST(KrylovSchur, PencilWithANearlyDependentMatrix) {
  for (const double narrow : {0.09, 0.075}) {
    // The shift is multiplied by the overlap, so well(2) is A + 2 B. That matrix is positive
    // definite, although B is nearly singular.
    const auto well = [&](double shift) {
      return matrix_of(200, 200, [&](int64_t i, int64_t j) {
        const double square = narrow * (i - j) * (i - j), middle = (i + j) / 2.0 - 100;
        return std::exp(-square) * (narrow * (1 - 2 * square) - std::exp(-middle * middle / 200) + shift);
      });
    };
    const Matrix b = matrix_of(200, 200, [&](double i, double j) { return std::exp(-narrow * (i - j) * (i - j)); });
    // This solves B x = m (A + 2 B) x, where m = 1 / (e + 2). The lowest level e belongs to the
    // largest m, which stands last, so level j is 1 / inverses[199 - j] - 2.
    const std::vector<double> inverses = dense_eigenvalues(b, well(2));  // by b itself the levels would be lost
    Double solver({well(0), b}, OZR_EIGEN_KRYLOV_SCHUR);
    solver.pm[OZR_EIGEN_DIGITS] = 8;
    for (const int k0 : {1, 5}) {
      ASSERT_EQ(solver.run("S", k0), OZR_SPARSE_SUCCESS);
      for (int j = 0; j < k0; ++j) {
        EXPECT_NEAR(solver.e[j], 1 / inverses[199 - j] - 2, 1e-6) << "level " << j << " of " << k0;
        EXPECT_LE(solver.res[j], solver.accuracy());
      }
    }
    // At the upper end B has too few digits for a right answer. The call still succeeds, and a
    // residual above the accuracy is how the caller learns of it.
    EXPECT_EQ(solver.run("L", 1), OZR_SPARSE_SUCCESS);  // the residual tells
    EXPECT_GT(solver.res[0], solver.accuracy());
  }
}

// Levels in a basis of Gaussian functions whose widths rise by a ratio. With 11 and a fifth each the condition is 5e13:
// no window shows the lowest ones. Single precision has none at all.
template <class T>
void expect_right_or_told(int64_t n, double ratio, const char* which, int k0, int method,
                          const std::vector<double>& levels) {
  // The overlap is normalised: for i = j it is 1. The larger the ratio, the less alike
  // neighbouring functions are.
  const auto entry = [ratio](int64_t i, int64_t j, bool is_energy) {
    const double a = 0.03 * std::pow(ratio, i), b = 0.03 * std::pow(ratio, j);
    const double overlap = std::pow(2 * std::sqrt(a * b) / (a + b), 1.5);
    return is_energy ? overlap * (3 * a * b + 0.15) / (a + b) : overlap;
  };
  const Matrix energies = matrix_of(n, n, [&](int64_t i, int64_t j) { return entry(i, j, true); });
  const Matrix overlaps = matrix_of(n, n, [&](int64_t i, int64_t j) { return entry(i, j, false); });
  Solver<T, int32_t> solver({energies, overlaps}, method);
  solver.pm[OZR_EIGEN_DIGITS] = sizeof(T) == 4 ? 5 : 8;
  const int status = solver.run(which, k0);
  if (sizeof(T) == 4 && status == OZR_SPARSE_INTERNAL_ERROR) return;  // to rounding, the overlaps may not be definite
  ASSERT_EQ(status, OZR_SPARSE_SUCCESS);
  ASSERT_EQ(solver.k, k0);
  // A level passes if it is right to 1e-4 or if its residual admits that it isn't. There may be
  // fewer levels than k0; the others are not compared.
  for (size_t j = 0; j < levels.size(); ++j)
    EXPECT_TRUE(solver.res[j] > solver.accuracy() || std::abs(solver.e[j] / levels[j] - 1) < 1e-4) << solver.e[j];
}
TEST(Eigen, PencilOfSimilarFunctions) {
  for (const int method : methods) {
    expect_right_or_told<double>(11, 1.2, "S", 2, method, {0.6708204, 1.565271});
    expect_right_or_told<double>(8, 1.2, "L", 1, method, {22.20868});
  }
  expect_right_or_told<float>(8, 1.3, "S", 8, OZR_EIGEN_KRYLOV_SCHUR, {0.67082, 1.5653});
}

// In single precision such a B has hardly any digits, and an inverse may know less than the steps before it.
TEST(KrylovSchur, PencilsKeepWhatStepsHaveFound) {
  const Threads alone(1);
  constexpr int64_t n = 60;
  int found = 0, lost = 0;
  for (int k = 0; k < 1000; ++k) {
    // A number between -1 and 1 that depends only on i, j and k, so that a failing case can be
    // repeated. It is symmetric in i and j, and so is the condition for the entries of A.
    const auto random = [k](int64_t i, int64_t j) { return std::sin(1e4 * std::sin((i + 1) * (j + 1) + k)); };
    const Matrix a =
        matrix_of(n, n, [&](int64_t i, int64_t j) { return i == j || (i * j + i + j) % 15 == 0 ? random(i, j) : 0; });
    const Matrix c =
        matrix_of(n, n, [&](int64_t i, int64_t j) { return (7 * i + 11 * j + k) % 45 == 0 ? random(i, j + 99) : 0; });
    Matrix b = multiply(c, matrix_of(n, n, [&](int64_t i, int64_t j) { return c(j, i); }));
    // The product of c with its transpose is only semidefinite. The added diagonal lies between
    // 1e-8 and 1, of which single precision may keep nothing beside larger entries.
    for (int64_t i = 0; i < n; ++i) b(i, i) += std::pow(10, -4 + 4 * random(i, 7));
    Solver<float, int32_t> solver({a, b}, OZR_EIGEN_KRYLOV_SCHUR);
    solver.pm[OZR_EIGEN_DIGITS] = 5;
    if (solver.run("L", 3) != OZR_SPARSE_SUCCESS) continue;  // to rounding, b isn't definite
    ++found;
    // The largest eigenvalue counts as lost if it is off by more than a tenth from the dense
    // solution in double precision.
    lost += std::abs(solver.e[2] / dense_eigenvalues(a, b).back() - 1) > 0.1;
  }
  // Guards against a loop that skips nearly everything and so proves nothing.
  EXPECT_GT(found, 300);
  EXPECT_LT(lost, 20);
}

// With so many functions there is no whole basis, and more steps tell no more.
TEST(KrylovSchur, PencilWithoutDigitsComesToAnEnd) {
  const Threads alone(1);
  const auto overlap = [](double i, double j) {
    // At a distance of 25 the overlap would be exp(-40), about 4e-18, which is below rounding
    // beside the 1 on the diagonal.
    return std::abs(i - j) > 24 ? 0 : std::exp(-0.064 * (i - j) * (i - j));
  };
  const Matrix b = matrix_of(1031, 1031, overlap);
  const Matrix a = matrix_of(1031, 1031, [&](double i, double j) {
    return overlap(i, j) * (0.064 * (1 - 0.128 * (i - j) * (i - j)) + 1e-3 * (i + j - 1031) * (i + j - 1031));
  });
  Double solver({a, b}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_DIGITS] = 8;
  const Road steps("eigen.step");
  ASSERT_EQ(solver.run("L", 16), OZR_SPARSE_SUCCESS);
  // Only the end of the work is tested here. The values are not compared, as the matrix doesn't
  // determine them well enough.
  EXPECT_LT(steps.runs(), 20000);
}

// Their difference has a huge eigenvalue that rounding in b hides, and what lies beside it.
TEST(Eigen, PencilWithTwins) {
  constexpr double apart = 0x1p-43;
  // Functions 0 and 1 overlap by all but 2^-43. Both have 1 in A, so their sum gives 1 / (2 -
  // 2^-43), about 0.5, and their difference gives 2^43. The other rows give 2 to 59 unchanged.
  const Matrix b = matrix_of(60, 60, [](int64_t i, int64_t j) { return i == j ? 1 : i + j == 1 ? 1 - apart : 0; });
  Double solver({diagonal(60, [](int64_t i) { return std::max<int64_t>(i, 1); }), b}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_DIGITS] = 8;
  const std::array smallest{1 / (2 - apart), 2., 3.}, largest{58., 59., 1 / apart};
  const Road windows("eigen.window");
  for (const auto& [method, which, values] : {std::tuple{1, "S", smallest}, {1, "L", largest}, {2, "S", smallest}}) {
    solver.pm[OZR_EIGEN_METHOD] = method;
    ASSERT_EQ(solver.run(which, 3), OZR_SPARSE_SUCCESS);
    for (int j = 0; j < 3; ++j) {
      // Only at the upper end may a large residual excuse a wrong value. The smallest ones don't
      // depend on the tiny difference and must be right.
      const bool is_told = *which == 'L' && solver.res[j] > solver.accuracy();
      EXPECT_TRUE(is_told || std::abs(solver.e[j] / values[j] - 1) < 1e-7) << which << " " << solver.e[j];
    }
  }
  EXPECT_EQ(windows.runs(), 0);  // the contour road had no use for one
}

TEST(KrylovSchur, ResidualsBelongToTheirPairsAtTheLimit) {
  const Matrix a = ramp(200, 200, 10, 50);
  for (const Problem& p : {Problem{a}, {a, ramp(200, 200, 1.2, 1)}})
    for (const int absolute : {0, 1}) {
      Double solver(p, OZR_EIGEN_KRYLOV_SCHUR);
      // The limits stop the run before it converges, which this road still reports as success.
      solver.pm = {0, 12, OZR_EIGEN_KRYLOV_SCHUR, 14, 2, 0, 1, absolute, 1};
      ASSERT_EQ(solver.run("L", 10), OZR_SPARSE_SUCCESS);
      ASSERT_EQ(solver.k, 10);
      const auto defects = solver.defects();
      for (int j = 0; j < 10; ++j) {
        EXPECT_GT(solver.res[j], 1e-6);
        // Recomputes the defect from the returned pair. A residual that was kept from another step
        // or another pair would differ, also where it is divided by the eigenvalue.
        EXPECT_NEAR(solver.res[j], defects[j] / (absolute ? 1 : solver.e[j]), 1e-12);
      }
    }
}

TEST(Eigen, ValuesAlone) {
  // Two ways to ask for no vectors: the switch set to 0 although x is given, or no x although the
  // switch asks for them. Either is enough to leave x alone.
  for (const auto& [method, vectors, with_x] : {std::tuple{1, 0, true}, {1, 1, false}, {1, 7, false}, {2, 1, false}}) {
    Double solver({ramp(80, 80, 1, 2)}, method);
    solver.pm[OZR_EIGEN_VECTORS] = vectors;
    ASSERT_EQ(solver.run("S", 2, with_x), OZR_SPARSE_SUCCESS);
    EXPECT_EQ(solver.k, 2);
    solver.expect_values("S");
    EXPECT_EQ(solver.x[0], Double::untouched);
  }
}

TEST(Eigen, MethodAndItsLimit) {
  // An iteration limit of 0 is replaced by the one in use, which shows the road: 10000 for methods
  // 0 and 1, 60 for -1, which takes the contour. A given 17 stays. The first case asks for 1000
  // pairs of 20 rows.
  for (const auto& [method, k0, given, limit] :
       {std::array{0, 1000, 0, 10000}, {1, 3, 0, 10000}, {-1, 3, 0, 60}, {1, 3, 17, 17}}) {
    Double solver({ramp(20, 20, 1, 2)}, method);
    solver.pm[OZR_EIGEN_ITERATIONS] = given;
    const Road contour("eigen.contour");
    EXPECT_EQ(solver.run("L", k0), OZR_SPARSE_SUCCESS);
    EXPECT_EQ(solver.pm[OZR_EIGEN_ITERATIONS], limit);
    EXPECT_EQ(contour.runs(), limit == 60);
  }
}

TEST(Eigen, EachCallSeesTheValuesOfItsMoment) {
  const Matrix a = ramp(400, 400, 1, 2);
  Double solver({a, a}, OZR_EIGEN_KRYLOV_SCHUR), alone({a}, OZR_EIGEN_KRYLOV_SCHUR);
  for (Double* s : {&solver, &alone}) {
    ASSERT_EQ(s->run("L", 1), OZR_SPARSE_SUCCESS);
    const double before = s->e[0];
    ozr_sparse_request_i4(s->a.handle(), OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, 0, 100);
    ASSERT_EQ(ozr_sparse_optimize_i4(s->a.handle()), OZR_SPARSE_SUCCESS);  // keeps a sorted copy
    // Only A is doubled, in the caller's array, so the eigenvalues double for the pencil as well.
    // A result from the sorted copy of the old values would stay at `before`.
    for (double& value : s->a.rows.values) value *= 2;
    ASSERT_EQ(s->run("L", 1), OZR_SPARSE_SUCCESS);
    EXPECT_NEAR(s->e[0], 2 * before, 1e-9);
  }
}

TEST(Eigen, PencilNeedsAPositiveDefiniteMatrix) {
  // Semidefinite by its pattern, by rounding, and indefinite.
  const Matrix missing = diagonal(50, [](int64_t i) { return i != 7; }),
               rounded = matrix_of(50, 50, [](int64_t i, int64_t j) { return (1 + i % 3 * 0.1) * (1 + j % 3 * 0.1); }),
               negative = diagonal(50, [](int64_t i) { return i == 30 ? -1 : 1; });
  // The first has no value in row 7. The second is a column times its own transpose, so after one
  // pivot only rounding is left. The third has a single -1.
  for (const Matrix& b : {missing, rounded, negative})
    for (const int method : methods) {
      Double solver({ramp(50, 50, 1, 2), b}, method);
      EXPECT_EQ(solver.run("S", 3), OZR_SPARSE_NOT_SUPPORTED);
      EXPECT_TRUE(solver.wrote_nothing());
    }
}

TEST(Eigen, TeamsRepeatTheirResult) {
  const Threads four(4);
  const auto grid = grid_laplacian<double, int32_t>(47, 31);
  const Stored<double, int32_t> a({}, grid);
  // The eigenvalues of a grid are sums of one mode from each side, so the largest ones can be
  // written down directly.
  const auto mode = [](int i, int side) { return 2 - 2 * std::cos(M_PI * i / (side + 1)); };
  for (const int limit : {0, 3}) {
    const Switch team(&core::Switches::team_limit, limit);
    std::vector<double> e[2], res(3);
    for (auto& values : e) {
      int32_t pm[] = {0, 10, 0, 0, 0, 0, 1, 0, 0}, k = 0;
      values.resize(3);
      ASSERT_EQ(ozr_sparse_d_ev_i4("L", pm, a.handle, general, 3, &k, values.data(), nullptr, res.data()), 0);
    }
    // Exact equality: the split of the work among threads must not change even the last digit from
    // one run to the next.
    EXPECT_EQ(e[0], e[1]);
    EXPECT_LT(difference(e[0], {mode(47, 47) + mode(30, 31), mode(46, 47) + mode(31, 31), mode(47, 47) + mode(31, 31)}),
              1e-12);
  }
}

TYPED_TEST(Roads, ContourFindsAMultipleEigenvalue) {
  // The value 3 comes twelve times and only three pairs are wanted, so no window can hold just
  // those. The solver must return three and not the whole group.
  const Matrix a = diagonal(60, [](int64_t i) { return i < 48 ? 1 + i / 48.0 : 3; });
  const Road bisections("eigen.exact_bisection");
  for (const Problem& p : {Problem{a}, {a, identity(60)}, {a, {}, "R"}}) {
    typename TestFixture::S solver(p, OZR_EIGEN_CONTOUR);
    solver.expect_solved("L", 3);
    EXPECT_EQ(solver.k, 3);
  }
  // Counted over the three problems together, of which one does without.
  EXPECT_EQ(bisections.runs(), 2);
}

// The filter can't tell the eigenvalues at the window's inner end apart: they are too small beside the largest one.
TEST(Contour, SmallMatricesOfWidelySpreadEigenvalues) {
  // The largest value is about 3.6e8 and the eleventh largest about 1.4e5.
  Double({diagonal(26, [](int64_t i) { return std::pow(2.2, i); })}, OZR_EIGEN_CONTOUR).expect_solved("L", 11);
}

// Those near 0 have fewer digits of their own, and as many beside the interval's larger end.
TEST(Contour, GraphsWhoseEigenvaluesLieOnBothSidesOfZero) {
  for (int k = 0; k < 50; ++k) {
    const Matrix a = matrix_of(13, 13, [k](int64_t i, int64_t j) {
      const int64_t edge = (i + 1) * (j + 1) + k;
      // The zero diagonal makes the eigenvalues sum to 0, so both signs occur. Edges weigh between
      // 0.01 and 100, and the condition is symmetric in i and j.
      return i == j || edge % 3 > 0 ? 0 : std::pow(10, 2 * std::sin(edge));
    });
    Solver<float, int32_t> solver({a}, OZR_EIGEN_CONTOUR);
    solver.pm[OZR_EIGEN_DIGITS] = 5;
    solver.expect_solved("L", 11);
    EXPECT_EQ(solver.k, 11) << "graph " << k;
  }
}

// A column that is partly in tension: its stiffness leaves Lanczos steps too few digits, but not the filter.
TEST(Contour, BucklingLoadsInSinglePrecision) {
  const Matrix chain = matrix_of(30, 30, [](int64_t i, int64_t j) {
    return i == j ? 2 : std::abs(i - j) == 1 ? -1 : 0;
  });
  const Matrix load = diagonal(30, [](int64_t i) { return i < 10 ? 1 : -1; });
  // The squared chain has a condition of about 1.5e5, which is much for single precision. The load
  // has both signs, so both ends of the spectrum are of interest.
  Solver<float, int32_t> solver({load, multiply(chain, chain)}, OZR_EIGEN_CONTOUR);
  for (const char* const which : {"S", "L"}) {
    ASSERT_EQ(solver.run(which, 6), OZR_SPARSE_SUCCESS);
    ASSERT_EQ(solver.k, 6);
    solver.expect_values(which);
    EXPECT_LE(*std::ranges::max_element(solver.res), solver.accuracy()) << which;
  }
}

// Beside a stiff spring rounding leaves the smallest eigenvalue no digits.
TEST(Contour, ResidualsTellWhatRoundingTakes) {
  const auto spring = [](int64_t i) { return i == 5 ? 1e9 : 1; };
  const Matrix a = matrix_of(11, 11, [&](int64_t i, int64_t j) {
    // Beside 1e9 single precision can't hold a further 1, so the two rows at the stiff spring lose
    // their soft neighbours from the diagonal.
    return i == j ? spring(i) + spring(i + 1) : std::abs(i - j) == 1 ? -spring(std::max(i, j)) : 0;
  });
  Solver<float, int32_t> solver({a}, OZR_EIGEN_CONTOUR);
  solver.pm[OZR_EIGEN_DIGITS] = 5;
  ASSERT_EQ(solver.run("S", 1), OZR_SPARSE_SUCCESS);
  // The call may succeed, but the residual must not claim an accuracy that the stored matrix no
  // longer has.
  EXPECT_GT(solver.res[0], solver.accuracy());
}

// Next to nothing of a constant vector is left by B, and the largest eigenvalue is its.
TEST(Contour, PencilWithANearlySingularMatrix) {
  const Threads alone(1);
  const auto chain = [](int64_t i, int64_t j) { return i == j ? 2.0 : std::abs(i - j) == 1 ? -1 : 0; };
  // A grid of 7 by 4: steps within a group of four and steps between the groups.
  const Matrix a = matrix_of(28, 28, [&](int64_t i, int64_t j) {
    return (i / 4 == j / 4 ? chain(i % 4, j % 4) : 0) + (i % 4 == j % 4 ? chain(i / 4, j / 4) : 0);
  });
  Matrix b = matrix_of(28, 28, chain);
  for (const int64_t end : {0, 27}) b(end, end) = 1;
  // The chain with 1 at both ends takes a constant vector to 0, so only this 1e-8 is left. For
  // that vector A gives 22 and B gives 28e-8, so the largest eigenvalue is at least about 7.9e7.
  for (int64_t i = 0; i < 28; ++i) b(i, i) += 1e-8;
  for (const int k0 : {1, 2, 3, 4, 5}) {
    Double solver({a, b}, OZR_EIGEN_CONTOUR);
    solver.pm[OZR_EIGEN_DIGITS] = 8;
    ASSERT_EQ(solver.run("L", k0), OZR_SPARSE_SUCCESS);
    solver.expect_values("L");
  }
}

TEST(Contour, FailuresWriteNothing) {
  const Threads alone(1);
  Matrix poisoned = ramp(40, 40, 1, 2);
  poisoned(3, 3) = NAN;
  // The first three have one distinct eigenvalue, and the last carries a NaN.
  for (const Problem& p : {Problem{identity(40)}, {identity(40), identity(40)}, {identity(40), {}, "L"}, {poisoned}}) {
    Double solver(p, OZR_EIGEN_CONTOUR);
    EXPECT_EQ(solver.run("L", 3), OZR_SPARSE_INTERNAL_ERROR);
    EXPECT_TRUE(solver.wrote_nothing());
  }
  Double too_short({ramp(300, 300, 1, 2), {}, "R"}, OZR_EIGEN_CONTOUR);
  // Limits too tight to converge are an error on this road and leave the output alone, while the
  // Krylov-Schur road returns what it has with its residuals.
  too_short.pm = {0, 12, OZR_EIGEN_CONTOUR, 0, 1, 2};
  EXPECT_EQ(too_short.run("L", 3), OZR_SPARSE_INTERNAL_ERROR);
  EXPECT_TRUE(too_short.wrote_nothing());
}

TEST(Eigen, BadInput) {
  using Handle = ozr_sparse_matrix_i4;
  using Kept = Stored<double, int32_t>;
  const auto rows = compressed<double, int32_t>(ramp(12, 12, 1, 2));
  // A copy of its own for the handle without values, which refers to these arrays for the rest of
  // the test.
  auto pattern_arrays = rows;
  const Kept good({}, rows), one_based({.base = 1}, rows), coo({.format = OZR_SPARSE_COO}, rows),
      csc({.format = OZR_SPARSE_CSC}, rows), wide({}, 12, 13), larger({}, 13, 13),
      bsr({.format = OZR_SPARSE_BSR, .block_size = 2}, 6, 6),
      mismatched({.format = OZR_SPARSE_BSR, .block_size = 2, .mismatched = true}, 6, 6);
  // Ones above the diagonal and nothing below: not symmetric when read as a general matrix, so it
  // must be refused both as A and as B.
  const Kept half({},
                  compressed<double, int32_t>(matrix_of(12, 12, [](auto i, auto j) { return i == j ? 2 : i < j; })));
  const Kept infinite({}, compressed<double, int32_t>(diagonal(12, [](int64_t) { return INFINITY; })));
  const Stored<float, int32_t> single({}, 12, 12);
  Owner<double, int32_t> pattern;
  ozr_sparse_d_create_csr_i4(&pattern.handle, 0, 12, 12, &pattern_arrays.start[0], &pattern_arrays.start[1],
                             pattern_arrays.index.data(), nullptr);
  const ozr_sparse_descriptor full{21, 42, 50}, unit{21, 40, 51}, triangular{23, 40, 50};

  // `db` starts as a copy of `d`, so a case that sets only `d` gives both matrices the same
  // descriptor. Cases that don't name a word write 0 into word 0, which is 0 anyway.
  const struct {
    int status;
    Handle *a, *b = nullptr;  // gv
    const char *which = "L", *side = nullptr;
    int k0 = 2, word = 0, value = 0;
    ozr_sparse_descriptor d = general, db = d;
  } cases[] = {
      {1, nullptr},
      {.status = 1, .a = good.handle, .which = nullptr},
      {.status = 3, .a = good.handle, .which = "l"},
      {.status = 3, .a = good.handle, .which = "R", .side = "R"},
      {.status = 3, .a = good.handle, .side = "S"},
      {.status = 3, .a = good.handle, .k0 = 0},
      {.status = 3, .a = good.handle, .word = OZR_EIGEN_DIGITS, .value = 0},
      {.status = 3, .a = good.handle, .word = OZR_EIGEN_BASIS, .value = -1},
      {.status = 3, .a = good.handle, .word = OZR_EIGEN_ITERATIONS, .value = -1},
      {.status = 3, .a = good.handle, .word = OZR_EIGEN_TERMS, .value = -1},
      {.status = 3, .a = good.handle, .side = "L", .word = OZR_EIGEN_TERMS, .value = 1},
      {3, wide.handle},
      {3, good.handle, larger.handle},
      {3, half.handle},
      {3, good.handle, half.handle},
      {5, infinite.handle},
      {6, coo.handle},
      {.status = 6, .a = csc.handle, .side = "L"},
      {6, mismatched.handle},
      {6, pattern.handle},
      {6, single.handle},
      {6, good.handle, single.handle},
      {6, good.handle, one_based.handle},
      {6, good.handle, bsr.handle},
      {6, good.handle, infinite.handle},
      {.status = 6, .a = good.handle, .b = good.handle, .d = lower, .db = upper},
      {.status = 6, .a = good.handle, .b = good.handle, .d = full},
      {.status = 6, .a = good.handle, .b = good.handle, .d = unit},
      {.status = 6, .a = good.handle, .d = triangular},
      {.status = 6, .a = good.handle, .word = OZR_EIGEN_METHOD, .value = OZR_EIGEN_CONTOUR, .d = triangular},
  };
  for (const auto& c : cases) {
    int32_t pm[OZR_EIGEN_WORDS] = {0, 8, 0, 0, 0, 0, 1, 0, 0}, k = -1;
    pm[c.word] = c.value;
    // One array holds all output: values from 0, residuals from 10, vectors from 20. A single
    // comparison then shows whether a refused call wrote anything.
    std::vector<double> out(100, -7);
    double *e = &out[0], *res = &out[10], *x = &out[20];
    // A side selects svd, otherwise a second matrix selects gv, and ev takes the rest.
    const int status = c.side ? ozr_sparse_d_svd_i4(c.which, c.side, pm, c.a, c.d, c.k0, &k, e, x, x, res)
                       : c.b  ? ozr_sparse_d_gv_i4(c.which, pm, c.a, c.d, c.b, c.db, c.k0, &k, e, x, res)
                              : ozr_sparse_d_ev_i4(c.which, pm, c.a, c.d, c.k0, &k, e, x, res);
    EXPECT_EQ(status, c.status) << "case " << &c - cases;
    EXPECT_TRUE(k == -1 && out == std::vector<double>(100, -7)) << "case " << &c - cases;
  }
}

// The first allocations are failed one by one, the later ones by ever larger steps.
TEST(Eigen, LackOfMemory) {
  const Threads alone(1);
  core::Switches& switches = *ozr_core_switches();
  const Matrix a = ramp(12, 12, 1, 3);
  const Road fewer_factors("contour.fewer_factors");
  for (const Problem& p : {Problem{a, {}, nullptr, forms[2]}, {a, ramp(12, 12, 2, 1)}, {a, {}, "R"}})
    for (const int method : methods) {
      const int64_t live = switches.live_blocks;
      // Up to the 15th each allocation is failed in turn, then the steps grow: 16 is followed by
      // 18, 160 by 171. The loop ends when the counter isn't used up, since then the run made
      // fewer allocations than `nth`.
      for (int64_t nth = 1, left = 0; left == 0; nth += 1 + nth / 16) {
        SCOPED_TRACE(testing::Message() << "method " << method << ", allocation " << nth);
        {
          Double solver(p, method);
          // Set only after the solver is built, so that the failure falls into the call under
          // test.
          switches.fail_allocation = nth;
          const int status = solver.run("L", 4);
          left = switches.fail_allocation.exchange(0);
          // Success is possible in spite of a failed allocation, as the contour road can go on
          // with fewer factors. The values must be right even then.
          if (status == OZR_SPARSE_SUCCESS) solver.expect_values("L");
          else EXPECT_TRUE(status == OZR_SPARSE_NO_MEMORY && left == 0 && solver.wrote_nothing()) << status;
        }
        // The solver has gone out of scope by now, so a block still alive was left behind by the
        // call.
        ASSERT_EQ(switches.live_blocks, live);
      }
    }
  // Proves that the way out with fewer factors was taken at least once.
  EXPECT_GT(fewer_factors.runs(), 0);
}

}  // namespace
}  // namespace ozr::test
