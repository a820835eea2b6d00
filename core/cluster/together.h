// Allocations that all ranks make together, so that none goes on into an exchange that another has left.
//   Together all(data);
//   all.take(starts, n + 1, 0), all.take(entries, count);
//   if (!all.agree()) return OZR_SOLVER_NO_MEMORY;
#pragma once

#include "core/cluster/comm.h"
#include "core/service/service.h"
#include "core/solver/data.h"

namespace ozr::cluster {

class Together {
 public:
  template <class I>
  explicit Together(solver::PatternData<I>& data)
      : comm(Comm::of_number(data.comm)), ledger(data), tells_(data.message_level != 0) {}

  template <class T, class... Value>
  void take(solver::Array<T>& array, int64_t count, Value... value) {
    note(array.take(ledger, count, static_cast<T>(value)...), count * sizeof(T));
  }
  // Of memory that was taken in another way.
  void note(bool taken, int64_t bytes) {
    if (!taken && refused_ < 0) refused_ = bytes;
  }

  // True if every rank got all that it asked for. With messages on, rank 0 names those that didn't.
  [[nodiscard]] bool agree() const {
    if (comm.agree_on_success(refused_ < 0)) return true;
    constexpr double gb = 1 << 30;
    for (int rank = 0; rank < comm.size(); ++rank) {
      int64_t bytes[2] = {refused_, ledger.mem_allocated};
      comm.broadcast(bytes, 2, rank);
      if (bytes[0] >= 0 && comm.root() && tells_)
        ozr_serv_printf_s("RANK #%3d failed to allocate %4.4f Gb (%lld). Memory already allocated %4.4f Gb\n", rank,
                          bytes[0] / gb, static_cast<long long>(bytes[0]), bytes[1] / gb);
    }
    return false;
  }

  const Comm comm;
  solver::Ledger& ledger;

 private:
  bool tells_;
  int64_t refused_ = -1;
};

}  // namespace ozr::cluster
