#include "core/fft/real_lines.h"

#include <new>

#include "common/builds.h"

namespace ozr::fft {
namespace {

template <class R>
OZR_INLINE Pair<R> conj(const Pair<R>& a) {
  return {a.re, -a.im};
}
template <class R>
OZR_INLINE std::complex<R> minus_i(std::complex<R> a) {
  return {a.imag(), -a.real()};
}

// Numbers of several lines, or of one, as lines in memory.
template <class R>
Lines<R> lines_of(Pair<R>* x) {
  return {reinterpret_cast<R*>(x), 2 * lanes<R>, 1, lanes<R>};
}
template <class R>
Lines<R> lines_of(std::complex<R>* x) {
  return complex_lines(x, 1, 0);
}

template <class R>
void load(Lines<const R> in, int64_t n, int64_t count, Pair<R>* to) {
  load(in, n, count, to, false);
}
template <class R>
void load(Lines<const R> in, int64_t n, int64_t, std::complex<R>* to) {
  for (int64_t j = 0; j < n; ++j) to[j] = {in.at[j * in.stride], in.at[j * in.stride + in.imaginary]};
}
template <class R>
void store(const Pair<R>* from, int64_t n, int64_t count, Lines<R> out) {
  store(from, n, count, out, false, R(1));
}
template <class R>
void store(const std::complex<R>* from, int64_t n, int64_t, Lines<R> out) {
  for (int64_t j = 0; j < n; ++j)
    out.at[j * out.stride] = from[j].real(), out.at[j * out.stride + out.imaginary] = from[j].imag();
}

// Neighbours of a real line were transformed as m complex numbers. Their spectrum is that of the even elements and
// that of the odd ones, which gives values 1 .. m-1 of the line's.
template <class R, class Number>
OZR_HOT void separate(Number* x, int64_t m, const std::complex<R>* roots) {
  if (m % 2 == 0) x[m / 2] = conj(x[m / 2]);
  for (int64_t k = 1; k < m - k; ++k) {
    const Number a = x[k], b = conj(x[m - k]), even = (a + b) * R(0.5), odd = minus_i((a - b) * R(0.5)) * roots[k];
    x[k] = even + odd;
    x[m - k] = conj(even - odd);
  }
}
template <class R, class Number>
OZR_HOT void combine(Number* x, int64_t m, const std::complex<R>* roots) {  // the way back, and twice as large
  if (m % 2 == 0) x[m / 2] = conj(x[m / 2]) * R(2);
  for (int64_t k = 1; k < m - k; ++k) {
    const Number a = x[k], b = conj(x[m - k]), even = a + b, odd = minus_i((a - b) * std::conj(roots[k]));
    x[k] = even - odd;
    x[m - k] = conj(even + odd);
  }
}

// Calls work(first line, lines, numbers) for groups of at most `most` lines.
template <class R, class Work>
void each_lanes(int64_t count, int64_t most, int64_t n, void* numbers, Work work) {
  for (int64_t l = 0; l < count; l += most) {
    const int64_t group = std::min(count - l, most);
    if (group == 1) {
      work(l, group, static_cast<std::complex<R>*>(numbers));
      continue;
    }
    auto* const x = static_cast<Pair<R>*>(numbers);
    if (group < lanes<R>) std::fill_n(x, n, Pair<R>{});  // nothing odd in the lanes without a line
    work(l, group, x);
  }
}

}  // namespace

template <class R>
std::unique_ptr<RealPlan<R>> RealPlan<R>::create(int64_t n) {
  std::unique_ptr<RealPlan> plan(new (std::nothrow) RealPlan);
  if (!plan) return nullptr;
  const bool even = n % 2 == 0;
  plan->n_ = n;
  plan->complex_ = LinePlan<R>::create(even ? n / 2 : n);
  plan->roots_ = WorkArray<Complex>(even ? n / 4 + 1 : 0);
  if (!plan->complex_ || !plan->roots_) return nullptr;
  if (plan->complex_->length() <= side_by_side_limit) plan->most_ = lanes<R>;
  for (int64_t k = 0; even && k <= n / 4; ++k) plan->roots_[k] = unit_root<R>(k, n);
  return plan;
}

template <class R>
template <class Number>
void RealPlan<R>::forward_group(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count,
                                R scale, Number* x) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  void* const rest = reinterpret_cast<char*>(x) + buffer_bytes();
  const Lines<R> numbers = lines_of(x);
  if (even) {
    complex_->transform({in.at, 2 * in.stride, in.distance, in.stride}, numbers, count, false, scale, rest);
  } else {
    each_element(m, count, in.distance < in.stride, [&](int64_t j, int64_t l) {
      R* const to = numbers.from(l).at + j * numbers.stride;
      to[0] = in.at[j * in.stride + l * in.distance], to[numbers.imaginary] = 0;
    });
    complex_->transform(numbers, numbers, count, false, scale, rest);
  }
  for (int64_t l = 0; l < count; ++l) {  // the real values
    const R *first = numbers.from(l).at, re = first[0], im = first[numbers.imaginary];
    R* const to = spectra + l * distance;
    to[0] = even ? re + im : re;
    if (even) to[layout.middle] = re - im;
    if (layout.gaps) to[layout.imaginary] = 0;
    if (layout.gaps && even) to[layout.middle + layout.imaginary] = 0;
  }
  if (even) separate(x, m, roots_.data());
  store(x + 1, (n_ - 1) / 2, count, {spectra + layout.first, layout.step, distance, layout.imaginary});
}

template <class R>
template <class Number>
void RealPlan<R>::backward_group(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count,
                                 R scale, Number* x) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  void* const rest = reinterpret_cast<char*>(x) + buffer_bytes();
  const Lines<R> numbers = lines_of(x);
  load({spectra + layout.first, layout.step, distance, layout.imaginary}, (n_ - 1) / 2, count, x + 1);
  for (int64_t l = 0; l < count; ++l) {  // the imaginary parts of the real values are never read: they can be stale
    const R *from = spectra + l * distance, first = from[0], middle = even ? from[layout.middle] : 0;
    R* const to = numbers.from(l).at;
    to[0] = first + middle, to[numbers.imaginary] = even ? first - middle : 0;
  }
  if (even) {
    combine(x, m, roots_.data());
    complex_->transform(numbers, {out.at, 2 * out.stride, out.distance, out.stride}, count, true, scale, rest);
    return;
  }
  for (int64_t k = 1; k < m - k; ++k) x[m - k] = conj(x[k]);
  complex_->transform(numbers, numbers, count, true, scale, rest);
  each_element(m, count, out.distance < out.stride, [&](int64_t j, int64_t l) {
    out.at[j * out.stride + l * out.distance] = numbers.from(l).at[j * numbers.stride];
  });
}

template <class R>
void RealPlan<R>::forward(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count,
                          R scale, void* work) const {
  each_lanes<R>(count, most_, complex_->length(), work, [&](int64_t l, int64_t group, auto* x) {
    forward_group(in.from(l), spectra + l * distance, distance, layout, group, scale, x);
  });
}

template <class R>
void RealPlan<R>::backward(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count,
                           R scale, void* work) const {
  each_lanes<R>(count, most_, complex_->length(), work, [&](int64_t l, int64_t group, auto* x) {
    backward_group(spectra + l * distance, distance, layout, out.from(l), group, scale, x);
  });
}

template class RealPlan<float>;
template class RealPlan<double>;

}  // namespace ozr::fft
