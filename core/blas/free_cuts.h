// Serial products that are cut as the moment has it: a team's threads take the columns that are left.
#pragma once

#include "ozr/types.h"

namespace ozr::core {

// While one lives, the products and triangular kernels of the calling thread give each element of the result the same
// bits, however the rows and columns beside it are cut. Otherwise a kernel that suits the shape may add in another
// order.
class OZR_API FreeCuts {
 public:
  FreeCuts();
  ~FreeCuts();
  FreeCuts(const FreeCuts&) = delete;

  static bool in_use();
};

}  // namespace ozr::core
