// Each step of a multiply or solve works on the same element of all matrices that share a vector.
#include "core/blas/compact.h"

#include <algorithm>

#include "core/blas/kernels.h"
#include "core/common/compact_lanes.h"

namespace ozr::core {
namespace {

using namespace compact;

// The factors come by reference: they stay in memory until the sums are complete, which need all registers. Rows beyond
// the edge repeat the last one.
template <int rows, int columns, class E, class T>
OZR_INLINE void multiply_tile(Pack<E> a, Pack<E> b, Pack<E> c, int64_t i, int64_t m, int64_t j, int64_t n, int64_t k,
                              const T& alpha, const T& beta, const real_t<T>& sign_a, const real_t<T>& sign_b) {
  typename E::Sum sum[rows][columns];
  // Near the edge a tile reads the last row again and drops the extra sums when it stores: with m
  // = 7, i = 4 and rows = 4 the rows are 4, 5, 6, 6. The loop over l thus needs no case for short
  // tiles.
  const auto row = [&](int r) { return std::min(i + r, m - 1); };
  const auto column = [&](int s) { return std::min(j + s, n - 1); };
  for (int64_t l = 0; l < k; ++l) {
    E x[rows];
    for (int r = 0; r < rows; ++r) x[r] = a(row(r), l);
    for (int s = 0; s < columns; ++s) {
      const E y = b(l, column(s));
      for (int r = 0; r < rows; ++r) sum[r][s].add(x[r], y);
    }
  }
  const T by = alpha, old = beta;
  const real_t<T> sa = sign_a, sb = sign_b;
  for (int s = 0; s < columns && j + s < n; ++s)
    for (int r = 0; r < rows && i + r < m; ++r) {
      const Place<E> to = c(i + r, j + s);
      // Conjugation is applied once to the finished sum, not in each product, so the loop above is
      // the same for every transposition.
      E value = sum[r][s].value(sa, sb).times(by);
      // With beta = 0 the old value isn't read, so NaN or unset memory in c can't reach the
      // result.
      if (old != T(0)) value.add(E(to).times(old));
      to = value;
    }
}

template <class E, class T>
OZR_INLINE void multiply_pack(Pack<E> a, Pack<E> b, Pack<E> c, int64_t m, int64_t n, int64_t k, const T& alpha,
                              const T& beta, const real_t<T>& sign_a, const real_t<T>& sign_b) {
  // Sums that fit the registers: a complex one takes four. Old processors get by with few.
  constexpr int rows = is_complex<T> || sizeof(typename E::V) == 16 ? 2 : 4,
                columns = E::registers == 32 ? rows : rows - 1;
  for (int64_t j = 0; j < n; j += columns)
    for (int64_t i = 0; i < m; i += rows) {
      // With 3 of 4 rows left the large tile runs and repeats one; with 1 or 2 left the tile of 2
      // rows does. So m = 6 takes rows 0 to 3, then 4 and 5. Columns go the same way.
      const bool tall = rows > 2 && m - i > 2, wide = columns > 2 && n - j > 2;
      constexpr int narrow = std::min(columns, 2);
      if (tall && wide) multiply_tile<rows, columns>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else if (tall) multiply_tile<rows, narrow>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else if (wide) multiply_tile<2, columns>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else multiply_tile<2, narrow>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
    }
}

// The unknowns from i on, as many as `rows`, after all before them are known. Sides beyond the edge repeat the last
// one.
template <int rows, class E, class T>
OZR_INLINE void solve_rows(Pack<E> t, Pack<E> x, int64_t i, int64_t sides, T alpha, bool unit, real_t<T> sign) {
  constexpr int width = !is_complex<T> ? 4 : E::registers == 32 ? 2 : 1;  // sums that fit the registers
  E inverse[rows];
  typename E::V lift[rows] = {};  // without branches, as the smallest solves take a few nanoseconds
  for (int r = 0; r < rows; ++r) {
    inverse[r] = t(i + r, i + r);
    if (sign < 0) inverse[r].conjugate();
    if (unit) continue;
    // The lift goes in before the inversion and again after the product, so that it cancels: for a
    // diagonal of 4, a lift of 2 and a value of 12, the inverse is 1/8, the product 1.5, and 1.5 *
    // 2 = 3 = 12 / 4.
    lift[r] = lift_of(inverse[r]);
    inverse[r] = scaled(inverse[r], lift[r]);
    inverse[r].invert();
  }
  for (int64_t j = 0; j < sides; j += width) {
    typename E::Sum sum[rows][width];
    for (int64_t k = 0; k < i; ++k)
      for (int s = 0; s < width; ++s) {
        const E known = x(k, std::min(j + s, sides - 1));
        for (int r = 0; r < rows; ++r) sum[r][s].add(t(i + r, k), known);
      }
    for (int s = 0; s < width && j + s < sides; ++s)
      for (int r = 0; r < rows; ++r) {
        // Rows go in order, as row r needs those before it in the block, stored a moment ago. For
        // t = [2 0; 3 4] and right sides 2 and 11 the first unknown is 2 / 2 = 1, the second (11 -
        // 3 * 1) / 4 = 2.
        for (int q = 0; q < r; ++q) sum[r][s].add(t(i + r, i + q), x(i + q, j + s));
        // x still holds the right side here, so alpha is applied once to each element; the known
        // values already contain it.
        E value = E(x(i + r, j + s)).times(alpha), others = sum[r][s].value(sign, 1);
        others.negate();
        value.add(others);
        if (!unit) value.multiply(inverse[r]), value = scaled(value, lift[r]);
        x(i + r, j + s) = value;
      }
  }
}

// x := alpha * t^-1 * x, t lower triangular, an unknown a row.
template <class E, class T>
OZR_INLINE void solve_pack(Pack<E> t, Pack<E> x, int64_t unknowns, int64_t sides, T alpha, bool unit, real_t<T> sign) {
  int64_t i = 0;
  // Leaves i at `unknowns`, so that none of the loops below runs and t isn't read.
  if (alpha == T(0))
    for (; i < unknowns; ++i)
      for (int64_t j = 0; j < sides; ++j) x(i, j) = E{};
  if constexpr (!is_complex<T> && E::registers == 32)  // reads the known ones half as often
    if (unknowns >= 32)
      for (; i + 4 <= unknowns; i += 4) solve_rows<4>(t, x, i, sides, alpha, unit, sign);
  // Where blocks of 4 are in use, 35 unknowns split into 0 to 31 above, 32 and 33 here, and 34 in
  // the last line. A block needs all unknowns before it, so this order is fixed.
  for (; i + 2 <= unknowns; i += 2) solve_rows<2>(t, x, i, sides, alpha, unit, sign);
  if (i < unknowns) solve_rows<1>(t, x, i, sides, alpha, unit, sign);
}

// The transpose as a view: the steps change places and no element moves, so writes through it
// reach the original storage.
template <class E>
OZR_INLINE Pack<E> swapped(Pack<E> x, bool swap) {
  return swap ? Pack<E>{x.data, x.column_step, x.row_step, x.im_step} : x;
}
// Element (i, j) of the view is (rows - 1 - i, columns - 1 - j) of x, so an upper triangle reads
// as a lower one: (0, 2) of three rows appears at (2, 0).
template <class E>
OZR_INLINE Pack<E> reversed(Pack<E> x, int64_t rows, int64_t columns) {  // 1: that index stays
  return {x(rows - 1, columns - 1).at, rows > 1 ? -x.row_step : x.row_step,
          columns > 1 ? -x.column_step : x.column_step, x.im_step};
}

// Formats that aren't known have a single matrix in a pack: those are plain ones.
template <class T, class R>
T* plain(R* matrices) {
  return reinterpret_cast<T*>(matrices);
}
const char* letter_of(int32_t transposed) {
  return transposed == not_transposed ? "N" : transposed == conjugate_transposed ? "C" : "T";
}

template <class T>
void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha, const real_t<T>* a,
          int64_t lda, const real_t<T>* b, int64_t ldb, T beta, real_t<T>* c, int64_t ldc, int32_t format,
          int64_t count) {
  if (m < 1 || n < 1) return;
  const bool ta = transa != not_transposed, tb = transb != not_transposed;
  if (!pack_width<T>(format)) {
    // Row-major storage read by columns is already transposed, so the factors and m and n change
    // places while each factor keeps its own transposition. The second call is column-major and
    // goes no deeper.
    if (layout != column_major)  // the transposed product
      return gemm<T>(column_major, transb, transa, n, m, k, alpha, b, ldb, a, lda, beta, c, ldc, format, count);
    for (int64_t p = 0; p < count; ++p)
      kernel::gemm(letter_of(transa), letter_of(transb), &m, &n, &k, &alpha, plain<const T>(a) + p * lda * (ta ? m : k),
                   &lda, plain<const T>(b) + p * ldb * (tb ? k : n), &ldb, &beta, plain<T>(c) + p * ldc * n, &ldc);
    return;
  }
  const Batch<T> x(format, layout, a, lda, ta ? k : m, ta ? m : k), y(format, layout, b, ldb, tb ? n : k, tb ? k : n),
      z(format, layout, c, ldc, m, n);
  const real_t<T> sign_a = transa == conjugate_transposed ? -1 : 1, sign_b = transb == conjugate_transposed ? -1 : 1;
  each_share<T>(format, count, [&]<class E>(Share share) {
    // With alpha = 0 the sums are over no elements: a and b aren't read, and c is still multiplied
    // by beta.
    multiply_pack(swapped(x.template part<E>(share), ta), swapped(y.template part<E>(share), tb),
                  z.template part<E>(share), m, n, alpha == T(0) ? 0 : k, alpha, beta, sign_a, sign_b);
  });
}

template <class T>
void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n, T alpha,
          const real_t<T>* a, int64_t lda, real_t<T>* b, int64_t ldb, int32_t format, int64_t count) {
  if (m < 1 || n < 1) return;
  // The solver only knows t^-1 * x, so a solve from the right becomes its transpose, with an
  // unknown a row. From the right a is therefore turned when it isn't transposed, from the left
  // when it is.
  const bool left = side == left_side, turned = (transa != not_transposed) == left;
  const int64_t unknowns = left ? m : n, sides = left ? n : m;
  if (!pack_width<T>(format)) {
    // Read by columns the triangle is transposed too, so upper and lower change places along with
    // the side and the sizes.
    if (layout != column_major)
      return trsm<T>(column_major, left ? right_side : left_side, uplo == lower ? upper : lower, transa, diag, n, m,
                     alpha, a, lda, b, ldb, format, count);
    for (int64_t p = 0; p < count; ++p)
      kernel::trsm(left ? "L" : "R", uplo == lower ? "L" : "U", letter_of(transa), diag == unit_diagonal ? "U" : "N",
                   &m, &n, &alpha, plain<const T>(a) + p * lda * unknowns, &lda, plain<T>(b) + p * ldb * n, &ldb);
    return;
  }
  const real_t<T> sign = transa == conjugate_transposed ? -1 : 1;
  const Batch<T> triangles(format, layout, a, lda, unknowns, unknowns), values(format, layout, b, ldb, m, n);
  each_share<T>(format, count, [&]<class E>(Share share) {
    Pack<E> t = swapped(triangles.template part<E>(share), turned), x = swapped(values.template part<E>(share), !left);
    // Holds when the view t is upper triangular: a lower triangle that is turned, or an upper one
    // that isn't. Reversing makes it lower; x is reversed in its unknowns alone, and results land
    // in place through the view.
    if ((uplo == lower) == turned) {  // the last unknown comes first
      t = reversed(t, unknowns, unknowns);
      x = reversed(x, unknowns, 1);
    }
    solve_pack(t, x, unknowns, sides, alpha, diag == unit_diagonal, sign);
  });
}

