// The library's end: callbacks run when it is closed explicitly, not when the process ends.
#include "service/unload.h"

namespace ozr::service {
namespace {

constinit unload_callback_table callbacks;

// Runs at an explicit close and at process exit alike; at exit other threads may still use what would be freed.
[[gnu::destructor]] void library_closes() {
  if (!ozr_serv_process_ends()) callbacks.run();
}

}  // namespace

int32_t ozr_serv_register_unload_callback(UnloadCallback callback, void* argument) {
  ozr_serv_process_ends();  // from now on the core must know the two ends apart
  callbacks.add(callback, argument);
  return 0;
}

}  // namespace ozr::service
