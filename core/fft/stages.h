// The transform of one group of lines (lanes.h), a stage for each factor of the length. The stages work in place and
// leave the results in a scrambled order, which the last one undoes. Where the lines of the caller lie next to each
// other, the first stage reads them and the last one writes them, so that no pass merely copies.
#pragma once

#include <algorithm>
#include <memory>

#include "common/work.h"
#include "core/fft/lanes.h"
#include "core/fft/loops.h"

namespace ozr::fft {

// The part of a length that has no butterflies of its own.
inline int64_t large_factor(int64_t n) {
  if (n <= 16) return 1;
  const auto without = [&]<int p>(std::integral_constant<int, p>) {  // a division by a constant is a multiplication
    while (n % p == 0) n /= p;
  };
  [&]<int... p>(std::integer_sequence<int, p...>) { (without(std::integral_constant<int, p>()), ...); }
  (std::integer_sequence<int, 2, 3, 5, 7, 11, 13>());
  return n;
}

// Lines that fill the lanes already: each element is a vector of real parts and, `imaginary` further, one of imaginary
// parts. They lie in rows of `width` neighbours. All steps in reals.
template <class R>
struct GroupLines {
  R* at;
  int64_t stride, imaginary, distance, width = INT64_MAX, row = 0;

  Lines<R> operator[](int64_t l) const { return {at + l / width * row + l % width * distance, stride, 1, imaginary}; }
  operator GroupLines<const R>() const { return {at, stride, imaginary, distance, width, row}; }
};

template <class R>
class Stages {
 public:
  using Complex = std::complex<R>;

  // All prime factors of the length but one are at most 13. False when memory is short.
  bool prepare(const UnitRoots<R>& roots);
  bool prepare(int64_t n) { return prepare(UnitRoots<R>(n)); }
  int64_t length() const { return n_; }  // 0 until then
  static bool goes_in_one_step(int64_t n);
  bool in_one_step() const { return goes_in_one_step(n_); }  // by `in_registers`
  int64_t work_bytes() const { return 2 * Group<R>::reals(n_) * sizeof(R); }

  // Transforms `count` lines, at most a group. Swaps as in Group::load. All is read before anything is written.
  void transform(Lines<const R> in, Lines<R> out, int64_t count, bool swap_in, bool swap_out, R scale, R* work) const {
    const bool quick = reads(in, count) && in.side_by_side() && out.side_by_side();
    start(in, count, swap_in, quick, work);
    finish(work, out, count, swap_out, scale, quick);
  }
  // Only in one step, any number of lines. Those whose parts lie apart go one by one.
  // They come by reference: a copy would wait until the parts of the original are stored.
  void in_registers(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward, R scale) const;
  // Lines of whole groups, so many at a time that each stage is a call for all. `work` holds these.
  void transform(const GroupLines<const R>& in, const GroupLines<R>& out, int64_t lines, R* work) const;
  int64_t lines_at_once() const { return std::max<int64_t>(64 / n_, 1); }
  // Like the first, but into a group, which lies in `work`.
  R* transform(Lines<const R> in, int64_t count, bool swap, R* work) const {
    R* const group = work + Group<R>::reals(n_);
    start(in, count, swap, false, work);
    finish(work, Group<R>::as_lines(group), lanes<R>(), false, R(1), false);
    return group;
  }

 private:
  template <class>
  friend class FoldedLine;

  struct Stage {
    int radix;
    int64_t apart;  // the numbers of one butterfly
    const Complex* twiddles;
  };

  // Whether the first stage reads the lines itself. Where the last one writes them, too, the lanes can be in the order
  // of QuickLanes between them.
  bool reads(const Lines<const R>& in, int64_t count) const {
    return has_avx2() && count_ > 1 && count == lanes<R>() && (in.side_by_side() || in.distance == 1);
  }
  void start(Lines<const R> in, int64_t count, bool swap, bool quick, R* x) const;
  void run_inner(int first, R* x) const;
  void finish(R* x, Lines<R> out, int64_t count, bool swap, R scale, bool quick) const;

