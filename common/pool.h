// Memory for many arrays that are released together, for factors whose sizes are known only as they are computed.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>

#include "common/memory.h"
#include "common/out_of_bounds.h"

namespace ozr {

// For one thread at a time.
class Pool {
 public:
  Pool() = default;
  Pool(const Pool&) = delete;
  ~Pool() { release(); }

  // Few large blocks get large pages, and so cost far fewer page faults than many small ones.
  void expect(size_t bytes) { block_size_ = std::clamp(bytes, smallest_block, largest_block); }

  template <class V>
  [[nodiscard]] bool take(V*& array, int64_t count) {
    const size_t used = count * sizeof(V);
    const size_t bytes = (used + sizeof(Block) - 1) / sizeof(Block) * sizeof(Block) + gap_between_arrays;
    if (bytes > left_ && !grow(bytes)) return false;
    array = reinterpret_cast<V*>(next_);
    put_out_of_bounds(next_ + used, bytes - used);
    next_ += bytes;
    left_ -= bytes;
    return true;
  }

  // Becomes the owner of all that was taken from the other.
  void adopt(Pool& other) {
    while (Block* const block = other.pop()) block->next = std::exchange(blocks_, block);
  }
  void release() {
    while (Block* const block = pop()) ozr_serv_free(block);
  }

 private:
  struct Block {
    Block* next;
  };
  // The end of a block that stays unused is never touched, and so costs no memory.
  static constexpr size_t smallest_block = size_t{16} << 10, largest_block = size_t{64} << 20;

  bool grow(size_t bytes) {
    const size_t size = std::max(bytes, block_size_);
    auto* const block = static_cast<Block*>(ozr_serv_malloc(sizeof(Block) + size, 0));
    if (!block) return false;
    block->next = std::exchange(blocks_, block);
    next_ = reinterpret_cast<std::byte*>(block + 1);
    left_ = size;
    block_size_ = std::min(4 * size, largest_block);
    return true;
  }
  Block* pop() {
    left_ = 0;
    return blocks_ ? std::exchange(blocks_, blocks_->next) : nullptr;
  }

  Block* blocks_ = nullptr;
  std::byte* next_ = nullptr;
  size_t left_ = 0, block_size_ = smallest_block;
};

}  // namespace ozr
