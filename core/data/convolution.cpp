// Convolution of two arrays. Short ones are summed directly, each thread a run of the results. Long ones go by Fourier
// transforms, whose rounding errors are of one size for all results. Where that is too much, as where data decay,
// transforms of tilted data follow, then direct sums.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <complex>
#include <limits>
#include <numeric>

#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "common/work.h"
#include "core/blas/kernels.h"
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
  int64_t zeros = 0;  // that lie on both sides of y
  // 1 for each run of an array that has anything but zeros, else 0; null if that isn't known.
  const double *x_filled = nullptr, *y_filled = nullptr;

  int64_t results() const { return nx + ny - 1; }
  // Whether these x, from one run, can add anything to results of a run.
  bool matter(int64_t i, int64_t end_i, int64_t first, int64_t count) const {
    if (!x_filled) return true;
    const int64_t j = std::max<int64_t>(0, first - end_i + 1), last = std::min(ny, first + count - i) - 1;
    return x_filled[i / run] &&
           std::any_of(y_filled + j / run, y_filled + last / run + 1, [](double f) { return f > 0; });
  }
};

bool worth_a_team(double microseconds) {
  return ozr::core::worth_a_team(microseconds, ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT));
}

constexpr double a_product = 7e-5;  // microseconds, in sums
constexpr int64_t products_worth_threads = 100000;

OZR_HOT int64_t count_not_finite(int64_t n, const double* values) {
  int64_t finite = 0;
  for (int64_t i = 0; i < n; ++i) finite += std::abs(values[i]) <= std::numeric_limits<double>::max();
  return n - finite;
}

// Some results at a time, which stay in registers while one x after the other is multiplied by a run of y. Where runs
// would leave y and its zeros the results are summed one by one, in the same order.
constexpr int64_t most_together = 32;
template <int bytes>
void sum(const Convolution& job, int64_t first, int64_t end) {
  using Vector = ozr::simd::Vector<double, bytes>;
  constexpr int64_t together = bytes == 16 ? 16 : most_together, lanes = bytes / sizeof(double);
  for (; first < end; first += together) {
    const int64_t count = std::min(together, end - first);
    Vector sums[together / lanes] = {};
    const auto add_alone = [&](int64_t from, int64_t stop) {
      from = std::max(from, first - job.ny + 1), stop = std::min(stop, first + count);
      for (int64_t result = first; from < stop && result < first + count; ++result) {
        double& sum = reinterpret_cast<double*>(sums)[result - first];
        for (int64_t i = std::max(from, result - job.ny + 1); i < std::min(stop, result + 1); ++i)
          sum += job.x[i] * job.y[result - i];
      }
    };
    const int64_t last = std::min(first + 1 + job.zeros, job.nx);
    int64_t i = std::clamp<int64_t>(first + together - job.ny - job.zeros, 0, last);
    add_alone(0, i);
    for (int64_t next; i < last; i = next) {
      next = job.x_filled ? std::min(last, (i / run + 1) * run) : last;
      if (!job.matter(i, next, first, count)) continue;
      for (const double* y = job.y + first; i < next; ++i)
#pragma GCC unroll 8
        for (int64_t v = 0; v < together / lanes; ++v) sums[v] += job.x[i] * ozr::vector_at<bytes>(y - i + v * lanes);
    }
    add_alone(last, job.nx);
    const auto* const results = reinterpret_cast<const double*>(sums);
    if (count == together) std::copy_n(results, together, job.z + first);
    else std::copy_n(results, count, job.z + first);
  }
}

void sum(const Convolution& job, int64_t first, int64_t end) {
  ozr::with_vectors([=, &job]<int bytes> { sum<bytes>(job, first, end); });
}

