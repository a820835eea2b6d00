// The call report: a line for each call, after a banner that tells about the library.
#include <pthread.h>

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>

#include "core/service/service.h"
#include "ozr/serv.h"
#include "platform/openmp.h"

namespace {

// At most 399 characters; what doesn't fit is cut.
class Line {
 public:
  [[gnu::format(printf, 2, 3)]] Line& append(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    // The size includes the terminating zero, the limit after it doesn't: with 390 characters
    // used, 10 bytes are left for 9 characters.
    const int32_t count = ozr_serv_vsnprintf_s(text_ + used_, most - used_ + 1, most - used_, format, arguments);
    va_end(arguments);
    // After an error or a cut the line counts as full, and later appends have room for no
    // character.
    used_ = count < 0 || count > most - used_ ? most : used_ + count;
    return *this;
  }
  const char* text() const { return text_; }

 private:
  static constexpr int32_t most = 399;
  char text_[most + 1] = "";
  int32_t used_ = 0;
};

// The comparisons are strict, so exactly one second prints as "1000.00ms"; 0.0025 gives "2.50ms".
// Zero and negative times print as "0.00s".
void append_duration(Line& line, double t) {
  if (t <= 0) line.append("%.2fs", 0.0);
  else if (t > 1) line.append("%.2fs", t);
  else if (t * 1e3 > 1) line.append("%.2fms", t * 1e3);
  else if (t * 1e6 > 1) line.append("%.2fus", t * 1e6);
  else line.append("%.0fns", t * 1e9);
}

void append_mode(Line& line) {
  static constexpr const char* names[] = {nullptr, "OFF",        "AUTO",   "COMPATIBLE",   "SSE2",
                                          nullptr, "SSSE3",      "SSE4_1", "SSE4_2",       "AVX",
                                          "AVX2",  "AVX512_KXN", "AVX512", "AVX512_KXN_E1"};
  const int32_t mode = ozr::cbwr::mode();
  // Modes outside the table and its two empty places, 0 and 5, have no name and are printed in
  // hexadecimal: 5 as "?5", 16 as "?10".
  const char* name = mode >= 0 && mode < static_cast<int32_t>(std::size(names)) ? names[mode] : nullptr;
  if (name) line.append(" CNR:%s", name);
  else line.append(" CNR:?%x", mode);
  if (ozr::cbwr::strict()) line.append(",STRICT");
}

// Domains are named only where they differ from the rest.
void append_threads(Line& line) {
  struct Domain {
    int32_t number;
    const char* name;
  };
  static constexpr Domain domains[] = {
      {OZR_DOMAIN_BLAS, "BLAS"}, {OZR_DOMAIN_FFT, "FFT"}, {OZR_DOMAIN_ZPK, "ZPK"}, {OZR_DOMAIN_QUORBEX, "QUORBEX"}};
  // With 8 threads in general and 4 for BLAS the text is " NThr:8,BLAS:4". If the calling thread
  // has its own count, every domain gives that same number and none is named.
  const int32_t all = ozr_serv_get_max_threads();
  line.append(" NThr:%d", all);
  for (const Domain& domain : domains)
    if (const int32_t own = ozr_serv_domain_get_max_threads(domain.number); own != all)
      line.append(",%s:%d", domain.name, own);
}

Line banner(int32_t interface_code) {
  ozr_serv_version version;
  ozr_serv_get_version(&version);
  Line line;
  line.append("OZR_VERBOSE ozr %d.%d", version.major, version.minor);
  if (version.update > 0) line.append(" Update %d", version.update);
  line.append(" %s build %s for %s %s", version.status, version.build, version.platform, version.processor);
  line.append(", Win %.2fGHz", ozr_serv_get_max_cpu_frequency());
  // Code 0 adds nothing, and an unknown code is shown in hexadecimal.
  switch (interface_code) {
    case 0: break;
    case -2: line.append(" stdcall"); break;
    case -1: line.append(" cdecl"); break;
    case 1: line.append(" lp64"); break;
    case 2: line.append(" ilp64"); break;
    default: line.append(" iface%x", interface_code);
  }
  line.append(" pgi_thread");
  return line;
}

std::atomic<int32_t> verbose_banner_printed{0};
int32_t verbose_banner_lock = 0, verbose_stdout_lock = 0;

[[gnu::constructor]] void free_verbose_locks_of_children() {
  // A child inherits a lock as held although the thread that held it doesn't exist there; without
  // the reset its first report could wait forever.
  pthread_atfork(nullptr, nullptr, [] { verbose_banner_lock = verbose_stdout_lock = 0; });
}

// To the report file, opened anew for each line so that several processes can share it, or to standard output.
template <class... Text>
void print(const char* format, Text... text) {
  constexpr int32_t count = sizeof...(text);
  const char* name = ozr_serv_verbose_output_file_mode();
  if (*name) {
    // A file that can't be opened costs a warning, not the line: control falls through to standard
    // output. The lock below is only for that path.
    if (FILE* file = ozr_serv_fopen(name, "a")) {
      ozr_serv_file_format_print(file, format, count, text...);
      ozr_serv_fclose(file);
      return;
    }
    ozr_serv_format_print(1, "OZR_VERBOSE WARNING: %s\n", 1, "unable to open output file. Print to STDOUT");
  }
  const ozr::ServLock guard(verbose_stdout_lock);
  ozr_serv_format_print(0, format, count, text...);
}

void print_banner_once(int32_t interface_code) {
  if (verbose_banner_printed) return;
  // Built before the lock is taken, so only the printing happens under it; a thread that comes
  // second throws its copy away.
  const Line line = banner(interface_code);
  // print() may take the stdout lock while this one is held. Nothing here takes them in the
  // opposite order, which could block two threads for good.
  const ozr::ServLock guard(verbose_banner_lock);
  if (verbose_banner_printed) return;
  print("%s\n", line.text());
  // Set only after the printing, so other threads wait at the lock and their call lines can't
  // overtake the banner.
  verbose_banner_printed = 1;
}

}  // namespace

// Collects the whole line before printing, so that it goes out in one piece. A call of 2.5 ms may
// end in "2.50ms CNR:AUTO Dyn:1 FastMM:1 TID:0  NThr:8"; FastMM shows 1 when the status is 0.
extern "C" void ozr_serv_print_verbose_info(int32_t interface_code, const char* text, double seconds) {
  Line line;
  append_duration(line, seconds);
  append_mode(line);
  line.append(" Dyn:%d", ozr_serv_get_dynamic());
  line.append(" FastMM:%d", ozr_serv_get_fast_mm_status() == 0);
  line.append(" TID:%-2d", ozr::platform::thread_number());
  append_threads(line);
  print_banner_once(interface_code);
  print("OZR_VERBOSE %s %s\n", text, line.text());
}
