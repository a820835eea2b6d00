// Reports of wrong arguments, for all routines that come in several precisions.
#pragma once

#include <string_view>

#include "common/builds.h"
#include "core/service/service.h"

namespace ozr {

// Reports argument -info when info is negative; true then, and the routine returns. Its name comes without the letter
// of its precision.
template <class T>
bool rejected(std::string_view routine, int64_t info) {
  if (info >= 0) return false;
  const int64_t position = -info;
  char full[16];
  std::fill(full, std::end(full), ' ');
  full[0] = static_cast<char>(letter<T> - 'a' + 'A');
  routine.copy(full + 1, sizeof full - 1);
  ozr_serv_xerbla(full, &position, sizeof full);
  return true;
}

}  // namespace ozr
