// Products that are scattered into a panel, and triangular solves on the rows below a diagonal block.
#include "core/solver/kernels/dense.h"

#include <algorithm>

#include "common/caches.h"
#include "core/blas/engine/products.h"

namespace ozr::solver {
namespace {

using core::round_up;
using core::strip_kernels;

// Rows of A that are packed at a time: a multiple of every strip, and with B within the second-level cache.
template <class T>
constexpr int64_t packed_rows = 768 / sizeof(T);

// Turns lines of B, `lanes` of them side by side, into those of -D B^T or -D B^H.
template <class T>
[[gnu::always_inline]] inline void weigh(const Product<T>& p, int64_t lanes, T* b) {
  // The minus sign goes into B here, so that the loops and kernels that use these lines afterwards
  // just add.
  if (!p.diagonal) {
    for (int64_t x = 0; x < lanes * p.depth; ++x) b[x] = -conjugate_if(p.hermitian, b[x]);
    return;
  }
  for (int64_t k = 0; k < p.depth; ++k, b += lanes) {
    const T first = -p.diagonal[k], below = -p.subdiagonal[k];
    if (below == T(0)) {
      for (int64_t x = 0; x < lanes; ++x) b[x] = first * conjugate_if(p.hermitian, b[x]);
      continue;
    }
    // A 2 x 2 pivot takes lines k and k + 1 together, so a pair must not be cut off at the end of
    // the depth. D stores its lower element, and the upper one is the mirror image. Both old
    // values are read before either line is overwritten, and `b` moves on by two lines in all.
    const T above = conjugate_if(p.hermitian, below), second = -p.diagonal[++k];
    for (int64_t x = 0; x < lanes; ++x) {
      const T one = conjugate_if(p.hermitian, b[x]), other = conjugate_if(p.hermitian, b[x + lanes]);
      b[x] = first * one + above * other;
      b[x + lanes] = below * one + second * other;
    }
    b += lanes;
  }
}

// The depth is a constant, so the loops over k unroll, and each entry of C is loaded and stored
// once for up to four columns of A. With `lower`, column j starts at row j, and nothing above the
// diagonal is touched.
template <int depth, class T>
[[gnu::always_inline]] inline void add_thin_product(const Product<T>& p, Block<T> a, const T* b,
                                                    const Destination<T>& to) {
  for (int64_t j = 0; j < p.columns; ++j) {
    T factor[depth];
    for (int k = 0; k < depth; ++k) factor[k] = b[j + k * p.columns];
    T* const c = to.c.column(to.columns[j]);
    for (int64_t i = to.lower ? j : 0; i < p.rows; ++i) {
      T sum = c[to.rows[i]];
      for (int k = 0; k < depth; ++k) sum += a(i, k) * factor[k];
      c[to.rows[i]] = sum;
    }
  }
}

template <class T>
OZR_HOT void subtract_by_loops(const Product<T>& p, const Destination<T>& to, T* b) {
  for (int64_t j = 0; j < p.columns; ++j)
    for (int64_t k = 0; k < p.depth; ++k) b[j + k * p.columns] = p.b(j, k);
  weigh(p, p.columns, b);
  // The depth goes in fours with one shorter group at the end: a depth of 10 becomes 4, 4 and 2. A
  // and B move on together, so that add_thin_product counts from 0 in both.
  for (int64_t k = 0; k < p.depth; k += 4, b += 4 * p.columns) {
    const Block<T> a = p.a.from(0, k);
    if (p.depth - k >= 4) add_thin_product<4>(p, a, b, to);
    else if (p.depth - k == 3) add_thin_product<3>(p, a, b, to);
    else if (p.depth - k == 2) add_thin_product<2>(p, a, b, to);
    else add_thin_product<1>(p, a, b, to);
  }
}

// The strip kernels for elements of type T.
template <class T>
class Strips {
  using R = real_t<T>;
  using Kernels = core::StripKernels<R>;
  // Has to stay ahead of `tall` and `wide`, which are initialized from it in the order of
  // declaration.
  const Kernels& kernels_ = strip_kernels<T>();

 public:
  const int64_t tall = kernels_.rows, wide = kernels_.columns;

