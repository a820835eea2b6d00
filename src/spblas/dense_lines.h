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

// to := factor*from, also in place, or to += that. Both have the same shape; a factor of zero reads nothing. The sizes
// come one by one, which leaves them all in registers: short vectors would notice the way through memory.
template <Into into, class T>
void scaled_lines(const T& factor, const T* from, int64_t from_ld, T* to, int64_t to_ld, int64_t count, int64_t length);

template <Into into, class T>
void scaled_lines(const T& factor, Lines<const T> from, Lines<T> to) {
  scaled_lines<into>(factor, from.first, from.ld, to.first, to.ld, to.count, to.length);
}

// Copies columns that lie apart into rows, one `step` apart, where they are neighbours. Zeros follow them in each row,
// up to `filled`.
template <class T>
void columns_to_rows(const T* from, int64_t ld, int64_t rows, int64_t columns, T* to, int64_t step, int64_t filled);

// And back: to := that, or to += it.
template <Into into, class T>
void rows_to_columns(const T* from, int64_t step, int64_t rows, int64_t columns, T* to, int64_t ld);

}  // namespace ozr::spblas
