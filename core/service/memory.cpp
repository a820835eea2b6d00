// Aligned memory. Each block carries a small record in front of it, so that it can be freed, resized and reused.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "common/out_of_bounds.h"
#include "common/switches.h"
#include "core/service/page_cuts.h"
#include "core/service/service.h"
#include "platform/pages.h"
#include "platform/thread_slot.h"

namespace {

using ozr::core::PageCuts;

struct Record {
  void* base;    // what the system gave
  size_t bytes;  // usable bytes from the aligned address on
  size_t alignment;
  PageCuts::Cut cut;  // without memory if the base is a block of the heap
};

Record& record_of(void* block) {
  Record* const record = reinterpret_cast<Record*>(block) - 1;
  ozr::let_back_in(record, sizeof *record);
  return *record;
}

bool allocation_must_fail() {
  auto& countdown = ozr_core_switches()->fail_allocation;
  return countdown.load(std::memory_order_relaxed) > 0 && countdown.fetch_sub(1) == 1;
}

// Large arrays are read out of order, or filled once: both cost less with few entries in the page table.
constexpr size_t worth_large_pages = size_t{4} << 20;

enum class Use { work, array };  // of one call, or of unknown life

// Large work buffers wait on a shelf and come back with their pages. Large arrays don't: the heap reuses theirs.
PageCuts::Cut cut_from_pages(size_t bytes, Use use) {
#ifdef __SANITIZE_ADDRESS__
  return {};  // only the heap tells where a block ends
#endif
  // Of small arrays that live on, much is often never touched.
  const size_t worth_a_cut = (use == Use::work ? size_t{64} : size_t{256}) << 10;
  return bytes >= worth_a_cut && (bytes <= PageCuts::largest || use == Use::work) ? PageCuts::take(bytes)
                                                                                  : PageCuts::Cut{};
}

void* take_from_system(size_t bytes, size_t alignment, Use use, bool zeroed) {
  const size_t extra = alignment + sizeof(Record);
  if (bytes > std::numeric_limits<size_t>::max() / 2 - extra) return nullptr;
  const PageCuts::Cut cut = cut_from_pages(bytes + extra, use);
  void* base = cut.memory ? cut.memory : zeroed ? std::calloc(1, bytes + extra) : std::malloc(bytes + extra);
  if (!base) return nullptr;
  if (!cut.memory && bytes >= worth_large_pages) ozr::platform::prefer_large_pages(base, bytes + extra);
  const uintptr_t end = reinterpret_cast<uintptr_t>(base) + extra - 1;
  // A division would take as long as the rest, and counting bits is a call on the oldest processors.
  const bool power_of_two = (alignment & (alignment - 1)) == 0;
  const uintptr_t over = power_of_two ? end & (alignment - 1) : end % alignment;
  void* block = reinterpret_cast<void*>(end - over);
  record_of(block) = {base, bytes, alignment, cut};
  ozr::put_out_of_bounds(base, static_cast<char*>(block) - static_cast<char*>(base));
  ozr::put_out_of_bounds(static_cast<char*>(block) + bytes, over + 1);
  return block;
}

void give_to_system(void* block) {
  const Record record = record_of(block);
  if (record.cut.memory) PageCuts::give_back(record.cut);
  else std::free(record.base);
}

// Freed blocks that wait for the next call: fresh pages cost more than the work of many small products, and the
// system's allocator returns the end of its heap after each. Each thread has a shelf of its own, so that a block comes
// back to the core that has it in its cache.
class Shelf {
 public:
  static constexpr size_t smallest = size_t{16} << 10, capacity = size_t{256} << 20;  // of all shelves together

  // Null once the thread is ending, as later destructors may still take and free blocks. Also null as long as there is
  // no memory to note that it will end.
  static Shelf* of_this_thread();

  // False if it was empty.
  bool clear() {
    const bool held = count_ > 0;
    while (count_ > 0) drop_oldest();
    return held;
  }

  // At most half of the block is more than was asked for. A closer fit would take more fresh pages for a first call.
  void* take(size_t bytes, size_t alignment) {
    int best = -1;
    for (int i = count_ - 1; i >= 0; --i) {
      const size_t size = sizes_[i];
      const bool fits = size >= bytes && size / 2 <= bytes && reinterpret_cast<uintptr_t>(blocks_[i]) % alignment == 0;
      if (fits && size == bytes) return remove(i);  // mostly what the last call gave back
      if (fits && (best < 0 || size < sizes_[best])) best = i;
    }
    return best < 0 ? nullptr : remove(best);
  }

  bool keep(void* block) {
    const size_t bytes = record_of(block).bytes;
    if (count_ == places) drop_oldest();
    while (!reserve(bytes)) {
      if (count_ == 0) return false;
      drop_oldest();
    }
    blocks_[count_] = block;
    sizes_[count_++] = bytes;
    return true;
  }

