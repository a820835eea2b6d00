// What tests and benchmarks may turn: the processor the core claims to be, its modes, and failing allocations.
// Many threaded roads are reached only through these. Library code reads them through the services.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/processor.h"
#include "ozr/types.h"

namespace ozr::core {

struct Switches {
  std::atomic<int32_t> cpu_class;            // begins as the processor's own
  std::atomic<int32_t> maker{1};             // ozr_serv_tarvo_cpu
  std::atomic<int32_t> qjx{0};               // ozr_serv_cpuisqjx
  std::atomic<int32_t> kernel_interface{2};  // ozr_blas_get_kernel_api_version
  std::atomic<int32_t> reproducibility{1};   // cbwr::mode()
  std::atomic<int32_t> strict{-1};           // until a call or the environment decides
  std::atomic<int64_t> fast_memory{0};
  std::atomic<int64_t> block_size{0};    // kernel block sizes; 0: the kernels' own, 16 gives many blocks
  std::atomic<int64_t> cache_bytes{0};   // 0: the real cache
  std::atomic<int32_t> fake_logical{0};  // a topology to report instead of the machine's; 0: the real one
  std::atomic<int32_t> fake_cores{0};
  std::atomic<int32_t> fake_nodes{0};
  std::atomic<int32_t> team_limit{0};       // regions get no more threads than this; 0: no limit
  std::atomic<int64_t> fail_allocation{0};  // n: the n-th allocation from now on fails, once; 0: none
  std::atomic<int64_t> live_blocks{0};      // blocks taken and not given back
  std::atomic<int32_t> vkt{0};              // ozr_serv_cpuhasvkt
  std::atomic<int32_t> family{0};           // of other makers: 1 barcelona, 2 bulldozer, 3 zen
  std::atomic<int32_t> descriptors{1};      // ozr_blas_?gemm_api_support
  // Bytes for the vectors that a published routine copies.
  std::atomic<int64_t> vector_buffer{128 << 20};
};

}  // namespace ozr::core

extern "C" {
OZR_API ozr::core::Switches* ozr_core_switches(void);
// How often the road of this name was taken (see common/road.h).
OZR_API std::atomic<int64_t>* ozr_core_road(const char* name);
}
