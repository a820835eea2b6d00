/*
 * Supplies work buffers through one of two method tables: one calls the library's allocator, the
 * other cuts blocks from a region by moving a cursor. The first initialization fixes the table
 * that take_buffer uses. It passes no state, so its blocks come from the library under either
 * table, and give_back_buffer needs no record of their origin. ThreadBuffer builds on this pair
 * and falls back to the caller's buffer under a lock, so each take must be followed by a
 * give_back.
 */
#include "fft/memory.h"

#include <atomic>
#include <cstring>

#include "common/out_of_bounds.h"
#include "core/fft/threaded.h"
#include "core/service/service.h"

namespace ozr::fft {
namespace {

void fxtr_free_int(void* block) { ozr_serv_free(block); }
void* fxtr_calloc_int(size_t count, size_t size, size_t alignment, fxtr_bump_state*) {
  return ozr_serv_calloc(count, size, alignment);
}
void* fxtr_malloc_int(size_t bytes, size_t alignment, fxtr_bump_state*) { return ozr_serv_malloc(bytes, alignment); }
void fxtr_deallocate_int(void* block) { ozr_serv_deallocate(block); }
void* fxtr_allocate_int(size_t bytes, size_t alignment, fxtr_bump_state*) {
  return ozr_serv_allocate(bytes, alignment);
}

// Sizes are rounded up to 64 bytes, which keeps an aligned cursor aligned: 100 bytes move it by
// 128, 0 bytes not at all.
uint64_t advance(fxtr_bump_state* state, size_t bytes) {
  const uint64_t block = state->cursor;
  state->cursor += (bytes + 63) & ~size_t{63};
  return block;
}
void* real_block(const fxtr_bump_state* state, uint64_t block) {
  return state->region ? reinterpret_cast<void*>(block) : nullptr;
}
void fxtr_free_ext(void*) {}
void* fxtr_calloc_ext(size_t count, size_t size, size_t, fxtr_bump_state* state) {
  // The cursor moves even without a region, so a counting pass adds up the same sizes; only the
  // clearing is skipped.
  void* block = real_block(state, advance(state, count * size));
  return block ? std::memset(block, 0, count * size) : nullptr;
}
void* fxtr_malloc_ext(size_t bytes, size_t, fxtr_bump_state* state) { return real_block(state, advance(state, bytes)); }
void fxtr_deallocate_ext(void*) {}
// The drivers have no state to pass: their buffers come from the library all the same.
void* fxtr_allocate_ext(size_t bytes, size_t alignment, fxtr_bump_state* state) {
  return state ? reinterpret_cast<void*>(advance(state, bytes)) : ozr_serv_allocate(bytes, alignment);
}

// Those of the first commit stay.
constexpr dft_memory_methods internal = {fxtr_free_int, fxtr_calloc_int, fxtr_malloc_int, fxtr_deallocate_int,
                                         fxtr_allocate_int};
constexpr dft_memory_methods external = {fxtr_free_ext, fxtr_calloc_ext, fxtr_malloc_ext, fxtr_deallocate_ext,
                                         fxtr_allocate_ext};
constinit std::atomic<const dft_memory_methods*> methods{nullptr};

}  // namespace

const dft_memory_methods& methods_for(bool in_region) { return in_region ? external : internal; }

void* take_buffer(int64_t bytes, size_t alignment) {
  const dft_memory_methods* const chosen = methods.load();  // none before the first commit
  return (chosen ? chosen : &internal)->allocate(bytes, alignment, nullptr);
}
void give_back_buffer(void* buffer) { ozr_serv_deallocate(buffer); }  // without a state it is always the library's

extern "C" void ozr_dft_fxtr_mem_methods_init(void* ext_memory) {
  const dft_memory_methods* none = nullptr;
  // If several threads get here together, the exchange lets one of them win and the others leave
  // its choice alone.
  if (!methods.load()) methods.compare_exchange_strong(none, &methods_for(ext_memory != nullptr));
}

// A thread's own buffer is found once and kept for later pieces. If that fails, shares_ stays set
// and this thread queues for the caller's buffer from then on.
void* ThreadBuffer::take() {
  if (bytes_ == 0) return nullptr;
  if (!shares_ && !own_) {
    // 16383 bytes still fit; 16384 go to the allocator.
    const bool fits = bytes_ < static_cast<int64_t>(sizeof area_);
    own_ = fits ? area_ : take_buffer(bytes_, 64);
    if (fits) put_out_of_bounds(area_ + bytes_, sizeof area_ - bytes_);
    shares_ = !own_;
  }
  if (!shares_) return own_;
  // Held until give_back, also by thread 0, since others may be using the same buffer.
  ozr_serv_lock(&callers_.lock);
  return callers_.data;
}
void ThreadBuffer::give_back() {
  if (bytes_ > 0 && shares_) ozr_serv_unlock(&callers_.lock);
}
ThreadBuffer::~ThreadBuffer() {
  if (own_ && own_ != area_) give_back_buffer(own_);
  // The stack area is marked accessible again before later calls reuse that memory.
  let_back_in(area_, sizeof area_);
}

}  // namespace ozr::fft
