// Partial factorization of a front, a symmetric matrix whose lower triangle is packed by columns: the leading columns
// are eliminated as L*D*L^T without pivoting, the others receive their Schur complement. No conjugates anywhere.
//
// Front brings the steps; the serial kernel and the thread team put them in order. A panel of columns is worked on in
// a storage of its own, within the memory it has anyway: the triangle on the diagonal, packed, and behind it the rows
// below as a plain matrix. So nearly all the work is matrix products.
//
//   open(p)                                   before the first step that writes panel p
//   apply(s, p), apply_rows(s, p, all rows)   for each factored panel s before p, in order
//   factor(p), finish_rows(p, all rows)       when p belongs to the factored columns
//   close(p)                                  when nobody reads p any more
//
// Steps on rows can be shared among threads. `scratch` holds scratch_size() elements; what apply and factor leave in
// it is read by the steps on rows that follow.
#pragma once

#include <cmath>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/lapack/panels.h"

namespace ozr::lapack {

// What eliminated columns look like in the end.
enum class FrontForm {
  reciprocals,  // 1/D on the diagonal, L*D below: spffrt2
  factors,      // D on the diagonal, L below: spffrtx
};

template <class T>
class Front {
 public:
  Front(T* packed, const Panels& panels, FrontForm form) : packed_(packed), panels_(panels), form_(form) {}

  const Panels& panels() const { return panels_; }
  static int64_t scratch_size(int64_t width) { return 2 * width * width; }
  int64_t rows_below(int64_t p) const { return view(p).below; }

  void open(int64_t p, T* scratch) const {
    const View v = view(p);
    for (int64_t u = v.width; u-- > 0;) {
      T* const column = v.triangle + packed_start(v.width + v.below, u);
      T* const rest = column + v.width - u;
      std::copy(column, rest, scratch + packed_start(v.width, u));
      std::copy_backward(rest, rest + v.below, v.rows + (u + 1) * v.below);
    }
    std::copy_n(scratch, packed_start(v.width, v.width), v.triangle);
  }

  void close(int64_t p, T* scratch) const {
    const View v = view(p);
    std::copy_n(v.triangle, packed_start(v.width, v.width), scratch);
    for (int64_t u = 0; u < v.width; ++u) {
      T* const column = v.triangle + packed_start(v.width + v.below, u);
      std::copy_n(v.rows + u * v.below, v.below, column + v.width - u);
      std::copy_n(scratch + packed_start(v.width, u), v.width - u, column);
    }
  }

  // Subtracts panel s from the triangle of panel p, and leaves the multipliers for its rows.
  void apply(int64_t s, int64_t p, T* scratch) const {
    const View from = view(s), to = view(p);
    const T* const lines = from.rows + to.first - from.end();
    T *const multipliers = scratch, *const product = scratch + panels_.width * panels_.width;
    for (int64_t c = 0; c < from.width; ++c) {
      const T factor = -from.triangle[packed_start(from.width, c)];
      for (int64_t i = 0; i < to.width; ++i) multipliers[i + c * to.width] = factor * lines[i + c * from.below];
    }
    const T one = 1, zero = 0;
    kernel::gemm("N", "T", &to.width, &to.width, &from.width, &one, lines, &from.below, multipliers, &to.width, &zero,
                 product, &to.width);
    for (int64_t c = 0; c < to.width; ++c)
      for (int64_t i = c; i < to.width; ++i)
        to.triangle[packed_start(to.width, c) + i - c] += product[i + c * to.width];
  }

  void apply_rows(int64_t s, int64_t p, Range rows, const T* scratch) const {
    const View from = view(s), to = view(p);
    const T one = 1;
    if (rows.empty()) return;
    kernel::gemm("N", "T", &rows.count, &to.width, &from.width, &one, from.rows + to.end() - from.end() + rows.first,
                 &from.below, scratch, &to.width, &one, to.rows + rows.first, &to.below);
  }

