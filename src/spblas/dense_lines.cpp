// The loops behind dense_lines.h.
#include "spblas/dense_lines.h"

#include <algorithm>
#include <utility>

#include "spblas/cells.h"

namespace ozr::spblas {
namespace {

template <class T>
struct Clear {
  template <class Length>
  [[gnu::always_inline]] void operator()(const T*, T* y, Length length) const {
    for (int64_t i = 0; i < length; ++i) y[i] = T(0);
  }
};

template <Into into, class T, int bytes = 16>  // which every processor has
struct Scaled {
  using Own = Cells<T, bytes>;
  T factor;
  typename Own::Factors factors = Own::factor_of_conjugated(factor, 1);

  template <class Length>
  [[gnu::always_inline]] void operator()(const T* x, T* y, Length length) const {
    constexpr bool add = into == Into::add;
    int64_t i = 0;
    for (; i + Own::elements <= length; i += Own::elements) {
      const auto product = factors * Own::load(x[i]);
      Own::store(y[i], add ? Own::load(y[i]) + product : product);
    }
    if constexpr (bytes > 16) return Scaled<into, T>{factor}(x + i, y + i, length - i);
    for (int left = 1; left < Own::elements; ++left)  // no loop that the compiler prepares for many
      if (i < length) y[i] = add ? y[i] + factor * x[i] : factor * x[i], ++i;
  }
};

// A function for each length, with copies of all it takes, so that they stay in registers.
template <class T, class Length, class Step>
[[gnu::noinline]] void each_line(Lines<const T> from, Lines<T> to, Length length, const Step step) {
  for (; to.count > 0; --to.count, from.first += from.ld, to.first += to.ld) step(from.first, to.first, length);
}

// Short lines are frequent, and gain most from a fixed length.
template <int most, class T, class Step>
void each_short_line(const Lines<const T>& from, const Lines<T>& to, const Step& step) {
  if (to.length == most) each_line(from, to, std::integral_constant<int, most>(), step);
  else if constexpr (most > 1) each_short_line<most - 1>(from, to, step);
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
void each_long_line(T factor, Lines<const T> from, Lines<T> to) {
  with_vectors([=]<int bytes> {
    const Scaled<into, T> narrow{factor};
    const Scaled<into, T, bytes> wide{factor};
    for (int64_t line = 0; line < to.count; ++line) {
      const T* const x = from.first + line * from.ld;
      T* const y = to.first + line * to.ld;
      const int64_t before = (-reinterpret_cast<uintptr_t>(y) % bytes) / sizeof(T);
      narrow(x, y, before);
      wide(x + before, y + before, to.length - before);
    }
  });
}

template <int most_short, class T, class Step>
void all_lines(const Lines<const T>& from, const Lines<T>& to, const Step& step) {
  if (to.count == 1 || to.length > most_short) each_line(from, to, to.length, step);
  else each_short_line<most_short>(from, to, step);
}

}  // namespace

template <Into into, class T>
void scaled_lines(T factor, Lines<const T> from, Lines<T> to) {
  constexpr int most_cleared = std::min<int>(8, 64 / sizeof(T) - 1);
  const int64_t line_bytes = to.length * sizeof(T);
  if (from.ld == to.length && to.ld == to.length) to.length *= std::exchange(to.count, 1);  // without gaps they are one
  const bool clears = into == Into::set && factor == T(0);
  if (clears && to.count > 1 && line_bytes >= 64 && line_bytes <= 1024) clear_each(to);
  else if (clears) all_lines<most_cleared>(from, to, Clear<T>());
  else if (to.length >= 64) each_long_line<into>(factor, from, to);
  else all_lines<8>(from, to, Scaled<into, T>{factor});
}

#define INSTANTIATE(T)                                                \
  template void scaled_lines<Into::set>(T, Lines<const T>, Lines<T>); \
  template void scaled_lines<Into::add>(T, Lines<const T>, Lines<T>);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(cfloat)
INSTANTIATE(cdouble)

}  // namespace ozr::spblas
