// Marks the road a call takes, so that a test can show that it was reached: OZR_ROAD("gemm.split_k");
// Once a call, not once a thread: the count is one shared word.
#pragma once

#include "common/switches.h"

#define OZR_ROAD(name)                                        \
  do {                                                        \
    static std::atomic<int64_t>& runs = *ozr_core_road(name); \
    runs.fetch_add(1, std::memory_order_relaxed);             \
  } while (false)
