// Teams get smaller while others need the processors, and only then.
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <thread>
#include <vector>

#include "common/team.h"
#include "core/service/callers.h"
#include "core/service/regions.h"
#include "core/service/team_limit.h"
#include "platform/regions.h"
#include "platform/spreading.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::TeamLimit;

constexpr int processors = 8;

TeamLimit beside(int others) {
  TeamLimit limit;
  limit.begin(processors, others);
  return limit;
}

// Looks at a team beside `busy` threads of others, which the system may not tell.
int after(TeamLimit& limit, int looks, int busy, bool told = true) {
  for (int i = 0; i < looks; ++i) {
    // Asks anew before each look, because the last one may have changed the size. With 8 threads
    // beside 3 busy ones, 3 are too many: 2.1 wait and 21 are lost. With 5 threads nothing waits.
    // If the system doesn't tell, the limit has to find its size from the waiting alone.
    const int own = limit.most();
    const double waiting = std::max(own + busy - processors, 0) * 0.7;
    limit.judge({.team = own, .waiting = waiting, .lost = 10 * waiting, .others = told ? busy : 0});
  }
  return limit.most();
}

TEST(TeamLimit, FollowsTheFreeProcessors) {
  for (const bool told : {true, false}) {
    TeamLimit limit = beside(0);
    EXPECT_EQ(after(limit, 50, 0, told), processors);
    // Three looks beside busy threads aren't enough to shrink the team, and one quiet look between
    // them must keep such short troubles from adding up.
    for (int hiccup = 0; hiccup < 5; ++hiccup) {
      EXPECT_EQ(after(limit, 3, 2, told), processors);
      EXPECT_EQ(after(limit, 1, 0, told), processors);
    }
    EXPECT_LE(after(limit, 10, 3, told), 6);
    // The mean should be 8 - 3 = 5. It may lie a little off, as the limit has to try a larger team
    // now and then to notice that processors became free.
    int total = 0;
    for (int i = 0; i < 400; ++i) total += after(limit, 1, 3, told);
    EXPECT_NEAR(total / 400.0, 5, 0.3) << "a larger team is tried seldom";
    EXPECT_EQ(after(limit, 200, 0, told), processors) << "they are gone";
  }
}

TEST(TeamLimit, BeginsWithTheFreeProcessors) {
  // 8 - 1 = 7 and 8 - 5 = 3, but beside 30 there is still the caller itself, so the limit doesn't
  // go below 1.
  EXPECT_EQ(beside(1).most(), 7);
  EXPECT_EQ(beside(5).most(), 3);
  EXPECT_EQ(beside(30).most(), 1);
  TeamLimit unsure;
  unsure.begin(processors);
  EXPECT_EQ(unsure.most(), processors);
  EXPECT_LT(after(unsure, 1, 3, false), processors) << "the first look tells";
  TeamLimit limit = beside(30);
  EXPECT_EQ(after(limit, 60, 0), processors) << "they are gone";
}

// Programs that all want every processor, however unequally they began.
TEST(TeamLimit, SharesTheProcessorsEvenly) {
  for (const int programs : {2, 3}) {
    std::vector<TeamLimit> limits(programs, beside(0));
    // The first program begins with one thread, the others with 8 each.
    limits[0] = beside(7);
    std::vector<double> mean(programs);
    constexpr int looks = 600;
    // The first 100 rounds let the sizes settle and don't count for the mean.
    for (int i = -100; i < looks; ++i)
      for (int p = 0; p < programs; ++p) {
        // Summed again for each program, so that it sees what the ones before it changed in this
        // round. The threads beyond 8 wait in proportion to the team: with teams of 8 and 1, one
        // is too many, and 8/9 of it falls on the larger team.
        int all = 0;
        for (const TeamLimit& limit : limits) all += limit.most();
        const int own = limits[p].most();
        const double waiting = std::max(all - processors, 0) * double(own) / all;
        limits[p].judge({.team = own, .waiting = waiting, .lost = 10 * waiting, .others = all - own});
        if (i >= 0) mean[p] += double(own) / looks;
      }
    for (const double threads : mean) EXPECT_NEAR(threads, double(processors) / programs, 0.8) << programs;
  }
}

