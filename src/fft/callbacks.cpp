// The thread callbacks of a transform: settings, and runners that call a work function on every thread of a team.
#include <atomic>
#include <utility>

#include "common/team.h"
#include "common/work.h"
#include "core/fft/threaded.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::fft {
namespace {

struct alignas(64) fft_sync_block {
  char bytes[128] = {};
};

int32_t getMaxThreadsDFT() { return ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT); }

// A dynamic team is never larger than the request; others only when the whole library is in dynamic mode.
int64_t team_for(int64_t n, bool dynamic) {
  const int64_t most = getMaxThreadsDFT();
  return dynamic || ozr_serv_get_dynamic() ? std::min(most, n) : most;
}

thread_local Team current_team;  // of the runner that this thread works for

// Runs work(Team) on a team and gives one of the statuses that are not 0.
template <class Work>
int64_t collect(int64_t threads, Work work) {
  std::atomic<int64_t> status{0};
  run_team(threads, [&](Team team) {
    const Team before = std::exchange(current_team, team);
    if (const int64_t own = work(team)) status.store(own, std::memory_order_relaxed);
    current_team = before;
  });
  return status;
}

int64_t run_plain(int64_t n, TeamWork work, void* argument, bool dynamic) {
  if (n < 2) return work(0, 1, argument);
  return collect(team_for(n, dynamic), [&](Team team) { return work(team.rank, team.size, argument); });
}
int64_t run_syncable(int64_t n, SyncableWork work, void* argument, bool dynamic) {
  if (n < 2) return work(nullptr, 0, 1, argument);
  fft_sync_block sync;
  return collect(team_for(n, dynamic), [&](Team team) { return work(&sync, team.rank, team.size, argument); });
}

int64_t ttl_parallel_team(int64_t n, TeamWork work, void* a) { return run_plain(n, work, a, false); }
int64_t ttl_parallel_dynamic_team(int64_t n, TeamWork work, void* a) { return run_plain(n, work, a, true); }
int64_t ttl_parallel_syncable_team(int64_t n, SyncableWork work, void* a) { return run_syncable(n, work, a, false); }
int64_t ttl_parallel_syncable_dynamic_team(int64_t n, SyncableWork work, void* a) {
  return run_syncable(n, work, a, true);
}

// On many-core processors members of a group sit on neighbouring packages.
int64_t renumbered(int64_t i, int64_t team) {
  const int64_t places = int64_t{ozr_serv_get_ncpus()} * ozr_serv_get_ncorespercpu();
  return places > 0 && team % places == 0 ? i / places + team / places * (i % places) : i;
}

int64_t ttl_parallel_syncable_nested_team(int32_t cap, int64_t n, int64_t groups, NestedWork work, void* argument) {
  if (n < 2) return work(nullptr, 1, 0, 1, 0, argument);
  const int64_t wanted = team_for(n, cap != 0), blocks = wanted / groups < 1 ? 1 : groups;
  const WorkArray<fft_sync_block> sync(blocks, 64);
  if (!sync) return 1;
  std::fill_n(sync.data(), blocks, fft_sync_block{});
  return collect(wanted, [&](Team team) -> int64_t {
    const int64_t size = team.size / groups;
    if (size < 2) return work(&sync[0], team.size, team.rank, 1, 0, argument);
    const int64_t i =
        cap != 0 && ozr_serv_cpu_detect() == cpu::many_core ? renumbered(team.rank, team.size) : team.rank;
    // Threads left over when the groups don't divide the team have no block, and get no work.
    if (i >= groups * size) return 0;
    return work(&sync[i / size], groups, i / size, size, i % size, argument);
  });
}

void ttl_barrier(int64_t thread) {
  if (thread >= 0) current_team.barrier();
}
int32_t isSequentialOZR() { return 0; }

int64_t ttl_lib_specific_dispatcher(int32_t dynamic, int64_t n, TeamWork work, void* argument) {
  return run_plain(n, work, argument, dynamic != 0);
}

}  // namespace

extern "C" dft_thread_methods* ozr_dft_bless_node_thr(dft_node* node) {
  dft_thread_methods* table = node->thread_methods;
  if (table->getDynamic) return table;
  *table = {ozr_serv_get_dynamic,
            ozr_serv_set_dynamic,
            getMaxThreadsDFT,
            ozr_serv_get_ncorespercpu,
            ozr_serv_get_ncpus,
            table->cache_bytes,
            ttl_parallel_team,
            ttl_parallel_dynamic_team,
            ttl_parallel_syncable_team,
            ttl_parallel_syncable_dynamic_team,
            ttl_parallel_syncable_nested_team,
            ttl_barrier,
            isSequentialOZR,
            ttl_lib_specific_dispatcher};
  return table;
}

}  // namespace ozr::fft