bool find_filled(int64_t n, const double* values, ozr::WorkArray<double>& runs) {
  runs = ozr::WorkArray<double>((n + run - 1) / run);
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

// Writes values times a factor, and their sizes as imaginary parts; what isn't finite as zero.
OZR_HOT void scale_with_sizes(int64_t n, const double* values, double factor, double* to) {
  for (int64_t i = 0; i < n; ++i) {
    const double value = std::abs(values[i]) <= std::numeric_limits<double>::max() ? values[i] * factor : 0;
    to[2 * i] = value, to[2 * i + 1] = std::abs(value);
  }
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
// Part of an array as the transforms take it: scaled by a power of two, so that no square leaves the range, and without
// values that aren't finite.
struct Scaled {
  int exponent = 0;
  double norm = 0;

  Scaled() = default;
  // From `first` on, with zeros around the array, and the sizes as imaginary parts.
  Scaled(int64_t n, const double* values, int64_t first, int64_t count, cdouble* to) {
    const int64_t begin = std::max<int64_t>(0, first), used = std::min(n, first + count) - begin;
    const double largest = largest_finite(used, values + begin);
    if (largest > 0) exponent = std::max(std::ilogb(largest), -1000);
    cdouble* const filled = std::fill_n(to, begin - first, cdouble(0));
    scale_with_sizes(used, values + begin, std::ldexp(1.0, -exponent), reinterpret_cast<double*>(filled));
    std::fill(filled + used, to + count, cdouble(0));
    const int64_t one = 1;
    norm = ozr::kernel::nrm2(&used, filled, &one) / std::sqrt(2.0);
  }
};

// Two real arrays were transformed as one complex one. The spectra of two such pairs, multiplied each with its own
// kind, go to the second pair.
OZR_HOT void multiply_spectra(int64_t n, const cdouble* filter, cdouble* both) {
  const auto product = [](cdouble a, cdouble b) {
    return cdouble(a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real());
  };
  for (int64_t k = 0; k <= n / 2; ++k) {
    const int64_t opposite = k ? n - k : 0;
    const cdouble a = filter[k], b = std::conj(filter[opposite]), c = both[k], d = std::conj(both[opposite]);
    const cdouble first = 0.25 * product(a + b, c + d), second = 0.25 * product(a - b, c - d);
    const cdouble turned(second.imag(), -second.real());
    both[k] = first + turned;
    both[opposite] = std::conj(first - turned);
  }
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

// Times 2^exponent, which may be out of range where the product isn't.
double times_power(double value, double exponent) {
  const double factor = std::exp2(std::clamp(exponent / 2, -1000.0, 1000.0));
  return value * factor * factor;
}

// A copy of part of an array, to be tilted: value i times 2^(tilt * i). With x and y, z is tilted, too. So what was
// weak can become as strong as the rest.
class Tilted {
 public:
  Tilted(int64_t n, const double* values) : n_(n), values_(n), exponents_((n - 1) / piece + 1) {
    if (!*this) return;
    std::copy_n(values, n, values_.data());
    for (int64_t i = 0; i < n; i += piece) {
      const double largest = largest_finite(std::min(piece, n - i), values + i);
      exponents_[i / piece] = largest > 0 ? std::ilogb(largest) : of_zeros;
    }
  }
  explicit operator bool() const { return values_ && exponents_; }
  const double* data() const { return values_.data(); }

  // Where the largest value would be.
  int64_t place_of_largest(double tilt) const {
    int64_t best = 0;
    for (int64_t i = piece; i < n_; i += piece)
      if (exponent(i, tilt) > exponent(best, tilt)) best = i;
    return best;
  }
  // Takes some values about the largest away, which would hide others, and adds what they give to z.
  void take_largest(const Tilted& other, double* work, double* z) {
    const int64_t first = place_of_largest(0);
    const Convolution few{std::min(piece, n_ - first), values_.data() + first, other.n_, other.data(), work};
    sum(few, 0, few.results());
    for (int64_t k = 0; k < few.results(); ++k) z[first + k] += work[k];
    std::fill_n(values_.data() + first, few.nx, 0.0);
    exponents_[first / piece] = of_zeros;
  }
  // Gives the exponent of a factor that is left out, so that all stay in range.
  double tilt(double tilt) {
    const double left_out = std::floor(exponent(place_of_largest(tilt), tilt));
    for (int64_t i = 0; i < n_; ++i) values_[i] = times_power(values_[i], tilt * static_cast<double>(i) - left_out);
    return left_out;
  }

 private:
  static constexpr double of_zeros = -1e9;
  double exponent(int64_t i, double tilt) const { return exponents_[i / piece] + tilt * static_cast<double>(i); }

  int64_t n_;
  ozr::WorkArray<double> values_, exponents_;  // these of pieces
};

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
        plan_({.precision = OZR_FFT_DOUBLE,
               .length = length_,
               .backward_scale = 1.0 / static_cast<double>(length_),
               .callers = at_once_ ? 1 : std::max(2, ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT))}) {}

  // False if it can't be done so.
  bool run_all() {
    const int64_t added = count_not_finite(job_.nx, job_.x) * job_.ny + count_not_finite(job_.ny, job_.y) * job_.nx;
    if (added > job_.nx * job_.ny / 8 || !transform_all()) return false;
    if (added) add_what_is_not_finite();
    ozr::WorkArray<double> x_filled, y_filled;
    const bool many = lost_products(0, job_.results()) > 8 * static_cast<double>(job_.results());
    if (many && !added && find_filled(job_.nx, job_.x, x_filled) && find_filled(job_.ny, job_.y, y_filled)) {
      job_.x_filled = x_filled.data(), job_.y_filled = y_filled.data();
      leave_out_zeros();
      find_weak(0, job_.results());
    }
    const double products = lost_products(0, job_.results());
    if (products > 1000 * static_cast<double>(job_.results())) OZR_ROAD("data.convolution.many_sums");
    if (products > products_worth_threads && worth_a_team(a_product * products)) on_threads<&ByTransforms::sum_lost>();
    else sum_lost(0, 1);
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

  bool transform_all() {
    const int64_t pieces = (job_.results() + piece - 1) / piece;
    lost_ = ozr::WorkArray<double>(pieces);
    if (!plan_ || !lost_) return false;
    std::fill_n(lost_.data(), pieces, 0.0);
    whole_ = count_fractions(job_.nx, job_.x) + count_fractions(job_.ny, job_.y) == 0;
    if (at_once_ || !worth_a_team(8e-3 * static_cast<double>(job_.results()))) transform(0, 1);
    else on_threads<&ByTransforms::transform>();
    return !failed_;
  }

  void transform(int32_t thread, int32_t team) {
    if (thread * step_ >= job_.results()) return;
    // The spectrum of x and its sizes: to fetch another thread's would take as long as to find it.
    const ozr::WorkArray<cdouble> filter(length_), work(length_);
    if (!filter || !work) return void(failed_ = true);
    const Scaled x(job_.nx, job_.x, 0, length_, filter.data());
    if (!plan_.forward(filter.data())) failed_ = true;
    for (int64_t first = thread * step_; first < job_.results() && !failed_; first += team * step_) {
      const Scaled y(job_.ny, job_.y, first - before_, length_, work.data());
      if (!plan_.forward(work.data())) failed_ = true;
      multiply_spectra(length_, filter.data(), work.data());
      if (!plan_.backward(work.data())) failed_ = true;
      take_results(first, std::min(first + step_, job_.results()), work.data() + before_, x, y);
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
      else if (!good) lost_[first / piece] = static_cast<double>(count * products_near(first));
    }
  }

  int64_t products_near(int64_t result) const { return std::min({result + piece, job_.nx, job_.results() - result}); }

  double lost_products(int64_t first, int64_t end) const {
    return std::accumulate(lost_.data() + first / piece, lost_.data() + (end + piece - 1) / piece, 0.0);
  }
  // Sums do, so that their products don't count.
  void leave_out_zeros() {
    const int64_t x_runs = (job_.nx - 1) / run + 1, y_runs = (job_.ny - 1) / run + 1;
    const ozr::WorkArray<double> pairs(x_runs + y_runs + 1);
    if (!pairs) return;
    pairs[0] = pairs[x_runs + y_runs] = 0;
    sum({x_runs, job_.x_filled, y_runs, job_.y_filled, pairs.data() + 1}, 0, x_runs + y_runs - 1);
    for (int64_t first = 0; first < job_.results(); first += piece) {
      const double most = 1 + (pairs[first / run] + pairs[first / run + 1]) * (piece * run / 2);
      lost_[first / piece] = std::min(lost_[first / piece], most);
    }
  }

  // Finds lost results by transforms of tilted data where sums would take longer. After one in vain, more must be at
  // stake for the next.
  void find_weak(int64_t first, int64_t end, double worth = least_worth) {
    const double products = lost_products(first, end);
    if (end - first < run || products < 2e6) return;
    // The piece in which this share of them is reached. A few strays at the ends would bring in data that hide the
    // rest.
    const auto place = [&](double share) {
      int64_t k = first;
      for (double sum = lost_[k / piece]; sum <= share * products && k + piece < end; sum += lost_[k / piece])
        k += piece;
      return k;
    };
    const int64_t low = place(0.01), middle = std::max(first + piece, place(0.5));
    const int64_t high = std::min(end, place(0.99) + piece);
    const int64_t i = std::max<int64_t>(0, low - job_.ny + 1) / piece * piece;
    const int64_t j = std::max<int64_t>(0, low - job_.nx + 1) / piece * piece;
    const Convolution needed{std::min(job_.nx, high) - i, job_.x + i, std::min(job_.ny, high) - j, job_.y + j,
                             job_.z + i + j};
    if (products > worth * static_cast<double>(needed.results())) {
      if (!find_tilted(needed, low, middle, high)) return;
      worth = lost_products(first, end) > 0.9 * products ? 4 * worth : least_worth;
    }
    find_weak(first, middle, worth);
    find_weak(middle, end, worth);
  }

  // The tilt makes the largest values of x and y meet in the middle result.
  bool find_tilted(const Convolution& needed, int64_t low, int64_t middle, int64_t high) {
    const int64_t begin = needed.z - job_.z;
    const ozr::WorkArray<double> z(needed.results()), apart(needed.results());
    Tilted x(needed.nx, needed.x), y(needed.ny, needed.y);
    if (!x || !y || !z || !apart) return false;
    std::fill_n(apart.data(), needed.results(), 0.0);
    x.take_largest(y, z.data(), apart.data());
    y.take_largest(x, z.data(), apart.data());
    double tilt = 0;
    for (double step = 1; step > 1e-11; step /= 2)
      tilt += x.place_of_largest(tilt) + y.place_of_largest(tilt) < middle - begin ? step : -step;
    tilt = static_cast<float>(tilt);  // so that its products with an index are exact
    const double exponent = x.tilt(tilt) + y.tilt(tilt);

    const Convolution job{needed.nx, x.data(), needed.ny, y.data(), z.data()};
    ByTransforms tilted(job.nx > job.ny ? Convolution{job.ny, job.y, job.nx, job.x, job.z} : job);
    if (!tilted.transform_all()) return false;
    for (int64_t first = low; first < high; first += piece) {
      const int64_t from = first - begin, to = std::min(first + piece, high) - begin;
      if (lost_[first / piece] == 0 || tilted.lost_[from / piece] > 0) continue;
      // Smaller ones may come from values that left the range.
      if (std::any_of(job.z + from, job.z + to, [](double v) { return std::abs(v) < 1e-250; })) continue;
      for (int64_t k = from; k < to; ++k)
        needed.z[k] = times_power(z[k], exponent - tilt * static_cast<double>(k)) + apart[k];
      if (whole_) round_all(to - from, needed.z + from);
      lost_[first / piece] = 0;
    }
    return true;
  }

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
      if (lost_[first / piece] > 0) sum(job_, first, std::min(first + piece, job_.results()));
  }

  static constexpr double least_worth = 2000;  // lost products for each result of a transform
  Convolution job_;
  const bool at_once_;    // by one transform
  const int64_t before_;  // values of y that belong to earlier results
  const int64_t length_;
  const int64_t step_;
  const ozr::fft::KeptTransform plan_;
  bool whole_ = false;           // all values
  ozr::WorkArray<double> lost_;  // pieces of the results: how many products sums of them take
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
  // As measured; several threads take sums of short filters for longer.
  const int64_t products_worth_transforms = job.nx >= 256 ? 500000 : 1500000;
  if (job.nx >= 128 && job.ny >= products_worth_transforms / job.nx && ByTransforms(job).run_all()) return;
  // Short ones are mostly ends. Zeros add nothing there, unless x is infinite or not a number.
  constexpr int64_t most_copied = 512;
  double copy[most_copied + 2 * most_together];
  if (job.ny <= most_copied && count_not_finite(job.nx, job.x) == 0) {
    std::fill_n(copy, job.ny + 2 * most_together, 0.0);
    std::copy_n(job.y, job.ny, copy + most_together);
    job.y = copy + most_together, job.zeros = most_together;
  }
  const double microseconds = a_product * static_cast<double>(job.nx) * static_cast<double>(job.ny);
  if (job.ny > products_worth_threads / job.nx && worth_a_team(microseconds) &&
      ozr::core::awake_threads(ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), microseconds) > 1)
    ozr_conv_do_parallel(sums_of_thread, &job);
  else sums_of_thread(0, 1, &job);
}
