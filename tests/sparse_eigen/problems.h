// Eigenproblems for the tests: dense matrices put behind handles, a call of the entries, and its judgement by dense
// LAPACK.
#pragma once

#include <array>
#include <optional>

#include "ozr/lapack.h"
#include "support/handles.h"
#include "support/run.h"

namespace ozr::test {

using RealBuilds =
    ::testing::Types<Build<float, int32_t>, Build<double, int32_t>, Build<float, int64_t>, Build<double, int64_t>>;
inline constexpr int methods[] = {OZR_EIGEN_KRYLOV_SCHUR, OZR_EIGEN_CONTOUR};
// Under this descriptor the entries above the diagonal must not be read. compressed() puts 99
// there, so a call that reads them gives wrong eigenvalues.
inline constexpr ozr_sparse_descriptor lower{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
inline constexpr ozr_sparse_descriptor upper{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT};

// Left without a definition, so a pair of types that gets no entries below fails to compile.
template <class T, class I>
struct Eigen;
// Pastes the names together: w = i4 and p = s give ozr_sparse_s_ev_i4 for float and int32_t.
#define OZR_ENTRIES(w, p, T, I)                           \
  template <>                                             \
  struct Eigen<T, I> {                                    \
    static constexpr auto ev = ozr_sparse_##p##_ev_##w;   \
    static constexpr auto gv = ozr_sparse_##p##_gv_##w;   \
    static constexpr auto svd = ozr_sparse_##p##_svd_##w; \
  };
// clang-format off
OZR_ENTRIES(i4, s, float, int32_t) OZR_ENTRIES(i4, d, double, int32_t)
OZR_ENTRIES(i8, s, float, int64_t) OZR_ENTRIES(i8, d, double, int64_t)
// clang-format on
#undef OZR_ENTRIES

    using Matrix = Dense<double>;

template <class Entry>
Matrix matrix_of(int64_t rows, int64_t columns, Entry entry) {
  Matrix a(rows, columns);
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) a(i, j) = entry(i, j);
  return a;
}
template <class Entry>
Matrix diagonal(int64_t n, Entry entry) {
  return matrix_of(n, n, [&](int64_t i, int64_t j) { return i == j ? entry(i) : 0; });
}
inline Matrix identity(int64_t n) {
  return diagonal(n, [](int64_t) { return 1.0; });
}
// Symmetric if square, with a diagonal that rises evenly from `first` to `last`, and a few small entries beside it.
inline Matrix ramp(int64_t rows, int64_t columns, double first, double last, double beside = 0.02) {
  return matrix_of(rows, columns, [&](int64_t i, int64_t j) {
    // The rise is spread over the shorter side: ramp(40, 40, -1, 2) goes from -1 to 2 in steps of
    // 3/39. The lower bound of 1 keeps a single row from dividing by zero.
    if (i == j) return first + (last - first) * i / std::max<int64_t>(std::min(rows, columns) - 1, 1);
    const int64_t apart = std::abs(i - j);
    // The sine depends on i + j alone, so swapping i and j gives the same entry and a square
    // matrix stays symmetric.
    return apart == 1 || apart == 7 ? beside * std::abs(last) * std::sin(1.0 + i + j) : 0;
  });
}

// Five-point Laplacian on side * side nodes. Distance is taken on the grid, not between numbers:
// with side 3, nodes 2 and 3 lie 2 + 1 = 3 apart, so their entry is 0.
inline Matrix square_grid(int64_t side) {
  return matrix_of(side * side, side * side, [=](int64_t i, int64_t j) -> double {
    const int64_t apart = std::abs(i % side - j % side) + std::abs(i / side - j / side);
    return apart == 0 ? 4 : apart == 1 ? -1 : 0;
  });
}

// Reduces A x = e B x to a standard problem with the Cholesky factor of B, which must be positive
// definite. The values come in ascending order, on which expect_values relies. Both matrices are
// taken by value because LAPACK overwrites them.
inline std::vector<double> dense_eigenvalues(Matrix a, Matrix b) {
  const int64_t n = a.rows, first_kind = 1, room = 64 * n;
  std::vector<double> values(n), work(room);
  int64_t info = 0;
  entry::potrf("L", &n, b.ptr(), &b.ld, &info);
  entry::sygst(&first_kind, "L", &n, a.ptr(), &a.ld, b.ptr(), &b.ld, &info);
  entry::syev("N", "L", &n, a.ptr(), &a.ld, values.data(), work.data(), &room, &info);
  return values;
}

struct Form {
  ozr_sparse_descriptor d = general;
  int base = 0, block_size = 1;
};

template <class T, class I>
Csr<T, I> compressed(const Matrix& a, ozr_sparse_descriptor d = general) {
  Csr<T, I> c{I(a.rows), I(a.columns), 0, {0}, {}, {}};
  for (I i = 0; i < a.rows; ++i) {
    for (I j = 0; j < a.columns; ++j) {
      const bool ignored = d.type != OZR_SPARSE_GENERAL && (d.fill == OZR_SPARSE_LOWER ? j > i : j < i);
      // Nonzero entries in the excluded triangle are kept as 99 rather than left out, so that
      // reading them spoils the result. For a lower fill this hits (0, 1) but not (1, 0).
      if (a(i, j) != 0) c.index.push_back(j), c.value.push_back(ignored ? 99 : a(i, j));
    }
    c.start.push_back(c.index.size());
  }
  return c;
}

// Builds the rows first and converts them if the block size exceeds 1; handle() then prefers the
// blocks. The block size must divide both dimensions.
template <class T, class I>
struct Wrapped {
  Stored<T, I> rows;
  Owner<T, I> blocks;

