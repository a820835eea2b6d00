// Busy waiting: pause for a while, then let others have the processor.
#pragma once

#include <sched.h>

namespace ozr {

class Waiter {
 public:
  void step() {
    if (steps_ < spin_limit) {
      ++steps_;
      __builtin_ia32_pause();
    } else {
      sched_yield();
    }
  }

 private:
  static constexpr int spin_limit = 5000;
  int steps_ = 0;
};

// Waits until `ready()` holds.
template <class Ready>
void wait_until(Ready ready) {
  for (Waiter waiter; !ready();) waiter.step();
}

}  // namespace ozr
