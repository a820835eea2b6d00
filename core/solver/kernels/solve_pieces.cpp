/*
 * Each routine here picks plain loops or a matrix multiply from the width of the panel and the
 * number of right sides, as worth_product judges, and each multiply goes through add_product.
 * Triangles are worked on in place: for_diagonal_blocks cuts them up, the loops handle the
 * diagonal blocks, and products carry values between a block and the rows beside it. Rectangles
 * with scattered rows go through `work`, a dense copy of these rows for one batch of right sides
 * at a time, so that both roads see plain columns. That space must be as large as solve_work_size
 * says.
 */
#include "core/solver/kernels/solve_pieces.h"

#include <algorithm>

#include "core/blas/engine/products.h"
#include "core/blas/small_multiply.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// With few right sides, packing a panel for the matrix multiply costs more than it gains; with few columns, so does the
// call.
template <class T>
bool worth_product(int64_t width, const Columns<T>& x) {
  // A view with few columns but a larger shared_count decides as the larger count would: 4 real
  // columns with a shared_count of 32 still take the product from width 16 on.
  const int64_t count = std::max(x.count, x.shared_count);
  return is_complex<T> ? count >= 4 && width >= 8 : count >= 16 && width >= 16;
}

// y := beta y + alpha op(A) x. Both roads form each element by itself, so its bits don't depend on the others; and
// which road it is doesn't depend on how threads share the rows or columns of a panel. The BLAS promise neither.
template <class T>
void add_product(T alpha, const SolveBlock<T>& a, bool transposed, const Columns<T>& x, T beta, const Columns<T>& y) {
  const int64_t depth = transposed ? a.rows : a.columns, rows = transposed ? a.columns : a.rows;
  // This leaves y unscaled even if beta is 0. in_batches returns on the same empty shapes, so no
  // unset work is read after it.
  if (rows <= 0 || depth <= 0) return;
  // A conjugated panel that isn't transposed can't take this road, as "N" has no conjugated form.
  // The size is that of ld, not rows, so a part of the rows decides as the whole panel: 32 columns
  // of doubles with ld 1000 span 256000 bytes and fit in 262144, with ld 1100 they don't.
  const bool small = transposed
                         ? depth <= 96
                         : !a.conjugated && depth <= core::most_in_order && a.ld * depth * sizeof(T) <= (256 << 10);
  if (small)
    return core::multiply_in_order(blas::GemmArguments<T>{!transposed    ? "N"
                                                          : a.conjugated ? "C"
                                                                         : "T",
                                                          "N", rows, x.count, depth, alpha, a.values, a.ld, x.x, x.ld,
                                                          beta, y.x, y.ld});
  // For a transposed panel the strides 1 and ld change places, so nothing is copied to transpose
  // it.
  const core::General<T> lines{{a.values, transposed ? a.ld : 1, transposed ? 1 : a.ld, a.conjugated}, true};
  core::multiply(rows, x.count, depth, alpha, lines, core::General<T>{{x.x, x.ld, 1, false}, false}, beta,
                 core::Target<T>{y.x, y.ld});
}

// visit(x, to, work) for as many of their columns at a time as the work space holds.
template <class T, class Visit>
void in_batches(const SolveBlock<T>& a, T* work, const Columns<T>& x, Visit visit) {
  if (a.rows <= 0 || a.columns <= 0) return;
  for (int64_t first = 0; first < x.count; first += columns_at_once) {
    const Range batch{first, std::min(columns_at_once, x.count - first)};
    // Columns of `work` lie a.rows apart without gaps, and each batch overwrites those of the
    // last.
    visit(batch, x.part(batch), Columns<T>{work, batch.count, a.rows});
  }
}

// visit(own, rest) for blocks along the diagonal of a triangle, with what the triangle has beside each.
template <class Visit>
void for_diagonal_blocks(int64_t n, bool lower, bool ascending, Visit visit) {
  constexpr int64_t most = 32;
  for (int64_t done = 0; done < n; done += most) {
    const int64_t width = std::min(most, n - done);
    // With n = 70, ascending blocks begin at 0, 32 and 64, the last 6 wide. Descending ones begin
    // at 38, 6 and 0, so the narrow block is again the last.
    const Range own{ascending ? done : n - done - width, width};
    // The rows stored in the block's own columns: below it in a lower triangle, above it in an
    // upper one. At the end of the triangle they are empty, and add_product returns at once.
    visit(own, lower ? Range{own.end(), n - own.end()} : Range{0, own.first});
  }
}
template <class T>
bool worth_blocks(int64_t width, const Columns<T>& x) {
  // A narrower triangle would be a single diagonal block with nothing beside it.
  return width >= 32 && worth_product(width, x);
}

}  // namespace

// The width is a.columns in both directions, so a panel takes the same road whether it is
// transposed or not.
template <class T>
void subtract_block(const SolveBlock<T>& a, bool transposed, const Columns<T>& x, const Columns<T>& y) {
  if (worth_product(a.columns, x)) add_product(T(-1), a, transposed, x, T(1), y);
  else if (transposed) subtract_transposed_product(a, x, y);
  else subtract_product(a, x, y);
}

