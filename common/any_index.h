// Indices of either width behind one type, for loops that read few of them beside all else.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

namespace ozr {

class AnyIndex {
 public:
  AnyIndex() : AnyIndex(nullptr, false) {}
  template <class I>
  AnyIndex(const I* data) : data_(data), wide_(sizeof(I) == 8) {
    static_assert(std::is_same_v<I, int32_t> || std::is_same_v<I, int64_t>);
  }
  AnyIndex(const void* data, bool wide) : data_(data), wide_(wide) {}
  int64_t operator[](int64_t p) const {
    int wide = wide_;
    asm("" : "+r"(wide));  // or the compiler makes two loops of each after all
    return wide ? static_cast<const int64_t*>(data_)[p] : static_cast<const int32_t*>(data_)[p];
  }
  // Elements p and p + 1: the ends of a line.
  std::pair<int64_t, int64_t> ends(int64_t p) const {
    int wide = wide_;
    asm("" : "+r"(wide));
    if (wide) return {static_cast<const int64_t*>(data_)[p], static_cast<const int64_t*>(data_)[p + 1]};
    return {static_cast<const int32_t*>(data_)[p], static_cast<const int32_t*>(data_)[p + 1]};
  }
  // To prefetch.
  const void* operator+(int64_t p) const { return static_cast<const char*>(data_) + p * (wide_ ? 8 : 4); }
  explicit operator bool() const { return data_ != nullptr; }
  template <class I>
  explicit operator const I*() const {
    return static_cast<const I*>(data_);
  }
  bool is_wide() const { return wide_; }

 private:
  const void* data_;
  int wide_;
};

}  // namespace ozr
