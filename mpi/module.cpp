// The few operations of MPI that the cluster code needs, behind a table. It never starts or ends MPI.
#define OMPI_SKIP_MPICXX
#define MPICH_SKIP_MPICXX
#include <mpi.h>

#include <cstdlib>

#include "core/cluster/mpi_module.h"

namespace {

using namespace ozr::cluster;

MPI_Datatype of(Type type) {
  switch (type) {
    case Type::int32: return MPI_INT32_T;
    case Type::int64: return MPI_INT64_T;
    case Type::real4: return MPI_FLOAT;
    case Type::real8: return MPI_DOUBLE;
    case Type::complex8: return MPI_C_FLOAT_COMPLEX;
    default: return MPI_C_DOUBLE_COMPLEX;
  }
}
MPI_Op of(Reduction how) { return how == Reduction::sum ? MPI_SUM : how == Reduction::least ? MPI_MIN : MPI_MAX; }
MPI_Comm of(int32_t comm) { return MPI_Comm_f2c(comm); }
// With MPI_PROC_NULL that half of an exchange completes at once and leaves its buffer alone.
int peer(int32_t rank) { return rank == nobody ? MPI_PROC_NULL : rank; }

// Stays set through later successes until take_failure reads and clears it, so one query covers a
// whole series of this thread's calls.
thread_local bool failed = false;
void note(int code) { failed |= code != MPI_SUCCESS; }
bool take_failure() {
  // MPI takes copies of what it sums, and may crash or hang without room for them. So that is asked for beforehand.
  void* volatile const room = std::malloc(size_t{4} << 20);
  const bool was = failed || !room;
  std::free(room);
  failed = false;
  return was;
}

// Handles may be converted only while MPI runs, so that is tested first; the two questions about
// it are allowed at any time.
bool usable(int32_t comm) {
  int started = 0, ended = 0;
  MPI_Initialized(&started);
  MPI_Finalized(&ended);
  return started && !ended && of(comm) != MPI_Comm{} && of(comm) != MPI_COMM_NULL;
}

template <int (*question)(MPI_Comm, int*)>
int32_t ask(int32_t comm) {
  int answer = 0;
  question(of(comm), &answer);
  return answer;
}

int32_t split(int32_t comm, int32_t colour, int32_t key) {
  MPI_Comm part = MPI_COMM_NULL;
  note(MPI_Comm_split(of(comm), colour, key, &part));
  // The new communicator would otherwise keep its parent's handler, and one that aborts would end
  // the program before note sees a code.
  if (part != MPI_COMM_NULL) MPI_Comm_set_errhandler(part, MPI_ERRORS_RETURN);
  return MPI_Comm_c2f(part);
}

void release(int32_t comm) {
  if (!usable(comm)) return;  // a program may release its handles after it has ended MPI
  MPI_Comm part = of(comm);
  MPI_Comm_free(&part);
}

void barrier(int32_t comm) { note(MPI_Barrier(of(comm))); }

void broadcast(void* data, int32_t count, Type type, int32_t root, int32_t comm) {
  note(MPI_Bcast(data, count, of(type), root, of(comm)));
}

void reduce(const void* from, void* to, int32_t count, Type type, Reduction how, int32_t root, int32_t comm) {
  const bool receives = root == nobody || root == ask<MPI_Comm_rank>(comm);
  // MPI forbids the same buffer on both sides, and takes MPI_IN_PLACE for it only where a result
  // arrives: at every rank without a root, else at the root alone.
  if (receives && from == to) from = MPI_IN_PLACE;
  note(root == nobody ? MPI_Allreduce(from, to, count, of(type), of(how), of(comm))
                      : MPI_Reduce(from, receives ? to : nullptr, count, of(type), of(how), root, of(comm)));
}

void all_gather(const void* from, void* to, int32_t count, Type type, int32_t comm) {
  note(MPI_Allgather(from, count, of(type), to, count, of(type), of(comm)));
}

// Both buffers hold count elements per rank: with 4 ranks and count 3 that is 12, and elements 3
// to 5 of from go to rank 1.
void all_to_all(const void* from, void* to, int32_t count, Type type, int32_t comm) {
  note(MPI_Alltoall(from, count, of(type), to, count, of(type), of(comm)));
}

// Sending and receiving in one call keeps a ring of ranks from waiting for each other; room is
// only the upper limit of what may arrive.
void exchange(const void* from, int32_t sent, int32_t destination, void* to, int32_t room, int32_t source, Type type,
              int32_t tag, int32_t comm) {
  note(MPI_Sendrecv(from, sent, of(type), peer(destination), tag, to, room, of(type), peer(source), tag, of(comm),
                    MPI_STATUS_IGNORE));
}

}  // namespace

const MpiModule* ozr_mpi_module() {
  // Filled by position, so the order must be that of MpiModule's members.
  static constexpr MpiModule table = {
      usable,    take_failure, ask<MPI_Comm_rank>, ask<MPI_Comm_size>, split,   release, barrier,
      broadcast, reduce,       all_gather,         all_to_all,         exchange};
  return &table;
}
