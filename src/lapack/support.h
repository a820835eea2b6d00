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

// The pivots of a factor, as the caller gives them: row i changed places with a row at most so far below or above it.
// Those of two columns have a minus sign.
struct Pivots {
  int64_t n;
  ozr_in rows;  // counted from 1
  int64_t below, above = 0;
  bool have_signs = false;
  int64_t last = n;

  // Those of LU may be made by hand, and name any row up to the last, which lies beyond n for a tall matrix.
  static Pivots general(int64_t n, ozr_in rows, int64_t last) { return {n, rows, last, n, false, last}; }
  static Pivots indefinite(ozr_letter uplo, int64_t n, ozr_in rows) {
    const bool upper = is(uplo, 'U');
    return {n, rows, upper ? 0 : n, upper ? n : 0, true};
  }

  // Others would exchange what lies outside the matrix. A factor's list that counts from 0, a common slip, may stay
  // inside, and is told by its form: row i goes with i - 1 or a later one, and none with n.
  bool are_sound() const {
    bool from_zero = below > 0 && above > 0;
    for (int64_t i = 1; i <= n; ++i) {
      const int64_t row = have_signs ? std::abs(rows[i - 1]) : rows[i - 1];
      if (row < 1 || row > last || row - i > below || i - row > above) return false;
      from_zero &= i - 1 <= row && row < n;
    }
    return !from_zero;
  }
};

inline char capital(ozr_letter option) { return static_cast<char>(*option & ~32); }

}  // namespace ozr::lapack
