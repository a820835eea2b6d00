// The process-wide thread settings. Set up by the first question, from the environment and the machine.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace ozr::service {

using Setting = std::atomic<int32_t>;  // -1: not set

struct thread_control_state {
  Setting global_threads{-1};
  Setting not_initialised{1};
  Setting logical_cpus{1};
  Setting physical_cores{-1};
  Setting numa_nodes{-1};
  Setting cores_per_node{-1};
  Setting hyperthreading{-1};
  Setting dynamic{-1};
  Setting ranks_per_node{-1};
  Setting omp_num_threads{-1};
  Setting mpi_thread_level{-1};
  Setting stripes{-1};
  Setting blas_threads{-1};
  Setting fft_threads{-1};
  Setting zpk_threads{-1};
  Setting quorbex_threads{-1};

  // The count of a threading domain: 0 all, 1 BLAS, 2 FFT, 3 vector math, 4 direct solver.
  Setting& of_domain(int32_t domain) {
    switch (domain) {
      case 1: return blas_threads;
      case 2: return fft_threads;
      case 3: return zpk_threads;
      case 4: return quorbex_threads;
      default: return global_threads;
    }
  }
};
static_assert(sizeof(thread_control_state) == 64);
static_assert(offsetof(thread_control_state, stripes) == 44);

// Each thread's own count lives in a thread slot of the system.
struct local_thread_count_slot {
  uint32_t index;
  void* initial_value;
  int32_t lock;
  uint32_t flags;  // bit 0: the index is allocated
};

thread_control_state& thread_control();
void ozr_serv_init_thread_control();
int32_t ozr_serv_free_tls_slot(void* slot);  // an unload callback

}  // namespace ozr::service
