// The one set of test switches, and the counters of the roads that calls took.
#include "common/switches.h"

#include <map>
#include <mutex>
#include <string>

extern "C" {

ozr::core::Switches* ozr_core_switches() {
  static ozr::core::Switches switches;
  return &switches;
}

std::atomic<int64_t>* ozr_core_road(const char* name) {
  static std::mutex mutex;
  static auto* const roads = new std::map<std::string, std::atomic<int64_t>>;
  std::lock_guard guard(mutex);
  return &(*roads)[name];
}

}  // extern "C"
