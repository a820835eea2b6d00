// Argument errors of the published BLAS/LAPACK come to us.
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/common/published.h"
#include "core/service/service.h"

int64_t& ozr::core::reported_argument() {
  static thread_local int64_t position = 0;
  return position;
}

extern "C" {

void ozr_serv_xerbla(const char* routine, const int64_t* argument, size_t length) {
  std::string_view name(routine, strnlen(routine, length));  // some callers count the closing zero
  while (!name.empty() && name.back() == ' ') name.remove_suffix(1);
  std::fprintf(stderr, "OZR ERROR: Parameter %lld was incorrect on entry to %.*s.\n", static_cast<long long>(*argument),
               static_cast<int>(name.size()), name.data());
}

void xerbla_(const char* routine, const int64_t* argument, size_t length) {
  ozr::core::reported_argument() = *argument;
  ozr_serv_xerbla(routine, argument, length);
}

}  // extern "C"