  void multiply(int64_t rows, int64_t depth, const T* a, const T* b, Block<T> c, bool add) const {
    // The index is the number of vectors that the rows need, less one. With 8 rows a vector, 8
    // rows give 0, 9 give 1 and 17 give 2.
    const int vectors = (rows > kernels_.rows_a_vector) + (rows > 2 * kernels_.rows_a_vector);
    static constexpr T one = 1;
    kernels_.multiply_tile[vectors](depth, parts(a), parts(b), parts(&one), parts(c.data), c.ld, add);
  }
  void pack_rows(int64_t count, int64_t depth, Block<T> from, T* strips) const {
    pack(kernels_.fill_rows, tall, count, depth, from, strips);
  }
  void pack_columns(int64_t count, int64_t depth, Block<T> from, T* strips) const {
    pack(kernels_.fill_columns, wide, count, depth, from, strips);
  }

 private:
  static R* parts(T* x) { return reinterpret_cast<R*>(x); }
  static const R* parts(const T* x) { return reinterpret_cast<const R*>(x); }

  // A few columns at a time, each along its whole length: that is a pattern which the processor fetches ahead.
  static void pack(typename Kernels::Fill fill, int64_t lanes, int64_t count, int64_t depth, Block<T> from, T* strips) {
    // Strip i begins at i * depth, since the rows before it fill whole strips, and its column k
    // lies k * lanes further on. With 8 lanes and a depth of 20, the strip of row 16 begins at 320
    // and its second batch of columns at 448.
    constexpr int64_t columns_at_a_time = 16;
    for (int64_t k = 0; k < depth; k += columns_at_a_time)
      for (int64_t i = 0; i < count; i += lanes)
        fill(parts(&from(i, k)), 1, from.ld, std::min(lanes, count - i), std::min(columns_at_a_time, depth - k),
             parts(strips + i * depth + k * lanes));
  }
};

// Asks for the rows that are packed next, some columns with each tile. Sources come from memory, in short pieces.
template <class T>
class Lookahead {
 public:
  // The columns are spread over the steps, rounded up: 40 columns in 16 steps make 3 a step, and
  // they are finished after 14. Without rows nothing is left to fetch, and the division is not
  // made either. `a_step_` reads `left_`, which is therefore declared first.
  Lookahead(int64_t rows, int64_t columns, Block<T> a, int64_t steps)
      : rows_(rows), left_(rows > 0 ? columns : 0), a_step_(left_ > 0 ? (columns + steps - 1) / steps : 0), a_(a) {}

  [[gnu::always_inline]] void step() {
    // The bound is extended because a column may start within a cache line. With 8 elements a
    // line, 16 rows that start at the last element of a line touch three lines, and i = 16 reaches
    // the third.
    for (int64_t k = std::min(a_step_, left_); k > 0; --k, --left_, a_.data += a_.ld)
      for (int64_t i = 0; i < rows_ + cache_line<T> - 1; i += cache_line<T>) __builtin_prefetch(a_.data + i, 0, 2);
  }

