// Finds out whether data lie in the cache of the calling thread, by the time that a few of them take.
#include "core/service/data_call.h"

#include <algorithm>
#include <utility>

#include "core/service/data_rates.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "platform/clock.h"

namespace ozr::core {
namespace {

// How long some reads take together: along the diagonal, where all threads had their share and triangles are stored.
// They begin at `part` of the way to the next, and so many bytes further on.
int64_t reading_time(const Elements& data, double part, int64_t beside) {
  constexpr int64_t reads = 7;
  const int64_t last = ((data.rows - 1) * data.row_step + (data.columns - 1) * data.column_step) * data.size;
  const int64_t start = platform::nanoseconds();
  unsigned char sum = 0;
  for (int64_t i = 0; i < reads; ++i) {
    const double place = (static_cast<double>(i) + part) / (reads + 1);
    const int64_t row = static_cast<int64_t>(place * static_cast<double>(data.rows)),
                  column = static_cast<int64_t>(place * static_cast<double>(data.columns));
    const int64_t at = (row * data.row_step + column * data.column_step) * data.size + beside;
    sum += static_cast<const volatile unsigned char*>(data.first)[std::min(at, last)];
  }
  asm volatile("" : : "r"(sum) : "memory");  // the clock waits for it
  return platform::nanoseconds() - start;
}

// The first reads may have to look up addresses. Those that count lie near them, but not where the processor fetches
// what it expects next. What was once read stays here, so each call reads elsewhere.
bool lie_here(const Elements& data) {
  constexpr int64_t nearby = 65;  // nanoseconds; as measured, 30 to 50 from here, and 80 or more from anywhere else
  constexpr int64_t fewest = 32 << 10;  // bytes, for which the reads would meet
  if (data.bytes() < fewest) return false;
  thread_local uint32_t places = 0;
  const double part = (places += 0x9e3779b9) / 0x1p32;  // spread evenly
  reading_time(data, part, 0);
  return reading_time(data, part, 1984) < nearby && reading_time(data, part, 2944) < nearby;
}

constinit thread_local int64_t last_end = 0;
constinit thread_local bool knows_better = false;

}  // namespace

void DataCall::begin(std::initializer_list<Elements> data, double microseconds) {
  if (knows_better || !teams_may_vary()) return;
  timed_ = true;
  int64_t bytes = 0;
  for (const Elements& e : data) bytes += e.bytes();
  const auto amount = static_cast<double>(bytes);
  microseconds = std::max(microseconds, time_to_read(amount));
  threads_ = awake_threads(threads_, microseconds);
  constexpr double late = 5;
  const double shared = late + microseconds / static_cast<double>(threads_) + time_to_share(amount);
  // Nobody can have written the data since the last call in so short a time: whoever calls on and on is better off with
  // data that lie with the threads.
  constexpr int64_t bytes_a_nanosecond = 400;
  if (threads_ > 1 && microseconds < shared && platform::nanoseconds() - last_end > bytes / bytes_a_nanosecond &&
      std::any_of(data.begin(), data.end(), lie_here))
    threads_ = 1;
}

void DataCall::end() { last_end = platform::nanoseconds(); }

DataForTeam::DataForTeam() : before_(std::exchange(knows_better, true)) {}
DataForTeam::~DataForTeam() { knows_better = before_; }

}  // namespace ozr::core
