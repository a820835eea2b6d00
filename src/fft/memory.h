// Where the Fourier drivers take their work buffers from.
#pragma once

#include <cstddef>
#include <cstdint>

#include "common/team.h"
#include "ozr/types.h"

namespace ozr::fft {

// The state of the external methods: blocks are cut from a region one after the other. Without a region a pass
// only counts the bytes.
struct fxtr_bump_state {
  uint64_t cursor, region;
};

struct dft_memory_methods {
  void (*free)(void*);
  void* (*calloc)(size_t count, size_t size, size_t alignment, fxtr_bump_state*);
  void* (*malloc)(size_t bytes, size_t alignment, fxtr_bump_state*);
  void (*deallocate)(void*);
  void* (*allocate)(size_t bytes, size_t alignment, fxtr_bump_state*);
};
OZR_API const dft_memory_methods& methods_for(bool external);

// What the drivers take and give back by the allocate method.
void* take_buffer(int64_t bytes, size_t alignment);
void give_back_buffer(void* buffer);

// No bytes take no buffer, which is no failure.
class Temporary {
 public:
  Temporary(int64_t bytes, size_t alignment)
      : needed_(bytes > 0), data_(needed_ ? take_buffer(bytes, alignment) : nullptr) {}
  ~Temporary() {
    if (data_) give_back_buffer(data_);
  }
  Temporary(const Temporary&) = delete;
  explicit operator bool() const { return data_ || !needed_; }
  template <class T>
  T* as() const {
    return static_cast<T*>(data_);
  }

 private:
  bool needed_;
  void* data_;
};

// The work buffer of the calling thread, which those without memory for their own use in turn: once some threads have
// written their results it is too late to fail.
struct CallersBuffer {
  void* data;
  int32_t lock = 0;
};

// The work buffer of one thread in one region, found when the thread first has work: the caller's for thread 0, else
// from this thread's stack if it fits.
class ThreadBuffer {
 public:
  ThreadBuffer(int64_t bytes, Team team, CallersBuffer& callers)
      : bytes_(bytes), callers_(callers), shares_(team.master()) {}
  ~ThreadBuffer();
  ThreadBuffer(const ThreadBuffer&) = delete;

  // For one piece of work, in which the threads don't meet.
  void* take();
  void give_back();

 private:
  alignas(64) char area_[16384];
  int64_t bytes_;
  CallersBuffer& callers_;
  void* own_ = nullptr;
  bool shares_;
};

}  // namespace ozr::fft
