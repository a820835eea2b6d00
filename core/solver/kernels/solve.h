// The arithmetic of a solve, for one thread and one factored panel, any operator and any number of right sides:
//
//   supernodes ascending: forward;   in any order: diagonal;   descending: backward.
//
// Between forward and backward a panel's own rows stay in the order of its pivots. Each sweep is also offered in its
// two halves, for schedules that cut what lies below the diagonal block. None of them fails or waits for another
// thread.
#pragma once

#include <algorithm>
#include <type_traits>

#include "common/builds.h"
#include "core/solver/factor_view.h"

namespace ozr::solver {

// Right sides by columns, in the factor's order.
template <class T>
struct Columns {
  T* x = nullptr;
  int64_t count = 1;
  int64_t ld = 0;
  // If these are a thread's share: the right sides of the whole solve. They choose the kernels, and no kernel's sums
  // for a column depend on its neighbours; so a solution has the same bits in every share.
  int64_t shared_count = 0;

  Columns part(Range columns) const {
    return {x + columns.first * ld, columns.count, ld, std::max(count, shared_count)};
  }
};

// So many right sides go through a panel at once.
inline constexpr int64_t columns_at_once = 64;

// One thread's way through a factor.
template <class T>
struct Sweep {
  Method method;
  Op op = Op::plain;
  T* work = nullptr;  // solve_work_size() values
};
// A whole number of cache lines, so that threads can cut one array.
template <class T>
OZR_API int64_t solve_work_size(int64_t tallest, int64_t columns);

// Where sums for the rows of a list go: those from place `split` on to other columns, `far`.
template <class T>
struct RowTargets {
  Columns<T> near;
  int64_t split = INT64_MAX;
  Columns<T> far{};

  RowTargets(const Columns<T>& all) : near(all) {}
  RowTargets(const Columns<T>& near, int64_t split, const Columns<T>& far) : near(near), split(split), far(far) {}
};

// Interchanges the panel's own rows and solves with the first triangle of the diagonal block.
template <class I, class T>
OZR_API void forward_block(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x);
// Subtracts from the rows of `to` at these places of the list what the panel's own rows of x owe them. `to` may be x.
template <class I, class T>
OZR_API void forward_rows(const Sweep<T>& sweep, const Panel<I, T>& panel, Range places, const Columns<T>& x,
                          const std::type_identity_t<RowTargets<T>>& to);

// Solves with D, where there is one.
template <class I, class T>
OZR_API void diagonal(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x);

// Subtracts from the panel's own rows of `to` what the rows of x at these places owe them. `to` may be x.
template <class I, class T>
OZR_API void backward_rows(const Sweep<T>& sweep, const Panel<I, T>& panel, Range places, const Columns<T>& x,
                           const Columns<T>& to);
// The same from all rows below, but only for the own rows of x with these numbers in the panel.
template <class I, class T>
OZR_API void backward_columns(const Sweep<T>& sweep, const Panel<I, T>& panel, Range columns, const Columns<T>& x);
// Solves with the second triangle and undoes the interchanges.
template <class I, class T>
OZR_API void backward_block(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x);

// Both halves, which is far faster on thin panels, and may round in another way there.
template <class I, class T>
OZR_API void forward(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x,
                     const std::type_identity_t<RowTargets<T>>& to);
template <class I, class T>
OZR_API void backward(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x);

// Stages that run in calls of their own take and leave the rows of a factor with D in natural order. Call this before
// and after `diagonal`, whether that runs or not: it interchanges the panel's own rows if only the later stage runs,
// and undoes that if only the earlier one does.
template <class I, class T>
OZR_API void between_stages(const Sweep<T>& sweep, const Panel<I, T>& panel, bool earlier_runs, bool later_runs,
                            const Columns<T>& x);

}  // namespace ozr::solver
