// Solutions against dense least squares: shapes of trees and fronts, new values, and dependent columns.
#include "sparse_qr/problem.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

using Matrix = Dense<double>;

Matrix random_with_diagonal(int64_t m, int64_t n, double density) {
  return random_sparse<double>(m, n, density, 3, int64_t{0}, true).dense();
}
Matrix with_diagonal(Matrix a, double value) {
  for (int64_t j = 0; j < a.columns; ++j) a(j, j) += value;
  return a;
}
Matrix gradient(int64_t side, int dimensions, double weight) {
  return grid_gradient<double>(side, dimensions, weight).dense();
}
// Every second column has one entry, in a row that it shares with others.
Matrix singletons() {
  Matrix a = random_with_diagonal(150, 100, 0.03);
  for (int64_t j = 0; j < a.columns; j += 2)
    for (int64_t i = 0; i < a.rows; ++i) a(i, j) *= i == j;
  return a;
}
// One column in every row: a root with many children.
Matrix arrow() {
  Matrix a = with_diagonal(Matrix(320, 300), 3);
  for (int64_t i = 0; i < a.rows; ++i) a(i, 7) += 0.5;
  return a;
}

template <class Build>
class SparseQrSolutions : public ::testing::Test {
 protected:
  using T = typename Build::Element;
  using I = typename Build::Index;
  static Problem<T, I> problem(const Matrix& a, Storage how = {}) { return Problem<T, I>(compressed<T, I>(a), how); }
  const double accuracy = tolerance<T>(30);
  AllThreads all_threads;
};
TYPED_TEST_SUITE(SparseQrSolutions, QrBuilds);

TYPED_TEST(SparseQrSolutions, AreThoseOfDenseLeastSquares) {
  const std::pair<const char*, Matrix> cases[] = {
      {"one entry", with_diagonal(Matrix(1, 1), -2)},
      {"diagonal", with_diagonal(Matrix(60, 50), 2)},
      {"tall", random_with_diagonal(500, 200, 0.01)},
      {"square", random_with_diagonal(400, 400, 0.006)},
      {"banded", with_diagonal(random_banded<double>(310, 300, 10, 3), 8)},
      {"plane", gradient(18, 2, 0.5)},
      {"cube", gradient(8, 3, 0.5)},
      {"singletons", singletons()},
      {"arrow", arrow()},
      {"dense", random_matrix<double>(450, 235)},
  };
  const Road panels("sparse_qr.panels"), tall_panels("sparse_qr.tall_panel");
  for (const auto& [name, a] : cases) {
    SCOPED_TRACE(name);
    auto alone = this->problem(a);
    {
      const Threads one(1);
      for_each_width([&] {
        ASSERT_EQ(alone.all(), 0);
        EXPECT_LT(alone.error(a), this->accuracy);
      });
      ASSERT_EQ(alone.all(), 0);
    }
    // Neither the team nor the way the entries are stored changes a bit.
    for (const int granted : {8, 3}) {
      const Threads eight(8);
      const Switch limit(&core::Switches::team_limit, granted);
      auto p = this->problem(a, {.base = granted % 2, .untidy = true});
      ASSERT_EQ(p.all(), 0);
      EXPECT_EQ(p.x, alone.x);
    }
  }
  EXPECT_GT(panels.runs(), 0);
  EXPECT_GT(tall_panels.runs(), 0);
}

TYPED_TEST(SparseQrSolutions, SkipEmptyRowsAndColumnsAndAddRepeatedEntries) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Rows 0 and 3 and column 1 are empty; the rest is (1 + 2, 0; 0, 1; 4, 0).
  Problem<T, I> p({5, 3, 0, {0, 0, 2, 3, 3, 4}, {0, 0, 2, 0}, {1, 2, 1, 4}});
  p.b = {9, 5, 7, 9, 15};
  ASSERT_EQ(p.all(), 0);
  EXPECT_LT(difference(p.x, {3, p.unwritten, 7}), tolerance<T>());
}

