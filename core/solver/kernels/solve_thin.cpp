/*
 * Does a whole step of a sweep on a narrow panel, one right side at a time and without work space.
 * Going forward, the block's rows are interchanged and solved, and their products are subtracted
 * straight from the scattered rows below; going backward, the same parts run in reverse. The width
 * is a template argument, which with_width picks at run time, and the bodies are inlined into
 * functions built for AVX2. Both entry points ask for that processor feature first and return
 * false without it, so the caller must then do the step another way.
 */
#include "core/solver/kernels/solve_thin.h"

#include "common/vectors.h"
#include "core/solver/kernels/corner.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <int Width, class I, class T>
[[gnu::always_inline]] inline bool forward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                   const Columns<T>& all_x, const RowTargets<T>& to) {
  const bool conjugated = is_complex<T> && side.block.conjugated;
  Corner<Width, T> corner(side.block, side.shape, true);
  // This has to precede the loop over columns: once a column had changed, the caller couldn't
  // repeat the step.
  if (!corner.invert()) return false;
  // The split counts from the top of the panel, these rows from below the block. With Width 4,
  // split 10 and 20 rows below, places 0 to 5 are near and 6 to 19 far. A split inside the block
  // makes `near` negative, and then all rows are far.
  const int64_t count = side.below.rows, near = std::min(count, to.split - Width);
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const own = all_x.x + first + c * all_x.ld;
    if (Width > 1 && side.pivots) interchange(side.pivots, Width, own);
    T x[Width];
    corner.solve(own, x);
    T* target = to.near.x + c * to.near.ld;
    // Runs at most twice, with p carried on: up to `near`, then up to `count`. If no rows are left
    // after the first pass, the far target isn't touched.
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
  return true;
}

template <int Width, class I, class T>
[[gnu::always_inline]] inline bool backward_columns(const Side<I, T>& side, int64_t first, const I* rows,
                                                    const Columns<T>& all_x) {
  const bool conjugated = is_complex<T> && side.block.conjugated;
  Corner<Width, T> corner(side.block, side.shape, false);
  if (!corner.invert()) return false;
  for (int64_t c = 0; c < all_x.count; ++c) {
    T* const column = all_x.x + c * all_x.ld;
    T* const own = column + first;
    T x[Width] = {};
    for (int64_t p = 0; p < side.below.rows; ++p) {
      // As conj(a) v = conj(a conj(v)), turning the value here and the sum below spares
      // conjugating each entry of the panel.
      const T value = turned(column[rows[p] - 1], conjugated);
#pragma GCC unroll 8
      for (int j = 0; j < Width; ++j) x[j] += side.below.values[p + j * side.below.ld] * value;
    }
    // What the rows below contribute must be gone before the corner is solved.
    for (int j = 0; j < Width; ++j) own[j] -= turned(x[j], conjugated);
    corner.solve(own, x);
    // The forward step interchanges first, so this one undoes it last.
    if (Width > 1 && side.pivots) undo_interchange(side.pivots, Width, own);
  }
  return true;
}

// body(width) with a constant.
template <class T, class Body>
[[gnu::always_inline]] inline bool with_width(int64_t width, Body body) {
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
    if (width == 8) return body.template operator()<8>();
  // Width 0 has nothing to do and counts as done. Wider panels than the cases above would be
  // reported as done, too, without any work, so callers must keep to the limits of is_thin.
  return true;
}

// Other processors take the usual way, which is slower.
bool has_avx2() { return vector_bytes() > 16; }
#define OZR_AVX2 [[gnu::target("avx2,fma,bmi,bmi2")]]

// The lambda and the body are forced inline, so that their loops are compiled with the
// instructions this function may use.
template <class I, class T>
OZR_AVX2 bool forward_on_avx2(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x,
                              const RowTargets<T>& to) {
  return with_width<T>(
      side.block.rows, [&]<int Width>()
                           __attribute__((always_inline)) { return forward_columns<Width>(side, first, rows, x, to); });
}

template <class I, class T>
OZR_AVX2 bool backward_on_avx2(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x) {
  return with_width<T>(
      side.block.rows, [&]<int Width>()
                           __attribute__((always_inline)) { return backward_columns<Width>(side, first, rows, x); });
}

}  // namespace

template <class I, class T>
bool forward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x, const RowTargets<T>& to) {
  // The order matters: the right side may hold AVX2 instructions, which must not run on a
  // processor without them.
  return has_avx2() && forward_on_avx2(side, first, rows, x, to);
}
template <class I, class T>
bool backward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x) {
  return has_avx2() && backward_on_avx2(side, first, rows, x);
}

#define INSTANTIATE(I, T)                                                                                    \
  template bool forward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&, const RowTargets<T>&); \
  template bool backward_thin(const Side<I, T>&, int64_t, const I*, const Columns<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
