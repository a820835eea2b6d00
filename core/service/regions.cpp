// Opens the parallel regions of both libraries, and looks now and then whether their threads get processors.
#include "core/service/regions.h"

#include <fcntl.h>
#include <pthread.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "common/wait.h"
#include "core/service/callers.h"
#include "core/service/service.h"
#include "core/service/team_limit.h"
#include "core/service/waking.h"
#include "ozr/serv.h"
#include "platform/clock.h"
#include "platform/openmp.h"
#include "platform/regions.h"

namespace ozr::core {
namespace {

// The beginning of a file.
struct Text {
  char text[100] = {};
  explicit Text(const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0) return;
    [[maybe_unused]] const ssize_t length = read(file, text, sizeof text - 1);
    close(file);
  }
};

// What the system counts for a thread: nanoseconds that it ran, nanoseconds that it could have but had no processor,
// and how often it got one.
struct Usage {
  int64_t ran = 0, waited = 0, turns = 0;
};

// Without those files: whoever had to leave its processor lost about a time slice, if it was away for so long.
Usage guess_usage() {
  constexpr int64_t slice = 4'000'000;
  thread_local int64_t away = 0, stops = 0, waited = 0;
  rusage own;
  getrusage(RUSAGE_THREAD, &own);
  const int64_t ran = platform::nanoseconds(CLOCK_THREAD_CPUTIME_ID), now_away = platform::nanoseconds() - ran;
  waited +=
      std::min((own.ru_nivcsw - std::exchange(stops, own.ru_nivcsw)) * slice, now_away - std::exchange(away, now_away));
  return {.ran = ran, .waited = waited, .turns = own.ru_nvcsw + own.ru_nivcsw};
}

Usage read_usage() {
  Text file("/proc/thread-self/schedstat");
  char* at = file.text;
  Usage usage;
  for (int64_t* number : {&usage.ran, &usage.waited, &usage.turns}) *number = std::strtoll(at, &at, 10);
  return usage.turns > 0 ? usage : guess_usage();
}

// How many threads of the machine run or could run, or 0 where the system doesn't tell.
int running_threads() {
  int running = 0;
  return std::sscanf(Text("/proc/loadavg").text, "%*s %*s %*s %d", &running) == 1 ? running : 0;
}

// Threads of this program, at most.
int own_threads() {
  struct stat own;
  return stat("/proc/self/task", &own) == 0 ? static_cast<int>(own.st_nlink) - 2 : INT32_MAX / 2;  // a folder for each
}

constexpr int64_t period = 10'000'000;  // nanoseconds from look to look

// One look at the threads of a region. It doesn't matter who had the processors: other programs or this one's own
// threads.
class Look {
 public:
  Look(int64_t number, bool limited) : number_(number), limited_(limited) {}

  void add(int team) {
    add_thread();
    // Now the whole team is running, or waits for processors. None of it may sleep before it is counted.
    if (added_.fetch_add(1, std::memory_order_relaxed) + 1 == team) {
      if (limited_ || waited_ > 0) others_ = std::max(running_threads() - team, 0);
      counted_.store(true, std::memory_order_relaxed);
    } else if (limited_) {
      wait_until([this] { return counted_.load(std::memory_order_relaxed); });
    }
  }
  TeamSight sight(int team) const {
    // Those that waited, on average over the time that the busiest one was active.
    return {.team = team,
            .waiting = static_cast<double>(waited_) / static_cast<double>(std::max<int64_t>(active_, 1)),
            .lost = 1e-6 * static_cast<double>(waited_),
            .periods = static_cast<int>(std::clamp<int64_t>(active_ / period, 1, most_periods)),
            .others = others_};
  }

 private:
  // After long calls a larger team is tried sooner, but not in every other one.
  static constexpr int64_t most_periods = 8;

  // Every thread tells what happened to it since the last look, if it was there.
  void add_thread() {
    constexpr int64_t wake_up = 50'000;  // who slept waits up to this long on an idle machine, too
    thread_local Usage before;
    thread_local int64_t seen = 0;
    const Usage now = read_usage();
    if (seen == number_ - 1) {
      const int64_t waited = now.waited - before.waited, active = now.ran - before.ran + waited;
      waited_ += std::max<int64_t>(waited - wake_up * (now.turns - before.turns), 0);
      for (int64_t most = active_; most < active && !active_.compare_exchange_weak(most, active);) continue;
    }
    before = now;
    seen = number_;
  }

