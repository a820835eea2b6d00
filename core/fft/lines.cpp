#include "core/fft/lines.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "common/builds.h"

namespace ozr::fft {
namespace {

template <class R>
using IndexVec = Vec<std::conditional_t<sizeof(R) == 8, int64_t, int32_t>>;

constexpr int radices[] = {13, 11, 7, 5, 3};
constexpr int64_t long_line_minimum = 64;

// One step of the transform: reads groups of N elements far apart, writes them N apart, in order at the end.
template <class R, int N>
OZR_HOT void pass(const Pair<R>* __restrict x, Pair<R>* __restrict y, int64_t groups, int64_t run,
                  const std::complex<R>* __restrict w) {
  const int64_t apart = groups * run;
  if (groups == 1) {
    for (int64_t q = 0; q < run; ++q) {
      Pair<R> a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = x[q + k * apart];
      butterfly<N>(a);
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) y[q + k * run] = a[k];
    }
    return;
  }
  for (int64_t p = 0; p < groups; ++p, w += N - 1, x += run, y += N * run)
    for (int64_t q = 0; q < run; ++q) {
      Pair<R> a[N];
#pragma GCC unroll 16
      for (int k = 0; k < N; ++k) a[k] = x[q + k * apart];
      butterfly<N>(a);
      y[q] = a[0];
#pragma GCC unroll 16
      for (int k = 1; k < N; ++k) y[q + k * run] = a[k] * w[k - 1];
    }
}

// The lines of a group lie next to each other: whole vectors.
template <class R>
OZR_HOT void load_adjacent(const R* in, int64_t stride, int64_t n, Pair<R>* to, bool swap) {
  constexpr int V = lanes<R>;
  IndexVec<R> even, odd;
  for (int i = 0; i < V; ++i) even[i] = 2 * i + swap, odd[i] = 2 * i + 1 - swap;
  for (int64_t j = 0; j < n; ++j) {
    Vec<R> ab[2];
    std::memcpy(ab, in + j * stride, sizeof ab);
    to[j] = {__builtin_shuffle(ab[0], ab[1], even), __builtin_shuffle(ab[0], ab[1], odd)};
  }
}

template <class R>
OZR_HOT void store_adjacent(const Pair<R>* from, int64_t n, R* out, int64_t stride, bool swap, R scale) {
  constexpr int V = lanes<R>;
  IndexVec<R> low, high;
  for (int i = 0; i < V; ++i) {
    low[i] = i / 2 + ((i % 2 == 1) != swap ? V : 0);
    high[i] = low[i] + V / 2;
  }
  for (int64_t j = 0; j < n; ++j) {
    const Vec<R> re = from[j].re * scale, im = from[j].im * scale;
    const Vec<R> ab[2] = {__builtin_shuffle(re, im, low), __builtin_shuffle(re, im, high)};
    std::memcpy(out + j * stride, ab, sizeof ab);
  }
}

// The same for real parts and imaginary parts that lie apart.
template <class R>
OZR_HOT void load_parts(Lines<const R> in, int64_t n, Pair<R>* to, bool swap) {
  const R *re = in.at + (swap ? in.imaginary : 0), *im = in.at + (swap ? 0 : in.imaginary);
  for (int64_t j = 0; j < n; ++j, re += in.stride, im += in.stride) {
    std::memcpy(&to[j].re, re, sizeof to[j].re);
    std::memcpy(&to[j].im, im, sizeof to[j].im);
  }
}

template <class R>
OZR_HOT void store_parts(const Pair<R>* from, int64_t n, Lines<R> out, bool swap, R scale) {
  R *re = out.at + (swap ? out.imaginary : 0), *im = out.at + (swap ? 0 : out.imaginary);
  for (int64_t j = 0; j < n; ++j, re += out.stride, im += out.stride) {
    const Pair<R> x = from[j] * scale;
    std::memcpy(re, &x.re, sizeof x.re);
    std::memcpy(im, &x.im, sizeof x.im);
  }
}

// How many long lines are gathered at once: as many as share their cache lines, but no more than the cache holds.
template <class R>
int64_t lines_at_once(int64_t n) {
  return std::clamp<int64_t>(65536 / std::max<int64_t>(n, 1), 1, lanes<R>);
}

template <class R>
OZR_HOT void twist(Pair<R>* x, int64_t n, const Pair<R>* lane_factors, const std::complex<R>* group_factors) {
  for (int64_t k = 0; k < n; ++k) x[k] = x[k] * (lane_factors[k] * group_factors[k]);
}

template <class R>
void multiply(const std::complex<R>* a, int64_t n, std::complex<R>* x) {
  for (int64_t j = 0; j < n; ++j) x[j] *= a[j];
}

bool smooth(int64_t n) {
  for (int p : {2, 3, 5, 7, 11, 13})
    while (n % p == 0) n /= p;
  return n == 1;
}

}  // namespace

