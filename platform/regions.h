// How a region is opened, for the core only: it chooses the size for both libraries, as they share the runtime's
// threads. All others open theirs by openmp.h.
#pragma once

#include <cstdint>

#include "platform/openmp.h"

namespace ozr::platform {

using RegionBody = void (*)(void* context, int thread, int team);

// Runs the body on a team of up to `team` threads, the caller among them. Idle threads may stay beside it, up to `most`
// in all. `now` is the time by CLOCK_MONOTONIC_COARSE.
void open_region(int64_t now, int team, int most, RegionBody body, void* context);

// How many threads the caller's next region wakes, however small its team is.
int woken_threads();

// Whether idle threads sleep, because the user says so.
bool threads_sleep();

// Whether they wait awake, and sleep after some milliseconds: so they do unless the user says otherwise.
bool threads_doze_off();

// When the caller's last region with other threads ended, by CLOCK_MONOTONIC_COARSE.
int64_t last_region();

// Ends the threads that the runtime keeps for the caller's next region, which starts new ones.
void end_idle_threads();

}  // namespace ozr::platform

// Runs the body on up to `wanted` threads; fewer while others need the processors (core/service/regions.cpp).
extern "C" __attribute__((visibility("default"))) void ozr_core_region(int wanted, ozr::platform::Region kind,
                                                                       ozr::platform::RegionBody body, void* context);
