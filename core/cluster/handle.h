// What a handle of the cluster solver holds.
#pragma once

#include "core/cluster/comm.h"
#include "core/solver/call.h"

namespace ozr::cluster {

// Its calls are collective, and their errors agreed. Takes the communicator, unless it is null for want of memory.
template <class I, class T>
std::unique_ptr<solver::Handle<I>> make_handle(OwnedComm& comm);

// Tells it from a handle of one machine.
struct OnRanks {
  OwnedComm comm;
};

}  // namespace ozr::cluster
