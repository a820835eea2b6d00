// The tuning table. What it does not name is answered by the published LAPACK, or by a safe default.
#include "core/lapack/tuning.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "core/service/service.h"

extern "C" int64_t ilaenv_(const int64_t*, const char*, const char*, const int64_t*, const int64_t*, const int64_t*,
                           const int64_t*, size_t, size_t);

namespace {

struct Rule {
  int32_t query;
  std::string_view routine;  // without the precision letter
  int64_t answer;
  int64_t up_to = std::numeric_limits<int64_t>::max();  // for a first size of at most this; the first match holds
};

// Measured on 8 cores with 2 MB of cache each; any value of at least 1 (queries 1, 2, 7) gives right results.
constexpr Rule rules[] = {
    {1, "GBTRF", 64},
    {1, "PPTRF", 96},
    {3, "LATRD", INT64_MAX},  // panels of any order go to the team
    {1, "SPTRD", 32}, {1, "HPTRD", 32},
    // Threads meet once a column instead of twice from here on, and not at all for the last columns.
    {3, "SYTRD", 256}, {3, "HETRD", 256},
    {3, "SYTD2", 48}, {3, "HETD2", 48},
    {1, "SYTRF", 32, 1200}, {1, "SYTRF", 64},
    {1, "HETRF", 32, 1200}, {1, "HETRF", 64},
    {1, "SPTRF", 64}, {1, "HPTRF", 64},
    {3, "LASYF", 1 << 19},  // bytes of an indefinite panel for each thread: less is read faster than they meet
    {3, "GETRF", 1, 160},  // not 0: the serial kernel
    {3, "GETRF", 0},
    {1, "GETRF", 48, 1200},
    {1, "GETRF", 96, 3000},
    {1, "GETRF", 128, 5000},
    {1, "GETRF", 192},
    {7, "GETRF", 1},
    {3, "POTRF", 200},
    {1, "POTRF", 64, 700},
    {1, "POTRF", 96, 5000},
    {1, "POTRF", 192},
    {7, "POTRF", 2},
    {7, "SPFFRT", 1},
    {3, "GEQRF", 64},
    {1, "GEQRF", 32, 1500},
    {1, "GEQRF", 64},
    {7, "GEQRF", 1},
    {1, "LARFB", 64},  // reflectors that are applied together
    {1, "GETSQR", 8},  // height of a block, in widths of the matrix
    {3, "GEBRD", 48},
    {1, "GEBRD", 32},
    {2, "GBBRDM", 32},
    // Columns or sweeps between two updates of Q and Z
    {1, "GGHRD", 32}, {1, "HGEQZ", 32},
    {3, "GGHRD", 128}, {3, "HGEQZ", 96},
    // Leaves of divide and conquer
    {9, "LAED0", 64, 600},
    {9, "LAED0", 128, 1200},
    {9, "LAED0", 256, 2500},
    {9, "LAED0", 512},
    // Rotation sweeps: rows or columns that are worth threads (question 1) and products (question 3)
    {3, "STEQR", 64, 1}, {3, "BDSQR", 64, 1},
    {3, "STEQR", 64, 3}, {3, "BDSQR", 64, 3},
};

std::mutex override_lock;
std::map<std::pair<int32_t, std::string>, int64_t>& overrides() {
  static auto* const answers = new std::map<std::pair<int32_t, std::string>, int64_t>;
  return *answers;
}
std::atomic<bool> overridden{false};

}  // namespace

extern "C" {

void ozr_core_set_tuning(int32_t query, const char* routine, int64_t answer) {
  std::lock_guard guard(override_lock);
  overrides()[{query, routine}] = answer;
  overridden = true;
}
void ozr_core_clear_tuning() {
  std::lock_guard guard(override_lock);
  overrides().clear();
  overridden = false;
}

int64_t ozr_lapack_ilaenv(const int64_t* query, const char* name, const char* options, const int64_t* n1,
                          const int64_t* n2, const int64_t* n3, const int64_t* n4, size_t name_length,
                          size_t options_length) {
  const std::string_view full(name, name_length);
  if (full == "CPU") return ozr_serv_cpu_detect();
  const std::string_view routine = full.substr(std::min<size_t>(1, full.size()));
  const auto q = static_cast<int32_t>(*query);
  if (overridden) {
    std::lock_guard guard(override_lock);
    if (auto found = overrides().find({q, std::string(routine)}); found != overrides().end()) return found->second;
  }
  for (const Rule& rule : rules)
    if (rule.query == q && rule.routine == routine && *n1 <= rule.up_to) return rule.answer;
  if (q == 7) {  // as many threads as the caller has: its last size that applies
    for (const int64_t* n : {n4, n3, n2, n1})
      if (*n > 0) return *n;
    return 1;
  }
  if (q < 1 || q > 3) return 0;
  const int64_t published = ilaenv_(query, name, options, n1, n2, n3, n4, name_length, options_length);
  return q == 3 ? std::max<int64_t>(published, 0) : std::max<int64_t>(published, 1);
}

}  // extern "C"
