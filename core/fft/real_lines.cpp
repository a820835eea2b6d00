/*
 * Transforms real lines into half spectra and back with the help of a complex transform. A line of
 * even length n is taken as n / 2 complex numbers and its spectrum untangled from theirs; an odd
 * one gets zero imaginary parts. create() prepares the complex plan and the roots, after which the
 * transforms only read them. forward() and backward() try short lengths in registers first, then
 * lone lines on the stack, then groups of lines in the work memory. The team versions split one
 * line among threads, which have to pass the same barriers.
 */
#include "core/fft/real_lines.h"

#include <bit>
#include <new>

#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "core/fft/loops.h"

namespace ozr::fft {
namespace {

template <class R, int bytes>
OZR_INLINE Pair<R, bytes> conj(const Pair<R, bytes>& a) {
  return {a.re, -a.im};
}
// The product with -i without a multiplication: -i(p + qi) = q - pi.
template <class R>
OZR_INLINE std::complex<R> minus_i(std::complex<R> a) {
  return {a.imag(), -a.real()};
}

// The numbers of `count` lines: complex ones for a single line, else a group.
template <class R>
struct Numbers {
  // Holds complex numbers one after the other if count is 1, else numbers with a lane for each
  // line. Number 0 stands first in both cases and is filled by the callers, as it carries the real
  // values.
  R* x;
  int64_t count;

  Lines<R> lines() const { return count == 1 ? Lines<R>{x, 2, 0} : Group<R>::as_lines(x); }

  // Both begin with number 1.
  void load(Lines<const R> in, int64_t n) const {
    if (count > 1) return Group<R>::load(in, n, count, x + Group<R>::reals(1), false);
    for (int64_t j = 0; j < n; ++j)
      x[2 * j + 2] = in.at[j * in.stride], x[2 * j + 3] = in.at[j * in.stride + in.imaginary];
  }
  void store(int64_t n, Lines<R> out) const {
    if (count > 1) return Group<R>::store(x + Group<R>::reals(1), n, count, out, false, R(1));
    for (int64_t j = 0; j < n; ++j)
      out.at[j * out.stride] = x[2 * j + 2], out.at[j * out.stride + out.imaginary] = x[2 * j + 3];
  }

