#include "core/blas/short_columns.h"

#include "core/blas/complex_lanes.h"

namespace ozr::core {
namespace {

template <int bytes, int vectors, class T>
[[gnu::always_inline]] inline void scale_with(int64_t m, int64_t n, T factor, T* c, int64_t ldc) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int64_t lanes = bytes / sizeof(R), parts = sizeof(T) / sizeof(R);
  const int64_t last = m * parts - lanes;
  const bool clears = factor == T(0);  // also what is not a number
  R* column = reinterpret_cast<R*>(c);
  for (int64_t j = 0; j < n; ++j, column += ldc * parts) {
    V x[vectors] = {};  // all are read before any is written, since the last two can overlap
    if (!clears)
      for (int v = 0; v < vectors; ++v) x[v] = times(V(vector_at<bytes>(column + std::min(v * lanes, last))), factor);
    for (int v = 0; v < vectors; ++v) vector_at<bytes>(column + std::min(v * lanes, last)) = x[v];
  }
}

}  // namespace

template <class T>
bool scale_short_columns(int64_t m, int64_t n, T factor, T* c, int64_t ldc) {
  // Zeros follow each other so soon that their lines, where they share few places in the cache, are driven out before
  // they are written.
  const int64_t step = ldc * sizeof(T);
  const bool crowding = factor == T(0) && step % 1024 == 0 && n * step > 512 << 10;
  if (m < 1 || m * sizeof(T) > 128 || crowding || vector_bytes() == 16) return false;
  if (m * sizeof(T) == sizeof(real_t<T>)) {
    for (int64_t j = 0; j < n; ++j) c[j * ldc] = factor == T(0) ? T(0) : factor * c[j * ldc];
    return true;
  }
  return with_vectors<32>([=]<int widest> {
    return on_column_vectors<real_t<T>, widest>(
        m * sizeof(T), [=]<int bytes, int vectors> { scale_with<bytes, vectors>(m, n, factor, c, ldc); });
  });
}

#define INSTANTIATE(p, T) template bool scale_short_columns(int64_t, int64_t, T, T*, int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::core
