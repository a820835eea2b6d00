// The work memory of one thread of the ordering: a stack that grows by blocks and keeps them, so that the many small
// bisections allocate nothing.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

#include "common/memory.h"
#include "common/out_of_bounds.h"
#include "core/solver/array.h"

namespace ozr::solver::ordering {

// Thrown inside the kernels, which turn it into their status.
struct NoMemory {};

class Arena : public Allocated {
  struct alignas(64) Block {
    Block* next;
    size_t bytes;
  };
  struct Top {
    Block* block = nullptr;
    size_t used = 0;
  };

 public:
  explicit Arena(size_t block_bytes = 0) : block_bytes_(std::max<size_t>(block_bytes, 256 << 10)) {}
  Arena(const Arena&) = delete;
  ~Arena() {
    while (first_) ozr_serv_free(std::exchange(first_, first_->next));
  }

  // Not initialised.
  template <class T>
  T* take(int64_t count) {
    const size_t used = sizeof(T) * count, bytes = (used + 63) / 64 * 64 + gap_between_arrays;
    while (!top_.block || top_.used + bytes > top_.block->bytes) step_to_next_block(bytes);
    std::byte* const place = reinterpret_cast<std::byte*>(top_.block + 1) + top_.used;
    top_.used += bytes;
    let_back_in(place, used);
    put_out_of_bounds(place + used, bytes - used);
    return reinterpret_cast<T*>(place);
  }
  template <class T>
  T* take(int64_t count, T value) {
    T* const array = take<T>(count);
    std::fill_n(array, count, value);
    return array;
  }

  // Gives back what was taken while it lived.
  class Scope {
   public:
    explicit Scope(Arena& arena) : arena_(arena), top_(arena.top_) {}
    Scope(const Scope&) = delete;
    ~Scope() {
      if (top_.block && top_.block == arena_.top_.block)
        put_out_of_bounds(reinterpret_cast<std::byte*>(top_.block + 1) + top_.used, arena_.top_.used - top_.used);
      arena_.top_ = top_;
    }

   private:
    Arena& arena_;
    Top top_;
  };

 private:
  void step_to_next_block(size_t least) {
    Block*& next = top_.block ? top_.block->next : first_;
    if (!next) {
      const size_t bytes = std::max(2 * least, block_bytes_);
      void* const memory = ozr_serv_malloc(sizeof(Block) + bytes, 128);
      if (!memory) throw NoMemory{};
      next = new (memory) Block{nullptr, bytes};
    }
    top_ = {next, 0};
  }

  size_t block_bytes_;
  Block* first_ = nullptr;
  Top top_;
};

}  // namespace ozr::solver::ordering
