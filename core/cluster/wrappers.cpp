// The three forms of message passing for C, each a line on top of Comm. Those collectives that Comm makes of single
// messages take a duplicate, since the caller may wait for any message on his communicator.
#include "core/cluster/wrappers.h"

#include "core/cluster/comm.h"

namespace ozr::cluster {
namespace {

namespace by_value {

// Translates the codes of the C interface into the types of Comm. A code without a case of its
// own, cqbx_mpi_int64 among them, is taken as 64-bit integers, so a new type needs a case here.
// Receive buffers come through here too, although the address is const.
Buffer of(const void* data, int64_t code) {
  switch (code) {
    case cqbx_mpi_complex8: return {data, Type::complex8};
    case cqbx_mpi_real8: return {data, Type::real8};
    case cqbx_mpi_complex16: return {data, Type::complex16};
    case cqbx_mpi_real4: return {data, Type::real4};
    case cqbx_mpi_int32: return {data, Type::int32};
    default: return {data, Type::int64};
  }
}
Comm on(int64_t comm) { return Comm::of_number(comm); }

// Both sides use the sender's count and type, since the arguments in OZR_MPI_BY_VALUE leave out
// to_count and to_type. With a count of 3 on four ranks, `to` needs room for 12 elements. The
// duplicate is a temporary that lives to the end of the statement, so it outlasts the call.
void allgather(const void* from, int64_t count, int64_t type, void* to, int64_t comm) {
  on(comm).duplicate().all_gather(of(from, type), of(to, type), count);
}
void allreduce(const void* from, void* to, int64_t count, int64_t type, int64_t comm) {
  on(comm).all_reduce(of(from, type), of(to, type), count);
}
void bcast(void* data, int64_t count, int64_t type, int root, int64_t comm) {
  on(comm).broadcast(of(data, type), count, root);
}
// PerRank has to accept both widths: the narrow forms hand on int32_t pointers, the wide ones
// int64_t pointers.
void gatherv(const void* from, int64_t count, int64_t type, void* to, PerRank counts, PerRank starts, int root,
             int64_t comm) {
  on(comm).duplicate().gather(of(from, type), count, of(to, type), counts, starts, root);
}
void recv(void* data, int64_t count, int64_t type, int source, int tag, int64_t comm) {
  on(comm).receive(of(data, type), count, source, tag);
}
void reduce(const void* from, void* to, int64_t count, int64_t type, int root, int64_t comm) {
  on(comm).reduce(of(from, type), of(to, type), count, root);
}
void scatterv(const void* from, PerRank counts, PerRank starts, void* to, int64_t count, int64_t type, int root,
              int64_t comm) {
  on(comm).duplicate().scatter(of(from, type), counts, starts, of(to, type), count, root);
}
void send(const void* data, int64_t count, int64_t type, int destination, int tag, int64_t comm) {
  on(comm).send(of(data, type), count, destination, tag);
}

// The table stores the addresses of these functions, so their counts must really have 32 bits. The
// call widens a count by the usual conversion and finds the function of the same name in this
// namespace.
#define NARROW(name, parameters, arguments) \
  void narrow_##name parameters { name arguments; }
OZR_MPI_BY_VALUE(NARROW, int32_t)

constexpr mpi_wrapper_table table = {
    .allgather = narrow_allgather,
    .allreduce = narrow_allreduce,
    .comm_barrier = [](int64_t comm) { on(comm).barrier(); },
    .bcast = narrow_bcast,
    .comm_free = [](int64_t* comm) { OwnedComm(on(std::exchange(*comm, 0))); },
    .comm_rank = [](int64_t comm, int32_t* rank) { *rank = on(comm).rank(); },
    .comm_size = [](int64_t comm, int32_t* size) { *size = on(comm).size(); },
    .comm_split = [](int64_t comm, int32_t colour, int32_t key,
                     int64_t* part) { *part = on(comm).split(colour, key).give_up().number(); },
    .gatherv = narrow_gatherv,
    .recv = narrow_recv,
    .reduce = narrow_reduce,
    .scatterv = narrow_scatterv,
    .send = narrow_send,
    .convert =
        [](const int32_t* comm) {
          // An unusable communicator becomes 0, the same number that comm_free leaves in its
          // argument.
          const std::optional<Comm> found = Comm::of_caller(comm);
          return found ? found->number() : 0;
        }};

}  // namespace by_value

// The type comes as the number of a cluster::Type, so a cast is enough; the switch in by_value is
// for the other set of codes.
template <class I>
Buffer of(const void* data, const I* type) {
  return {data, static_cast<Type>(*type)};
}

// The error is 1 if the communicator can't be used. The operation is then skipped, and outputs
// such as size keep what they held. Otherwise it is 0, set before the operation runs.
template <class I, class Operation>
void with(const int32_t* comm, I* error, Operation operation) {
  const std::optional<Comm> found = Comm::of_caller(comm);
  *error = !found;
  if (found) operation(*found);
}

}  // namespace
}  // namespace ozr::cluster

using namespace ozr::cluster;

const mpi_wrapper_table* ozr_serv_get_mpi_wrappers() { return &by_value::table; }

// These definitions get their C linkage from the declarations in the header, so a change of the
// parameters has to go through the shared list.
#define WIDE(name, parameters, arguments) \
  void ozr_cqbx_cqbx_mpi_##name parameters { by_value::name arguments; }
OZR_MPI_BY_VALUE(WIDE, int64_t)

// clang-format off
#define DO_comm_size *size = c.size()
#define DO_comm_rank *rank = c.rank()
#define DO_barrier c.barrier()
#define DO_bcast c.broadcast(of(data, type), *count, *root)
#define DO_reduce c.reduce(of(from, type), of(to, type), *count, *root)
#define DO_gatherv c.duplicate().gather(of(from, type), *count, of(to, type), counts, starts, *root)
#define DO_scatterv c.duplicate().scatter(of(from, type), counts, starts, of(to, type), *count, *root)
#define DO_alltoall c.duplicate().all_to_all(of(from, type), of(to, type), *count)
#define DO_alltoallv c.duplicate().all_to_all(of(from, type), counts, starts, of(to, type), to_counts, to_starts)
#define BY_ADDRESS(b, name, parameters) \
  void ozr_qbx_##b##cquorbex_mpi_##name parameters { with(comm, error, [&](const Comm& c) { DO_##name; }); }
OZR_MPI_BY_ADDRESS(BY_ADDRESS, , int64_t)
OZR_MPI_BY_ADDRESS(BY_ADDRESS, lp64_, int32_t)
// clang-format on