// There are few looks then. The busy threads run on other processors.
TEST(TeamLimit, GrowsBackInAFewLongCalls) {
  // Begins with one thread. Each look stands for 8 periods at once and reports no waiting, so the
  // limit must grow by the time that passed rather than by the number of looks. The bound of 100
  // ends the loop if it doesn't grow.
  TeamLimit limit = beside(processors);
  int calls = 0;
  for (; limit.most() < processors && calls < 100; ++calls)
    limit.judge({.team = limit.most(), .periods = 8, .others = processors});
  EXPECT_LT(calls, 20);
}

// As beside programs that come before a "nice" one.
TEST(TeamLimit, GivesUpItsShareWhereItCostsMuch) {
  TeamLimit limit = beside(processors);
  while (limit.most() == 1) limit.judge({.team = 1, .others = processors});
  // A single look with nearly all threads waiting and a large loss must be enough; the patience
  // shown for short troubles would cost too much here.
  limit.judge({.team = limit.most(), .waiting = 0.95 * limit.most(), .lost = 7000, .others = processors});
  EXPECT_EQ(limit.most(), 1);
}

// How calls can end, and what they can be in.
TEST(Callers, ShareTheProcessorsEvenly) {
  core::Callers callers;
  core::Callers::Taken first, second;
  // The result is read before `call` ends, so it is what the caller held inside the call;
  // afterwards the threads are given back.
  const auto size = [&](core::Callers::Taken& own) {
    const core::Callers::Call call(callers, own, processors, processors);
    return own.threads;
  };
  {
    // With 8 processors the first caller holds 8 and the second 4. The third and fourth share the
    // 4 that are left up to 16, two for each processor, and the fifth has just its own thread.
    const core::Callers::Call whole(callers, first, processors, processors);
    EXPECT_EQ(first.threads, processors);
    EXPECT_EQ(size(second), processors / 2) << "though nothing was left";
    const core::Callers::Call half(callers, second, processors, processors);
    core::Callers::Taken third, fourth, fifth;
    const core::Callers::Call part(callers, third, processors, processors);
    const core::Callers::Call rest(callers, fourth, processors, processors);
    EXPECT_EQ(third.threads + fourth.threads, processors / 2);
    EXPECT_EQ(size(fifth), 1) << "there are two threads for each processor";
  }
  {
    // The second caller gets an even half though 7 processors look free. The first one's own outer
    // call isn't held against it, and when its inner call ends, the outer one still counts.
    const core::Callers::Call small(callers, first, 1, processors);
    EXPECT_EQ(size(second), processors / 2);
    EXPECT_EQ(size(first), processors) << "inside its own region of one thread";
    EXPECT_EQ(size(second), processors / 2) << "that one goes on";
  }
  // An exception must give the threads back as a normal return does.
  try {
    const core::Callers::Call left(callers, first, 1, processors);
    throw 0;
  } catch (int) {
  }
  EXPECT_EQ(size(second), processors) << "nobody else is left";
}

TEST(Callers, KeepToAnEvenPartInShortCalls) {
  core::Crowd crowd;
  // After a period with 100 calls the next part is 8 / 2 = 4. The second end_period closes a
  // period with no more than one call, so the next round begins with the full part again, and a
  // single call leaves it so.
  for (const int calls : {100, 1}) {
    EXPECT_GE(crowd.part(2, processors), processors) << "nobody knows yet, or calls are long";
    for (int i = 0; i < calls; ++i) crowd.part(1, processors);
    crowd.end_period();
    if (calls > 1) {
      EXPECT_EQ(crowd.part(1, processors), processors / 2) << "the other one is between two calls";
    }
    crowd.end_period();
  }
}

// As code of the caller may that runs in a team of one.
TEST(Team, ForksInsideARegion) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  pid_t child = -1;
  // After a fork the child has just the thread that called it. Its next team must not wait for
  // helpers that exist in the parent alone.
  ozr_core_region(
      1, platform::Region::roomy, [](void* forked, int, int) { *static_cast<pid_t*>(forked) = fork(); }, &child);
  if (child == 0) {
    // If the child hangs, the alarm kills it and the status below isn't 0. _exit keeps it from
    // running the parent's remaining tests or its exit handlers.
    alarm(10);
    std::atomic<int> ran = 0;
    const int size = run_team(4, [&](Team) { ++ran; });
    _exit(ran == size ? 0 : 1);
  }
  *ozr_core_whole_teams() = kept;
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

