// The work buffers of the published BLAS, one for each call under way. Its own allocator unmaps them at exit under
// threads that still compute, and tries for ever where the address space has no room for one. Ours are never given
// back, and the first is part of the library: a call that gets no new buffer waits for one that is sure to exist.
//
// There is no lock, so that a child can be forked at any moment.
#include <sys/mman.h>

#include <atomic>
#include <cstddef>

#include "common/wait.h"

namespace {

// What its x86-64 builds expect. Only pages that a call touches take memory.
constexpr size_t buffer_bytes = (128 << 20) + 8192;

alignas(4096) char reserve[buffer_bytes];

struct alignas(64) Slot {
  std::atomic<bool> busy{false};
  std::atomic<void*> buffer{nullptr};

  bool take() { return !busy.load(std::memory_order_relaxed) && !busy.exchange(true, std::memory_order_acquire); }
  void give() { busy.store(false, std::memory_order_release); }
  // Of a slot that is taken.
  bool has_buffer() {
    if (buffer) return true;
    void* const mapped =
        mmap(nullptr, buffer_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapped != MAP_FAILED) buffer = mapped;
    return mapped != MAP_FAILED;
  }
};

constinit Slot slots[1024] = {{false, reserve}};
constinit thread_local Slot* last = slots;  // its pages are in this thread's cache, and threads don't meet on it

}  // namespace

extern "C" void* __wrap_blas_memory_alloc(int user) {
  constexpr int own_threads = 2;
  if (user == own_threads) return nullptr;  // none ever runs, but newer versions would keep a buffer for one
  if (last->take()) return last->buffer;
  for (ozr::Waiter waiter;; waiter.step())
    for (Slot& slot : slots) {
      if (!slot.take()) continue;
      if (slot.has_buffer()) return (last = &slot)->buffer;
      slot.give();
      sched_yield();
      break;
    }
}

extern "C" void __wrap_blas_memory_free(void* buffer) {
  if (last->buffer == buffer) return last->give();
  for (Slot& slot : slots)
    if (slot.buffer == buffer) return slot.give();
}
