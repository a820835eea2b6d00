// Picks the strip kernels of the processor.
#include "core/blas/engine/strips.h"

namespace ozr::core {

#define DECLARE(set)         \
  namespace set {            \
  template <class R, int N>  \
  StripKernels<R> kernels(); \
  }
DECLARE(avx512_vnni);
DECLARE(avx512);
DECLARE(avx2);
DECLARE(sse);

template <class T>
const StripKernels<real_t<T>>& strip_kernels() {
  static const auto chosen = [] {
    using R = real_t<T>;
    constexpr int parts = sizeof(T) / sizeof(R);
    __builtin_cpu_init();
    if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512bw") &&
        __builtin_cpu_supports("avx512dq")) {
      if constexpr (std::is_integral_v<R>)
        if (__builtin_cpu_supports("avx512vnni")) return avx512_vnni::kernels<R, parts>();
      return avx512::kernels<R, parts>();
    }
    if (__builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma")) return avx2::kernels<R, parts>();
    return sse::kernels<R, parts>();
  }();
  return chosen;
}

#define INSTANTIATE(p, T) template const StripKernels<real_t<T>>& strip_kernels<T>();
OZR_FOR_ELEMENTS(INSTANTIATE)
INSTANTIATE(, int32_t)
INSTANTIATE(, uint32_t)

}  // namespace ozr::core