template <class T>
void solve_block(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x) {
  if (!worth_blocks(a.rows, x)) return solve_triangle(a, shape, x);
  const auto subtract = [&](const SolveBlock<T>& part, Range from, Range to) {
    add_product(T(-1), part, shape.transposed, from_row(x, from.first), T(1), from_row(x, to.first));
  };
  // Unknowns are found from the top for a lower triangle and for a transposed upper one, else from
  // the bottom.
  for_diagonal_blocks(a.rows, shape.lower, shape.lower != shape.transposed, [&](Range own, Range rest) {
    // Transposed, `rest` is solved already, and its share must leave the block before the block is
    // solved.
    if (shape.transposed) subtract(a.part(rest, own), rest, own);
    solve_triangle(a.part(own, own), shape, from_row(x, own.first));
    // Otherwise the block is solved first and then removed from rows still to come: in a lower
    // triangle of 70, rows 0 to 31 are solved and then subtracted from rows 32 to 69.
    if (!shape.transposed) subtract(a.part(rest, own), own, rest);
  });
}

template <class T>
void multiply_block(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x) {
  if (!worth_blocks(a.rows, x)) return multiply_triangle(a, shape, x);
  const auto add = [&](const SolveBlock<T>& part, Range from, Range to) {
    add_product(T(1), part, shape.transposed, from_row(x, from.first), T(1), from_row(x, to.first));
  };
  // Each block is multiplied while what it needs is still unchanged.
  for_diagonal_blocks(a.rows, shape.lower, shape.lower == shape.transposed, [&](Range own, Range rest) {
    // The blocks run opposite to solve_block. Here `rest` has had its own triangle applied, and
    // needs the block's old values before the next line overwrites them.
    if (!shape.transposed) add(a.part(rest, own), own, rest);
    multiply_triangle(a.part(own, own), shape, from_row(x, own.first));
    // Added any earlier, the share of `rest` would be multiplied by the block's triangle as well.
    if (shape.transposed) add(a.part(rest, own), rest, own);
  });
}

// The product -A x is formed in `work` and then added row by row to the targets. type_identity
// keeps `to` out of the deduction of T, so an argument that converts to RowTargets will do.
template <class I, class T>
void subtract_from_rows(const Piece<I, T>& piece, T* work, const Columns<T>& all_x,
                        const std::type_identity_t<RowTargets<T>>& to) {
  const SolveBlock<T>& a = piece.a;
  in_batches(a, work, all_x, [&](Range batch, const Columns<T>& x, const Columns<T>& below) {
    const Columns<T> own = from_row(x, piece.first_column);
    if (worth_product(piece.panel_width, x)) {
      add_product(T(-1), a, false, own, T(0), below);
    } else {
      // subtract_product accumulates, so values left from an earlier batch would end up in the
      // result. The product above overwrites them with beta = 0.
      std::fill_n(work, a.rows * x.count, T(0));
      subtract_product(a, own, below);
    }
    // `to` isn't cut into batches, so its column is counted from the first of all.
    for (int64_t c = 0; c < x.count; ++c) piece.add(work + c * a.rows, to, batch.first + c);
  });
}

template <class I, class T>
void subtract_from_columns(const Piece<I, T>& piece, T* work, const Columns<T>& all_x, const Columns<T>& to) {
  const SolveBlock<T>& a = piece.a;
  in_batches(a, work, all_x, [&](Range batch, const Columns<T>& x, const Columns<T>& below) {
    const Columns<T> own = from_row(to.part(batch), piece.first_column);
    // Here x is the batch already, so c needs no offset.
    for (int64_t c = 0; c < x.count; ++c) piece.gather(x.x + c * x.ld, work + c * a.rows);
    if (worth_product(piece.panel_width, x)) add_product(T(-1), a, true, below, T(1), own);
    else subtract_transposed_product(a, below, own);
  });
}

template <class T>
int64_t solve_work_size(int64_t tallest, int64_t columns) {
  // Counts values in 128 bytes, 16 for double. The size is rounded down to such groups and one is
  // added, so it exceeds the need: 100 rows and one column give 112, and so do 96.
  constexpr int64_t line = 128 / sizeof(T);
  return (tallest * std::min(columns, columns_at_once) / line + 1) * line;
}

#define INSTANTIATE_SIZE(p, T)                                                                    \
  template int64_t solve_work_size<T>(int64_t, int64_t);                                          \
  template void subtract_block(const SolveBlock<T>&, bool, const Columns<T>&, const Columns<T>&); \
  template void solve_block(const SolveBlock<T>&, SolveTriangle, const Columns<T>&);
OZR_FOR_ELEMENTS(INSTANTIATE_SIZE)
template void multiply_block(const SolveBlock<float>&, SolveTriangle, const Columns<float>&);
template void multiply_block(const SolveBlock<double>&, SolveTriangle, const Columns<double>&);
#define INSTANTIATE(I, T)                                                                            \
  template void subtract_from_rows(const Piece<I, T>&, T*, const Columns<T>&, const RowTargets<T>&); \
  template void subtract_from_columns(const Piece<I, T>&, T*, const Columns<T>&, const Columns<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
