// Whole steps of a solve on thin panels, where separate calls would take longer than the arithmetic.
#pragma once

#include <utility>

#include "core/solver/kernels/solve_loops.h"

namespace ozr::solver {

// The triangular factor of one sweep, as far as a panel holds it.
template <class I, class T>
struct Side {
  SolveBlock<T> block;
  SolveTriangle shape;
  SolveBlock<T> below;
  const I* pivots = nullptr;
};

template <class I, class T>
inline void interchange(const I* pivots, int64_t width, T* x) {
  for (int64_t j = 0; j < width; ++j) {
    if (pivots[j] < 0) ++j;
    if (const int64_t p = std::abs(pivots[j]) - 1; p != j) std::swap(x[j], x[p]);
  }
}

template <class I, class T>
inline void undo_interchange(const I* pivots, int64_t width, T* x) {
  for (int64_t j = width - 1; j >= 0; j -= pivots[j] < 0 ? 2 : 1)
    if (const int64_t p = std::abs(pivots[j]) - 1; p != j) std::swap(x[j], x[p]);
}

// What lies below a taller panel is worth vector code. This depends on nothing but the panel, as all must that chooses
// a kernel.
template <class T>
constexpr bool is_thin(int64_t width, int64_t below) {
  return width <= (is_complex<T> ? 7 : 8) && below <= 32;
}

// Both halves of a step up or down, for the rows from `first` on. What lies below has these rows, counted from 1.
// False if the diagonal holds extreme values, or the processor lacks AVX2; then x is as it was.
template <class I, class T>
[[nodiscard]] bool forward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x,
                                const RowTargets<T>& to);
template <class I, class T>
[[nodiscard]] bool backward_thin(const Side<I, T>& side, int64_t first, const I* rows, const Columns<T>& x);

}  // namespace ozr::solver
