// Prepared transforms for routines that learn the length from each call. To prepare one takes longer than to transform
// by it, so the last ones wait for next calls.
#pragma once

#include <cstdint>
#include <memory>

#include "ozr/fft.h"
#include "ozr/serv.h"

namespace ozr::fft {

// Of one complex line in place.
class KeptTransform {
 public:
  struct Settings {
    int32_t precision;
    int64_t length;
    double backward_scale = 1;
    int32_t callers = 1;
    // What a commit reads besides.
    int32_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_FFT), dynamic = ozr_serv_get_dynamic();
    bool operator==(const Settings&) const = default;
  };

  // Takes it from those that wait, or prepares it.
  explicit KeptTransform(const Settings& settings);
  ~KeptTransform();
  KeptTransform(const KeptTransform&) = delete;

  explicit operator bool() const { return prepared_ != nullptr; }
  bool forward(void* line) const { return !ozr_fft_forward(prepared_->fft, line, line); }
  bool backward(void* line) const { return !ozr_fft_backward(prepared_->fft, line, line); }

 private:
  struct Prepared {
    Settings settings;
    ozr_fft* fft = nullptr;
    ~Prepared() { ozr_fft_free(fft); }
  };
  struct Waiting;
  std::unique_ptr<Prepared> prepared_;
};

}  // namespace ozr::fft
