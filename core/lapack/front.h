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
#include "core/lapack/panels.h"

namespace ozr::lapack {

// What eliminated columns look like in the end.
enum class FrontForm {
  reciprocals,  // 1/D on the diagonal, L*D below: spffrt2
  factors,      // D on the diagonal, L below: spffrtx
};

template <class T>
class OZR_API Front {
 public:
  Front(T* packed, const Panels& panels, FrontForm form) : packed_(packed), panels_(panels), form_(form) {}

  const Panels& panels() const { return panels_; }
  static int64_t scratch_size(int64_t width) { return 2 * width * width; }
  int64_t rows_below(int64_t p) const { return view(p).below; }

  void open(int64_t p, T* scratch) const;
  void close(int64_t p, T* scratch) const;

  // Subtracts panel s from the triangle of panel p, and leaves the multipliers for its rows.
  void apply(int64_t s, int64_t p, T* scratch) const;
  void apply_rows(int64_t s, int64_t p, Range rows, const T* scratch) const;

  // Factors the triangle of panel p, and leaves its L and the reciprocals of D for its rows.
  void factor(int64_t p, T* scratch) const;
  void finish_rows(int64_t p, Range rows, const T* scratch) const;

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
  static void eliminate(int64_t n, T* a, int64_t ld, T* spare);

  T* packed_;
  Panels panels_;
  FrontForm form_;
};

}  // namespace ozr::lapack
