// Memory that nobody may touch: the address sanitizer stops a program that does. Other builds don't notice.
#pragma once

#include <cstddef>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#endif

namespace ozr {

#ifdef __SANITIZE_ADDRESS__
inline constexpr size_t gap_between_arrays = 64;  // within one block
inline void put_out_of_bounds(const void* first, size_t bytes) { __asan_poison_memory_region(first, bytes); }
inline void let_back_in(const void* first, size_t bytes) { __asan_unpoison_memory_region(first, bytes); }
#else
inline constexpr size_t gap_between_arrays = 0;
inline void put_out_of_bounds(const void*, size_t) {}
inline void let_back_in(const void*, size_t) {}
#endif

}  // namespace ozr
