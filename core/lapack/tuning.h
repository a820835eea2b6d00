// Tuning answers for LAPACK: block sizes, crossover sizes, thread counts of single steps.
#pragma once

#include <cstddef>
#include <cstdint>

#include "ozr/types.h"

namespace ozr::query {
inline constexpr int32_t block_size = 1, least_block_size = 2, crossover = 3;
inline constexpr int32_t step_threads = 7;  // threads that share one step
inline constexpr int32_t leaf_size = 9;     // of divide and conquer
}  // namespace ozr::query

extern "C" {
// The query is one of ozr::query.
// Name is the upper-case routine name with its precision letter, as in "DGETRF"; sizes that don't apply are -1.
OZR_API int64_t ozr_lapack_ilaenv(const int64_t* query, const char* name, const char* options, const int64_t* n1,
                                  const int64_t* n2, const int64_t* n3, const int64_t* n4, size_t name_length,
                                  size_t options_length);

// For tests: this answer to that query for a routine, named without its precision letter, until `clear`.
OZR_API void ozr_core_set_tuning(int32_t query, const char* routine, int64_t answer);
OZR_API void ozr_core_clear_tuning(void);
}

namespace ozr::core {

inline constexpr int64_t undivided = 25;  // the largest order of a tridiagonal eigenproblem with a single leaf

// Sets one tuning answer until the end of the scope; scopes don't nest.
class TuningAnswer {
 public:
  TuningAnswer(int32_t query, const char* routine, int64_t answer) { ozr_core_set_tuning(query, routine, answer); }
  ~TuningAnswer() { ozr_core_clear_tuning(); }
  TuningAnswer(const TuningAnswer&) = delete;
};

}  // namespace ozr::core