  // Factors the triangle of panel p, and leaves its L and the reciprocals of D for its rows.
  void factor(int64_t p, T* scratch) const {
    const View v = view(p);
    const int64_t w = v.width;
    T* const l = scratch;
    for (int64_t c = 0; c < w; ++c) {
      std::fill_n(l + c * w, c, T(0));
      std::copy_n(v.triangle + packed_start(w, c), w - c, l + c + c * w);
    }
    eliminate(w, l, w, scratch + panels_.width * panels_.width);
    for (int64_t c = 0; c < w; ++c) {
      T *const to = v.triangle + packed_start(w, c), *const column = l + c + c * w;
      const T pivot = column[0], reciprocal = inverse(pivot);
      if (form_ == FrontForm::reciprocals) std::copy_n(column, w - c, to);
      for (int64_t i = 1; i < w - c; ++i) column[i] *= reciprocal;
      if (form_ == FrontForm::factors) std::copy_n(column, w - c, to);
      to[0] = form_ == FrontForm::factors ? pivot : reciprocal;
      column[0] = reciprocal;
    }
  }

  void finish_rows(int64_t p, Range rows, const T* scratch) const {
    const View v = view(p);
    const T one = 1;
    if (rows.empty()) return;
    T* const mine = v.rows + rows.first;
    kernel::trsm("R", "L", "T", "U", &rows.count, &v.width, &one, scratch, &v.width, mine, &v.below);
    if (form_ == FrontForm::factors)
      for (int64_t c = 0; c < v.width; ++c)
        for (int64_t i = 0; i < rows.count; ++i) mine[i + c * v.below] *= scratch[c + c * v.width];
  }

 private:
  struct View {
    int64_t first, width, below;
    T *triangle, *rows;
    int64_t end() const { return first + width; }
  };
  View view(int64_t p) const {
    const Range columns = panels_[p];
    T* const start = packed_ + packed_start(panels_.columns, columns.first);
    return {columns.first, columns.count, panels_.columns - columns.end(), start,
            start + packed_start(columns.count, columns.count)};
  }
  // Elements before column j of a packed lower triangle of order n.
  static int64_t packed_start(int64_t n, int64_t j) { return j * n - j * (j - 1) / 2; }

  // Zero, or not a number: the column is eliminated without it.
  static T inverse(T pivot) { return std::abs(pivot) > 0 ? T(1) / pivot : T(0); }

  // Leaves D on the diagonal of a and L*D below it. `spare` holds n*n elements.
  static void eliminate(int64_t n, T* a, int64_t ld, T* spare) {
    if (n <= 16) {
      for (int64_t p = 0; p < n; ++p) {
        const T* const column = a + p * ld;
        const T reciprocal = inverse(column[p]);
        for (int64_t c = p + 1; c < n; ++c) {
          const T factor = reciprocal * column[c];
          for (int64_t i = c; i < n; ++i) a[i + c * ld] -= column[i] * factor;
        }
      }
      return;
    }
    const int64_t h = n / 2, rest = n - h;
    const T one = 1, minus = -1;
    T* const below = a + h;
    const auto divided = [&](const T* from, int64_t rows) {  // L instead of L*D
      for (int64_t c = 0; c < h; ++c) {
        const T reciprocal = inverse(a[c + c * ld]);
        for (int64_t i = 0; i < rows; ++i) spare[i + c * rows] = from[i + c * ld] * reciprocal;
      }
    };
    eliminate(h, a, ld, spare);
    divided(a, h);
    kernel::trsm("R", "L", "T", "U", &rest, &h, &one, spare, &h, below, &ld);
    divided(below, rest);
    kernel::gemm("N", "T", &rest, &rest, &h, &minus, below, &ld, spare, &rest, &one, below + h * ld, &ld);
    eliminate(rest, below + h * ld, ld, spare);
  }

  T* packed_;
  Panels panels_;
  FrontForm form_;
};

}  // namespace ozr::lapack