// The thread ends after the call, not within: its team would wait for it, or the program end.
TEST(Team, IsNotCancelled) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "a cancelled thread leaves marks on its stack, which the sanitizer takes for an error";
#endif
  // Cancels after at least i calls, to hit the caller at different moments. The request must stay
  // pending through the test point inside the team and take effect at the one after it, which is
  // the way out of the endless loop.
  for (int i = 0; i < 20; ++i) {
    std::atomic<int> calls = 0;
    pthread_t caller;
    pthread_create(
        &caller, nullptr,
        [](void* counter) -> void* {
          for (auto& count = *static_cast<std::atomic<int>*>(counter);; ++count) {
            run_team(2, [](Team team) {
              pthread_testcancel();
              team.barrier();
            });
            pthread_testcancel();
          }
        },
        &calls);
    while (calls < i) sched_yield();
    pthread_cancel(caller);
    void* result = nullptr;
    pthread_join(caller, &result);
    EXPECT_EQ(result, PTHREAD_CANCELED);
  }
}

// Lets the calling thread use `count` of the processors it has, behind the first `skip`.
void stay_on(const cpu_set_t& all, int skip, int count) {
  // With skip = 1 and count = 2, the processors 0 to 3 give 1 and 2. `count` goes down just for
  // those behind the skipped ones.
  cpu_set_t some;
  CPU_ZERO(&some);
  for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu)
    if (CPU_ISSET(cpu, &all) && --skip < 0 && --count >= 0) CPU_SET(cpu, &some);
  ASSERT_EQ(sched_setaffinity(0, sizeof some, &some), 0);
}

// It may take a while on a busy machine.
bool gets_team_of_two() {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
  while (run_team(2, [](Team) {}) < 2)
    if (std::chrono::steady_clock::now() > end) return false;
  return true;
}

TEST(Team, FitsTheProcessorsThatItMayUse) {
  cpu_set_t all;
  sched_getaffinity(0, sizeof all, &all);
  if (CPU_COUNT(&all) < 3) GTEST_SKIP();
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  // In a thread of its own, so that the test's thread keeps all its processors.
  std::thread([&] {
    stay_on(all, 0, 1);
    EXPECT_EQ(run_team(4, [](Team) {}), 1);
    stay_on(all, 0, 3);
    EXPECT_TRUE(gets_team_of_two()) << "it may use more now";
    stay_on(all, 0, 1);
    // The outer caller stays on the first processor with a team of one while a new thread uses the
    // next two. That thread must still get two, as the outer one takes nothing from its
    // processors.
    ozr_core_region(
        1, platform::Region::roomy,
        [](void* processors, int, int) {
          std::thread([&] {
            stay_on(*static_cast<cpu_set_t*>(processors), 1, 2);
            EXPECT_TRUE(gets_team_of_two()) << "beside a caller on another processor";
          }).join();
        },
        &all);
  }).join();
  *ozr_core_whole_teams() = kept;
}