template <class R>
void load(Lines<const R> in, int64_t n, int64_t count, Pair<R>* to, bool swap) {
  constexpr int V = lanes<R>;
  if (count == V && in.distance == 2 && in.imaginary == 1) return load_adjacent(in.at, in.stride, n, to, swap);
  if (count == V && in.distance == 1) return load_parts(in, n, to, swap);
  if (count < V) std::fill_n(to, n, Pair<R>{});
  R *const re = reinterpret_cast<R*>(to) + (swap ? V : 0), *const im = reinterpret_cast<R*>(to) + (swap ? 0 : V);
  each_element(n, count, in.distance < in.stride, [&](int64_t j, int64_t l) {
    const R* from = in.at + j * in.stride + l * in.distance;
    re[2 * V * j + l] = from[0], im[2 * V * j + l] = from[in.imaginary];
  });
}

template <class R>
void store(const Pair<R>* from, int64_t n, int64_t count, Lines<R> out, bool swap, R scale) {
  constexpr int V = lanes<R>;
  if (count == V && out.distance == 2 && out.imaginary == 1)
    return store_adjacent(from, n, out.at, out.stride, swap, scale);
  if (count == V && out.distance == 1) return store_parts(from, n, out, swap, scale);
  const R* const re = reinterpret_cast<const R*>(from) + (swap ? V : 0);
  const R* const im = reinterpret_cast<const R*>(from) + (swap ? 0 : V);
  each_element(n, count, out.distance < out.stride, [&](int64_t j, int64_t l) {
    R* to = out.at + j * out.stride + l * out.distance;
    to[0] = re[2 * V * j + l] * scale, to[out.imaginary] = im[2 * V * j + l] * scale;
  });
}

template <class R>
std::unique_ptr<LinePlan<R>> LinePlan<R>::create(int64_t n) {
  std::unique_ptr<LinePlan> plan(new (std::nothrow) LinePlan(n));
  if (!plan) return plan;
  const bool ready = !smooth(n)                ? plan->prepare_chirp()
                     : n <= side_by_side_limit ? plan->prepare_direct() && plan->prepare_two_level()
                                               : plan->prepare_two_level();
  return ready ? std::move(plan) : nullptr;
}

template <class R>
bool LinePlan<R>::prepare_direct() {
  int twos = 0;
  int64_t left = n_;
  for (; left % 2 == 0; left /= 2) ++twos;
  const auto add = [&](int radix) { stages_[stage_count_++].radix = radix; };
  for (int fours = twos % 3 == 2 ? 1 : twos % 3 == 1 && twos > 1 ? 2 : 0; fours > 0; --fours, twos -= 2) add(4);
  for (; twos >= 3; twos -= 3) add(8);
  if (twos == 1) add(2);
  for (int radix : radices)
    for (; left % radix == 0; left /= radix) add(radix);

  int64_t size = 0, run = 1, rest = n_;
  for (int s = 0; s < stage_count_; ++s) {
    Stage& stage = stages_[s];
    rest /= stage.radix;
    stage = {stage.radix, rest, run, size};
    size += rest * (stage.radix - 1);
    run *= stage.radix;
  }
  twiddles_ = WorkArray<Complex>(size);
  if (!twiddles_) return false;
  for (int s = 0; s < stage_count_; ++s) {
    const Stage& stage = stages_[s];
    Complex* w = twiddles_.data() + stage.twiddles;
    for (int64_t p = 0; p < stage.groups; ++p)
      for (int k = 1; k < stage.radix; ++k) *w++ = unit_root<R>(p * k, stage.groups * stage.radix);
  }
  work_bytes_ = 2 * n_ * sizeof(Pair<R>);
  return true;
}

