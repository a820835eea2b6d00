// How long it takes until threads have data, as measured, in microseconds.
#pragma once

#include <algorithm>

#include "common/caches.h"

namespace ozr::core {

// One thread reads or writes what lies in the caches of its processor.
constexpr double bytes_read_a_microsecond = 90'000;

// The same for any data: what the cache doesn't hold takes twice as long.
inline double time_to_read(double bytes) {
  return (bytes + std::max(0.0, bytes - cached_bytes)) / bytes_read_a_microsecond;
}

// A team fetches data that lie with the caller, and each thread gets its part. To write there it fetches them, too.
inline double time_to_share(double bytes) {
  constexpr double bytes_a_microsecond = 75'000;
  return bytes / bytes_a_microsecond;
}

// Each thread of a team needs all of them; it gets the rest while it works on the beginning.
inline double time_to_spread(double bytes) {
  constexpr double beginning = 1 << 20, bytes_a_microsecond = 45'000;
  return std::min(bytes, beginning) / bytes_a_microsecond;
}

}  // namespace ozr::core
