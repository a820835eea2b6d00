// Sweeps of plane rotations along the columns of a matrix, which make the vectors of the published iterations. One
// column is carried from rotation to rotation in registers; the published loop stores it in between, and how long it
// takes hangs on where it lies in the library.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "common/vectors.h"
#include "ozr/blas.h"

namespace {

using namespace ozr;

// Rotation k turns a carried column and the next one, `next` elements further.
template <class R>
struct Sweep {
  const R *c, *s;
  int64_t count, step;  // 1 or -1, from rotation to rotation
  R sign;               // of the sines
  int64_t next;
};

// So many vectors of rows.
template <int bytes, int strips, class R>
void turn(const Sweep<R>& sweep, R* line) {
  using Pack = simd::Vector<R, bytes>;
  constexpr int64_t lanes = bytes / sizeof(R);
  Pack carried[strips];
#pragma GCC unroll 4
  for (int i = 0; i < strips; ++i) carried[i] = vector_at<bytes>(line + i * lanes);
  for (int64_t k = 0; k < sweep.count; ++k, line += sweep.next) {
    const R c = sweep.c[k * sweep.step], s = sweep.sign * sweep.s[k * sweep.step];
    const bool none = c == 1 && s == 0;  // what isn't finite must not spread then
#pragma GCC unroll 4
    for (int i = 0; i < strips; ++i) {
      const Pack x = carried[i], y = vector_at<bytes>(line + sweep.next + i * lanes);
      vector_at<bytes>(line + i * lanes) = none ? x : c * x + s * y;
      carried[i] = none ? y : c * y - s * x;
    }
  }
#pragma GCC unroll 4
  for (int i = 0; i < strips; ++i) vector_at<bytes>(line + i * lanes) = carried[i];
}

// Fewer rows than two such vectors have.
template <int bytes, class R>
void turn_rest(const Sweep<R>& sweep, int64_t rows, R* first) {
  constexpr int64_t lanes = bytes / sizeof(R);
  if (rows >= lanes) turn<bytes, 1>(sweep, first), first += lanes, rows -= lanes;
  if constexpr (lanes > 1)
    if (rows > 0) turn_rest<bytes / 2>(sweep, rows, first);
}

template <class R>
void turn_columns(const Sweep<R>& sweep, int64_t rows, R* first) {
  with_vectors<16, 32>([=]<int bytes> {  // wider ones would cross cache lines too often
    constexpr int64_t lanes = bytes / sizeof(R);
    int64_t r = 0;
    for (; r + 4 * lanes <= rows; r += 4 * lanes) turn<bytes, 4>(sweep, first + r);
    if (r + 2 * lanes <= rows) turn<bytes, 2>(sweep, first + r), r += 2 * lanes;
    turn_rest<bytes>(sweep, rows - r, first + r);
  });
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  extern "C" void __real_##p##lasr_(ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const real_t<T>*,            \
                                    const real_t<T>*, T*, ozr_in, size_t, size_t, size_t);                           \
  extern "C" void __wrap_##p##lasr_(ozr_letter side, ozr_letter pivot, ozr_letter direct, ozr_in m, ozr_in n,        \
                                    const real_t<T>* c, const real_t<T>* s, T* a, ozr_in lda, size_t, size_t,        \
                                    size_t) {                                                                        \
    if (!is(side, 'r') || !is(pivot, 'v') || !(is(direct, 'f') || is(direct, 'b')) || *m < 4 || *n < 2 || *lda < *m) \
      return __real_##p##lasr_(side, pivot, direct, m, n, c, s, a, lda, 1, 1, 1);                                    \
    constexpr int64_t parts = sizeof(T) / sizeof(real_t<T>); /* complex numbers turn like pairs of rows */           \
    const int64_t ld = parts * *lda, last = *n - 2;                                                                  \
    auto* const columns = reinterpret_cast<real_t<T>*>(a);                                                           \
    if (is(direct, 'f')) turn_columns<real_t<T>>({c, s, *n - 1, 1, 1, ld}, parts * *m, columns);                     \
    else turn_columns<real_t<T>>({c + last, s + last, *n - 1, -1, -1, -ld}, parts * *m, columns + (last + 1) * ld);  \
  }
OZR_FOR_ELEMENTS(EXPORT)
