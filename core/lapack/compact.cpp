// LU without pivoting, its inverse, Cholesky and QR for many small matrices at once, a vector lane each.
#include "core/lapack/compact.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "core/common/compact_lanes.h"

namespace ozr::core {
namespace {

using namespace compact;

// ---- Elements ----

template <class E, class V>
OZR_INLINE E real_element(const V& value) {
  // An imaginary part, if E has one, stays zero.
  E x{};
  x.re = value;
  return x;
}

// ---- The algorithms ----

constexpr int panel = 4;  // so many columns are subtracted from another one in one pass over it

// The rows from..to of column j less those of the columns from k on, times a factor each.
template <int columns, class E>
OZR_INLINE void subtract_columns(Pack<E> a, int64_t from, int64_t to, int64_t j, int64_t k,
                                 const E (&factor)[columns]) {
  // Each element of column j is loaded and stored once, however many columns are subtracted from
  // it.
  for (int64_t i = from; i < to; ++i) {
    E x = a(i, j);
    for (int c = 0; c < columns; ++c) x.subtract_product(a(i, k + c), factor[c]);
    a(i, j) = x;
  }
}

// Leaves U on and above the diagonal and L below it, whose diagonal of ones is not stored. No rows
// are exchanged, so all lanes take the same steps. Each panel is factored first, and then every
// column to its right is brought up to date with it.
template <class E>
OZR_INLINE void factor_lu(Pack<E> a, int64_t m, int64_t n) {
  const int64_t order = std::min(m, n);
  for (int64_t first = 0; first < order; first += panel) {
    const int64_t end = std::min(first + panel, order);
    // The last row has nothing below it to divide, so its pivot needs no inverse.
    for (int64_t k = first; k < std::min(end, m - 1); ++k) {
      E inverse = a(k, k);
      // The inverse of a pivot below the smallest normal number may overflow. Pivot and column are
      // scaled alike, which leaves their quotients as they are. U keeps the pivot unscaled, since
      // `inverse` is a copy.
      if (any(size(inverse) < std::numeric_limits<typename E::Part>::min())) [[unlikely]] {
        const auto lift = lift_of(inverse);
        inverse = scaled(inverse, lift);
        for (int64_t i = k + 1; i < m; ++i) a(i, k) = scaled(E(a(i, k)), lift);
      }
      inverse.invert();
      for (int64_t i = k + 1; i < m; ++i) a(i, k).multiply(inverse);
      for (int64_t j = k + 1; j < end; ++j) subtract_columns<1, E>(a, k + 1, m, j, k, {a(k, j)});
    }
    for (int64_t j = end; j < n; ++j) {
      // Solves with the panel's unit triangle, from the top down: a(k, j) is final before it
      // serves as a factor. Only then may the rows below the panel be updated, as they use all
      // four of these elements.
      for (int64_t k = first; k < end; ++k) subtract_columns<1, E>(a, k + 1, end, j, k, {a(k, j)});
      if (end == m) continue;  // a panel of fewer columns has no rows or no columns behind it
      subtract_columns<panel, E>(a, end, m, j, first, {a(first, j), a(first + 1, j), a(first + 2, j), a(first + 3, j)});
    }
  }
}

// A^-1 = U^-1 L^-1. `column` is a matrix of n rows.
template <class E>
OZR_INLINE void invert_lu(Pack<E> a, int64_t n, Pack<E> column) {
  // U^-1 in place, column by column. Columns before j already hold the inverse, while column j
  // below row i still holds U, so i must go upwards. U = [2 4; 0 4] has the inverse pivots 0.5 and
  // 0.25, and its last element becomes -(4 * 0.5) * 0.25 = -0.5.
  for (int64_t j = 0; j < n; ++j) {
    E pivot = a(j, j);
    pivot.invert();
    a(j, j) = pivot;
    for (int64_t i = 0; i < j; ++i) {
      E x = a(i, j);
      x.multiply(a(i, i));
      x.negate();
      for (int64_t k = i + 1; k < j; ++k) x.subtract_product(a(i, k), a(k, j));
      x.multiply(a(j, j));
      a(i, j) = x;
    }
  }
  // Solves X * L = U^-1 from the right: column j of X is that of U^-1 less the later columns of X
  // times the elements of L in column j. The last column is already right, because L has a
  // diagonal of ones.
  for (int64_t j = n - 2; j >= 0; --j) {
    for (int64_t k = j + 1; k < n; ++k) {
      // L shares its place with the zeros of U^-1. It has to be moved away before column j can
      // collect its sum over all n rows.
      column(k, 0) = E(a(k, j));
      a(k, j) = E{};
    }
    int64_t k = j + 1;
    for (; k + panel <= n; k += panel)
      subtract_columns<panel, E>(a, 0, n, j, k, {column(k, 0), column(k + 1, 0), column(k + 2, 0), column(k + 3, 0)});
    for (; k < n; ++k) subtract_columns<1, E>(a, 0, n, j, k, {column(k, 0)});
  }
}

// Lower triangle. A pivot that is not positive stays as it is.
template <class E>
OZR_INLINE void factor_cholesky(Pack<E> a, int64_t n) {
  const auto conjugate = [&](int64_t i, int64_t j) {
    E x = a(i, j);
    x.conjugate();
    return x;
  };
  // The same panels as in the LU factorization, but each column is updated from its diagonal down,
  // so that the upper triangle is neither read nor written. A panel of fewer than four columns is
  // the last one and has no columns behind it.
  for (int64_t first = 0; first < n; first += panel) {
    const int64_t end = std::min(first + panel, n);
    for (int64_t k = first; k < end; ++k) {
      E pivot{};
      // Only the real part of the diagonal counts; the imaginary part is stored as zero.
      pivot.re = E(a(k, k)).re;
      // Lane by lane, because one matrix may fail while its neighbours go on. The failed pivot
      // keeps its value for `first_bad` to find. A NaN is not <= 0, passes through the root and is
      // found there as well.
      for (size_t l = 0; l < sizeof(pivot.re) / sizeof(pivot.re[0]); ++l)
        if (!(pivot.re[l] <= 0)) pivot.re[l] = std::sqrt(pivot.re[l]);
      a(k, k) = pivot;
      pivot.re = 1 / pivot.re;
      for (int64_t i = k + 1; i < n; ++i) a(i, k).multiply(pivot);
      // Column j loses column k times the conjugate of a(j, k), as A = L * L^H asks for.
      for (int64_t j = k + 1; j < end; ++j) subtract_columns<1, E>(a, j, n, j, k, {conjugate(j, k)});
    }
    for (int64_t j = end; j < n; ++j)
      subtract_columns<panel, E>(
          a, j, n, j, first,
          {conjugate(j, first), conjugate(j, first + 1), conjugate(j, first + 2), conjugate(j, first + 3)});
  }
}

// |x|^2
template <class E>
OZR_INLINE auto square(const E& x) {
  auto s = x.re * x.re;
  if constexpr (is_pair<E>) s += x.im * x.im;
  return s;
}

// The reflector below the diagonal of column k, applied to some columns from j on.
template <int columns, class E>
OZR_INLINE void reflect(Pack<E> a, int64_t m, int64_t k, int64_t j, const E& scalar) {
  // The reflector's 1 in row k is not stored, since a(k, k) holds an element of R. So row k is
  // added to the products and updated by itself, and the loops begin one row below. All products
  // must be complete before any of these columns changes.
  typename E::Sum products[columns];
  for (int64_t i = k + 1; i < m; ++i) {
    const E v = a(i, k);
    for (int c = 0; c < columns; ++c) products[c].add(v, a(i, j + c));
  }
  E w[columns];
  for (int c = 0; c < columns; ++c) {
    w[c] = products[c].value(-1, 1);
    w[c].add(a(k, j + c));
    w[c].multiply(scalar);
    a(k, j + c).subtract_product(real_element<E>(typename E::V{} + 1), w[c]);
  }
  for (int64_t i = k + 1; i < m; ++i) {
    const E v = a(i, k);
    for (int c = 0; c < columns; ++c) a(i, j + c).subtract_product(v, w[c]);
  }
}

// Householder reflectors as the published geqrf leaves them.
template <class E>
OZR_INLINE void factor_qr(Pack<E> a, int64_t m, int64_t n, Pack<E> tau) {
  using V = typename E::V;
  constexpr int together = is_pair<E> ? 2 : 4;  // columns whose sums fit the registers
  const V one = V{} + 1;
  for (int64_t k = 0; k < std::min(m, n); ++k) {
    // The column in units of about its largest number, so that no square and no inverse overflows. They are powers of
    // two: nothing is rounded, and their inverse only takes a subtraction of exponents.
    V largest = V{} + std::numeric_limits<typename E::Part>::min();
    // Beginning with the smallest normal number keeps `scale` finite even for a column of zeros.
    for (int64_t i = k; i < m; ++i) {
      const V s = size<E>(a(i, k));
      largest = s > largest ? s : largest;
    }
    using Bits = decltype(largest == largest);
    // The bits of infinity are exactly the exponent field, so they serve as its mask.
    const Bits exponents = Bits(V{} + std::numeric_limits<typename E::Part>::infinity());
    // `unit` is half the power of two in `largest`, and `scale` is its inverse. If the largest is
    // 6, that power is 4, `unit` is 2 and `scale` is 0.5, so that 6 becomes 3.
    const V unit = V(Bits(largest) & exponents) / 2, scale = V(exponents - (Bits(largest) & exponents));
    V below{};
    for (int64_t i = k + 1; i < m; ++i) below += square(scaled<E>(a(i, k), scale));
    const E diagonal = a(k, k), alpha = scaled(diagonal, scale);
    V length = below + square(alpha);
    for (size_t l = 0; l < sizeof(V) / sizeof(length[0]); ++l) length[l] = std::sqrt(length[l]);
    auto finished = below == 0;  // H = I
    if constexpr (is_pair<E>) finished &= alpha.im == 0;
    // The sign opposite to alpha's, so that alpha - beta cannot cancel. For the column (3, 4),
    // scaled to (1.5, 2), the length is 2.5 and beta -2.5. This gives 1.6 for tau, 2 / 4 = 0.5
    // below the diagonal and -2.5 * 2 = -5 on it.
    const V beta = finished ? alpha.re : alpha.re >= 0 ? -length : length;

    E factor = alpha;  // 1 / (alpha - beta)
    factor.re = finished ? one : alpha.re - beta;
    factor.invert();
    E scalar = alpha;  // (beta - alpha) / beta
    scalar.negate();
    scalar.re += beta;
    scalar.multiply(real_element<E>(one / (finished ? one : beta)));
    tau(k, 0) = scalar;
    // Finished lanes get their own diagonal back; the others return from the scaled units.
    a(k, k) = real_element<E>(finished ? diagonal.re : beta * unit);
    for (int64_t i = k + 1; i < m; ++i) {
      // The reflector is a quotient of two scaled numbers, so it needs no scaling back.
      E x = scaled<E>(a(i, k), scale);
      x.multiply(factor);
      a(i, k) = x;
    }

    // The columns to the right get H^H, while tau, stored before this, belongs to H.
    scalar.conjugate();
    int64_t j = k + 1;
    for (; j + together <= n; j += together) reflect<together>(a, m, k, j, scalar);
    for (; j < n; ++j) reflect<1>(a, m, k, j, scalar);
  }
}

// A NaN is not zero and is therefore not reported.
template <class R>
bool zero(R re, R im) {
  return re == 0 && im == 0;
}
// Written as a negation so that a NaN counts as not positive.
template <class R>
bool not_positive(R re, R) {
  return !(re > 0);
}

// The first diagonal element, counted from 1, that `bad` finds in one of the first `matrices` lanes; 0: none.
template <class E, class Bad>
int64_t first_bad(Pack<E> a, int64_t order, int64_t matrices, Bad bad) {
  // Goes through the diagonal first and the lanes second, so the first find is the earliest in the
  // pack. Lanes from `matrices` on are not looked at, as they belong to no matrix.
  for (int64_t k = 0; k < order; ++k)
    for (int64_t l = 0; l < matrices; ++l) {
      const E x = a(k, k);
      auto im = x.re[l] * 0;
      // Only an E larger than its real part has an imaginary one; otherwise `im` is a zero of the
      // right type wherever the real part is zero.
      if constexpr (sizeof(E) > sizeof(x.re)) im = x.im[l];
      if (bad(x.re[l], im)) return k + 1;
    }
  return 0;
}

// ---- The frame: arguments, packs, reports ----

struct Shape {
  int32_t layout;
  int64_t m, n, ld;
  // The leading dimension spans a row in row-major storage and a column otherwise: a 3 by 5 matrix
  // needs at least 5 or 3.
  bool fits() const { return ld >= std::max<int64_t>(1, layout == row_major ? n : m); }
};
bool known(int32_t layout) { return layout == row_major || layout == column_major; }

// step(pack, matrices in it) gives 0 or a pivot; the earliest one is the answer.
template <class T, class Step>
int64_t each_pack(const Shape& s, int32_t format, real_t<T>* ap, int64_t nm, Step step) {
  const Batch<T> batch(format, s.layout, ap, s.ld, s.m, s.n);
  int64_t earliest = 0;
  each_share<T>(format, nm, [&]<class E>(Share share) {
    const int64_t pivot = step(batch.template part<E>(share), share.matrices);
    // One number for all matrices: if one fails at 4 and another at 2, the answer is 2, without
    // telling which matrix it was.
    if (pivot > 0 && (earliest == 0 || pivot < earliest)) earliest = pivot;
  });
  return earliest;
}

template <class T>
void getrfnp(const int32_t* layout, ozr_in m, ozr_in n, real_t<T>* ap, ozr_in ldap, int64_t* info,
             const int32_t* format, ozr_in nm) {
  const Shape s{*layout, *m, *n, *ldap};
  *info = !known(*layout)           ? -1
          : *m < 0                  ? -2
          : *n < 0                  ? -3
          : !s.fits()               ? -5
          : !pack_width<T>(*format) ? -7
          : *nm < 0                 ? -8
                                    : 0;
  // A negative `info` is the position of the first bad argument. Empty matrices and nm = 0 pass
  // the checks.
  if (*info != 0) return;
  *info = each_pack<T>(s, *format, ap, *nm, [&]<class E>(Pack<E> a, int64_t matrices) {
    factor_lu(a, *m, *n);
    // Looks at the finished U, because elimination can turn a diagonal element into zero.
    return first_bad(a, std::min(*m, *n), matrices, zero<real_t<T>>);
  });
}

template <class T>
void getrinp(const int32_t* layout, ozr_in n, real_t<T>* ap, ozr_in ldap, real_t<T>* work, ozr_in lwork, int64_t* info,
             const int32_t* format, ozr_in nm) {
  const Shape s{*layout, *n, *n, *ldap};
  const int64_t width = pack_width<T>(*format);
  // One column of n elements for a whole pack. With n = 5 and packs of 4 complex matrices that
  // makes 5 * 4 * 2 = 40 real numbers. An unknown format has width 0 and is reported by its own
  // check.
  const int64_t needed = std::max<int64_t>(1, *n * width * int64_t{sizeof(T) / sizeof(real_t<T>)});
  *info = !known(*layout)                   ? -1
          : *n < 0                          ? -2
          : !s.fits()                       ? -4
          : *lwork < needed && *lwork != -1 ? -6
          : !width                          ? -8
          : *nm < 0                         ? -9
                                            : 0;
  if (*info != 0) return;
  // A query for the size still has its other arguments checked, but touches no matrix.
  if (*lwork == -1) {
    work[0] = static_cast<real_t<T>>(needed);
    return;
  }
  *info = each_pack<T>(s, *format, ap, *nm, [&]<class E>(Pack<E> a, int64_t matrices) {
    // Has to come before the inversion, which overwrites the pivots. Packs with a zero pivot are
    // inverted all the same, so that the other matrices in them get their results.
    const int64_t pivot = first_bad(a, *n, matrices, zero<real_t<T>>);
    // The work memory as a matrix whose rows are one E apart; only its column 0 is used.
    invert_lu(a, *n, Pack<E>{work, sizeof(E) / sizeof(real_t<T>), 0, sizeof(E::re) / sizeof(real_t<T>)});
    return pivot;
  });
}

template <class T>
void potrf(const int32_t* layout, const int32_t* uplo, ozr_in n, real_t<T>* ap, ozr_in ldap, int64_t* info,
           const int32_t* format, ozr_in nm) {
  const Shape s{*layout, *n, *n, *ldap};
  *info = !known(*layout)                    ? -1
          : *uplo != upper && *uplo != lower ? -2
          : *n < 0                           ? -3
          : !s.fits()                        ? -5
          : !pack_width<T>(*format)          ? -7
          : *nm < 0                          ? -8
                                             : 0;
  if (*info != 0) return;
  *info = each_pack<T>(s, *format, ap, *nm, [&]<class E>(Pack<E> a, int64_t matrices) {
    if (*uplo == upper) std::swap(a.row_step, a.column_step);  // U^H U = A where U^T conj(U) = A^T
    factor_cholesky(a, *n);
    // A failed pivot has kept its value, so it can still be found after the whole pack is done.
    return first_bad(a, *n, matrices, not_positive<real_t<T>>);
  });
}

// Needs no work memory.
template <class T>
void geqrf(const int32_t* layout, ozr_in m, ozr_in n, real_t<T>* ap, ozr_in ldap, real_t<T>* taup, real_t<T>* work,
           ozr_in lwork, int64_t* info, const int32_t* format, ozr_in nm) {
  const Shape s{*layout, *m, *n, *ldap};
  *info = !known(*layout)              ? -1
          : *m < 0                     ? -2
          : *n < 0                     ? -3
          : !s.fits()                  ? -5
          : *lwork < 1 && *lwork != -1 ? -8
          : !pack_width<T>(*format)    ? -10
          : *nm < 0                    ? -11
                                       : 0;
  if (*info != 0) return;
  // Set for a query and for a real call alike.
  work[0] = 1;
  if (*lwork == -1) return;
  const int64_t order = std::min(*m, *n);
  // The scalars are a batch of their own, one column of min(m, n) elements for each matrix, and
  // stay column-major whatever the layout of the matrices. The same share then picks the same
  // lanes from both.
  const Batch<T> matrices(*format, *layout, ap, *ldap, *m, *n), scalars(*format, column_major, taup, order, order, 1);
  each_share<T>(*format, *nm, [&]<class E>(Share share) {
    factor_qr(matrices.template part<E>(share), *m, *n, scalars.template part<E>(share));
  });
}

}  // namespace

// Matrices come as pointers to real numbers even for complex T, because a pack keeps real and
// imaginary parts in separate vectors.
#define EXPORT(p, T)                                                                                                  \
  OZR_EXPORT(void, ozr_lapack_ps_##p##getrfnp_compact_ps, getrfnp<T>, const int32_t*, ozr_in, ozr_in, real_t<T>*,     \
             ozr_in, int64_t*, const int32_t*, ozr_in)                                                                \
  OZR_EXPORT(void, ozr_lapack_ps_##p##getrinp_compact_ps, getrinp<T>, const int32_t*, ozr_in, real_t<T>*, ozr_in,     \
             real_t<T>*, ozr_in, int64_t*, const int32_t*, ozr_in)                                                    \
  OZR_EXPORT(void, ozr_lapack_ps_##p##potrf_compact_ps, potrf<T>, const int32_t*, const int32_t*, ozr_in, real_t<T>*, \
             ozr_in, int64_t*, const int32_t*, ozr_in)                                                                \
  OZR_EXPORT(void, ozr_lapack_ps_##p##geqrf_compact_ps, geqrf<T>, const int32_t*, ozr_in, ozr_in, real_t<T>*, ozr_in, \
             real_t<T>*, real_t<T>*, ozr_in, int64_t*, const int32_t*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
