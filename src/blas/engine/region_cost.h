// Starting a team takes some microseconds, as measured: in that time one thread is done with small problems.
#pragma once

#include "common/builds.h"

namespace ozr::blas {

// `operations`: additions and multiplications of real numbers.
template <class T>
bool outlasts_a_region(double operations) {
  return operations * sizeof(real_t<T>) >= 200'000 * sizeof(double);
}

}  // namespace ozr::blas
