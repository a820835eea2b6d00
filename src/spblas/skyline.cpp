// Entries for matrices in skyline storage (SKY): the rows of a lower triangle, or the columns of an upper one, each
// from its first entry to the diagonal. The base of the pointers is what the first one says.
#include "spblas/skyline.h"

#include "spblas/entries.h"
#include "spblas/operations.h"

namespace ozr::spblas {
namespace {

struct SkylineFormat : BlockLetters {
  // A general or unknown type is the identity.
  template <class T>
  static Code product(char transa, const char* matdescra) {
    const char type = matrix_type(matdescra[0]);
    if (!type || type == 'g') return {operation<T>(transa), 'd', 'l', 'u'};
    return {operation<T>(transa), type, lower_or_upper(matdescra[1]), ones_or_stored(matdescra[2])};
  }

  // Calls f(code, rows). The columns of an upper triangle are the rows of its transpose.
  template <class T, class I, class F>
  static void with_rows(Code code, int64_t m, int64_t k, const T* val, const I* pntr, F f) {
    if (code.triangle == 'l') f(code, Skyline<T, I>(code, m, k, val, pntr));
    else f(of_transpose(code), Skyline<T, I>(code, k, m, val, pntr));
  }

  template <class T, class I>
  static void multiply(Code code, int, bool, const I* m, const I* n, const I* k, const T* alpha, const T* val,
                       const I* pntr, const I*, const I*, const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
    if (*m == 0 || *n == 0 || *k == 0) return;
    with_rows(code, *m, *k, val, pntr, [&](Code of_rows, const auto& a) {
      spblas::multiply(of_rows, a, false, *alpha, b, *ldb, *beta, c, *ldc, *n);
    });
  }
  template <class T, class I>
  static void solve(Code code, int, bool, const I* m, const I* n, const T* alpha, const T* val, const I* pntr, const I*,
                    const I*, const T* b, const I* ldb, T* c, const I* ldc) {
    with_rows(code, *m, *m, val, pntr,
              [&](Code of_rows, const auto& a) { spblas::solve(of_rows, a, false, *alpha, b, *ldb, c, *ldc, *n); });
  }
};

// Two arrays hold a skyline; the places of the other two are not looked at.
constexpr auto skymv = [](auto op, auto m, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mv(SkylineFormat(), op, m, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skymm = [](auto op, auto m, auto n, auto k, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  mm(SkylineFormat(), op, m, n, k, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysv = [](auto op, auto m, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sv(SkylineFormat(), op, m, alpha, descr, val, pntr, pntr, pntr, a...);
};
constexpr auto skysm = [](auto op, auto m, auto n, auto alpha, auto descr, auto val, auto pntr, auto... a) {
  sm(SkylineFormat(), op, m, n, alpha, descr, val, pntr, pntr, pntr, a...);
};

}  // namespace

OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_SKY, OZR_SPBLAS_EXPORT)

}  // namespace ozr::spblas