TYPED_TEST(SparseQrSolutions, FollowNewValuesAndMovedEntries) {
  Matrix a = gradient(7, 3, 0.5);
  auto p = this->problem(a, {.base = 1, .untidy = true});
  ASSERT_EQ(p.reorder(), 0);

  auto other = p.values;
  for (size_t k = 0; k < other.size(); ++k) other[k] *= 1 + p.index[k] % 3;
  Matrix scaled = a;
  for (int64_t k = 0; k < std::ssize(a.data); ++k) scaled.data[k] *= 1 + (k / a.rows + 1) % 3;
  ASSERT_EQ(p.factorize(other.data()), 0);
  ASSERT_EQ(p.solve(), 0);
  EXPECT_LT(p.error(scaled), this->accuracy);

  ASSERT_EQ((Sparse<typename TestFixture::T, typename TestFixture::I>::order(p.handle)), 0);
  ASSERT_EQ(p.factorize(), 0);
  ASSERT_EQ(p.solve(), 0);
  EXPECT_LT(p.error(a), this->accuracy);
}

TYPED_TEST(SparseQrSolutions, ComeInTwoHalves) {
  const Matrix a = gradient(12, 2, 0.5);
  auto p = this->problem(a);
  ASSERT_EQ(p.all(), 0);
  const auto solution = p.x;
  Matrix x(a.columns, 1);
  x.data = widened(solution);
  const auto fitted = multiply(a, x).data;

  ASSERT_EQ(p.qmult(), 0);
  auto c = p.x;
  EXPECT_EQ(std::ranges::count(c, 0), a.rows - a.columns);
  const auto square = [](const auto& v) { return std::inner_product(v.begin(), v.end(), v.begin(), 0.0); };
  EXPECT_NEAR(square(c) / square(fitted), 1, this->accuracy);  // Q keeps lengths

  std::ranges::replace(c, 0, NAN);  // not to be read
  ASSERT_EQ(p.rsolve(c), 0);
  EXPECT_EQ(p.x, solution);
}

// A fifth more columns: repeats and combinations of the given ones.
Matrix with_dependent_columns(const Matrix& full) {
  Matrix a(full.rows, full.columns + full.columns / 5);
  std::ranges::copy(full.data, a.data.begin());
  for (int64_t j = full.columns, k = 0; j < a.columns; ++j, k += 5)
    for (int64_t i = 0; i < a.rows; ++i) a(i, j) = k % 2 ? full(i, k) : 0.3 * full(i, k + 1) - full(i, k + 2);
  return a;
}

Matrix fitted(const Matrix& a, const std::vector<double>& x, double scale = 1) {
  Matrix column(a.columns, 1);
  std::ranges::transform(x, column.data.begin(), [&](double v) { return v * scale; });
  return multiply(a, column);
}

TYPED_TEST(SparseQrSolutions, HaveTheLeastResidualWithoutDependentColumns) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const Threads threads(4);
  for (const Matrix& full : {gradient(10, 2, 0.5), gradient(7, 3, 0.5), random_matrix<double>(400, 130)})
    for (const double scale : {1.0, 1e-20, 1e20}) {
      SCOPED_TRACE(::testing::Message() << full.columns << " columns times " << scale);
      Matrix a = with_dependent_columns(full);
      auto stored = compressed<T, I>(a, scale);
      const I zero_column = full.columns;
      for (int64_t k = 0; k < stored.count(); ++k) stored.value[k] *= stored.index[k] != zero_column;
      std::fill_n(&a(0, zero_column), a.rows, 0);

      Problem<T, I> p(stored);
      ASSERT_EQ(p.hint(OZR_SPARSE_QR_DROP_COLUMNS), 0);
      ASSERT_EQ(p.all(), 0);
      EXPECT_EQ(std::ranges::count(p.x, 0), a.columns - full.columns);
      EXPECT_LT(difference(fitted(a, widened(p.x), scale), fitted(full, least_squares(full, widened(p.b)), 1)),
                this->accuracy);
    }
}

