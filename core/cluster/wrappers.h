// Message passing for drivers written in C, in three forms. Our own code uses Comm, on which all three stand.
// Arguments are in MPI's order, and every reduction is a sum.
#pragma once

#include <cstdint>

#include "ozr/types.h"

// Compiled callers pass these values, so they have to stay as they are. The enumeration is
// unscoped and based on int64_t, so a code converts by itself to the int64_t type parameters
// below.
enum cqbx_mpi_datatype_code : int64_t {
  cqbx_mpi_complex8 = 100000005,
  cqbx_mpi_real8 = 100000006,
  cqbx_mpi_complex16 = 100000008,
  cqbx_mpi_real4 = 100000013,
  cqbx_mpi_int32 = 100000014,
  cqbx_mpi_int64 = 100000016
};
// Callers pass it to allreduce and reduce for the sake of MPI's argument order. The argument lists
// below drop op, so the value has no influence on the result.
enum cqbx_mpi_op_code : int64_t { cqbx_mpi_sum = 100000024 };

// clang-format off
// By value, with counts of type N, the codes above, and the number of a communicator. X(name, parameters, arguments)
#define OZR_MPI_BY_VALUE(X, N) \
  X(allgather, (const void* from, N count, int64_t type, void* to, N to_count, int64_t to_type, int64_t comm), \
    (from, count, type, to, comm)) \
  X(allreduce, (const void* from, void* to, N count, int64_t type, int64_t op, int64_t comm), \
    (from, to, count, type, comm)) \
  X(bcast, (void* data, N count, int64_t type, int32_t root, int64_t comm), (data, count, type, root, comm)) \
  X(gatherv, (const void* from, N count, int64_t type, void* to, const N* counts, const N* starts, int64_t to_type, \
              int32_t root, int64_t comm), (from, count, type, to, counts, starts, root, comm)) \
  X(recv, (void* data, N count, int64_t type, int32_t source, int32_t tag, int64_t comm, void* status), \
    (data, count, type, source, tag, comm)) \
  X(reduce, (const void* from, void* to, N count, int64_t type, int64_t op, int32_t root, int64_t comm), \
    (from, to, count, type, root, comm)) \
  X(scatterv, (const void* from, const N* counts, const N* starts, int64_t from_type, void* to, N count, int64_t type, \
               int32_t root, int64_t comm), (from, counts, starts, to, count, type, root, comm)) \
  X(send, (const void* data, N count, int64_t type, int32_t destination, int32_t tag, int64_t comm), \
    (data, count, type, destination, tag, comm))

// By address, with integers of type I, the codes of cluster::Type, and the user's communicator. X(infix, name, parameters)
#define OZR_MPI_BY_ADDRESS(X, b, I) \
  X(b, comm_size, (const int32_t* comm, I* size, I* error)) \
  X(b, comm_rank, (const int32_t* comm, I* rank, I* error)) \
  X(b, barrier, (const int32_t* comm, I* error)) \
  X(b, bcast, (void* data, const I* count, const I* type, const I* root, const int32_t* comm, I* error)) \
  X(b, reduce, (const void* from, void* to, const I* count, const I* type, const I* op, const I* root, \
                const int32_t* comm, I* error)) \
  X(b, gatherv, (const void* from, const I* count, const I* type, void* to, const int32_t* counts, \
                 const int32_t* starts, const I* to_type, const I* root, const int32_t* comm, I* error)) \
  X(b, scatterv, (const void* from, const int32_t* counts, const int32_t* starts, const I* from_type, void* to, \
                  const I* count, const I* type, const I* root, const int32_t* comm, I* error)) \
  X(b, alltoall, (const void* from, const I* count, const I* type, void* to, const I* to_count, const I* to_type, \
                  const int32_t* comm, I* error)) \
  X(b, alltoallv, (const void* from, const int32_t* counts, const int32_t* starts, const I* type, void* to, \
                   const int32_t* to_counts, const int32_t* to_starts, const I* to_type, const int32_t* comm, I* error))

