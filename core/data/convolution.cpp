// Convolution of two arrays. Short ones are summed directly, each thread a run of the results. Long ones go by Fourier
// transforms, whose rounding errors are of one size for all results; where that is too much, direct sums follow.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <complex>
#include <limits>
#include <numeric>

#include "common/builds.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "common/work.h"
#include "core/blas/complex_lanes.h"
#include "core/common/rounding.h"
#include "core/fft/kept.h"
#include "core/service/call_report.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/data.h"
#include "ozr/serv.h"
#include "ozr/threaders.h"

namespace {

using ozr::cdouble;

constexpr int64_t run = 512;   // values whose zeros are known together
constexpr int64_t piece = 32;  // results that transforms find together, or sums

struct Convolution {
  int64_t nx;  // the shorter one
  const double* x;
  int64_t ny;
  const double* y;
  double* z;
  bool x_is_finite = true;
  // Whether a run of an array has anything but zeros; null if that isn't known.
  const char *x_filled = nullptr, *y_filled = nullptr;

  int64_t results() const { return nx + ny - 1; }
  // Whether these x, from one run, can add anything to results of a run.
  bool matter(int64_t i, int64_t end_i, int64_t first, int64_t count) const {
    if (!x_filled) return true;
    const int64_t j = std::max<int64_t>(0, first - end_i + 1), last = std::min(ny, first + count - i) - 1;
    return x_filled[i / run] && std::any_of(y_filled + j / run, y_filled + last / run + 1, [](char f) { return f; });
  }
};

bool worth_a_team(double microseconds, ozr::core::TeamCost cost = {}) {
  return ozr::core::worth_a_team(microseconds, ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), cost);
}

// Calls part(i, range) for up to `most_pieces` pieces of 0 .. n - 1, which are the same for any number of threads.
// Gives how many there are.
constexpr int64_t most_pieces = 64;
template <class Part>
int64_t in_pieces(bool on_threads, int64_t n, const Part& part) {
  struct Job {
    int64_t n, step, pieces;
    const Part& part;
  };
  const int64_t step = std::max<int64_t>(4096, (n / most_pieces / 64 + 1) * 64);
  Job all{n, step, (n + step - 1) / step, part};
  const auto run = [](int32_t thread, int32_t team, void* context) {
    const ozr::ToNearest rounding;  // threads inherit another mode from who started them
    const Job& job = *static_cast<const Job*>(context);
    const ozr::Range mine = ozr::block_split(job.pieces, team, thread);
    for (int64_t i = mine.first; i < mine.end(); ++i)
      job.part(i, ozr::Range{i * job.step, std::min(job.step, job.n - i * job.step)});
  };
  if (on_threads) ozr_conv_do_parallel(run, &all);
  else run(0, 1, &all);
  return all.pieces;
}
constexpr double a_product = 7e-5;  // microseconds, in sums
constexpr int64_t products_worth_threads = 100000;

OZR_HOT int64_t count_not_finite(int64_t n, const double* values) {
  int64_t finite = 0;
  for (int64_t i = 0; i < n; ++i) finite += std::abs(values[i]) <= std::numeric_limits<double>::max();
  return n - finite;
}

// Results that stay in registers while the products are added, all x one after the other.
template <int bytes>
class Sums {
 public:
  explicit Sums(const Convolution& job) : job_(job) {
#pragma GCC unroll 8
    for (int64_t j = 0; j < margin; j += V) {
      ozr::vector_at<bytes>(begin_ + j) = ozr::vector_at<bytes>(end_ + margin + j) = Vector{};
      ozr::vector_at<bytes>(begin_ + margin + j) = values(j);
      ozr::vector_at<bytes>(end_ + j) = values(job.ny - margin + j);
    }
  }

  void run(int64_t first, int64_t end) const {
    for (; first + wide <= end; first += wide) add<wide>(first, wide);
    for (; first < end; first += narrow) add<narrow>(first, std::min(narrow, end - first));
  }

 private:
  using Vector = ozr::simd::Vector<double, bytes>;
  static constexpr int64_t V = bytes / sizeof(double), wide = bytes == 16 ? 16 : 32, narrow = 8, margin = wide;

  // y[first], y[first + 1] ..., and zeros for those that don't exist.
  Vector values(int64_t first) const {
    if (first >= 0 && first + V <= job_.ny) return ozr::vector_at<bytes>(job_.y + first);
    Vector some{};
    if (first > -V && first < job_.ny)
#pragma GCC unroll 8
      for (int l = 0; l < V; ++l)
        if (first + l >= 0 && first + l < job_.ny) some[l] = job_.y[first + l];
    return some;
  }

