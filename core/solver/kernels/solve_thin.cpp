#include "core/solver/kernels/solve_thin.h"

#include "core/solver/threaded.h"

// Without long vectors the newest instruction set gains nothing.
#define OZR_SCALAR __attribute__((target_clones("arch=x86-64-v3", "default")))

namespace ozr::solver {
namespace {

template <bool Conjugated, class T>
[[gnu::always_inline]] inline T value_of(T x) {
  return Conjugated ? conjugate(x) : x;
}

// Solves with a triangle whose factor of x[j] in row i lies at a[i * down + j * across].
template <int Width, bool Conjugated, class T>
[[gnu::always_inline]] inline void solve_corner(const T* a, int64_t down, int64_t across, Diagonal diagonal,
                                                T (&x)[Width]) {
  const auto solve = [&](auto divide) __attribute__((always_inline)) {
#pragma GCC unroll 8
    for (int i = 0; i < Width; ++i) {
#pragma GCC unroll 8
      for (int j = 0; j < i; ++j) x[i] -= value_of<Conjugated>(a[i * down + j * across]) * x[j];
      divide(i);
    }
  };
  if (diagonal == Diagonal::unit) return solve([](int) {});
  if (diagonal == Diagonal::any) return solve([&](int i) { x[i] /= value_of<Conjugated>(a[i * (down + across)]); });
  // Each step waits for the one before, but not for these.
  real_t<T> inverse[Width];
#pragma GCC unroll 8
  for (int i = 0; i < Width; ++i) inverse[i] = 1 / std::real(a[i * (down + across)]);
  solve([&](int i) { x[i] *= inverse[i]; });
}

template <int Width, bool Conjugated, class I, class T>
[[gnu::always_inline]] inline void forward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                   const Columns<T>& all_x, const RowTargets<T>& to) {
  const int64_t ld = side.block.ld, down = side.shape.transposed ? ld : 1, across = side.shape.transposed ? 1 : ld;
  const int64_t count = side.below.rows, near = std::min(count, to.split - Width);
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const own = all_x.x + first + c * all_x.ld;
    if (Width > 1 && side.pivots) interchange(side.pivots, Width, own);
    T x[Width];
    std::copy_n(own, Width, x);
    solve_corner<Width, Conjugated>(side.block.values, down, across, side.diagonal(), x);
    std::copy_n(x, Width, own);
    T* target = to.near.x + c * to.near.ld;
    for (int64_t p = 0, end = near;; end = count) {
      for (; p < end; ++p) {
        T sum(0);
#pragma GCC unroll 8
        for (int j = 0; j < Width; ++j) sum += value_of<Conjugated>(side.below.values[p + j * side.below.ld]) * x[j];
        target[rows[p] - 1] -= sum;
      }
      if (p == count) break;
      target = to.far.x + c * to.far.ld;
    }
  }
}

template <int Width, bool Conjugated, class I, class T>
[[gnu::always_inline]] inline void backward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                    const Columns<T>& all_x) {
  const int64_t ld = side.block.ld, down = side.shape.transposed ? ld : 1, across = side.shape.transposed ? 1 : ld;
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const column = all_x.x + c * all_x.ld;
    T* const own = column + first;
    T x[Width];  // the last row first
    std::reverse_copy(own, own + Width, x);
    for (int64_t p = 0; p < side.below.rows; ++p) {
      const T value = column[rows[p] - 1];
#pragma GCC unroll 8
      for (int j = 0; j < Width; ++j)
        x[Width - 1 - j] -= value_of<Conjugated>(side.below.values[p + j * side.below.ld]) * value;
    }
    solve_corner<Width, Conjugated>(side.block.values + (Width - 1) * (ld + 1), -down, -across, side.diagonal(), x);
    std::reverse_copy(x, x + Width, own);
    if (Width > 1 && side.pivots) undo_interchange(side.pivots, Width, own);
  }
}

// body(width, conjugated) with both as constants.
template <class T, class Body>
[[gnu::always_inline]] inline void with_width(int64_t width, bool conjugated, Body body) {
  const auto run = [&]<int Width>() __attribute__((always_inline)) {
    if constexpr (is_complex<T>)
      if (conjugated) return body.template operator()<Width, true>();
    body.template operator()<Width, false>();
  };
  switch (width) {
    case 1: return run.template operator()<1>();
    case 2: return run.template operator()<2>();
    case 3: return run.template operator()<3>();
    case 4: return run.template operator()<4>();
  }
  if constexpr (!is_complex<T>) switch (width) {
      case 5: return run.template operator()<5>();
      case 6: return run.template operator()<6>();
      case 7: return run.template operator()<7>();
      case 8: return run.template operator()<8>();
    }
}

}  // namespace

template <class I, class T>
OZR_SCALAR void forward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x,
                             const RowTargets<T>& to) {
  with_width<T>(
      side.block.rows, side.block.conjugated, [&]<int Width, bool Conjugated>() __attribute__((always_inline)) {
        forward_columns<Width, Conjugated>(side, first, rows, x, to);
      });
}

template <class I, class T>
OZR_SCALAR void backward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x) {
  with_width<T>(
      side.block.rows, side.block.conjugated, [&]<int Width, bool Conjugated>() __attribute__((always_inline)) {
        backward_columns<Width, Conjugated>(side, first, rows, x);
      });
}

#define INSTANTIATE(I, T)                                                                                    \
  template void forward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&, const RowTargets<T>&); \
  template void backward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
