// Transforms so small that the drivers' preparations would take longer than they do. They run on the caller's thread,
// with work memory on its stack.
#pragma once

#include "core/fft/node.h"

namespace ozr::fft {

class SmallTransform {
 public:
  SmallTransform() = default;
  // Of a committed chain. Empty unless the transform is small.
  static SmallTransform of(dft_node* node, int32_t kind, bool backward);

  explicit operator bool() const { return function_; }
  int32_t operator()(const void* in, void* out) const { return function_(*this, in, out); }

 private:
  using Function = int32_t (*)(const SmallTransform&, const void* in, void* out);

  template <class R, bool backward>
  static int32_t one_line(const SmallTransform&, const void* in, void* out);
  template <class R, bool backward>
  static int32_t one_real_line(const SmallTransform&, const void* in, void* out);
  template <class R, bool backward, int32_t kind>
  static int32_t any(const SmallTransform&, const void* in, void* out);

  template <class R, bool backward>
  Function choose(int32_t kind);

  Function function_ = nullptr;
  dft_node* node_ = nullptr;
};

}  // namespace ozr::fft