// copy(element of a matrix, its real and imaginary lane) for every matrix; spare lanes repeat the last matrix.
template <class T, class M, class C, class Copy>
void for_all(int32_t layout, int64_t rows, int64_t columns, M* const* matrices, int64_t ld, C* array, int64_t ldp,
             int32_t format, int64_t count, bool spare_lanes, Copy copy) {
  const int64_t width = std::max<int64_t>(pack_width<T>(format), 1), parts = sizeof(T) / sizeof(real_t<T>);
  const int64_t lines = layout == column_major ? columns : rows, length = layout == column_major ? rows : columns;
  for (int64_t p = 0; p < count; p += width, array += width * parts * ldp * lines)
    for (int64_t l = 0; l < width && (spare_lanes || p + l < count); ++l) {
      // With 5 matrices and a width of 4 the second pack has p = 4: packing fills its lanes 1 to 3
      // with matrix 4 again, unpacking stops after lane 0.
      M* const matrix = matrices[std::min(p + l, count - 1)];
      for (int64_t j = 0; j < lines; ++j)
        for (int64_t i = 0; i < length; ++i) {
          // For width 4, complex elements, column-major order and ldp = 3, element (1, 2) of
          // matrix 3 in a pack has its real part at (1 + 2 * 3) * 8 + 3 = 59 and its imaginary
          // part at 63.
          C* const lane = array + (i + j * ldp) * width * parts + l;
          copy(matrix[i + j * ld], lane, lane + width);
        }
    }
}