  // Calls loop(the first number), whichever type it has.
  template <class Loop>
  void visit(Loop loop) const {
    // The loop body is written once for both types; only the way to look at the same memory
    // differs.
    with_vectors([&]<int bytes> {
      if (count == 1) loop(reinterpret_cast<std::complex<R>*>(x));
      else loop(as_pairs<bytes>(x));
    });
  }
};

// Neighbours of a real line are transformed as m complex numbers. Their spectrum is that of the even elements and
// that of the odd ones: its values k and m - k give those of the line's. The way back makes them twice as large.
template <bool backward, class R, class Number, class Root>
OZR_INLINE void untangle(Number& low, Number& high, const Root& root) {
  // For a line of 8 with a single 1 at element 1, all four complex values are i. Then a = i and b
  // = -i, so even = 0 and odd = root. Value 1 becomes root, and value 3 becomes -conj(root), which
  // is the third power of root, as it should be.
  const Number a = low, b = conj(high);
  if constexpr (backward) {
    // Solves the equations of the way forward for the complex values, without halving. The factor
    // 2 is wanted: a complex transform of m numbers sums half as many terms as one of n = 2m.
    const Number even = a + b, odd = minus_i((a - b) * conj(root));
    low = even - odd, high = conj(even + odd);
  } else {
    const Number even = (a + b) * R(0.5), odd = minus_i((a - b) * R(0.5)) * root;
    low = even + odd, high = conj(even - odd);
  }
}

// Values 1 .. m-1, in place.
template <bool backward, class R, class Number>
void untangle_all(Number* x, int64_t m, const std::complex<R>* roots) {
  // Value m / 2 is its own opposite, and its root is -i, so untangling comes down to a conjugate.
  // The loop stops before it. Value 0 isn't touched here either: the callers compute it with the
  // value at the middle of the spectrum.
  if (m % 2 == 0) x[m / 2] = conj(x[m / 2]) * R(backward ? 2 : 1);
  for (int64_t k = 1; k < m - k; ++k) untangle<backward, R>(x[k], x[m - k], roots[k]);
}

// The same along a contiguous line given by value 1, a vector of values at a time: those from `first` to `end` of the
// first half, and their opposites.
template <bool backward, int bytes, class R>
void untangle_along(const R* from, R* to, int64_t m, int64_t first, int64_t end, const std::complex<R>* roots) {
  // Index k holds value k + 1, whose opposite is at index m - 2 - k. A vector of opposites
  // therefore starts at m - 1 - k - V and runs the other way. With m = 16, V = 4 and k = 0, values
  // 1 to 4 meet values 15 to 12, read from index 11 on and reversed.
  constexpr int V = bytes / sizeof(R);
  const auto reversed = [](const Pair<R, bytes>& a) {
    const auto mirror = [](int l) { return V - 1 - l; };
    return Pair<R, bytes>{simd::shuffle(a.re, a.re, mirror), simd::shuffle(a.im, a.im, mirror)};
  };
  // The last vectors overlap, but not in place.
  const int64_t whole = from == to || end - first < V ? end - (end - first) % V : end;
  for (int64_t next = first; next < whole; next += V) {
    const int64_t k = std::min(next, whole - V), opposite = m - 1 - k - V;
    // Both vectors are loaded before either is stored. For even m the last one holds the value
    // that is its own opposite; both stores give it the same result.
    Pair<R, bytes> low = parted<bytes>(from + 2 * k), high = reversed(parted<bytes>(from + 2 * opposite));
    untangle<backward, R>(low, high, parted<bytes>(reinterpret_cast<const R*>(roots + k + 1)));
    put_joined(to + 2 * k, low);
    put_joined(to + 2 * opposite, reversed(high));
  }
  for (int64_t k = whole; k < end; ++k) {
    const int64_t opposite = m - 2 - k;
    std::complex<R> low(from[2 * k], from[2 * k + 1]), high(from[2 * opposite], from[2 * opposite + 1]);
    untangle<backward, R>(low, high, roots[k + 1]);
    to[2 * k] = low.real(), to[2 * k + 1] = low.imag();
    to[2 * opposite] = high.real(), to[2 * opposite + 1] = high.imag();
  }
}

template <bool backward, class R>
void untangle_short(const R* from, R* to, int64_t m, const std::complex<R>* roots) {
  // Up to m / 2, rounded down, which covers each pair once and for even m also the value at the
  // middle.
  with_vectors<32>([=]<int bytes> { untangle_along<backward, bytes>(from, to, m, 0, m / 2, roots); });
}

// Lines of N reals and their half spectra, a line in each lane: neighbours, or contiguous ones, as many as a line
// fills. Steps are from element to element of neighbours, and else from line to line.
template <class R, int N, bool neighbours>
struct ShortReals {
  // Contiguous lines are turned as squares of V x V, so V can't exceed the length. For N = 6 in
  // single precision V is 4, while neighbours fill all 8 lanes.
  static constexpr int widest = 32 / sizeof(R),
                       V = neighbours ? widest : std::min<int>(std::bit_floor(unsigned{N}), widest);
  static constexpr int width = V * sizeof(R);
  // For N = 6 there are 4 values from 3 complex numbers, for N = 5 there are 3 values from 5.
  static constexpr int values = N / 2 + 1, m = N % 2 ? N : N / 2;  // of a spectrum; complex numbers
  using P = Pair<R, width>;
  using Vector = simd::Vector<R, width>;

