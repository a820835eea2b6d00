// The steps of a solve on one panel. Kind and operator only choose which values a sweep reads, and how.
#include "core/solver/kernels/solve.h"

#include <algorithm>

#include "core/solver/kernels/solve_pieces.h"
#include "core/solver/kernels/solve_thin.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Whether the operator asks for the conjugate of the whole factor.
template <class T>
bool conjugates(const Sweep<T>& sweep) {
  // A Hermitian A = L D L^* has the conjugate of A as its transpose, so there the plain transpose
  // conjugates the factor and the conjugate transpose is A itself. For the other kinds it is the
  // conjugate transpose that conjugates.
  return is_complex<T> &&
         sweep.op == (sweep.method.hermitian && !sweep.method.has_u() ? Op::transposed : Op::conjugate_transposed);
}

enum Direction : bool { forwards, backwards };

// Picks the triangle, the rows below and the interchanges of a sweep. For LU, plain A goes
// forwards through L and backwards through U; A^T = U^T L^T goes forwards through U^T and
// backwards through L^T. Without U both directions read L, backwards transposed.
template <class I, class T>
Side<I, T> side_of(const Sweep<T>& sweep, const Panel<I, T>& panel, Direction direction) {
  const Method method = sweep.method;
  const int64_t w = panel.width, m = panel.below();
  // Going backwards through a Hermitian factor needs L^*, which is one more conjugation. If the
  // operator conjugates the whole factor too, the two cancel.
  const bool conjugated = conjugates(sweep) != (direction == backwards && method.hermitian && !method.has_u());
  const SolveBlock<T> block{panel.l, w, w, panel.height, conjugated};
  if (method.has_u() && (direction == backwards) == (sweep.op == Op::plain))
    return {block,
            {.lower = false, .transposed = direction == forwards},
            {panel.u, m, w, m, conjugated},
            panel.column_pivots};
  const bool pivoted = method.kind != Kind::cholesky;
  return {block,
          {.transposed = direction == backwards, .unit = pivoted},
          {panel.l + w, m, w, panel.height, conjugated},
          pivoted ? panel.pivots : nullptr};
}

// Null pivots, as for Cholesky or an LU without column interchanges, leave x as it is.
template <class I, class T>
void interchange(const I* pivots, int64_t width, const Columns<T>& own) {
  for (int64_t c = 0; pivots && c < own.count; ++c) solver::interchange(pivots, width, own.x + c * own.ld);
}

template <class I, class T>
void undo_interchange(const I* pivots, int64_t width, const Columns<T>& own) {
  for (int64_t c = 0; pivots && c < own.count; ++c) solver::undo_interchange(pivots, width, own.x + c * own.ld);
}

template <class I, class T>
void solve_own_rows(const Side<I, T>& side, const Panel<I, T>& panel, const Columns<T>& x) {
  const Columns<T> own = from_row(x, panel.first);
  const SolveTriangle shape = side.shape;
  // A panel that carries the inverse of its triangle is multiplied instead of solved. Complex
  // panels are always solved.
  if constexpr (!is_complex<T>)
    if (const int64_t w = panel.width; panel.inverse) return multiply_block<T>({panel.inverse, w, w, w}, shape, own);
  solve_block(side.block, shape, own);
}

template <class I, class T>
Piece<I, T> piece_of(const Sweep<T>& sweep, const Panel<I, T>& panel, Direction direction, Range places,
                     Range columns) {
  const RowList<I>& list = panel.list;
  // Places count blocks of the list, while the part needs scalar rows counted from below the
  // diagonal block. With width 8 and height 20, all places below give top 8 and bottom 20, hence
  // rows 0 to 11 of the part.
  const int64_t top = places.first == list.own ? panel.width : list.offset(places.first);
  const int64_t bottom = places.end() == list.count ? panel.height : list.offset(places.end());
  return {side_of(sweep, panel, direction).below.part({top - panel.width, bottom - top}, columns), list, places,
          panel.first + columns.first, panel.width};
}

