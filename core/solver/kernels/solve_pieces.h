// A solve on pieces of a factor: triangles, and rectangles whose rows are scattered over the vector. They choose
// between plain loops and the matrix multiply.
#pragma once

#include "core/solver/factor_view.h"
#include "core/solver/kernels/solve_loops.h"

namespace ozr::solver {

// y -= A x, or with A^T. Only the latter may be conjugated.
template <class T>
void subtract_block(const SolveBlock<T>& a, bool transposed, const Columns<T>& x, const Columns<T>& y);
// x := triangle^-1 x
template <class T>
void solve_block(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x);
// x := triangle x. Real types only.
template <class T>
void multiply_block(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x);

// A rectangle below a diagonal block. Its rows are those at some places of a list, its columns follow each other.
template <class I, class T>
struct Piece {
  SolveBlock<T> a;
  const RowList<I>& list;
  Range places;
  int64_t first_column;
  int64_t panel_width;

  void gather(const T* x, T* values) const {
    list.for_each_row(places, [&](int64_t row) { *values++ = x[row]; });
  }
  void add(const T* values, const RowTargets<T>& to, int64_t column) const {
    const int64_t split = std::clamp(to.split, places.first, places.end());
    const auto add_to = [&](Range part, const Columns<T>& target) {
      T* const x = target.x + column * target.ld;
      list.for_each_row(part, [&](int64_t row) { x[row] += *values++; });
    };
    add_to({places.first, split - places.first}, to.near);
    if (split < places.end()) add_to({split, places.end() - split}, to.far);
  }
};

// to(rows) -= A x(columns). `to` may be x; `work` has solve_work_size() values.
template <class I, class T>
void subtract_from_rows(const Piece<I, T>& piece, T* work, const Columns<T>& x,
                        const std::type_identity_t<RowTargets<T>>& to);
// to(columns) -= A^T x(rows)
template <class I, class T>
void subtract_from_columns(const Piece<I, T>& piece, T* work, const Columns<T>& x, const Columns<T>& to);

}  // namespace ozr::solver
