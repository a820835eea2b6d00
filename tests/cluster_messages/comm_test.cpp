// The operations of a communicator, on real ranks and for one process, whole and in pieces; and their forms for C.
#include <numeric>

#include "core/cluster/wrappers.h"
#include "ozr/cluster_fft.h"
#include "ozr/solver.h"
#include "support/ranks.h"

namespace ozr::test {
namespace {

using cluster::Comm;
using Numbers = std::vector<int64_t>;

// Tries the operations of a communicator and the wrappers for C on real ranks, with numbers chosen
// so that each rank can work out what it must receive. The tests of the operations run the same
// body on several communicators, so the ranks must pass through them in the same order. Others
// provoke an MPI failure, give handles that are no communicator, and check that library traffic
// does not end in a receive of the program.
Numbers counting(int64_t count, int64_t first, int64_t step = 1) {
  Numbers numbers(count);
  for (int64_t i = 0; i < count; ++i) numbers[i] = first + i * step;
  return numbers;
}

template <class Body>
void for_each_comm(Body body) {
  // Ranks of even and odd number form two groups that run the body at the same time. The owner has
  // to outlive the Comm taken from it below.
  const cluster::OwnedComm half = world().split(world().rank() % 2);
  Comm in_pieces = world();
  in_pieces.longest_message = 2;
  for (const Comm& comm : {world(), in_pieces, Comm(half), Comm()}) body(comm, comm.rank(), comm.size());
}

TEST(Comm, SumsAndBroadcasts) {
  for_each_comm([](const Comm& comm, int rank, int size) {
    std::vector<cdouble> z(5, {1, 1.0 * rank});
    // Sums in place, with the last rank as root, and then hands the result back to the others.
    // Four ranks give 0+1+2+3 = 6 = 4*3/2 in the imaginary part.
    comm.reduce(z.data(), z.data(), 5, size - 1);
    comm.broadcast(z.data(), 5, size - 1);
    EXPECT_EQ(z, std::vector<cdouble>(5, {1.0 * size, size * (size - 1) / 2.0}));
    EXPECT_EQ(comm.all_reduce(1.5f * rank, cluster::Reduction::most), 1.5f * (size - 1));
    EXPECT_EQ(comm.agree(0), 0);
    // The upper half of the ranks brings different errors, and the one of the lowest of them must
    // win everywhere: 0, 0, -4, -5 gives -4 on four ranks.
    EXPECT_EQ(comm.agree(rank >= size / 2 ? -2 - rank : 0), -2 - size / 2);
  });
}

TEST(Comm, MovesPiecesBetweenRanks) {
  for_each_comm([](const Comm& comm, int rank, int size) {
    Numbers all(3 * size);
    comm.all_gather(counting(3, 3 * rank).data(), all.data(), 3);
    EXPECT_EQ(all, counting(3 * size, 0));
    Numbers swapped(3 * size);
    comm.all_to_all(all.data(), swapped.data(), 3);
    for (int k = 0; k < 3 * size; ++k) EXPECT_EQ(swapped[k], 3 * rank + k % 3);

    // Rank r has 2r numbers, rank 0 none.
    const Numbers counts = counting(size, 0, 2), whole = counting(size * (size - 1), 0);
    Numbers starts(size), mine(2 * rank), back(whole.size());
    // Four ranks have counts 0, 2, 4, 6 and so starts 0, 0, 2, 6, with 12 numbers in whole.
    std::exclusive_scan(counts.begin(), counts.end(), starts.begin(), 0);
    const int root = size - 1;
    // Counts are needed at the root alone, so the other ranks pass null.
    comm.scatter(whole.data(), rank == root ? counts.data() : nullptr, starts.data(), mine.data(), 2 * rank, root);
    EXPECT_EQ(mine, counting(2 * rank, starts[rank]));
    comm.gather(mine.data(), 2 * rank, back.data(), counts.data(), starts.data(), root);
    EXPECT_TRUE(rank != root || back == whole);
    back.assign(whole.size(), 0);
    // Each rank sends its same numbers, from place 0, to all ranks, so everyone ends with whole.
    comm.all_to_all(mine.data(), Numbers(size, 2 * rank).data(), Numbers(size).data(), back.data(), counts.data(),
                    starts.data());
    EXPECT_EQ(back, whole);
  });
}

TEST(Comm, TellsAllRanksThatMpiHasFailedOnOne) {
  const cluster::OwnedComm comm = world().duplicate();
  const int last = comm.size() - 1;
  if (comm.rank() == last) comm.send(&last, 1, last + 1, 1);  // there is no such rank
  // Every rank passes 0, yet all must learn of the failed send on the last one. It is told once:
  // the next call gives 0 again.
  EXPECT_EQ(comm.agree(0), OZR_SOLVER_NO_MEMORY);
  EXPECT_EQ(comm.agree(0), 0);
}

TEST(Comm, RefusesWhatIsNoCommunicator) {
  for (const int32_t handle : {int32_t{MPI_Comm_c2f(MPI_COMM_NULL)}, 12345}) EXPECT_FALSE(Comm::of_caller(&handle));
}

TEST(Wrappers, ReachTheSameRanksInAllForms) {
  const mpi_wrapper_table& table = *ozr_serv_get_mpi_wrappers();
  for (const int32_t* callers : {world_handle(), static_cast<const int32_t*>(nullptr)}) {
    int64_t reversed = 0;
    int32_t rank, size, error, own_rank;
    ozr_qbx_lp64_cquorbex_mpi_comm_rank(callers, &own_rank, &error);
    // One colour keeps the ranks together, and the negative key turns their order round: the last
    // of the caller's ranks becomes rank 0.
    table.comm_split(table.convert(callers), 0, -own_rank, &reversed);
    table.comm_rank(reversed, &rank);
    table.comm_size(reversed, &size);
    EXPECT_EQ(rank, size - 1 - own_rank);

    const std::vector<int32_t> ones(size, 1);
    std::vector<int32_t> starts(size);
    ozr_cqbx_cqbx_mpi_allgather(&rank, 1, cqbx_mpi_int32, starts.data(), 1, cqbx_mpi_int32, reversed);
    std::vector<double> gathered(size);
    double value = rank;
    table.gatherv(&value, 1, cqbx_mpi_real8, gathered.data(), ones.data(), starts.data(), cqbx_mpi_real8, 0, reversed);
    const int64_t one = 1, real8 = 4, last = size - 1;
    int64_t wide_error;
    // The root is the last rank in the caller's order, which is rank 0 of the reversed one and
    // therefore holds what was gathered. Its element i is i, so each rank gets its own number.
    ozr_qbx_cquorbex_mpi_scatterv(gathered.data(), ones.data(), starts.data(), &real8, &value, &one, &real8, &last,
                                  callers, &wide_error);
    EXPECT_EQ(value, own_rank);

    if (rank == 1) table.send(&value, 1, cqbx_mpi_real8, 0, 77, reversed);
    if (rank == 0 && size > 1) ozr_cqbx_cqbx_mpi_recv(&value, 1, cqbx_mpi_real8, 1, 77, reversed, nullptr);
    table.bcast(&value, 1, cqbx_mpi_real8, 0, reversed);
    EXPECT_EQ(value, std::max(size - 2, 0));
    table.comm_free(&reversed);
    EXPECT_EQ(reversed | error | wide_error, 0);
  }
}

// The program waits for any message, and must get none of the library's.
TEST(Wrappers, LeaveTheCallersMessagesAlone) {
  const int32_t size = world().size(), rank = world().rank(), int32 = 1, one = 1, root = 0;
  int32_t message = -1, error, value = rank + 10;
  MPI_Request request;
  MPI_Irecv(&message, 1, MPI_INT32_T, MPI_ANY_SOURCE, MPI_ANY_TAG, MPI_COMM_WORLD, &request);
  // After this the open receive stands on every rank before the library sends its first message.
  MPI_Barrier(MPI_COMM_WORLD);

  const std::vector<int32_t> ones(size, 1);
  std::vector<int32_t> places(size), all(size), swapped(size);
  std::iota(places.begin(), places.end(), 0);
  ozr_qbx_lp64_cquorbex_mpi_gatherv(&value, &one, &int32, all.data(), ones.data(), places.data(), &int32, &root,
                                    world_handle(), &error);
  ozr_qbx_lp64_cquorbex_mpi_scatterv(all.data(), ones.data(), places.data(), &int32, &value, &one, &int32, &root,
                                     world_handle(), &error);
  EXPECT_EQ(value, rank + 10);
  ozr_qbx_lp64_cquorbex_mpi_alltoallv(places.data(), ones.data(), places.data(), &int32, swapped.data(), ones.data(),
                                      places.data(), &int32, world_handle(), &error);
  EXPECT_EQ(swapped, std::vector<int32_t>(size, rank));
  cdouble x = 1;
  // Each rank holds one point of value 1. The transform of such a constant is size at frequency 0
  // and zero elsewhere.
  ozr_cfft_ztransform(size, &x, 1, world_handle());
  EXPECT_LT(std::abs(x - cdouble(rank == 0 ? size : 0)), 1e-14);

  MPI_Send(&rank, 1, MPI_INT32_T, (rank + 1) % size, 0, MPI_COMM_WORLD);
  MPI_Wait(&request, MPI_STATUS_IGNORE);
  // The receive takes a message from any source with any tag, so one of the library's would have
  // filled it earlier. On four ranks rank 0 must get 3.
  EXPECT_EQ(message, (rank + size - 1) % size);
}

}  // namespace
}  // namespace ozr::test

OZR_MAIN_ON_RANKS