TEST(Team, CountsTheProcessorsOfEachCaller) {
  cpu_set_t all;
  sched_getaffinity(0, sizeof all, &all);
  if (CPU_COUNT(&all) < 2) GTEST_SKIP();
  // Both threads ask at the same time and must each get their own count: a number kept for the
  // whole process would be wrong for one of them. Clearing the vector joins them before `wrong` is
  // read.
  std::atomic<int> wrong = 0;
  std::vector<std::jthread> callers;
  for (const int count : {1, 2})
    callers.emplace_back([&, count] {
      stay_on(all, 0, count);
      for (int i = 0; i < 100'000; ++i) wrong += platform::available_processors() != count;
    });
  callers.clear();
  EXPECT_EQ(wrong, 0);
}

// One thread plays two that were started on the same processor.
TEST(Team, SpreadsOverTheProcessors) {
  cpu_set_t before, after;
  sched_getaffinity(0, sizeof before, &before);
  if (CPU_COUNT(&before) < 2) GTEST_SKIP();
  bool moved = false;
  for (int tries = 0; tries < 5 && !moved; ++tries) {  // the system may move the thread back
    const int first = sched_getcpu();
    // The second of two members finds the first one's processor taken and moves. Afterwards the
    // set of allowed processors must be as before: the move is not to bind the thread.
    platform::Spreading team;
    team.join(1, 2);  // before the caller itself
    moved = sched_getcpu() != first;
  }
  EXPECT_TRUE(moved);
  sched_getaffinity(0, sizeof after, &after);
  EXPECT_TRUE(CPU_EQUAL(&before, &after));
}

// With more threads the runtime lets them sleep at once, and moving them would cost several times as much as the calls.
TEST(Team, SpreadsOnlyWhereAllCallersFit) {
  const int processors = platform::available_processors();
  platform::KeptThreads first, second;
  EXPECT_TRUE(first.fit_with(processors));
  // The first caller already fills all processors, so even one more thread doesn't fit. The
  // refused caller still counts, which is why the first no longer fits either until the second
  // ends.
  EXPECT_FALSE(second.fit_with(1));
  EXPECT_FALSE(first.fit_with(processors));
  second.end();
  EXPECT_TRUE(first.fit_with(processors)) << "the other caller has ended";
}

TEST(Team, IsSmallFromTheStartBesideBusyPrograms) {
  const int wanted = static_cast<int>(std::thread::hardware_concurrency());
  if (!std::ifstream("/proc/loadavg") || wanted < 2 || wanted < sysconf(_SC_NPROCESSORS_ONLN))
    GTEST_SKIP() << "this system doesn't show busy programs on these processors";
  std::vector<pid_t> others(wanted);
  // Each child spins until it is killed below; the alarm ends it after 10 s if the test dies
  // first.
  for (pid_t& other : others)
    if (other = fork(); other == 0)
      for (alarm(10);;) __builtin_ia32_pause();
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  int size = 0;
  std::thread([&] { size = run_team(wanted, [](Team) {}); }).join();
  *ozr_core_whole_teams() = kept;
  for (const pid_t other : others) {
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
  }
  EXPECT_LT(size, wanted);
}

// The program's own threads count as others, too.
TEST(Team, ShrinksBesideBusyThreads) {
  if (std::thread::hardware_concurrency() < 2) GTEST_SKIP();
  std::atomic<bool> stop = false;
  std::vector<std::jthread> busy;
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
    busy.emplace_back([&] {
      while (!stop) __builtin_ia32_pause();
    });
  const int wanted = static_cast<int>(busy.size());
  const auto meet = [](Team team) { team.barrier(); };
  // Repeats the call until a team is smaller, for a second at most, since it can take several
  // looks to notice the busy threads.
  const auto smallest = [&](platform::Region kind) {
    int size = wanted;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (size == wanted && std::chrono::steady_clock::now() < end) size = run_team(wanted, meet, kind);
    return size;
  };
  EXPECT_EQ(smallest(platform::Region::roomy), wanted) << "tests keep them whole";
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  std::thread([&] { EXPECT_LT(smallest(platform::Region::visible), wanted); }).join();
  EXPECT_LT(smallest(platform::Region::roomy), wanted);
  // An exact region gets its full size even now, for code that can't do with fewer.
  EXPECT_EQ(run_team(wanted, meet, platform::Region::exact), wanted);
  *ozr_core_whole_teams() = kept;
  // Must come before the end of the test, where the threads are joined: they look at this flag
  // alone.
  stop = true;
}

// Threads of the program that call at the same time, each for all processors.
TEST(Team, SharesTheProcessorsWithOtherCallers) {
  const int wanted = static_cast<int>(std::thread::hardware_concurrency());
  if (wanted < 4) GTEST_SKIP();
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  std::atomic<int> threads = 0, most = 0;
  std::vector<std::jthread> callers;
  for (int caller = 0; caller < wanted; ++caller)
    callers.emplace_back([&] {
      for (int call = 0; call < 100; ++call)
        run_team(wanted, [&](Team team) {
          const int now = ++threads;
          // Raises `most` to `now` unless another thread has already gone higher; a failed
          // exchange loads the new value into `seen` and tries again. The barrier then holds the
          // whole team until all its members are counted.
          for (int seen = most; seen < now && !most.compare_exchange_weak(seen, now);) continue;
          team.barrier();
          --threads;
        });
    });
  callers.clear();
  *ozr_core_whole_teams() = kept;
  // With 8 processors, teams may take 16 threads together, and each further caller adds itself, so
  // the sum stays below 24.
  EXPECT_LT(most, 3 * wanted) << "one each beside the first callers' teams";
}

}  // namespace
}  // namespace ozr::test
