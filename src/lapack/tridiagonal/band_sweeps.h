// Bulge chasing: sweep s makes column s of a symmetric or Hermitian band tridiagonal with one reflector, and
// chases the bulge that this raises down the band, kd rows a step. Many sweeps run at once, each a few steps
// behind the one before.
#pragma once

#include "core/blas/symmetric_columns.h"
#include "core/lapack/householder.h"
#include "core/lapack/serial.h"
#include "lapack/support.h"
#include "lapack/sweep_pipeline.h"

namespace ozr::lapack {

// Blocks of the band as ordinary matrices: element (i, j) of A is at(i, j). There are 2*kd diagonals, bulges
// included.
template <class T>
struct Band {
  T* first;  // where A(0, 0) is
  int64_t n, kd, ldab;
  bool upper;

  int64_t ld() const { return ldab - 1; }
  T* at(int64_t i, int64_t j) const { return first + i + j * ld(); }

  void clear_bulges() const {
    for (int64_t j = 0; j < n - kd; ++j)
      for (int64_t k = kd + 1; k < std::min(2 * kd, n - j); ++k) *(upper ? at(j, j + k) : at(j + k, j)) = T(0);
  }
};

template <class T>
class BandSweeps {
 public:
  // Real matrices are tridiagonal without the last sweep; complex ones need it to get a real last element.
  static constexpr int64_t shortest = is_complex<T> ? 1 : 2;
  int64_t sweeps() const { return std::max<int64_t>(band_.n - shortest, 0); }

  BandSweeps(const Band<T>& band, real_t<T>* d, real_t<T>* e, int64_t threads)
      : band_(band), d_(d), e_(e), pipeline_(sweeps()), scratch_(2 * band.kd * threads) {}
  explicit operator bool() const { return pipeline_ && scratch_; }

  // Takes sweeps before `end`, `together` at a time, until none is left; all threads call it. Calls
  // keep(sweep, row, length, v, tau) for every reflector.
  template <class Keep>
  void run(Team team, int64_t end, int64_t together, Keep&& keep) {
    T *const v = scratch_.data() + team.rank * 2 * band_.kd, *const w = v + band_.kd;
    const auto steps = [this](int64_t sweep) { return (band_.n - shortest - sweep - 1) / band_.kd + 1; };
    pipeline_.run(end, together, steps, [&](int64_t sweep, int64_t number) {
      const int64_t row = sweep + 1 + number * band_.kd, length = std::min(band_.kd, band_.n - row);
      const T tau = step(number == 0 ? sweep : row - band_.kd, row, length, v, w);
      keep(sweep, row, length, v, tau);
    });
  }

  // How many sweeps `threads` threads can take at a time and still all find room in the band.
  int64_t room_for(int64_t threads) const {
    return std::clamp<int64_t>(band_.n / band_.kd / (SweepPipeline::distance * threads), 1, 8);
  }

  // What no sweep has touched.
  void finish() const {
    for (int64_t i = sweeps(); i < band_.n; ++i) {
      d_[i] = std::real(*band_.at(i, i));
      if (i + 1 < band_.n) e_[i] = std::real(*(band_.upper ? band_.at(i, i + 1) : band_.at(i + 1, i)));
    }
  }

 private:
  // Reduces column `column` from `row` on, and both sides of the matrix by its reflector.
  T step(int64_t column, int64_t row, int64_t length, T* v, T* w) const {
    const bool upper = band_.upper, chases = row > column + 1;
    const int64_t stride = upper ? band_.ld() : 1, between = row - column - 1, after = row + length;
    const int64_t below = std::min(band_.kd, band_.n - after);
    T* const x = upper ? band_.at(column, row) : band_.at(row, column);
    for (int64_t i = 0; i < length; ++i) v[i] = upper ? conjugate(x[i * stride]) : x[i * stride];
    T tau = 0;
    kernel::reflect(length, v, v + 1, 1, &tau);
    const T beta = std::real(v[0]);
    v[0] = T(1);
    if (chases) {
      std::fill_n(w, length, T(0));
      w[0] = beta;
    } else {
      d_[column] = std::real(*band_.at(column, column));
      e_[column] = std::real(beta);
    }
    for (int64_t i = 0; i < length; ++i) x[i * stride] = chases ? w[i] : v[i];
    if (tau == T(0)) return tau;

    // The upper triangle holds the mirrored blocks, so the sides change places.
    if (upper) from_right(between, length, band_.at(column + 1, row), v, tau, w);
    else from_left(length, between, band_.at(row, column + 1), v, tau, w);
    both_sides(row, length, v, tau, w);
    if (upper) from_left(length, below, band_.at(row, after), v, tau, w);
    else from_right(below, length, band_.at(after, row), v, tau, w);
    return tau;
  }

  void from_left(int64_t m, int64_t n, T* b, const T* v, T tau, T* w) const {
    if (n <= 0) return;
    serial::gemv('C', m, n, T(1), b, band_.ld(), v, 1, T(0), w);
    serial::ger(m, n, -conjugate(tau), v, 1, w, 1, b, band_.ld());
  }
  void from_right(int64_t m, int64_t n, T* b, const T* v, T tau, T* w) const {
    if (m <= 0) return;
    serial::gemv('N', m, n, T(1), b, band_.ld(), v, 1, T(0), w);
    serial::ger(m, n, -tau, w, 1, v, 1, b, band_.ld());
  }
  void both_sides(int64_t row, int64_t n, const T* v, T tau, T* w) const {
    const kernel::FullColumns<T> block{band_.at(row, row), band_.ld()};
    std::fill_n(w, n, T(0));
    kernel::symv_columns(band_.upper, 0, n, 0, n, block, v, w);
    const T multiple = real_t<T>(-0.5) * std::norm(tau) * std::real(serial::dot(n, v, 1, w, 1));
    for (int64_t i = 0; i < n; ++i) w[i] = tau * w[i] + multiple * v[i];
    kernel::syr2_columns<T>(band_.upper, 0, n, 0, n, block, v, w);
  }

  const Band<T> band_;
  real_t<T>*const d_, *const e_;
  SweepPipeline pipeline_;
  const WorkArray<T> scratch_;
};

}  // namespace ozr::lapack
