// Q applied to a matrix, one reflector after the other. The published routines write a one into each stored reflector
// meanwhile, and conjugate rows of them, though other threads may be using the same Q.
#include <algorithm>
#include <cstddef>

#include "common/builds.h"
#include "common/letters.h"
#include "common/work.h"
#include "core/transpose/kernels.h"
#include "ozr/blas.h"

namespace {

using namespace ozr;

// C := H*C for H = I - tau*v*v^H, or C*H.
template <class T>
OZR_HOT void from_left(int64_t length, const T* __restrict v, T tau, int64_t columns, T* __restrict c, int64_t ldc) {
  constexpr int64_t piece = 512;  // a single sum would gather the errors of a long column
  for (; columns > 0; --columns, c += ldc) {
    T sum = 0;
    for (int64_t first = 0; first < length; first += piece) {
      T part = 0;
      for (int64_t i = first, end = std::min(first + piece, length); i < end; ++i) part += conjugate(v[i]) * c[i];
      sum += part;
    }
    sum *= tau;
    for (int64_t i = 0; i < length; ++i) c[i] -= sum * v[i];
  }
}

template <class T>
OZR_HOT void from_right(int64_t length, const T* __restrict v, T tau, int64_t rows, T* __restrict c, int64_t ldc,
                        T* __restrict sums) {
  std::fill_n(sums, rows, T(0));
  for (int64_t j = 0; j < length; ++j)
    for (int64_t i = 0; i < rows; ++i) sums[i] += c[i + j * ldc] * v[j];
  for (int64_t j = 0; j < length; ++j) {
    const T factor = tau * conjugate(v[j]);
    for (int64_t i = 0; i < rows; ++i) c[i + j * ldc] -= sums[i] * factor;
  }
}

// The reflectors of one Q, in columns or rows of a matrix or in a packed triangle.
template <class T>
struct UnblockedQ {
  int64_t order, k;
  bool backward, rowwise;     // the last reflector ends with the one in the last row of Q; v^H is stored
  const T* first;             // the first v without its one
  int64_t step, next, later;  // to the next element, to the next v, and how much farther to each after that
  const T* tau;

  // False: there is no memory, and nothing is done.
  bool apply(bool left, bool adjoint, int64_t others, T* c, int64_t ldc, T* work) const {
    if (!left && others < order) {  // few rows are short columns: their adjoint takes that of Q
      const WorkArray<T> turned(order * others);
      if (!turned) return false;
      kernel::omatcopy2_seq('C', 'C', others, order, T(1), c, ldc, 1, turned.data(), order, 1);
      const bool done = apply(true, !adjoint, others, turned.data(), order, work);
      kernel::omatcopy2_seq('C', 'C', order, others, T(1), turned.data(), order, 1, c, ldc, 1);
      return done;
    }
    const WorkArray<T> v(order);
    if (!v) return false;
    const bool ascending = (left == adjoint) == (backward == rowwise);
    for (int64_t done = 0; done < k; ++done) {
      const int64_t i = ascending ? done : k - 1 - done, one = backward ? order - k + i : i;
      if (tau[i] == T(0)) continue;
      const int64_t length = backward ? one + 1 : order - one;
      copy(i, length - 1, v.data() + !backward);
      v[backward ? one : 0] = 1;
      const T factor = adjoint != rowwise ? conjugate(tau[i]) : tau[i];
      T* const part = c + (backward ? 0 : one) * (left ? 1 : ldc);
      if (left) from_left(length, v.data(), factor, others, part, ldc);
      else from_right(length, v.data(), factor, others, part, ldc, work);
    }
    return true;
  }

 private:
  void copy(int64_t i, int64_t length, T* to) const {
    const T* const v = first + i * next + i * (i - 1) / 2 * later;
    for (int64_t l = 0; l < length; ++l) to[l] = rowwise ? conjugate(v[l * step]) : v[l * step];
  }
};

template <class T>
struct ApplyArguments {
  ozr_letter side, trans;
  int64_t m, n;
  T* c;
  int64_t ldc;
  T* work;