  // M reals of each contiguous line. The last square may overlap the one before.
  template <int M>
  static OZR_INLINE void load(const R* from, int64_t distance, Vector* x) {
#pragma GCC unroll 16
    // V reals of each of V lines form a square, and its transpose has one element of all lines in
    // each vector. For M = 6 and V = 4 the squares start at 0 and 2.
    for (int next = 0; next < M; next += V) {
      const int j = std::min(next, M - V);
      Vector square[V];
#pragma GCC unroll 16
      for (int l = 0; l < V; ++l) square[l] = vector_at<width>(from + l * distance + j);
      simd::transpose(square);
#pragma GCC unroll 16
      for (int i = 0; i < V; ++i) x[j + i] = square[i];
    }
  }
  template <int M>
  static OZR_INLINE void store(const Vector* x, R* to, int64_t distance) {
#pragma GCC unroll 16
    // The inverse of load. Where two squares overlap, the second writes the same numbers again.
    for (int next = 0; next < M; next += V) {
      const int j = std::min(next, M - V);
      Vector square[V];
#pragma GCC unroll 16
      for (int i = 0; i < V; ++i) square[i] = x[j + i];
      simd::transpose(square);
#pragma GCC unroll 16
      for (int l = 0; l < V; ++l) vector_at<width>(to + l * distance + j) = square[l];
    }
  }

  static OZR_INLINE void load_reals(const R* from, int64_t step, Vector* x) {
    // The meaning of `step` changes here: for contiguous lines it is the distance between lines,
    // for neighbours the stride along a line.
    if constexpr (!neighbours) return load<N>(from, step, x);
#pragma GCC unroll 16
    for (int j = 0; j < N; ++j) x[j] = vector_at<width>(from + j * step);
  }
  static OZR_INLINE void store_reals(const Vector* x, R* to, int64_t step) {
    if constexpr (!neighbours) return store<N>(x, to, step);
#pragma GCC unroll 16
    for (int j = 0; j < N; ++j) vector_at<width>(to + j * step) = x[j];
  }
  static OZR_INLINE void load_values(const R* from, int64_t step, Vector* y) {
    // A value is loaded as two reals, so that the squares needn't know about complex numbers.
    if constexpr (!neighbours) return load<2 * values>(from, step, y);
#pragma GCC unroll 16
    for (int k = 0; k < values; ++k) {
      const P value = parted<width>(from + k * step);
      y[2 * k] = value.re, y[2 * k + 1] = value.im;
    }
  }
  static OZR_INLINE void store_values(const Vector* y, R* to, int64_t step) {
    if constexpr (!neighbours) return store<2 * values>(y, to, step);
#pragma GCC unroll 16
    for (int k = 0; k < values; ++k) put_joined(to + k * step, P{y[2 * k], y[2 * k + 1]});
  }
  // The way to the next group of V lines, in reals. Neighbours lie one real apart in the line and
  // two in the spectrum; contiguous lines lie a whole distance apart.
  static int64_t reals_on(int64_t step) { return V * (neighbours ? 1 : step); }
  static int64_t values_on(int64_t step) { return V * (neighbours ? 2 : step); }

  static void forward(const R* in, int64_t in_step, R* out, int64_t out_step, int64_t times, R scale) {
    constexpr Roots<N> root;
    for (; times > 0; --times, in += reals_on(in_step), out += values_on(out_step)) {
      Vector x[N], y[2 * values];
      // The whole group is read before any of its results is stored.
      load_reals(in, in_step, x);
      P a[m];
#pragma GCC unroll 16
      // For even N the elements 2j and 2j + 1 form one complex number, and the remainders change
      // nothing. For odd N that branch isn't taken, but its indices have to stay within x for
      // every j.
      for (int j = 0; j < m; ++j) a[j] = N % 2 ? P{x[j], Vector{}} : P{x[2 * j % N], x[(2 * j + 1) % N]};
      butterfly<m>(a);
      const auto put = [&](int k, const P& value, R factor) {
        y[2 * k] = value.re * factor, y[2 * k + 1] = value.im * factor;
      };
      if constexpr (N % 2) {
#pragma GCC unroll 16
        for (int k = 0; k < values; ++k) put(k, a[k], scale);
      } else {
        // The complex value 0 is the sum of the even elements plus i times that of the odd ones.
        // For 1, 2, 3, 4 it is 4 + 6i, which gives 10 for value 0 and -2 for value 2.
        put(0, {a[0].re + a[0].im, Vector{}}, scale), put(m, {a[0].re - a[0].im, Vector{}}, scale);
        // In the same example the complex value 1 is -2 - 2i, and its conjugate -2 + 2i is the
        // line's value 1.
        if constexpr (m % 2 == 0) put(m / 2, conj(a[m / 2]), scale);
#pragma GCC unroll 8
        for (int k = 1; k < (m + 1) / 2; ++k) {
          untangle<false, R>(a[k], a[m - k], std::complex<R>(root.cosine[k], -root.sine[k]));
          put(k, a[k], scale), put(m - k, a[m - k], scale);
        }
      }
      store_values(y, out, out_step);
    }
  }

