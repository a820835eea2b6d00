// The parallel loop of all steps: chunks of lines, planes or modes, each thread with work arrays of its own.
#include <algorithm>
#include <atomic>

#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/pde/steps.h"
#include "core/service/regions.h"
#include "fft/memory.h"
#include "ozr/serv.h"

namespace ozr::pde {
namespace {

constexpr int64_t least_in_chunk = 6;

// Of one step, as measured.
double microseconds(const pdepl_params& b) {
  constexpr int64_t shortest = 24;  // lines take as long as these
  const double layer = static_cast<double>((std::max<int64_t>(b.nx, shortest) + 1) * (b.ny + 1));
  return b.nz == 0 ? 0.002 * layer : 0.004 * layer * static_cast<double>(b.nz + 1);
}

// What a work array takes of a thread's memory.
int64_t room_for(const WorkBlock& array) { return array.bytes > 0 ? (array.bytes + 63) / 64 * 64 : 0; }

}  // namespace

extern "C" void ozr_pdepl_pl_get_max_thread(int64_t* threads, int64_t* status) {
  *threads = ozr_serv_get_max_threads();
  *status = 0;
}

extern "C" void ozr_pdepl_pl_parallel_for(StepBody body, pdepl_params* block) {
  if (block->status < 0) return;
  int64_t bytes = 0;
  for (const WorkBlock& array : block->work) bytes += room_for(array);
  SolversMemory* const solvers = SolversMemory::of(*block);
  if (solvers && !solvers->data) {
    solvers->bytes = std::max(solvers->bytes, bytes);
    return;
  }
  const fft::Temporary own(solvers ? 0 : bytes, 64);
  if (!own) {
    block->status = -1;
    return;
  }
  fft::CallersBuffer callers{solvers ? solvers->data : own.as<void>()};

  int64_t threads, start;
  ozr_pdepl_pl_get_max_thread(&threads, &start);
  std::atomic<int64_t> status{start};
  const int64_t chunks = std::max<int64_t>(1, block->loop_count / least_in_chunk);
  if (ozr_serv_get_dynamic()) threads = std::min(threads, chunks);
  threads = core::useful_threads(threads, microseconds(*block), {.late = 7});
  const int team_size = run_team(threads, [&](Team team) {
    const Range mine = block_split(chunks, team.size, team.rank);
    if (mine.empty()) return;
    fft::ThreadBuffer buffer(bytes, team, callers);
    pdepl_params part = *block;
    char* next = static_cast<char*>(buffer.take());
    for (WorkBlock& array : part.work) array.data = next, next += room_for(array);
    // A thread's chunks lie next to each other and go to the body in one.
    const auto chunk = [&](int64_t c) { return block_split(block->loop_count, chunks, c); };
    const int64_t first = chunk(mine.first).first, last = chunk(mine.end() - 1).end() - 1;
    if (body(&part, first, last) != 0) status.store(-1, std::memory_order_relaxed);
    buffer.give_back();
  });
  if (team_size > 1) OZR_ROAD("pde.team");
  block->status = status;
}

}  // namespace ozr::pde
