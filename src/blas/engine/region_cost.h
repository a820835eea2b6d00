// Starting a team takes some microseconds, as measured: in that time one thread is done with small problems.
#pragma once

#include "common/builds.h"
#include "core/service/regions.h"
#include "ozr/serv.h"

namespace ozr::blas {

// Whether `work` is worth the start of a team that usually outlasts `region` of it.
inline bool outlasts(double work, double region) { return work >= region && work >= region * ozr_core_region_weight(); }

// `operations`: additions and multiplications of real numbers. Who switches dynamic counts off gets threads for all.
template <class T>
bool outlasts_a_region(double operations) {
  return outlasts(operations * sizeof(real_t<T>), 600'000 * sizeof(double)) || !ozr_serv_get_dynamic();
}

// `elements` that are read once, to copy them or for matrix-vector operations.
template <class T>
bool worth_threads(int64_t elements) {
  constexpr int64_t bytes_a_region = 400'000;  // as measured
  return outlasts(static_cast<double>(elements) * sizeof(T), bytes_a_region);
}

}  // namespace ozr::blas
