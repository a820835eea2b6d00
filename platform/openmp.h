// The OpenMP runtime behind plain calls: the only place that spells a pragma.
#pragma once

namespace ozr::platform {

// A roomy region may hold idle threads beside the team, which saves starting them again. Code that asks the runtime
// itself, or uses its barrier, needs an exact one. Both get smaller while others need the processors; a whole one
// doesn't.
enum class Region { roomy, exact, whole };

// Runs body(context, thread number, granted team size) on a team; asks for `wanted` threads, 0 for the default.
// The team can be smaller, down to the caller alone.
void parallel_region(int wanted, Region kind, void (*body)(void*, int, int), void* context);

int default_threads();  // what a region without a wish gets
int available_processors();
bool in_active_region();
int thread_number();
int team_size();
bool nested_regions_allowed();
void allow_nested_regions(bool allow);

}  // namespace ozr::platform
