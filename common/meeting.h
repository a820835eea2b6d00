// Waits between steps of a few microseconds, thousands of them: threads spin for a short while, then sleep.
// On a busy machine a thread that sleeps is back at once when woken; one that kept on yielding has used up
// its share of the processor and waits whole time slices, and the team with it.
#pragma once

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
template <class Ready>
void sleep_until(const std::atomic<int32_t>& word, Ready ready) {
  for (int spins = 0; spins < 2000; ++spins) {
    if (ready(word.load(std::memory_order_acquire))) return;
    __builtin_ia32_pause();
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
    sleep_until(round_, [now](int32_t round) { return round != now; });
  }

 private:
  alignas(64) std::atomic<int32_t> arrived_{0};
  alignas(64) std::atomic<int32_t> round_{0};
};

}  // namespace ozr
