// The arithmetic of the graph products: how operands become the result's type, and what the semirings do.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace ozr::kernel {

// Operands are converted to the result's type first. Integers keep their low bits; a real number is cut to an integer,
// and one that doesn't fit (or NaN) gives the smallest integer.
template <class Out, class T>
constexpr Out convert(T v) {
  if constexpr (std::is_integral_v<Out> && std::is_floating_point_v<T>) {
    constexpr T end = T(uint64_t{1} << (8 * sizeof(Out) - 1));
    return v >= -end && v < end ? static_cast<Out>(v) : std::numeric_limits<Out>::min();
  } else {
    return static_cast<Out>(v);
  }
}

// Integers wrap around.
template <class T>
using wrapping = typename std::conditional_t<std::is_integral_v<T>, std::make_unsigned<T>, std::type_identity<T>>::type;
template <class T>
constexpr T add(T a, T b) {
  return static_cast<T>(wrapping<T>(a) + wrapping<T>(b));
}
template <class T>
constexpr T multiply(T a, T b) {
  return static_cast<T>(wrapping<T>(a) * wrapping<T>(b));
}

// A longer sum in single precision would lose what is small beside it, and is made of pieces,
inline constexpr int64_t most_terms = 4096;
// or kept in double precision.
template <class Out>
using Sum = std::conditional_t<std::is_same_v<Out, float>, double, Out>;

// `term` joins a matrix entry with its vector entry, `combine` the terms of one row. `identity` is the value of a
// row before its first term; `any` takes it for no value, so a term of 0 may give way to another one.
struct PlusTimes {
  template <class T>
  static constexpr T identity = 0;
  template <class T>
  static constexpr T term(T a, T x) {
    return multiply(a, x);
  }
  template <class T>
  static constexpr T combine(T sum, T term) {
    return add(sum, term);
  }
};
struct MinPlus {
  template <class T>
  static constexpr T identity = std::numeric_limits<T>::max();
  // Sums don't wrap around here, or a long way would become the shortest one; the identity is infinite, and stays so.
  template <class T>
  static constexpr T term(T a, T x) {
    T sum;
    if (__builtin_add_overflow(a, x, &sum)) sum = x < 0 ? std::numeric_limits<T>::min() : identity<T>;
    return a == identity<T> || x == identity<T> ? identity<T> : sum;
  }
  template <class T>
  static constexpr T combine(T least, T term) {
    return std::min(least, term);
  }
};
struct AnyTimes {
  template <class T>
  static constexpr T identity = 0;
  template <class T>
  static constexpr T term(T a, T x) {
    return multiply(a, x);
  }
  template <class T>
  static constexpr T combine(T kept, T term) {
    return kept != 0 ? kept : term;
  }
};
// The same in 64 bits, which hold every sum: cheaper where both operands change from term to term.
struct WideMinPlus : MinPlus {
  static constexpr int64_t term(int32_t a, int32_t x) {
    constexpr int32_t infinite = identity<int32_t>;
    return (a == infinite) | (x == infinite) ? infinite : int64_t{a} + x;
  }
};
// Reads no values at all: every term is 1.
struct AnyPair : AnyTimes {};

}  // namespace ozr::kernel
