// Transforms so small that the drivers' preparations would take longer than they do. They run on the caller's thread,
// with work memory on its stack, and all that can be found out before is found out by the commit.
#pragma once

#include "common/work.h"
#include "core/fft/node.h"

namespace ozr::fft {

class SmallTransform {
 public:
  SmallTransform() = default;
  // Of a committed chain. Empty unless the transform is small, and without memory. The other direction's, which must
  // live as long, lends what both need.
  static SmallTransform of(dft_node* node, int32_t kind, bool backward, const SmallTransform* other = nullptr);

  explicit operator bool() const { return function_; }
  int32_t operator()(const void* in, void* out) const { return function_(*this, in, out); }

 private:
  using Function = int32_t (*)(const SmallTransform&, const void* in, void* out);

  // Complex lines along one dimension, in steps of reals.
  struct Pass {
    const dft_node* line;
    int64_t in, in_stride, in_distance, out, out_stride, out_distance, count;
  };

  template <class R, bool backward>
  static int32_t one_line(const SmallTransform&, const void* in, void* out);
  template <class R, bool backward>
  static int32_t one_real_line(const SmallTransform&, const void* in, void* out);
  template <class R, bool backward>
  static int32_t grids(const SmallTransform&, const void* in, void* out);
  template <class R, bool backward, int32_t kind>
  static int32_t any(const SmallTransform&, const void* in, void* out);

  template <class R>
  bool list_passes();
  template <class R, bool backward>
  Function choose(int32_t kind, const SmallTransform* other);

  Function function_ = nullptr;
  dft_node* node_ = nullptr;
  WorkArray<Pass> own_passes_;
  const Pass* passes_ = nullptr;
  int64_t pass_count_ = 0, together_ = 1;  // so many transforms of the batch share the passes
};

}  // namespace ozr::fft
