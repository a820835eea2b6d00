// Comparisons of a routine on all cores with one thread of its kernels and with the published package with its own
// threads, all in one process. A program takes these arguments:
//
//   bench_gemm [precisions] [milliseconds a line] [processor class]        as in: bench_gemm sd 500
#pragma once

#include <cstring>
#include <functional>
#include <sstream>

#include "bench/support.h"
#include "common/builds.h"
#include "common/switches.h"

namespace ozr::bench {

// Prints one line. `work` in 10^9 operations.
template <class... Label>
void compare(double budget, double work, const std::function<void()>& ours, const std::function<void()>& theirs,
             const Label&... label) {
  const std::function<void()> ways[] = {ours,
                                        [&] {
                                          const Threads alone(1);
                                          ours();
                                        },
                                        theirs};
  const auto best = best_in_turns(ways, budget);
  std::ostringstream text;
  ((text << label << ' '), ...);
  std::printf("%-32s %8.1f %8.1f %8.1f Gflop/s  %5.2f of one thread  %5.2f of the package\n", text.str().c_str(),
              work / best[0], work / best[1], work / best[2], best[1] / best[0], best[2] / best[0]);
  std::fflush(stdout);
}

// run.operator()<T>(budget in seconds) for each precision that the arguments name.
template <class Run>
void for_precisions(int argc, char** argv, Run run) {
  const char* precisions = argc > 1 ? argv[1] : "sdcz";
  const double budget = argc > 2 ? std::atof(argv[2]) / 1e3 : 1;
  if (argc > 3) ozr_core_switches()->cpu_class = std::atoi(argv[3]);
  const Threads all(all_cores());
  std::printf("%-32s %8s %8s %8s\n", "", "ours", "1 thread", "package");
#define OZR_RUN(p, T) \
  if (std::strchr(precisions, letter<T>)) run.template operator()<T>(budget);
  OZR_FOR_ELEMENTS(OZR_RUN)
#undef OZR_RUN
}

}  // namespace ozr::bench
