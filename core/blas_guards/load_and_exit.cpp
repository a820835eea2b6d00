// Keeps the published BLAS quiet while the process begins and ends. The linker's --wrap sends its own calls here.
#include <cstdio>

extern "C" {

// It asks this while it is loaded, and would start a thread for every other processor. Threads are our own business.
int __wrap_openblas_num_threads_env() { return 1; }

// At exit it would forget its kernels, while other threads may still be computing with them.
void __wrap_gotoblas_dynamic_quit() {}

// Stands for what only its own threads would call.
void ozr_never_called() { __builtin_trap(); }

int openblas_get_parallel();
}

namespace {

// Its build without threads has shared buffers and returns wrong products when several threads call it.
[[gnu::constructor]] void check_build() {
  if (openblas_get_parallel() == 0)
    std::fputs("OZR ERROR: the linked BLAS is not safe to call from several threads\n", stderr);
}

}  // namespace