 private:
  static constexpr int places = 32;

  static bool reserve(size_t bytes) {
    if (held_.fetch_add(bytes, std::memory_order_relaxed) + bytes <= capacity) return true;
    held_.fetch_sub(bytes, std::memory_order_relaxed);
    return false;
  }
  void* remove(int i) {
    void* const block = blocks_[i];
    held_.fetch_sub(sizes_[i], std::memory_order_relaxed);
    std::copy(blocks_.begin() + i + 1, blocks_.begin() + count_, blocks_.begin() + i);
    std::copy(sizes_.begin() + i + 1, sizes_.begin() + count_, sizes_.begin() + i);
    --count_;
    return block;
  }
  void drop_oldest() { give_to_system(remove(0)); }
  static void close(void* shelf) {
    static_cast<Shelf*>(shelf)->state_ = State::closed;
    static_cast<Shelf*>(shelf)->clear();
  }

  static inline std::atomic<size_t> held_{0};
  static constinit ozr::platform::ThreadEnd thread_end_;
  std::array<void*, places> blocks_{};  // oldest first
  std::array<size_t, places> sizes_{};
  int count_ = 0;
  enum class State { unused, open, closed } state_ = State::unused;
};

constinit ozr::platform::ThreadEnd Shelf::thread_end_{close};
constinit thread_local Shelf own_shelf;

Shelf* Shelf::of_this_thread() {
  Shelf& own = own_shelf;
  if (own.state_ == State::unused && thread_end_.call_with(&own)) own.state_ = State::open;
  return own.state_ == State::open ? &own : nullptr;
}

Shelf* shelf_for(size_t bytes, Use use) {
#ifdef __SANITIZE_ADDRESS__
  return nullptr;  // a freed block must be seen to be free, and a block to have no more than was asked for
#endif
  const size_t largest = use == Use::work ? Shelf::capacity : worth_large_pages;
  return bytes >= Shelf::smallest && bytes <= largest ? Shelf::of_this_thread() : nullptr;
}

void* take(size_t bytes, size_t alignment, Use use, bool zeroed = false) {
  if (allocation_must_fail()) return nullptr;
  alignment = std::max<size_t>(alignment, 64);
  // It takes as much room in any case, and so waits for the next call, which would have to map large pages again.
  if (alignment >= Shelf::smallest) bytes = std::max(bytes, alignment);
  Shelf* const shelf = shelf_for(bytes, use);
  void* block = shelf ? shelf->take(bytes, alignment) : nullptr;
  if (block) record_of(block).alignment = alignment;  // which a larger one must have too
  else block = take_from_system(bytes, alignment, use, zeroed);
  if (Shelf* const own = block ? nullptr : Shelf::of_this_thread(); own && own->clear())
    block = take_from_system(bytes, alignment, use, zeroed);  // what was waiting may have been missing
  if (block) ozr_core_switches()->live_blocks.fetch_add(1, std::memory_order_relaxed);
  return block;
}

void give_back(void* block, Use use) {
  if (!block) return;
  ozr_core_switches()->live_blocks.fetch_sub(1, std::memory_order_relaxed);
  Shelf* const shelf = shelf_for(record_of(block).bytes, use);
  if (!shelf || !shelf->keep(block)) give_to_system(block);
}

}  // namespace

extern "C" {

void* ozr_serv_allocate(size_t bytes, size_t alignment) { return take(bytes, alignment, Use::work); }
void ozr_serv_deallocate(void* block) { give_back(block, Use::work); }
void* ozr_serv_malloc(size_t bytes, size_t alignment) { return take(bytes, alignment, Use::array); }
void ozr_serv_free(void* block) { give_back(block, Use::array); }

void* ozr_serv_calloc(size_t count, size_t size, size_t alignment) {
  size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  // Fresh pages are zero, and cost nothing until they are written to. No shelf has blocks of this size.
  if (bytes > Shelf::capacity) return take(bytes, alignment, Use::array, true);
  void* block = ozr_serv_malloc(bytes, alignment);
  if (block) std::memset(block, 0, bytes);
  return block;
}

void* ozr_serv_realloc(void* block, size_t bytes) {
  if (!block) return ozr_serv_malloc(bytes, 0);
  void* larger = ozr_serv_malloc(bytes, record_of(block).alignment);
  if (!larger) return nullptr;
  std::memcpy(larger, block, std::min(bytes, record_of(block).bytes));
  ozr_serv_free(block);
  return larger;
}

int32_t ozr_serv_check_ptr_and_warn(const void* address, const char* routine) {
  if (address) return 0;
  std::fprintf(stderr, "OZR WARNING: %s: not enough memory for a work array, a slower way is taken\n", routine);
  return 1;
}

}  // extern "C"