  Wrapped(const Matrix& a, Form form) : rows({.base = form.base, .untidy = true}, compressed<T, I>(a, form.d)) {
    if (form.block_size > 1) Sparse<T, I>::to_bsr(rows.handle, OZR_SPARSE_PLAIN, form.block_size, &blocks.handle);
  }
  auto* handle() const { return blocks.handle ? blocks.handle : rows.handle; }
};

struct Problem {
  Matrix a;
  std::optional<Matrix> b = {};  // gv
  const char* side = nullptr;    // svd
  Form form = {};

  Matrix operator_matrix() const {
    // Left singular vectors are eigenvectors of A A^T and right ones of A^T A, so a singular
    // problem can be judged as a symmetric eigenproblem.
    return !side ? a : *side == 'L' ? multiply(a, apply('T', a)) : multiply(apply('T', a), a);
  }
};

template <class T, class I>
struct Solver {
  static constexpr T untouched = -77;
  // Must be declared before a, b and n, which are initialized from it.
  const Problem problem;
  // Without problem.b a small identity takes its place, and run() does not pass it on.
  Wrapped<T, I> a{problem.a, problem.form}, b{problem.b.value_or(identity(6)), problem.form};
  std::array<I, OZR_EIGEN_WORDS> pm{0, sizeof(T) == 4 ? 5 : 11, 0, 0, 0, 0, 1, 0, 0};
  const int64_t n = problem.side && *problem.side == 'R' ? problem.a.columns : problem.a.rows;
  I k = -1;
  std::vector<T> e, x, res;

  Solver(Problem p, int method) : problem(std::move(p)) { pm[OZR_EIGEN_METHOD] = method; }

