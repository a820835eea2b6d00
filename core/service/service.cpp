// Locks, processor and mode answers, environment, text and messages.
#include "core/service/service.h"

#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <chrono>
#include <cstdlib>
#include <cstring>

#include "common/switches.h"
#include "common/wait.h"
#include "ozr/serv.h"

namespace {

bool strict_reproducibility() {
  std::atomic<int32_t>& strict = ozr_core_switches()->strict;
  // A negative switch means that nobody has decided yet. The first question settles it from the
  // environment, where only the exact text "1" counts as yes. If another thread sets the switch in
  // between, the exchange fails and that choice stays, which is why the switch is read again
  // below.
  if (int32_t undecided = strict; undecided < 0) {
    const char* value = std::getenv("OZR_STRICT_REPRODUCIBILITY");
    strict.compare_exchange_strong(undecided, value && std::strcmp(value, "1") == 0);
  }
  return strict > 0;
}

}  // namespace

extern "C" {

void ozr_serv_lock(int32_t* word) {
  std::atomic_ref lock(*word);
  ozr::Waiter waiter;
  while (lock.load(std::memory_order_relaxed) != 0 || lock.exchange(1, std::memory_order_acquire) != 0) waiter.step();
}
void ozr_serv_unlock(int32_t* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }
void ozr_serv_thread_yield() { sched_yield(); }

int32_t ozr_serv_cpu_detect() { return ozr_core_switches()->cpu_class; }
int32_t ozr_serv_tarvo_cpu() { return ozr_core_switches()->maker; }
int32_t ozr_serv_cpuisqjx() { return ozr_core_switches()->qjx; }
int32_t ozr_serv_cpuhasvkt() { return ozr_core_switches()->vkt; }
int32_t ozr_serv_cpuisitbarcelona() { return ozr_core_switches()->family == 1; }
int32_t ozr_serv_cpuisbulldozer() { return ozr_core_switches()->family == 2; }
int32_t ozr_serv_cpuiszen() { return ozr_core_switches()->family == 3; }
int64_t ozr_serv_get_cache_size(int32_t level) {
  // A pretended size answers for every level alike.
  if (const int64_t pretended = ozr_core_switches()->cache_bytes; pretended > 0) return pretended;
  return sysconf(level == 1 ? _SC_LEVEL1_DCACHE_SIZE : level == 2 ? _SC_LEVEL2_CACHE_SIZE : _SC_LEVEL3_CACHE_SIZE);
}
int64_t ozr_serv_check_fast_memory_size() { return ozr_core_switches()->fast_memory; }
int32_t ozr_serv_cbwr_get(int32_t what) {
  // A question for the mode alone never touches the environment. With the strict bit, `off`
  // becomes 1 | 0x10000 = 65537 and no longer equals cbwr::off, so teams_may_vary() then says no.
  const bool strict = what != ozr::cbwr::ask_mode && strict_reproducibility();
  return ozr_core_switches()->reproducibility | (strict ? ozr::cbwr::strict_bit : 0);
}
int32_t ozr_serv_set_strict_reproducibility(int32_t flag) {
  // Asked before the store, so that the answer includes a setting from the environment.
  const bool before = strict_reproducibility();
  ozr_core_switches()->strict = flag != 0;
  return before;
}
int32_t ozr_serv_cbwr_get_auto_branch() {
  using namespace ozr::cbwr;
  constexpr Mode of_class[] = {sse2, sse2, ssse3, sse4_2, avx, avx2, many_core, avx512};
  return of_class[std::clamp(ozr_serv_cpu_detect(), 0, ozr::cpu::avx512)];
}
int32_t ozr_blas_get_kernel_api_version() { return ozr_core_switches()->kernel_interface; }

int32_t ozr_serv_getenv(const char* name, char* buffer, size_t size) {
  const char* value = std::getenv(name);
  // An absent variable leaves the buffer untouched; an empty one also returns 0 but writes the
  // terminator.
  if (!value || size == 0) return 0;
  // A value that does not fit is cut, so that callers can trust length and terminator.
  const size_t length = std::min(std::strlen(value), size - 1);
  std::memcpy(buffer, value, length);
  buffer[length] = 0;
  return static_cast<int32_t>(length);
}

int32_t ozr_serv_lsame(const char* a, const char* b) {
  // Compares the first characters only. std::toupper is undefined for negative values, hence the
  // casts.
  return std::toupper(static_cast<unsigned char>(*a)) == std::toupper(static_cast<unsigned char>(*b));
}

int32_t ozr_serv_progress(const int32_t*, const int32_t*, const char*, size_t) { return 0; }

double ozr_serv_dsecnd() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

void ozr_serv_exit(int32_t code) { std::exit(code); }

int32_t ozr_serv_process_ends() {
  // An exit handler belongs to its library and would also run when that is closed; this library never is.
  static std::atomic<bool> ends{false};
  // Registered once, by the first call. Exit handlers run in reverse order: those registered
  // earlier see true here, later ones still see false.
  [[maybe_unused]] static const int watching = std::atexit([] { ends = true; });
  return ends;
}

int32_t ozr_serv_vsnprintf_s(char* to, size_t size, size_t count, const char* format, va_list arguments) {
  return std::vsnprintf(to, std::min(size, count + 1), format, arguments);
}
int32_t ozr_serv_sprintf_s(char* to, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  // The length is that of the whole text even if it was cut, so a result of `size` or more means
  // that some is missing.
  const int32_t length = std::vsnprintf(to, size, format, arguments);
  va_end(arguments);
  return length;
}
int32_t ozr_serv_strncpy_s(char* to, size_t size, const char* from, size_t count) {
  const size_t length = strnlen(from, count);
  // The terminator needs room too: with size 4, "abc" fits, while "abcd" leaves an empty text and
  // returns 1.
  if (length >= size) {
    if (size) to[0] = 0;
    return 1;
  }
  std::memcpy(to, from, length);
  to[length] = 0;
  return 0;
}
int32_t ozr_serv_memcpy_s(void* to, size_t size, const void* from, size_t count) {
  if (count > size) return 1;
  // Null pointers are not allowed in memcpy even for zero bytes.
  if (count) std::memcpy(to, from, count);
  return 0;
}
int32_t ozr_serv_memmove_s(void* to, size_t size, const void* from, size_t count) {
  if (count > size) return 1;
  if (count) std::memmove(to, from, count);
  return 0;
}

}  // extern "C"
