// Programs that round in another way than to the nearest number.
#pragma once

#include <cfenv>

namespace ozr::test {

constexpr int other_roundings[] = {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO};

// While it lives, this thread rounds so, and with it its teams.
class Rounding {
 public:
  explicit Rounding(int mode) { std::fesetround(mode); }
  ~Rounding() { std::fesetround(FE_TONEAREST); }
  Rounding(const Rounding&) = delete;
};

}  // namespace ozr::test
