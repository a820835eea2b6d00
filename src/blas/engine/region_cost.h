// How many threads the work of a BLAS routine is worth: by the time that one thread takes, as measured.
#pragma once

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/small_multiply.h"
#include "core/service/data_rates.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/serv.h"

namespace ozr::blas {

constexpr core::TeamCost region_cost{.late = 7};

// Also threads that are awake need some microseconds to begin, and to fetch their parts from the caller's cache.
// Shorter calls never ask how many there are.
inline int64_t threads_for(double microseconds, double shortest = 6, core::TeamCost cost = region_cost) {
  if (microseconds < shortest) return 1;
  return core::useful_threads(ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), microseconds, cost);
}

// Additions and multiplications of real numbers.
template <class T>
double operations_a_microsecond() {
  constexpr double a_byte = 100'000.0 / widest_vector * sizeof(double) / sizeof(real_t<T>);
  return vector_bytes() * a_byte;
}

// Who switches dynamic counts off gets threads for all.
template <class T>
int64_t threads_for_operations(double operations) {
  if (operations < 4000) return 1;  // the questions would take longer
  const double speed = operations_a_microsecond<T>();
  if (operations < 6 * speed && ozr_serv_get_dynamic()) return 1;
  return threads_for(operations / speed, 0);
}

// All or none for work that takes as long as reading the data: threads fetch them from the caller's cache, and a few of
// them take longer than the caller alone.
inline int64_t threads_to_read(double microseconds, double shortest = 6) {
  constexpr core::TeamCost cost{.late = 5, .a_thread = 0.25};  // as measured
  if (microseconds < shortest) return 1;
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  return core::worth_a_team(microseconds, threads, cost) ? threads : 1;
}

// `elements` that are read once, to copy them or for matrix-vector operations.
template <class T>
int64_t threads_for_elements(int64_t elements) {
  constexpr double shortest = 4.4;
  return threads_to_read(static_cast<double>(elements) * sizeof(T) / core::bytes_read_a_microsecond, shortest);
}

}  // namespace ozr::blas
