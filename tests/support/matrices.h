// Seeded matrices and vectors, dense references and residuals for all tests. Dense storage is by columns.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

#include "common/builds.h"

namespace ozr::test {

// Not by a distribution of the standard library, whose numbers change with its version.
template <class T>
T random_value(std::mt19937_64& generator) {
  const auto part = [&generator] { return real_t<T>(generator()) * real_t<T>(0x1p-63) - 1; };
  if constexpr (is_complex<T>) {
    const auto re = part();
    return T(re, part());
  } else {
    return part();
  }
}

template <class T>
std::vector<T> random_vector(int64_t n, uint64_t seed = 1) {
  std::mt19937_64 generator(seed);
  std::vector<T> v(n);
  for (T& x : v) x = random_value<T>(generator);
  return v;
}

// A dense matrix with its leading dimension; rows beyond `rows` are padding that nobody may touch.
template <class T>
struct Dense {
  int64_t rows = 0, columns = 0, ld = 1;
  std::vector<T> data;

  Dense() = default;
  Dense(int64_t r, int64_t c, int64_t padding = 0)
      : rows(r), columns(c), ld(std::max<int64_t>(1, r + padding)), data(ld * std::max<int64_t>(c, 1)) {}
  T& operator()(int64_t i, int64_t j) { return data[i + j * ld]; }
  const T& operator()(int64_t i, int64_t j) const { return data[i + j * ld]; }
  T* ptr() { return data.data(); }
  const T* ptr() const { return data.data(); }
};

template <class T>
Dense<T> random_matrix(int64_t m, int64_t n, uint64_t seed = 1, int64_t padding = 0) {
  Dense<T> a(m, n, padding);
  a.data = random_vector<T>(a.data.size(), seed);
  return a;
}

// op(A) for 'N', 'T', 'C'.
template <class T>
Dense<T> apply(char op, const Dense<T>& a) {
  if (op == 'N' || op == 'n') return a;
  Dense<T> b(a.columns, a.rows);
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i) b(j, i) = op == 'C' || op == 'c' ? conjugate(a(i, j)) : a(i, j);
  return b;
}

template <class T>
Dense<T> multiply(const Dense<T>& a, const Dense<T>& b) {
  Dense<T> c(a.rows, b.columns);
  for (int64_t j = 0; j < b.columns; ++j)
    for (int64_t l = 0; l < a.columns; ++l)
      for (int64_t i = 0; i < a.rows; ++i) c(i, j) += a(i, l) * b(l, j);
  return c;
}

// Symmetric, or Hermitian where `conjugated`; the diagonal is real then.
template <class T>
Dense<T> random_symmetric(int64_t n, uint64_t seed = 1, bool conjugated = is_complex<T>) {
  auto a = random_matrix<T>(n, n, seed);
  for (int64_t j = 0; j < n; ++j) {
    if (conjugated) a(j, j) = std::real(a(j, j));
    for (int64_t i = 0; i < j; ++i) a(j, i) = conjugated ? conjugate(a(i, j)) : a(i, j);
  }
  return a;
}

// Hermitian positive definite and well conditioned.
template <class T>
Dense<T> random_definite(int64_t n, uint64_t seed = 1) {
  auto a = random_symmetric<T>(n, seed);
  for (int64_t j = 0; j < n; ++j) a(j, j) += real_t<T>(2 * n);
  return a;
}

template <class T>
Dense<T> random_banded(int64_t m, int64_t n, int64_t below, int64_t above, uint64_t seed = 1) {
  auto a = random_matrix<T>(m, n, seed);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i)
      if (i > j + below || j > i + above) a(i, j) = 0;
  return a;
}

// Largest difference, relative to the largest element of the reference; not a number counts as infinite.
template <class T>
double difference(const Dense<T>& found, const Dense<T>& reference) {
  double largest = 0, scale = 1e-300;
  for (int64_t j = 0; j < reference.columns; ++j)
    for (int64_t i = 0; i < reference.rows; ++i) {
      const double d = std::abs(found(i, j) - reference(i, j));
      largest = std::isnan(d) ? std::numeric_limits<double>::infinity() : std::max(largest, d);
      scale = std::max<double>(scale, std::abs(reference(i, j)));
    }
  return largest / scale;
}
template <class T>
double difference(const std::vector<T>& found, const std::vector<T>& reference) {
  Dense<T> a, b;
  a.rows = b.rows = a.ld = b.ld = static_cast<int64_t>(reference.size());
  a.columns = b.columns = 1;
  a.data = found;
  b.data = reference;
  return found.size() == reference.size() ? difference(a, b) : std::numeric_limits<double>::infinity();
}

// Room for rounding in a computation of about `steps` operations an element.
template <class T>
double tolerance(double steps = 1) {
  return 8 * std::numeric_limits<real_t<T>>::epsilon() * std::max(1.0, steps);
}

}  // namespace ozr::test
