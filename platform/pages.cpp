/*
 * Takes zeroed private memory straight from the kernel and gives it back, and answers a few
 * questions about the machine's memory. No sizes are recorded here, so whoever frees pages must
 * pass the size again.
 */
#include "platform/pages.h"

#include <malloc.h>
#include <sched.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>

namespace ozr::platform {

void* take_pages(size_t bytes) {
  void* const pages = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return pages == MAP_FAILED ? nullptr : pages;
}
void* take_large_pages(size_t bytes) {
  constexpr size_t large = size_t{2} << 20;
  char* const all = static_cast<char*>(take_pages(bytes + large));
  if (!all) return nullptr;
  // The distance up to the next multiple of 2 MiB: an address 3 MiB above zero gives 1 MiB, so 1
  // MiB goes in front and 1 MiB behind.
  const size_t before = -reinterpret_cast<uintptr_t>(all) % large;
  if (before > 0) free_pages(all, before);
  free_pages(all + before + bytes, large - before);
  prefer_large_pages(all + before, bytes);
  return all + before;
}
bool make_executable(void* pages, size_t bytes) { return mprotect(pages, bytes, PROT_READ | PROT_EXEC) == 0; }
void free_pages(void* pages, size_t bytes) { munmap(pages, bytes); }

int memory_node() {
  unsigned processor = 0, node = 0;
  return getcpu(&processor, &node) == 0 ? static_cast<int>(node) : 0;
}

// sysconf gives -1 for an unknown count, which becomes 0 here.
size_t physical_memory() { return std::max(sysconf(_SC_PHYS_PAGES), 0L) * sysconf(_SC_PAGESIZE); }

void prefer_large_pages(void* memory, size_t bytes) {
  const uintptr_t page = sysconf(_SC_PAGESIZE);
  const uintptr_t start = reinterpret_cast<uintptr_t>(memory);
  // Rounds inwards to whole pages, since madvise wants an aligned start: with 4096-byte pages,
  // 10000 bytes from 5000 leave 8192 to 12288.
  const uintptr_t first = (start + page - 1) / page * page, end = (start + bytes) / page * page;
  if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);
}

void return_free_pages() { malloc_trim(0); }

}  // namespace ozr::platform
