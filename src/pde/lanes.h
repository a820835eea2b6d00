// Several lines side by side, one a vector lane: a recurrence along one line would wait for each of its divisions.
#pragma once

#include <cstdint>
#include <cstring>

#include "common/builds.h"
#include "pde/step.h"

// All functions with vectors in arguments or results are inlined, so that no calling convention matters.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace ozr::pde {

inline constexpr int most_lanes = 8;

template <class T, int G>
struct LanesOf {
  typedef T type __attribute__((vector_size(G * sizeof(T))));
};
template <class T, int G>
using Lanes = typename LanesOf<T, G>::type;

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
using Failed = std::conditional_t<sizeof(T) == 8, Lanes<int64_t, G>, Lanes<int32_t, G>>;

template <class Mask>
bool any(const Mask& mask) {
  for (size_t l = 0; l < sizeof mask / sizeof mask[0]; ++l)
    if (mask[l]) return true;
  return false;
}

// solve.operator()<G>(first line) for groups of 8, 4, 2 and 1 lines.
template <class Solve>
void in_groups(int64_t first, int64_t count, Solve solve) {
  for (; count >= 8; first += 8, count -= 8) solve.template operator()<8>(first);
  if (count & 4) solve.template operator()<4>(first), first += 4;
  if (count & 2) solve.template operator()<2>(first), first += 2;
  if (count & 1) solve.template operator()<1>(first);
}

}  // namespace ozr::pde
