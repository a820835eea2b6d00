// Compact storage: a batch of equal small matrices, as many of them in a pack as fill a vector register. A pack holds
// the first element of all its matrices, then the second one ...; of complex elements first the real parts.
#pragma once

#include <cstdint>

#include "common/builds.h"

namespace ozr::core {

// Matrices in a pack for the format codes 181, 182 and 183; 0 for any other code.
template <class T>
constexpr int64_t pack_width(int32_t format) {
  return format < 181 || format > 183 ? 0 : (int64_t{16} << (format - 181)) / sizeof(real_t<T>);
}

}  // namespace ozr::core
