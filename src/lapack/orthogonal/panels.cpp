// Single panels on all threads: geqrf_pf, gelqf_pf and geqlf_pf with the triangular factor T of the block reflector,
// geqrf_pfnr without. An LQ panel is the QR panel of its adjoint, and a QL panel that of the matrix with rows and
// columns in reverse order; both are factored in a copy.
#include "lapack/orthogonal/by_rows.h"

namespace ozr::lapack {
namespace {

// Threads for a panel, so that each gets more of its length than the panel is wide.
int64_t panel_threads(int64_t length, int64_t width, int64_t most) {
  if (most <= 1 || length / most > width) return std::max<int64_t>(most, 1);
  const int64_t fewer = (length - 1) / width;
  return ozr_serv_get_dynamic() & 1 ? std::clamp<int64_t>(fewer, 1, most) : 1;
}

template <class T>
void geqrf_pfnr(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork) {
  const int64_t order = std::min(*m, *n), most = ozr_serv_get_max_threads();
  if (order < 1) return;
  const int64_t threads = *m / most > order && *n * most <= *lwork ? most : 1;
  const QrByRows<T> qr{*m, *n, a, *lda, tau, std::min<int64_t>(order, 64)};
  if (const WorkArray<T> memory(qr.work_size(threads)); memory) {
    if (threads > 1) OZR_ROAD("lapack.panel");
    return qr.run(threads, memory.data());
  }
  int64_t ignored;
  kernel::geqr2(m, n, a, lda, tau, work, &ignored);
}

// The panel with T, upper triangular. False without memory.
template <class T>
bool factor_panel(int64_t threads, int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt) {
  const QrByRows<T> qr{m, n, a, lda, tau, std::min(m, n)};
  const WorkArray<T> memory(qr.work_size(threads));
  if (!memory) return false;
  if (threads > 1) OZR_ROAD("lapack.panel");
  qr.run(threads, memory.data(), t, ldt);
  return true;
}

template <class T>
void geqrf_pf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* t, ozr_in ldt, T*, const real_t<T>*, int64_t* info) {
  if (*m == 0 || *n == 0) return;
  *info = 0;
  const bool small = *m <= 5000 && *n <= 200;
  const int64_t threads = small || *m <= *n ? 1 : panel_threads(*m, *n, ozr_serv_get_max_threads());
  if (factor_panel(threads, *m, *n, a, *lda, tau, t, *ldt)) return;

  const int64_t k = std::min(*m, *n);
  kernel::geqr2(m, &k, a, lda, tau, t, info);
  for (int64_t j = k; j < *n; j += k) {  // `t` has room for k columns at a time
    const int64_t count = std::min(k, *n - j);
    kernel::orm2r("L", is_complex<T> ? "C" : "T", m, &count, &k, a, lda, tau, a + j * *lda, lda, t, info);
  }
  kernel::larft("F", "C", m, &k, a, lda, tau, t, ldt);
}

// How a panel of another kind becomes a QR panel: element (i, j) of that one is element (i, j) of this view, or its
// conjugate.
template <class T>
struct View {
  T* first;
  int64_t down, across;  // steps
  bool conjugated;
  T& operator()(int64_t i, int64_t j) const { return first[i * down + j * across]; }
  T value(int64_t i, int64_t j) const { return as_seen((*this)(i, j)); }
  T as_seen(T x) const { return is_complex<T> && conjugated ? conjugate(x) : x; }
};

struct Lq {
  static constexpr bool rows = true;
  template <class T>
  static View<T> view(int64_t, int64_t, T* a, int64_t lda) {
    return {a, lda, 1, true};
  }
  template <class T>
  static void unblocked(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* t, ozr_in ldt, T* work) {
    int64_t ignored, k = std::min(*m, *n);
    kernel::gelq2(m, n, a, lda, tau, work, &ignored);
    kernel::larft("F", "R", n, &k, a, lda, tau, t, ldt);
  }
};
struct Ql {
  static constexpr bool rows = false;
  template <class T>
  static View<T> view(int64_t m, int64_t n, T* a, int64_t lda) {
    return {a + m - 1 + (n - 1) * lda, -1, -lda, false};
  }
  template <class T>
  static void unblocked(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* t, ozr_in ldt, T* work) {
    int64_t ignored, k = std::min(*m, *n);
    kernel::geql2(m, n, a, lda, tau, work, &ignored);
    kernel::larft("B", "C", m, &k, a + (*n - k) * *lda, lda, tau, t, ldt);
  }
};

template <class T, class Kind>
bool factor_copy(int64_t threads, int64_t m, int64_t n, T* a, int64_t lda, T* tau, T* t, int64_t ldt) {
  const int64_t length = Kind::rows ? n : m, width = Kind::rows ? m : n, k = std::min(m, n);
  const WorkArray<T> memory(length * width + k * k + k);
  if (!memory) return false;
  T *const copy = memory.data(), *const factor = copy + length * width, *const scalars = factor + k * k;
  const View<T> view = Kind::view(m, n, a, lda);
  const auto on_rows = [&](auto body) {
    run_team(threads, [&](Team team) {
      const Range mine = block_split(length, team.size, team.rank);
      const auto own = body;  // or what it captured is read again after each store
      for (int64_t j = 0; j < width; ++j)
        for (int64_t i = mine.first; i < mine.end(); ++i) own(i, j);
    });
  };
  on_rows([=](int64_t i, int64_t j) { copy[i + j * length] = view.value(i, j); });
  if (!factor_panel(threads, length, width, copy, length, scalars, factor, k)) return false;
  on_rows([=](int64_t i, int64_t j) { view(i, j) = view.as_seen(copy[i + j * length]); });

  // The scalars and T keep their places in an LQ panel; in a QL panel they are in reverse order too.
  for (int64_t j = 0; j < k; ++j) {
    tau[Kind::rows ? j : k - 1 - j] = scalars[j];
    for (int64_t i = 0; i <= j; ++i)
      (Kind::rows ? t[i + j * ldt] : t[k - 1 - i + (k - 1 - j) * ldt]) = factor[i + j * k];
  }
  return true;
}

template <class T, class Kind>
void factor_other(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* t, ozr_in ldt, T* work, ozr_in lwork,
                  int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (*info != 0 || *m == 0 || *n == 0) return;
  const int64_t length = Kind::rows ? *n : *m, width = Kind::rows ? *m : *n, most = ozr_serv_get_max_threads();
  if (*lwork == -1) {
    work[0] = work_size<T>(width * most + (Kind::rows && is_complex<T> ? length : 0));
    return;
  }
  const int64_t threads = panel_threads(length, width, std::min(most, (*lwork + 1) / width));
  if (!factor_copy<T, Kind>(threads, *m, *n, a, *lda, tau, t, *ldt))
    Kind::unblocked(m, n, a, lda, tau, t, ldt, *lwork >= width ? work : t);
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##geqrf_pfnr, geqrf_pfnr<T>, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in)           \
  OZR_EXPORT(void, ozr_lapack_##p##geqrf_pf, geqrf_pf<T>, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*,           \
             const real_t<T>*, int64_t*)                                                                            \
  OZR_EXPORT(void, ozr_lapack_##p##gelqf_pf, (factor_other<T, Lq>), ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*, \
             ozr_in, int64_t*)                                                                                      \
  OZR_EXPORT(void, ozr_lapack_##p##geqlf_pf, (factor_other<T, Ql>), ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*, \
             ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
