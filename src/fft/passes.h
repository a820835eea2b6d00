// What the compute drivers share: a pass runs a kernel on pieces of a transform or of a batch, one piece a thread,
// and gives 0 or the status of a thread that failed.
#pragma once

#include <algorithm>
#include <atomic>
#include <complex>

#include "common/caches.h"
#include "common/road.h"
#include "common/team.h"
#include "common/vectors.h"
#include "core/fft/node.h"
#include "core/service/waking.h"
#include "fft/memory.h"
#include "ozr/serv.h"

namespace ozr::fft {

enum Status : int32_t { success = 0, no_memory = 1, no_data = 3 };

inline int64_t threads_for(const dft_node* node, int64_t most) {
  const int64_t threads = std::min(ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), node->thread_limit);
  return std::max<int64_t>(1, std::min(threads, most));
}

// Elements that share cache lines, how many of them lie before an array begins, and how many granules are worth a team.
struct Granule {
  int64_t size = 1, before = 0, enough = 2;

  Granule() = default;
  template <class T>
  Granule(int64_t elements, const T* array) : size(elements), before(before_in_line(array, elements)) {}

  int64_t count(int64_t n) const { return (before + n + size - 1) / size; }
  int64_t most_threads(int64_t n) const { return n / size < enough ? 1 : count(n); }
};

// Chunks of whole granules, so that no two threads write to one cache line.
inline Range granule_chunks(int64_t n, const Granule& g, Team team) {
  const Range units = ceil_chunks(g.count(n), team.size, team.rank);
  const auto begin = [&](int64_t unit) { return std::clamp<int64_t>(unit * g.size - g.before, 0, n); };
  return {begin(units.first), begin(units.first + units.count) - begin(units.first)};
}

// Whether so few transforms are done sooner one after the other, each by the whole team, than by a thread each.
inline bool gain_inside(const dft_node* node, int64_t count, int64_t element_bytes) {
  constexpr int64_t least = 65536;  // bytes, doubled by each transform
  return node->rank > 1 && (node->node_flags & parallel_transform) && count < 32 &&
         node->size_prod * element_bytes >> count >= least;
}

inline constexpr int64_t large_together = 1024;  // points of interleaved transforms whose lines can be shared out

// How many transforms of a batch to deal out together. Interleaved ones would share all their cache lines. Small ones
// fill the lanes of vectors; they still share the outer cache lines of each point, so that few aren't worth a team.
template <class T>
Granule batch_granule(const dft_node* node, int64_t distance, int64_t stride, const T* results) {
  if (std::abs(distance) >= std::abs(stride)) return {};
  const int64_t line = 64 / sizeof(T), lanes = vector_bytes() / sizeof(std::real(T()));
  if (node->size_prod >= large_together) return {line, results};
  Granule granule(std::max(line, lanes), results);
  granule.enough = 4;
  return granule;
}

class SharedStatus {
 public:
  void add(int32_t status) {
    if (status != success) value_.store(status, std::memory_order_relaxed);
  }
  operator int32_t() const { return value_.load(std::memory_order_relaxed); }

 private:
  std::atomic<int32_t> value_{success};
};

// kernel(piece, work) on this thread's piece.
template <class Kernel>
int32_t run_piece(Range piece, ThreadBuffer& buffer, Kernel& kernel) {
  if (piece.empty()) return success;
  const int32_t status = kernel(piece, buffer.take());
  buffer.give_back();
  return status;
}

// deal(team) names the piece of each thread.
template <class Deal, class Kernel>
int32_t deal_to_team(const dft_node* node, int64_t threads, void* work, Deal deal, Kernel kernel) {
  SharedStatus status;
  CallersBuffer callers{work};
  core::run_ranks(threads, [&](Team team) {
    ThreadBuffer buffer(node->thread_work_bytes, team, callers);
    status.add(run_piece(deal(team), buffer, kernel));
  });
  return status;
}

template <class Kernel>
int32_t in_pieces(const dft_node* node, int64_t n, void* work, Kernel kernel, const Granule& granule = {}) {
  return deal_to_team(
      node, threads_for(node, granule.most_threads(n)), work,
      [&](Team team) { return granule_chunks(n, granule, team); }, kernel);
}

}  // namespace ozr::fft
