// Explicit vectors, as wide as the processor's registers: 64, 32 or 16 bytes.
//
// A vector wider than the registers lives in memory and is several times slower, so a kernel never fixes the width.
// It takes it as a template parameter, and `with_vectors` compiles it for each instruction set and runs the right one:
//
//   template <int bytes, class R>
//   void scale(int64_t n, R factor, R* x) {
//     constexpr int64_t lanes = bytes / sizeof(R);
//     int64_t i = 0;
//     for (; i + lanes <= n; i += lanes) vector_at<bytes>(x + i) *= factor;
//     for (; i < n; ++i) x[i] *= factor;
//   }
//   with_vectors([&]<int bytes> { scale<bytes>(n, factor, x); });
//
// - All that the body calls is inlined into it, three times over: put the whole loop inside, and little else.
// - Don't call an OZR_HOT function, or any other that can't be inlined, with vectors as arguments.
// - Captured variables are read again after each store through `vector_at`: hand them to a function by value, as above.
// - Size tiles by `vector_registers<bytes>`, and data that is laid out for the kernel by `vector_bytes()`.
// - Tests run every width with `test::for_each_width` (tests/support/widths.h).
//
// Plain loops that the compiler vectorises need none of this: OZR_HOT (builds.h) is enough.
#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "common/shared_word.h"
#include "ozr/types.h"

// Inlined by force: a vector argument must not cross a call between code for different processors.
#define OZR_INLINE inline __attribute__((always_inline))

// The width in use: the processor's. Tests may lower it while no plan or packed operand is alive.
extern "C" OZR_API std::atomic<int32_t>* ozr_core_vector_bytes(void);

namespace ozr {

inline constexpr int widest_vector = 64;  // for buffers and their alignment
template <int bytes>
inline constexpr int vector_registers = bytes == 64 ? 32 : 16;

inline int vector_bytes() {
  static constinit SharedWord<int32_t> chosen;
  return chosen.found_by(ozr_core_vector_bytes).load(std::memory_order_relaxed);
}

namespace simd {

template <class R, int bytes>
struct Types {
  typedef R Aligned __attribute__((vector_size(bytes)));
  typedef R Anywhere __attribute__((vector_size(bytes), aligned(alignof(R)), may_alias));
};
template <class R, int bytes>
using Vector = typename Types<R, bytes>::Aligned;
// What a comparison of such vectors gives, and what __builtin_shuffle takes.
template <class R, int bytes>
using Indices = Vector<std::conditional_t<sizeof(R) == 8, int64_t, int32_t>, bytes>;

// Lane l of the result is lane pick(l) of a and b laid end to end; `pick` is a lambda without captures.
template <class V, class Pick>
[[gnu::always_inline]] inline V shuffle(const V& a, const V& b, Pick) {
  return [&]<int... l>(std::integer_sequence<int, l...>) {
    return __builtin_shufflevector(a, b, std::integral_constant<int, Pick{}(l)>::value...);
  }
  (std::make_integer_sequence<int, sizeof a / sizeof a[0]>{});
}

// Transposes a square, a vector each row, by exchanging ever larger blocks. Where rows have more lanes than there are
// rows, each element is a pair of them.
template <int block = 1, class V, int side>
[[gnu::always_inline]] inline void transpose(V (&rows)[side]) {
  constexpr int parts = sizeof(V) / sizeof rows[0][0] / side;
  if constexpr (block < side) {
#pragma GCC unroll 16
    for (int i = 0; i < side; ++i) {
      if (i & block) continue;
      const V a = rows[i], b = rows[i + block];
      rows[i] = shuffle(a, b, [](int l) { return l / parts & block ? parts * (side - block) + l : l; });
      rows[i + block] = shuffle(a, b, [](int l) { return l / parts & block ? parts * side + l : l + parts * block; });
    }
    transpose<2 * block>(rows);
  }
}

template <class Body>
[[gnu::target("avx512f,avx512vl,avx512bw,avx512dq,fma,bmi,bmi2"), gnu::flatten]] auto run_avx512(Body& body) {
  return body.template operator()<64>();
}
template <class Body>
[[gnu::target("avx2,fma,bmi,bmi2"), gnu::flatten]] auto run_avx2(Body& body) {
  return body.template operator()<32>();
}
template <class Body>
[[gnu::noinline, gnu::flatten]] auto run_sse(Body& body) {
  return body.template operator()<16>();
}

}  // namespace simd

// The vector that begins at `first`, aligned or not. Read it into a simd::Vector or assign to it; a reference bound
// by `auto&` would forget that it may be unaligned.
template <int bytes, class R>
[[gnu::always_inline]] inline typename simd::Types<R, bytes>::Anywhere& vector_at(R* first) {
  return *reinterpret_cast<typename simd::Types<R, bytes>::Anywhere*>(first);
}
template <int bytes, class R>
[[gnu::always_inline]] inline const typename simd::Types<R, bytes>::Anywhere& vector_at(const R* first) {
  return *reinterpret_cast<const typename simd::Types<R, bytes>::Anywhere*>(first);
}

// Returns body.operator()<vector_bytes()>(), compiled for the instruction set of that width. A body that can't fill the
// widest vectors, or never runs with narrow ones, needs fewer copies.
template <int least = 16, int most = 64, class Body>
auto with_vectors(Body body) {
  const int bytes = vector_bytes();
  if constexpr (most >= 64)
    if (bytes == 64) return simd::run_avx512(body);
  if constexpr (least == 16)
    if (bytes == 16) return simd::run_sse(body);
  return simd::run_avx2(body);
}

}  // namespace ozr
