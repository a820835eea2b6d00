#include "core/fft/kept.h"

#include <atomic>
#include <iterator>
#include <new>

namespace ozr::fft {

// The newest first. Who looks at one takes it out, so that no other thread can free it meanwhile.
struct KeptTransform::Waiting {
  static inline constinit std::atomic<Prepared*> places[8] = {};

  // Where those of this length begin: all of them together are a few megabytes. Past the end if it's too long to wait.
  static int first(int64_t length) { return length <= 1 << 12 ? 0 : length <= 1 << 16 ? 4 : length <= 1 << 18 ? 7 : 8; }
};

KeptTransform::KeptTransform(const Settings& settings) {
  for (int i = Waiting::first(settings.length); i < std::ssize(Waiting::places); ++i) {
    auto& place = Waiting::places[i];
    if (!place.load(std::memory_order_relaxed)) continue;
    prepared_.reset(place.exchange(nullptr));
    if (prepared_ && prepared_->settings == settings) return;
    if (prepared_) delete place.exchange(prepared_.release());
  }
  prepared_.reset(new (std::nothrow) Prepared{settings});
  if (!prepared_) return;
  ozr_fft*& fft = prepared_->fft;
  if (ozr_fft_create(&fft, OZR_FFT_COMPLEX, settings.precision, 1, &settings.length) ||
      ozr_fft_set_scale(fft, 1, settings.backward_scale) || ozr_fft_set_callers(fft, settings.callers) ||
      ozr_fft_commit(fft))
    prepared_.reset();
}

KeptTransform::~KeptTransform() {
  if (!prepared_) return;
  // The others move on, until one finds an empty place.
  Prepared* moving = prepared_.release();
  for (int i = Waiting::first(moving->settings.length); i < std::ssize(Waiting::places) && moving; ++i)
    moving = Waiting::places[i].exchange(moving);
  delete moving;
}

}  // namespace ozr::fft
