// Uniform random numbers for the published LAPACK, the same ones in a fifth of the time: their 48 bits fit an integer,
// and eight sequences side by side wait for no product.
#include <algorithm>
#include <bit>

#include "common/builds.h"
#include "ozr/blas.h"

namespace {

constexpr uint64_t multiplier = 33952834046453, mask = (uint64_t{1} << 48) - 1;
constexpr int64_t most = 128, apart = 8;  // numbers in a call, and sequences

constexpr uint64_t power(int64_t exponent) {
  uint64_t product = 1;
  for (int64_t i = 0; i < exponent; ++i) product = product * multiplier & mask;
  return product;
}

inline void scale(uint64_t state, double& x) {
  constexpr double shift = uint64_t{1} << 52, unit = 1.0 / (uint64_t{1} << 48);
  x = (std::bit_cast<double>(state | std::bit_cast<uint64_t>(shift)) - shift) * unit;
}
// Digit by digit, as each addition is rounded.
inline void scale(uint64_t state, float& x) {
  constexpr float digit = 1.0f / 4096;
  x = 0;
  for (int i = 0; i < 4; ++i, state >>= 12) x = digit * (static_cast<float>(static_cast<int32_t>(state & 4095)) + x);
}

// Gives the last state.
template <class R>
OZR_HOT uint64_t draw(uint64_t seed, int64_t n, R* x) {
  uint64_t states[most];
  for (int64_t i = 0; i < apart; ++i) states[i] = seed = seed * multiplier & mask;
  for (int64_t i = apart; i < n; ++i) states[i] = states[i - apart] * power(apart) & mask;
  for (int64_t i = 0; i < n; ++i) scale(states[i], x[i]);
  return states[n - 1];
}

template <class R>
void draw_from(void (*published)(int64_t*, ozr_in, R*), int64_t* digits, ozr_in size, R* x) {
  const int64_t n = std::min(*size, most);
  uint64_t seed = 0;
  bool sound = n > 0;
  for (int i = 0; i < 4; ++i) {
    sound &= digits[i] >= 0 && digits[i] < 4096;
    seed = seed << 12 | (digits[i] & 4095);
  }
  if (!sound) return published(digits, size, x);
  const uint64_t last = draw(seed, n, x);
  // Rounded to 1, which no number may be: the published routine then goes on with another seed.
  if (std::is_same_v<R, float> && std::find(x, x + n, R(1)) != x + n) return published(digits, size, x);
  for (int i = 0; i < 4; ++i) digits[i] = last >> (36 - 12 * i) & 4095;
}

}  // namespace

#define EXPORT(p, R)                                                       \
  extern "C" void __real_##p##laruv_(int64_t*, ozr_in, R*);                \
  extern "C" void __wrap_##p##laruv_(int64_t* digits, ozr_in size, R* x) { \
    draw_from(__real_##p##laruv_, digits, size, x);                        \
  }
OZR_FOR_REAL(EXPORT)