  // By the transform forward, with the parts of all numbers exchanged.
  static void backward(const R* in, int64_t in_step, R* out, int64_t out_step, int64_t times, R scale) {
    constexpr Roots<N> root;
    for (; times > 0; --times, in += values_on(in_step), out += reals_on(out_step)) {
      Vector y[2 * values], x[N];
      load_values(in, in_step, y);
      P a[N];  // of an even line only the first half and one more
#pragma GCC unroll 16
      for (int k = 0; k < values; ++k) a[k] = {y[2 * k], y[2 * k + 1]};
      if constexpr (N % 2) {
        // The imaginary part of value 0 may hold anything in the input, so it is replaced. The
        // upper half then follows by symmetry: for N = 5 value 4 is the conjugate of value 1, and
        // value 3 that of value 2.
        a[0].im = Vector{};
#pragma GCC unroll 16
        for (int k = 1; k < values; ++k) a[N - k] = conj(a[k]);
      } else {
        // Takes just the real parts of the two real values. From 10 and -2 come 8 and 12, twice
        // the 4 + 6i of the way forward, in keeping with the doubling in untangle.
        a[0] = {y[0] + y[2 * m], y[0] - y[2 * m]};
        if constexpr (m % 2 == 0) a[m / 2] = conj(a[m / 2]) * R(2);
#pragma GCC unroll 8
        for (int k = 1; k < (m + 1) / 2; ++k)
          untangle<true, R>(a[k], a[m - k], std::complex<R>(root.cosine[k], -root.sine[k]));
      }
      exchange_parts<m>(a);
      butterfly<m>(a);
#pragma GCC unroll 16
      // The exchange before the butterfly is undone by how the result is read: the imaginary part
      // holds the real one. For even N these are elements 2j, and the other parts are elements 2j
      // + 1.
      for (int j = 0; j < m; ++j) {
        if constexpr (N % 2) x[j] = a[j].im * scale;
        else x[2 * j % N] = a[j].im * scale, x[(2 * j + 1) % N] = a[j].re * scale;
      }
      store_reals(x, out, out_step);
    }
  }
};

// Transforms whole groups of such lines, and gives their number.
template <bool backward, bool neighbours, class R>
int64_t transform_short_reals(int64_t n, const R* in, int64_t in_step, R* out, int64_t out_step, int64_t count,
                              R scale) {
  // Only whole groups are done: of 11 lines with 8 lanes, 8 are finished and the caller handles 3.
  // The number stays 0 if there are fewer lines than lanes.
  int64_t done = 0;
  with_radix<32, 32>(ShortRealLengths{}, static_cast<int>(n), [=, &done]<int N, int> {
    using Lines = ShortReals<R, N, neighbours>;
    const int64_t times = count / Lines::V;
    done = times * Lines::V;
    if constexpr (backward) Lines::backward(in, in_step, out, out_step, times, scale);
    else Lines::forward(in, in_step, out, out_step, times, scale);
  });
  if (done > 0) OZR_ROAD("fft.short_reals");
  return done;
}

bool without_gaps(const HalfLayout& layout) { return layout.step == 2 && layout.imaginary == 1; }

}  // namespace

template <class R>
std::unique_ptr<RealPlan<R>> RealPlan<R>::create(int64_t n, bool one_by_one, Sharing sharing) {
  std::unique_ptr<RealPlan> plan(new (std::nothrow) RealPlan);
  // Each failed allocation ends in a null result, and what was already made goes with the plan.
  if (!plan) return nullptr;
  const bool even = n % 2 == 0;
  plan->n_ = n;
  plan->complex_ = LinePlan<R>::create(even ? n / 2 : n, sharing);
  // Untangling goes up to value m / 2, so an even n needs the roots 0 to n / 4: five of them for n
  // = 16, where m = 8. An odd line has nothing to untangle.
  plan->roots_ = WorkArray<Complex>(even ? n / 4 + 1 : 0);
  if (!plan->complex_ || !plan->roots_) return nullptr;
  // Groups pay only if several lines come at a time and the complex length is within the limit.
  // Otherwise most_ keeps its initial value.
  if (!one_by_one && plan->complex_->length() <= side_by_side_limit) plan->most_ = lanes<R>();
  if (even) each_root(n / 4 + 1, n, std::identity(), [&](int64_t k, cdouble w) { plan->roots_[k] = Complex(w); });
  return plan;
}

template <class R>
template <class Work>
OZR_INLINE void RealPlan<R>::each_group(int64_t count, bool dense, R* x, Work work) const {
  // Calls work(first line, number of lines) for successive parts of the batch, all with the same
  // buffer x. Work that is left over in x from one group is lost to the next.
  const bool long_lines = dense && quicker_alone();
  for (int64_t l = 0, group; l < count; l += group) {
    group = long_lines || complex_->better_alone(count - l) ? 1 : std::min(count - l, most_);
    // Nothing odd in the lanes without a line.
    if (group > 1 && group < most_) std::fill_n(x, Group<R>::reals(complex_->length()), R(0));
    work(l, group);
  }
}

template <class R>
bool RealPlan<R>::goes_along(int64_t count, const HalfLayout& layout) const {
  // Needs one line, an even length, at least a full vector in the half to untangle and a spectrum
  // without holes. Then the untangling can run between x and the spectrum directly and saves a
  // copy.
  return count == 1 && n_ % 2 == 0 && n_ / 4 >= lanes<R>() && without_gaps(layout);
}

template <class R>
void RealPlan<R>::forward_group(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count,
                                R scale, R* x) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  // The buffer for the numbers comes first in the work memory; the complex plan gets what lies
  // behind it.
  void* const rest = reinterpret_cast<char*>(x) + buffer_bytes();
  const Numbers<R> group{x, count};
  const Lines<R> numbers = group.lines();
  if (even) {
    // No copy is needed to pair the elements: the stride is doubled, and the imaginary part is
    // found one original stride after the real one.
    complex_->transform({in.at, 2 * in.stride, in.distance, in.stride}, numbers, count, false, scale, rest);
  } else {
    // The comparison picks the loop order by which step is smaller, so that the inner loop walks
    // through near memory.
    each_element(m, count, in.distance < in.stride, [&](int64_t j, int64_t l) {
      R* const to = numbers.from(l).at + j * numbers.stride;
      to[0] = in.at[j * in.stride + l * in.distance], to[numbers.imaginary] = 0;
    });
    complex_->transform(numbers, numbers, count, false, scale, rest);
  }
  // By now the input of the group is in x, so the spectra may lie over it.
  for (int64_t l = 0; l < count; ++l) {  // the real values
    const R *first = numbers.from(l).at, re = first[0], im = first[numbers.imaginary];
    R* const to = spectra + l * distance;
    to[0] = even ? re + im : re;
    if (even) to[layout.middle] = re - im;
    // A layout with gaps has room for the imaginary parts of the real values, and they must read
    // as zero. A packed one uses those places for other values, so they can't be written.
    if (layout.gaps) to[layout.imaginary] = 0;
    if (layout.gaps && even) to[layout.middle + layout.imaginary] = 0;
  }
  if (goes_along(count, layout))
    return with_vectors(
        [&]<int bytes> { untangle_along<false, bytes>(x + 2, spectra + layout.first, m, 0, m / 2, roots_.data()); });
  if (even) group.visit([&](auto* first) { untangle_all<false>(first, m, roots_.data()); });
  // Neither value 0 nor the middle one is among these: for n = 8 and for n = 7 there are three.
  group.store((n_ - 1) / 2, {spectra + layout.first, layout.step, distance, layout.imaginary});
}