  bool left() const { return is(side, 'l'); }
  int64_t order() const { return left() ? m : n; }
  int64_t others() const { return left() ? n : m; }
  bool right() const {
    return (left() || is(side, 'r')) && (is(trans, 'n') || is(trans, is_complex<T> ? 'c' : 't')) &&
           std::min(m, n) >= 0 && ldc >= std::max<int64_t>(m, 1);
  }
  bool run(const UnblockedQ<T>& q) const { return q.apply(left(), !is(trans, 'n'), others(), c, ldc, work); }
};

// Gives false, and does nothing, if an argument is wrong or memory is missing.
template <bool backward, bool rowwise, class T>
bool apply_full(const ApplyArguments<T>& to, int64_t k, const T* a, int64_t lda, const T* tau) {
  const int64_t order = to.order();
  if (!to.right() || k < 0 || k > order || lda < std::max<int64_t>(rowwise ? k : order, 1)) return false;
  const int64_t step = rowwise ? lda : 1, across = rowwise ? 1 : lda;
  return to.run(
      {order, k, backward, rowwise, backward ? a : a + step, step, backward ? across : across + step, 0, tau});
}
template <class T>
bool apply_packed(const ApplyArguments<T>& to, ozr_letter uplo, const T* ap, const T* tau) {
  const bool upper = is(uplo, 'u');
  const int64_t order = to.order(), k = order - 1;
  if (!to.right() || !(upper || is(uplo, 'l'))) return false;
  if (k < 1) return true;
  auto below = to;
  if (!upper) below.c += to.left() ? 1 : to.ldc;
  return below.run({k, k, upper, false, ap + (upper ? 1 : 2), 1, upper ? 2 : order, upper ? 1 : -1, tau});
}

}  // namespace

// The published routines do the rest, and report wrong arguments.
#define EXPORT_FULL(name, T, backward, rowwise)                                                                    \
  extern "C" void __real_##name##_(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, \
                                   ozr_in, T*, int64_t*, size_t, size_t);                                          \
  extern "C" void __wrap_##name##_(ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a,    \
                                   ozr_in lda, const T* tau, T* c, ozr_in ldc, T* work, int64_t* info, size_t,     \
                                   size_t) {                                                                       \
    if (apply_full<backward, rowwise, T>({side, trans, *m, *n, c, *ldc, work}, *k, a, *lda, tau)) *info = 0;       \
    else __real_##name##_(side, trans, m, n, k, a, lda, tau, c, ldc, work, info, 1, 1);                            \
  }
#define EXPORT_PACKED(name, T)                                                                                         \
  extern "C" void __real_##name##_(ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*, ozr_in, \
                                   T*, int64_t*, size_t, size_t, size_t);                                              \
  extern "C" void __wrap_##name##_(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_in m, ozr_in n,             \
                                   const T* ap, const T* tau, T* c, ozr_in ldc, T* work, int64_t* info, size_t,        \
                                   size_t, size_t) {                                                                   \
    if (apply_packed<T>({side, trans, *m, *n, c, *ldc, work}, uplo, ap, tau)) *info = 0;                               \
    else __real_##name##_(side, uplo, trans, m, n, ap, tau, c, ldc, work, info, 1, 1, 1);                              \
  }
#define EXPORT(form, packed, T)          \
  EXPORT_FULL(form##2r, T, false, false) \
  EXPORT_FULL(form##2l, T, true, false)  \
  EXPORT_FULL(form##l2, T, false, true)  \
  EXPORT_FULL(form##r2, T, true, true)   \
  EXPORT_PACKED(packed##mtr, T)
#define EXPORT_REAL(p, T) EXPORT(p##orm, p##op, T)
#define EXPORT_COMPLEX(p, T) EXPORT(p##unm, p##up, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
