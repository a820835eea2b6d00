// The kernels for small integers, compiled for each instruction set that this machine may have passed over.
#include <random>

#include "support/run.h"

#pragma GCC push_options
#include "core/blas/engine/strips_sse.cpp"
#pragma GCC pop_options
#undef OZR_SET
#undef OZR_VECTOR
#undef OZR_REGISTERS
#pragma GCC push_options
#include "core/blas/engine/strips_avx2.cpp"
#pragma GCC pop_options
#undef OZR_SET
#undef OZR_VECTOR
#undef OZR_REGISTERS
#pragma GCC push_options
#include "core/blas/engine/strips_avx512.cpp"
#pragma GCC pop_options

namespace ozr::test {
namespace {

// An element of a strip holds several integers; their products add up modulo 2^32.
uint32_t product(int32_t a, int32_t b) {
  return uint32_t(int16_t(a) * int16_t(b)) + uint32_t(int16_t(a >> 16) * int16_t(b >> 16));
}
uint32_t product(uint32_t a, uint32_t b) {
  uint32_t sum = 0;
  for (int shift = 0; shift < 32; shift += 8) sum += int8_t(a >> shift) * int32_t(uint8_t(b >> shift));
  return sum;
}

template <class R>
void check(const core::StripKernels<R>& k) {
  constexpr int64_t depth = 19;
  std::mt19937 random(1);
  std::vector<R> a(k.rows * depth), b(k.columns * depth), c(k.rows * k.columns, 5);
  for (R& x : a) x = random();
  for (R& x : b) x = random();
  a[0] = b[0] = R(0x80008000);  // the one pair whose sum runs over
  k.multiply_rows(k.rows)(depth, a.data(), b.data(), nullptr, c.data(), k.rows, true);
  for (int64_t j = 0; j < k.columns; ++j)
    for (int64_t i = 0; i < k.rows; ++i) {
      uint32_t expected = 5;
      for (int64_t l = 0; l < depth; ++l) expected += product(a[l * k.rows + i], b[l * k.columns + j]);
      ASSERT_EQ(uint32_t(c[i + j * k.rows]), expected) << i << ' ' << j;
    }
}

TEST(IntegerKernels, AllInstructionSetsAgree) {
  check(core::sse::kernels<int32_t, 1>());
  check(core::sse::kernels<uint32_t, 1>());
  if (__builtin_cpu_supports("avx2")) {
    check(core::avx2::kernels<int32_t, 1>());
    check(core::avx2::kernels<uint32_t, 1>());
  }
  if (__builtin_cpu_supports("avx512bw")) {
    check(core::avx512::kernels<int32_t, 1>());
    check(core::avx512::kernels<uint32_t, 1>());
  }
}

}  // namespace
}  // namespace ozr::test
