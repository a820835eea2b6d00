// The one set of test switches, and the counters of the roads that calls took.
#include "common/switches.h"

#include <functional>
#include <iterator>
#include <string_view>

#include "common/vectors.h"

namespace {

// Many-core processors count as the class whose kernels they run.
int32_t class_of_processor() {
  using namespace ozr::cpu;
  __builtin_cpu_init();
  if (__builtin_cpu_supports("x86-64-v4")) return avx512;
  if (__builtin_cpu_supports("x86-64-v3")) return avx2;
  if (__builtin_cpu_supports("avx")) return avx;
  if (__builtin_cpu_supports("sse4.2")) return sse4_2;
  return __builtin_cpu_supports("ssse3") ? ssse3 : ssse3 - 1;
}

}  // namespace

extern "C" {

ozr::core::Switches* ozr_core_switches() {
  static ozr::core::Switches switches{.cpu_class = class_of_processor()};
  return &switches;
}

// When the library is loaded: a child that is forked while another thread sets them up would wait for it.
[[gnu::constructor]] static void set_up_switches() {
  ozr_core_switches();
  ozr_core_vector_bytes();
}

std::atomic<int64_t>* ozr_core_road(const char* name) {
  // By the hashes of the names, of which there are some hundred. Neither a lock nor the heap: whoever holds these
  // during a fork leaves them locked in the child.
  struct alignas(64) Road {
    std::atomic<size_t> key;
    std::atomic<int64_t> runs;
  };
  static constinit Road roads[1024]{};
  const size_t key = std::hash<std::string_view>{}(name) | 1;
  for (size_t at = key;; ++at) {
    Road& road = roads[at % std::size(roads)];
    size_t found = 0;
    if (road.key.compare_exchange_strong(found, key) || found == key) return &road.runs;
  }
}

}  // extern "C"
