// What the library says: catalogue messages, plain text, and the settings of the call report.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "core/service/service.h"
#include "ozr/serv.h"

namespace {

struct Message {
  int32_t number;
  const char* text;  // takes the arguments in order, each a text
};
constexpr Message catalogue[] = {
    {758, "no module was given for the vector functions"},
    {759, "the module of the vector functions lacks %s"},
    {1415, "no eigenvalue was found in the search interval"},
};

FILE* channel_stream(int32_t channel) { return channel == 0 ? stdout : stderr; }

// -1: follow the environment
std::atomic<int32_t> verbose_mode{-1};

}  // namespace

extern "C" {

void ozr_serv_print(int32_t channel, int32_t number, int32_t count, ...) {
  const auto* known =
      std::find_if(std::begin(catalogue), std::end(catalogue), [=](auto& m) { return m.number == number; });
  char text[512];
  va_list arguments;
  va_start(arguments, count);
  if (known != std::end(catalogue)) std::vsnprintf(text, sizeof text, known->text, arguments);
  else std::snprintf(text, sizeof text, "message %d", number);
  va_end(arguments);
  std::fprintf(channel_stream(channel), "OZR %s: %s\n", channel == 0 ? "MESSAGE" : "ERROR", text);
}

int32_t ozr_serv_format_print(int32_t channel, const char* format, int32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int32_t length = std::vfprintf(channel_stream(channel), format, arguments);
  va_end(arguments);
  return length;
}
int32_t ozr_serv_printf_s(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int32_t length = std::vprintf(format, arguments);
  va_end(arguments);
  return length;
}
int32_t ozr_serv_file_format_print(FILE* file, const char* format, int32_t count, ...) {
  va_list arguments;
  va_start(arguments, count);
  const int32_t length = std::vfprintf(file, format, arguments);
  va_end(arguments);
  return length;
}
FILE* ozr_serv_fopen(const char* name, const char* mode) { return std::fopen(name, mode); }
int32_t ozr_serv_fclose(FILE* file) { return std::fclose(file); }

void ozr_serv_get_version(ozr_serv_version* version) {
  *version = {1, 0, 0, "Release", "1", "processors with AVX2 or AVX-512", "x86-64"};
}

double ozr_serv_get_max_cpu_frequency() {
  const auto read = [](const char* name, const char* format) {
    double number = 0;
    if (FILE* const file = std::fopen(name, "r")) {
      for (char line[256]; number == 0 && std::fgets(line, sizeof line, file);) std::sscanf(line, format, &number);
      std::fclose(file);
    }
    return number;
  };
  static constinit std::atomic<double> gigahertz{-1};  // with a guard, a child could wait for a thread of its parent
  if (gigahertz < 0) {
    const double kilohertz = read("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", "%lf");
    // machines without frequency control
    gigahertz = kilohertz > 0 ? kilohertz / 1e6 : read("/proc/cpuinfo", "cpu MHz : %lf") / 1e3;
  }
  return gigahertz;
}

// This core has no fast memory manager that could be switched off: 0 says that work buffers are reused.
int32_t ozr_serv_get_fast_mm_status() { return 0; }

int32_t ozr_serv_verbose(int32_t mode) {
  const int32_t before = ozr_serv_verbose_mode();
  verbose_mode = mode != 0;
  return before;
}
int32_t ozr_serv_verbose_mode() {
  const int32_t mode = verbose_mode.load(std::memory_order_relaxed);
  if (mode >= 0) return mode;
  const char* value = std::getenv("OZR_VERBOSE");
  int32_t unset = -1;
  verbose_mode.compare_exchange_strong(unset, value && std::strcmp(value, "1") == 0);
  return verbose_mode;
}
const char* ozr_serv_verbose_output_file_mode() {
  static constinit std::atomic<const char*> name{nullptr};  // with a guard, a child could wait for its parent
  if (!name) {
    const char* const value = std::getenv("OZR_VERBOSE_OUTPUT_FILE");
    char* const copy = value ? strdup(value) : nullptr;
    const char* unset = nullptr;
    if (!name.compare_exchange_strong(unset, copy ? copy : "")) std::free(copy);
  }
  return name;
}

}  // extern "C"
