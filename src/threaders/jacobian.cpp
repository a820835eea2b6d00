// Jacobian matrices by central differences: each thread computes some columns, with a copy of the point of its own.
#include "ozr/jacobian.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/service/regions.h"
#include "ozr/blas.h"
#include "ozr/serv.h"

namespace ozr {
namespace {

using Clock = std::chrono::steady_clock;

// A thread's memory: the point, and the values on both sides of it.
template <class T>
struct Place {
  T *x, *above, *below;
};

// A step from x, decided and made in double also for single-precision functions.
template <class T>
T moved(T x, double by) {
  const bool absolute = std::abs(by) >= std::abs(static_cast<double>(x));
  return absolute ? static_cast<T>(x + static_cast<T>(by)) : static_cast<T>(x * (1 + by));
}

// f(x, values)
template <class T, class Function>
void column(int64_t j, int64_t m, double eps, const Place<T>& at, T* derivatives, Function f) {
  const T xj = at.x[j], above = moved(xj, eps), below = moved(xj, -eps);
  at.x[j] = above;
  f(at.x, at.above);
  at.x[j] = below;
  f(at.x, at.below);
  at.x[j] = xj;
  // Rounding has changed the steps: a short one would lose most digits of the quotient.
  const double distance = static_cast<double>(above) - static_cast<double>(below);
  const T scale = static_cast<T>(1 / distance);
  for (int64_t i = 0; i < m; ++i) derivatives[i] = (at.above[i] - at.below[i]) * scale;
}

// What a column took in the calling thread's last call, as programs mostly go on with the same function.
struct Habit {
  const void* function = nullptr;
  int64_t n = 0, m = 0;
  double microseconds = 0;
};
constinit thread_local Habit habit;

template <class T, class Function>
int32_t jacobian(const void* function, ozr_in pn, ozr_in pm, T* fjac, const T* x, const T* eps, Function f) {
  if (!pn || !pm || !fjac || !x || !eps || *pn < 1 || *pm < 1 || !(*eps > 0)) return OZR_TRS_INVALID;
  // All derivatives would seem to be 0 where rounding takes the step back.
  if (std::any_of(x, x + *pn, [&](T xj) { return moved<T>(xj, *eps) == moved<T>(xj, -*eps); })) return OZR_TRS_INVALID;
  const int64_t n = *pn, m = *pm, most = std::min<int64_t>(ozr_serv_get_max_threads(), n);
  const bool known = habit.function == function && habit.n == n && habit.m == m;
  const int64_t threads =
      known ? core::useful_threads(most, habit.microseconds * static_cast<double>(n), {.late = 3}) : most;
  const WorkArray<T> points(threads * n), above(threads * m), below(threads * m);
  if (!points || !above || !below) return OZR_TRS_NO_MEMORY;
  run_visible_team(threads, [&](Team team) {
    const Place<T> mine{&points[team.rank * n], &above[team.rank * m], &below[team.rank * m]};
    std::copy_n(x, n, mine.x);
    const Range columns = block_split(n, team.size, team.rank);
    const auto began = Clock::now();
    for (int64_t j = columns.first; j < columns.end(); ++j) column(j, m, *eps, mine, fjac + m * j, f);
    const std::chrono::duration<double, std::micro> taken = Clock::now() - began;
    if (team.master()) habit = {function, n, m, taken.count() / static_cast<double>(columns.count)};
  });
  return OZR_TRS_SUCCESS;
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  extern "C" OZR_API int32_t ozr_trs_##p##jacobi(ozr_trs_##p##function f, ozr_in n, ozr_in m, T* fjac, const T* x,   \
                                                 const T* eps) {                                                     \
    if (!f) return OZR_TRS_INVALID;                                                                                  \
    return jacobian(reinterpret_cast<const void*>(f), n, m, fjac, x, eps,                                            \
                    [=](const T* at, T* values) { f(m, n, at, values); });                                           \
  }                                                                                                                  \
  extern "C" OZR_API int32_t ozr_trs_##p##jacobix(ozr_trs_##p##functionx f, ozr_in n, ozr_in m, T* fjac, const T* x, \
                                                  const T* eps, void* data) {                                        \
    if (!f || !data) return OZR_TRS_INVALID;                                                                         \
    return jacobian(reinterpret_cast<const void*>(f), n, m, fjac, x, eps,                                            \
                    [=](const T* at, T* values) { f(m, n, at, values, data); });                                     \
  }
OZR_FOR_REAL(EXPORT)

}  // namespace ozr
