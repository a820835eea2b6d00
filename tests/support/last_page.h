// For reads and writes beyond the end of an array.
#pragma once

#include <sys/mman.h>

#include <algorithm>
#include <vector>

namespace ozr::test {

// Memory that ends where its last page does: reading on is a crash.
class LastPage {
 public:
  LastPage() {
    void* const pages = mmap(nullptr, 2 * size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    memory_ = static_cast<char*>(pages);
    mprotect(memory_ + size, size, PROT_NONE);
  }
  ~LastPage() { munmap(memory_, 2 * size); }
  LastPage(const LastPage&) = delete;
  template <class T>
  T* hold(const std::vector<T>& v) {
    return std::copy(v.begin(), v.end(), reinterpret_cast<T*>(memory_ + size) - v.size()) - v.size();
  }
  // From now on a write is a crash, too: for arguments that other threads may be reading.
  void lock() { mprotect(memory_, size, PROT_READ); }

 private:
  static constexpr size_t size = 1 << 19;
  char* memory_;
};

}  // namespace ozr::test
