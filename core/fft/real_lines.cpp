#include "core/fft/real_lines.h"

#include <new>

namespace ozr::fft {

template <class R>
std::unique_ptr<RealPlan<R>> RealPlan<R>::create(int64_t n) {
  std::unique_ptr<RealPlan> plan(new (std::nothrow) RealPlan);
  if (!plan) return nullptr;
  const bool even = n % 2 == 0;
  plan->n_ = n;
  plan->complex_ = LinePlan<R>::create(even ? n / 2 : n);
  plan->most_ = lines_at_once<R>(n);
  plan->roots_ = WorkArray<Complex>(even ? n / 4 + 1 : 0);
  if (!plan->complex_ || !plan->roots_) return nullptr;
  for (int64_t k = 0; even && k <= n / 4; ++k) plan->roots_[k] = unit_root<R>(k, n);
  return plan;
}

template <class R>
void RealPlan<R>::forward(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count,
                          R scale, void* work) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  auto* const first = static_cast<Complex*>(work);
  void* const rest = static_cast<char*>(work) + buffer_bytes();
  const auto buffer = complex_lines(first, 1, m);
  for (; count > 0; count -= most_, in = in.from(most_), spectra += most_ * distance) {
    const int64_t group = std::min(count, most_);
    if (even) {
      complex_->transform(Lines<const R>{in.at, 2 * in.stride, in.distance, in.stride}, buffer, group, false, scale,
                          rest);
    } else {
      for (int64_t l = 0; l < group; ++l)
        for (int64_t j = 0; j < m; ++j) first[l * m + j] = in.from(l).at[j * in.stride];
      complex_->transform(buffer, buffer, group, false, scale, rest);
    }
    for (int64_t l = 0; l < group; ++l) {
      const Complex* x = first + l * m;
      R* const to = spectra + l * distance;
      const auto put = [&](int64_t k, Complex value) {
        R* at = to + layout.first + (k - 1) * layout.step;
        at[0] = value.real(), at[layout.imaginary] = value.imag();
      };
      to[0] = even ? x[0].real() + x[0].imag() : x[0].real();
      if (layout.gaps) to[layout.imaginary] = 0;
      if (!even) {
        for (int64_t k = 1; k <= m / 2; ++k) put(k, x[k]);
        continue;
      }
      to[layout.middle] = x[0].real() - x[0].imag();
      if (layout.gaps) to[layout.middle + layout.imaginary] = 0;
      if (m % 2 == 0) put(m / 2, std::conj(x[m / 2]));
      for (int64_t k = 1; k < m - k; ++k) {  // the even elements' spectrum and the odd elements' turned one
        const Complex a = x[k], b = std::conj(x[m - k]), e = (a + b) * R(0.5), d = (a - b) * R(0.5);
        const Complex o = roots_[k] * Complex(d.imag(), -d.real());
        put(k, e + o);
        put(m - k, std::conj(e - o));
      }
    }
  }
}

template <class R>
void RealPlan<R>::backward(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count,
                           R scale, void* work) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  auto* const first = static_cast<Complex*>(work);
  void* const rest = static_cast<char*>(work) + buffer_bytes();
  const auto buffer = complex_lines(first, 1, m);
  for (; count > 0; count -= most_, out = out.from(most_), spectra += most_ * distance) {
    const int64_t group = std::min(count, most_);
    for (int64_t l = 0; l < group; ++l) {
      Complex* x = first + l * m;
      const R* const from = spectra + l * distance;
      const auto value = [&](int64_t k) {
        const R* at = from + layout.first + (k - 1) * layout.step;
        return Complex(at[0], at[layout.imaginary]);
      };
      // The imaginary parts of the real values are never read: they can be stale.
      if (!even) {
        x[0] = from[0];
        for (int64_t k = 1; k <= m / 2; ++k) x[k] = value(k), x[m - k] = std::conj(x[k]);
        continue;
      }
      const R middle = from[layout.middle];
      x[0] = {from[0] + middle, from[0] - middle};
      if (m % 2 == 0) x[m / 2] = std::conj(value(m / 2)) * R(2);
      for (int64_t k = 1; k < m - k; ++k) {
        const Complex a = value(k), b = std::conj(value(m - k)), e = a + b;
        const Complex d = (a - b) * std::conj(roots_[k]), o(-d.imag(), d.real());
        x[k] = e + o;
        x[m - k] = std::conj(e - o);
      }
    }
    if (even) {
      complex_->transform(buffer, Lines<R>{out.at, 2 * out.stride, out.distance, out.stride}, group, true, scale, rest);
      continue;
    }
    complex_->transform(buffer, buffer, group, true, scale, rest);
    for (int64_t l = 0; l < group; ++l)
      for (int64_t j = 0; j < m; ++j) out.from(l).at[j * out.stride] = first[l * m + j].real();
  }
}

template class RealPlan<float>;
template class RealPlan<double>;

}  // namespace ozr::fft
