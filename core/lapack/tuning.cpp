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

using namespace ozr::query;

// A routine without its precision letter, as a number: small problems are solved in the time that a search by text
// takes. Longer names have no rules.
constexpr uint64_t key(std::string_view routine) {
  uint64_t all = 0;
  for (const char c : routine) all = all << 8 | static_cast<unsigned char>(c);
  return routine.size() > sizeof all ? 0 : all;
}
struct Name {
  uint64_t number;
  constexpr Name(const char* routine) : number(key(routine)) {}
};

struct Rule {
  int32_t query;
  Name routine;
  int64_t answer;
  int64_t up_to = std::numeric_limits<int64_t>::max();  // for a first size of at most this; the first match holds
};

// Measured on 8 cores with 2 MB of cache each; any value of at least 1 for a size or a count gives right results.
constexpr Rule rules[] = {
    {block_size, "GBTRF", 64},
    {block_size, "PPTRF", 96},
    {crossover, "LATRD", INT64_MAX},  // panels of any order go to the team
    {block_size, "SPTRD", 32},
    {block_size, "HPTRD", 32},
    // Threads meet once a column instead of twice from here on, and not at all for the last columns.
    {crossover, "SYTRD", 256},
    {crossover, "HETRD", 160, 0},  // asked without a size: the least order for a team
    {crossover, "HETRD", 256},
    {crossover, "SYTD2", 48},
    {crossover, "HETD2", 48},
    {block_size, "SYTRF", 32, 1200},
    {block_size, "SYTRF", 64},
    {block_size, "HETRF", 32, 1200},
    {block_size, "HETRF", 64},
    {block_size, "SPTRF", 64},
    {block_size, "HPTRF", 64},
    {crossover, "LASYF", 1 << 19},  // bytes of an indefinite panel for each thread: less is read faster than they meet
    {crossover, "GETRF", 1, 160},   // not 0: the serial kernel
    {crossover, "GETRF", 0},
    {block_size, "GETRF", 48, 1200},
    {block_size, "GETRF", 96, 3000},
    {block_size, "GETRF", 128, 5000},
    {block_size, "GETRF", 192},
    {step_threads, "GETRF", 1},
    {crossover, "POTRF", 200},
    {block_size, "POTRF", 64, 700},
    {block_size, "POTRF", 96, 5000},
    {block_size, "POTRF", 192},
    {step_threads, "POTRF", 1, 500},  // asked without a size for few threads
    {step_threads, "POTRF", 2},
    {step_threads, "SPFFRT", 1},
    {crossover, "GEQRF", 64},
    {block_size, "GEQRF", 32, 1500},
    {block_size, "GEQRF", 64},
    {step_threads, "GEQRF", 1},
    {block_size, "LARFB", 64},  // reflectors that are applied together
    {block_size, "GETSQR", 8},  // height of a block, in widths of the matrix
    {crossover, "GEBRD", 48},
    {block_size, "GEBRD", 32},
    {least_block_size, "GBBRDM", 32},
    // Columns or sweeps between two updates of Q and Z
    {block_size, "GGHRD", 32},
    {block_size, "HGEQZ", 32},
    {crossover, "HGEQZ", 96},
    // Leaves of divide and conquer
    {leaf_size, "LAED0", 64, 600},
    {leaf_size, "LAED0", 128, 1200},
    {leaf_size, "LAED0", 256, 2500},
    {leaf_size, "LAED0", 512},
    {crossover, "GESVD", 32},
    // Rotation sweeps: rows or columns that are worth threads (question 1) and products (question 3)
    {crossover, "STEQR", 64, 1},
    {crossover, "BDSQR", 64, 1},
    {crossover, "STEQR", 64, 3},
    {crossover, "BDSQR", 64, 3},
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
  const uint64_t wanted = key(routine);
  for (const Rule& rule : rules)
    if (rule.routine.number == wanted && rule.query == q && *n1 <= rule.up_to) return rule.answer;
  if (q == step_threads) {  // as many threads as the caller has: its last size that applies
    for (const int64_t* n : {n4, n3, n2, n1})
      if (*n > 0) return *n;
    return 1;
  }
  if (q < block_size || q > crossover) return 0;
  const int64_t published = ilaenv_(query, name, options, n1, n2, n3, n4, name_length, options_length);
  return q == crossover ? std::max<int64_t>(published, 0) : std::max<int64_t>(published, 1);
}

}  // extern "C"
