// Dense operands as their lines in memory, for what treats all elements alike: scaling, copies and sums.
#pragma once

#include <cstdint>

namespace ozr::spblas {

template <class T>
struct Lines {
  T* first;
  int64_t ld, count, length;
};

enum class Into { set, add };

// to := factor*from, also in place, or to += that. Both have the same shape; a factor of zero reads nothing.
template <Into into, class T>
void scaled_lines(T factor, Lines<const T> from, Lines<T> to);

}  // namespace ozr::spblas
