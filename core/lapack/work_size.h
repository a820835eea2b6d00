// How routines answer a question for their workspace.
#pragma once

#include <cmath>
#include <limits>

#include "common/builds.h"

namespace ozr::lapack {

// A size as an element of work: rounded up, so that reading it back never gives too little.
template <class T>
T work_size(int64_t size) {
  auto stored = static_cast<real_t<T>>(size);
  if (static_cast<long double>(stored) < size) stored = std::nextafter(stored, std::numeric_limits<real_t<T>>::max());
  return T(stored);
}

}  // namespace ozr::lapack
