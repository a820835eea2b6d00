// The loop of conjugate gradients squared around its three steps. The core runs it for real matrices, and a driver of
// the threaded library for complex ones.
#pragma once

#include <cmath>

#include "core/service/service.h"
#include "core/solver/threaded/iterative.h"
#include "ozr/blas.h"

namespace ozr::solver::cgs {

// Runs preconditioned conjugate gradients squared on several right sides at once, each a column of
// n. On entry x holds the right side, which moves into r, and x is cleared for the steps to fill.
// Each pass forms v from p by a product and a preconditioner solve, judges the size of v after the
// second step, and then takes a second product and solve of v off r. `loop` turns the outcome into
// the caller's status and error words.
template <class T>
double squared_norm(int64_t n, const T* x) {
  double sum = 0;
  // Summed in double even where T is single: an entry of 1e30 gives 1e60, beyond a float but well
  // within a double.
  for (int64_t i = 0; i < n; ++i) sum += std::norm(std::complex<double>(x[i]));
  return sum;
}

// Gives a Status; `solve_failed` tells of a preconditioner that failed. Each step takes CgsStepArguments.
template <class I, class T, class Begin, class Before, class After>
int passes(const threaded::CgsArguments<I, T>& a, Begin begin, Before before_product, After after_product,
           bool& solve_failed) {
  const int64_t n = *a.n, nrhs = *a.nrhs, length = n * nrhs, values = work_values(n, nrhs, a.words[threads]);
  if (*a.work_length != values * a.words[reals_a_value]) return wrong_work_length;
  T *const r = a.work, *const w = r + length, *const p = w + length, *const q = p + length, *const v = q + length;
  T* const scalars = v + length;
  auto* const first_norms = reinterpret_cast<real_t<T>*>(scalars + scalar_count * nrhs);
  std::fill(w, a.work + values, T(0));
  // This copy has to come before x is cleared, as the right side lies nowhere else.
  std::copy_n(a.x, length, r);
  std::fill_n(a.x, length, T(0));
  for (int64_t j = 0; j < nrhs; ++j) first_norms[j] = std::sqrt(squared_norm(n, r + j * n));

  const I op = a.words[transpose], type = a.words[matrix_type], one = 1, control[3] = {};
  // The product goes to w in full before v is written, so `from` may be v itself, as in the second
  // call of each pass. The plain product runs only where the preconditioner does not multiply.
  const auto operator_into_v = [&](const T* from) {
    if (!a.preconditioner->multiply(nrhs, from, w))
      threaded::product(threaded::ProductArguments<I, T>{.transpose = &op,
                                                         .n = a.n,
                                                         .nrhs = a.nrhs,
                                                         .type = &type,
                                                         .blocks_by_rows = control,
                                                         .control = control,
                                                         .ia = a.ia,
                                                         .ja = a.ja,
                                                         .values = a.values,
                                                         .x = from,
                                                         .y = w,
                                                         .block_size = &one});
    solve_failed = a.preconditioner->solve(nrhs, w, v) != 0;
    return !solve_failed;
  };
  I status = running;
  const int32_t team = a.words[threads];
  // The steps share these pointers, so the loop sees what they write to the status and the pass
  // count. It changes neither itself.
  const threaded::CgsStepArguments<I, T> step{.nrhs = a.nrhs,
                                              .n = a.n,
                                              .r = r,
                                              .x = a.x,
                                              .q = q,
                                              .p = p,
                                              .v = v,
                                              .shadow = a.shadow,
                                              .status = &status,
                                              .pass = a.pass,
                                              .scalars = scalars,
                                              .threads = &team};

  begin(step);
  for (double best = INFINITY;;) {
    before_product(step);
    if (status != running || !operator_into_v(p)) return status;
    after_product(step);
    if (status != running) return status;

    double error = 0;  // the size of the step just taken
    for (int64_t j = 0; j < nrhs; ++j) {
      const double relative = std::sqrt(squared_norm(n, v + j * n)) / first_norms[j];
      // A NaN is taken over and then stays, since no number compares greater than it. So a good
      // column cannot hide it, and the tolerance test fails.
      if (std::isnan(relative) || relative > error) error = relative;
    }
    if (a.words[prints]) ozr_serv_printf_s(" cgs-iteration:%2d.%12.3E\n", static_cast<int>(*a.pass), error);
    // Convergence and a failed solve both return `running`; only `solve_failed` tells them apart.
    if (error < a.real_words[tolerance] || !operator_into_v(v)) return running;
    const T minus_one = -1;
    const int64_t unit = 1;
    entry::axpy(&length, &minus_one, v, &unit, r, &unit);

    if (error > a.words[divergence_limit]) return diverged;
    best = std::min(best, error);
    // With a tolerance of 1e-8, some pass must have reached 1e-4 once the count is at `patience`.
    if (*a.pass >= a.words[patience] && best > std::sqrt(a.real_words[tolerance])) return too_slow;
    if (*a.pass >= a.words[most_passes]) return out_of_passes;
  }
}

template <class I, class T, class... Steps>
void loop(const threaded::CgsArguments<I, T>& a, Steps... steps) {
  bool solve_failed = false;
  *a.status = passes(a, steps..., solve_failed);
  a.words[solve_error] = *a.status == wrong_work_length ? -2 : solve_failed ? -3 : 0;
  // A failed solve can leave the status at `running`, so it is tested too. The shadow gets x only
  // if neither went wrong.
  if (*a.status != running || solve_failed) a.words[failed] = 1;
  else if (*a.copy_to_shadow) std::copy_n(a.x, int64_t{*a.n} * *a.nrhs, a.shadow);
}

}  // namespace ozr::solver::cgs