  const int64_t number_;
  const bool limited_;
  std::atomic<int64_t> waited_{0}, active_{0};
  std::atomic<int> added_{0}, others_{0};
  std::atomic<bool> counted_{false};
};

// The processors that the calling thread may use.
struct Place {
  int processors = 0, first = 0;

  static Place now() {
    cpu_set_t allowed;
    Place place;
    if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return place;
    place.processors = CPU_COUNT(&allowed);
    while (place.first < CPU_SETSIZE - 1 && !CPU_ISSET(place.first, &allowed)) ++place.first;
    return place;
  }
  bool operator==(const Place&) const = default;
};

// By the first processor that they may use: threads that a program keeps on different ones leave each other alone.
constinit Callers callers[CPU_SETSIZE];

// The regions that one thread opens.
class Caller {
 public:
  void open(int64_t now, int wanted, bool roomy, platform::RegionBody body, void* context) {
    if (next_look_ == 0 && taken_.callers == 0) begin();
    wanted = std::min({wanted, limit_.most(), crowd_.part(callers_->under_way() - taken_.callers + 1, processors_)});
    const Callers::Call call(*callers_, taken_, wanted, processors_);
    const int team = taken_.threads;
    // Without a limit a region keeps its size for smaller teams, which spares the runtime from changing its own.
    const int most = !roomy || team < wanted ? team : limit_.shares() ? limit_.most() : INT32_MAX;
    if (next_look_ == 0) next_look_ = now + 2 * period;  // new threads still share processors
    if (now < next_look_) return run(now, team, most, body, context);
    next_look_ = now + period;
    crowd_.end_period();
    look(now, team, most, body, context);
  }
  // In a forked child, which has none of the other callers.
  void is_alone() const {
    for (Callers& others : callers) others.keep_only({});
    callers_->keep_only(taken_);
  }

 private:
  // A short program would be over before a look has helped it.
  [[gnu::noinline]] void begin();

  static void run(int64_t now, int team, int most, platform::RegionBody body, void* context) {
    if (team == 1) body(context, 0, 1);
    else platform::open_region(now, team, most, body, context);
  }

  [[gnu::noinline]] void look(int64_t now, int team, int most, platform::RegionBody body, void* context) {
    struct Watched {
      platform::RegionBody body;
      void* context;
      int size;
      Look look;
    } watched{body, context, 1, Look(++looks_, limit_.shares())};
    run(
        now, team, most,
        [](void* call, int rank, int size) {
          auto& w = *static_cast<Watched*>(call);
          if (rank == 0) w.size = size;
          w.look.add(size);
          w.body(w.context, rank, size);
        },
        &watched);
    TeamSight seen = watched.look.sight(watched.size);
    seen.others = std::max(seen.others - elsewhere_, 0);
    const int most_before = limit_.most();
    if (!outdated_) limit_.judge(seen);
    // After a long call the next look still shows the team that it had.
    outdated_ = limit_.most() != most_before && platform::nanoseconds(CLOCK_MONOTONIC_COARSE) >= next_look_;
    if (Place::now() == place_) return;
    next_look_ = 0;                // begin anew
    platform::end_idle_threads();  // they still keep to the old processors
  }

  TeamLimit limit_;
  Crowd crowd_;
  Place place_;
  Callers* callers_ = callers;
  Callers::Taken taken_;
  int processors_ = 1;
  int elsewhere_ = 0;  // processors that only others may use
  int64_t next_look_ = 0, looks_ = 1;
  bool outdated_ = false;
};

constinit thread_local Caller caller;

// When the library is loaded: whoever did so during a fork would leave the child waiting for the end of it.
[[gnu::constructor]] void watch_forks() {
  pthread_atfork(nullptr, nullptr, [] { caller.is_alone(); });
}

void Caller::begin() {
  place_ = Place::now();
  const int available = platform::available_processors();
  callers_ = &callers[place_.processors == available ? place_.first : 0];  // the runtime may have bound this thread
  processors_ = std::min(available, ozr_serv_get_nlogicalcores());
  elsewhere_ = std::max(static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)) - processors_, 0);
  // Nobody tells how many of the others are where the caller may not be. There they can be more than processors.
  if (elsewhere_ > 0) limit_.begin(processors_);
  else limit_.begin(processors_, std::max(running_threads() - own_threads(), 0));
}

