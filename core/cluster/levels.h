// What a rank does on one level of a distributed factor, alone or with the other members of its node. The schedules
// only; the arithmetic is that of the solver's kernels. After a failure a rank skips the arithmetic but keeps to the
// messages, so that nobody waits for it.
#pragma once

#include <optional>

#include "common/callback.h"
#include "core/cluster/comm.h"
#include "core/cluster/share_file.h"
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
    solver::Progress* progress;       // or null
    int64_t first_schur = INT64_MAX;  // the panels from here on are a Schur complement
    // Out of core only. The panels are then loaded from the matrix when their turn comes.
    const ShareFile<I, T>* file = nullptr;
    solver::ValueMap<I> map{};
    const T* matrix = nullptr;
  };
  LevelFactor(const Share<I, T>& share, const Task& task) : share_(share), task_(task) {}

  [[nodiscard]] bool take_buffers();
  // The rank's panels hold the matrix, and lower levels are factored. With more than one member, first sums what each
  // owes the node onto the owners; then they factor in turn, and send each panel to the later ones. The Schur
  // complement takes all updates, but is not factored.
  void factor(const Comm& members, int level) { run(Pass::eliminate, members, level); }
  // Afterwards, on the level that has it.
  void factor_schur(const Comm& members, int level) { run(Pass::schur, members, level); }

  solver::PivotCounts counts;
  int64_t failed_block = -1;  // the first block column of the factor whose pivot was not positive
  bool stopped = false, file_failed = false;

 private:
  using Values = typename Share<I, T>::Values;
  enum class Pass { eliminate, schur };
  // The panels that this pass factors, and whose updates it applies.
  Range active() const {
    const int64_t first = task_.first_schur;
    return pass_ == Pass::eliminate ? Range{0, first} : Range{first, share_.view().supernode_count - first};
  }
  bool working() const { return failed_block < 0 && !stopped && !file_failed; }
  void run(Pass pass, const Comm& members, int level);
  void factor_run(const Comm& members, int level, const Values& own);
  // holder(source) gives the run that holds it, or nothing if it is not to be taken now.
  using Holder = Callback<std::optional<Values>(int64_t source)>;
  void take_updates(int64_t k, const solver::Panel<I, T>& target, Holder holder);
  void take_earlier_updates(const Values& targets, int64_t end);
  void take_stored_updates(const Values& targets, int64_t end);
  void give_updates(const solver::Panel<I, T>& source, const Values& targets);
  void factor_panel(const solver::Panel<I, T>& panel);
  void sum_updates(const Comm& members, int level, const Values& own);
  void factor_in_turn(const Comm& members, int level, const Values& own);

  const Share<I, T>& share_;
  const Task task_;
  Pass pass_ = Pass::eliminate;
  PanelBuffer<I, T> message_, chunk_, sources_;
  WorkArray<int64_t> source_place_;  // of each panel among `sources_`, or negative
};

// A rank keeps the right sides in its own columns. The forward sweep collects in the others what it owes to other
// ranks; the backward sweep leaves the solution of all its nodes.
template <class I, class T>
class OZR_API LevelSolve {
 public:
  // The panels that each stage takes; the longest run holds the others.
  struct Stages {
    Range forward, diagonal, backward;
  };
  LevelSolve(const Share<I, T>& share, solver::Method method, solver::Op op, const solver::Columns<T>& x,
             const ShareFile<I, T>* file = nullptr)
      : share_(share), sweep_{method, op}, x_(x), file_(file) {}

  // Up the levels and down again, from the whole right sides on every rank to the whole result on rank 0. Collective;
  // gives all the same ozr_solver_error.
  int solve(const Comm& comm, const Stages& stages);

 private:
  bool take_buffers();
  void forward(const Neighbours& members, int level);
  void diagonal(int level, const Stages& stages);
  void backward(const Neighbours& members, int level);
  void for_own_panels(int level, bool ascending, Callback<void(const solver::Panel<I, T>&)> body);
  Range places(const solver::Panel<I, T>& panel, int64_t first_panel, int64_t end_panel) const;
  Range run_of_member(int member, int level) const;
  int64_t pack(Range panels);
  void unpack(Range panels, bool add);

  const Share<I, T>& share_;
  solver::Sweep<T> sweep_;
  const solver::Columns<T> x_;
  const ShareFile<I, T>* const file_;
  Range active_;
  WorkArray<T> work_, message_;
  PanelBuffer<I, T> chunk_;
  Range in_chunk_;
  bool file_failed_ = false;
};

}  // namespace ozr::cluster
