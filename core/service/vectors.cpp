// Chooses the width of vectors, once for both libraries.
#include "common/vectors.h"

namespace {

int32_t widest_of_processor() {
  __builtin_cpu_init();
  return __builtin_cpu_supports("x86-64-v4") ? 64 : __builtin_cpu_supports("x86-64-v3") ? 32 : 16;
}

}  // namespace

extern "C" std::atomic<int32_t>* ozr_core_vector_bytes() {
  static std::atomic<int32_t> bytes{widest_of_processor()};
  return &bytes;
}
