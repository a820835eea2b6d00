// The serial transform of lines of one length: out[k] = scale * sum of in[j] exp(-+2 pi i j k / n).
//
//   direct     lengths whose prime factors are small, but for one: several lines side by side, one a vector lane
//   short      a contiguous line of a few points, in one step
//   folded     a contiguous line of such a length that fits the cache: spread over the lanes
//   two-level  one long line as columns and rows of a matrix, each of them direct and inside the cache
//   chirp      any other length as a convolution of a convenient one, and few lines with a large prime
#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <memory>

#include "common/team.h"
#include "common/work.h"
#include "core/fft/stages.h"

namespace ozr::fft {

inline constexpr int64_t side_by_side_limit = 1024;  // above it the lines of a group no longer fit the first caches
// Lines that are neighbours in memory, as columns are, stay a group far beyond: one by one, each would fetch the cache
// lines of all.
inline constexpr int64_t neighbours_limit = 65536;

// How callers will use the plan: the first two say how they work through the matrix of a long line, which decides its
// shape.
struct Sharing {
  int64_t threads = 1;
  bool rows_one_by_one = false;
  bool neighbours = false;  // lines can be neighbours
  bool fill_lanes = false;  // all come as GroupLines
};

// Threads read a plan for each line: it has cache lines of its own, into which nobody writes.
struct alignas(128) Plan {
  // The system takes as long for an aligned block as the rest of a short plan does.
  static void* operator new(size_t bytes, std::align_val_t alignment, const std::nothrow_t&) noexcept {
    return ozr_serv_allocate(bytes, static_cast<size_t>(alignment));
  }
  static void operator delete(void* plan) { ozr_serv_deallocate(plan); }
};

template <class R>
class LinePlan : public Plan {
 public:
  using Complex = std::complex<R>;

  // Null when memory is short.
  static std::unique_ptr<LinePlan> create(int64_t n, Sharing sharing = {});

  int64_t length() const { return n_; }
  bool folds() const { return bool(folded_); }
  bool convolves() const { return convolution_ != nullptr; }
  // A contiguous line alone, if it needs no work memory.
  bool needs_no_work() const { return short_ || direct_.in_one_step(); }
  void transform_alone(const R* in, R* out, bool backward, R scale) const {
    if (short_) short_.transform(in, 0, out, 0, 1, backward, scale);
    else direct_.in_registers({in, 2, 0}, {out, 2, 0}, 1, backward, scale);
  }
  int64_t work_bytes() const { return work_bytes_; }  // aligned to 64 bytes
  // Of a contiguous line alone.
  int64_t one_line_work_bytes() const {
    if (folded_) return n_ * sizeof(Complex);
    return has_matrix() && lanes<R>() > 2 ? matrix_work_bytes_ : work_bytes_;  // one of 2 lines is half a group
  }

  // Whether so few lines leave a group so empty that each is quicker alone, even if it has gaps and must be copied.
  bool better_alone(int64_t count) const {
    return (short_ || !convolution_ || direct_.length() == 0) && count < least_group_;
  }
  // How many neighbours are worth a group, if there are longer ones of lines farther apart.
  int64_t enough_neighbours() const { return direct_.in_one_step() ? 4 : lanes<R>() / 2; }
  // Whether a group of these lines is better off side by side than one by one.
  bool side_by_side(Lines<const R> in, Lines<const R> out, int64_t count) const {
    const bool neighbours = in.distance < in.stride && out.distance < out.stride;
    const bool many = 2 * count > lanes<R>() || count >= 8;  // they make up for more passes through the outer caches
    const int64_t limit = !neighbours ? side_by_side_limit : many ? neighbours_limit : 2 * side_by_side_limit;
    return direct_.length() > 0 && count >= least_group_ && n_ <= limit;
  }

  // Input and output may be the same lines, but must not overlap otherwise.
  void transform(const Lines<const R>& in, const Lines<R>& out, int64_t count, bool backward, R scale,
                 void* work) const;

  // Lines that fill the lanes already; the results may take their places.
  void transform(const GroupLines<const R>& in, const GroupLines<R>& out, int64_t lines, void* work) const;
  int64_t groups_work_bytes() const {
    return direct_.length() > 0 ? groups_at_once() * Group<R>::reals(n_) * sizeof(R) : work_bytes_;
  }
  int64_t groups_at_once() const { return direct_.length() > 0 ? direct_.lines_at_once() : 1; }  // it takes

  // A long line as a matrix of rows() by columns() elements, for callers that share the work out. This transforms
  // `count` columns and applies their twiddle factors; the lines begin at column `first`, a multiple of `lanes()`.
  bool has_matrix() const { return rows() > 0; }
  int64_t rows() const { return rows_.length(); }
  int64_t columns() const { return columns_.length(); }
  // From row to row of a copy: an odd number of vectors, or rows would share a few places in the cache.
  int64_t row_step() const { return (((columns() - 1) / lanes<R>() + 1) | 1) * lanes<R>(); }
  int64_t column_work_bytes() const { return rows_.work_bytes(); }
  void transform_columns(Lines<const R> in, Lines<R> out, int64_t first, int64_t count, bool swap_in, bool swap_out,
                         void* work) const;

  // A contiguous line by all threads of a team, which share the work memory, for plans made with several threads. The
  // result goes elsewhere if there is a matrix; the threads don't meet after the last step.
  bool suits_team() const { return has_matrix() || convolves(); }
  int64_t team_work_bytes(int64_t threads) const;
  void transform_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale, void* work) const;

 private:
  explicit LinePlan(int64_t n) : n_(n) {}
  bool prepare_smooth(Sharing sharing);
  bool prepare_two_level(UnitRoots<R>& roots, Sharing sharing);
  bool prepare_chirp(Sharing sharing);
  void column_group(Lines<const R> in, Lines<R> out, int64_t count, int64_t group, bool swap_in, bool swap_out,
                    void* work) const;
  void line_by_line(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, void* work) const;
  void long_line(Lines<const R> in, Lines<R> out, bool backward, R scale, void* work) const;
  void chirp_lines(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, void* work) const;
  void chirp_group(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, R* work) const;
  void matrix_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale, char* work) const;
  void chirp_by_team(const Team& team, const Complex* in, Complex* out, bool backward, R scale, char* work) const;
  int64_t step_bytes() const { return std::max(rows_.work_bytes(), columns_.work_bytes()); }
  int64_t convolution_bytes() const {  // of a thread, to convolve by this plan
    return step_bytes() + (rows() + std::max(rows(), columns())) * lanes<R>() * sizeof(Complex);
  }

  int64_t n_, work_bytes_ = 0, matrix_work_bytes_ = 0;

  Stages<R> direct_;
  FoldedLine<R> folded_;
  ShortLine<R> short_;

  Stages<R> rows_, columns_;          // as long as a column, and as a row
  WorkArray<R> lane_factors_;         // w^(lane * k), the twiddle factors inside a group of columns
  WorkArray<Complex> group_factors_;  // w^(first column of the group * k); one more for `last_group`

  int64_t least_group_ = 1;                // fewer lines are worked on one by one
  std::unique_ptr<LinePlan> convolution_;  // for them beside `direct_`, or for all
  WorkArray<Complex> chirp_, spectrum_;
};

}  // namespace ozr::fft
