// The solver's thread counts, and the counters from which its threads take supernodes.
#include <atomic>

#include "core/solver/threaded.h"
#include "ozr/serv.h"
#include "platform/openmp.h"

namespace {

// Answers how many threads the solver may use, and hands out supernodes to threads through atomic
// counters. Inside an active parallel region without nesting the count is 1, otherwise it is the
// limit of the solver's own domain. Threads that draw from one counter get distinct positions
// without a lock.
int32_t solver_threads() {
  using namespace ozr::platform;
  return in_active_region() && !nested_regions_allowed() ? 1 : ozr_serv_domain_get_max_threads(OZR_DOMAIN_QUORBEX);
}

// The position is the counter's value before the step. From 5, a step of 1 yields 5 and leaves 6,
// while a step of -1 yields 5 and leaves 4. Other selectors leave both unchanged, and no end is
// checked here.
void draw(int64_t* position, int64_t* counter, int32_t selector, int64_t step) {
  if (selector == 0 || selector == 1) *position = std::atomic_ref(*counter).fetch_add(step);
}

}  // namespace

#define EXPORT_SERVICES(b, I)                                                        \
  void ozr_qbx_##b##qbx_get_num_threads(I* count) { *count = solver_threads(); }     \
  void ozr_qbx_##b##qbx_get_omp_num_threads(I* count) { *count = solver_threads(); } \
  I ozr_qbx_##b##get_dynamic_quorbex() { return ozr_serv_get_dynamic(); }            \
  int32_t ozr_qbx_##b##quorbex_max_threads() { return ozr_serv_get_ncpus() * ozr_serv_get_ncorespercpu(); }
OZR_FOR_SOLVER_INDICES(EXPORT_SERVICES)

#define EXPORT_COUNTER(b, I, R)                                                            \
  void ozr_qbx_##b##get_jpanel(I k, int64_t* position, int64_t* counters) {                \
    *position = std::atomic_ref(counters[k - 1]).fetch_add(1);                             \
  }                                                                                        \
  void ozr_qbx_##b##get_panel(int64_t* position, int64_t* counter, int32_t selector) {     \
    draw(position, counter, selector, 1);                                                  \
  }                                                                                        \
  void ozr_qbx_##b##get_inv_panel(int64_t* position, int64_t* counter, int32_t selector) { \
    draw(position, counter, selector, -1);                                                 \
  }
OZR_FOR_SOLVER(EXPORT_COUNTER)