bool takes_all_threads() {
  return ozr_core_whole_teams()->load(std::memory_order_relaxed) != 0 || !ozr_serv_get_dynamic();
}

double time_on(int64_t threads, double microseconds, const TeamCost& cost) {
  if (threads <= 1) return microseconds;
  const auto team = static_cast<double>(threads);
  return microseconds / team + cost.late + cost.a_thread * team +
         (platform::threads_sleep() ? waking_time(threads, cost.regions) : 0);
}

}  // namespace

// Where idle threads sleep, a region wakes all that the caller had last, however small its team is. That takes less in
// a close loop of calls, and more after a pause. The more they are, the more often two wake up on one processor, and
// all wait for the second one whenever they meet again: at worst for as long as it takes to wake all.
double waking_time(int64_t threads, double regions) {
  // Reproducible results must not depend on what was called before.
  const int64_t had = teams_may_vary() ? platform::woken_threads() : 0;
  const auto woken = static_cast<double>(std::max(threads, had));
  constexpr double each = 16;  // as measured, like the rest
  return 30 + each * woken + std::max(regions - 1, 0.0) * std::min(1.5 * woken, each) * woken;
}

bool teams_may_vary() {
  return !ozr_core_whole_teams()->load(std::memory_order_relaxed) &&
         ozr_serv_cbwr_get(cbwr::ask_setting) == cbwr::off && ozr_serv_get_dynamic();
}

int64_t useful_threads(int64_t threads, double microseconds, TeamCost cost) {
  if (takes_all_threads()) return std::max<int64_t>(threads, 1);
  int64_t best = 1;
  for (double least = microseconds; threads > 1; threads = (threads + 1) / 2)
    if (const double time = time_on(threads, microseconds, cost); time < least) least = time, best = threads;
  return best;
}

bool worth_a_team(double microseconds, int64_t threads, TeamCost cost) {
  return threads > 1 && (takes_all_threads() || time_on(threads, microseconds, cost) < microseconds);
}

static constinit thread_local bool alone_now = false;

int64_t awake_threads(int64_t threads, double microseconds, bool same_result) {
  struct Alone {
    int64_t last = 0;  // when the caller last went on alone
    double time = 0;   // that it has taken since the pause
  };
  static constinit thread_local Alone alone;
  constexpr int64_t nap = 6'000'000;  // nanoseconds; as measured, the runtime's threads lie down between 5 and 10 ms
  // As measured: the system wakes one after the other, and often two on one processor, which then have to part.
  const double awake = 110 + 25 * static_cast<double>(threads);
  if (threads <= 1 || !same_result || !platform::threads_doze_off() || !teams_may_vary()) return threads;
  if (alone_now) return 1;
  const int64_t now = platform::nanoseconds();
  if (now - platform::last_region() < nap) return threads;
  if (now - std::exchange(alone.last, now) >= nap) alone.time = 0;
  alone.time += microseconds;
  return alone.time < awake ? 1 : threads;
}

AloneAfterPause::AloneAfterPause(int64_t threads, double microseconds, bool same_result)
    : before_(std::exchange(alone_now, alone_now || awake_threads(threads, microseconds, same_result) < threads)) {}
AloneAfterPause::~AloneAfterPause() { alone_now = before_; }
bool stays_alone() { return alone_now; }

}  // namespace ozr::core

extern "C" {

std::atomic<int32_t>* ozr_core_whole_teams() {
  static constinit std::atomic<int32_t> whole{0};
  return &whole;
}

void ozr_core_region(int wanted, ozr::platform::Region kind, ozr::platform::RegionBody body, void* context) {
  using namespace ozr::core;
  using ozr::platform::Region;
  if (alone_now && kind != Region::exact) return body(context, 0, 1);
  const int64_t now = ozr::platform::nanoseconds(CLOCK_MONOTONIC_COARSE);
  if (kind != Region::exact && teams_may_vary()) return caller.open(now, wanted, kind == Region::roomy, body, context);
  const bool roomy = kind != Region::visible && !ozr::platform::in_active_region();
  ozr::platform::open_region(now, wanted, roomy ? INT32_MAX : wanted, body, context);
}

}  // extern "C"