template <class R>
bool LinePlan<R>::prepare_two_level() {
  if (n_ < long_line_minimum) return true;
  // Vectors to work through, counting half-empty ones; of equals the most square, which is kindest to the cache.
  constexpr int64_t V = lanes<R>;
  int64_t best = 0, best_cost = 0;
  for (int64_t rows = 2; rows * rows <= 4 * n_ && rows < n_; ++rows) {
    if (n_ % rows) continue;
    const int64_t columns = n_ / rows;
    const int64_t cost = (columns + V - 1) / V * rows + (rows + V - 1) / V * columns + std::max(rows, columns);
    if (best == 0 || cost < best_cost) best = rows, best_cost = cost;
  }
  const auto direct = [](int64_t n) {
    std::unique_ptr<LinePlan> plan(new (std::nothrow) LinePlan(n));
    return plan && plan->prepare_direct() ? std::move(plan) : nullptr;
  };
  rows_ = direct(best);
  columns_ = direct(n_ / best);
  const int64_t groups = (n_ / best + V - 1) / V;
  lane_factors_ = WorkArray<Pair<R>>(best);
  group_factors_ = WorkArray<Complex>(best * groups);
  if (!rows_ || !columns_ || !lane_factors_ || !group_factors_) return false;
  for (int64_t k = 0; k < best; ++k) {
    for (int l = 0; l < V; ++l) {
      const Complex w = unit_root<R>(k * l, n_);
      lane_factors_[k].re[l] = w.real(), lane_factors_[k].im[l] = w.imag();
    }
    for (int64_t g = 0; g < groups; ++g) group_factors_[g * best + k] = unit_root<R>(k * g * V, n_);
  }
  const int64_t matrix = best * row_step() * sizeof(Complex);
  work_bytes_ = std::max<int64_t>(work_bytes_, matrix + std::max(rows_->work_bytes_, columns_->work_bytes_));
  return true;
}

template <class R>
bool LinePlan<R>::prepare_chirp() {
  int64_t m = (2 * n_ + 6) / 8 * 8;  // at least 2n - 1
  const auto convenient = [](int64_t k) {
    for (int p : {2, 3, 5})
      while (k % p == 0) k /= p;
    return k == 1;
  };
  while (!convenient(m)) m += 8;
  convolution_ = create(m);
  chirp_ = WorkArray<Complex>(n_);
  spectrum_ = WorkArray<Complex>(m);
  if (!convolution_ || !chirp_ || !spectrum_) return false;
  WorkArray<char> work(convolution_->work_bytes_);
  if (!work) return false;
  int64_t square = 0;  // j * j modulo 2n, without the product that overflows
  for (int64_t j = 0; j < n_; ++j) {
    chirp_[j] = unit_root<R>(square, 2 * n_);
    square = (square + 2 * j + 1) % (2 * n_);
  }
  std::fill_n(spectrum_.data(), m, Complex());
  for (int64_t j = 0; j < n_; ++j) spectrum_[j] = spectrum_[(m - j) % m] = std::conj(chirp_[j]);
  const auto whole = complex_lines(spectrum_.data(), 1, m);
  convolution_->transform(whole, whole, 1, false, R(1) / R(m), work.data());
  work_bytes_ = lines_at_once<R>(m) * m * sizeof(Complex) + convolution_->work_bytes_;
  return true;
}

template <class R>
void LinePlan<R>::transform(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale, void* work) const {
  if (convolution_) return chirp_lines(in, out, count, backward, scale, work);
  constexpr int64_t V = lanes<R>;
  // A long line alone fills its vectors better than a few lines side by side do.
  const int64_t worth_a_group = !rows_ ? 1 : stage_count_ ? V / 2 : V + 1;
  while (count > 0) {
    const int64_t group = std::min(count, V);
    if (group >= worth_a_group) {
      side_by_side(in, out, group, backward, backward, scale, work);
    } else {
      for (int64_t l = 0; l < group; ++l) long_line(in.from(l), out.from(l), backward, scale, work);
    }
    in = in.from(group), out = out.from(group), count -= group;
  }
}

template <class R>
Pair<R>* LinePlan<R>::run_stages(Pair<R>* x, Pair<R>* y) const {
  for (int s = 0; s < stage_count_; ++s) {
    const Stage& stage = stages_[s];
    const Complex* w = twiddles_.data() + stage.twiddles;
    switch (stage.radix) {
      case 2: pass<R, 2>(x, y, stage.groups, stage.run, w); break;
      case 3: pass<R, 3>(x, y, stage.groups, stage.run, w); break;
      case 4: pass<R, 4>(x, y, stage.groups, stage.run, w); break;
      case 5: pass<R, 5>(x, y, stage.groups, stage.run, w); break;
      case 7: pass<R, 7>(x, y, stage.groups, stage.run, w); break;
      case 8: pass<R, 8>(x, y, stage.groups, stage.run, w); break;
      case 11: pass<R, 11>(x, y, stage.groups, stage.run, w); break;
      default: pass<R, 13>(x, y, stage.groups, stage.run, w);
    }
    std::swap(x, y);
  }
  return x;
}