  template <int64_t width>
  void add(int64_t first, int64_t count) const {
    Vector sums[width / V] = {};
    const int64_t end = std::min(first + count, job_.nx);
    for (int64_t i = std::max<int64_t>(0, first - job_.ny + 1), next; i < end; i = next) {
      next = job_.x_filled ? std::min(end, (i / ::run + 1) * ::run) : end;
      if (!job_.matter(i, next, first, count)) continue;
      for (; i < next && first - i + width > job_.ny && i <= first; ++i)
        add_at_end<width>(i, first - i, end_ + margin - job_.ny, sums);
      for (const int64_t stop = std::min(next, first + 1); i < stop; ++i) {
        const double* const y = job_.y + (first - i);
#pragma GCC unroll 8
        for (int v = 0; v < width / V; ++v) sums[v] += job_.x[i] * ozr::vector_at<bytes>(y + v * V);
      }
      for (; i < next; ++i) add_at_end<width>(i, first - i, begin_ + margin, sums);
    }
    if (count == width) {
#pragma GCC unroll 8
      for (int v = 0; v < width / V; ++v) ozr::vector_at<bytes>(job_.z + first + v * V) = sums[v];
    } else {
#pragma GCC unroll 8
      for (int k = 0; k < width; ++k)
        if (k < count) job_.z[first + k] = sums[k / V][k % V];
    }
  }

  // Some of y[at], y[at + 1] ... don't exist, and are zeros in the copy. That is as good as none, if x is finite.
  template <int64_t width>
  void add_at_end(int64_t i, int64_t at, const double* copy, Vector* sums) const {
#pragma GCC unroll 8
    for (int v = 0; v < width / V; ++v) {
      const Vector sum = sums[v] + job_.x[i] * ozr::vector_at<bytes>(copy + at + v * V);
      if (job_.x_is_finite) {
        sums[v] = sum;
      } else {
        for (int l = 0; l < V; ++l) {
          const int64_t j = at + v * V + l;
          sums[v][l] = j >= 0 && j < job_.ny ? sum[l] : sums[v][l];
        }
      }
    }
  }

  const Convolution& job_;
  double begin_[2 * margin], end_[2 * margin];  // of y, with zeros around it
};

void sum(const Convolution& job, int64_t first, int64_t end) {
  ozr::with_vectors([=, &job]<int bytes> { Sums<bytes>(job).run(first, end); });
}

bool find_filled(int64_t n, const double* values, ozr::WorkArray<char>& runs) {
  runs = ozr::WorkArray<char>((n + run - 1) / run);
  if (!runs) return false;
  for (int64_t i = 0; i < n; i += run)
    runs[i / run] = std::any_of(values + i, values + std::min(n, i + run), [](double v) { return v != 0; });
  return true;
}

constexpr int64_t size_bits = std::numeric_limits<int64_t>::max();  // all but the sign

// The largest finite size; of the sizes' bits, which are in the same order and need no care for NaN.
OZR_HOT double largest_finite(int64_t n, const double* values) {
  constexpr auto infinite = std::bit_cast<int64_t>(std::numeric_limits<double>::infinity());
  int64_t largest = 0;
  for (int64_t i = 0; i < n; ++i) {
    const int64_t size = std::bit_cast<int64_t>(values[i]) & size_bits;
    largest = std::max(largest, size < infinite ? size : 0);
  }
  return std::bit_cast<double>(largest);
}

// Writes values times a factor, and their sizes as imaginary parts. Gives the sum of squares.
OZR_HOT double scale_with_sizes(int64_t n, const double* values, double factor, double* to) {
  constexpr int64_t lanes = 8;
  double squares[lanes] = {};
  const auto write = [=](int64_t i) {
    const double size = std::abs(values[i]);
    const double value = size <= std::numeric_limits<double>::max() ? values[i] * factor : 0;
    to[2 * i] = value, to[2 * i + 1] = std::abs(value);
    return value * value;
  };
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int64_t l = 0; l < lanes; ++l) squares[l] += write(i + l);
  for (; i < n; ++i) squares[0] += write(i);
  return std::accumulate(squares, squares + lanes, 0.0);
}

// Numbers below 2^51 lose their fractions beside this one.
constexpr double to_whole = 0x1.8p52;

