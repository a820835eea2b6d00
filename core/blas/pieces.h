#pragma once

#include <cstdint>

namespace ozr::core {

// Sums in single precision keep their digits for some thousand terms only, so long ones go in pieces of this length:
// shorter where the kernel adds one by one, as it does with elements that lie apart.
inline int64_t piece_of_sum(bool complex, bool apart) { return apart ? 2048 : complex ? 16384 : 32768; }

}  // namespace ozr::core
