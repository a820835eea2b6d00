// The serial transform of lines of one length: out[k] = scale * sum of in[j] exp(-+2 pi i j k / n).
//
//   direct     lengths whose prime factors are small: several lines side by side, one a vector lane
//   two-level  one long line as columns and rows of a matrix, each of them direct and inside the cache
//   chirp      any other length as a convolution of a convenient one
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>

#include "common/work.h"
#include "core/fft/butterfly.h"

namespace ozr::fft {

template <class R>
std::complex<R> unit_root(int64_t k, int64_t n) {  // exp(-2 pi i k / n)
  const double angle = two_pi * static_cast<double>(k % n) / static_cast<double>(n);
  return {static_cast<R>(std::cos(angle)), static_cast<R>(-std::sin(angle))};
}

// Complex lines in memory, all steps in reals: the real part of element j of line l is at[j * stride + l * distance],
// the imaginary part `imaginary` further.
template <class R>
struct Lines {
  R* at;
  int64_t stride, distance, imaginary = 1;

  Lines from(int64_t line) const { return {at + line * distance, stride, distance, imaginary}; }
  operator Lines<const R>() const { return {at, stride, distance, imaginary}; }
};
// Steps in complex elements.
template <class T>
auto complex_lines(T* at, int64_t stride, int64_t distance) {
  using R = typename std::remove_const_t<T>::value_type;
  using Real = std::conditional_t<std::is_const_v<T>, const R, R>;
  return Lines<Real>{reinterpret_cast<Real*>(at), 2 * stride, 2 * distance};
}

inline constexpr int64_t side_by_side_limit = 1024;  // above it the lines of a group no longer fit the cache

template <class R>
class LinePlan {
 public:
  using Complex = std::complex<R>;

  // Null when memory is short.
  static std::unique_ptr<LinePlan> create(int64_t n);

  int64_t length() const { return n_; }
  int64_t work_bytes() const { return work_bytes_; }  // aligned to 64 bytes

  // Input and output may be the same lines, but must not overlap otherwise.
  void transform(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, void* work) const;

  // A long line as a matrix of rows() by columns() elements, for callers that share the work out. This transforms
  // `count` columns and applies their twiddle factors; the lines begin at column `first`, a multiple of `lanes`.
  bool has_matrix() const { return rows_ != nullptr; }
  int64_t rows() const { return rows_->n_; }
  int64_t columns() const { return columns_->n_; }
  // From row to row of a copy: a little more than a row, or all rows would share a few places in the cache.
  int64_t row_step() const { return (columns_->n_ + 2 * lanes<R> - 1) / lanes<R> * lanes<R>; }
  int64_t column_work_bytes() const { return rows_->work_bytes_; }
  void transform_columns(Lines<const R> in, Lines<R> out, int64_t first, int64_t count, bool swap_in, bool swap_out,
                         void* work) const;

 private:
  struct Stage {
    int radix;
    int64_t groups, run;  // twiddle groups, and elements that share a twiddle factor
    int64_t twiddles;     // where its factors begin
  };

  explicit LinePlan(int64_t n) : n_(n) {}
  bool prepare_direct();
  bool prepare_two_level();
  bool prepare_chirp();
  Pair<R>* run_stages(Pair<R>* x, Pair<R>* y) const;
  void side_by_side(Lines<const R> in, Lines<R> out, int64_t count, bool swap_in, bool swap_out, R scale,
                    void* work) const;
  void long_line(Lines<const R> in, Lines<R> out, bool backward, R scale, void* work) const;
  void chirp_lines(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, void* work) const;

  int64_t n_, work_bytes_ = 0;

  int stage_count_ = 0;
  Stage stages_[64];
  WorkArray<Complex> twiddles_;

  std::unique_ptr<LinePlan> rows_, columns_;  // lengths of the column and the row transforms
  WorkArray<Pair<R>> lane_factors_;           // w^(lane * k), the twiddle factors inside a group of columns
  WorkArray<Complex> group_factors_;          // w^(first column of the group * k)

  std::unique_ptr<LinePlan> convolution_;
  WorkArray<Complex> chirp_, spectrum_;
};

// Elements j of lines l, line by line or across the lines, whichever way they lie closer.
template <class Visit>
OZR_INLINE void each_element(int64_t n, int64_t count, bool across, Visit visit) {
  if (across) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t l = 0; l < count; ++l) visit(j, l);
  } else {
    for (int64_t l = 0; l < count; ++l)
      for (int64_t j = 0; j < n; ++j) visit(j, l);
  }
}

// Between lines and lanes: element j of line l is lane l of number j. An exchange of the parts turns the direction.
template <class R>
void load(Lines<const R> in, int64_t n, int64_t count, Pair<R>* to, bool swap);
template <class R>
void store(const Pair<R>* from, int64_t n, int64_t count, Lines<R> out, bool swap, R scale);

}  // namespace ozr::fft