OZR_HOT void round_all(int64_t n, double* values) {
  for (int64_t i = 0; i < n; ++i) values[i] = (values[i] + to_whole) - to_whole;
}
// NaN has none, as infinity: neither says anything about the other values.
OZR_HOT int64_t count_fractions(int64_t n, const double* values) {
  int64_t count = 0;
  for (int64_t i = 0; i < n; ++i) {
    const double whole = (values[i] + to_whole) - to_whole;
    count += (whole < values[i]) | (whole > values[i]);
  }
  return count;
}
bool all_whole(int64_t n, const double* values) {
  for (int64_t i = 0; i < n; i += run)
    if (count_fractions(std::min(run, n - i), values + i) > 0) return false;
  return true;
}

// Part of an array as the transforms take it: scaled by a power of two, so that no square leaves the range, and without
// values that aren't finite.
struct Scaled {
  int exponent = 0;
  double norm = 0;

  Scaled() = default;
  // From `first` on, with zeros around the array, and the sizes as imaginary parts.
  Scaled(bool on_threads, int64_t n, const double* values, int64_t first, int64_t count, cdouble* to) {
    const int64_t begin = std::max<int64_t>(0, first), end = std::min(n, first + count);
    double found[most_pieces];
    int64_t pieces = in_pieces(on_threads, end - begin, [&](int64_t i, ozr::Range piece) {
      found[i] = largest_finite(piece.count, values + begin + piece.first);
    });
    const double largest = *std::max_element(found, found + pieces);
    if (largest > 0) exponent = std::max(std::ilogb(largest), -1000);
    const double factor = std::ldexp(1.0, -exponent);
    pieces = in_pieces(on_threads, count, [&](int64_t i, ozr::Range piece) {
      const int64_t from = std::clamp(begin - first, piece.first, piece.end());
      const int64_t stop = std::clamp(end - first, piece.first, piece.end());
      std::fill(to + piece.first, to + from, cdouble(0));
      found[i] = scale_with_sizes(stop - from, values + first + from, factor, reinterpret_cast<double*>(to + from));
      std::fill(to + stop, to + piece.end(), cdouble(0));
    });
    norm = std::sqrt(std::accumulate(found, found + pieces, 0.0));
  }
};

// Two real arrays were transformed as one complex one. The spectra of two such pairs, multiplied each with its own
// kind, go to the second pair: values k, k + 1 ... and their opposites, of which the first is given.
template <int bytes>
OZR_INLINE void multiply_opposites(const double* filter, double* both, int64_t k, int64_t opposite) {
  using Vector = ozr::simd::Vector<double, bytes>;
  const int64_t at = 2 * k, from = 2 * (opposite + 1) - bytes / static_cast<int64_t>(sizeof(double));
  const auto mirrored = [](Vector v) {  // conjugates in the opposite order
    const Vector signs =
        ozr::simd::shuffle(Vector{} + 1, Vector{} - 1, [](int l) { return l % 2 ? bytes / 8 + l : l; });
    return ozr::simd::shuffle(v, v, [](int l) { return bytes / 8 - 2 - (l & ~1) + (l & 1); }) * signs;
  };
  const Vector a = ozr::vector_at<bytes>(filter + at), b = mirrored(ozr::vector_at<bytes>(filter + from));
  const Vector c = ozr::vector_at<bytes>(both + at), d = mirrored(ozr::vector_at<bytes>(both + from));
  const Vector first = 0.25 * ozr::core::products(a + b, c + d), second = ozr::core::products(a - b, c - d);
  const Vector turned = ozr::core::times_i(second, -0.25);
  ozr::vector_at<bytes>(both + at) = first + turned;
  ozr::vector_at<bytes>(both + from) = mirrored(first - turned);
}

// Of n values so many from `first` on, and their opposites: n / 2 + 1 are all.
void multiply_spectra(int64_t n, int64_t first, int64_t count, const cdouble* filter, cdouble* both) {
  ozr::with_vectors(
      [=, filter = reinterpret_cast<const double*>(filter), both = reinterpret_cast<double*>(both)]<int bytes> {
        int64_t k = first;
        if (k == 0) multiply_opposites<16>(filter, both, 0, 0), ++k;
        constexpr int64_t together = bytes / sizeof(cdouble);
        for (const int64_t end = std::min(first + count, n / 2); k + together <= end; k += together)
          multiply_opposites<bytes>(filter, both, k, n - k);
        for (; k < first + count; ++k) multiply_opposites<16>(filter, both, k, n - k);
      });
}

// Writes the real parts times both factors. Whether no imaginary part is less than the least one.
OZR_HOT bool take_real_parts(int64_t n, const double* from, double factor, double other_factor, double least,
                             double* to) {
  int64_t less = 0;
  for (int64_t k = 0; k < n; ++k) {
    to[k] = from[2 * k] * factor * other_factor;
    less |= from[2 * k + 1] >= least ? 0 : 1;
  }
  return less == 0;
}

