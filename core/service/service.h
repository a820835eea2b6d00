// Services of the core library: memory, locks, processor, reproducibility mode, environment, messages, time.
#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstdio>

#include "common/memory.h"
#include "common/processor.h"
#include "ozr/types.h"

extern "C" {

// Memory for generated machine code: writable, and after set_exec (0 when it worked) only executable.
OZR_API void* ozr_serv_jit_alloc(size_t bytes);
OZR_API int32_t ozr_serv_jit_set_exec(void* code);
OZR_API void ozr_serv_jit_free(void* code);

// Mutual exclusion on a word that starts as 0. Not recursive. Waiting pauses, then yields.
OZR_API void ozr_serv_lock(int32_t* word);
OZR_API void ozr_serv_unlock(int32_t* word);
OZR_API void ozr_serv_thread_yield(void);

// The processor: one of ozr::cpu.
OZR_API int32_t ozr_serv_cpu_detect(void);
OZR_API int32_t ozr_serv_tarvo_cpu(void);  // nonzero on the maker's processors
OZR_API int32_t ozr_serv_cpuisqjx(void);   // nonzero on the many-core model qjx
OZR_API int32_t ozr_serv_cpuhasvkt(void);
OZR_API int32_t ozr_serv_cpuisitbarcelona(void);
OZR_API int32_t ozr_serv_cpuisbulldozer(void);
OZR_API int32_t ozr_serv_cpuiszen(void);
OZR_API int64_t ozr_serv_get_cache_size(int32_t level);  // in bytes; level 0: the largest cache
OZR_API int64_t ozr_serv_check_fast_memory_size(void);

// Reproducibility: questions and answers are those of ozr::cbwr below.
OZR_API int32_t ozr_serv_cbwr_get(int32_t what);
OZR_API int32_t ozr_serv_cbwr_get_auto_branch(void);

OZR_API int32_t ozr_blas_get_kernel_api_version(void);  // 2: the multiply of interface 2

OZR_API int32_t ozr_serv_getenv(const char* name, char* buffer, size_t size);  // length, 0 or below if absent
OZR_API int32_t ozr_serv_lsame(const char* a, const char* b);                  // same letter, whatever the case
OZR_API double ozr_serv_dsecnd(void);

// Catalogue message `number` with its arguments; channel 0 prints plainly, 1 as a warning.
OZR_API void ozr_serv_print(int32_t channel, int32_t number, int32_t count, ...);
// Text with its `count` arguments, to a channel or to a file.
OZR_API int32_t ozr_serv_format_print(int32_t channel, const char* format, int32_t count, ...);
OZR_API int32_t ozr_serv_file_format_print(FILE* file, const char* format, int32_t count, ...);
OZR_API int32_t ozr_serv_printf_s(const char* format, ...);
OZR_API FILE* ozr_serv_fopen(const char* name, const char* mode);
OZR_API int32_t ozr_serv_fclose(FILE* file);

struct ozr_serv_version {
  int32_t major, minor, update;
  const char *status, *build, *processor, *platform;
};
OZR_API void ozr_serv_get_version(ozr_serv_version* version);
OZR_API double ozr_serv_get_max_cpu_frequency(void);  // GHz, 0 when unknown
OZR_API int32_t ozr_serv_get_fast_mm_status(void);    // 0: freed work buffers are kept for the next call
// Call reports: whether users want them, and the file for them ("" for standard output).
OZR_API int32_t ozr_serv_verbose_mode(void);
OZR_API const char* ozr_serv_verbose_output_file_mode(void);

// Reports argument `*position` of the routine as wrong, and returns: the call then ends without a result.
OZR_API void ozr_serv_xerbla(const char* routine, const int64_t* position, size_t length);
[[noreturn]] OZR_API void ozr_serv_exit(int32_t code);
// Nonzero once the process is on its way out. Watches from the first call on.
OZR_API int32_t ozr_serv_process_ends(void);

OZR_API int32_t ozr_serv_vsnprintf_s(char* to, size_t size, size_t count, const char* format, va_list arguments);
OZR_API int32_t ozr_serv_sprintf_s(char* to, size_t size, const char* format, ...);
OZR_API int32_t ozr_serv_strncpy_s(char* to, size_t size, const char* from, size_t count);
OZR_API int32_t ozr_serv_memcpy_s(void* to, size_t size, const void* from, size_t count);
OZR_API int32_t ozr_serv_memmove_s(void* to, size_t size, const void* from, size_t count);

}  // extern "C"

namespace ozr {

namespace cbwr {
inline constexpr int32_t ask_mode = 1, ask_setting = -1;  // the setting is the mode with the strict bit
inline constexpr int32_t strict_bit = 0x10000;
enum Mode : int32_t { off = 1, automatic, compatible, sse2, ssse3 = 6, sse4_1, sse4_2, avx, avx2, many_core, avx512 };

inline int32_t mode() { return ozr_serv_cbwr_get(ask_mode); }
// Results must not depend on the number of threads.
inline bool strict() { return (ozr_serv_cbwr_get(ask_setting) & strict_bit) != 0; }
}  // namespace cbwr

// Holds a lock word until the end of the scope.
class ServLock {
 public:
  explicit ServLock(int32_t& word) : word_(word) { ozr_serv_lock(&word_); }
  ~ServLock() { ozr_serv_unlock(&word_); }
  ServLock(const ServLock&) = delete;

 private:
  int32_t& word_;
};

}  // namespace ozr