namespace ozr::cluster::narrow {
// Makes a function pointer type out of each parameter list; the third macro argument isn't needed
// for that. The types have a namespace of their own because the table's members bear the same
// names.
#define OZR_NAME_TYPE(name, parameters, arguments) using name = void(*) parameters;
// Expanded with int32_t, so these signatures match the narrow functions whose addresses go into
// the table.
OZR_MPI_BY_VALUE(OZR_NAME_TYPE, int32_t)
#undef OZR_NAME_TYPE
}  // namespace ozr::cluster::narrow

// The operations by value with 32-bit counts, each in its slot.
struct mpi_wrapper_table {
  // Callers find an operation by its position, so members can't be moved, added or removed without
  // a filler of the right length. The fillers are null, and the initializer in wrappers.cpp can
  // leave them out.
  void* slot_0{};            ozr::cluster::narrow::allgather allgather;
  void* slot_2{};            ozr::cluster::narrow::allreduce allreduce;
  // Slots 4 to 6 are three pointers, which puts comm_barrier into slot 7 and bcast into slot 8.
  void* slots_4_to_6[3]{};   void (*comm_barrier)(int64_t comm);
                             ozr::cluster::narrow::bcast bcast;
  // Takes the address of the number, since it sets the caller's copy to 0 as it releases the
  // communicator.
  void* slots_9_to_15[7]{};  void (*comm_free)(int64_t* comm);
  void* slots_17_18[2]{};    void (*comm_rank)(int64_t comm, int32_t* rank);
                             void (*comm_size)(int64_t comm, int32_t* size);
                             // The new communicator belongs to the caller, who releases it with
                             // comm_free.
                             void (*comm_split)(int64_t comm, int32_t colour, int32_t key, int64_t* part);
  void* slots_22_23[2]{};    ozr::cluster::narrow::gatherv gatherv;
  // Fourteen fillers from slot 25 on put recv into slot 39 and reduce into slot 40.
  void* slots_25_to_38[14]{}; ozr::cluster::narrow::recv recv;
                             ozr::cluster::narrow::reduce reduce;
  void* slot_41{};           ozr::cluster::narrow::scatterv scatterv;
                             ozr::cluster::narrow::send send;
  // Turns a user's communicator into the number that the other operations take, so a driver calls
  // it first.
  void* slots_44_to_61[18]{}; int64_t (*convert)(const int32_t* comm);  // 0 if it can't be used
};
// Two checkpoints, at bytes 192 and 496, catch a filler of the wrong length before either of them.
// Two members that change places keep both sums, so their order has to be checked by eye.
static_assert(offsetof(mpi_wrapper_table, gatherv) == 24 * 8 && offsetof(mpi_wrapper_table, convert) == 62 * 8);

extern "C" {
// The table is a constant with static storage: each call gives the same address, and the caller
// doesn't free it.
OZR_API const mpi_wrapper_table* ozr_serv_get_mpi_wrappers();
// The wide forms differ from those in the table by their 64-bit counts, and are reached by name
// instead of by slot.
#define OZR_DECLARE_BY_VALUE(name, parameters, arguments) OZR_API void ozr_cqbx_cqbx_mpi_##name parameters;
OZR_MPI_BY_VALUE(OZR_DECLARE_BY_VALUE, int64_t)
#undef OZR_DECLARE_BY_VALUE
#define OZR_DECLARE_BY_ADDRESS(b, name, parameters) OZR_API void ozr_qbx_##b##cquorbex_mpi_##name parameters;
OZR_MPI_BY_ADDRESS(OZR_DECLARE_BY_ADDRESS, , int64_t)
OZR_MPI_BY_ADDRESS(OZR_DECLARE_BY_ADDRESS, lp64_, int32_t)
#undef OZR_DECLARE_BY_ADDRESS
}
// clang-format on
