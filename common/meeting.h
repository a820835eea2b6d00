// Waits between steps of a few microseconds, thousands of them: threads spin for a while, then sleep.
// On a busy machine a thread that sleeps is back at once when woken; one that kept on yielding has used up
// its share of the processor and waits whole time slices, and the team with it.
#pragma once

#include <sched.h>

#include <atomic>
#include <cstdint>

namespace ozr {

// Changes the word and wakes those who wait for it. notify_all() first looks whether anybody sleeps, and must not do
// so before the new value can be seen: hence the strict order of the store.
inline void tell(std::atomic<int32_t>& word, int32_t value) {
  word.store(value);
  word.notify_all();
}

// Waits until ready(value of the word). Whoever changes the word uses tell().
// Threads spin for longer than it takes to wake one: else whoever has slept once comes so late that the others fall
// asleep, too, and so on at every step. If two are on one processor, the other one goes on only when this one yields.
template <class Ready>
void sleep_until(const std::atomic<int32_t>& word, Ready ready, int spins_a_yield = 1000) {
  constexpr int most_spins = 6000;
  for (int spins = 1; spins <= most_spins; ++spins) {
    if (ready(word.load(std::memory_order_acquire))) return;
    if (spins % spins_a_yield == 0) sched_yield();
    else __builtin_ia32_pause();
  }
  for (int32_t now; !ready(now = word.load(std::memory_order_acquire));) word.wait(now, std::memory_order_acquire);
}

// A team barrier.
class Meeting {
 public:
  void wait(int team) {
    if (team == 1) return;
    const int32_t now = round_.load(std::memory_order_acquire);
    if (arrived_.fetch_add(1, std::memory_order_acq_rel) == team - 1) {
      arrived_.store(0, std::memory_order_relaxed);
      tell(round_, now + 1);
      return;
    }
    // Threads that wake up on one processor part after a few yields. On a busy machine each yield can cost a time
    // slice, so there are fewer from then on.
    constexpr int32_t first_rounds = 2;
    sleep_until(
        round_, [now](int32_t round) { return round != now; }, now < first_rounds ? 100 : 1000);
  }

 private:
  alignas(64) std::atomic<int32_t> arrived_{0};
  alignas(64) std::atomic<int32_t> round_{0};
};

}  // namespace ozr