template <class R>
void RealPlan<R>::backward_group(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count,
                                 R scale, R* x) const {
  const int64_t m = complex_->length();
  const bool even = n_ % 2 == 0;
  void* const rest = reinterpret_cast<char*>(x) + buffer_bytes();
  const Numbers<R> group{x, count};
  const Lines<R> numbers = group.lines();
  const bool along = goes_along(count, layout);
  // Otherwise the untangling below reads the spectrum itself.
  if (!along) group.load({spectra + layout.first, layout.step, distance, layout.imaginary}, (n_ - 1) / 2);
  for (int64_t l = 0; l < count; ++l) {  // the imaginary parts of the real values are never read: they can be stale
    const R *from = spectra + l * distance, first = from[0], middle = even ? from[layout.middle] : 0;
    R* const to = numbers.from(l).at;
    // For even n this is twice the complex value 0, the same factor the other values get from
    // untangling. For odd n it is the real value alone.
    to[0] = first + middle, to[numbers.imaginary] = even ? first - middle : 0;
  }
  if (even) {
    if (along)
      with_vectors(
          [&]<int bytes> { untangle_along<true, bytes>(spectra + layout.first, x + 2, m, 0, m / 2, roots_.data()); });
    else group.visit([&](auto* first) { untangle_all<true>(first, m, roots_.data()); });
    // Writes the real parts to the even elements and the imaginary parts to the odd ones, so the
    // line is complete without another pass.
    complex_->transform(numbers, {out.at, 2 * out.stride, out.distance, out.stride}, count, true, scale, rest);
    return;
  }
  // An odd line needs its full spectrum, and the second half is the conjugate of the first in
  // reverse order.
  group.visit([m](auto* first) {
    for (int64_t k = 1; k < m - k; ++k) first[m - k] = conj(first[k]);
  });
  complex_->transform(numbers, numbers, count, true, scale, rest);
  // The imaginary parts are zero but for rounding and are dropped.
  each_element(m, count, out.distance < out.stride, [&](int64_t j, int64_t l) {
    out.at[j * out.stride + l * out.distance] = numbers.from(l).at[j * numbers.stride];
  });
}

