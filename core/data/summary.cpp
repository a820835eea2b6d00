// Statistics of a long array, block by block. Blocks are merged in order, so that threads don't change the result.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "common/builds.h"
#include "common/work.h"
#include "core/service/call_report.h"
#include "core/service/data_call.h"
#include "core/service/regions.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t block = 8192, blocks_worth_threads = 8;

struct Part {
  double count = 0;
  double mean = 0;     // counted from the origin of the job
  double squares = 0;  // of the distances from the mean
  double minimum = std::numeric_limits<double>::infinity(), maximum = -minimum;

  void add(const Part& other) {
    if (count == 0) return void(*this = other);
    const double all = count + other.count, apart = other.mean - mean;
    squares += other.squares + apart * apart * count * other.count / all;
    mean += std::isfinite(apart) ? apart * other.count / all : other.mean;
    count = all;
    minimum = std::min(minimum, other.minimum);
    maximum = std::max(maximum, other.maximum);
  }
};

// Values that lie close together far from zero keep their differences, not the digits of their sum. Each lane sums for
// itself, and there are as many on every processor, so that its vectors don't change the result.
OZR_HOT Part part_of(const double* x, int64_t n, double origin) {
  constexpr int lanes = 32;
  Part part;
  double sums[lanes] = {}, squares[lanes] = {}, least[lanes], most[lanes];
  std::fill_n(least, lanes, part.minimum);
  std::fill_n(most, lanes, part.maximum);
  const int64_t even = n / lanes * lanes, used = even > 0 ? lanes : 1;
  for (int64_t i = 0; i < even; i += lanes) {
    // Within a team the processor hardly fetches ahead by itself.
    for (int l = 0; l < lanes; l += 8) __builtin_prefetch(x + i + l + 512);
    for (int l = 0; l < lanes; ++l) {
      const double value = x[i + l];
      sums[l] += value - origin;
      least[l] = value < least[l] ? value : least[l];
      most[l] = value > most[l] ? value : most[l];
    }
  }
  for (int64_t i = even; i < n; ++i) {
    sums[0] += x[i] - origin;
    least[0] = std::min(least[0], x[i]);
    most[0] = std::max(most[0], x[i]);
  }
  part.count = static_cast<double>(n);
  part.mean = std::accumulate(sums, sums + used, 0.0) / part.count;
  part.minimum = *std::min_element(least, least + used);
  part.maximum = *std::max_element(most, most + used);
  const double mean = part.mean;
  for (int64_t i = 0; i < even; i += lanes)
    for (int l = 0; l < lanes; ++l) squares[l] += (x[i + l] - origin - mean) * (x[i + l] - origin - mean);
  for (int64_t i = even; i < n; ++i) squares[0] += (x[i] - origin - mean) * (x[i] - origin - mean);
  part.squares = std::accumulate(squares, squares + used, 0.0);
  return part;
}

double middle_of(double a, double b, double c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// A middle one of nine values: were an outlier the origin, all others would lose their digits. Outliers often lie at
// the ends.
double origin_of(const double* x, int64_t n) {
  const auto of_three = [=](int64_t first) {
    return middle_of(x[first * (n - 1) / 8], x[(first + 1) * (n - 1) / 8], x[(first + 2) * (n - 1) / 8]);
  };
  const double middle = middle_of(of_three(0), of_three(3), of_three(6));
  return std::isfinite(middle) ? middle : 0;
}

// For values so large that their sums, differences or squares leave the range.
void summarize_huge(const double* x, int64_t n, ozr_hrq_summary& summary) {
  constexpr double down = 0x1p-600;
  double sum = 0, squares = 0;
  for (int64_t i = 0; i < n; ++i) sum += x[i] * down;
  const double mean = sum / static_cast<double>(n);
  for (int64_t i = 0; i < n; ++i) squares += (x[i] * down - mean) * (x[i] * down - mean);
  summary.mean = mean / down;
  summary.variance = squares / static_cast<double>(n - 1) / down / down;
}

struct Job {
  const double* x;
  int64_t n;
  Part* parts;
  double origin = origin_of(x, n);
  Part of(int64_t b) const { return part_of(x + b * block, std::min(block, n - b * block), origin); }
};

}  // namespace

extern "C" int32_t ozr_hrq_dsummary(int64_t n, const double* x, ozr_hrq_summary* summary) {
  const ozr::core::CallReport report("ozr_hrq_dsummary");
  if (n < 1) return 1;
  const int64_t blocks = (n + block - 1) / block;
  const double microseconds = 1.2e-4 * static_cast<double>(n);
  // All threads or one: the loop would end the others, and the next call had to start them again.
  const int64_t threads = blocks >= blocks_worth_threads ? ozr_hrq_serv_threader_get_num_threads_limit() : 1;
  const ozr::core::DataCall call(ozr::core::worth_a_team(microseconds, threads) ? threads : 1,
                                 {ozr::core::Elements::vector(n, x, 1)}, microseconds);
  const auto parts = call.threads() > 1 ? ozr::WorkArray<Part>(blocks) : ozr::WorkArray<Part>();
  Job job{x, n, parts.data()};
  if (parts) {
    ozr_hrq_serv_threader_for(blocks, 0, &job, [](int64_t b, int64_t, int64_t, void* context) {
      const Job& job = *static_cast<const Job*>(context);
      job.parts[b] = job.of(b);
    });
  }
  Part all;
  for (int64_t b = 0; b < blocks; ++b) all.add(parts ? parts[b] : job.of(b));
  if (all.minimum > all.maximum) all.minimum = all.maximum = std::numeric_limits<double>::quiet_NaN();  // no numbers
  *summary = {all.minimum, all.maximum, job.origin + all.mean, n > 1 ? all.squares / static_cast<double>(n - 1) : 0};
  const double largest = std::max(-all.minimum, all.maximum);
  if (!std::isfinite(summary->variance) && largest > 1e140 && std::isfinite(largest)) summarize_huge(x, n, *summary);
  return 0;
}
