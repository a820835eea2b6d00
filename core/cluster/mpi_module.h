// The contract with libozr_mpi.so, the only code that knows MPI. It is loaded at the first call with a communicator.
#pragma once

#include <cstdint>

namespace ozr::cluster {

enum class Type : int32_t { int32 = 1, int64, real4, real8, complex8, complex16 };
enum class Reduction : int32_t { sum, least, most };

inline constexpr int32_t nobody = -1;  // as the peer of an exchange

// Communicators are Fortran handles. Equal buffers of a reduction mean in place.
struct MpiModule {
  bool (*usable)(int32_t comm);  // MPI is running, and this is a communicator
  // Whether an operation of this thread has failed since the last question, or the next one will, for lack of memory.
  bool (*take_failure)();
  int32_t (*rank)(int32_t comm);
  int32_t (*size)(int32_t comm);
  // The new communicator returns errors, whatever the program has chosen for its own.
  int32_t (*split)(int32_t comm, int32_t colour, int32_t key);
  void (*free)(int32_t comm);
  void (*barrier)(int32_t comm);
  void (*broadcast)(void* data, int32_t count, Type type, int32_t root, int32_t comm);
  // With `nobody` as the root all ranks get the result.
  void (*reduce)(const void* from, void* to, int32_t count, Type type, Reduction how, int32_t root, int32_t comm);
  void (*all_gather)(const void* from, void* to, int32_t count, Type type, int32_t comm);
  void (*all_to_all)(const void* from, void* to, int32_t count, Type type, int32_t comm);
  void (*exchange)(const void* from, int32_t sent, int32_t destination, void* to, int32_t room, int32_t source,
                   Type type, int32_t tag, int32_t comm);
};

}  // namespace ozr::cluster

extern "C" __attribute__((visibility("default"))) const ozr::cluster::MpiModule* ozr_mpi_module();