template <class R>
void RealPlan<R>::forward_alone(const R* in, R* spectrum, R scale) const {
  // Lives on the stack, so this path takes no work memory. The complex length mustn't exceed
  // most_short_points, which one_by_one has to make sure of before the call.
  alignas(widest_vector) R x[2 * most_short_points];
  const int64_t m = complex_->length();
  if (n_ % 2 == 0) {
    complex_->transform_alone(in, x, false, scale);
    // Value n / 2 has its real part at index n, as a value takes two reals. Both real values are
    // written with their zero imaginary parts.
    spectrum[0] = x[0] + x[1], spectrum[1] = 0, spectrum[n_] = x[0] - x[1], spectrum[n_ + 1] = 0;
    untangle_short<false>(x + 2, spectrum + 2, m, roots_.data());
    return;
  }
  for (int64_t j = 0; j < m; ++j) x[2 * j] = in[j], x[2 * j + 1] = 0;
  complex_->transform_alone(x, x, false, scale);
  // Rounding could leave a tiny imaginary part in value 0, which has to be exactly real. The n + 1
  // reals copied are (n + 1) / 2 values: for n = 5, six reals for three values.
  x[1] = 0;
  std::copy_n(x, n_ + 1, spectrum);
}

template <class R>
void RealPlan<R>::backward_alone(const R* spectrum, R* out, R scale) const {
  alignas(widest_vector) R x[2 * most_short_points];
  const int64_t m = complex_->length();
  if (n_ % 2 == 0) {
    // The places 1 and n + 1 of the spectrum are not read, so their contents don't matter.
    x[0] = spectrum[0] + spectrum[n_], x[1] = spectrum[0] - spectrum[n_];
    untangle_short<true>(spectrum + 2, x + 2, m, roots_.data());
    return complex_->transform_alone(x, out, true, scale);
  }
  x[0] = spectrum[0], x[1] = 0;
  // Writes each value and its conjugate at the opposite place, 2 and n - 2 for k = 2, which
  // completes the spectrum of an odd line.
  for (int64_t k = 1; k < m - k; ++k) {
    const R re = spectrum[2 * k], im = spectrum[2 * k + 1];
    x[2 * k] = x[2 * (m - k)] = re, x[2 * k + 1] = im, x[2 * (m - k) + 1] = -im;
  }
  complex_->transform_alone(x, x, true, scale);
  for (int64_t j = 0; j < m; ++j) out[j] = x[2 * j];
}

