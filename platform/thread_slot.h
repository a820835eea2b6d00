// A value of its own for each thread, allocated and freed at run time.
#pragma once

#include <cstdint>

namespace ozr::platform {

inline constexpr uint32_t no_thread_slot = 0xFFFFFFFFu;

uint32_t allocate_thread_slot();  // no_thread_slot when the system has none left
void free_thread_slot(uint32_t slot);
void* thread_slot_value(uint32_t slot);  // null until the thread stores something
void set_thread_slot_value(uint32_t slot, void* value);

}  // namespace ozr::platform
