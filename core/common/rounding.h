// The rounding mode of the calling thread.
#pragma once

#include <cstdint>

namespace ozr {

// While one lives, numbers are rounded to the nearest: vector functions and tricks with whole numbers lose half their
// digits otherwise.
class ToNearest {
 public:
  ToNearest() {
    if (mode_) [[unlikely]]
      set(0);
  }
  ~ToNearest() {
    if (mode_) [[unlikely]]
      set(mode_);
  }
  ToNearest(const ToNearest&) = delete;

 private:
  static constexpr uint32_t modes = 0x6000;
  static void set(uint32_t mode) { __builtin_ia32_ldmxcsr((__builtin_ia32_stmxcsr() & ~modes) | mode); }

  const uint32_t mode_ = __builtin_ia32_stmxcsr() & modes;
};

}  // namespace ozr