template <class R>
void RealPlan<R>::forward(RealLines<const R> in, R* spectra, int64_t distance, HalfLayout layout, int64_t count,
                          R scale, void* work) const {
  // A single element is its own spectrum. Shorter than any pair, it has nothing for the code below
  // to work on.
  if (n_ == 1) {
    for (int64_t l = 0; l < count; ++l) {
      spectra[l * distance] = in.at[l * in.distance] * scale;
      if (layout.gaps) spectra[l * distance + layout.imaginary] = 0;
    }
    return;
  }
  R* const x = static_cast<R*>(work);
  const bool contiguous = in.stride == 1 && layout.step == 2 && layout.imaginary == 1 && layout.gaps;
  // The other regular case: elements of different lines lie side by side, and so do their values.
  // It wins if both conditions hold, since it needs no transposing.
  const bool neighbours = in.distance == 1 && distance == 2 && layout.imaginary == 1 && layout.gaps;
  if ((contiguous || neighbours) && goes_in_registers(n_)) {
    const int64_t done =
        neighbours ? transform_short_reals<false, true>(n_, in.at, in.stride, spectra, layout.step, count, scale)
                   : transform_short_reals<false, false>(n_, in.at, in.distance, spectra, distance, count, scale);
    // Lines that didn't fill a group go on to the general ways below.
    if (done == count) return;
    in = in.from(done), spectra += done * distance, count -= done;
  }
  if (contiguous && one_by_one(count)) {
    for (int64_t l = 0; l < count; ++l) forward_alone(in.from(l).at, spectra + l * distance, scale);
    return;
  }
  each_group(count, in.stride == 1 && without_gaps(layout), x, [&](int64_t l, int64_t group) {
    forward_group(in.from(l), spectra + l * distance, distance, layout, group, scale, x);
  });
}

template <class R>
void RealPlan<R>::backward(const R* spectra, int64_t distance, HalfLayout layout, RealLines<R> out, int64_t count,
                           R scale, void* work) const {
  if (n_ == 1) {
    // The imaginary part isn't looked at, as with the real values of longer lines.
    for (int64_t l = 0; l < count; ++l) out.at[l * out.distance] = spectra[l * distance] * scale;
    return;
  }
  R* const x = static_cast<R*>(work);
  const bool contiguous = out.stride == 1 && layout.step == 2 && layout.imaginary == 1 && layout.gaps;
  const bool neighbours = out.distance == 1 && distance == 2 && layout.imaginary == 1 && layout.gaps;
  // The same order of attempts as in forward(), with the roles of lines and spectra exchanged.
  if ((contiguous || neighbours) && goes_in_registers(n_)) {
    const int64_t done =
        neighbours ? transform_short_reals<true, true>(n_, spectra, layout.step, out.at, out.stride, count, scale)
                   : transform_short_reals<true, false>(n_, spectra, distance, out.at, out.distance, count, scale);
    if (done == count) return;
    spectra += done * distance, out = out.from(done), count -= done;
  }
  if (contiguous && one_by_one(count)) {
    for (int64_t l = 0; l < count; ++l) backward_alone(spectra + l * distance, out.from(l).at, scale);
    return;
  }
  each_group(count, out.stride == 1 && without_gaps(layout), x, [&](int64_t l, int64_t group) {
    backward_group(spectra + l * distance, distance, layout, out.from(l), group, scale, x);
  });
}