  // Where the numbers of each butterfly of the last stage begin.
  const int64_t* places() const {
    static constexpr int64_t start = 0;
    return places_ ? places_.data() : &start;
  }

  int64_t n_ = 0;
  int count_ = 0;
  Stage stages_[64];
  WorkArray<Complex> twiddles_;  // these and the places only with several stages
  WorkArray<int64_t> places_;
  WorkArray<R> prime_roots_;  // of a last stage with a large prime: cosine and sine of each product of two indices
};

// One contiguous line as a group of its own: a first stage with as many points as there are lanes runs along the line
// and leaves a shorter transform in each lane. That needs only a line's worth of cache, and both ends stream.
template <class R>
class FoldedLine {
 public:
  static bool suits(int64_t n) { return has_avx2() && n % lanes<R>() == 0 && n >= lanes<R>() * lanes<R>(); }

  bool prepare(const UnitRoots<R>& roots);
  explicit operator bool() const { return rest_.length() > 0; }

  // Lines of interleaved parts without gaps. `work` holds one of them.
  void transform(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, R* work) const;

 private:
  Stages<R> rest_;
  WorkArray<R> twiddles_;  // of the first stage, as numbers of a group
};

inline constexpr int64_t most_short_points = 256;

// Contiguous lines of up to 256 points: those of some lengths in a single step each, with vectors as wide as a line
// fills, others as the columns and rows of a matrix, or by the sums of the definition. They need no work
// memory.
template <class R>
class ShortLine {
 public:
  static bool suits(int64_t n) {
    return has_avx2() && n <= most_short_points && (whole(n) || best_matrix(n).rows > 0 || summed(n));
  }

  bool prepare(const UnitRoots<R>& roots);
  explicit operator bool() const { return bool(twiddles_); }
  // Up to how many lines it is the fastest way.
  int64_t most_lines() const { return most_lines_; }

  // Distances in reals.
  void transform(const R* in, int64_t in_distance, R* out, int64_t out_distance, int64_t count, bool backward,
                 R scale) const {
    if (forward_)
      return (backward ? backward_ : forward_)(in, in_distance, out, out_distance, count, twiddles_.data(), scale);
    for (int64_t l = 0; l < count; ++l, in += in_distance, out += out_distance)
      matrix_.rows > 0 ? through_matrix(in, out, backward, scale) : by_sums(in, out, backward, scale);
  }

 private:
  using Kernel = void (*)(const R* in, int64_t in_distance, R* out, int64_t out_distance, int64_t count,
                          const R* twiddles, R scale);
  struct Matrix {
    int64_t rows = 0, columns = 0, lanes = 0, lines = 0;
  };

  static bool whole(int64_t n);
  static constexpr int most_lanes(int64_t rows, int bytes);  // of the columns of a matrix
  static int64_t most_lines(int64_t n, int64_t lanes, int64_t cost);
  static Matrix best_matrix(int64_t n);  // no rows if there is none
  void through_matrix(const R* in, R* out, bool backward, R scale) const;
  bool prepare_sums(const UnitRoots<R>& roots);
  void by_sums(const R* in, R* out, bool backward, R scale) const;

  // Where the alternatives are slower: a convolution, for large primes, or a group with one line.
  static bool summed(int64_t n) {
    const bool prime = large_factor(n) > 1;
    return n > 16 && (prime || !Stages<R>::goes_in_one_step(n)) &&
           n <= std::min<int64_t>(128, (prime ? 14 : 7) * lanes<R>());
  }
  int64_t n_ = 0, most_lines_ = INT64_MAX;
  Kernel forward_ = nullptr, backward_ = nullptr;
  Matrix matrix_;
  WorkArray<R> twiddles_;
};

}  // namespace ozr::fft
