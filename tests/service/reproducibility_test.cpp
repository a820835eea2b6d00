// How users ask for strict reproducibility. What it does to a multiply is tested with the multiplies.
#include "core/service/service.h"
#include "support/child.h"
#include "support/run.h"

namespace ozr::test {
namespace {

TEST(StrictReproducibility, ACallWinsOverTheEnvironment) {
  const Switch undecided(&core::Switches::strict, -1);
  const auto ask_set_ask = [](const char* value, int32_t flag) {
    return output_of({{"OZR_STRICT_REPRODUCIBILITY", value}}, [&] {
      std::printf("%d", cbwr::strict());
      std::printf("%d", ozr_serv_set_strict_reproducibility(flag));
      std::printf("%d", cbwr::strict());
    });
  };
  EXPECT_EQ(ask_set_ask("1", 0), "110");
  EXPECT_EQ(ask_set_ask("0", 5), "001");
}

}  // namespace
}  // namespace ozr::test
