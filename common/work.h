// Work memory of one call, given back when it goes out of scope.
#pragma once

#include <cstdint>
#include <utility>

#include "common/memory.h"

namespace ozr {

template <class T>
class WorkArray {
 public:
  WorkArray() = default;
  // Uninitialised. Test it before use: an entry without memory takes a simpler road and still gives its result.
  explicit WorkArray(int64_t count, size_t alignment = 128)
      : data_(count < 0 ? nullptr : static_cast<T*>(ozr_serv_allocate(sizeof(T) * count, alignment))) {}
  WorkArray(WorkArray&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
  WorkArray& operator=(WorkArray&& other) noexcept {
    std::swap(data_, other.data_);
    return *this;
  }
  ~WorkArray() {
    if (data_) ozr_serv_deallocate(data_);
  }

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }
  T& operator[](int64_t i) const { return data_[i]; }

  // The same test, with the warning that names the routine.
  bool missing(const char* routine) const { return ozr_serv_check_ptr_and_warn(data_, routine) != 0; }

 private:
  T* data_ = nullptr;
};

}  // namespace ozr
