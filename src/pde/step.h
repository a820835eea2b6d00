// What all steps share: how an exported step runs its body over the grid.
#pragma once

#include <initializer_list>

#include "core/pde/steps.h"

namespace ozr::pde {

enum class Pair { dd, dn, nd, nn, pp };
constexpr bool neumann_start(Pair p) { return p == Pair::nd || p == Pair::nn; }
constexpr bool neumann_end(Pair p) { return p == Pair::dn || p == Pair::nn; }

struct WorkSize {
  int number;  // from 1
  int64_t elements;
};

// The caller's block stays as it is, but for `status`.
template <class T>
void run_step(pdepl_params* caller, StepBody body, int64_t iterations, std::initializer_list<WorkSize> sizes) {
  pdepl_params block = *caller;
  block.loop_count = iterations;
  for (const WorkSize& size : sizes) block.work[size.number - 1].bytes = size.elements * sizeof(T);
  ozr_pdepl_pl_parallel_for(body, &block);
  caller->status = block.status;
}

template <class T>
T* work_array(const pdepl_params& block, int number) {
  return static_cast<T*>(block.work[number - 1].data);
}

}  // namespace ozr::pde
