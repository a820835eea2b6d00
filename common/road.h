// Marks the road a call takes, so that a test can show that it was reached: OZR_ROAD("gemm.split_k");
// Once a call, not once a thread: the count is one shared word.
#pragma once

#include "common/shared_word.h"
#include "common/switches.h"

#define OZR_ROAD(name)                                                                         \
  do {                                                                                         \
    static constinit ozr::SharedWord<int64_t> runs;                                            \
    runs.found_by([] { return ozr_core_road(name); }).fetch_add(1, std::memory_order_relaxed); \
  } while (false)
