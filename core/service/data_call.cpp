// Finds out whether data lie in the cache of the calling thread, by the time that a few of them take.
#include "core/service/data_call.h"

#include <time.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "core/service/data_rates.h"
#include "core/service/regions.h"
#include "core/service/waking.h"

namespace ozr::core {
namespace {

int64_t nanoseconds() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

// How long some reads take together: along the diagonal, where all threads had their share and triangles are stored.
// They begin at `part` of the way to the next.
int64_t reading_time(const Elements& data, double part, int64_t beside) {
  constexpr int64_t reads = 7;
  const int64_t start = nanoseconds();
  unsigned char sum = 0;
  for (int64_t i = 0; i < reads; ++i) {
    const double place = (static_cast<double>(i) + part) / (reads + 1);
    const int64_t row = static_cast<int64_t>(place * static_cast<double>(data.rows)),
                  column = static_cast<int64_t>(place * static_cast<double>(data.columns));
    sum += static_cast<const volatile unsigned char*>(
        data.first)[(row * data.row_step + column * data.column_step) * data.size + beside];
  }
  asm volatile("" : : "r"(sum) : "memory");  // the clock waits for it
  return nanoseconds() - start;
}

// The first reads may have to look up addresses. Those that count lie near them, but not where the processor fetches
// what it expects next. What was once read stays here, so each call reads elsewhere.
bool lie_here(const Elements& data) {
  constexpr int64_t nearby = 65;  // nanoseconds; as measured, 30 to 50 from here, and 80 or more from anywhere else
  const int64_t column = data.size * data.rows * data.row_step;
  if (data.is_result || column * data.columns < 32 << 10 || (data.columns < 8 && column < 24 << 10))
    return false;  // the reads would go beyond them
  thread_local uint32_t places = 0;
  const double part = (places += 0x9e3779b9) / 0x1p32;  // spread evenly
  reading_time(data, part, 0);
  return reading_time(data, part, 1984) < nearby && reading_time(data, part, 2944) < nearby;
}

// Of the calls that followed each other at once.
struct Row {
  int64_t ended = 0, calls = 0;
  const void* crossed_result = nullptr;
};
constinit thread_local Row row;

// What a team needs for data that lie with the caller.
double time_for_team(int64_t threads, double microseconds, double bytes) {
  constexpr double late = 5;
  return late + microseconds / static_cast<double>(threads) + time_to_share(bytes);
}

// Whether the team takes data that lie here. Those that nobody writes lie with the other threads as well, and are
// better off there. So now and then the other side tries, twice, as it may have to fetch them first, and the less often
// the more often it was no sooner done.
struct Habit {
  const void* data = nullptr;
  int64_t bytes = 0;
  bool team = false;                            // the better side so far
  int32_t left = 1, patience = 1;               // calls until the other one tries, and after it
  int64_t best = INT64_MAX, other = INT64_MAX;  // nanoseconds since the last attempt, and in this one
  int32_t tries = 0;

  bool takes_team() const { return team == (left > 0); }
  void judge(int64_t time) {
    if (left > 0) {
      best = std::min(best, time), --left;
      return;
    }
    other = std::min(other, time);
    if (++tries < 2) return;
    const bool better = 10 * other < 9 * best;
    *this = {data, bytes, team != better, better ? 1 : std::min(2 * patience, 64)};
    patience = left;
  }
};
constinit thread_local Habit habits[8];

// The call under way, if it tells something about a habit.
struct Judged {
  Habit* habit = nullptr;
  int64_t began = 0;
};
constinit thread_local Judged judged;

constinit thread_local bool knows_better = false;

}  // namespace

void DataCall::begin(std::initializer_list<Elements> data, bool crossed, double microseconds) {
  if (knows_better || !teams_may_vary()) return;
  timed_ = true;
  int64_t bytes = 0;
  bool apart = false;  // then elements come one by one, which takes twice as long
  for (const Elements& e : data) {
    bytes += e.bytes();
    apart |= e.columns == 1 && e.row_step > 1;
  }
  microseconds = std::max(microseconds, (apart ? 2 : 1) * time_to_read(static_cast<double>(bytes)));
  threads_ = awake_threads(threads_, microseconds);
  if (threads_ <= 1) return;
  if (microseconds > time_for_team(threads_, microseconds, static_cast<double>(bytes))) return;
  // Nobody can have written the data in so short a time. Whoever calls on and on is better off with data that lie with
  // the threads, after some calls that may have been all.
  constexpr int64_t bytes_a_nanosecond = 400, few = 3;
  const bool goes_back = crossed && row.crossed_result == data.begin()->first;
  if (goes_back || nanoseconds() - row.ended > bytes / bytes_a_nanosecond) row.calls = 0;
  row.crossed_result = crossed ? data.end()[-1].first : nullptr;
  if (++row.calls > few) return;
  const void* const first = data.begin()->first;
  const uintptr_t pages = (reinterpret_cast<uintptr_t>(first) + static_cast<uintptr_t>(bytes)) >> 12;
  Habit& habit = habits[pages % std::size(habits)];
  if (!std::any_of(data.begin(), data.end(), lie_here)) return;
  if (habit.data != first || habit.bytes != bytes) habit = {.data = first, .bytes = bytes};
  if (!habit.takes_team()) threads_ = 1;
  judged = {&habit, nanoseconds()};
}

void DataCall::end() {
  row.ended = nanoseconds();
  if (Habit* const habit = std::exchange(judged.habit, nullptr)) habit->judge(row.ended - judged.began);
}

DataForTeam::DataForTeam() : before_(std::exchange(knows_better, true)) {}
DataForTeam::~DataForTeam() { knows_better = before_; }

}  // namespace ozr::core
