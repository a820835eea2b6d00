// The transforms of one line between its boundary conditions, over n intervals:
//   sine         sin(pi j k / n)           points 1 .. n-1   both ends zero
//   cosine       cos(pi j k / n)           points 0 .. n     both ends free
//   half_cosine  cos(pi j (k + 1/2) / n)   points 0 .. n-1   the end at 0 free, the other zero
// Backward sums the coefficients k times these functions; forward inverts it and multiplies by a factor.
#pragma once

#include <atomic>
#include <memory>

#include "core/fft/real_lines.h"

namespace ozr::pde {

enum class Trig : int64_t { sine, cosine, half_cosine };

// Work memory for calls on several threads: each thread leaves its block for its next call.
class Scratch {
 public:
  explicit Scratch(int64_t bytes) : bytes_(bytes) {}
  ~Scratch();
  Scratch(const Scratch&) = delete;
  void* take();  // null without memory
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
  // Sine and cosine share a plan, half_cosine has its own. Null without memory.
  static std::unique_ptr<TrigPlan> create(int64_t n, bool half);

  // In place. False without memory.
  bool forward(R* line, Trig kind, R factor) const;
  bool backward(R* line, Trig kind) const;

 private:
  using Complex = std::complex<R>;

  TrigPlan(int64_t n, std::unique_ptr<fft::RealPlan<R>> fourier, WorkArray<Complex> roots, int64_t buffer);
  template <class Run>
  bool with_buffer(Run run) const;
  bool mirrored(R* line, bool odd, R scale) const;

  int64_t n_;
  std::unique_ptr<fft::RealPlan<R>> fourier_;
  WorkArray<Complex> roots_;  // exp(-pi i k / 2n), for half_cosine
  int64_t buffer_bytes_;
  mutable Scratch scratch_;
};

}  // namespace ozr::pde
