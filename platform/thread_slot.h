// A value of its own for each thread, allocated and freed at run time.
#pragma once

#include <atomic>
#include <cstdint>

namespace ozr::platform {

inline constexpr uint32_t no_thread_slot = 0xFFFFFFFFu;

uint32_t allocate_thread_slot();  // no_thread_slot when the system has none left
void free_thread_slot(uint32_t slot);
void* thread_slot_value(uint32_t slot);  // null until the thread stores something
void set_thread_slot_value(uint32_t slot, void* value);

// Calls a function when a thread ends. The destructor of a thread_local value would do, but the C library ends the
// process where no memory is left to note that there is one.
class ThreadEnd {
 public:
  explicit constexpr ThreadEnd(void (*call)(void*)) : call_(call) {}
  // For the calling thread. False without memory: then the call won't come.
  bool call_with(void* value);

 private:
  void (*const call_)(void*);
  std::atomic<uint32_t> slot_{no_thread_slot};
};

}  // namespace ozr::platform
