// What a rank does on one level of a distributed factor, alone or with the other members of its node. The schedules
// only; the arithmetic is that of the solver's kernels. After a failure a rank skips the arithmetic but keeps to the
// messages, so that nobody waits for it.
#pragma once

#include "common/work.h"
#include "core/cluster/comm.h"
#include "core/cluster/distribution.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/kernels/solve.h"
#include "core/solver/progress.h"

namespace ozr::cluster {

// body(members), where members[level] are the ranks of this one's node on that level. Collective on `comm`.
template <class I, class T, class Body>
void with_level_comms(const Comm& comm, const Share<I, T>& share, Body body) {
  std::array<OwnedComm, most_levels> members;
  for (int level = 0; level < share.levels(); ++level)
    members[level] = comm.split(share.distribution.members(share.rank, level).first);
  body(members.data());
}

template <class I, class T>
class OZR_API LevelFactor {
 public:
  struct Task {
    solver::Method method;
    solver::Pivoting<T> pivoting;
    solver::UpdateLists<I> updates;
    const I* column_supernode;
    solver::FactorWork<T> work;
    solver::Progress* progress;  // or null
  };
  LevelFactor(const Share<I, T>& share, const Task& task) : share_(share), task_(task) {}

  [[nodiscard]] bool take_buffers();
  // The rank's panels hold the matrix, and lower levels are factored. With more than one member, first sums what each
  // owes the node onto the owners; then they factor in turn, and send each panel to the later ones.
  void factor(const Comm& members, int level);

  solver::PivotCounts counts;
  int64_t failed_block = -1;  // the first block column of the factor whose pivot was not positive
  bool stopped = false;

 private:
  using Values = typename Share<I, T>::Values;
  bool working() const { return failed_block < 0 && !stopped; }
  void take_updates(int64_t k, const solver::Panel<I, T>& target, int below_level);
  void give_updates(const solver::Panel<I, T>& source, const Values& targets);
  void factor_panel(const solver::Panel<I, T>& panel);
  void sum_updates(const Comm& members, int level);
  void factor_in_turn(const Comm& members, int level);

  const Share<I, T>& share_;
  const Task task_;
  WorkArray<T> l_buffer_, u_buffer_;
};

// On entry x holds the right sides in the rank's own columns, and zeros elsewhere. The forward sweep collects there
// what the rank owes to others; the backward sweep leaves the solution of all its nodes.
template <class I, class T>
class OZR_API LevelSolve {
 public:
  LevelSolve(const Share<I, T>& share, solver::Method method, solver::Op op, const solver::Columns<T>& x)
      : share_(share), sweep_{method, op}, x_(x) {}

  [[nodiscard]] bool take_buffers();
  void forward(const Comm& members, int level);
  // Also the interchanges between stages that don't run in one call.
  void diagonal(int level, solver::Stage stage);
  void backward(const Comm& members, int level);

 private:
  template <class Body>
  void for_own_panels(int level, bool ascending, Body body) const;
  Range places(const solver::Panel<I, T>& panel, int64_t first_panel, int64_t end_panel) const;
  Range run_of_member(int member, int level) const;
  int64_t pack(Range panels);
  void unpack(Range panels, bool add);

  const Share<I, T>& share_;
  solver::Sweep<T> sweep_;
  const solver::Columns<T> x_;
  WorkArray<T> work_, message_;
};

}  // namespace ozr::cluster
