// How n items are dealt to threads. The rules look alike but differ, and results or buffers depend on which one a
// routine uses: take the named one.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace ozr {

struct Range {
  int64_t first = 0;
  int64_t count = 0;
  int64_t end() const { return first + count; }
  bool empty() const { return count <= 0; }
  bool has(int64_t item) const { return item >= first && item < end(); }
};

// floor(n/t) each, the first n mod t threads one more. With fewer items than threads the last ones get none.
inline Range block_split(int64_t n, int64_t t, int64_t k) {
  const int64_t each = n / t, more = n % t;
  return {k * each + std::min(k, more), each + (k < more ? 1 : 0)};
}

// The same in whole blocks of `block` items; only the last block can be short.
inline Range block_split(int64_t n, int64_t t, int64_t k, int64_t block) {
  const Range blocks = block_split((n + block - 1) / block, t, k);
  const int64_t first = std::min(n, blocks.first * block);
  return {first, std::min(n, blocks.end() * block) - first};
}

// Columns 0 .. n-1 of a triangle, so that each thread gets about the same area.
inline Range triangle_split(int64_t n, int64_t t, int64_t k, bool upper) {
  const auto cut = [&](int64_t i) -> int64_t {  // columns before piece i
    if (upper) return std::llround(n * std::sqrt(static_cast<double>(i) / t));
    return n - std::llround(n * std::sqrt(static_cast<double>(t - i) / t));
  };
  return {cut(k), cut(k + 1) - cut(k)};
}

// floor(n/t) each, the last thread takes the rest as well.
inline Range last_takes_rest(int64_t n, int64_t t, int64_t k) {
  const int64_t each = n / t;
  return {k * each, k == t - 1 ? n - k * each : each};
}

// floor(n/t) each, the last n mod t threads one more.
inline Range last_take_more(int64_t n, int64_t t, int64_t k) {
  const int64_t each = n / t, plain = t - n % t;
  return {k * each + std::max<int64_t>(0, k - plain), each + (k >= plain ? 1 : 0)};
}

// Chunks of ceil(n/t); the last threads can be short or empty.
inline Range ceil_chunks(int64_t n, int64_t t, int64_t k) {
  const int64_t each = (n + t - 1) / t, first = std::min(n, k * each);
  return {first, std::min(each, n - first)};
}

// From k*n/t to (k+1)*n/t.
inline Range even_cuts(int64_t n, int64_t t, int64_t k) {
  const int64_t first = k * n / t;
  return {first, (k + 1) * n / t - first};
}

// Where the piece of a strided vector begins. The kernel reads a negative increment from the far end of the piece.
template <class T>
T* slice_base(T* vector, int64_t n, int64_t increment, Range piece) {
  return vector + (increment >= 0 ? piece.first : piece.end() - n) * increment;
}

}  // namespace ozr
