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

// Whether panels are faster than the published code: for many elements, or where they soon leave a small remainder.
template <class T>
bool worth_panels(int64_t m, int64_t n) {
  const int64_t order = std::min(m, n);
  return m * order >= (sizeof(T) == 4 ? 2200 : 1000) || (m <= 80 && order > 16);
}
constexpr int64_t width = 48;       // of a panel
constexpr int64_t at_a_time = 256;  // columns that receive a panel together

bool is_small(int64_t m, int64_t n) { return m <= most_small_rows && n <= most_small_reflectors; }

template <class T>
void geqrf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  using Panel = PanelQr<T, Alone>;
  const int64_t order = std::min(*m, *n);
  const auto finish = [&] {
    work[0] = T(static_cast<real_t<T>>(*n));
    *info = 0;
  };
  if (*m > 1 && order > 0 && is_small(*m, *n) && *lda >= *m && *lwork >= *n) {
    factor_small_orthogonal(*m, *n, a, *lda, tau);
    return finish();
  }
  const bool plain = order > 0 && *lda >= *m && *lwork >= *n;  // no question, no wrong argument
  const WorkArray<T> memory(plain && worth_panels<T>(*m, *n) ? Panel::work_size(1, width, at_a_time) + width * width
                                                             : -1);
  if (!memory) return call_lapack(PublishedQr<T>::geqrf, m, n, a, lda, tau, work, lwork, info);

  T* const t = memory.data();
  Panel panel({}, width, at_a_time, t + width * width);
  for (int64_t j = 0, columns; j < order; j += columns) {
    T* const corner = a + j * (*lda + 1);
    if (*m - j > 1 && is_small(*m - j, *n - j)) {
      factor_small_orthogonal(*m - j, *n - j, corner, *lda, tau + j);
      break;
    }
    const int64_t before_small = std::max(*m - most_small_rows, *n - most_small_reflectors) - j;
    columns = std::min({width, order - j, std::max<int64_t>(before_small, 1)});
    panel.factor(*m - j, columns, corner, *lda, tau + j, t, width);
    panel.apply(t, width, corner + columns * *lda, *lda, *n - j - columns);
  }
  finish();
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_x##p##geqrf, geqrf<T>, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
