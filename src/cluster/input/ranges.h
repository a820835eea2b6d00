// What the drivers for distributed input read of params, and how they hand arrays to their caller.
#pragma once

#include <memory>

#include "common/memory.h"
#include "common/splits.h"
#include "core/cluster/comm.h"
#include "core/cluster/threaded/input.h"
#include "core/solver/method.h"

namespace ozr::cluster {

using threaded::own_rows;

template <class I>
int64_t block_size(const I* params) {
  return std::max<I>(params[OZR_SOLVER_BLOCKS], 1);
}

// The reals in a value of this type of matrix.
inline int64_t reals_of_type(int64_t type) { return type == 3 || solver::is_complex_type(type) ? 2 : 1; }

struct FreeResult {
  void operator()(void* block) const { ozr_serv_free(block); }
};
template <class T>
using Result = std::unique_ptr<T[], FreeResult>;
template <class T>
Result<T> take_result(int64_t count) {
  return Result<T>(static_cast<T*>(ozr_serv_malloc(count * sizeof(T), 128)));
}

}  // namespace ozr::cluster