template <class R>
void RealPlan<R>::forward_by_team(const Team& team, const R* in, R* spectrum, HalfLayout layout, R scale,
                                  void* work) const {
  const int64_t m = complex_->length();
  // The work memory holds two lines and then the scratch memory of the complex plan. The second
  // line is used for odd n only.
  R* const second = static_cast<R*>(work) + line_bytes() / sizeof(R);
  void* const rest = static_cast<char*>(work) + 2 * line_bytes();
  const bool even = n_ % 2 == 0;
  // The half spectrum grows in its own place where the numbers of a first result lie there as they should.
  R* const x = even && in != spectrum && layout.first == 2 ? spectrum : static_cast<R*>(work);
  if (!even) {
    // Each thread fills its own part of the widened line. The barrier after it is needed because
    // the transform reads parts that other threads wrote.
    const Range own = block_split(n_, team.size, team.rank, 64);
    for (int64_t j = own.first; j < own.end(); ++j) second[2 * j] = in[j], second[2 * j + 1] = 0;
    team.barrier();
  }
  complex_->transform_by_team(team, reinterpret_cast<const Complex*>(even ? in : second), reinterpret_cast<Complex*>(x),
                              false, scale, rest);
  // Untangling pairs a value with its opposite, which another thread may have computed.
  team.barrier();
  // One thread writes the two real values. If x is the spectrum itself, it reads both parts before
  // it overwrites them, and the other threads don't touch these places.
  if (team.master()) {
    const R re = x[0], im = x[1];
    spectrum[0] = even ? re + im : re;
    if (even) spectrum[layout.middle] = re - im;
    if (layout.gaps) spectrum[1] = 0;
    if (layout.gaps && even) spectrum[layout.middle + 1] = 0;
  }
  // Splits the first half only; the opposites of a thread's values belong to it too, so no two
  // threads write the same value.
  const Range own = block_split(m / 2, team.size, team.rank, 64);
  if (even)
    with_vectors([=, to = spectrum + layout.first, roots = roots_.data()]<int bytes> {
      untangle_along<false, bytes>(x + 2, to, m, own.first, own.end(), roots);
    });
  else std::copy(x + 2 + 2 * own.first, x + 2 + 2 * own.end(), spectrum + layout.first + 2 * own.first);
}

template <class R>
void RealPlan<R>::backward_by_team(const Team& team, const R* spectrum, HalfLayout layout, R* out, R scale,
                                   void* work) const {
  const int64_t m = complex_->length();
  R *const x = static_cast<R*>(work), *const second = x + line_bytes() / sizeof(R);
  void* const rest = static_cast<char*>(work) + 2 * line_bytes();
  const bool even = n_ % 2 == 0;
  // The other threads start with value 1 and leave these two numbers alone, so no barrier is
  // needed before them.
  if (team.master()) {
    const R first = spectrum[0], middle = even ? spectrum[layout.middle] : 0;
    x[0] = first + middle, x[1] = even ? first - middle : 0;
  }
  const R* const from = spectrum + layout.first;
  const Range own = block_split(m / 2, team.size, team.rank, 64);
  if (even)
    with_vectors([=, roots = roots_.data()]<int bytes> {
      untangle_along<true, bytes>(from, x + 2, m, own.first, own.end(), roots);
    });
  else
    for (int64_t k = own.first; k < own.end(); ++k) {
      // Fills value k + 1 and its opposite m - 1 - k: for m = 7 and k = 0 these are values 1 and
      // 6.
      const R re = from[2 * k], im = from[2 * k + 1];
      R *const low = x + 2 * (k + 1), *const high = x + 2 * (m - 1 - k);
      low[0] = high[0] = re, low[1] = im, high[1] = -im;
    }
  // The transform needs all of x. In place it also overwrites the spectrum, which every thread
  // must have read by now.
  team.barrier();
  complex_->transform_by_team(team, reinterpret_cast<const Complex*>(x),
                              reinterpret_cast<Complex*>(even ? out : second), true, scale, rest);
  if (even) return;
  // The real parts a thread collects may come from numbers that others computed.
  team.barrier();
  const Range all = block_split(n_, team.size, team.rank, 64);
  for (int64_t j = all.first; j < all.end(); ++j) out[j] = second[2 * j];
}

// The members are defined here and not in the header, so both precisions have to be instantiated
// in this place.
template class RealPlan<float>;
template class RealPlan<double>;

}  // namespace ozr::fft
