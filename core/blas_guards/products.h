// Matrix products inside a published routine, on all threads.
#pragma once

namespace ozr::core {

// While it lives, real products that published routines make on this thread are calls of the entry.
class ThreadedProducts {
 public:
  ThreadedProducts() { wanted = true; }
  ~ThreadedProducts() { wanted = false; }
  ThreadedProducts(const ThreadedProducts&) = delete;

  static constinit thread_local bool wanted;
};

}  // namespace ozr::core
