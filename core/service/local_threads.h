// Gives this thread another number of threads until the end of a scope; 0 leaves it alone.
#pragma once

#include "ozr/serv.h"

namespace ozr {

class LocalThreads {
 public:
  explicit LocalThreads(int64_t count)
      : set_(count > 0), before_(set_ ? ozr_serv_set_num_threads_local(static_cast<int32_t>(count)) : 0) {}
  ~LocalThreads() {
    if (set_) ozr_serv_set_num_threads_local(before_);
  }
  LocalThreads(const LocalThreads&) = delete;

 private:
  bool set_;
  int32_t before_;
};

}  // namespace ozr
