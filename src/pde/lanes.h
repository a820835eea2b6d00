// Several lines side by side, one a vector lane: a recurrence along one line would wait for each of its divisions.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "common/builds.h"
#include "common/vectors.h"
#include "pde/step.h"

namespace ozr::pde {

inline constexpr int most_lanes = 8;

template <class T, int G>
using Lanes = simd::Vector<T, G * sizeof(T)>;

template <class V, class T>
inline __attribute__((always_inline)) V load(const T* from) {
  V v;
  std::memcpy(&v, from, sizeof v);
  return v;
}
template <class V, class T>
inline __attribute__((always_inline)) void store(V v, T* to) {
  std::memcpy(to, &v, sizeof v);
}

// numerator / pivot, where a pivot of zero counts as a failure and gives 1.
template <class V, class Mask>
inline __attribute__((always_inline)) V guarded_quotient(V numerator, V pivot, Mask& failed) {
  const Mask zero = pivot == 0;
  failed |= zero;
  return zero ? V{} + 1 : numerator / pivot;
}
template <class T, int G>
using Failed = simd::Indices<T, G * sizeof(T)>;

template <class Mask>
bool any(const Mask& mask) {
  for (size_t l = 0; l < sizeof mask / sizeof mask[0]; ++l)
    if (mask[l]) return true;
  return false;
}

// Returns body(), all of it compiled for registers that hold G lines. The processor has them: in_groups saw to that.
template <class T, int G, class Body>
auto with_lanes(Body body) {
  constexpr int bytes = G * sizeof(T);
  const auto inlined = [&]<int> { return body(); };
  if constexpr (bytes == 64) return simd::run_avx512(inlined);
  else if constexpr (G > 1) return simd::run_avx2(inlined);
  else return simd::run_sse(inlined);
}

// solve.operator()<G>(first line) for groups of 8, 4, 2 and 1 lines, as far as one register holds them. Without AVX2
// each line goes alone.
template <class T, int G = most_lanes, class Solve>
void in_groups(int64_t first, int64_t count, Solve solve) {
  if (G == 1 || (vector_bytes() > 16 && G * int{sizeof(T)} <= vector_bytes()))
    for (; count >= G; first += G, count -= G) solve.template operator()<G>(first);
  if constexpr (G > 1) in_groups<T, G / 2>(first, count, solve);
}

// The same for the chunk first .. last of the lines start .. end-1. Wherever chunks meet, groups of the widest kind
// stay whole, so that each line keeps its company, and its bits, on any number of threads.
template <class T, class Solve>
void in_groups_of_chunk(int64_t first, int64_t last, int64_t start, int64_t end, Solve solve) {
  const auto cut = [&](int64_t i) {
    return i >= end ? end : start + std::max<int64_t>(i - start, 0) / most_lanes * most_lanes;
  };
  in_groups<T>(cut(first), cut(last + 1) - cut(first), solve);
}

// How many of `count` lines the widest group takes, for work memory.
template <class T>
int widest_group(int64_t count) {
  int widest = 1;
  in_groups<T>(0, std::min<int64_t>(count, most_lanes), [&]<int G>(int64_t) { widest = std::max(widest, G); });
  return widest;
}

}  // namespace ozr::pde
