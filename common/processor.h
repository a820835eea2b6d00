// Classes of processors, oldest first, as ozr_serv_cpu_detect() answers them. They choose roads and layouts.
#pragma once

#include <cstdint>

namespace ozr::cpu {

inline constexpr int32_t ssse3 = 2;  // the oldest that may use threads everywhere
inline constexpr int32_t sse4_2 = 3;
inline constexpr int32_t avx = 4;
inline constexpr int32_t avx2 = 5;
inline constexpr int32_t many_core = 6;
inline constexpr int32_t avx512 = 7;
inline constexpr int32_t last_512_bit = 9;  // the classes from many_core to this one have vectors of 64 bytes

}  // namespace ozr::cpu
