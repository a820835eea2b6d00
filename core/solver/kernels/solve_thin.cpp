#include "core/solver/kernels/solve_thin.h"

#include "core/solver/threaded.h"

// Without long vectors the newest instruction set gains nothing.
#define OZR_SCALAR __attribute__((target_clones("arch=x86-64-v3", "default")))

namespace ozr::solver {
namespace {

// A conjugated factor is applied as it is to conjugated vectors.
template <class T>
[[gnu::always_inline]] inline T turned(T x, bool conjugated) {
  return conjugated ? conjugate(x) : x;
}

// Solves with a triangle whose factor of x[j] in row i lies at a[i * down + j * across].
template <int Width, class T>
[[gnu::always_inline]] inline void solve_corner(const T* a, int64_t down, int64_t across, Diagonal diagonal,
                                                T (&x)[Width]) {
  const auto solve = [&](auto divide) __attribute__((always_inline)) {
#pragma GCC unroll 8
    for (int i = 0; i < Width; ++i) {
#pragma GCC unroll 8
      for (int j = 0; j < i; ++j) x[i] -= a[i * down + j * across] * x[j];
      divide(i);
    }
  };
  if (diagonal == Diagonal::unit) return solve([](int) {});
  if (diagonal == Diagonal::any) return solve([&](int i) { x[i] /= a[i * (down + across)]; });
  // Each step waits for the one before, but not for these.
  real_t<T> inverse[Width];
#pragma GCC unroll 8
  for (int i = 0; i < Width; ++i) inverse[i] = 1 / std::real(a[i * (down + across)]);
  solve([&](int i) { x[i] *= inverse[i]; });
}

template <int Width, class I, class T>
[[gnu::always_inline]] inline void forward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                   const Columns<T>& all_x, const RowTargets<T>& to) {
  const bool conjugated = is_complex<T> && side.block.conjugated;
  const int64_t ld = side.block.ld, down = side.shape.transposed ? ld : 1, across = side.shape.transposed ? 1 : ld;
  const int64_t count = side.below.rows, near = std::min(count, to.split - Width);
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const own = all_x.x + first + c * all_x.ld;
    if (Width > 1 && side.pivots) interchange(side.pivots, Width, own);
    T x[Width];
    for (int j = 0; j < Width; ++j) x[j] = turned(own[j], conjugated);
    solve_corner<Width>(side.block.values, down, across, side.diagonal(), x);
    for (int j = 0; j < Width; ++j) own[j] = turned(x[j], conjugated);
    T* target = to.near.x + c * to.near.ld;
    for (int64_t p = 0, end = near;; end = count) {
      for (; p < end; ++p) {
        T sum(0);
#pragma GCC unroll 8
        for (int j = 0; j < Width; ++j) sum += side.below.values[p + j * side.below.ld] * x[j];
        target[rows[p] - 1] -= turned(sum, conjugated);
      }
      if (p == count) break;
      target = to.far.x + c * to.far.ld;
    }
  }
}

template <int Width, class I, class T>
[[gnu::always_inline]] inline void backward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                    const Columns<T>& all_x) {
  const bool conjugated = is_complex<T> && side.block.conjugated;
  const int64_t ld = side.block.ld, down = side.shape.transposed ? ld : 1, across = side.shape.transposed ? 1 : ld;
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const column = all_x.x + c * all_x.ld;
    T* const own = column + first;
    T x[Width];  // the last row first
    for (int j = 0; j < Width; ++j) x[j] = turned(own[Width - 1 - j], conjugated);
    for (int64_t p = 0; p < side.below.rows; ++p) {
      const T value = turned(column[rows[p] - 1], conjugated);
#pragma GCC unroll 8
      for (int j = 0; j < Width; ++j) x[Width - 1 - j] -= side.below.values[p + j * side.below.ld] * value;
    }
    solve_corner<Width>(side.block.values + (Width - 1) * (ld + 1), -down, -across, side.diagonal(), x);
    for (int j = 0; j < Width; ++j) own[Width - 1 - j] = turned(x[j], conjugated);
    if (Width > 1 && side.pivots) undo_interchange(side.pivots, Width, own);
  }
}

// body(width) with a constant.
template <class T, class Body>
[[gnu::always_inline]] inline void with_width(int64_t width, Body body) {
  switch (width) {
    case 1: return body.template operator()<1>();
    case 2: return body.template operator()<2>();
    case 3: return body.template operator()<3>();
    case 4: return body.template operator()<4>();
    case 5: return body.template operator()<5>();
    case 6: return body.template operator()<6>();
    case 7: return body.template operator()<7>();
  }
  if constexpr (!is_complex<T>)
    if (width == 8) body.template operator()<8>();
}

}  // namespace

template <class I, class T>
OZR_SCALAR void forward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x,
                             const RowTargets<T>& to) {
  with_width<T>(
      side.block.rows, [&]<int Width>()
                           __attribute__((always_inline)) { forward_columns<Width>(side, first, rows, x, to); });
}

template <class I, class T>
OZR_SCALAR void backward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x) {
  with_width<T>(
      side.block.rows, [&]<int Width>()
                           __attribute__((always_inline)) { backward_columns<Width>(side, first, rows, x); });
}

#define INSTANTIATE(I, T)                                                                                    \
  template void forward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&, const RowTargets<T>&); \
  template void backward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
