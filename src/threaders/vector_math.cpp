// Vector math on threads: the core hands over its serial kernel, and every thread runs it on one slice with the
// caller's mode and error callback.
#include "ozr/vector_math.h"

#include <algorithm>
#include <atomic>

#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/vector_arguments.h"
#include "core/service/data_call.h"
#include "core/service/regions.h"
#include "core/service/service.h"
#include "ozr/serv.h"
#include "ozr/threaders.h"
#include "platform/modules.h"
#include "platform/openmp.h"

namespace ozr {
namespace {

// ---- how many threads ----

// Costs of a region, by where the other processors sit, weighted by how many sit there.
float thread_coefficient() {
  // Both counts are raised to at least 1 because they serve as divisors below.
  const int32_t packages = std::max(1, ozr_serv_get_ncpus());
  const int32_t cores = packages * std::max(1, ozr_serv_get_ncorespercpu());
  const int32_t logical = ozr_serv_get_nlogicalcores();
  // With a single processor there are no others to divide by. The 0 makes ozr_zpk_serv_GetMinN
  // settle on one thread.
  if (logical <= 1) return 0;
  const int32_t per_core = logical / cores, per_package = logical / packages, cores_per_package = cores / packages;
  const double others = logical - 1;
  // The three shares split up the other processors. With 2 packages of 8 cores and 2 threads a
  // core, 31 others remain: 16 on the other package, 14 on other cores of this one and 1 on the
  // same core.
  const float on_packages = static_cast<float>(per_package * (packages - 1) / others);
  const float on_cores = static_cast<float>((cores_per_package - 1) * per_core / others);
  const float on_threads = static_cast<float>((per_core - 1) / others);
  // For that machine the weighted cost is 1484000 / 31, about 47871, and the coefficient about
  // 0.0000418.
  return 2 / (on_packages * 9000 + on_cores * 60000 + on_threads * 500000);
}

// ---- the state that threads take over ----

struct zpk_kernel_functions {
  // The signatures come from the declarations, so calls through these pointers are type checked
  // although the addresses are looked up by name.
  decltype(&ozr_zpk_kernel_GetErrorCallBack) get_callback;
  decltype(&ozr_zpk_kernel_SetErrorCallBack) set_callback;
  decltype(&ozr_zpk_kernel_GetMode) get_mode;
  decltype(&ozr_zpk_kernel_SetMode) set_mode;
  decltype(&ozr_zpk_kernel_SetInterfInputVectorPointer) set_input;
  decltype(&ozr_zpk_kernel_GetErrStatus) get_status;
  decltype(&ozr_zpk_kernel_SetErrStatus) set_status;
};

// Loaded from the module of the first threaded call, for the whole process.
const zpk_kernel_functions& kernel_functions(void* module) {
  // A static local is initialised once even if several threads arrive together. The others wait
  // until the table is full.
  static const zpk_kernel_functions loaded = [module] {
    zpk_kernel_functions f{};
    const auto slot = [](auto& function) { return reinterpret_cast<void**>(&function); };
    ozr_zpk_serv_LoadFunctions(module, slot(f.get_callback), slot(f.set_callback), slot(f.get_mode), slot(f.set_mode),
                               slot(f.set_input), slot(f.get_status), slot(f.set_status));
    return f;
  }();
  return loaded;
}

// ---- the loop ----

double time_for(int32_t n, float w) {
  constexpr double rate = 50000;  // elements of cost 1 a microsecond
  // In microseconds: 50000 elements of cost 10 take 10.
  return w * n / rate;
}

// Short vectors stay on the caller. If dynamic adjustment is off, the domain's limit is returned
// as it is, and the cost estimates below are not consulted.
int32_t loop_threads(int32_t n, float w) {
  constexpr int32_t fewest = 100;
  if (n < fewest) return 1;
  int32_t count = ozr_serv_domain_get_max_threads(OZR_DOMAIN_ZPK);
  if (count <= 1 || !ozr_serv_get_dynamic()) return count;
  constexpr core::TeamCost cost{.late = 4};
  // GetMinN lowers the local count first, and the time estimate is then weighed against the cost
  // of a team.
  return static_cast<int32_t>(core::useful_threads(ozr_zpk_serv_GetMinN(&count, n, w), time_for(n, w), cost));
}

// Lets one pack expansion cover a mixed argument list: descriptions of vectors pass through, and
// anything else becomes an empty description.
template <class Argument>
core::Elements elements(const Argument& argument) {
  if constexpr (std::is_same_v<Argument, core::Elements>) return argument;
  else return {};  // a constant
}

// Tries the cheap reasons for staying serial first, then describes the data to the core, and only
// then starts a team. Each serial way out calls the kernel directly on the caller, with its mode,
// callback and status untouched by this function.
template <class... A>
void vector_loop(void (*kernel)(int32_t, A...), float w, void* module, int32_t n, A... all) {
  const VectorArguments<A...> arguments(all...);
  const int32_t threads = arguments.divisible(n) ? loop_threads(n, w) : 1;
  if (threads <= 1) return kernel(n, all...);
  const auto vector = [n](auto* first, int64_t increment) { return core::Elements::vector_from(n, first, increment); };
  // Pointers become descriptions of n elements with their increments, while constants reach the
  // inner lambda unchanged and are emptied there.
  const core::DataCall call = arguments.call_with(
      vector, [=](auto... of) { return core::DataCall(threads, {elements(of)...}, time_for(n, w)); });
  if (call.threads() <= 1) return kernel(n, all...);
  OZR_ROAD("vector_math.slices");
  const zpk_kernel_functions& state = kernel_functions(module);
  // Callback and mode are read before the team starts, on the calling thread, and each member then
  // installs these values for itself.
  const auto callback = state.get_callback();
  const auto mode = state.get_mode();
  struct Fault {
    int32_t thread, status;
  };
  // The rank of -1 lies below that of every thread, so the first fault to arrive always replaces
  // it.
  std::atomic<Fault> last{Fault{-1, 0}};  // by element, as on one thread
  run_team(threads, [&](Team team) {
    state.set_callback(callback);
    state.set_mode(mode);
    // Every thread gets the start of the whole first vector here, not the start of its own slice.
    state.set_input(arguments.template from<0>(0));
    // Cleared first, so that the status read after the kernel belongs to this slice.
    state.set_status(0);
    const Range mine = block_split(n, team.size, team.rank);
    if (!mine.empty())
      arguments.call_from(mine.first, [&](A... slice) { kernel(static_cast<int32_t>(mine.count), slice...); });
    // The fault of the highest rank wins, whatever the order of finishing: if ranks 1 and 3 fail,
    // 3 stays. A failed exchange reloads seen, and the loop ends once a higher rank is stored.
    if (const Fault own{team.rank, state.get_status()}; own.status)
      for (Fault seen = last; seen.thread < own.thread && !last.compare_exchange_weak(seen, own);) {
      }
  });
  state.set_input(nullptr);
  // If no slice failed, this is the initial 0.
  state.set_status(last.load().status);
}

}  // namespace
}  // namespace ozr

