// The published BLAS runs on one thread: threading is our own business. Linked after it, since constructors run in
// link order and it must have set itself up first.
#include <cstdio>

extern "C" void openblas_set_num_threads(int count);
extern "C" int openblas_get_parallel();

extern "C" [[gnu::constructor]] void ozr_core_run_published_blas_on_one_thread() {
  openblas_set_num_threads(1);
  // Its build without threads has shared buffers and returns wrong products when several threads call it.
  if (openblas_get_parallel() == 0)
    std::fputs("OZR ERROR: the linked BLAS is not safe to call from several threads\n", stderr);
}
