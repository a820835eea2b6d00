#include "platform/openmp.h"

#include <omp.h>
#include <pthread.h>
#include <sched.h>
#include <strings.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <utility>

#include "platform/clock.h"
#include "platform/regions.h"
#include "platform/spreading.h"
#include "platform/thread_slot.h"

#ifdef OZR_FIND_RACES
#include <sanitizer/tsan_interface.h>
#endif

namespace ozr::platform {
namespace {

// The runtime ends threads when a region is smaller than the one before, and starts new ones for the next larger one,
// which costs more than many a call. So regions keep the size of the largest recent one.
class RegionSize {
 public:
  int for_team(int wanted) {
    constexpr int patience = 64;
    largest_ = std::max(largest_, wanted);
    if (wanted >= size_ || ++smaller_ == patience) {
      size_ = largest_;
      largest_ = smaller_ = 0;
    }
    return size_;
  }
  // After a region of just this size.
  void set(int size) {
    size_ = size;
    largest_ = smaller_ = 0;
  }
  int now() const { return size_; }

 private:
  int size_ = 0, largest_ = 0, smaller_ = 0;
};
thread_local RegionSize region_size;

constinit thread_local KeptThreads kept_threads;
constinit ThreadEnd caller_end([](void* kept) { static_cast<KeptThreads*>(kept)->end(); });

// A forked child has none of the runtime's threads, but would wait for them. So the forking thread lets its own go
// first, and both processes start new ones when they need them. The program's regions leave such threads too, so this
// can't wait for the first one of ours.
[[gnu::constructor]] void prepare_for_forks() { pthread_atfork(end_idle_threads, nullptr, KeptThreads::forget); }

// Whether the threads of the next region may be new, or have slept: the runtime's do so after some milliseconds.
class Pause {
 public:
  // The time goes on in steps of some milliseconds.
  bool before(int64_t now, int threads) {
    const bool new_threads = threads > std::exchange(threads_, threads);
    return (std::exchange(last_, now) != now) | new_threads;
  }

 private:
  int threads_ = 0;
  int64_t last_ = -1;
};
constinit thread_local Pause pause;
constinit thread_local int64_t region_end = 0;

// Whoever is cancelled in a region would leave its team waiting: that comes after the region.
class Uncancelled {
 public:
  Uncancelled() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~Uncancelled() { pthread_setcancelstate(before_, nullptr); }
  Uncancelled(const Uncancelled&) = delete;

 private:
  int before_;
};

// Where idle threads sleep, whoever is done first would sleep until the last one is, and wake up only to sleep again
// till the next region. So all stay awake for the moment in which the others end.
class Ending {
 public:
  void begin() { ++begun_; }
  void wait(int team) {
    ++done_;
    // Who hasn't begun may need this processor.
    for (int spins = 0; spins < 1000 && begun_ == team && done_ < team; ++spins) __builtin_ia32_pause();
  }

 private:
  std::atomic<int> begun_{0}, done_{0};
};

// How a thread rounds, and whether it takes subnormal numbers for zero. Threads of the runtime keep what held when they
// began, so a region lends them its caller's.
class ArithmeticMode {
 public:
  static uint32_t current() { return (__builtin_ia32_stmxcsr() & of_vectors) | (x87() & of_x87); }
  explicit ArithmeticMode(uint32_t callers) : own_(current()), differs_(own_ != callers) {
    if (differs_) [[unlikely]]
      set(callers);
  }
  ~ArithmeticMode() {
    if (differs_) [[unlikely]]
      set(own_);
  }
  ArithmeticMode(const ArithmeticMode&) = delete;

 private:
  // The two control words have them in different places, so one number holds both. Which exceptions trap stays apart.
  static constexpr uint32_t of_vectors = 0xe040, of_x87 = 0x0c00;

  static uint16_t x87() {
    uint16_t word;
    asm volatile("fnstcw %0" : "=m"(word));
    return word;
  }
  static void set(uint32_t mode) {
    __builtin_ia32_ldmxcsr((__builtin_ia32_stmxcsr() & ~of_vectors) | (mode & of_vectors));
    const auto word = static_cast<uint16_t>((x87() & ~of_x87) | (mode & of_x87));
    asm volatile("fldcw %0" : : "m"(word));
  }

