// What the tests of analysed solves and sweeps share.
#pragma once

#include "support/handles.h"
#include "support/run.h"

namespace ozr::test {

// A grid whose lines are no multiple of a slice and whose planes make several colours. Some lines couple near
// neighbours only, some farther ones too, some none: slices get blocks of every kind. The diagonal is dominant.
template <class T, class I>
Csr<T, I> uneven_grid(bool symmetric = false) {
  constexpr int width = 19, lines = 3, planes = 5, n = width * lines * planes;
  const Dense<T> values = symmetric ? random_symmetric<T>(n, 1, false) : random_matrix<T>(n, n);
  Csr<T, I> a{n, n, 0, {0}, {}, {}};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) {
      const int distance = std::abs(i - j), line = std::min(i, j) / width, reach = line == 7 ? 0 : line % 2 ? 3 : 1;
      const bool along = i / width == j / width && distance <= reach;
      const bool across = distance == width * lines || (distance == width && line % lines != lines - 1);
      // Distance 89, with a condition on the row alone, makes the pattern itself unsymmetric: (90,
      // 1) is stored as 90 is a multiple of 5, while (1, 90) is not, as 1 is no multiple of 7.
      const bool one_way = !symmetric && distance == 2 * width * lines - 25 && (i > j ? i % 5 == 0 : i % 7 == 0);
      if (!along && !across && !one_way) continue;
      a.index.push_back(j);
      // A row has at most 12 entries off the diagonal: six along, four across and two one way.
      // Divided by 12, their sizes add up to no more than the largest random value.
      a.value.push_back(values(i, j) / T(12) + T(i == j ? 2 : 0));
    }
    a.start.push_back(static_cast<I>(a.index.size()));
  }
  return a;
}

template <class T>
std::vector<T> times(const Dense<T>& a, const std::vector<T>& x) {
  Dense<T> column(a.columns, 1);
  column.data = x;
  return multiply(a, column).data;
}

// A refused request is recorded but does not end the function: the optimisation still runs, and
// its status is what the caller gets.
template <class T, class I>
int analyse(Owner<T, I>& a, int kind, int op, ozr_sparse_descriptor d, int calls = 100) {
  EXPECT_EQ((Sparse<T, I>::request(a.handle, kind, op, d, OZR_SPARSE_BY_COLUMNS, calls)), OZR_SPARSE_SUCCESS);
  return Sparse<T, I>::optimize(a.handle);
}

// The solution is checked by multiplying it back: op(A) * y has to give alpha * b, so no reference
// solver is needed.
template <class T, class I>
void expect_solve(Stored<T, I>& a, int op, ozr_sparse_descriptor d, T alpha = T(0.5)) {
  SCOPED_TRACE(testing::Message() << "op " << op << ", descriptor " << d.type << ' ' << d.fill << ' ' << d.diagonal);
  auto b = random_vector<T>(a.dense.rows);
  // An element that the solve leaves unwritten stays NaN and cannot pass for a result.
  std::vector<T> y(b.size(), T(NAN));
  ASSERT_EQ((Sparse<T, I>::trsv(op, alpha, a.handle, d, b.data(), y.data())), OZR_SPARSE_SUCCESS);
  // Only after the call, which takes alpha and the unscaled b.
  for (T& v : b) v *= alpha;
  EXPECT_LT(difference(times(applied(op, described(a.dense, as_solved(d), a.arrays().bs)), y), b), tolerance<T>(10));
}

// With and without the product. The old x must not be read for alpha 0.
template <class T, class I>
void expect_sweep(Stored<T, I>& a, ozr_sparse_descriptor d, T alpha) {
  const Dense<T> m = d.fill == OZR_SPARSE_FULL ? a.dense : described(a.dense, d);
  const auto b = random_vector<T>(m.rows);
  const auto start = alpha == T(0) ? std::vector<T>(m.rows, T(NAN)) : random_vector<T>(m.rows, 2);
  const auto expected = gauss_seidel(m, alpha, b, start);
  std::vector<T> x = start, y(m.rows, T(NAN));
  ASSERT_EQ((Sparse<T, I>::symgs(OZR_SPARSE_PLAIN, a.handle, d, alpha, b.data(), x.data())), OZR_SPARSE_SUCCESS);
  EXPECT_LT(difference(x, expected), tolerance<T>(10));
  // The first sweep has overwritten x, and the second must begin from the same values to have the
  // same expected result.
  x = start;
  ASSERT_EQ((Sparse<T, I>::symgs_mv(OZR_SPARSE_PLAIN, a.handle, d, alpha, b.data(), x.data(), y.data())),
            OZR_SPARSE_SUCCESS);
  EXPECT_LT(difference(x, expected), tolerance<T>(10));
  // The product is that with the new x, not with the one passed in.
  EXPECT_LT(difference(y, times(m, expected)), tolerance<T>(10));
}

// Keeps the dense form of `a` as the reference for the checks above, whatever storage is chosen.
// Unless told otherwise, indices start from 1 and the storage is untidy.
template <class T, class I>
struct Given : Stored<T, I> {
  explicit Given(const Csr<T, I>& a, Storage how = {.base = 1, .untidy = true}) : Stored<T, I>(how, a) {
    this->dense = a.dense();
  }
};

inline constexpr ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
inline constexpr ozr_sparse_descriptor upper{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT};
constexpr ozr_sparse_descriptor symmetric(int fill) { return {OZR_SPARSE_SYMMETRIC, fill, OZR_SPARSE_NON_UNIT}; }
constexpr ozr_sparse_descriptor unit(ozr_sparse_descriptor d) { return {d.type, d.fill, OZR_SPARSE_UNIT}; }

}  // namespace ozr::test
