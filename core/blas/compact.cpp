// Each step of a multiply or solve works on the same element of all matrices in a pack.
#include "core/blas/compact.h"

#include <algorithm>

#include "core/common/compact_lanes.h"

namespace ozr::core {
namespace {

using namespace compact;

template <class T>
constexpr int tile = is_complex<T> ? 2 : 4;  // rows and columns whose sums fit the registers

// Rows beyond the edge repeat the last one.
template <int rows, int columns, class E, class T>
OZR_INLINE void multiply_tile(Pack<E> a, Pack<E> b, Pack<E> c, int64_t i, int64_t m, int64_t j, int64_t n, int64_t k,
                              T alpha, T beta, real_t<T> sign_a, real_t<T> sign_b) {
  typename E::Sum sum[rows][columns];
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
  for (int s = 0; s < columns && j + s < n; ++s)
    for (int r = 0; r < rows && i + r < m; ++r) {
      E& to = c(i + r, j + s);
      E value = sum[r][s].value(sign_a, sign_b).times(alpha);
      if (beta != T(0)) value.add(to.times(beta));
      to = value;
    }
}

template <class E, class T>
OZR_HOT void multiply_pack(Pack<E> a, Pack<E> b, Pack<E> c, int64_t m, int64_t n, int64_t k, T alpha, T beta,
                           real_t<T> sign_a, real_t<T> sign_b) {
  constexpr int t = tile<T>;
  for (int64_t j = 0; j < n; j += t)
    for (int64_t i = 0; i < m; i += t) {
      const bool tall = t > 2 && m - i > 2, wide = t > 2 && n - j > 2;
      if (tall && wide) multiply_tile<t, t>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else if (tall) multiply_tile<t, 2>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else if (wide) multiply_tile<2, t>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
      else multiply_tile<2, 2>(a, b, c, i, m, j, n, k, alpha, beta, sign_a, sign_b);
    }
}

// x := alpha * t^-1 * x, t lower triangular, an unknown a row.
template <class E, class T>
OZR_HOT void solve_pack(Pack<E> t, Pack<E> x, int64_t unknowns, int64_t sides, T alpha, bool unit, real_t<T> sign) {
  constexpr int width = 2 * tile<T>;
  if (alpha == T(0)) {
    for (int64_t i = 0; i < unknowns; ++i)
      for (int64_t j = 0; j < sides; ++j) x(i, j) = E{};
    return;
  }
  for (int64_t i = 0; i < unknowns; ++i) {
    E inverse = t(i, i).times(T(1));
    if (sign < 0) inverse.conjugate();
    if (!unit) inverse.invert();
    for (int64_t j = 0; j < sides; j += width) {
      typename E::Sum sum[width];
      for (int64_t k = 0; k < i; ++k)
        for (int s = 0; s < width; ++s) sum[s].add(t(i, k), x(k, std::min(j + s, sides - 1)));
      for (int s = 0; s < width && j + s < sides; ++s) {
        E value = x(i, j + s).times(alpha), others = sum[s].value(sign, 1);
        others.negate();
        value.add(others);
        if (!unit) value.multiply(inverse);
        x(i, j + s) = value;
      }
    }
  }
}

template <class E>
Pack<E> swapped(Pack<E> x, bool swap) {
  return swap ? Pack<E>{x.data, x.column_step, x.row_step} : x;
}
template <class E>
Pack<E> reversed(Pack<E> x, int64_t rows, int64_t columns) {  // 1: that index stays
  return {&x(rows - 1, columns - 1), rows > 1 ? -x.row_step : x.row_step, columns > 1 ? -x.column_step : x.column_step};
}

// An operand in a compact array.
template <class E>
struct Batch {
  E* data;
  int64_t ld, elements;  // of one matrix
  bool by_rows;

  template <class R>
  Batch(int32_t layout, R* array, int64_t lead, int64_t rows, int64_t columns)
      : data(reinterpret_cast<E*>(const_cast<std::remove_const_t<R>*>(array))),
        ld(lead),
        by_rows(layout != column_major) {
    elements = ld * (by_rows ? rows : columns);
  }
  Pack<E> pack(int64_t p) const { return {data + p * elements, by_rows ? ld : 1, by_rows ? 1 : ld}; }
};

// run(an element of all matrices in a pack, their number) for the width that the format has.
template <class T, class Run>
void with_lanes(int32_t format, Run run) {
  using R = real_t<T>;
  switch (format) {
    case 181: return run(Lanes<T, 16>{}, 16 / int64_t{sizeof(R)});
    case 182: return run(Lanes<T, 32>{}, 32 / int64_t{sizeof(R)});
    case 183: return run(Lanes<T, 64>{}, 64 / int64_t{sizeof(R)});
    default: return run(Lanes<T, sizeof(R)>{}, 1);
  }
}

template <class T>
void gemm(int32_t layout, int32_t transa, int32_t transb, int64_t m, int64_t n, int64_t k, T alpha, const real_t<T>* a,
          int64_t lda, const real_t<T>* b, int64_t ldb, T beta, real_t<T>* c, int64_t ldc, int32_t format,
          int64_t count) {
  if (m < 1 || n < 1) return;
  with_lanes<T>(format, [&]<class E>(E, int64_t width) {
    const bool ta = transa != not_transposed, tb = transb != not_transposed;
    const Batch<E> x(layout, a, lda, ta ? k : m, ta ? m : k), y(layout, b, ldb, tb ? n : k, tb ? k : n),
        z(layout, c, ldc, m, n);
    const real_t<T> sign_a = transa == conjugate_transposed ? -1 : 1, sign_b = transb == conjugate_transposed ? -1 : 1;
    for (int64_t p = 0; p * width < count; ++p)
      multiply_pack(swapped(x.pack(p), ta), swapped(y.pack(p), tb), z.pack(p), m, n, alpha == T(0) ? 0 : k, alpha, beta,
                    sign_a, sign_b);
  });
}

template <class T>
void trsm(int32_t layout, int32_t side, int32_t uplo, int32_t transa, int32_t diag, int64_t m, int64_t n, T alpha,
          const real_t<T>* a, int64_t lda, real_t<T>* b, int64_t ldb, int32_t format, int64_t count) {
  if (m < 1 || n < 1) return;
  with_lanes<T>(format, [&]<class E>(E, int64_t width) {
    const bool left = side == left_side, turned = (transa != not_transposed) == left;
    const int64_t unknowns = left ? m : n, sides = left ? n : m;
    const Batch<E> triangles(layout, a, lda, unknowns, unknowns), values(layout, b, ldb, m, n);
    for (int64_t p = 0; p * width < count; ++p) {
      Pack<E> t = swapped(triangles.pack(p), turned), x = swapped(values.pack(p), !left);
      if ((uplo == lower) == turned) {  // the last unknown comes first
        t = reversed(t, unknowns, unknowns);
        x = reversed(x, unknowns, 1);
      }
      solve_pack(t, x, unknowns, sides, alpha, diag == unit_diagonal,
                 real_t<T>(transa == conjugate_transposed ? -1 : 1));
    }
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
      M* const matrix = matrices[std::min(p + l, count - 1)];
      for (int64_t j = 0; j < lines; ++j)
        for (int64_t i = 0; i < length; ++i) {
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
    if constexpr (is_complex<T>) *im = std::imag(x);
  });
}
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