// Each transform takes `length` values of y and gives `step` results. It convolves the sizes of the data as well: a
// result is good where the errors are small beside the sum of the sizes of its products.
class ByTransforms {
 public:
  explicit ByTransforms(const Convolution& job)
      : job_(job),
        at_once_(job.results() < 8 * job.nx),
        before_(at_once_ ? 0 : job.nx - 1),
        length_(at_once_ ? quick_length(job.results()) : best_block()),
        step_(at_once_ ? length_ : step_of(length_)),
        shares_(at_once_ && worth_sharing(length_)),
        plan_({.precision = OZR_FFT_DOUBLE,
               .length = length_,
               .backward_scale = 1.0 / static_cast<double>(length_),
               .callers = shares_ ? 1 : std::max(2, ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT))}) {}

  // False if it can't be done so.
  bool run_all() {
    const int64_t added = count_not_finite(job_.nx, job_.x) * job_.ny + count_not_finite(job_.ny, job_.y) * job_.nx;
    if (added > job_.nx * job_.ny / 8 || !prepare()) return false;
    if (at_once_ || !worth_a_team(8e-3 * static_cast<double>(job_.results()))) transform(0, 1);
    else on_threads<&ByTransforms::transform>();
    if (failed_) return false;
    if (added) add_what_is_not_finite();
    if (lost_products_ > 0) {
      ozr::WorkArray<char> x_filled, y_filled;
      const bool many = lost_products_ > 8 * job_.results();
      if (many && !added && find_filled(job_.nx, job_.x, x_filled) && find_filled(job_.ny, job_.y, y_filled))
        job_.x_filled = x_filled.data(), job_.y_filled = y_filled.data();
      const auto microseconds = a_product * static_cast<double>(lost_products_);
      if (lost_products_ > products_worth_threads && worth_a_team(microseconds)) on_threads<&ByTransforms::sum_lost>();
      else sum_lost(0, 1);
    }
    return true;
  }

 private:
  // A small multiple of a power of two.
  static int64_t quick_length(int64_t least) {
    int64_t unit = 64;
    while (16 * unit < least) unit *= 2;
    for (const int64_t n : {9, 10, 12, 15})
      if (n * unit >= least) return n * unit;
    return 16 * unit;
  }
  // Three transforms and what lies between. Up to four threads gain less than they pay for each other's data, unless
  // these leave the caches anyway.
  static bool worth_sharing(int64_t length) {
    if (length <= 1 << 18 && ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT) <= 4) return false;
    return worth_a_team(4e-4 * static_cast<double>(length) * std::log2(length), {.late = 250, .regions = 18});
  }
  int64_t step_of(int64_t length) const { return (length - before_) / piece * piece; }
  // Shorter ones have more of the results in common with their neighbours, longer ones more to do for each value.
  int64_t best_block() const {
    int64_t best = 0;
    double least = 0;
    for (int64_t length = quick_length(2 * job_.nx); length < 16 * job_.nx; length = quick_length(length + 1)) {
      const auto blocks = static_cast<double>((job_.results() - 1) / step_of(length) + 1);
      const double work = (2 * blocks + 1) * static_cast<double>(length) * std::log2(length);
      if (best == 0 || work < least) best = length, least = work;
    }
    return best;
  }

  template <auto part>
  void on_threads() {
    ozr_conv_do_parallel(
        [](int32_t thread, int32_t team, void* self) {
          const ozr::ToNearest rounding;
          (static_cast<ByTransforms*>(self)->*part)(thread, team);
        },
        this);
  }

  bool prepare() {
    const int64_t pieces = (job_.results() + piece - 1) / piece;
    lost_ = ozr::WorkArray<char>(pieces);
    if (!plan_ || !lost_) return false;
    std::fill_n(lost_.data(), pieces, 0);
    whole_ = all_whole(job_.nx, job_.x) && all_whole(job_.ny, job_.y);
    return true;
  }

  void transform(int32_t thread, int32_t team) {
    if (thread * step_ >= job_.results()) return;
    // The spectrum of x and its sizes: to fetch another thread's would take as long as to find it.
    const ozr::WorkArray<cdouble> filter(length_), work(length_);
    if (!filter || !work) return void(failed_ = true);
    const Scaled x(shares_, job_.nx, job_.x, 0, length_, filter.data());
    if (!plan_.forward(filter.data())) failed_ = true;
    for (int64_t first = thread * step_; first < job_.results() && !failed_; first += team * step_) {
      const Scaled y(shares_, job_.ny, job_.y, first - before_, length_, work.data());
      if (!plan_.forward(work.data())) failed_ = true;
      in_pieces(shares_, length_ / 2 + 1, [&](int64_t, ozr::Range piece) {
        multiply_spectra(length_, piece.first, piece.count, filter.data(), work.data());
      });
      if (!plan_.backward(work.data())) failed_ = true;
      in_pieces(shares_, std::min(step_, job_.results() - first), [&](int64_t, ozr::Range piece) {
        take_results(first + piece.first, first + piece.end(), work.data() + before_ + piece.first, x, y);
      });
    }
  }

  void take_results(int64_t first, int64_t end, const cdouble* results, const Scaled& x, const Scaled& y) {
    constexpr double error = 8 * std::numeric_limits<double>::epsilon();  // twice what the worst data showed
    const double least_size = x.norm * y.norm * (error / 1e-12);
    const int exponent = x.exponent + y.exponent;  // whose power of two may be out of range
    const double factor = std::ldexp(1.0, exponent / 2), other_factor = std::ldexp(1.0, exponent - exponent / 2);
    const bool rounds = whole_ && error * x.norm * y.norm * factor * other_factor < 0.25;
    for (; first < end; first += piece, results += piece) {
      const int64_t count = std::min(piece, end - first);
      const auto* const from = reinterpret_cast<const double*>(results);
      const bool good = take_real_parts(count, from, factor, other_factor, least_size, job_.z + first);
      if (rounds) round_all(count, job_.z + first);
      else if (!good) lost_[first / piece] = 1, lost_products_ += count * products_near(first);
    }
  }

  int64_t products_near(int64_t result) const { return std::min({result + piece, job_.nx, job_.results() - result}); }

  void add_what_is_not_finite() {
    for (int64_t i = 0; i < job_.nx; ++i)
      if (!std::isfinite(job_.x[i]))
        for (int64_t j = 0; j < job_.ny; ++j) job_.z[i + j] += job_.x[i] * job_.y[j];
    for (int64_t j = 0; j < job_.ny; ++j)
      if (!std::isfinite(job_.y[j]))
        for (int64_t i = 0; i < job_.nx; ++i)
          if (std::isfinite(job_.x[i])) job_.z[i + j] += job_.x[i] * job_.y[j];
  }

  void sum_lost(int32_t thread, int32_t team) {
    for (int64_t first = thread * piece; first < job_.results(); first += team * piece)
      if (lost_[first / piece]) sum(job_, first, std::min(first + piece, job_.results()));
  }

  Convolution job_;
  const bool at_once_;    // by one transform
  const int64_t before_;  // values of y that belong to earlier results
  const int64_t length_;
  const int64_t step_;
  const bool shares_;  // each transform and loop among all threads
  const ozr::fft::KeptTransform plan_;
  bool whole_ = false;         // all values
  ozr::WorkArray<char> lost_;  // pieces of the results
  std::atomic<int64_t> lost_products_ = 0;
  std::atomic<bool> failed_ = false;
};

