// A transform with its naive reference, laid out as the descriptor under test expects it. Two things that must not show
// in any result, on whatever road, are part of every problem: the transforms of a batch differ by powers of two, and
// half spectra on their way back have a part that belongs to no real data.
#pragma once

#include <numeric>

#include "ozr/fft.h"
#include "support/matrices.h"

namespace ozr::test {

// Builds the input of a transform and its expected result as two lists of places, one for the data
// and one for the spectrum. The constructor first derives strides and distances from the Shape,
// then draws random data, transforms them with naive_dft and notes where each real number belongs.
// committed() hands the same layout to the library, and error() writes one list into memory, runs
// a direction and compares with the other. Offsets in the lists count real numbers of type R, also
// where strides count complex ones.
enum class Layout { dense, gaps, interleaved, last_first };  // last_first: the last dimension is contiguous

struct Shape {
  int32_t kind = OZR_FFT_COMPLEX;
  std::vector<int64_t> lengths;
  int64_t count = 1;
  bool out_of_place = false;
  Layout layout = Layout::dense;
  int32_t packing = OZR_FFT_PACK_ENDS_FIRST;
};

// Each dimension by the definition, in double precision; dimension 0 is the fastest.
inline std::vector<cdouble> naive_dft(std::vector<cdouble> x, const std::vector<int64_t>& lengths) {
  int64_t step = 1;
  for (const int64_t n : lengths) {
    std::vector<cdouble> root(n), line(n);
    for (int64_t k = 0; k < n; ++k) root[k] = std::polar(1.0, -2 * M_PI * k / n);
    for (size_t at = 0; at < x.size(); ++at) {
      // Goes on only from the first element of a line: with lengths {3, 2} the second pass has
      // step 3, starts at 0, 1 and 2 and skips 3, 4 and 5.
      if (at / step % n != 0) continue;
      for (int64_t k = 0; k < n; ++k) {
        line[k] = 0;
        // turn is j * k modulo n, worked out without a product: n = 5 and k = 3 give 0, 3, 1, 4,
        // 2.
        for (int64_t j = 0, turn = 0; j < n; ++j, turn += turn + k < n ? k : k - n)
          line[k] += x[at + j * step] * root[turn];
      }
      for (int64_t k = 0; k < n; ++k) x[at + k * step] = line[k];
    }
    step *= n;
  }
  return x;
}

template <class R>
class Problem {
 public:
  struct Place {
    int64_t at;
    R value;
    double unit;   // of its transform
    R unreal = 0;  // added on the way back
  };
  using Places = std::vector<Place>;
  static constexpr R untouched = 777;

  explicit Problem(const Shape& s) : shape(s), rank(s.lengths.size()) {
    const int64_t size = points();
    steps(false, data_steps, data_distance);
    steps(true, spectrum_steps, spectrum_distance);
    const auto noise = random_vector<cdouble>(size, 10);
    for (int64_t t = 0; t < shape.count; ++t) {
      auto x = random_vector<cdouble>(size, 11 + t);
      // 2^-30, 1 and 2^30 in turn, so that a value taken from a neighbour in the batch stands out.
      // Division by a power of two is exact, and error() can undo it.
      unit = std::ldexp(1.0, 30 * (t % 3 - 1));
      for (auto& v : x) v = unit * (shape.kind == OZR_FFT_COMPLEX ? v : v.real());
      const auto spectrum = naive_dft(x, shape.lengths);
      for (int64_t i = 0; i < size; ++i) {
        int64_t at = t * data_distance;
        for (int d = 0; d < rank; ++d) at += index(i, d) * data_steps[d];
        if (shape.kind == OZR_FFT_COMPLEX) put(data, at, x[i]);
        else data.push_back({at, R(x[i].real()), unit});
      }
      if (shape.kind == OZR_FFT_PACKED) packed(spectrum, 0, 0, t * spectrum_distance);
      else unpacked(spectrum, noise, t * spectrum_distance);
    }
  }

  int64_t points() const {
    return std::accumulate(shape.lengths.begin(), shape.lengths.end(), int64_t{1}, std::multiplies<>());
  }

