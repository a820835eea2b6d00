// Runs a check on the kernels of every instruction set that this processor has.
#pragma once

#include <gtest/gtest.h>

#include "common/vectors.h"

namespace ozr::test {

// Plans and packed operands belong to one width: make them inside the check.
template <class Check>
void for_each_width(Check check) {
  const int widest = vector_bytes();
  for (int bytes = widest; bytes >= 16; bytes /= 2) {
    SCOPED_TRACE(::testing::Message() << "vectors of " << bytes << " bytes");
    *ozr_core_vector_bytes() = bytes;
    check();
  }
  *ozr_core_vector_bytes() = widest;
}

}  // namespace ozr::test
