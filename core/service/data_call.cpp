// Finds out whether data lie in the cache of the calling thread, by the time that a few of them take.
#include "core/service/data_call.h"

#include <time.h>

#include <algorithm>

#include "core/service/regions.h"

namespace ozr::core {
namespace {

int64_t nanoseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

// How long some reads take together: along the diagonal, where all threads had their share and triangles are stored.
int64_t reading_time(const Elements& data, int64_t beside) {
  constexpr int64_t reads = 7;
  const int64_t start = nanoseconds();
  unsigned char sum = 0;
  for (int64_t i = 1; i <= reads; ++i) {
    const int64_t row = data.rows * i / (reads + 1), column = data.columns * i / (reads + 1);
    sum += static_cast<const volatile unsigned char*>(
        data.first)[(row * data.row_step + column * data.column_step) * data.size + beside];
  }
  asm volatile("" : : "r"(sum) : "memory");  // the clock waits for it
  return nanoseconds() - start;
}

// The first reads may have to look up addresses. The second ones are in the same pages, but not in the same lines.
bool lie_here(const Elements& data) {
  constexpr int64_t nearby = 100;  // nanoseconds; as measured, 30 to 60 from here and 160 or more from other caches
  return reading_time(data, 0) < nearby || reading_time(data, 256) < nearby;
}

// Of the calls that followed each other at once.
struct Row {
  int64_t ended = 0, calls = 0;
  const void* crossed_result = nullptr;
};
constinit thread_local Row row;

}  // namespace

void DataCall::begin(std::initializer_list<Elements> data, bool crossed) {
  if (!teams_may_vary()) return;
  timed_ = true;
  int64_t bytes = 0;
  for (const Elements& e : data) bytes += e.size * e.rows * e.columns;
  // Nobody can have written the data in so short a time. Whoever calls on and on is better off with data that lie with
  // the threads, after some calls that may have been all.
  constexpr int64_t bytes_a_nanosecond = 400, few = 3;
  const bool goes_back = crossed && row.crossed_result == data.begin()->first;
  if (goes_back || nanoseconds() - row.ended > bytes / bytes_a_nanosecond) row.calls = 0;
  row.crossed_result = crossed ? data.end()[-1].first : nullptr;
  constexpr int64_t cached = 20 << 20;  // most of larger data lie in memory
  if (++row.calls <= few && bytes <= cached && std::any_of(data.begin(), data.end(), lie_here)) threads_ = 1;
}

void DataCall::end() { row.ended = nanoseconds(); }

}  // namespace ozr::core