  int run(const char* which, I k0, bool with_x = true) {
    k = -1;
    // Refills the outputs before the call, so that wrote_nothing() can tell whether they were
    // touched. At least one element is kept, even for k0 <= 0, because e[0] is read there.
    e.assign(std::max<I>(k0, 1), untouched), res = e, x.assign(e.size() * n, untouched);
    T* const vectors = with_x ? x.data() : nullptr;
    const auto d = problem.form.d;
    if (problem.b)
      return Eigen<T, I>::gv(which, pm.data(), a.handle(), d, b.handle(), d, k0, &k, e.data(), vectors, res.data());
    if (!problem.side) return Eigen<T, I>::ev(which, pm.data(), a.handle(), d, k0, &k, e.data(), vectors, res.data());
    const bool left = *problem.side == 'L';
    return Eigen<T, I>::svd(which, problem.side, pm.data(), a.handle(), d, k0, &k, e.data(), left ? vectors : nullptr,
                            left ? nullptr : vectors, res.data());
  }

  bool wrote_nothing() const { return k == -1 && e[0] == untouched && res[0] == untouched && x[0] == untouched; }
  // A singular value of 3 stands for the eigenvalue 9. It is widened to double before the product,
  // so float rounding does not enter here.
  double eigenvalue(int64_t j) const { return problem.side ? double{e[j]} * e[j] : e[j]; }
  Matrix vectors() const {
    return matrix_of(n, k, [&](int64_t i, int64_t j) { return x[i + j * n]; });
  }
  // For each pair the largest element of A x - e B x.
  std::vector<double> defects() const {
    const Matrix v = vectors(), av = multiply(problem.operator_matrix(), v),
                 bv = problem.b ? multiply(*problem.b, v) : v;
    std::vector<double> largest(k);
    for (int64_t j = 0; j < k; ++j)
      for (int64_t i = 0; i < n; ++i) largest[j] = std::max(largest[j], std::abs(av(i, j) - eigenvalue(j) * bv(i, j)));
    return largest;
  }

  void expect_values(const char* which) const {
    const auto all = dense_eigenvalues(problem.operator_matrix(), problem.b.value_or(identity(n)));
    const double room = 10 * accuracy() * std::max(-all.front(), all.back());
    // The k largest sit at the end of the ascending list: with n = 10 and k = 3 they are all[7] to
    // all[9].
    for (int64_t j = 0; j < k; ++j)
      EXPECT_NEAR(eigenvalue(j), all[*which == 'L' ? n - k + j : j], room) << "value " << j;
  }

  // Runs the call, and judges all that it gives.
  void expect_solved(const char* which, I k0) {
    SCOPED_TRACE(testing::Message() << which << ", method " << pm[OZR_EIGEN_METHOD] << ", k0 " << k0);
    ASSERT_EQ(run(which, k0), OZR_SPARSE_SUCCESS);
    const int64_t wanted = std::min<int64_t>(k0, n);
    // In this one case the contour method may return fewer pairs than asked, but at least half,
    // rounded up: 3 of 5.
    const bool may_be_fewer = pm[OZR_EIGEN_METHOD] == OZR_EIGEN_CONTOUR && !problem.b && wanted < n;
    ASSERT_LE(k, wanted);
    ASSERT_GE(k, may_be_fewer ? (wanted + 1) / 2 : wanted);
    expect_values(which);
    double size = 0;
    for (const double entry : problem.operator_matrix().data) size = std::max(size, std::abs(entry));
    const Matrix v = vectors(), overlaps = multiply(apply('T', v), v);
    const auto defect = defects();
    for (int64_t j = 0; j < k; ++j) {
      EXPECT_LT(res[j], accuracy()) << "pair " << j;
      // Divides by the length of the vector, so that its scaling does not matter.
      EXPECT_LE(defect[j] / std::sqrt(overlaps(j, j)), 4 * accuracy() * size) << "pair " << j;
    }
    // Vectors of a generalized problem are orthogonal with respect to B, not to each other
    // directly, so the check is left out for them.
    EXPECT_TRUE(problem.b || difference(overlaps, identity(k)) < tolerance<T>(20)) << difference(overlaps, identity(k));
  }

  // A digits word of 5 gives 1e-4.
  double accuracy() const { return std::pow(10.0, 1 - pm[OZR_EIGEN_DIGITS]); }
};

}  // namespace ozr::test
