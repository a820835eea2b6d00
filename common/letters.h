// Option letters come in either case.
#pragma once

namespace ozr {

inline bool is(const char* option, char wanted) { return option && (*option | 32) == (wanted | 32); }

}  // namespace ozr
