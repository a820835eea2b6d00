// Loops of statistics, data fitting, convolution and cluster transforms on threads: their functions in the core bring
// the body.
#include <pthread.h>

#include <algorithm>
#include <utility>

#include "common/splits.h"
#include "common/team.h"
#include "core/cluster_fft/records.h"
#include "core/service/service.h"
#include "ozr/serv.h"
#include "ozr/threaders.h"

namespace ozr {
namespace {

// Runs the core's loops, sections and team bodies on threads, handing each call the item or rank,
// the team's size and the caller's context. A loop gives each thread one contiguous block, which
// the thread walks upwards. Ordered calls come in two kinds: the hrq one takes a process-wide
// lock, while the df one waits for the calling thread's turn. That turn is found through a
// thread-local pointer which loop_with_order sets around the block, so it applies only to calls
// made on a thread of that loop.
int64_t loop_threads(int64_t requested) {
  const int64_t most = ozr_serv_domain_get_max_threads(OZR_DOMAIN_ZPK);
  // A request below 1 means no wish and gets the domain's limit. Otherwise the request can only
  // lower it: 8 with a limit of 4 gives 4.
  return requested < 1 ? most : std::min(requested, most);
}

// A negative n counts as an empty loop, so the body is not called.
void loop(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  run_visible_team(loop_threads(requested), [&](Team team) {
    const Range mine = block_split(std::max<int64_t>(n, 0), team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) body(i, team.rank, team.size, context);
  });
}

// The body runs once per thread, with the rank also standing in as the index. Sharing out the
// sections is left to the body.
void sections(int64_t requested, void* context, ozr_loop_body body) {
  run_visible_team(loop_threads(requested), [&](Team team) { body(team.rank, team.rank, team.size, context); });
}

// Blocks lie in thread order, so an ordered call waits until the threads before have finished theirs.
struct OrderedLoop {
  OrderedTurns* turns;
  int rank;
};
// Null outside an ordered loop, and an ordered call made there runs without waiting.
thread_local const OrderedLoop* ordered_loop = nullptr;

// Of bodies that exclude each other in the whole process. A forked child has none of the threads that may be in one.
int32_t exclusion = 0;
[[gnu::constructor]] void prepare_for_children() {
  pthread_atfork(nullptr, nullptr, [] { ozr_serv_unlock(&exclusion); });
}

void loop_with_order(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  OrderedTurns turns;
  run_visible_team(loop_threads(requested), [&](Team team) {
    const OrderedLoop mine{&turns, team.rank};
    // The outer loop's entry is kept and put back at the end, so a body that runs another ordered
    // loop on this thread finds its own turns again afterwards.
    const OrderedLoop* const outer = std::exchange(ordered_loop, &mine);
    const Range block = block_split(std::max<int64_t>(n, 0), team.size, team.rank);
    for (int64_t i = block.first; i < block.end(); ++i) body(i, team.rank, team.size, context);
    // Taken even if the block was empty or its body made no ordered call, since later ranks wait
    // for this turn to pass.
    turns.take(team.rank, [] {});
    ordered_loop = outer;
  });
}

void everywhere(int64_t threads, ozr_team_body body, void* context) {
  run_visible_team(threads, [&](Team team) { body(team.rank, team.size, context); });
}

}  // namespace
}  // namespace ozr

extern "C" {

void ozr_hrq_serv_threader_for(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  ozr::loop(n, requested, context, body);
}
void ozr_hrq_serv_threader_for_ordered(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  ozr::loop(n, requested, context, body);
}
void ozr_df_serv_threader_for(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  ozr::loop(n, requested, context, body);
}
void ozr_df_serv_threader_for_ordered(int64_t n, int64_t requested, void* context, ozr_loop_body body) {
  ozr::loop_with_order(n, requested, context, body);
}

void ozr_hrq_serv_threader_sections(int64_t requested, void* context, ozr_loop_body body) {
  ozr::sections(requested, context, body);
}
void ozr_df_serv_threader_sections(int64_t requested, void* context, ozr_loop_body body) {
  ozr::sections(requested, context, body);
}

// The lock keeps bodies apart but sets no order among them: they run as their threads get hold of
// it.
void ozr_hrq_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, ozr_ordered_body body) {
  const ozr::ServLock guard(ozr::exclusion);
  body(a1, a2, a3, a4);
}
void ozr_df_serv_threader_ordered(void* a1, void* a2, void* a3, void* a4, ozr_ordered_body body) {
  // This waits for the turn without passing it on, so a thread can make many ordered calls in its
  // block. The turn passes only when the block ends.
  if (const auto* loop = ozr::ordered_loop) loop->turns->wait_for(loop->rank);
  body(a1, a2, a3, a4);
}

int32_t ozr_hrq_serv_threader_get_num_threads_limit() { return ozr_serv_domain_get_max_threads(OZR_DOMAIN_ZPK); }
int32_t ozr_df_serv_threader_get_num_threads_limit() { return ozr_serv_domain_get_max_threads(OZR_DOMAIN_ZPK); }

void ozr_conv_do_parallel(ozr_team_body body, void* context) {
  ozr::everywhere(ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), body, context);
}
void ozr_cfft_do_parallel(ozr_team_body body, void* context) {
  ozr::everywhere(ozr::platform::default_threads(), body, context);
}
// Meant for the inside of a team body, because the band follows from the calling thread's number
// and its current team.
void ozr_cfft_get_thread_band_info(int64_t n, int64_t* first, int64_t* count) {
  using namespace ozr;
  const Range mine = last_take_more(n, platform::team_size(), platform::thread_number());
  *first = mine.first;
  *count = mine.count;
}

}  // extern "C"
