// Memory by pages.
#pragma once

#include <cstddef>

namespace ozr::platform {

// Pages that can be written, and after make_executable only run. Null when there are none left.
void* take_pages(size_t bytes);
// The same as large ones, where the system has such.
void* take_large_pages(size_t bytes);
bool make_executable(void* pages, size_t bytes);
void free_pages(void* pages, size_t bytes);

// The NUMA node whose memory lies nearest to the calling thread.
int memory_node();
// The machine's memory in bytes; 0 when unknown.
size_t physical_memory();
// Asks for large pages inside this memory; where there are none, all stays as it is.
void prefer_large_pages(void* memory, size_t bytes);
// The heap keeps freed blocks, each thread's apart, where later large arrays can't use them.
void return_free_pages();

}  // namespace ozr::platform
