// The allocator of both libraries; the core implements it.
#pragma once

#include <cstddef>
#include <cstdint>

#include "ozr/types.h"

extern "C" {

// A request of 0 bytes gives a real pointer, an alignment of 0 the default one; null when there is none
// left. Freed blocks wait for the next request of their thread: those of `malloc` up to 4 MB, and all of `allocate`,
// which is for work buffers of one call.
OZR_API void* ozr_serv_allocate(size_t bytes, size_t alignment);
OZR_API void ozr_serv_deallocate(void* block);
OZR_API void* ozr_serv_malloc(size_t bytes, size_t alignment);
OZR_API void* ozr_serv_calloc(size_t count, size_t size, size_t alignment);
OZR_API void* ozr_serv_realloc(void* block, size_t bytes);  // keeps the alignment of the first request
OZR_API void ozr_serv_free(void* block);
// Nonzero, after a warning that names the routine, when the address is null.
OZR_API int32_t ozr_serv_check_ptr_and_warn(const void* address, const char* routine);

}  // extern "C"