// The processor doesn't foresee a sweep that reads small panels upwards but takes them downwards. Each panel asks for
// as many bytes as it has, at this distance before it; that the address may belong to nothing does no harm.
template <class V>
void prefetch_before(const V* first, int64_t count, int64_t distance) {
  // The address is computed as an integer because a pointer that far outside its array would be
  // undefined. Steps of 64 bytes touch each cache line once: 20 doubles are 160 bytes, asked for
  // at offsets 159, 95 and 31.
  const uintptr_t from = reinterpret_cast<uintptr_t>(first) - distance;
  for (int64_t byte = std::min<int64_t>(count * sizeof(V), distance); byte > 0; byte -= 64)
    __builtin_prefetch(reinterpret_cast<const void*>(from + byte - 1), 0, 2);
}
template <class I, class T>
void prefetch_earlier(const Side<I, T>& side, const Panel<I, T>& panel) {
  prefetch_before(panel.list.entries, panel.list.count, 1024);
  prefetch_before(panel.l, panel.height * panel.width, 8192);
  if (!side.shape.lower) prefetch_before(panel.u, panel.below() * panel.width, 8192);
}

// Each row is divided by its entry off the diagonal first, which keeps the determinant from overflowing.
template <class T>
void solve_pair(const SolveBlock<T>& d, bool hermitian, const Columns<T>& pair) {
  // The off-diagonal entry is stored above the diagonal, but its value is that of the lower one;
  // the upper is its conjugate if D is Hermitian. For D = [1 2; 2 1] and b = (5, 4), `first` and
  // `second` are 0.5, the determinant is -0.75, b0 is 2.5 and b1 is 2, which gives x = (1, 2).
  const T lower = d(0, 1), upper = hermitian ? conjugate(lower) : lower;
  const T first = d(0, 0) / upper, second = d(1, 1) / lower, determinant = first * second - T(1);
  for (int64_t c = 0; c < pair.count; ++c) {
    T* const x = pair.x + c * pair.ld;
    const T b0 = x[0] / upper, b1 = x[1] / lower;
    x[0] = (second * b0 - b1) / determinant;
    x[1] = (first * b1 - b0) / determinant;
  }
}

}  // namespace

template <class I, class T>
void forward_block(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x) {
  const Side<I, T> side = side_of(sweep, panel, forwards);
  // The interchanges come before the solve, since the triangle belongs to the rows in pivoted
  // order. backward_block() does the reverse and undoes them last.
  interchange(side.pivots, panel.width, from_row(x, panel.first));
  solve_own_rows(side, panel, x);
}

template <class I, class T>
void forward_rows(const Sweep<T>& sweep, const Panel<I, T>& panel, Range places, const Columns<T>& x,
                  const std::type_identity_t<RowTargets<T>>& to) {
  subtract_from_rows(piece_of(sweep, panel, forwards, places, {0, panel.width}), sweep.work, x, to);
}

template <class I, class T>
void diagonal(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x) {
  if (!sweep.method.has_d()) return;
  const SolveBlock<T> d{panel.l, panel.width, panel.width, panel.height, conjugates(sweep)};
  const bool pairs = sweep.method.kind == Kind::bunch_kaufman;
  for (int64_t j = 0; j < panel.width; ++j) {
    const Columns<T> row = from_row(x, panel.first + j);
    // A negative pivot starts a pair, and the extra step of j skips its partner. The rows of x
    // must be in pivoted order here, as forward_block() leaves them.
    if (pairs && panel.pivots[j] < 0) {
      solve_pair(d.part({j, 2}, {j, 2}), sweep.method.hermitian, row);
      ++j;
    } else {
      for (int64_t c = 0; c < x.count; ++c) row.x[c * x.ld] /= d(j, j);
    }
  }
}

template <class I, class T>
void backward_rows(const Sweep<T>& sweep, const Panel<I, T>& panel, Range places, const Columns<T>& x,
                   const Columns<T>& to) {
  subtract_from_columns(piece_of(sweep, panel, backwards, places, {0, panel.width}), sweep.work, x, to);
}