void sums_of_thread(int32_t thread, int32_t team, void* context) {
  const Convolution& job = *static_cast<const Convolution*>(context);
  const ozr::Range mine = ozr::block_split(job.results(), team, thread);
  sum(job, mine.first, mine.end());
}

}  // namespace

extern "C" void ozr_conv_dconvolve(int64_t nx, const double* x, int64_t ny, const double* y, double* z) {
  const ozr::core::CallReport report("ozr_conv_dconvolve");
  if (nx < 1 || ny < 1) return;
  const ozr::ToNearest rounding;
  Convolution job{nx, x, ny, y, z};
  if (nx > ny) job = {ny, y, nx, x, z};
  job.x_is_finite = count_not_finite(job.nx, job.x) == 0;
  // As measured; several threads take sums of short filters for longer.
  const int64_t products_worth_transforms = job.nx >= 256 ? 500000 : 1500000;
  if (job.nx >= 128 && job.ny >= products_worth_transforms / job.nx && ByTransforms(job).run_all()) return;
  const double microseconds = a_product * static_cast<double>(job.nx) * static_cast<double>(job.ny);
  if (job.ny > products_worth_threads / job.nx && worth_a_team(microseconds) &&
      ozr::core::awake_threads(ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), microseconds) > 1)
    ozr_conv_do_parallel(sums_of_thread, &job);
  else sums_of_thread(0, 1, &job);
}