 private:
  int64_t rows_, left_, a_step_;
  Block<T> a_;
};

// Holds only for lists without duplicates and with at least one entry: then 5, 6, 7, 8 spans 3 = 4
// - 1, and a gap would make the span larger.
inline bool consecutive(const int32_t* places, int64_t count) { return places[count - 1] - places[0] == count - 1; }

template <class T>
[[gnu::always_inline]] inline void add_line(const T* __restrict from, T* __restrict to) {
#pragma GCC ivdep
#pragma GCC unroll 1
  for (int64_t x = 0; x < cache_line<T>; ++x) to[x] += from[x];
}

// Adds the h x w corner of the product of two strips at these rows and columns.
template <class T>
[[gnu::always_inline]] inline void add_tile(const Strips<T>& strips, int64_t h, int64_t w, int64_t depth, const T* a,
                                            const T* b, const Destination<T>& to) {
  const int32_t* const rows = to.rows;
  const bool run = consecutive(rows, h);
  // The kernel is told the rows only as a number of vectors, and the columns not at all. So it may
  // write straight into C only if the tile is full and its places have no gaps; other tiles go
  // through a buffer.
  if (run && h == strips.tall && w == strips.wide && consecutive(to.columns, w))
    return strips.multiply(h, depth, a, b, to.c.from(rows[0], to.columns[0]), true);
  int64_t offsets[core::widest_strip];
  for (int64_t y = 0; y < w; ++y) {
    const T* const c = to.c.data + (offsets[y] = to.columns[y] * to.c.ld);
    for (int64_t x = 0; x < h; x += cache_line<T>) __builtin_prefetch(c + rows[x], 1);
    __builtin_prefetch(c + rows[h - 1], 1);
  }
  // The kernel overwrites the buffer, as it is told not to add, so it needs no clearing. Just the
  // h x w corner is read from it below.
  alignas(64) T tile[core::largest_tile];
  strips.multiply(h, depth, a, b, {tile, strips.tall}, false);
  // Rows mostly come in runs, so they go a vector at a time where they can.
  constexpr int64_t line = cache_line<T>;
  for (int64_t x = 0; x < h;) {
    const T* sums = tile + x;
    T* const c = to.c.data + rows[x];
    if (x + line <= h && consecutive(rows + x, line)) {
      for (int64_t y = 0; y < w; ++y, sums += strips.tall) add_line(sums, c + offsets[y]);
      x += line;
    } else {
#pragma GCC unroll 4
      for (int64_t y = 0; y < w; ++y, sums += strips.tall) c[offsets[y]] += *sums;
      ++x;
    }
  }
}

template <class T>
OZR_HOT void subtract_by_strips(const Product<T>& p, const Destination<T>& to, Scratch scratch) {
  const Strips<T> strips;
  const int64_t tall = strips.tall, wide = strips.wide, padded = round_up(p.columns, wide);
  // B is packed once for all rows, in whole strips, because weigh runs over every lane of the last
  // one. With strips of 6, 20 columns take up 24 lines.
  T* const b = scratch.take<T>(padded * p.depth);
  T* const a = scratch.take<T>(packed_rows<T> * p.depth);
  strips.pack_columns(p.columns, p.depth, p.b, b);
  for (int64_t j = 0; j < p.columns; j += wide) weigh(p, wide, b + j * p.depth);
  for (int64_t first = 0; first < p.rows; first += packed_rows<T>) {
    const int64_t end = std::min(p.rows, first + packed_rows<T>);
    strips.pack_rows(end - first, p.depth, p.a.from(first, 0), a);
    // The steps are the tiles of a full block of rows. With 96 rows packed, tiles of 24 x 6 and 48
    // padded columns that makes 4 * 8 = 32. After the last block there are no rows to ask for.
    Lookahead<T> next(std::min(packed_rows<T>, p.rows - end), p.depth, p.a.from(end, 0),
                      padded * packed_rows<T> / (tall * wide));
    for (int64_t j = 0; j < p.columns; j += wide)
      for (int64_t i = first; i < end; i += tall) {
        // Comes before the test for skipped tiles, as otherwise a lower product would not get
        // through all columns of the next rows.
        next.step();
        const int64_t h = std::min(tall, end - i);
        // All rows of the tile are above column j: rows 4 to 11 are skipped at j = 12. A tile that
        // crosses the diagonal is added whole, which `lower` permits.
        if (to.lower && i + h <= j) continue;
        add_tile(strips, h, std::min(wide, p.columns - j), p.depth, a + (i - first) * p.depth, b + j * p.depth,
                 {to.c, to.rows + i, to.columns + j, to.lower});
      }
  }
}

// Columns of a triangle that are solved with by plain loops.
constexpr int64_t narrow_triangle = 16;

// `triangle` has the entries above the diagonal, and on it the reciprocals. Gives the largest part, if it is asked for.
template <class T>
OZR_HOT SizeBits<T> substitute(int64_t rows, int64_t order, Block<T> x, Block<T> triangle, bool measures) {
  SizeBits<T> largest = 0;
  for (int64_t j = 0; j < order; ++j) {
    T* const column = x.column(j);
    // Columns go from left to right: those before j are solved already, and column j of the
    // triangle holds their weights in column j of X.
    subtract_columns(rows, j, x, triangle.column(j), column);
    const T factor = triangle(j, j);
    // A factor of one changes nothing, but the column still has to be gone through when its
    // largest part is wanted.
    if (factor == T(1) && !measures) continue;
    largest = std::max(largest, scale_and_measure(rows, factor, column));
  }
  return largest;
}

template <class T>
void copy_for_substitution(const UpperTriangle<T>& triangle, int64_t first, int64_t order, Block<T> to) {
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < j; ++i) to(i, j) = triangle(first + i, first + j);
    // The stored diagonal of a unit triangle is not read, since it may belong to another factor:
    // factor_general leaves the pivots of U on the diagonal of L.
    to(j, j) = triangle.unit ? T(1) : T(1) / triangle(first + j, first + j);
  }
}

