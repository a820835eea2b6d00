/*
 * Computes sine, cosine and half-shifted cosine transforms of single lines, and transforms of
 * whole periods, all through one real Fourier plan. A line is copied into a scratch block,
 * mirrored or reordered there, transformed and written back over itself; periods are transformed
 * where they lie. The plan is constant after create(), so threads can share it, and each call
 * borrows a block from Scratch and returns it. create() sets one block aside, which lets a later
 * call wait for memory instead of failing.
 */
#include "core/pde/trig.h"

#include <algorithm>
#include <new>

#include "common/builds.h"
#include "common/wait.h"
#include "core/pde/steps.h"

namespace ozr::pde {

Scratch::Place& Scratch::mine() {
  static std::atomic<unsigned> threads{0};
  // Threads are numbered once, at their first call, across all plans. Those whose numbers agree
  // modulo the number of places share a place, which is why the places are exchanged atomically.
  thread_local const unsigned number = threads.fetch_add(1, std::memory_order_relaxed);
  return places_[number % std::size(places_)];
}

// Leaves one block in a place. take() relies on it: as blocks are only swapped afterwards, at
// least one is in a place or in use until the destructor runs.
bool Scratch::prepare() {
  void* const block = ozr_serv_malloc(bytes_, 64);
  if (block) give_back(block);
  return block;
}

void* Scratch::take() {
  // The own place is tried first, then a new block. Only if there is no memory does the thread
  // wait until some place holds a block, so the result is never null, provided that borrowers give
  // theirs back.
  void* block = mine().block.exchange(nullptr, std::memory_order_acquire);
  if (!block) block = ozr_serv_malloc(bytes_, 64);
  // The test takes the block as it finds it, and any_of stops there, so no second one is taken and
  // lost.
  const auto holds_one = [&](Place& place) {
    block = place.block.exchange(nullptr, std::memory_order_acquire);
    return block != nullptr;
  };
  if (!block) wait_until([&] { return std::any_of(std::begin(places_), std::end(places_), holds_one); });
  return block;
}

void Scratch::give_back(void* block) {
  // If another block has come to this place meanwhile, it is freed, so that a place keeps at most
  // one.
  if (void* other = mine().block.exchange(block, std::memory_order_acq_rel)) ozr_serv_free(other);
}

Scratch::~Scratch() {
  for (Place& place : places_)
    if (void* block = place.block) ozr_serv_free(block);
}

template <class R>
TrigPlan<R>::TrigPlan(int64_t n, std::unique_ptr<fft::RealPlan<R>> fourier, WorkArray<Complex> roots, int64_t buffer)
    : n_(n),
      fourier_(std::move(fourier)),
      roots_(std::move(roots)),
      buffer_bytes_(buffer),
      scratch_(buffer + fourier_->work_bytes()) {}

template <class R>
TrigPlan<R>::~TrigPlan() = default;

template <class R>
std::unique_ptr<TrigPlan<R>> TrigPlan<R>::create(int64_t n, bool half) {
  // A half-shifted line needs a period of its own length, the other kinds one of 2n for the line
  // and its mirror image.
  const int64_t length = half ? n : 2 * n;
  auto fourier = fft::RealPlan<R>::create(length);
  WorkArray<Complex> roots(half ? n / 2 + 1 : 0);
  if (!fourier || !roots) return nullptr;
  if (half) fft::each_root(n / 2 + 1, 4 * n, std::identity(), [&](int64_t k, cdouble w) { roots[k] = Complex(w); });
  // A half spectrum has length / 2 + 1 complex values, hence length + 2 reals. Rounding to 64
  // bytes aligns the work area behind it: 18 floats are 72 bytes and take 128.
  const int64_t buffer = ((length + 2) * sizeof(R) + 63) / 64 * 64;
  std::unique_ptr<TrigPlan> plan(new (std::nothrow) TrigPlan(n, std::move(fourier), std::move(roots), buffer));
  return plan && plan->scratch_.prepare() ? std::move(plan) : nullptr;
}

template <class R>
template <class Run>
void TrigPlan<R>::with_buffer(Run run) const {
  void* const block = scratch_.take();
  run(static_cast<R*>(block), static_cast<char*>(block) + buffer_bytes_);
  scratch_.give_back(block);
}

// The line and its mirror image are a period, whose spectrum has only sines or only cosines.
template <class R>
void TrigPlan<R>::mirrored(R* line, bool odd, R scale) const {
  with_buffer([&](R* x, void* work) {
    // A sine line is zero at both ends, so what the caller has there is ignored, and the loop that
    // writes the results leaves it alone.
    if (odd) x[0] = x[n_] = 0;
    else x[0] = line[0], x[n_] = line[n_];
    const R sign = odd ? R(-1) : R(1);
    for (int64_t j = 1; j < n_; ++j) x[j] = line[j], x[2 * n_ - j] = sign * line[j];
    fourier_->forward({x, 1, 0}, x, 0, fft::HalfLayout::complex(2 * n_, 1), 1, sign * scale, work);
    // Value k of the spectrum lies at 2k and 2k + 1. Cosines are in the real parts, sines in the
    // imaginary ones, whose minus sign went into the scale above.
    for (int64_t k = odd; k <= n_ - odd; ++k) line[k] = x[2 * k + odd];
  });
}

template <class R>
void TrigPlan<R>::forward(R* line, Trig kind, R factor) const {
  // Dividing by n here and taking 0.5 in backward() makes the two inverse to each other, apart
  // from the factor.
  if (kind != Trig::half_cosine) return mirrored(line, kind == Trig::sine, factor / static_cast<R>(n_));
  with_buffer([&](R* v, void* work) {
    auto* const spectrum = reinterpret_cast<Complex*>(v);
    spectrum[0] = line[0];
    // Undoes what backward() does after its transform: entries k and n - k are the two parts of
    // one turned complex value.
    for (int64_t k = 1; k <= n_ / 2; ++k) spectrum[k] = std::conj(roots_[k]) * Complex(line[k], -line[n_ - k]);
    fourier_->backward(v, 0, fft::HalfLayout::complex(n_, 1), {v, 1, 0}, 1, factor / static_cast<R>(n_), work);
    // The buffer has the even places rising and then the odd ones falling: for n = 5 it holds the
    // points 0, 2, 4, 3, 1.
    for (int64_t j = 0; 2 * j < n_; ++j) line[2 * j] = v[j];
    for (int64_t j = 0; 2 * j + 1 < n_; ++j) line[2 * j + 1] = v[n_ - 1 - j];
  });
}

template <class R>
void TrigPlan<R>::backward(R* line, Trig kind) const {
  if (kind != Trig::half_cosine) return mirrored(line, kind == Trig::sine, R(0.5));
  with_buffer([&](R* v, void* work) {
    for (int64_t j = 0; 2 * j < n_; ++j) v[j] = line[2 * j];
    for (int64_t j = 0; 2 * j + 1 < n_; ++j) v[n_ - 1 - j] = line[2 * j + 1];
    fourier_->forward({v, 1, 0}, v, 0, fft::HalfLayout::complex(n_, 1), 1, R(1), work);
    const auto* const spectrum = reinterpret_cast<const Complex*>(v);
    line[0] = spectrum[0].real();
    for (int64_t k = 1; k <= n_ / 2; ++k) {
      const Complex value = roots_[k] * spectrum[k];
      line[n_ - k] = -value.imag();
      line[k] = value.real();
    }
  });
}

template <class R>
void TrigPlan<R>::forward_periods(R* first, int64_t stride, int64_t distance, int64_t count, R factor) const {
  with_buffer([&](R*, void* work) {
    // Each line has 2 * n_ points, so a period of n needs a plan created with n / 2. The spectrum
    // replaces the line, and only the work part of the block is used.
    const auto layout = fft::HalfLayout::packed(fft::packed_in_order, 2 * n_, stride);
    fourier_->forward({first, stride, distance}, first, distance, layout, count, factor / static_cast<R>(2 * n_), work);
    close_periods(first, stride, distance, count);
  });
}

template <class R>
void TrigPlan<R>::backward_periods(R* first, int64_t stride, int64_t distance, int64_t count) const {
  with_buffer([&](R*, void* work) {
    const auto layout = fft::HalfLayout::packed(fft::packed_in_order, 2 * n_, stride);
    fourier_->backward(first, distance, layout, {first, stride, distance}, count, R(1), work);
    close_periods(first, stride, distance, count);
  });
}

template class TrigPlan<float>;
template class TrigPlan<double>;

// The handle holds a plan; the first integer names the kind, the first real the factor of a forward transform.
#define EXPORT(p, T)                                                                                             \
  extern "C" void ozr_pdett_##p##_forward_trig_transform(T* line, void* const* handle, const int64_t* integers,  \
                                                         const T* reals, int64_t* status) {                      \
    static_cast<const TrigPlan<T>*>(*handle)->forward(line, static_cast<Trig>(*integers), *reals);               \
    *status = 0;                                                                                                 \
  }                                                                                                              \
  extern "C" void ozr_pdett_##p##_backward_trig_transform(T* line, void* const* handle, const int64_t* integers, \
                                                          const T*, int64_t* status) {                           \
    static_cast<const TrigPlan<T>*>(*handle)->backward(line, static_cast<Trig>(*integers));                      \
    *status = 0;                                                                                                 \
  }
// The status is zero in both directions, since a plan that exists has its memory or waits for it.
OZR_FOR_REAL(EXPORT)

}  // namespace ozr::pde