template <class R>
void LinePlan<R>::side_by_side(Lines<const R> in, Lines<R> out, int64_t count, bool swap_in, bool swap_out, R scale,
                               void* work) const {
  auto* x = static_cast<Pair<R>*>(work);
  load(in, n_, count, x, swap_in);
  store(run_stages(x, x + n_), n_, count, out, swap_out, scale);
}

template <class R>
void LinePlan<R>::transform_columns(Lines<const R> in, Lines<R> out, int64_t first, int64_t count, bool swap_in,
                                    bool swap_out, void* work) const {
  constexpr int64_t V = lanes<R>;
  const int64_t n = rows_->n_;
  auto* x = static_cast<Pair<R>*>(work);
  for (int64_t c = 0; c < count; c += V) {
    const int64_t group = std::min(V, count - c);
    load(in.from(c), n, group, x, swap_in);
    Pair<R>* y = rows_->run_stages(x, x + n);
    twist(y, n, lane_factors_.data(), group_factors_.data() + (first + c) / V * n);
    store(y, n, group, out.from(c), swap_out, R(1));
  }
}

template <class R>
void LinePlan<R>::long_line(Lines<const R> in, Lines<R> out, bool backward, R scale, void* work) const {
  constexpr int64_t V = lanes<R>;
  const int64_t rows = rows_->n_, columns = columns_->n_, step = row_step();
  auto* matrix = static_cast<Complex*>(work);
  void* rest = matrix + rows * step;
  transform_columns({in.at, in.stride * columns, in.stride, in.imaginary}, complex_lines(matrix, step, 1), 0, columns,
                    backward, false, rest);
  const Lines<R> results{out.at, rows * out.stride, out.stride, out.imaginary};
  for (int64_t k = 0; k < rows; k += V)
    columns_->side_by_side(complex_lines(matrix + k * step, 1, step), results.from(k), std::min(V, rows - k), false,
                           backward, scale, rest);
}

template <class R>
void LinePlan<R>::chirp_lines(Lines<const R> in, Lines<R> out, int64_t count, bool backward, R scale,
                              void* work) const {
  const int64_t m = convolution_->n_, most = lines_at_once<R>(m);
  auto* const first = static_cast<Complex*>(work);
  const auto lines = complex_lines(first, 1, m);
  void* rest = first + most * m;
  const int64_t re = backward, im = !backward;  // a backward transform is a forward one with the parts exchanged
  for (; count > 0; count -= most, in = in.from(most), out = out.from(most)) {
    const int64_t group = std::min(count, most);
    for (int64_t l = 0; l < group; ++l) {
      const R* from = in.from(l).at;
      Complex* x = first + l * m;
      for (int64_t j = 0; j < n_; ++j, from += in.stride)
        x[j] = Complex(from[re * in.imaginary], from[im * in.imaginary]) * chirp_[j];
      std::fill(x + n_, x + m, Complex());
    }
    convolution_->transform(lines, lines, group, false, R(1), rest);
    for (int64_t l = 0; l < group; ++l) multiply(spectrum_.data(), m, first + l * m);
    convolution_->transform(lines, lines, group, true, R(1), rest);
    for (int64_t l = 0; l < group; ++l) {
      R* to = out.from(l).at;
      const Complex* x = first + l * m;
      for (int64_t j = 0; j < n_; ++j, to += out.stride) {
        const Complex value = x[j] * chirp_[j] * scale;
        to[re * out.imaginary] = value.real(), to[im * out.imaginary] = value.imag();
      }
    }
  }
}

#define INSTANTIATE(R)                                                      \
  template void load(Lines<const R>, int64_t, int64_t, Pair<R>*, bool);     \
  template void store(const Pair<R>*, int64_t, int64_t, Lines<R>, bool, R); \
  template class LinePlan<R>;
INSTANTIATE(float)
INSTANTIATE(double)

}  // namespace ozr::fft
