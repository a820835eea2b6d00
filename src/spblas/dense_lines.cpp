// The loops behind dense_lines.h.
#include "spblas/dense_lines.h"

#include <algorithm>
#include <utility>

#include "spblas/cells.h"

namespace ozr::spblas {
namespace {

template <class T>
struct Clear {
  explicit Clear(T) {}
  template <class Length>
  OZR_INLINE void operator()(const T*, T* y, Length length) const {
    for (int64_t i = 0; i < length; ++i) y[i] = T(0);
  }
};

template <Into into, class T, int bytes = 16>  // which every processor has
struct Scaled {
  using Own = Cells<T, bytes>;
  T factor;
  typename Own::Factors factors;
  explicit Scaled(T by) : factor(by), factors(Own::factor_of_conjugated(by, 1)) {}

  template <class Length>
  OZR_INLINE void operator()(const T* x, T* y, Length length) const {
    constexpr bool add = into == Into::add;
    int64_t i = 0;
    for (; i + Own::elements <= length; i += Own::elements) {
      const auto product = factors * Own::load(x[i]);
      Own::store(y[i], add ? Own::load(y[i]) + product : product);
    }
    if constexpr (bytes > 16) return Scaled<into, T>(factor)(x + i, y + i, length - i);
    for (int left = 1; left < Own::elements; ++left)  // no loop that the compiler prepares for many
      if (i < length) y[i] = add ? y[i] + factor * x[i] : factor * x[i], ++i;
  }
};

// A function for each length, which takes all in registers and keeps it there.
template <class Step, class T, class Length>
[[gnu::noinline]] void each_line(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, Length length,
                                 const T& factor) {
  const Step step(factor);
  for (; count > 0; --count, x += x_ld, y += y_ld) step(x, y, length);
}

// Short lines are frequent, and gain most from a fixed length.
template <int most, class Step, class T>
OZR_INLINE void each_short_line(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, int64_t length,
                                const T& factor) {
  if (length == most) each_line<Step>(x, x_ld, y, y_ld, count, std::integral_constant<int, most>(), factor);
  else if constexpr (most > 1) each_short_line<most - 1, Step>(x, x_ld, y, y_ld, count, length, factor);
}

// Lines of at least 64 bytes. The C library clears them as quickly, but each call takes as long as clearing hundreds.
template <class T>
void clear_each(Lines<T> to) {
  with_vectors([=]<int bytes> {
    using Own = Cells<T, bytes>;
    typename Own::Cell zero{};
    asm("" : "+x"(zero));  // or the compiler calls the C library
    for (int64_t line = 0; line < to.count; ++line) {
      T* const y = to.first + line * to.ld;
      for (int64_t i = 0; i + Own::elements < to.length; i += Own::elements) Own::store(y[i], zero);
      Own::store(y[to.length - Own::elements], zero);
    }
  });
}

// Long ones gain from wide vectors, if each store stays within a cache line.
template <Into into, class T>
void each_long_line(const T& factor, Lines<const T> from, Lines<T> to) {
  with_vectors([=, factor = factor]<int bytes> {
    const Scaled<into, T> narrow(factor);
    const Scaled<into, T, bytes> wide(factor);
    for (int64_t line = 0; line < to.count; ++line) {
      const T* const x = from.first + line * from.ld;
      T* const y = to.first + line * to.ld;
      const int64_t before = (-reinterpret_cast<uintptr_t>(y) % bytes) / sizeof(T);
      narrow(x, y, before);
      wide(x + before, y + before, to.length - before);
    }
  });
}

template <int most_short, class Step, class T>
OZR_INLINE void all_lines(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, int64_t length,
                          const T& factor) {
  if (count == 1 || length > most_short) each_line<Step>(x, x_ld, y, y_ld, count, length, factor);
  else each_short_line<most_short, Step>(x, x_ld, y, y_ld, count, length, factor);
}

}  // namespace

template <Into into, class T>
void scaled_lines(const T& factor, const T* from, int64_t from_ld, T* to, int64_t to_ld, int64_t count,
                  int64_t length) {
  constexpr int most_cleared = std::min<int>(8, 64 / sizeof(T) - 1);
  const int64_t line_bytes = length * sizeof(T);
  if (from_ld == length && to_ld == length) length *= std::exchange(count, 1);  // without gaps they are one
  const bool clears = into == Into::set && factor == T(0);
  if (clears && count > 1 && line_bytes >= 64 && line_bytes <= 1024) clear_each<T>({to, to_ld, count, length});
  else if (clears) all_lines<most_cleared, Clear<T>>(from, from_ld, to, to_ld, count, length, factor);
  else if (length >= 64) each_long_line<into, T>(factor, {from, from_ld, count, length}, {to, to_ld, count, length});
  else all_lines<8, Scaled<into, T>>(from, from_ld, to, to_ld, count, length, factor);
}

#define INSTANTIATE(T)                                                                               \
  template void scaled_lines<Into::set>(const T&, const T*, int64_t, T*, int64_t, int64_t, int64_t); \
  template void scaled_lines<Into::add>(const T&, const T*, int64_t, T*, int64_t, int64_t, int64_t);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(cfloat)
INSTANTIATE(cdouble)

}  // namespace ozr::spblas