template <class T>
void gepack(int32_t layout, int64_t rows, int64_t columns, const T* const* a, int64_t lda, real_t<T>* ap, int64_t ldap,
            int32_t format, int64_t count) {
  for_all<T>(layout, rows, columns, a, lda, ap, ldap, format, count, true, [](const T& x, auto* re, auto* im) {
    *re = std::real(x);
    // For real types `im` points at the lanes of the next element and must not be touched.
    if constexpr (is_complex<T>) *im = std::imag(x);
  });
}
// The repeated lanes are left out, since they would write the last matrix again with whatever they
// hold.
template <class T>
void geunpack(int32_t layout, int64_t rows, int64_t columns, T* const* a, int64_t lda, const real_t<T>* ap,
              int64_t ldap, int32_t format, int64_t count) {
  for_all<T>(layout, rows, columns, a, lda, ap, ldap, format, count, false, [](T& x, auto* re, auto* im) {
    if constexpr (is_complex<T>) x = T(*re, *im);
    else x = *re;
  });
}

}  // namespace

#define EXPORT(p, T)                                                                                 \
  OZR_EXPORT(void, ozr_blas_x##p##gemm_compact, gemm<T>, OZR_GEMM_COMPACT_TYPES(real_t<T>, T))       \
  OZR_EXPORT(void, ozr_blas_x##p##trsm_compact, trsm<T>, OZR_TRSM_COMPACT_TYPES(real_t<T>, T))       \
  OZR_EXPORT(void, ozr_blas_x##p##gepack_compact, gepack<T>, OZR_GEPACK_COMPACT_TYPES(T, real_t<T>)) \
  OZR_EXPORT(void, ozr_blas_x##p##geunpack_compact, geunpack<T>, OZR_GEUNPACK_COMPACT_TYPES(T, real_t<T>))
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
