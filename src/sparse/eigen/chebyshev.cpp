/*
 * Steps a block of vectors up the recurrence T_(k+1) = 2 S T_k - T_(k-1) and sums up what each
 * degree yields. Recurrence::advance makes one operator product for a step and shows every fresh
 * chunk to a visitor. Moments takes inner products there, PolynomialFilter adds weighted terms to
 * its result. Both must put degree 0 into the newer block before the first advance. exact_moments
 * runs the same steps on dense matrices and reads the traces off the diagonal.
 */
#include "sparse/eigen/chebyshev.h"

#include <numbers>

#include "core/blas/kernels.h"
#include "sparse/row_teams.h"

namespace ozr::eigen {
namespace {

// next := factor (product - center current) - next; the first step has no term before it.
template <class T>
OZR_HOT void three_terms(int64_t count, bool first, T factor, T center, const T* product, const T* current, T* next) {
  // On entry next holds the term before current and is overwritten in place. In the first step its
  // old contents are left out, so they may be anything.
  for (int64_t i = 0; i < count; ++i) next[i] = factor * (product[i] - center * current[i]) - (first ? 0 : next[i]);
}

}  // namespace

// The product is made before the swap, so a failure leaves the degree and both blocks as they
// were. After the swap older_ is the current term, and newer_ holds the one before it until
// three_terms replaces that. Threads call visit at the same time, so it may write only what
// belongs to its own range.
template <class T>
template <class Visit>
int Recurrence<T>::advance(Visit visit) {
  if (const int status = op.apply(newer(), product_.data(), columns_)) return status;
  std::swap(newer_, older_);
  const bool first = degree_++ == 0;
  const T factor = (first ? 1 : 2) / domain_.half_width(), center = domain_.center();
  run_team(sparse::threads_for(size), [&](Team team) {
    const Range mine = block_split(size, team.size, team.rank, chunk);
    for (int64_t i = mine.first; i < mine.end(); i += chunk) {
      const int64_t count = std::min(chunk, mine.end() - i);
      three_terms(count, first, factor, center, &product_[i], &older_[i], &newer_[i]);
      visit(Range{i, count});
    }
  });
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int Moments<T>::start(double* moments) {
  const int64_t size = terms_.size;
  // Two sums for each chunk, with one more chunk for the remainder: 5000 elements in chunks of
  // 2048 need 3 chunks, so 6 sums.
  sums_ = WorkArray<T>(2 * (size / terms_.chunk + 1));
  // Without symmetry each moment is a product with the probes themselves, so they are kept. A
  // symmetric operator makes do with the older block.
  first_ = WorkArray<T>(terms_.op.symmetric() ? 0 : size);
  if (!terms_ || !sums_ || !first_) return OZR_SPARSE_NO_MEMORY;
  T* const probes = terms_.newer();
  Random{}.fill(size, probes);
  if (!terms_.op.symmetric()) std::copy_n(probes, size, first_.data());
  moments[0] = 0;
  for (int64_t i = 0; i < size; ++i) moments[0] += double{probes[i]} * probes[i];
  moments[0] /= probes_;
  known_ = 1;
  return OZR_SPARSE_SUCCESS;
}

// A symmetric operator gives two moments for each product, since 2 T_i T_j = T_(i+j) + T_(i-j).
template <class T>
int Moments<T>::extend(int64_t count, double* moments) {
  // known_ stays 0 if start fails, so a later call begins anew; otherwise the probes are drawn
  // only once.
  if (known_ == 0)
    if (const int status = start(moments)) return status;
  const bool twice = terms_.op.symmetric();
  // The first product gives moment 1. From then on a symmetric operator adds two in each pass, so
  // an odd count such as 3 would also write moments[3].
  while (known_ < count) {
    const int status = terms_.advance([&](Range r) {
      const T *const newer = terms_.newer() + r.first, *const other = twice ? terms_.older() : first_.data();
      T* const sums = &sums_[2 * (r.first / terms_.chunk)];
      sums[0] = kernel::dot(&r.count, newer, &unit, other + r.first, &unit);
      sums[1] = twice ? kernel::dot(&r.count, newer, &unit, newer, &unit) : 0;
    });
    if (status) return status;
    double mixed = 0, square = 0;
    // Added up in the order of the chunks, whichever thread filled them.
    for (int64_t k = 0; k * terms_.chunk < terms_.size; ++k) mixed += sums_[2 * k], square += sums_[2 * k + 1];
    mixed /= probes_;
    if (twice && known_ > 1) {
      // square_ is still that of the previous pass: with T_1 it gives moment 2 = 2 |T_1 x|^2 -
      // moment 0. The mixed product of T_2 and T_1 then gives moment 3.
      moments[known_++] = 2 * square_ - moments[0];
      mixed = 2 * mixed - moments[1];
    }
    moments[known_++] = mixed;
    square_ = square / probes_;
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T>
int exact_moments(const Triangle<T>& a, Interval domain, int64_t count, double* moments) {
  const int64_t n = a.n;
  WorkArray<T> s(n * n), newer(n * n), older(n * n), product(n * n);
  if (!s || !newer || !older || !product) return OZR_SPARSE_NO_MEMORY;
  std::fill_n(s.data(), n * n, T(0));
  std::fill_n(newer.data(), n * n, T(0));
  for (int64_t i = 0; i < n; ++i) {
    newer[i + i * n] = 1;
    // The triangle counts from 1. Each entry is added once and mirrored, which leaves a diagonal
    // entry single; repeated entries add up.
    for (int64_t p = a.start[i] - 1; p < a.start[i + 1] - 1; ++p)
      s[i + (a.index[p] - 1) * n] = s[a.index[p] - 1 + i * n] += a.values[p];
  }
  for (int64_t k = 0; k < count; ++k) {
    if (k > 0) {
      multiply("NN", n, n, n, s.data(), n, newer.data(), n, product.data(), n);
      std::swap(newer, older);
      three_terms<T>(n * n, k == 1, (k == 1 ? 1 : 2) / domain.half_width(), domain.center(), product.data(),
                     older.data(), newer.data());
    }
    moments[k] = 0;
    for (int64_t i = 0; i < n; ++i) moments[k] += newer[i + i * n];
  }
  return OZR_SPARSE_SUCCESS;
}

template <class T>
double PolynomialFilter<T>::coefficient(int64_t k) const {
  // These are angles, and acos falls, so low is the larger one. For the upper half of the domain
  // they are pi/2 and 0, which gives coefficients 1/2, 2/pi, 0.
  const double low = domain_.angle(inside_.low), high = domain_.angle(inside_.high);
  return (k == 0 ? low - high : 2 * (std::sin(k * low) - std::sin(k * high)) / k) / std::numbers::pi;
}

template <class T>
double PolynomialFilter<T>::at(double value) const {
  const double angle = domain_.angle(value);
  double sum = 0;
  // T_k of a cosine is cos(k angle), so this is the factor that apply gives an eigenvector with
  // this eigenvalue.
  for (int64_t k = 0; k < count_; ++k) sum += coefficient(k) * std::cos(k * angle);
  return sum;
}

template <class T>
int PolynomialFilter<T>::apply(const T* x, T* y) {
  T weight = coefficient(0);
  terms_.restart();
  entry::copy(&terms_.size, x, &unit, terms_.newer(), &unit);
  entry::copy(&terms_.size, x, &unit, y, &unit);
  entry::scal(&terms_.size, &weight, y, &unit);
  for (int64_t k = 1; k < count_; ++k) {
    weight = coefficient(k);
    // Each chunk adds to its own part of y only. If a later product fails, y is left with a
    // partial sum.
    const int status = terms_.advance(
        [&](Range r) { kernel::axpy(&r.count, &weight, terms_.newer() + r.first, &unit, y + r.first, &unit); });
    if (status) return status;
  }
  return OZR_SPARSE_SUCCESS;
}

#define INSTANTIATE(p, T)             \
  template class Moments<T>;          \
  template class PolynomialFilter<T>; \
  template int exact_moments(const Triangle<T>&, Interval, int64_t, double*);
OZR_FOR_REAL(INSTANTIATE)

}  // namespace ozr::eigen
