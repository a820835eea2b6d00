// Work memory for systems that are often tiny: those are solved in less time than an allocation takes.
#pragma once

#include <cstddef>

#include "common/work.h"

namespace ozr::solver {

// Up to `room` bytes lie in the object itself, and so on the stack. Otherwise as WorkArray.
template <class T, size_t room>
class SmallWork {
 public:
  explicit SmallWork(int64_t count) {
    if (count >= 0 && count <= int64_t{room / sizeof(T)}) data_ = reinterpret_cast<T*>(own_);
    else data_ = (large_ = WorkArray<T>(count)).data();
  }
  SmallWork(const SmallWork&) = delete;

  explicit operator bool() const { return data_ != nullptr; }
  T* data() const { return data_; }

 private:
  alignas(64) std::byte own_[room];
  WorkArray<T> large_;
  T* data_;
};

}  // namespace ozr::solver