  // A committed descriptor with scales 0.5 and 2, or null.
  ozr_fft* committed() const {
    ozr_fft* fft = nullptr;
    ozr_fft_create(&fft, shape.kind, sizeof(R) == 8 ? OZR_FFT_DOUBLE : OZR_FFT_SINGLE, rank, shape.lengths.data());
    ozr_fft_set_scale(fft, 0.5, 2);
    ozr_fft_set_out_of_place(fft, shape.out_of_place);
    ozr_fft_set_batch(fft, shape.count, data_distance, spectrum_distance);
    ozr_fft_set_packing(fft, shape.packing);
    // A dense problem leaves the strides alone and so checks that the library's defaults agree
    // with steps().
    if (shape.layout != Layout::dense) ozr_fft_set_strides(fft, data_steps.data(), spectrum_steps.data());
    if (ozr_fft_commit(fft) == OZR_FFT_SUCCESS) return fft;
    ozr_fft_free(fft);
    return nullptr;
  }

  // Runs one direction and gives the largest error, relative to the largest value; infinite if it failed or wrote
  // outside the result, and not a number if it failed after it had changed its data.
  double error(const ozr_fft* fft, bool backward) const {
    const Places &from = backward ? spectrum : data, &to = backward ? data : spectrum;
    // Neither direction divides by the number of points, so the way back from the spectrum gives
    // points() times the data, times its scale of 2.
    const double factor = backward ? 2.0 * points() : 0.5;
    std::vector<R> in(memory(), untouched), other(shape.out_of_place ? memory() : 0, untouched);
    for (const Place& p : from) in[p.at] = p.value + p.unreal;
    std::vector<R>& out = shape.out_of_place ? other : in;
    const int32_t status =
        backward ? ozr_fft_backward(fft, in.data(), out.data()) : ozr_fft_forward(fft, in.data(), out.data());
    if (status != OZR_FFT_SUCCESS) {
      const auto kept = [&](const Place& p) { return in[p.at] == p.value + p.unreal; };
      return std::all_of(from.begin(), from.end(), kept) ? INFINITY : NAN;
    }
    std::vector<double> found, expected;
    for (const Place& p : to) {
      found.push_back(out[p.at] / p.unit), expected.push_back(p.value / p.unit * factor);
      // Results are wiped once read, so whatever still differs from untouched was written outside
      // them.
      out[p.at] = untouched;
    }
    // In place, real kinds leave old input beside the result: 8 reals come back in 0 to 7, while 8
    // and 9 still hold the end of the half spectrum.
    const bool exact_places =
        shape.kind == OZR_FFT_COMPLEX || (shape.out_of_place && shape.packing != OZR_FFT_PACK_COMPLEX);
    if (exact_places && std::any_of(out.begin(), out.end(), [](R v) { return v != untouched; }))
      return std::numeric_limits<double>::infinity();
    return difference(found, expected);
  }

  Shape shape;
  int rank;
  std::vector<int64_t> data_steps, spectrum_steps;
  int64_t data_distance = 0, spectrum_distance = 0;
  Places data, spectrum;

 private:
  double unit = 1;

  int64_t index(int64_t i, int d) const {
    for (int before = 0; before < d; ++before) i /= shape.lengths[before];
    return i % shape.lengths[d];
  }
  void put(Places& places, int64_t at, cdouble v, cdouble unreal = 0) const {
    places.push_back({2 * at, R(v.real()), unit, R(unreal.real())});
    places.push_back({2 * at + 1, R(v.imag()), unit, R(unreal.imag())});
  }
  int64_t mirrored(int64_t i) const {  // the place of -k
    // The outer remainder keeps index 0 at 0. For lengths {4, 3}, element 6 at (2, 1) goes to (2,
    // 2), which is 10.
    int64_t result = 0, step = 1;
    for (int d = 0; d < rank; step *= shape.lengths[d++])
      result += (shape.lengths[d] - index(i, d)) % shape.lengths[d] * step;
    return result;
  }
  int64_t memory() const {
    int64_t last = 0;
    for (const Places* places : {&data, &spectrum})
      for (const Place& p : *places) last = std::max(last, p.at);
    return last + 2 * std::accumulate(spectrum_steps.begin(), spectrum_steps.end(), int64_t{1});  // gaps at the ends
  }

