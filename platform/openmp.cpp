#include "platform/openmp.h"

#include <omp.h>

namespace ozr::platform {

void parallel_region(int wanted, void (*body)(void*, int, int), void* context) {
  if (wanted <= 0) wanted = omp_get_max_threads();
#pragma omp parallel num_threads(wanted)
  body(context, omp_get_thread_num(), omp_get_num_threads());
}

void team_barrier() {
#pragma omp barrier
}

int default_threads() { return omp_get_max_threads(); }
int available_processors() { return omp_get_num_procs(); }
bool in_active_region() { return omp_in_parallel(); }
int thread_number() { return omp_get_thread_num(); }
int team_size() { return omp_get_num_threads(); }
bool nested_regions_allowed() { return omp_get_max_active_levels() > 1; }
void allow_nested_regions(bool allow) { omp_set_max_active_levels(allow ? 16 : 1); }

}  // namespace ozr::platform
