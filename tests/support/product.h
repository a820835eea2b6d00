// A matrix multiply with its operands, for the tests of every routine that does one.
#pragma once

#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {

struct Shape {
  int64_t m, n, k;
};

template <class T>
struct Product {
  Shape s;
  const char *ta, *tb;
  T alpha, beta;
  Dense<T> a, b, c;

  Product(Shape shape, const char* transa = "N", const char* transb = "N", T with_beta = T(0), int64_t padding = 3)
      : s(shape),
        ta(transa),
        tb(transb),
        alpha(real_t<T>(1.5)),
        beta(with_beta),
        a(*ta == 'N' ? random_matrix<T>(s.m, s.k, 1, padding) : random_matrix<T>(s.k, s.m, 1, padding)),
        b(*tb == 'N' ? random_matrix<T>(s.k, s.n, 2, padding) : random_matrix<T>(s.n, s.k, 2, padding)),
        c(random_matrix<T>(s.m, s.n, 3, padding)) {
    if (beta == T(0)) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));  // must not be read
  }
  Dense<T> threaded() const {
    return by([](auto... x) { entry::gemm(x...); });
  }
  // C after this routine.
  template <class Gemm>
  Dense<T> by(Gemm gemm) const {
    Dense<T> to = c;
    gemm(ta, tb, &s.m, &s.n, &s.k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, to.ptr(), &to.ld);
    return to;
  }
  // Compares found * X with alpha*op(A)*(op(B)*X) + beta*C*X for a few random columns X.
  bool is_right(const Dense<T>& found) const {
    const auto x = random_matrix<T>(s.n, 2, 4);
    auto expected = multiply(apply(*ta, a), multiply(apply(*tb, b), x));
    const auto before = beta == T(0) ? Dense<T>(s.m, 2) : multiply(c, x);
    for (int64_t j = 0; j < 2; ++j)
      for (int64_t i = 0; i < s.m; ++i) expected(i, j) = alpha * expected(i, j) + beta * before(i, j);
    return difference(multiply(found, x), expected) <= tolerance<T>(std::sqrt(s.k + s.n));
  }
};

// The plain product takes this road, and one with other letters and an old C is as right.
template <class T>
void expect_products_on(const char* name, const Product<T>& plain) {
  const Road road(name);
  EXPECT_TRUE(plain.is_right(plain.threaded()));
  EXPECT_EQ(road.runs(), 1);
  const Product<T> other(plain.s, "C", "T", T(real_t<T>(-0.5)));
  EXPECT_TRUE(other.is_right(other.threaded()));
}

}  // namespace ozr::test