  void steps(bool of_spectrum, std::vector<int64_t>& step, int64_t& distance) const {
    int64_t size = 1;
    step.resize(rank);
    for (int i = 0; i < rank; ++i) {
      const int d = shape.layout == Layout::last_first ? rank - 1 - i : i;
      const int64_t n = shape.lengths[d];
      // In place, the data must leave room for the half spectrum: 8 reals become 5 complex values,
      // so their line takes 10 places instead of 8.
      const bool room = of_spectrum || !shape.out_of_place;
      step[d] = size;
      if (shape.kind == OZR_FFT_PACKED) size *= room && shape.packing == OZR_FFT_PACK_COMPLEX ? n + 2 : n;
      else if (shape.kind == OZR_FFT_COMPLEX || d > 0) size *= n;
      else size *= of_spectrum ? n / 2 + 1 : room ? 2 * (n / 2 + 1) : n;
    }
    distance = size;
    // Interleaved transforms are one element apart and their strides grow by the count: {12} with
    // 11 transforms has stride 11 and distance 1.
    const int64_t wider = shape.layout == Layout::gaps ? 3 : shape.layout == Layout::interleaved ? shape.count : 1;
    for (int64_t& s : step) s *= wider;
    if (shape.layout == Layout::gaps) distance = 3 * size + 5;
    if (shape.layout == Layout::interleaved) distance = 1;
  }

  void unpacked(const std::vector<cdouble>& values, const std::vector<cdouble>& noise, int64_t start) {
    for (int64_t i = 0; i < points(); ++i) {
      const int64_t k = index(i, 0), n = shape.lengths[0];
      if (shape.kind == OZR_FFT_REAL && k > n / 2) continue;
      int64_t at = start;
      for (int d = 0; d < rank; ++d) at += index(i, d) * spectrum_steps[d];
      // For k = 0 and n / 2 the mirrored value is stored, too. Noise minus its mirrored conjugate
      // transforms to something purely imaginary, which real output must drop.
      const bool edge = shape.kind == OZR_FFT_REAL && (k == 0 || 2 * k == n);
      put(spectrum, at, values[i], edge ? unit * (noise[i] - std::conj(noise[mirrored(i)])) : 0);
    }
  }

  // Values whose indices before dimension d are fixed and make them real on the whole.
  void packed(const std::vector<cdouble>& values, int d, int64_t first, int64_t at) {
    // Here each index is 0 or half its length, so the value is its own mirror and real.
    if (d == rank) return spectrum.push_back({at, R(values[first].real()), unit});
    int64_t stride = 1, later = 1;
    for (int k = 0; k < rank; ++k) (k < d ? stride : later) *= shape.lengths[k];
    const int64_t n = shape.lengths[d], step = spectrum_steps[d], even = n % 2 == 0;
    if (d == rank - 1 && shape.packing == OZR_FFT_PACK_COMPLEX)  // zeros, which are stale on the way back
      for (int64_t zero = 1; zero <= 1 + even * n; zero += n) spectrum.push_back({at + zero * step, 0, unit, R(unit)});
    // Place of the value n / 2, and below that of the first pair: for n = 8 they are 8 and 2, 7
    // and 1, or 1 and 2.
    const int64_t middle = shape.packing == OZR_FFT_PACK_COMPLEX    ? n
                           : shape.packing == OZR_FFT_PACK_IN_ORDER ? n - 1
                                                                    : 1;
    const int64_t pair = shape.packing == OZR_FFT_PACK_COMPLEX    ? 2
                         : shape.packing == OZR_FFT_PACK_IN_ORDER ? 1
                                                                  : 1 + even;
    packed(values, d + 1, first, at);
    if (even) packed(values, d + 1, first + n / 2 * stride, at + middle * step);
    for (int64_t k = 1; k <= (n - 1) / 2; ++k)
      for (int64_t l = 0; l < later / n; ++l) {
        // For n = 8 in the complex packing, k = 3 has its real part at 2 + 2 * 2 = 6 and its
        // imaginary part at 7.
        int64_t place = at + (pair + 2 * (k - 1)) * step;
        const int64_t i = first + k * stride + l * n * stride;
        for (int e = d + 1; e < rank; ++e) place += index(i, e) * spectrum_steps[e];
        spectrum.push_back({place, R(values[i].real()), unit});
        spectrum.push_back({place + step, R(values[i].imag()), unit});
      }
  }
};

}  // namespace ozr::test
