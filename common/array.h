// Owned arrays from the core's allocator. Nothing throws; test what you take.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "common/memory.h"

namespace ozr {

// An owned array of plain values.   if (!perm.take(n)) return no_memory;
template <class T>
class Array {
 public:
  Array() = default;
  explicit Array(T* from_malloc) : data_(from_malloc) {}

  // Releases what it held. The elements are not touched, so the thread that fills them decides where they lie.
  [[nodiscard]] bool take(int64_t count) {
    data_.reset();
    if (count < 0 || count > INT64_MAX / int64_t{sizeof(T)}) return false;
    data_.reset(static_cast<T*>(ozr_serv_malloc(count * sizeof(T), 128)));
    return data_ != nullptr;
  }
  [[nodiscard]] bool take(int64_t count, T value) {
    if (!take(count)) return false;
    std::fill_n(data(), count, value);
    return true;
  }
  T* hand_over() { return data_.release(); }  // for ozr_serv_free

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_.get(); }
  T& operator[](int64_t i) const { return data()[i]; }

 private:
  struct Free {
    void operator()(T* block) const { ozr_serv_free(block); }
  };
  std::unique_ptr<T, Free> data_;
};

// Default-constructed objects in memory of the core.
template <class V>
class Objects {
 public:
  explicit Objects(int64_t count) : count_(memory_.take(count) ? count : 0) {
    std::uninitialized_default_construct_n(data(), count_);
  }
  ~Objects() { std::destroy_n(data(), count_); }

  explicit operator bool() const { return count_ > 0; }
  V* data() const { return memory_.data(); }
  V& operator[](int64_t i) const { return memory_[i]; }

 private:
  Array<V> memory_;
  int64_t count_;
};

}  // namespace ozr
