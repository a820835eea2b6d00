// What it costs to wake sleeping threads.
#pragma once

#include <cstdint>

#include "ozr/types.h"

namespace ozr::core {

// Microseconds until all threads of a team are at work, and what they lose in further regions.
double waking_time(int64_t threads, double regions = 1);

// After a long pause the other threads sleep. Whether the caller has done work of so many microseconds before they are
// awake, and had better go on alone; a loop of such calls wakes them once it would have been worth it. For results that
// don't depend on the team, as the answer does on the time.
OZR_API bool done_before_others_wake(int64_t threads, double microseconds);

}  // namespace ozr::core
