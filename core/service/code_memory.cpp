// Memory for machine code: written first, then run, never both at a time.
#include <sys/mman.h>

#include "core/service/service.h"

namespace {

// In front of the code, in the same pages.
struct alignas(64) Pages {
  size_t bytes;
};
Pages* pages_of(void* code) { return static_cast<Pages*>(code) - 1; }

}  // namespace

extern "C" {

void* ozr_serv_jit_alloc(size_t bytes) {
  if (bytes > SIZE_MAX / 2) return nullptr;
  bytes += sizeof(Pages);
  void* const block = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (block == MAP_FAILED) return nullptr;
  auto* const pages = static_cast<Pages*>(block);
  pages->bytes = bytes;
  return pages + 1;
}

int32_t ozr_serv_jit_set_exec(void* code) {
  Pages* const pages = pages_of(code);
  return mprotect(pages, pages->bytes, PROT_READ | PROT_EXEC) == 0 ? 0 : 1;
}

void ozr_serv_jit_free(void* code) {
  if (code) munmap(pages_of(code), pages_of(code)->bytes);
}

}  // extern "C"
