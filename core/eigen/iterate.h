// The caller's side of the contour solver's reverse communication.
#pragma once

#include "common/work.h"
#include "core/eigen/contour.h"
#include "ozr/transpose.h"

namespace ozr::contour {

// Gives an Info, and leaves the vectors by columns. The problem answers the requests, each with an Info:
//   times_a(x, y), times_b(x, y), filter(x, y) on blocks by rows;  T filter_at(T e)
template <class T, class Problem>
int64_t iterate(Search<T>& s, Problem& problem) {
  WorkArray<T> work(s.n * s.m0), aq(s.m0 * s.m0), sq(s.m0 * s.m0), filter_values(s.m0);
  WorkArray<std::complex<T>> workc(s.n * s.m0);
  if (!work || !aq || !sq || !filter_values || !workc) return no_memory;
  int64_t job = start, info = success;
  while (job != done && info == success) {
    Entries<T>::reverse(&job, &s.n, nullptr, work.data(), workc.data(), aq.data(), sq.data(), s.fpm, &s.worst, &s.loop,
                        &s.emin, &s.emax, &s.m0, s.values, s.vectors, &s.found, s.residuals, &info,
                        filter_values.data());
    if (job == multiply_by_a) info = problem.times_a(s.vectors, work.data());
    if (job == multiply_by_b) info = problem.times_b(s.vectors, work.data());
    if (job == apply_filter) info = problem.filter(work.data(), s.vectors);
    if (job == evaluate_filter)
      for (int64_t j = 0; j < s.m0; ++j) filter_values[j] = problem.filter_at(s.values[j]);
  }
  if (job == done && info >= 0) entry::omatcopy('C', 'T', s.m0, s.n, T(1), work.data(), s.m0, s.vectors, s.n);
  return info;
}

}  // namespace ozr::contour
