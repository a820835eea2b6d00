// Sweeps of plane rotations along the columns of a matrix, which make the vectors of the published iterations. One
// column is carried from rotation to rotation in registers; the published loop stores it in between, and how long it
// takes hangs on where it lies in the library.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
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

template <class R>
OZR_HOT void turn_columns(const Sweep<R> sweep, int64_t rows, R* first) {
  constexpr int64_t block = 32;
  for (; rows > 0; rows -= block, first += block) {
    const int64_t count = std::min(block, rows);
    R carried[block];
    std::copy_n(first, count, carried);
    R* line = first;
    for (int64_t k = 0; k < sweep.count; ++k, line += sweep.next) {
      const R c = sweep.c[k * sweep.step], s = sweep.sign * sweep.s[k * sweep.step];
      const R* const next = line + sweep.next;
      if (c == 1 && s == 0) {  // what isn't finite must not spread
        std::copy_n(carried, count, line);
        std::copy_n(next, count, carried);
        continue;
      }
#pragma GCC ivdep
      for (int64_t i = 0; i < count; ++i) {
        const R x = carried[i], y = next[i];
        line[i] = c * x + s * y;
        carried[i] = c * y - s * x;
      }
    }
    std::copy_n(carried, count, line);
  }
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