// The last of three columns is a combination of the others with so large factors that rounding leaves much of it.
TYPED_TEST(SparseQrSolutions, DropWhatNearlyDependentColumnsLeave) {
  using T = typename TestFixture::T;
  const Threads alone(1);
  const Matrix basis = random_matrix<double>(12, 2);
  std::vector<int> place{0, 1, 2};
  for (const double apart : sizeof(T) == 4 ? std::array{1e-3, 1e-4} : std::array{1e-6, 1e-9}) {
    do {
      Matrix a(basis.rows, 3);
      for (int64_t i = 0; i < a.rows; ++i) {
        a(i, place[0]) = basis(i, 0);
        a(i, place[1]) = basis(i, 0) + apart * basis(i, 1);
        a(i, place[2]) = basis(i, 1);
      }
      auto p = this->problem(a);
      ASSERT_EQ(p.hint(OZR_SPARSE_QR_DROP_COLUMNS), 0);
      ASSERT_EQ(p.all(), 0);
      EXPECT_LT(difference(fitted(a, widened(p.x)), fitted(basis, least_squares(basis, widened(p.b)))), this->accuracy);
    } while (std::ranges::next_permutation(place).found);
  }
}

// Column j is 1 at row i = j * rows / columns, and falls like a bell. It is zero from `end` widths on.
Matrix bells(int64_t rows, int64_t columns, double width, double end) {
  Matrix a(rows, columns);
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) {
      const double x = (double(i * columns) / rows - j) / width;
      if (std::abs(x) < end) a(i, j) = std::exp(-x * x);
    }
  return a;
}
Matrix powers(int64_t rows, int64_t columns, bool rising) {
  Matrix a(rows, columns);
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) a(i, j) = std::pow((i + 1.0) / rows, rising ? j : columns - 1 - j);
  return a;
}
// Groups of four columns in three rows each. Two columns are nearly equal.
Matrix crowded(int64_t groups) {
  const Matrix any = random_matrix<double>(3 * groups, 4);
  Matrix a(4 * groups, 4 * groups);
  for (int64_t g = 0; g < groups; ++g)
    for (int64_t i = 3 * g; i < 3 * g + 3; ++i) {
      for (int64_t j = 0; j < 4; ++j) a(i, 4 * g + (j + g) % 4) = any(i, j);
      a(i, 4 * g + (1 + g) % 4) = any(i, 0) + 1e-7 * any(i, 2);
    }
  return a;
}

// Dependent columns of which each is far from those before it. Row i is `first`^i times (1, next, next...).
Matrix steps(int64_t n, double first, double next, int64_t width) {
  Matrix a(n, n);
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = i; j < std::min(i + width, n); ++j) a(i, j) = std::pow(first, i) * (j > i ? next : 1);
  return a;
}

// The gravity of blocks under a plane at stations on it. That of deep ones is nearly a sum of the others'.
Matrix gravity(int side, int layers, int stations) {
  Matrix a(stations * stations, side * side * layers);
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t j = 0; j < a.columns; ++j) {
      const double x = j / layers / side + 0.5 - double(i / stations * side) / (stations - 1),
                   y = j / layers % side + 0.5 - double(i % stations * side) / (stations - 1),
                   z = 0.8 * (j % layers) + 0.6;
      a(i, j) = z / std::pow(x * x + y * y + z * z, 1.5);
    }
  return a;
}

