// The arithmetic of a factorization, for one thread and one target panel. Every engine is a schedule of these:
//
//   load(...);  map_rows(target.list, work.index_map);
//   for each entry of the target's update list, once its source is factored:  update(...);
//   factor_panel(...);
//
// None of them allocates, locks or waits.
#pragma once

#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/solver/factor_view.h"

namespace ozr::solver {

// One thread's work space. It needs no clearing.
template <class T>
struct FactorWork {
  int64_t* index_map = nullptr;  // one for each block of the matrix
  T* values = nullptr;           // factor_work_size() of them
};
template <class T>
OZR_API int64_t factor_work_size(Method method, int64_t widest, int64_t tallest);

// The fields of SolverData of the same names.
template <class I>
struct ValueMap {
  int64_t block_count = 0;
  const I* map_column_start = nullptr;
  const int64_t* map_factor_pos = nullptr;
  const I* map_input_pos = nullptr;
  const I* u_map_column_start = nullptr;
  const int64_t* u_map_factor_pos = nullptr;
};

// Clears the panel of supernode k and puts the scalar entries of the matrix in.
template <class I, class T>
OZR_API void load(Method method, const Layout<I>& layout, int64_t k, const ValueMap<I>& map, const T* values,
                  const Panel<I, T>& target);

// For each block of the list, the scalar rows above it in the panel.
template <class I>
OZR_API void map_rows(const RowList<I>& list, int64_t* index_map);

// Subtracts what the factored source owes to the target: L D L^*, or L U on both sides of the diagonal. The last
// `tail` blocks of the source's list begin with its first one in the target's columns.
template <class I, class T>
OZR_API void update(Method method, const Panel<I, T>& source, int64_t tail, const Panel<I, T>& target,
                    const FactorWork<T>& work);

// The size that a replaced pivot gets beside the largest entry of B.
template <class T>
inline const real_t<T> replacement = std::sqrt(std::numeric_limits<real_t<T>>::epsilon());

template <class T>
struct Pivoting {
  // Smaller pivots are replaced by this and keep their sign, but for Cholesky. It is `replacement` times the largest
  // entry of B, which is how the kernels know that to find the growth.
  real_t<T> tolerance = 0;
  bool rows_only = false;  // LU exchanges no columns; `column_pivots` may be null then
  // With this only those below it are replaced. They may be nothing but rounding, and then a larger one keeps x from
  // growing along the null space.
  real_t<T> lost = 0;

  real_t<T> least() const { return lost > 0 ? lost : tolerance; }
};

// Factors the diagonal block and completes the panel. Gives 0, or the column of the panel, from 1, at which a Cholesky
// factorization met a pivot that is not positive.
template <class I, class T>
OZR_API int64_t factor_panel(Method method, const Pivoting<T>& pivoting, const Panel<I, T>& panel,
                             const FactorWork<T>& work, PivotCounts& counts);

}  // namespace ozr::solver
