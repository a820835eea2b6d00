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

// What lies before the values of an array.
struct ArrayHead {
  Ledger* ledger;
  int64_t count, bytes;

  static constexpr int64_t alignment = 128;
  static ArrayHead& of(void* values) {
    return *reinterpret_cast<ArrayHead*>(reinterpret_cast<uintptr_t>(values) - alignment);
  }
};
// Null without memory, or for a negative count.
OZR_API void* take_array(Ledger& ledger, int64_t count, int64_t value_bytes) noexcept;
OZR_API void release_array(void* values) noexcept;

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
    data_ = static_cast<T*>(take_array(ledger, count, sizeof(T)));
    return data_ != nullptr;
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
    if (data_) release_array(std::exchange(data_, nullptr));
  }

  explicit operator bool() const { return data_ != nullptr; }
  int64_t size() const { return data_ ? ArrayHead::of(data_).count : 0; }
  T* data() const { return data_; }
  T* begin() const { return data_; }
  T* end() const { return data_ + size(); }
  T& operator[](int64_t i) const { return data_[i]; }

 private:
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
