// The serial QR factorization: panels by halves, each applied to the columns on its right.
#include "common/work.h"
#include "core/lapack/panel_qr.h"
#include "core/lapack/published.h"
#include "core/lapack/small_factors.h"

#define DECLARE(p, T) extern "C" void p##geqrf_(...);
OZR_FOR_ELEMENTS(DECLARE)
#undef DECLARE

namespace ozr::core {
namespace {

template <class T>
struct PublishedQr;
#define DEFINE(p, T)                         \
  template <>                                \
  struct PublishedQr<T> {                    \
    static constexpr auto geqrf = p##geqrf_; \
  };
OZR_FOR_ELEMENTS(DEFINE)

constexpr int64_t small = 5000;     // elements below which the published code is as fast
constexpr int64_t width = 48;       // of a panel
constexpr int64_t at_a_time = 256;  // columns that receive a panel together

template <class T>
void geqrf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  using Panel = PanelQr<T, Alone>;
  const int64_t order = std::min(*m, *n);
  if (*m > 1 && order > 0 && *m <= most_small_rows && *n <= most_small && *lda >= *m && *lwork >= *n) {
    factor_small_orthogonal(*m, *n, a, *lda, tau);
    work[0] = T(static_cast<real_t<T>>(*n));
    *info = 0;
    return;
  }
  const bool plain = *m * order >= small && *lda >= *m && *lwork >= *n;  // no question, no wrong argument
  const WorkArray<T> memory(plain ? Panel::work_size(1, width, at_a_time) + width * width : -1);
  if (!memory) return call_lapack(PublishedQr<T>::geqrf, m, n, a, lda, tau, work, lwork, info);

  T* const t = memory.data();
  Panel panel({}, width, at_a_time, t + width * width);
  for (int64_t j = 0; j < order; j += width) {
    const int64_t columns = std::min(width, order - j), right = j + columns;
    panel.factor(*m - j, columns, a + j * (*lda + 1), *lda, tau + j, t, width);
    panel.apply(t, width, a + j + right * *lda, *lda, *n - right);
  }
  work[0] = T(static_cast<real_t<T>>(*n));
  *info = 0;
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_x##p##geqrf, geqrf<T>, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