// Any sum of the columns is still met, and hundreds of them go at once.
TYPED_TEST(SparseQrSolutions, DropOnlyWhatOtherColumnsReplace) {
  const struct {
    const char* name;
    Matrix a;
  } cases[] = {
      {"rising powers", powers(300, 25, true)},
      {"falling powers", powers(300, 25, false)},
      {"crowded rows", crowded(20)},
      {"one front", bells(300, 200, 8, 100)},
      {"many fronts", bells(800, 600, 8, 6.2)},
      {"doubling chain", steps(300, 1, -2, 2)},
      {"falling triangle", steps(100, 0.86, -0.5, 100)},
      {"gravity", gravity(8, 8, 24)},
  };
  using T = typename TestFixture::T;
  constexpr double tiny = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon() / 10;
  for (const auto& [name, a] : cases)
    for (const auto& scales : {std::array{1.0, 1.0}, {1.0, 1e20}, {tiny, tiny}}) {
      SCOPED_TRACE(::testing::Message() << name << ", columns times " << scales[0] << " and " << scales[1]);
      Matrix scaled = a;
      for (int64_t j = 0; j < a.columns; ++j)
        for (int64_t i = 0; i < a.rows; ++i) scaled(i, j) *= scales[j % 2];
      auto p = this->problem(scaled);
      const Matrix sum = multiply(a, random_matrix<double>(a.columns, 1));
      std::ranges::copy(sum.data, p.b.begin());
      ASSERT_EQ(p.hint(OZR_SPARSE_QR_DROP_COLUMNS), 0);
      const Road factorizations("sparse_qr.drop_columns");
      {
        const Threads alone(1);
        ASSERT_EQ(p.all(), 0);
      }
      EXPECT_LT(difference(fitted(scaled, widened(p.x)), sum), tolerance<T>(10 * std::sqrt(a.rows)));
      EXPECT_GT(std::ranges::count(p.x, 0), 0);
      EXPECT_LE(factorizations.runs(), 7);

      const auto solution = p.x;
      const Threads threads(3);
      ASSERT_EQ(p.all(), 0);
      EXPECT_EQ(p.x, solution);
    }
}

// Little of each column is independent of the others, but far more than rounding errors, in single precision too.
TYPED_TEST(SparseQrSolutions, KeepAllColumnsOfLongChains) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  constexpr I n = 200'000;
  for (const T weight : {1, 1000}) {  // of the differences beside the one value that is known
    Csr<T, I> a{n, n, 0, {0}, {}, {}};
    for (I i = 0; i < n; ++i) {
      a.index.push_back(i), a.value.push_back(i + 1 < n ? weight : 1);
      if (i + 1 < n) a.index.push_back(i + 1), a.value.push_back(-weight);
      a.start.push_back(a.count());
    }
    Problem<T, I> p(a);
    ASSERT_EQ(p.hint(OZR_SPARSE_QR_DROP_COLUMNS), 0);
    ASSERT_EQ(p.all(), 0);
    EXPECT_EQ(std::ranges::count(p.x, 0), 0) << weight;
  }
}

TYPED_TEST(SparseQrSolutions, NeedTheHintForAZeroOnTheDiagonal) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const struct {
    Csr<T, I> a;
    int dropped;
  } cases[] = {
      {{3, 2, 0, {0, 2, 4, 5}, {0, 1, 0, 1, 0}, {1, 0, 2, 0, 3}}, 1},  // a column of zeros
      {{3, 3, 0, {0, 3, 3, 3}, {0, 1, 2}, {1, 2, 3}}, 2},              // fewer rows than pivots
      {{2, 2, 0, {0, 1, 2}, {0, 1}, {0, 0}}, 2},                       // nothing but zeros
  };
  for (const auto& [a, dropped] : cases) {
    Problem<T, I> p(a);
    ASSERT_EQ(p.reorder(), 0);
    for (const int hint : {0, 1, 0}) {
      ASSERT_EQ(p.hint(hint), 0);
      ASSERT_EQ(p.factorize(), 0);
      EXPECT_EQ(p.qmult(), 0);
      EXPECT_EQ(p.rsolve(p.x), hint ? 0 : OZR_SPARSE_INVALID_VALUE);
      EXPECT_EQ(p.solve(), hint ? 0 : OZR_SPARSE_INVALID_VALUE);
      EXPECT_EQ(std::ranges::count(p.x, hint ? 0 : p.unwritten), hint ? dropped : p.n);
    }
  }
}

}  // namespace
}  // namespace ozr::test
