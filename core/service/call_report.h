// Reports one call of a function that users enter by in the core, when they asked for such reports.
#pragma once

#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::core {

class CallReport {
 public:
  explicit CallReport(const char* routine)
      : routine_(ozr_serv_verbose_mode() ? routine : nullptr), start_(routine_ ? ozr_serv_dsecnd() : 0) {}
  ~CallReport() {
    if (routine_) ozr_serv_print_verbose_info(ilp64, routine_, ozr_serv_dsecnd() - start_);
  }
  CallReport(const CallReport&) = delete;

 private:
  static constexpr int32_t ilp64 = 2;
  const char* routine_;
  double start_;
};

}  // namespace ozr::core

// Defines an entry as its kernel, with a report of the call. A driver of our own with the same name takes its place.
#define OZR_REPORTED_ENTRY(exported, kernel, ret, ...)                     \
  extern "C" OZR_API [[gnu::weak]] ret exported(OZR_PARAMS(__VA_ARGS__)) { \
    const ozr::core::CallReport report(#exported);                         \
    return kernel(OZR_NAMES(__VA_ARGS__));                                 \
  }
