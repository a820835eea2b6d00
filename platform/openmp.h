// The OpenMP runtime behind plain calls: the only place that spells a pragma.
#pragma once

namespace ozr::platform {

// While others need the processors teams get smaller, except in an exact region. A roomy one may hold idle threads
// beside its team, which saves starting them again. In a visible one the runtime tells the team to code that asks it.
enum class Region { roomy, visible, exact };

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