extern "C" {

int32_t ozr_zpk_serv_openmp_get_num_procs() { return ozr::platform::available_processors(); }

int32_t ozr_zpk_serv_GetMinN(int32_t* count, int32_t n, float w) {
  // Worked out on the first call and kept for the process.
  static const float coefficient = ozr::thread_coefficient();
  const float busy = w * static_cast<float>(n) * coefficient;
  // The count is only ever lowered, and never below 1. With the coefficient 0.0000418, a million
  // elements of cost 1 give 41, so a count of 64 drops to 41 and one of 8 stays. Values from 2^31
  // up don't fit the cast and leave the count alone.
  if (busy < 2147483648.0f) *count = std::min(*count, std::max(1, static_cast<int32_t>(busy)));
  return *count;
}

void ozr_zpk_serv_LoadFunctions(void* module, void** get_callback, void** set_callback, void** get_mode,
                                void** set_mode, void** set_input, void** get_status, void** set_status) {
  struct Entry {
    void** slot;
    const char* symbol;
    const char* short_name;
  };
  const Entry entries[] = {
      {get_callback, "ozr_zpk_kernel_GetErrorCallBack", "_zpkGetErrorCallBack"},
      {set_callback, "ozr_zpk_kernel_SetErrorCallBack", "_zpkSetErrorCallBack"},
      {get_mode, "ozr_zpk_kernel_GetMode", "_zpkGetMode"},
      {set_mode, "ozr_zpk_kernel_SetMode", "_zpkSetMode"},
      {set_input, "ozr_zpk_kernel_SetInterfInputVectorPointer", "_zpkSetInterfInputVectorPointer"},
      {get_status, "ozr_zpk_kernel_GetErrStatus", "_zpkGetErrStatus"},
      {set_status, "ozr_zpk_kernel_SetErrStatus", "_zpkSetErrStatus"},
  };
  if (!module) {
    ozr_serv_print(1, 758, 0);
    ozr_serv_exit(2);
  }
  // All slots are filled before any is checked. The first one left null is then reported under its
  // short name.
  for (const Entry& entry : entries) *entry.slot = ozr::platform::module_symbol(module, entry.symbol);
  for (const Entry& entry : entries) {
    if (*entry.slot) continue;
    ozr_serv_print(1, 759, 1, entry.short_name);
    ozr_serv_exit(2);
  }
}

// Each wrapper takes the kernel, then the kernel's own arguments in their order with the length
// first, then the cost per element and the module.
#define EXPORT(name, ...)                                                                                  \
  OZR_API void ozr_zpk_serv_threader_##name(void (*kernel)(__VA_ARGS__), OZR_PARAMS(__VA_ARGS__), float w, \
                                            void* module) {                                                \
    ozr::vector_loop(kernel, w, module, OZR_NAMES(__VA_ARGS__));                                           \
  }
OZR_ZPK_THREADERS(EXPORT)

}  // extern "C"
