// What every threaded LAPACK routine uses: tuning answers, argument reports, option letters, workspace answers.
#pragma once

#include <cmath>
#include <limits>
#include <string>

#include "common/builds.h"
#include "common/letters.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "core/lapack/work_size.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::lapack {

// The routine's name in messages and tuning questions: name<T>("GETRF") is "DGETRF" for double.
template <class T>
std::string name(const char* routine) {
  return static_cast<char>(letter<T> - 'a' + 'A') + std::string(routine);
}

// The option is one letter of the caller's, which need not end a string.
template <class T>
int64_t tuning(int64_t query, const char* routine, const char* option, int64_t n1 = -1, int64_t n2 = -1,
               int64_t n3 = -1, int64_t n4 = -1) {
  const std::string full = name<T>(routine);
  return ozr_lapack_ilaenv(&query, full.data(), option, &n1, &n2, &n3, &n4, full.size(), 1);
}

// Reports argument -info of the routine when info is negative; true then, and the routine returns.
template <class T>
bool rejected(const char* routine, int64_t info) {
  if (info >= 0) return false;
  const int64_t position = -info;
  const std::string full = name<T>(routine);
  ozr_serv_xerbla(full.data(), &position, full.size());
  return true;
}

// Reports the step that a long factorization has reached. True when the program asks it to stop: info is then
// `stopped_by_request`.
inline constexpr int64_t stopped_by_request = -1002;
template <class T>
bool must_stop(const char* routine, int64_t step, int thread = 0) {
  const std::string full = name<T>(routine);
  const int32_t thread_number = thread, step_number = static_cast<int32_t>(step);
  return ozr_serv_progress(&thread_number, &step_number, full.data(), full.size()) & 1;
}

inline char capital(ozr_letter option) { return static_cast<char>(*option & ~32); }

}  // namespace ozr::lapack
