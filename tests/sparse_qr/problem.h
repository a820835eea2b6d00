// A least-squares problem in a handle, and its dense reference.
#pragma once

#include "ozr/lapack.h"
#include "support/run.h"
#include "support/sparse_qr.h"

namespace ozr::test {

using QrBuilds =
    ::testing::Types<Build<float, int32_t>, Build<double, int32_t>, Build<float, int64_t>, Build<double, int64_t>>;

// Goes row by row, so columns come out ascending and count from 0: a first row 0, 3, 0, 2 gives
// indices 1 and 3 and start 0, 2. The zero test looks at the unscaled entry, so results with
// different scales share one pattern.
template <class T, class I>
Csr<T, I> compressed(const Dense<double>& a, double scale = 1) {
  Csr<T, I> c{I(a.rows), I(a.columns), 0, {0}, {}, {}};
  for (I i = 0; i < a.rows; ++i) {
    for (I j = 0; j < a.columns; ++j)
      if (a(i, j) != 0) c.index.push_back(j), c.value.push_back(a(i, j) * scale);
    c.start.push_back(c.count());
  }
  return c;
}

// For a matrix of full column rank.
inline std::vector<double> least_squares(Dense<double> a, std::vector<double> b) {
  const int64_t one = 1, room = 64 * a.rows;
  std::vector<double> tau(a.columns), work(room);
  int64_t info = 0;
  // Leaves R on and above the diagonal and the reflectors below it, which the next call applies
  // transposed to b. Both arguments are copies, so the caller's data survive.
  ozr_lapack_dgeqrf(&a.rows, &a.columns, a.ptr(), &a.ld, tau.data(), work.data(), &room, &info);
  ozr_lapack_dormqr("L", "T", &a.rows, &one, &a.columns, a.ptr(), &a.ld, tau.data(), b.data(), &a.rows, work.data(),
                    &room, &info);
  // The entries cut off hold the residual and have no part in the triangular system.
  b.resize(a.columns);
  // Once b[j] is final, its share is taken from the rows above. Full rank keeps a(j, j) from being
  // zero.
  for (int64_t j = a.columns - 1; j >= 0; --j) {
    b[j] /= a(j, j);
    for (int64_t i = 0; i < j; ++i) b[i] -= a(i, j) * b[j];
  }
  return b;
}

template <class T>
std::vector<double> widened(const std::vector<T>& x) {
  return {x.begin(), x.end()};
}

// The calls give their status, and their result in x.
template <class T, class I>
struct Problem : Stored<T, I> {
  using Qr = SparseQr<T, I>;
  using Stored<T, I>::handle;
  static constexpr T unwritten = 77;
  static constexpr int plain = OZR_SPARSE_PLAIN, layout = OZR_SPARSE_BY_COLUMNS;

  I m, n;
  // Needs m, which must therefore stay declared before b.
  std::vector<T> b = random_vector<T>(m, 5), x;

  explicit Problem(const Csr<T, I>& a, Storage how = {}) : Stored<T, I>(how, a), m(a.rows), n(a.columns) {}

  int hint(int code) { return Qr::set_hint(handle, code); }
  int reorder() { return Qr::reorder(handle, general); }
  int factorize(const T* values = nullptr) { return Qr::factorize(handle, values); }
  int solve() { return Qr::solve(plain, handle, nullptr, layout, 1, fresh(n), n, b.data(), m); }
  int qmult() { return Qr::qmult(plain, handle, layout, 1, fresh(m), m, b.data(), m); }
  int rsolve(std::vector<T> c) { return Qr::rsolve(plain, handle, layout, 1, fresh(n), n, c.data(), m); }
  int all() { return Qr::all(plain, handle, general, layout, 1, fresh(n), n, b.data(), m); }

  // Runs while a call's arguments are evaluated, so x has its size and its marks before the
  // routine starts, and untouched() can tell afterwards whether anything was written.
  T* fresh(int64_t length) {
    x.assign(length, unwritten);
    return x.data();
  }
  bool untouched() const { return std::ranges::count(x, unwritten) == std::ssize(x); }
  double error(const Dense<double>& a) const { return difference(widened(x), least_squares(a, widened(b))); }
};

}  // namespace ozr::test
