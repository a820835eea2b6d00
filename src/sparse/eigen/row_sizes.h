// How large the rows of A - s B are, by its diagonal. Beside huge rows, such as those of supports that a penalty holds,
// products with the matrix lose what is small. Factors lose only what is small beside its own row: so an inverse still
// has the eigenvalues whose vectors live on small rows.
#pragma once

#include <limits>

#include "core/eigen/dense.h"
#include "core/eigen/factors.h"

namespace ozr::eigen {

template <class T>
class RowSizes {
 public:
  // A missing B is the identity. False without memory.
  [[nodiscard]] bool read(const Triangle<T>& a, const Triangle<T>& b) {
    n_ = a.n;
    for (auto* line : {&a_, &b_, &quotients_}) *line = WorkArray<T>(n_);
    if (!a_ || !b_ || !quotients_) return false;
    add(a, a_.data());
    if (b) add(b, b_.data());
    else std::fill_n(b_.data(), n_, T(1));
    for (int64_t i = 0; i < n_; ++i) quotients_[i] = a_[i] / b_[i];
    return true;
  }
  // Of the rows that a vector lives on; the largest for any of these vectors.
  double under(const T* x, int64_t vectors, double shift) const {
    double largest = 0;
    for (const T* const end = x + vectors * n_; x != end; x += n_) {
      const double noise = 32 * std::numeric_limits<T>::epsilon() * entry::nrm2(&n_, x, &unit);
      double size = 0, length = 0;
      for (int64_t i = 0; i < n_; ++i) {
        if (std::abs(x[i]) <= noise) continue;
        size += std::abs(a_[i] - shift * b_[i]) * x[i] * x[i];
        length += double{b_[i]} * x[i] * x[i];
      }
      largest = std::max(largest, size / length);
    }
    return largest;
  }
  // Of most of the vector, by the mean of the logarithms. A trace of it on a huge row doesn't count.
  double under_most(const T* x) const {
    double logarithms = 0, length = 0;
    for (int64_t i = 0; i < n_; ++i) {
      if (a_[i] == 0) continue;
      const double part = double{b_[i]} * x[i] * x[i];
      logarithms += part * std::log(std::abs(double{a_[i]}) / b_[i]);
      length += part;
    }
    return length > 0 ? std::exp(logarithms / length) : 0;
  }
  // Of the last one, if eigenvalues from that end of the spectrum live on a row each.
  double under_last(int64_t eigenvalues, bool largest) const {
    const int64_t place = largest ? n_ - eigenvalues : eigenvalues - 1;
    std::nth_element(quotients_.data(), &quotients_[place], quotients_.data() + n_);
    return std::abs(quotients_[place]);
  }

 private:
  void add(const Triangle<T>& m, T* diagonal) const {
    std::fill_n(diagonal, n_, T(0));
    for (int64_t i = 0; i < n_; ++i)
      for (int64_t p = m.start[i] - 1; p < m.start[i + 1] - 1; ++p)
        if (m.index[p] == i + 1) diagonal[i] += m.values[p];
  }

  int64_t n_ = 0;
  WorkArray<T> a_, b_;  // diagonals
  WorkArray<T> quotients_;
};

}  // namespace ozr::eigen
