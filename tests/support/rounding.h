// Programs that round in another way than to the nearest number.
#pragma once

#include <cfenv>

#include "common/team.h"
#include "ozr/serv.h"

namespace ozr::test {

constexpr int other_roundings[] = {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};

// While it lives, this thread rounds so, and so do those of its teams: they inherit it if they begin now.
class Rounding {
 public:
  explicit Rounding(int mode) { set(mode); }
  ~Rounding() { set(FE_TONEAREST); }
  Rounding(const Rounding&) = delete;

 private:
  static void set(int mode) {
    run_team(ozr_serv_get_max_threads(), [mode](Team) { std::fesetround(mode); });
    std::fesetround(mode);
  }
};

}  // namespace ozr::test
