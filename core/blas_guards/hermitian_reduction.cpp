// A small generalized Hermitian eigenproblem becomes an ordinary one. Where the published routine works along rows of
// the factor, it conjugates them meanwhile, though other threads may be using the same factor.
#include "common/builds.h"
#include "common/letters.h"
#include "core/lapack/kernels.h"

namespace {

using namespace ozr;

constexpr int64_t most_rows = 64;  // rows of a block that the published driver hands over

// A := inv(U^H)*A*inv(U), of which the upper triangle is stored, or L^H*A*L with the lower one.
template <class T>
void reduce_by_rows(bool upper, int64_t n, T* a, int64_t lda, const T* b, int64_t ldb) {
  const ozr_letter uplo = upper ? "U" : "L";
  const int64_t one = 1;
  const T sign = upper ? -1 : 1;
  real_t<T> room[4 * most_rows];  // complex numbers would be filled with zeros first
  T *const x = reinterpret_cast<T*>(room), *const y = x + most_rows;  // column k of A and of the factor's adjoint
  for (int64_t k = 0; k < n; ++k) {
    const int64_t first = upper ? k + 1 : 0, count = upper ? n - k - 1 : k;
    T *const row = a + k + first * lda, *const rest = a + first * (lda + 1);
    const T* const factor = b + first * (ldb + 1);
    const real_t<T> pivot = b[k * (ldb + 1)].real(), scale = upper ? 1 / pivot : pivot;
    const real_t<T> diagonal = a[k * (lda + 1)].real(), reduced = diagonal * scale * scale;
    for (int64_t i = 0; i < count; ++i) {
      x[i] = conjugate(row[i * lda]);
      y[i] = conjugate(b[k + (first + i) * ldb]);
    }
    if (upper)
      for (int64_t i = 0; i < count; ++i) x[i] *= scale;
    else kernel::trmv(uplo, "C", "N", &count, factor, &ldb, x, &one);
    const real_t<T> half = upper ? -reduced / 2 : diagonal / 2;
    for (int64_t i = 0; i < count; ++i) x[i] += half * y[i];
    kernel::her2(uplo, &count, &sign, x, &one, y, &one, rest, &lda);
    for (int64_t i = 0; i < count; ++i) x[i] += half * y[i];
    if (upper) kernel::trsv(uplo, "C", "N", &count, factor, &ldb, x, &one);
    else
      for (int64_t i = 0; i < count; ++i) x[i] *= scale;
    for (int64_t i = 0; i < count; ++i) row[i * lda] = conjugate(x[i]);
    a[k * (lda + 1)] = reduced;
  }
}

}  // namespace

#define EXPORT(p, T)                                                                                              \
  extern "C" void __real_##p##hegs2_(ozr_in, ozr_letter, ozr_in, T*, ozr_in, const T*, ozr_in, int64_t*, size_t); \
  extern "C" void __wrap_##p##hegs2_(ozr_in itype, ozr_letter uplo, ozr_in n, T* a, ozr_in lda, const T* b,       \
                                     ozr_in ldb, int64_t* info, size_t length) {                                  \
    const bool upper = is(uplo, 'u');                                                                             \
    if (upper != (*itype == 1) || *n > most_rows)                                                                 \
      return __real_##p##hegs2_(itype, uplo, n, a, lda, b, ldb, info, length);                                    \
    reduce_by_rows(upper, *n, a, *lda, b, *ldb);                                                                  \
    *info = 0;                                                                                                    \
  }
OZR_FOR_COMPLEX(EXPORT)
