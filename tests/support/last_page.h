// For reads and writes beyond the end of an array.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <vector>

namespace ozr::test {

// Memory that ends where its last page does: reading on is a crash. Only what is touched counts, so it can be long.
class LastPage {
 public:
  explicit LastPage(size_t bytes = 1 << 19) : size_(bytes) {
    constexpr int kind = MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE;
    memory_ = static_cast<char*>(mmap(nullptr, size_ + behind, PROT_READ | PROT_WRITE, kind, -1, 0));
    mprotect(memory_ + size_, behind, PROT_NONE);
  }
  ~LastPage() { munmap(memory_, size_ + behind); }
  LastPage(const LastPage&) = delete;
  template <class T>
  T* hold(const std::vector<T>& v) {
    return std::copy(v.begin(), v.end(), reinterpret_cast<T*>(memory_ + size_) - v.size()) - v.size();
  }
  // From now on a write is a crash, too: for arguments that other threads may be reading.
  void lock() { mprotect(memory_, size_, PROT_READ); }

 private:
  static constexpr size_t behind = 1 << 19;
  size_t size_;
  char* memory_;
};

}  // namespace ozr::test
