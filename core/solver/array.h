// The solver's memory: arrays that count their bytes in a ledger, and objects from the core's allocator.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <new>
#include <utility>

#include "common/memory.h"

namespace ozr::solver {

// Not for threads: arrays are taken and released outside of regions.
struct Ledger {
  int64_t mem_allocated = 0;
  int64_t mem_peak = 0;
};

// An owned array of plain values, one pointer wide. It must not outlive its ledger.
//   if (!data.perm.take(data, n)) return OZR_SOLVER_NO_MEMORY;
template <class T>
class Array {
 public:
  Array() = default;
  Array(Array&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
  Array& operator=(Array&& other) noexcept {
    if (this != &other) {
      release();
      data_ = std::exchange(other.data_, nullptr);
    }
    return *this;
  }
  ~Array() { release(); }

  // Releases what it held and takes `count` elements, not initialised and not touched. False without memory.
  [[nodiscard]] bool take(Ledger& ledger, int64_t count) {
    release();
    if (count < 0 || count > (INT64_MAX - alignment) / int64_t{sizeof(T)}) return false;
    const int64_t bytes = count * sizeof(T);
    auto* const block = static_cast<std::byte*>(ozr_serv_malloc(alignment + bytes, alignment));
    if (!block) return false;
    new (block) Head{&ledger, count};
    data_ = reinterpret_cast<T*>(block + alignment);
    ledger.mem_allocated += bytes;
    ledger.mem_peak = std::max(ledger.mem_peak, ledger.mem_allocated);
    return true;
  }
  [[nodiscard]] bool take(Ledger& ledger, int64_t count, T value) {
    if (!take(ledger, count)) return false;
    std::fill_n(data_, count, value);
    return true;
  }
  // Keeps what it holds if that is enough.
  [[nodiscard]] bool at_least(Ledger& ledger, int64_t count) {
    return (data_ && size() >= count) || take(ledger, count);
  }
  void release() {
    if (!data_) return;
    head()->ledger->mem_allocated -= size() * sizeof(T);
    ozr_serv_free(head());
    data_ = nullptr;
  }

  explicit operator bool() const { return data_ != nullptr; }
  int64_t size() const { return data_ ? head()->count : 0; }
  T* data() const { return data_; }
  T* begin() const { return data_; }
  T* end() const { return data_ + size(); }
  T& operator[](int64_t i) const { return data_[i]; }

 private:
  struct Head {
    Ledger* ledger;
    int64_t count;
  };
  static constexpr int64_t alignment = 128;
  Head* head() const { return reinterpret_cast<Head*>(reinterpret_cast<uintptr_t>(data_) - alignment); }

  T* data_ = nullptr;
};

// An array in a record that serves all element types.
class Values {
 public:
  template <class T>
  [[nodiscard]] bool take(Ledger& ledger, int64_t count) {
    return count <= INT64_MAX / int64_t{sizeof(T)} && bytes_.take(ledger, count * sizeof(T));
  }
  template <class T>
  [[nodiscard]] bool at_least(Ledger& ledger, int64_t count) {
    return (bytes_ && bytes_.size() / int64_t{sizeof(T)} >= count) || take<T>(ledger, count);
  }
  void release() { bytes_.release(); }
  explicit operator bool() const { return static_cast<bool>(bytes_); }
  template <class T>
  T* as() const {
    return reinterpret_cast<T*>(bytes_.data());
  }

 private:
  Array<std::byte> bytes_;
};

// `new` of a class with this base gives null when there is no memory.
struct Allocated {
  static void* operator new(size_t bytes) noexcept { return ozr_serv_malloc(bytes, 128); }
  static void operator delete(void* block) noexcept { ozr_serv_free(block); }
};

}  // namespace ozr::solver
