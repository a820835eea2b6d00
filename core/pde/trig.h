// The transforms of one line between its boundary conditions, over n intervals:
//   sine         sin(pi j k / n)           points 1 .. n-1   both ends zero
//   cosine       cos(pi j k / n)           points 0 .. n     both ends free
//   half_cosine  cos(pi j (k + 1/2) / n)   points 0 .. n-1   the end at 0 free, the other zero
//   period       cosines and sines of a cycle of 2n points, whose coefficients take turns: c0, c1, s1, ..., c(n)
// Backward sums the coefficients k times these functions; forward inverts it and multiplies by a factor.
#pragma once

#include <atomic>
#include <memory>

#include "core/fft/real_lines.h"

namespace ozr::pde {

enum class Trig : int64_t { sine, cosine, half_cosine, period };

// Work memory for calls on several threads: each thread leaves its block for its next call. Whoever finds no memory
// waits for the block of another.
class Scratch {
 public:
  explicit Scratch(int64_t bytes) : bytes_(bytes) {}
  ~Scratch();
  Scratch(const Scratch&) = delete;
  bool prepare();  // takes the first block; false without memory
  void* take();
  void give_back(void* block);

 private:
  struct alignas(64) Place {
    std::atomic<void*> block{nullptr};
  };
  Place& mine();

  int64_t bytes_;
  Place places_[64];
};

template <class R>
class OZR_API TrigPlan {
 public:
  ~TrigPlan();
  // Sine, cosine and period share a plan, half_cosine has its own. Null without memory.
  static std::unique_ptr<TrigPlan> create(int64_t n, bool half);

  // In place.
  void forward(R* line, Trig kind, R factor) const;
  void backward(R* line, Trig kind) const;

  // Periods side by side: point j of line l at first[j * stride + l * distance]. The point after the last is a copy of
  // the first.
  void forward_periods(R* first, int64_t stride, int64_t distance, int64_t count, R factor) const;
  void backward_periods(R* first, int64_t stride, int64_t distance, int64_t count) const;

 private:
  using Complex = std::complex<R>;

  TrigPlan(int64_t n, std::unique_ptr<fft::RealPlan<R>> fourier, WorkArray<Complex> roots, int64_t buffer);
  template <class Run>
  void with_buffer(Run run) const;
  void mirrored(R* line, bool odd, R scale) const;
  void close_periods(R* first, int64_t stride, int64_t distance, int64_t count) const {
    for (int64_t l = 0; l < count; ++l) first[2 * n_ * stride + l * distance] = first[l * distance];
  }

  int64_t n_;
  std::unique_ptr<fft::RealPlan<R>> fourier_;
  WorkArray<Complex> roots_;  // exp(-pi i k / 2n), for half_cosine
  int64_t buffer_bytes_;
  mutable Scratch scratch_;
};

}  // namespace ozr::pde
