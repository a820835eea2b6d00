/*
 * Wraps POSIX thread-specific keys as integer slots; ThreadEnd creates one at first use, with its
 * function as the destructor.
 */
#include "platform/thread_slot.h"

#include <pthread.h>

namespace ozr::platform {

static_assert(sizeof(pthread_key_t) == sizeof(uint32_t));

uint32_t allocate_thread_slot() {
  pthread_key_t key;
  return pthread_key_create(&key, nullptr) == 0 ? key : no_thread_slot;
}
void free_thread_slot(uint32_t slot) { pthread_key_delete(slot); }
void* thread_slot_value(uint32_t slot) { return pthread_getspecific(slot); }
void set_thread_slot_value(uint32_t slot, void* value) { pthread_setspecific(slot, value); }

bool ThreadEnd::call_with(void* value) {
  uint32_t slot = slot_.load(std::memory_order_relaxed);
  if (slot == no_thread_slot) {
    pthread_key_t key;
    if (pthread_key_create(&key, call_) != 0) return false;
    // Of threads that race here one key wins; a failed exchange loads it into slot, and the
    // loser's is deleted.
    if (slot_.compare_exchange_strong(slot, key)) slot = key;
    else pthread_key_delete(key);
  }
  // A null value brings no call: POSIX skips the destructor then.
  return pthread_setspecific(slot, value) == 0;
}

}  // namespace ozr::platform
