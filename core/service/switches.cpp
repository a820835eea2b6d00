// The one set of test switches, and the counters of the roads that calls took.
#include "common/switches.h"

#include <map>
#include <memory_resource>
#include <mutex>
#include <string>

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
  ozr_core_road("");
}

std::atomic<int64_t>* ozr_core_road(const char* name) {
  // Not from the heap, which is locked during a fork: the child would wait for whoever asks just then.
  static char space[64 << 10];
  static auto& memory = *new std::pmr::monotonic_buffer_resource(space, sizeof space);
  static auto& roads = *new std::pmr::map<std::pmr::string, std::atomic<int64_t>>(&memory);
  static std::mutex mutex;
  std::lock_guard guard(mutex);
  return &roads.try_emplace(std::pmr::string(name, &memory)).first->second;
}

}  // extern "C"
