// The system's clocks.
#pragma once

#include <time.h>

#include <cstdint>

namespace ozr::platform {

// The 64-bit factor keeps the product wide: 2 s and 5 ns give 2'000'000'005.
inline int64_t nanoseconds(clockid_t clock = CLOCK_MONOTONIC) {
  timespec now;
  clock_gettime(clock, &now);
  return now.tv_sec * int64_t{1'000'000'000} + now.tv_nsec;
}

}  // namespace ozr::platform
