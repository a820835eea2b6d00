// What it costs to wake sleeping threads.
#pragma once

#include <cstdint>

namespace ozr::core {

// Microseconds until all threads of a team are at work, and what they lose in further regions.
double waking_time(int64_t threads, double regions = 1);

}  // namespace ozr::core