// A packed strip of rows is a matrix by columns as well: it is solved where it lies, a tile at a time.
template <class T>
SizeBits<T> solve_by_strips(int64_t rows, Block<T> x, const UpperTriangle<T>& triangle, Scratch scratch,
                            bool measures) {
  const Strips<T> kernels;
  const int64_t tall = kernels.tall, wide = kernels.wide;
  const int64_t n = triangle.order, padded = round_up(n, wide), ld = triangle.block.ld;
  T* const above = scratch.take<T>(padded * n);
  const Block<T> corners{scratch.take<T>(wide * padded), wide};
  // The last tile of a strip may be narrower, and the kernel then adds zeros to what follows it.
  T* const strips = scratch.take<T>(packed_rows<T> * n + tall * wide);
  // Line j is column j of the upper triangle. In a mirrored one that is a row of the block, so the
  // two strides change places.
  const core::Lines<T> columns{triangle.block.data, triangle.mirrored ? 1 : ld, triangle.mirrored ? ld : 1,
                               triangle.conjugated};
  for (int64_t j = 0; j < n; j += wide) {
    // Packed with a minus sign, so that the kernel's addition subtracts. Just the j entries above
    // the corner are taken; the corner itself goes to `corners` with its reciprocals.
    core::pack(columns.from(j, 0), false, std::min(wide, n - j), j, T(-1), above + j * n);
    copy_for_substitution(triangle, j, std::min(wide, n - j), corners.from(0, j));
  }
  SizeBits<T> largest = 0;
  for (int64_t first = 0; first < rows; first += packed_rows<T>) {
    const int64_t count = std::min(packed_rows<T>, rows - first);
    kernels.pack_rows(count, n, x.from(first, 0), strips);
    for (int64_t i = 0; i < count; i += tall) {
      const Block<T> strip{strips + i * n, tall};
      const int64_t h = std::min(tall, count - i);
      for (int64_t j = 0; j < n; j += wide) {
        // The solved columns 0 to j - 1 of the strip are taken out of the next `wide` ones, which
        // the corner then solves among themselves. With n = 20 and tiles of 6, the last round has
        // a depth of 18 and a corner of 2 columns.
        if (j > 0) kernels.multiply(h, j, strip.data, above + j * n, strip.from(0, j), true);
        // The corner is solved across all lanes, even in a short strip, so what the packing put
        // into the lanes past h counts in the measure too. Only h rows are copied back.
        largest =
            std::max(largest, substitute(tall, std::min(wide, n - j), strip.from(0, j), corners.from(0, j), measures));
      }
      for (int64_t j = 0; j < n; ++j) std::copy_n(strip.column(j), h, &x(first + i, j));
    }
  }
  return largest;
}

}  // namespace

template <class T>
void subtract_product(const Product<T>& p, const Destination<T>& to, Scratch scratch) {
  if (p.rows <= 0 || p.columns <= 0 || p.depth <= 0) return;
  // Packing pays only when it is used often enough. Up to a depth of 4 the loops need a single
  // pass over C, and 32 entries, such as 8 x 4, are too few for tiles.
  if (p.depth <= 4 || p.columns == 1 || p.rows * p.columns <= 32)
    return subtract_by_loops(p, to, scratch.take<T>(p.columns * p.depth));
  subtract_by_strips(p, to, scratch);
}

template <class T>
double solve_from_right(int64_t rows, Block<T> x, const UpperTriangle<T>& triangle, Scratch scratch, bool measures) {
  const int64_t n = triangle.order;
  if (rows <= 0) return 0;
  if (n > narrow_triangle) return size_of_bits<T>(solve_by_strips(rows, x, triangle, scratch, measures));
  // The copy resolves mirroring and conjugation and divides once for each column, however many
  // rows follow.
  const Block<T> copy{scratch.take<T>(n * n), n};
  copy_for_substitution(triangle, 0, n, copy);
  return size_of_bits<T>(substitute(rows, n, x, copy, measures));
}

template <class T>
int64_t dense_scratch_size(int64_t widest) {
  const int64_t wide = strip_kernels<T>().columns, padded = round_up(widest, wide);
  // Covers the larger of both uses, if neither the columns nor the depth exceed `widest`: packed B
  // or the packed triangle, the corners, the packed rows, and the tile past their end. Each of at
  // most three takes loses less than 64 bytes to alignment.
  return padded * (widest + wide + packed_rows<T>)+core::largest_tile + 3 * Scratch::alignment;
}

#define INSTANTIATE(p, T)                                                                      \
  template void subtract_product(const Product<T>&, const Destination<T>&, Scratch);           \
  template double solve_from_right(int64_t, Block<T>, const UpperTriangle<T>&, Scratch, bool); \
  template int64_t dense_scratch_size<T>(int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver
