// What must run when the library is closed explicitly, newest first. Nothing runs when the process ends.
#pragma once

#include <array>
#include <cstdint>

#include "core/service/service.h"

namespace ozr::service {

using UnloadCallback = int32_t (*)(void*);

// Takes 8 callbacks; one more ends the process with code 3.
class unload_callback_table {
 public:
  void add(UnloadCallback callback, void* argument) {
    ozr_serv_lock(&register_lock_);
    if (in_use_ >= static_cast<int32_t>(entries_.size())) {
      ozr_serv_unlock(&register_lock_);
      ozr_serv_exit(3);
    }
    entries_[in_use_++] = {callback, argument};
    ozr_serv_unlock(&register_lock_);
  }
  // A callback finds its entry already removed.
  void run() {
    const ServLock guard(run_lock_);
    while (in_use_ > 0) {
      const Entry last = entries_[--in_use_];
      last.callback(last.argument);
    }
  }

 private:
  struct Entry {
    UnloadCallback callback;
    void* argument;
  };
  std::array<Entry, 8> entries_{};
  int32_t in_use_ = 0;
  int32_t register_lock_ = 0, run_lock_ = 0;
};

int32_t ozr_serv_register_unload_callback(UnloadCallback callback, void* argument);  // gives 0

}  // namespace ozr::service
