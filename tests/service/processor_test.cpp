// The class of the processor, against what the operating system says about it.
#include "common/processor.h"

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <set>
#include <string>

#include "core/service/service.h"

TEST(Processor, ClassIsThatOfTheMachine) {
  using namespace ozr::cpu;
  std::ifstream file("/proc/cpuinfo");
  // Reading word by word matches whole flags only, so "avx2" in the file doesn't count as "avx".
  const std::set<std::string> words(std::istream_iterator<std::string>(file), {});
  const std::pair<const char*, int32_t> marks[] = {
      {"ssse3", ssse3}, {"sse4_2", sse4_2}, {"avx", avx}, {"avx2", avx2}, {"avx512vl", avx512}};
  int32_t expected = ssse3 - 1;
  // The last mark found wins, so the table must rise from the lowest class to the highest: with
  // avx and avx2 present, avx2 is expected.
  for (const auto& [flag, cpu_class] : marks)
    if (words.contains(flag)) expected = cpu_class;
  EXPECT_EQ(ozr_serv_cpu_detect(), expected);
}
