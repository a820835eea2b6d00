// What must run when the library is closed explicitly, newest first. Nothing runs when the process ends.
#pragma once

#include <cstdint>

namespace ozr::service {

using UnloadCallback = int32_t (*)(void*);

// Gives 0. More than 8 registrations end the process with code 3.
int32_t ozr_serv_register_unload_callback(UnloadCallback callback, void* argument);
void ozr_serv_run_unload_callbacks();

}  // namespace ozr::service
