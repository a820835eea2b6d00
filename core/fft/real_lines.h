// Transforms between real lines and their half spectra: values 0 .. n/2 of the n, the others being their conjugates.
// The neighbours of an even line travel as complex numbers, which halves its length. An odd one gets zeros beside it.
#pragma once

#include "core/fft/lines.h"
#include "core/fft/node.h"

namespace ozr::fft {

// Where the values of a half spectrum lie in a line, in reals from its start. Value 0 is at the start.
struct HalfLayout {
  int64_t first, step, imaginary;  // value k = 1, 2, ... at first + (k - 1) * step, its imaginary part further
  int64_t middle;                  // the real value n/2 of an even line
  bool gaps;                       // the imaginary parts of the real values have places too

  // Complex elements `stride` complex elements apart.
  static HalfLayout complex(int64_t n, int64_t stride) { return {2 * stride, 2 * stride, 1, n * stride, true}; }
  // Reals `stride` apart, in the order that the code selects.
  static HalfLayout packed(int32_t code, int64_t n, int64_t stride) {
    const bool even = n % 2 == 0, gaps = code == packed_with_gaps, in_order = code == packed_in_order;
    const int64_t first = gaps || (even && !in_order) ? 2 : 1, middle = gaps ? n : in_order ? n - 1 : 1;
    return {first * stride, 2 * stride, stride, middle * stride, gaps};
  }
};

// Element j of line l is at[j * stride + l * distance].
template <class R>
struct RealLines {
  R* at;
  int64_t stride, distance;
  RealLines from(int64_t line) const { return {at + line * distance, stride, distance}; }
  operator RealLines<const R>() const { return {at, stride, distance}; }
};

using ShortRealLengths = std::integer_sequence<int, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

template <class R>
class RealPlan : public Plan {
 public:
  // Several contiguous lines of such a length, or neighbours, go from memory to memory at once.
  static bool goes_in_registers(int64_t n) { return has_avx2() && contains(ShortRealLengths{}, n); }

  using Complex = std::complex<R>;

  // Null when memory is short. Lines that come one by one need less work memory.
  static std::unique_ptr<RealPlan> create(int64_t n, bool one_by_one = false, Sharing sharing = {});
  int64_t work_bytes() const { return buffer_bytes() + complex_->work_bytes(); }
  int64_t one_line_work_bytes() const { return buffer_bytes() + complex_->one_line_work_bytes(); }  // contiguous

  // Whether several long contiguous lines are quicker one by one than side by side.
  bool quicker_alone() const {
    constexpr int64_t long_enough = 1024;
    return n_ >= long_enough && complex_->folds();
  }
  // How many neighbours are worth a group, if there are longer ones of lines farther apart.
  static int64_t enough_neighbours() { return std::max<int64_t>(lanes<R>() / 2 + 1, 4); }

  // `spectra` is where the first half spectrum begins, `distance` reals before the next. Each line is read whole
  // before its result is written.
  void forward(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count, R scale,
               void* work) const;
  void backward(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count, R scale,
                void* work) const;

  // A contiguous line alone, if it needs no work memory.
  bool needs_no_work() const { return complex_->needs_no_work(); }
  void forward_alone(const R* in, R* spectrum, R scale) const;
  void backward_alone(const R* spectrum, R* out, R scale) const;

  // The same by all threads of a team, as in LinePlan, also in place and for packed spectra.
  bool suits_team() const { return complex_->suits_team(); }
  int64_t team_work_bytes(int64_t threads) const { return 2 * line_bytes() + complex_->team_work_bytes(threads); }
  void forward_by_team(const Team& team, const R* in, R* spectrum, HalfLayout layout, R scale, void* work) const;
  void backward_by_team(const Team& team, const R* spectrum, HalfLayout layout, R* out, R scale, void* work) const;

 private:
  // Too few lines for the lanes of a group, as measured. One of 16 x 16 numbers is never slower alone.
  bool one_by_one(int64_t count) const {
    return needs_no_work() && (count <= std::min<int64_t>(3 * most_ / 4, 8) || complex_->length() == 256);
  }
  int64_t line_bytes() const { return (complex_->length() * sizeof(Complex) + 63) / 64 * 64; }
  int64_t buffer_bytes() const { return (most_ * complex_->length() * sizeof(Complex) + 63) / 64 * 64; }

  // Calls work(first line, lines) for those that are worked on together at x: one as Complex numbers, several as a
  // Group.
  template <class Work>
  void each_group(int64_t count, bool dense, R* x, Work work) const;
  // Whether a line's values are worked on a vector at a time, from and to contiguous memory.
  bool goes_along(int64_t count, const HalfLayout& layout) const;
  void forward_group(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count, R scale,
                     R* x) const;
  void backward_group(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count, R scale,
                      R* x) const;

  int64_t n_ = 0, most_ = 1;  // length; lines at once
  std::unique_ptr<LinePlan<R>> complex_;
  WorkArray<Complex> roots_;  // exp(-2 pi i k / n), for even n
};

}  // namespace ozr::fft
