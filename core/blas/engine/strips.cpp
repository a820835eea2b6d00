// Picks the strip kernels of the processor.
#include "core/blas/engine/strips.h"

#include "common/vectors.h"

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

template <class R, int parts>
static StripKernels<R> kernels_of_width(int bytes) {
  if constexpr (std::is_integral_v<R>)
    if (bytes == 64 && __builtin_cpu_supports("avx512vnni")) return avx512_vnni::kernels<R, parts>();
  return bytes == 64 ? avx512::kernels<R, parts>() : bytes == 32 ? avx2::kernels<R, parts>() : sse::kernels<R, parts>();
}

template <class T>
const StripKernels<real_t<T>>& strip_kernels() {
  using R = real_t<T>;
  // A table is made when its width is first asked for: even that takes the instructions of its set.
  const auto of_width = []<int bytes>() -> const StripKernels<R>& {
    static const auto kernels = kernels_of_width<R, sizeof(T) / sizeof(R)>(bytes);
    return kernels;
  };
  switch (vector_bytes()) {
    case 64: return of_width.template operator()<64>();
    case 32: return of_width.template operator()<32>();
    default: return of_width.template operator()<16>();
  }
}

#define INSTANTIATE(p, T) template const StripKernels<real_t<T>>& strip_kernels<T>();
OZR_FOR_ELEMENTS(INSTANTIATE)
INSTANTIATE(, int32_t)
INSTANTIATE(, uint32_t)

// On loading: a child that is forked while another thread makes them would wait for that thread.
#define MAKE(p, T) strip_kernels<T>();
[[gnu::constructor]] static void make_strip_kernels() {
  OZR_FOR_ELEMENTS(MAKE)
  MAKE(, int32_t)
  MAKE(, uint32_t)
}

}  // namespace ozr::core
