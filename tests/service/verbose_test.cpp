// The call report, line by line.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "ozr/blas.h"
#include "support/child.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using ::testing::internal::RE;

// The last line that is reported for a call of this duration.
std::string line_after(const std::function<void()>& settings, double seconds) {
  // The settings are made inside the captured run, so they hold for the report and are gone for
  // the next row: the last row expects CNR:OFF again after one that sets the switch to 10.
  const std::string output = output_of({}, [&] {
    settings();
    ozr_serv_print_verbose_info(2, "CALL(1,2)", seconds);
  });
  // The first line is the banner. Without any line break find gives npos, npos + 1 is 0, and the
  // whole output is kept.
  return output.substr(output.find('\n') + 1);
}

TEST(Verbose, LineShowsDurationAndSettings) {
  struct Case {
    double seconds;
    std::function<void()> settings;
    const char* line;
  };
  const auto four = [] { ozr_serv_set_num_threads(4); };
  const auto switches = ozr_core_switches();
  // The unit follows the size: 2.5 stays in seconds, exactly 1 is still shown as 1000.00ms, and
  // 4e-10 becomes 0ns. Zero and negative durations both read 0.00s.
  const Case cases[] = {
      {2.5, four, "2.50s CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:4"},
      {1.0, four, "1000.00ms CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:4"},
      {0.0000025, four, "2.50us CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:4"},
      {4e-10, four, "0ns CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:4"},
      {-1,
       [&] {
         four();
         // A value without a name is shown in hexadecimal after a question mark: 17 is 11.
         switches->reproducibility = 17;
         switches->strict = 1;
       },
       "0.00s CNR:?11,STRICT Dyn:1 FastMM:1 TID:0  NThr:4"},
      {0.0015,
       [&] {
         four();
         switches->reproducibility = 10;
         // The first argument is the count. Domains with a count of their own are listed after the
         // general one.
         ozr_serv_domain_set_num_threads(2, OZR_DOMAIN_BLAS);
         ozr_serv_domain_set_num_threads(3, OZR_DOMAIN_QUORBEX);
       },
       "1.50ms CNR:AVX2 Dyn:1 FastMM:1 TID:0  NThr:4,BLAS:2,QUORBEX:3"},
      {0,
       [] {
         ozr_serv_set_dynamic(0);
         ozr_serv_domain_set_num_threads(2, 1);
         // The thread's own count hides both the general one and that of domain 1, so the line
         // ends at NThr:3.
         ozr_serv_set_num_threads_local(3);
       },
       "0.00s CNR:OFF Dyn:0 FastMM:1 TID:0  NThr:3"},
  };
  for (const Case& c : cases)
    EXPECT_EQ(line_after(c.settings, c.seconds), std::string("OZR_VERBOSE CALL(1,2) ") + c.line + "\n");
}

TEST(Verbose, BannerComesOnceAndCallsFollow) {
  const int64_t n = 2, one = 1;
  const auto rotate = [&] {
    double a = 3, b = 4, c, s;
    ozr_blas_drotg(&a, &b, &c, &s);
    ozr_blas_drotg(&a, &b, &c, &s);
    const double x[2] = {1, 2};
    // The sum |1| + |2| must come out the same whether or not calls are reported.
    EXPECT_EQ(ozr_blas_dasum(&n, x, &one), 3);
  };
  EXPECT_EQ(output_of({}, rotate), "");
  const std::string output = output_of({{"OZR_VERBOSE", "1"}}, rotate);
  // Durations differ from run to run, so any number in s, ms, us or ns will do.
  const RE expected(
      "OZR_VERBOSE ozr [0-9.]+ .*GHz ilp64 pgi_thread\n"
      "(OZR_VERBOSE ozr_blas_drotg [0-9.]+[nmu]?s CNR:OFF .*\n){2}");
  EXPECT_TRUE(RE::FullMatch(output, expected)) << output;
}

TEST(Verbose, GoesToTheFileOrElseToStandardOutput) {
  const auto file = std::filesystem::temp_directory_path() / ("ozr_report_" + std::to_string(getpid()));
  // A first argument of 5 appears in the banner as iface5.
  const auto report = [] { ozr_serv_print_verbose_info(5, "CALL", 1); };
  const char* variable = "OZR_VERBOSE_OUTPUT_FILE";
  // With a file that can be opened, nothing may reach the standard output.
  EXPECT_EQ(output_of({{variable, file.c_str()}}, report), "");
  std::stringstream text;
  text << std::ifstream(file).rdbuf();
  std::filesystem::remove(file);
  EXPECT_TRUE(RE::FullMatch(text.str(), RE(".* iface5 pgi_thread\nOZR_VERBOSE CALL .*\n"))) << text.str();
  // A file that can't be opened must not lose the report: the same two lines go to the standard
  // output.
  const std::string output = output_of({{variable, "/no/such/folder/file"}}, report);
  EXPECT_TRUE(RE::FullMatch(output, RE(".* iface5 pgi_thread\nOZR_VERBOSE CALL .*\n"))) << output;
}

}  // namespace
}  // namespace ozr::test
