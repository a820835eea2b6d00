// Fourier transforms on one core and on all, in operations a second: 5 n log2 n of them for n complex points. The
// first line, a matrix product on one core, is what the machine can do.
#include "ozr/fft.h"

#include <cmath>

#include "bench/support.h"
#include "ozr/blas.h"

namespace {

void dgemm(benchmark::State& state) {
  const ozr::bench::Threads use(1);
  const int64_t n = 768;
  const double one = 1, zero = 0;
  std::vector<double> a(n * n, 1.0), b(n * n, 2.0), c(n * n);
  for (auto _ : state) ozr_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n);
  // One run counts 2 n^3 operations, a multiplication and an addition for each of the n^3 inner
  // steps: 905,969,664 for n = 768. The counter multiplies that by the iterations and divides by
  // the time.
  state.counters["flops"] = benchmark::Counter(2.0 * n * n * n, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(dgemm)->UseRealTime();

// Fields left out of an entry in the table take the defaults below: one transform, double
// precision, first dimension contiguous.
struct Shape {
  const char* name;
  int32_t kind;
  std::vector<int64_t> lengths;
  int64_t count = 1;
  int32_t precision = OZR_FFT_DOUBLE;
  bool last_first = false;  // the last dimension is contiguous
};

void transform(benchmark::State& state, const Shape& shape) {
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  ozr_fft* fft;
  ozr_fft_create(&fft, shape.kind, shape.precision, static_cast<int32_t>(shape.lengths.size()), shape.lengths.data());
  ozr_fft_set_batch(fft, shape.count, 0, 0);
  if (shape.last_first) {
    std::vector<int64_t> strides(shape.lengths.size(), 1);
    // Filled from the last dimension back, since each stride needs the one after it: lengths {128,
    // 128, 128} give {16384, 128, 1}. The same strides serve input and output.
    for (size_t d = strides.size() - 1; d > 0; --d) strides[d - 1] = strides[d] * shape.lengths[d];
    ozr_fft_set_strides(fft, strides.data(), strides.data());
  }
  // Batch and strides are set before the commit, and the transform runs only after it has
  // succeeded.
  if (ozr_fft_commit(fft) != OZR_FFT_SUCCESS) return state.SkipWithError("commit failed");
  double points = 1;
  for (int64_t n : shape.lengths) points *= n;
  // Three doubles a point: two for a complex value and half as much again. Every run transforms
  // the last run's output in place, so values other than zero could grow from run to run. Single
  // precision uses the same buffer and fills less of it.
  std::vector<double> data(2 * shape.count * static_cast<int64_t>(points) * 3 / 2);  // zeros stay zeros
  for (auto _ : state) ozr_fft_forward(fft, data.data(), data.data());
  const double work = 5 * points * std::log2(points) * shape.count * (shape.kind == OZR_FFT_COMPLEX ? 1 : 0.5);
  state.counters["flops"] = benchmark::Counter(work, benchmark::Counter::kIsIterationInvariantRate);
  ozr_fft_free(fft);
}

const Shape shapes[] = {
    {"line 2^12", OZR_FFT_COMPLEX, {4096}},
    {"line 2^20", OZR_FFT_COMPLEX, {1 << 20}},
    {"line 2^20 single", OZR_FFT_COMPLEX, {1 << 20}, 1, OZR_FFT_SINGLE},
    {"line 10^6", OZR_FFT_COMPLEX, {1000000}},
    {"batch 1000 x 1024", OZR_FFT_COMPLEX, {1024}, 1000},
    {"batch 200 x 5000", OZR_FFT_COMPLEX, {5000}, 200},
    {"1024 x 1024", OZR_FFT_COMPLEX, {1024, 1024}},
    {"128 x 128 x 128", OZR_FFT_COMPLEX, {128, 128, 128}},
    {"real 1024 x 1024", OZR_FFT_REAL, {1024, 1024}},
    {"real 128 x 128 x 128", OZR_FFT_REAL, {128, 128, 128}},
    {"real 128 x 128 x 128 last first", OZR_FFT_REAL, {128, 128, 128}, 1, OZR_FFT_DOUBLE, true},
    {"batch 16384 x real 8 x 8 single", OZR_FFT_REAL, {8, 8}, 16384, OZR_FFT_SINGLE},
    {"packed 1024 x 1024", OZR_FFT_PACKED, {1024, 1024}},
};

}  // namespace

int main(int count, char** arguments) { ozr::bench::run_all(count, arguments, shapes, transform); }
