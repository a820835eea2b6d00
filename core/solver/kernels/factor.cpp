// The factor kernels: from panels and their lists to dense blocks.
#include "core/solver/kernels/factor.h"

#include <algorithm>
#include <cstdlib>

#include "core/solver/kernels/diagonal_block.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Writes where the scalar rows of the last blocks of a list lie in the target, and gives their number.
template <class I>
int64_t find_places(const RowList<I>& list, int64_t tail, const int64_t* index_map, int32_t* places) {
  // The last `tail` blocks are the source's rows from the target's first column on. `index_map`
  // must already hold map_rows() of the target's list, and each of these blocks must be in that
  // list: for others it holds whatever an earlier target left.
  const int64_t first = list.count - tail;
  if (list.scalar()) {
    for (int64_t i = 0; i < tail; ++i) places[i] = index_map[list.block(first + i)];
    return tail;
  }
  int64_t count = 0;
  // The scalar rows of a block lie together in the target, so one lookup serves them all: a block
  // of 3 rows that starts at row 6 gives 6, 7, 8.
  for (int64_t p = first; p < list.count; ++p)
    for (int64_t i = 0, top = index_map[list.block(p)], size = list.rows(p).count; i < size; ++i)
      places[count++] = top + i;
  return count;
}

// Lays D out as two arrays for the product. A negative pivot marks both columns of a 2 x 2 pivot,
// so `second` keeps the partner from being taken for the start of another pair. The off-diagonal
// entry is read from above the diagonal, at (j, j + 1). The product keeps pointers into the
// scratch, which has to outlive it.
template <class I, class T>
void add_pivots(const Panel<I, T>& source, Product<T>& product, Scratch& scratch) {
  const Block<T> l{source.l, source.height};
  T* const diagonal = scratch.take<T>(2 * source.width);
  T* const subdiagonal = diagonal + source.width;
  bool second = false;  // column of a 2 x 2 pivot
  for (int64_t j = 0; j < source.width; ++j) {
    const bool first = !second && source.pivots[j] < 0;
    diagonal[j] = l(j, j);
    subdiagonal[j] = first ? l(j, j + 1) : T(0);
    second = first;
  }
  product.diagonal = diagonal;
  product.subdiagonal = subdiagonal;
}

// Repeats on the columns below the diagonal block what its factorization did there, in the same
// ascending order, as each swap acts on the result of those before. Pivots count from 1. Of a 2 x
// 2 pivot only the second column moves: with pivots -1, -3, 3 columns 1 and 2 (from 0) are swapped
// and nothing else.
template <class T>
void interchange_columns(int64_t rows, int64_t columns, Block<T> x, const int32_t* pivots) {
  for (int64_t j = 0; j < columns; ++j) {
    if (pivots[j] < 0) ++j;
    if (const int64_t other = std::abs(pivots[j]) - 1; other != j)
      std::swap_ranges(x.column(j), x.column(j) + rows, x.column(other));
  }
}

// Of D or U on the diagonal block.
template <class T>
OZR_HOT double largest_of_d(Method method, int64_t width, Block<T> a) {
  SizeBits<T> largest = 0;
  for (int64_t j = 0; j < width; ++j) {
    // With U, column j has the j + 1 entries from row 0 to the diagonal. Otherwise only the
    // diagonal entry is looked at, since L lies below it.
    const int64_t first = method.has_u() ? 0 : j;
    largest = std::max(largest, largest_part<T>(j + 1 - first, 1, a.from(first, j)));
  }
  return size_of_bits<T>(largest);
}

}  // namespace

// An update and a panel's factorization each start the scratch anew, so the larger need is enough.
// With `widest` 100 and `tallest` 1000 the update asks for 1200 and the panel for 3500, and 3500
// counts.
template <class T>
int64_t factor_work_size(Method, int64_t widest, int64_t tallest) {
  // An index takes no more room than an element.
  const int64_t for_update = tallest + 2 * widest, for_panel = (3 + columns_a_step) * widest;
  return dense_scratch_size<T>(widest) + std::max(for_update, for_panel) + 4 * Scratch::alignment;
}

template <class I, class T>
void load(Method method, const Layout<I>& layout, int64_t k, const ValueMap<I>& map, const T* values,
          const Panel<I, T>& target) {
  const int64_t first = layout.first_block(k), end = layout.first_block(k + 1);
  // Places that no matrix entry maps to must be zero too, because updates subtract from them.
  std::fill_n(target.l, target.height * target.width, T(0));
  const int64_t l_origin = layout.l_start(k) + 1;
  for (int64_t e = map.map_column_start[first] - 1; e < map.map_column_start[end] - 1; ++e) {
    const int64_t position = map.map_factor_pos[e];
    const T value = values[map.map_input_pos[e] - 1];
    // Positions count from 1 through the whole factor, so their sign is free to mark entries whose
    // conjugate is stored in a Hermitian matrix. With an l_start of 200, position -205 goes to
    // offset 4 of the panel.
    target.l[std::abs(position) - l_origin] = conjugate_if(method.hermitian && position < 0, value);
  }
  if (!method.has_u()) return;
  std::fill_n(target.u, target.below() * target.width, T(0));
  const int64_t u_origin = layout.u_start(k) + 1;
  // The input positions for U follow those for L in the same array. If L has 50 entries, the last
  // column start is 51 and U begins 50 further on.
  const I* const input_pos = map.map_input_pos + (map.map_column_start[map.block_count] - 1);
  for (int64_t e = map.u_map_column_start[first] - 1; e < map.u_map_column_start[end] - 1; ++e)
    target.u[map.u_map_factor_pos[e] - u_origin] = values[input_pos[e] - 1];
}

