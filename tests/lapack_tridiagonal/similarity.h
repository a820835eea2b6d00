// Checks of a reduction to tridiagonal form: Q is unitary and Q^H*A*Q is the tridiagonal matrix, or just the
// spectra.
#pragma once

#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {

template <class T>
struct Tridiagonal {
  explicit Tridiagonal(int64_t n) : d(n), e(std::max<int64_t>(n - 1, 0)), tau(e.size()) {}
  std::vector<real_t<T>> d, e;
  std::vector<T> tau;

  Dense<T> dense() const {
    const auto n = static_cast<int64_t>(d.size());
    Dense<T> t(n, n);
    for (int64_t i = 0; i < n; ++i) t(i, i) = d[i];
    for (int64_t i = 0; i + 1 < n; ++i) t(i + 1, i) = t(i, i + 1) = e[i];
    return t;
  }
};

template <class T>
void expect_similar(const Dense<T>& a, const Dense<T>& q, const Tridiagonal<T>& t) {
  const double enough = 4 * tolerance<T>(a.rows);
  const auto qh = apply('C', q);
  Dense<T> identity(a.rows, a.rows);
  for (int64_t i = 0; i < a.rows; ++i) identity(i, i) = 1;
  EXPECT_LT(difference(multiply(qh, q), identity), enough);
  EXPECT_LT(difference(multiply(qh, multiply(a, q)), t.dense()), enough);
}

// Eigenvalues of A by the serial dense solver beside those of the tridiagonal matrix.
template <class T>
void expect_same_spectrum(Dense<T> a, Tridiagonal<T> t) {
  const int64_t n = a.rows, lwork = 64 * n + 64;
  std::vector<real_t<T>> values(n), rwork(3 * n + 1);
  std::vector<T> work(lwork);
  int64_t info = 1;
  if constexpr (is_complex<T>)
    entry::heev("N", "L", &n, a.ptr(), &a.ld, values.data(), work.data(), &lwork, rwork.data(), &info);
  else entry::syev("N", "L", &n, a.ptr(), &a.ld, values.data(), work.data(), &lwork, &info);
  ASSERT_EQ(info, 0);
  entry::sterf(&n, t.d.data(), t.e.data(), &info);
  ASSERT_EQ(info, 0);
  EXPECT_LT(difference(t.d, values), tolerance<T>(n));
}

}  // namespace ozr::test
