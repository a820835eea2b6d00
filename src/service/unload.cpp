// The unload list, and the library's end: callbacks run when it is closed explicitly, not when the process ends.
#include "service/unload.h"

#include <array>

#include "core/service/service.h"

namespace ozr::service {
namespace {

struct Entry {
  UnloadCallback callback;
  void* argument;
};
std::array<Entry, 8> unload_callback_table;
int32_t in_use = 0;
int32_t unload_register_lock = 0, unload_run_lock = 0;

// Runs at an explicit close and at process exit alike; at exit other threads may still use what would be freed.
[[gnu::destructor]] void library_closes() {
  if (!ozr_serv_process_ends()) ozr_serv_run_unload_callbacks();
}

}  // namespace

int32_t ozr_serv_register_unload_callback(UnloadCallback callback, void* argument) {
  ozr_serv_lock(&unload_register_lock);
  if (in_use >= static_cast<int32_t>(unload_callback_table.size())) {
    ozr_serv_unlock(&unload_register_lock);
    ozr_serv_exit(3);
  }
  ozr_serv_process_ends();  // from now on the core must know the two ends apart
  unload_callback_table[in_use++] = {callback, argument};
  ozr_serv_unlock(&unload_register_lock);
  return 0;
}

void ozr_serv_run_unload_callbacks() {
  ozr_serv_lock(&unload_run_lock);
  while (in_use > 0) {
    const Entry last = unload_callback_table[--in_use];
    last.callback(last.argument);
  }
  ozr_serv_unlock(&unload_run_lock);
}

}  // namespace ozr::service