// Blocks that are not in the list keep their old values, which is why the map needs no clearing
// between targets. With blocks of varying size the rows are summed up: sizes 2, 3, 1 give 0, 2, 5.
template <class I>
void map_rows(const RowList<I>& list, int64_t* index_map) {
  if (!list.block_first) {
    for (int64_t p = 0; p < list.count; ++p) index_map[list.block(p)] = p * list.block_size;
    return;
  }
  for (int64_t p = 0, above = 0; p < list.count; above += list.rows(p++).count) index_map[list.block(p)] = above;
}

template <class I, class T>
void update(Method method, const Panel<I, T>& source, int64_t tail, const Panel<I, T>& target,
            const FactorWork<T>& work) {
  Scratch scratch(work.values);
  int32_t* const places = scratch.take<int32_t>(target.height);
  const int64_t rows = find_places(source.list, tail, work.index_map, places);
  // Counting from the front relies on ascending places. With places 2, 5, 9 and a target of width
  // 8, `inner` is 2: two rows are also columns of the target, and the third lies below its
  // diagonal block.
  int64_t inner = 0;  // rows that are columns of the target
  while (inner < rows && places[inner] < target.width) ++inner;

  const Block<T> l{source.l + (source.height - rows), source.height}, target_l{target.l, target.height};
  if (!method.has_u()) {
    Product<T> product{rows, inner, source.width, l, l, method.hermitian};
    if (method.has_d()) add_pivots(source, product, scratch);
    return subtract_product(product, {target_l, places, places, true}, scratch);
  }
  // U is stored transposed and without the diagonal block, so its rows are counted from below()
  // and not from the height.
  const Block<T> u{source.u + (source.below() - rows), source.below()}, target_u{target.u, target.below()};
  subtract_product<T>({rows, inner, source.width, l, u}, {target_l, places, places, false}, scratch);
  // The target's U begins below its diagonal block, so its row places lose the width. The first
  // `inner` places stay as they are, since they still serve as column numbers.
  for (int64_t i = inner; i < rows; ++i) places[i] -= target.width;
  subtract_product<T>({rows - inner, inner, source.width, u.from(inner, 0), l},
                      {target_u, places + inner, places, false}, scratch);
}

template <class I, class T>
int64_t factor_panel(Method method, const Pivoting<T>& pivoting, const Panel<I, T>& panel, const FactorWork<T>& work,
                     PivotCounts& counts) {
  const int64_t width = panel.width, rows = panel.below();
  Scratch scratch(work.values);
  // Pivots go to scratch first, because Cholesky leaves the panel's own arrays alone and its
  // column pivots may be null.
  int32_t* const pivots = scratch.take<int32_t>(2 * width);
  const DiagonalBlock<T> block{width, {panel.l, panel.height}, pivots, pivots + width};
  const Block<T> l = block.a.from(width, 0), u{panel.u, rows};
  const UpperTriangle<T> l11{.order = width,
                             .block = block.a,
                             .mirrored = true,
                             .conjugated = method.hermitian,
                             .unit = method.kind != Kind::cholesky};

  const double largest_of_b = pivoting.tolerance / replacement<T>;
  double of_l, of_d = 0;  // or of U
  if (method.kind == Kind::cholesky) {
    if (const int64_t failed = factor_definite(block, scratch)) return failed;
    counts.positive += width;
    of_l = solve_from_right(rows, l, l11, scratch);
    // The entries of a Cholesky factor grow like the root of those of B, so the square is
    // compared: a largest part of 3 with a largest entry of 9 in B gives 1.
    of_l *= of_l / largest_of_b;
  } else if (method.has_d()) {
    factor_indefinite(method, pivoting, block, scratch, counts);
    interchange_columns(rows, width, l, block.pivots);
    // This leaves L D in the rows. Their size is therefore taken only once D is divided out.
    solve_from_right(rows, l, l11, scratch, false);
    of_l = divide_by_pivots(method.hermitian, block, rows, l);
  } else {
    factor_general(pivoting, block, scratch, counts);
    interchange_columns(rows, width, l, block.column_pivots);
    of_l = solve_from_right<T>(
        rows, l, {.order = width, .block = block.a, .mirrored = false, .conjugated = false, .unit = false}, scratch);
    // As U is stored transposed, the row interchanges of the block become column interchanges
    // here, and L11 is solved from the right.
    interchange_columns(rows, width, u, block.pivots);
    of_d = solve_from_right(rows, u, l11, scratch);
    if (panel.column_pivots) std::copy_n(block.column_pivots, width, panel.column_pivots);
  }
  if (method.kind != Kind::cholesky) {
    std::copy_n(block.pivots, width, panel.pivots);
    of_d = std::max(of_d, largest_of_d(method, width, block.a));
  }
  counts.growth = std::max({counts.growth, of_l, of_d / largest_of_b});
  return 0;
}

// clang-format off
#define INSTANTIATE(I, T) \
  template void load(Method, const Layout<I>&, int64_t, const ValueMap<I>&, const T*, const Panel<I, T>&); \
  template void update(Method, const Panel<I, T>&, int64_t, const Panel<I, T>&, const FactorWork<T>&); \
  template int64_t factor_panel(Method, const Pivoting<T>&, const Panel<I, T>&, const FactorWork<T>&, PivotCounts&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)
#define INSTANTIATE_SIZE(p, T) template int64_t factor_work_size<T>(Method, int64_t, int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE_SIZE)
#define INSTANTIATE_MAP(b, I) template void map_rows(const RowList<I>&, int64_t*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE_MAP)
// clang-format on

}  // namespace ozr::solver
