// The user's entry of the cluster solver. Whatever one rank finds wrong, all must know before any goes on.
#include <array>

#include "core/cluster/handle.h"
#include "core/solver/threaded.h"
#include "ozr/cluster.h"

namespace ozr::cluster {
namespace {

using solver::Call;

// Each word is reduced to its largest and its smallest value over the ranks, and they agree just
// where the two are equal. With nrhs 1 on one rank and 2 on another, `most` holds 2 and `least` 1,
// so every rank returns false. Collective.
template <class I>
bool alike_on_all_ranks(const Comm& comm, const Call<I>& call, int64_t phase) {
  constexpr int of_analysis[] = {OZR_SOLVER_MATCHING,        OZR_SOLVER_PIVOTING,         OZR_SOLVER_SINGLE,
                                 OZR_SOLVER_PARTIAL,         OZR_SOLVER_ZERO_BASED,       OZR_SOLVER_SCHUR,
                                 OZR_SOLVER_BLOCKS,          OZR_SOLVER_REFACTOR_CHANGES, OZR_CLUSTER_FORM,
                                 OZR_SOLVER_INVERTED_BLOCKS, OZR_SOLVER_ENGINE,           OZR_SOLVER_MEMORY_MIB,
                                 OZR_SOLVER_ORDER,           OZR_SOLVER_EXPORT,           OZR_SOLVER_OUT_OF_CORE};
  constexpr int of_solve[] = {OZR_SOLVER_IN_PLACE, OZR_SOLVER_REFINEMENT, OZR_SOLVER_OPERATOR, OZR_SOLVER_ITERATE};
  std::array<int64_t, 32> least = {phase, sizeof(I), call.maxfct, call.mnum, call.type, call.n, call.nrhs}, most;
  int64_t* next = &least[7];
  // Entries of a phase that the call doesn't run count as 0, so ranks may differ in them.
  for (const int entry : of_analysis) *next++ = call.analyses ? call.params[entry] : 0;
  for (const int entry : of_solve) *next++ = call.solves ? call.params[entry] : 0;
  // This must come first, as the next reduction overwrites its own input.
  comm.all_reduce(least.data(), most.data(), most.size(), Reduction::most);
  comm.all_reduce(least.data(), least.data(), least.size(), Reduction::least);
  return least == most;
}

template <class I>
int analyse(const Comm& comm, const Call<I>& call) {
  solver::release(call.handle);
  OwnedComm own = comm.duplicate();
  auto made = solver::with_element(call, [&]<class T>(T) { return make_handle<I, T>(own); });
  // A rank that did get a handle drops it here if another got none.
  if (!comm.agree_on_success(made != nullptr)) return OZR_SOLVER_NO_MEMORY;
  return solver::analyse_and_keep(std::move(made), call);
}

// Once there is a communicator, each return must be taken by all ranks or by none, or the others
// would wait in a collective call. So the conditions rest on agreed values.
template <class I>
int run(const solver::EntryArguments<I>& arguments, const int32_t* callers) {
  const std::optional<Comm> comm = Comm::of_caller(callers);
  Call<I> call;
  const int bad = call.read(arguments);
  if (!comm && !bad && call.releases) {  // MPI may have ended
    solver::release(call.handle);
    return OZR_SOLVER_SUCCESS;
  }
  if (!comm) return OZR_CLUSTER_NO_MPI;
  const int error = comm->agree(bad);
  // `error` is the same on all ranks, so either all of them enter the comparison or none does.
  if (error == OZR_SOLVER_BAD_INPUT || !alike_on_all_ranks(*comm, call, *arguments.phase)) {
    if (comm->root())
      call.refuse(bad     ? call.fault
                  : error ? "an argument of another rank is wrong"
                          : "the ranks differ in phase, maxfct, mnum, type, n, nrhs or params");
    return OZR_SOLVER_BAD_INPUT;
  }
  if (error && !call.releases) return error;  // no memory, which a release gives back
  if (call.releases) solver::release(call.handle);
  if (call.analyses)
    if (const int error = analyse(*comm, call)) return error;
  if (!call.factors && !call.solves) return OZR_SOLVER_SUCCESS;

  // The casts give null for no handle, for integers of another width and for a handle of one
  // machine, so `fits` is false for all three.
  auto* const held = dynamic_cast<solver::Handle<I>*>(static_cast<solver::HandleBase*>(call.handle[0]));
  const auto* const on_ranks = dynamic_cast<OnRanks*>(held);
  const bool fits = on_ranks && on_ranks->comm.size() == comm->size() && on_ranks->comm.rank() == comm->rank();
  const int unfit = comm->agree(!call.handle[0] ? OZR_SOLVER_NOT_READY : fits ? 0 : OZR_SOLVER_BAD_INPUT);
  if (unfit == OZR_SOLVER_BAD_INPUT && comm->root())
    call.refuse("the analysis had other ranks, or integers of another width");
  if (unfit) return unfit;
  const int result = held->factor_and_solve(call);
  return comm->root() ? call.explain(result) : result;
}

}  // namespace
}  // namespace ozr::cluster

#define EXPORT(infix, I)                                                                               \
  void ozr_qbx_##infix##cquorbex(OZR_BUT_FIRST(_ OZR_QBX_ENTRY(OZR_NEXT_PARAMETER, I)), I* error,      \
                                 const int32_t* comm) {                                                \
    const int result = ozr::cluster::run<I>({OZR_BUT_FIRST(_ OZR_QBX_ENTRY(OZR_NEXT_NAME, I))}, comm); \
    if (error) *error = result;                                                                        \
  }
OZR_FOR_SOLVER_INDICES(EXPORT)