// Calls with disjoint `columns` change disjoint rows of x and only read those below, so a wide
// panel can be cut this way.
template <class I, class T>
void backward_columns(const Sweep<T>& sweep, const Panel<I, T>& panel, Range columns, const Columns<T>& x) {
  subtract_from_columns(piece_of(sweep, panel, backwards, panel.list.below(), columns), sweep.work, x, x);
}

template <class I, class T>
void backward_block(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x) {
  const Side<I, T> side = side_of(sweep, panel, backwards);
  prefetch_earlier(side, panel);
  solve_own_rows(side, panel, x);
  undo_interchange(side.pivots, panel.width, from_row(x, panel.first));
}

// The thin kernels take the list's entries after the first `width` as row numbers, which holds
// only for scalar lists.
template <class I, class T>
bool is_thin(const Panel<I, T>& panel) {
  return is_thin<T>(panel.width, panel.below()) && panel.list.scalar() && !panel.inverse;
}

template <class I, class T>
void forward(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x,
             const std::type_identity_t<RowTargets<T>>& to) {
  // A thin kernel may decline by giving false. The general way then starts from the beginning, so
  // it relies on x and `to` being unchanged.
  if (is_thin(panel) &&
      forward_thin(side_of(sweep, panel, forwards), panel.first, panel.list.entries + panel.width, x, to))
    return;
  forward_block(sweep, panel, x);
  forward_rows(sweep, panel, panel.list.below(), x, to);
}

template <class I, class T>
void backward(const Sweep<T>& sweep, const Panel<I, T>& panel, const Columns<T>& x) {
  if (is_thin(panel)) {
    const Side<I, T> side = side_of(sweep, panel, backwards);
    prefetch_earlier(side, panel);
    if (backward_thin(side, panel.first, panel.list.entries + panel.width, x)) return;
  }
  // The rows below must be final before this, hence the descending order of supernodes. Their
  // share has to be subtracted before the panel's own triangle is solved.
  backward_rows(sweep, panel, panel.list.below(), x, x);
  backward_block(sweep, panel, x);
}

template <class I, class T>
void between_stages(const Sweep<T>& sweep, const Panel<I, T>& panel, bool earlier_runs, bool later_runs,
                    const Columns<T>& x) {
  // If forward and diagonal run in one call and backward in the next, the first call undoes the
  // interchanges after the diagonal, and the second makes them again at the same point. Where both
  // neighbours run, or neither, nothing is to be done.
  if (!sweep.method.has_d() || earlier_runs == later_runs) return;
  if (later_runs) interchange(panel.pivots, panel.width, from_row(x, panel.first));
  else undo_interchange(panel.pivots, panel.width, from_row(x, panel.first));
}

// clang-format off
#define KERNEL(name, I, T, ...) template void name(const Sweep<T>&, const Panel<I, T>&, __VA_ARGS__ const Columns<T>&);
#define KERNEL_TO_ROWS(I, T) \
  template void forward(const Sweep<T>&, const Panel<I, T>&, const Columns<T>&, const RowTargets<T>&); \
  template void forward_rows(const Sweep<T>&, const Panel<I, T>&, Range, const Columns<T>&, const RowTargets<T>&);
// Extra parameter types end in a comma, because KERNEL puts them straight before its last
// parameter.
#define INSTANTIATE(I, T) \
  KERNEL_TO_ROWS(I, T) \
  KERNEL(forward_block, I, T) KERNEL(diagonal, I, T) KERNEL(backward, I, T) \
  KERNEL(backward_block, I, T) KERNEL(between_stages, I, T, bool, bool,) KERNEL(backward_columns, I, T, Range,) \
  KERNEL(backward_rows, I, T, Range, const Columns<T>&,)
OZR_FOR_SOLVER_TYPES(INSTANTIATE)
// clang-format on

}  // namespace ozr::solver
