// Waits between steps of a few microseconds, thousands of them: threads spin for a short while, then sleep.
// On a busy machine a thread that sleeps is back at once when woken; one that kept on yielding has used up
// its share of the processor and waits whole time slices, and the team with it.
#pragma once

#include <atomic>
#include <cstdint>

namespace ozr {

// Waits until ready(value of the word). Whoever changes the word calls its notify_all().
template <class Ready>
void sleep_until(const std::atomic<int32_t>& word, Ready ready) {
  for (int spins = 0; spins < 2000; ++spins) {
    if (ready(word.load(std::memory_order_acquire))) return;
    __builtin_ia32_pause();
  }
  for (int32_t now; !ready(now = word.load(std::memory_order_acquire));)
    word.wait(now, std::memory_order_acquire);
}

// A team barrier.
class Meeting {
 public:
  void wait(int team) {
    if (team == 1) return;
    const int32_t now = round_.load(std::memory_order_acquire);
    if (arrived_.fetch_add(1, std::memory_order_acq_rel) == team - 1) {
      arrived_.store(0, std::memory_order_relaxed);
      round_.store(now + 1, std::memory_order_release);
      round_.notify_all();
      return;
    }
    sleep_until(round_, [now](int32_t round) { return round != now; });
  }

 private:
  alignas(64) std::atomic<int32_t> arrived_{0};
  alignas(64) std::atomic<int32_t> round_{0};
};

}  // namespace ozr
