// A word of the core that both libraries use, asked for once. A guarded static would do the same, but a child that is
// forked while another thread sets it up would wait for that thread forever.
#pragma once

#include <atomic>

namespace ozr {

template <class T>
class SharedWord {
 public:
  template <class Find>
  [[gnu::always_inline]] std::atomic<T>& found_by(Find find) {
    std::atomic<T>* word = word_.load(std::memory_order_acquire);
    if (!word) [[unlikely]]
      word_.store(word = find(), std::memory_order_release);
    return *word;
  }

 private:
  std::atomic<std::atomic<T>*> word_{nullptr};
};

}  // namespace ozr