  const uint32_t own_;
  const bool differs_;
};

// What one thread did before it told of an event comes before what another does after it has heard of it.
struct Event {
#ifdef OZR_FIND_RACES
  void tell() { __tsan_release(this); }
  void hear() { __tsan_acquire(this); }
#else
  void tell() {}
  void hear() {}
#endif
};

// By value, so that all lies in one cache line or two.
inline void run_region(int threads, int team, RegionBody body, void* context, Spreading* spreading, Ending* ending) {
  Event start, end;
  start.tell();
  const uint32_t callers = ArithmeticMode::current();
#pragma omp parallel num_threads(threads) firstprivate(team, body, context, spreading, ending, callers)
  {
    start.hear();
    const ArithmeticMode mode(callers);
    const int rank = omp_get_thread_num(), all = omp_get_num_threads(), size = std::min(team, all);
    if (spreading && ending) spreading->part(rank);
    else if (spreading) spreading->join(rank, all);
    if (ending) ending->begin();
    if (rank < size) body(context, rank, size);
    if (ending) ending->wait(all);
    end.tell();
  }
  end.hear();
}

// The system often puts the first new thread on the processor of the one that starts it, and all others elsewhere as
// long as it is there. The runtime would wait for it awake, and so keep it from running for whole time slices. So the
// first one is a thread that nobody waits for.
void fill_own_processor() {
  pthread_t thread;
  if (pthread_create(
          &thread, nullptr, [](void*) -> void* { return nullptr; }, nullptr) == 0)
    pthread_detach(thread);
}

[[gnu::noinline]] void run_after_pause(int threads, int team, RegionBody body, void* context, Ending* ending) {
  const bool starts_threads = threads > kept_threads.count();
  const bool spread = !omp_in_parallel() && kept_threads.fit_with(caller_end.call_with(&kept_threads) ? threads : 0);
  if (spread && starts_threads) fill_own_processor();
  Spreading spreading;
  run_region(threads, team, body, context, spread ? &spreading : nullptr, ending);
}

bool sleeping = false, dozing = true;
[[gnu::constructor]] void read_wait_policy() {
  const char* const policy = std::getenv("OMP_WAIT_POLICY");
  sleeping = policy && strcasecmp(policy, "passive") == 0;
  dozing = !sleeping && !(policy && strcasecmp(policy, "active") == 0);
}

}  // namespace

bool threads_sleep() { return sleeping; }
bool threads_doze_off() { return dozing; }

void parallel_region(int wanted, Region kind, void (*body)(void*, int, int), void* context) {
  if (wanted <= 0) wanted = omp_get_max_threads();
  const Uncancelled region;
  ozr_core_region(wanted, omp_in_parallel() ? Region::exact : kind, body, context);
}

void open_region(int64_t now, int team, int most, RegionBody body, void* context) {
  const int threads = most <= team ? team : std::min(region_size.for_team(team), most);
  if (most <= team) region_size.set(team);
  Ending moment, *const ending = threads_sleep() ? &moment : nullptr;
  if (pause.before(now, threads)) run_after_pause(threads, team, body, context, ending);
  else run_region(threads, team, body, context, nullptr, ending);
  region_end = nanoseconds(CLOCK_MONOTONIC_COARSE);
}

int64_t last_region() { return region_end; }

int woken_threads() { return region_size.now(); }

void end_idle_threads() {
  omp_pause_resource_all(omp_pause_soft);
  kept_threads.end();
}

int default_threads() { return omp_get_max_threads(); }

int available_processors() {
  // The runtime mixes up threads that ask at the same time. But where it binds them, only it knows all processors.
  cpu_set_t allowed;
  const bool bound = omp_get_proc_bind() != omp_proc_bind_false;
  return bound || sched_getaffinity(0, sizeof allowed, &allowed) != 0 ? omp_get_num_procs() : CPU_COUNT(&allowed);
}

bool in_active_region() { return omp_in_parallel(); }
int thread_number() { return omp_get_thread_num(); }
int team_size() { return omp_get_num_threads(); }
bool nested_regions_allowed() { return omp_get_max_active_levels() > 1; }
void allow_nested_regions(bool allow) { omp_set_max_active_levels(allow ? 16 : 1); }

}  // namespace ozr::platform
