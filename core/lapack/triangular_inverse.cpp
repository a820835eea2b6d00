// The inverse of a small triangle, some columns at a time: each is the solution for a column of the identity, and those
// that are still to come don't need its place.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"

#define DECLARE(p, T) extern "C" void p##trtri_(...);
OZR_FOR_ELEMENTS(DECLARE)
#undef DECLARE

namespace {

using namespace ozr;

template <class T>
void invert_triangle(void (*published)(...), ozr_letter uplo, ozr_letter diag, ozr_in size, T* a, ozr_in lda,
                     int64_t* info) {
  constexpr int64_t least = 8, most = 80, together = 32;  // as measured
  const int64_t n = *size;
  const bool upper = is(uplo, 'U'), unit = is(diag, 'U');
  const auto has_numbers = [&] {  // the published routine can take 1 / NaN for 0
    for (int64_t k = 0; k < n; ++k)
      if (const T pivot = a[k * (*lda + 1)]; pivot != pivot) return false;
    return true;
  };
  if ((n < least && (*lda < n || unit || has_numbers())) || n > most || *lda < n || !(upper || is(uplo, 'L')) ||
      !(unit || is(diag, 'N')))
    return core::call_lapack(published, uplo, diag, size, a, lda, info);
  *info = 0;
  for (int64_t k = 0; k < n && !unit; ++k)
    if (a[k * (*lda + 1)] == T(0)) return void(*info = k + 1);

  const T one = 1;
  real_t<T> memory[most * together * sizeof(T) / sizeof(real_t<T>)];
  T* const x = reinterpret_cast<T*>(memory);
  for (int64_t done = 0; done < n;) {
    const int64_t count = std::min(together, n - done), order = n - done, first = upper ? order - count : done;
    T* const triangle = upper ? a : a + done * (*lda + 1);  // what is left of it
    std::fill_n(x, order * count, T(0));
    for (int64_t j = 0; j < count; ++j) x[j * (order + 1) + (upper ? order - count : 0)] = one;
    kernel::trsm("L", uplo, "N", diag, &order, &count, &one, triangle, lda, x, &order);
    for (int64_t j = 0; j < count; ++j) {
      const int64_t k = first + j, from = upper ? 0 : k + unit, end = upper ? k + !unit : n;
      std::copy_n(x + j * order + from - (upper ? 0 : done), end - from, a + k * *lda + from);
    }
    done += count;
  }
}

}  // namespace

#define EXPORT(p, T)                                                                                           \
  extern "C" OZR_API void ozr_lapack_x##p##trtri(ozr_letter uplo, ozr_letter diag, ozr_in n, T* a, ozr_in lda, \
                                                 int64_t* info) {                                              \
    invert_triangle(p##trtri_, uplo, diag, n, a, lda, info);                                                   \
  }
OZR_FOR_ELEMENTS(EXPORT)
