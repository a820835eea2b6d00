// Factorization and solves on one level of a distributed factor.
#include "core/cluster/levels.h"

#include "common/road.h"
#include "core/solver/threaded.h"

namespace ozr::cluster {
namespace {

using solver::Panel;
// Factors and solves, level by level, a matrix whose panels are spread over ranks. A rank alone on
// a node lets each panel pull its updates just before it is factored; on a shared node the members
// first sum what lower levels owe, then factor in turn and push each finished panel into their own
// later ones. The solve climbs the levels forward, does the diagonals without messages and comes
// down backward. message_ is reused for each piece, panel or set of rows, so its content must be
// used before the next one.
constexpr int forward_tag = 62, backward_tag = 63;

// The largest size(run) over the runs of all members of the rank's shared nodes.
template <class I, class T, class Size>
int64_t largest_shared(const Share<I, T>& share, Size size) {
  int64_t largest = 0;
  for (int level = 0; level < share.levels(); ++level) {
    const Range members = share.distribution.members(share.rank, level);
    for (int64_t r = members.first; members.count > 1 && r < members.end(); ++r)
      largest = std::max(largest, size(share.distribution.run(r, level)));
  }
  return largest;
}

// The first place of the list, from `from` on, with this block or a later one.
template <class I>
int64_t place_of(const solver::RowList<I>& list, int64_t from, int64_t block) {
  // The entries are one-based and ascending, hence the search for block + 1. With entries 3, 5, 9,
  // block 4 gives place 1 and block 5 gives place 2; past the last entry the result is list.count.
  return std::lower_bound(list.entries + from, list.entries + list.count, block + 1) - list.entries;
}

// Sums travel in pieces of whole panels, so that no rank needs room for the run of another.
constexpr int64_t piece_bytes = 16 << 20;

// States of source_place_: not needed, and needed but not yet read. Values from 0 on are offsets
// in sources_, so in_batch tests only the sign.
constexpr int64_t absent = -1, wanted = -2;

}  // namespace

template <class I, class T>
bool LevelFactor<I, T>::take_buffers() {
  // Pieces are cut at whole panels, so one panel can exceed piece_bytes and then sets the size.
  // With 8-byte values a piece has 2,097,152 of them; a run of 5,000,000 whose largest panel has
  // 3,000,000 needs 3,000,000.
  const int64_t size = largest_shared(share_, [&](Range run) {
    int64_t largest = std::min<int64_t>(share_.l_size(run), piece_bytes / sizeof(T));
    for (int64_t k = run.first; k < run.end(); ++k) largest = std::max(largest, share_.l_size({k, 1}));
    return largest;
  });
  const bool has_u = task_.method.has_u();
  if (!message_.take(size, has_u)) return false;
  if (!task_.file) return true;
  // Earlier panels are read once for each chunk, so the chunk gets most of the memory. A shared run is one chunk.
  int64_t chunk = task_.file->capacity(0.75);
  // The members of a shared node must meet in factor_run equally often, so their whole run has to
  // fit in one chunk.
  for (int level = 0; level < share_.levels(); ++level)
    if (share_.distribution.members(share_.rank, level).count > 1)
      chunk = std::max(chunk, share_.l_size(share_.run(level)));
  source_place_ = WorkArray<int64_t>(share_.view().supernode_count);
  if (source_place_) std::fill_n(source_place_.data(), share_.view().supernode_count, absent);
  return source_place_ && chunk_.take(chunk, has_u) && sources_.take(task_.file->capacity(0.25), has_u);
}

template <class I, class T>
void LevelFactor<I, T>::run(Pass pass, const Comm& members, int level) {
  pass_ = pass;
  if (!task_.file) return factor_run(members, level, share_.own(level));
  Range rest = share_.run(level);
  // A lone rank skips the panels before first_schur. A shared run stays whole: if it were cut to
  // nothing, its owner would leave factor_in_turn at once and the count of owners would no longer
  // match the ranks.
  if (pass == Pass::schur && members.size() == 1) rest = overlap(rest, active());
  // The body runs once even for an empty run, as a member without panels must still join the
  // reductions and splits.
  do {
    OZR_ROAD("cluster.factor.chunk");
    const Values own = chunk_.holding(share_.chunk(rest, chunk_.capacity));
    rest = {own.panels.end(), rest.count - own.panels.count};
    if (pass == Pass::schur) file_failed |= !task_.file->read(own);
    for (int64_t k = own.panels.first; k < own.panels.end() && pass == Pass::eliminate; ++k)
      solver::load(task_.method, share_.view(k), k, task_.map, task_.matrix, share_.panel(own, k));
    factor_run(members, level, own);
    file_failed |= !task_.file->write(own);
  } while (!rest.empty());
}

template <class I, class T>
void LevelFactor<I, T>::factor_run(const Comm& members, int level, const Values& own) {
  if (members.size() > 1) {
    OZR_ROAD("cluster.factor.shared");
    if (level > 0 && pass_ == Pass::eliminate) sum_updates(members, level, own);
    return factor_in_turn(members, level, own);
  }
  if (level > 0 || task_.file) take_earlier_updates(own, own.panels.first);
  const Range sources = overlap(own.panels, active());
  // Goes on past the active panels, since those of the Schur complement take updates without being
  // factored. With panels 10 to 19 and first_schur 15, elimination factors 10 to 14 and updates
  // all ten.
  for (int64_t k = sources.first; k < own.panels.end(); ++k) {
    const Panel<I, T> panel = share_.panel(own, k);
    take_updates(k, panel, [&](int64_t source) { return sources.has(source) ? std::optional(own) : std::nullopt; });
    if (active().has(k)) factor_panel(panel);
  }
}

template <class I, class T>
void LevelFactor<I, T>::take_updates(int64_t k, const Panel<I, T>& target, Holder holder) {
  const Range entries = task_.updates.entries(k);
  bool mapped = false;
  for (int64_t e = entries.first; e < entries.end() && working(); ++e) {
    const int64_t source = task_.updates.source(e);
    const std::optional<Values> values = holder(source);
    if (!values) continue;
    // index_map serves the target mapped last, so this must come before the first update; a target
    // without a held source is not mapped at all.
    if (!std::exchange(mapped, true)) solver::map_rows(target.list, task_.work.index_map);
    solver::update(task_.method, share_.panel(*values, source), task_.updates.tail(e), target, task_.work);
  }
}

// From the rank's own panels before `end`.
template <class I, class T>
void LevelFactor<I, T>::take_earlier_updates(const Values& targets, int64_t end) {
  if (task_.file) return take_stored_updates(targets, end);
  for (int64_t k = targets.panels.first; k < targets.panels.end(); ++k)
    take_updates(k, share_.panel(targets, k), [&](int64_t source) {
      const int level = source < end && active().has(source) ? share_.level_of(source) : -1;
      return level < 0 ? std::nullopt : std::optional(share_.own(level));
    });
}

// The same out of core: those that the targets need are read in batches.
template <class I, class T>
void LevelFactor<I, T>::take_stored_updates(const Values& targets, int64_t end) {
  // A source is marked once however many targets need it, and so read once for all of them.
  for (int64_t e = task_.updates.update_list_start[targets.panels.first];
       e < task_.updates.update_list_start[targets.panels.end()]; ++e)
    if (const int64_t source = task_.updates.source(e);
        source < end && active().has(source) && share_.level_of(source) >= 0)
      source_place_[source] = wanted;
  const auto in_batch = [&](int64_t k) {
    return source_place_[k] < 0 ? std::nullopt : std::optional(sources_.holding({k, 1}, source_place_[k]));
  };
  // Each turn places the wanted panels that fit, applies them to all targets and forgets them.
  // With capacity 100 and sizes 40, 50 and 30, the places are 0 and 40, and the third panel opens
  // the next batch at 0.
  for (int64_t next = 0; next < end;) {
    const int64_t first = next;
    for (int64_t used = 0; next < end; ++next) {
      if (source_place_[next] != wanted) continue;
      const int64_t size = share_.l_size({next, 1});
      if (used + size > sources_.capacity) break;
      source_place_[next] = std::exchange(used, used + size);
      // After a failure nothing more is read, but the walk goes on so that the marks are still
      // cleared.
      file_failed |= working() && !task_.file->read(*in_batch(next));
    }
    for (int64_t k = targets.panels.first; k < targets.panels.end(); ++k)
      take_updates(k, share_.panel(targets, k), in_batch);
    // The batches together cover 0 to end, so all places are absent again for the next call.
    std::fill(source_place_.data() + first, source_place_.data() + next, absent);
  }
}

// The push counterpart of take_updates: the source's own row list names the target panels. The
// search starts behind the source's own blocks, so an owner can pass its run as targets and reach
// only later panels.
template <class I, class T>
void LevelFactor<I, T>::give_updates(const Panel<I, T>& source, const Values& targets) {
  const solver::Layout<I>& layout = share_.view();
  const solver::RowList<I>& list = source.list;
  for (int64_t place = place_of(list, list.own, layout.first_block(targets.panels.first));
       place < list.count && working();) {
    const int64_t k = task_.column_supernode[list.block(place)] - 1;
    if (k >= targets.panels.end()) break;
    const Panel<I, T> target = share_.panel(targets, k);
    solver::map_rows(target.list, task_.work.index_map);
    solver::update(task_.method, source, list.count - place, target, task_.work);
    // One update serves all blocks of the source in the columns of k, so the search goes on at the
    // first block of panel k + 1.
    place = place_of(list, place, layout.first_block(k + 1));
  }
}

template <class I, class T>
void LevelFactor<I, T>::factor_panel(const Panel<I, T>& panel) {
  if (!working()) return;
  // The kernel returns 0 or a one-based column within the panel. With panel.first 10, column 3 and
  // blocks of rows 10-11 and 12-14, the ends 12 and 15 are compared with 13, which picks the
  // second block.
  if (const int64_t column = solver::factor_panel(task_.method, task_.pivoting, panel, task_.work, counts)) {
    int64_t place = 0;
    while (panel.list.rows(place).end() < panel.first + column) ++place;
    failed_block = panel.list.block(place);
  } else if (task_.progress) {
    task_.progress->add(solver::Progress::work_of(panel));
    stopped = task_.progress->report();
  }
}

// All members go through the same pieces in the same order, so that the reductions match. Each
// adds what its earlier panels owe to the piece, and the piece's owner gets the sum.
template <class I, class T>
void LevelFactor<I, T>::sum_updates(const Comm& members, int level, const Values& own) {
  const int64_t first_rank = share_.rank - members.rank();
  for (int member = 0; member < members.size(); ++member)
    for (Range rest = share_.distribution.run(first_rank + member, level); !rest.empty();) {
      const Range piece = share_.chunk(rest, piece_bytes / sizeof(T));
      rest = {piece.end(), rest.count - piece.count};
      Values sum = message_.holding(piece);
      if (member == members.rank()) {
        const Panel<I, T> first = share_.panel(own, piece.first);
        // The owner sums in place, so the matrix values in its panels enter the sum once; the
        // others start from zero.
        sum = {piece, first.l, first.u};
      } else {
        std::fill_n(sum.l, share_.l_size(piece), T(0));
        std::fill_n(sum.u, share_.u_size(piece), T(0));
      }
      take_earlier_updates(sum, share_.distribution.run(first_rank, level).first);
      members.reduce(sum.l, sum.l, share_.l_size(piece), member);
      members.reduce(sum.u, sum.u, share_.u_size(piece), member);
    }
}

// Members with panels must come before those without. Each round the first of those left drops out
// while the owner is counted up by one, and both must mean the same rank.
template <class I, class T>
void LevelFactor<I, T>::factor_in_turn(const Comm& members, int level, const Values& own) {
  // The owner of the panels at hand is always the first of those who are left.
  OwnedComm left = members.split(own.panels.empty());
  if (own.panels.empty()) return;
  for (int64_t owner = share_.rank - members.rank();; ++owner) {
    const Range run = overlap(share_.distribution.run(owner, level), active());
    for (int64_t k = run.first; k < run.end(); ++k) {
      const Panel<I, T> panel = share_.panel(left.root() ? own : message_.holding({k, 1}), k);
      if (left.root()) factor_panel(panel);
      // Only the root's value counts. It goes out for each panel even after a failure, because the
      // others wait for it and must know whether values follow.
      int32_t sound = working();
      left.broadcast(&sound, 1);
      if (!sound) continue;
      left.broadcast(panel.l, panel.height * panel.width);
      if (task_.method.has_u()) left.broadcast(panel.u, panel.below() * panel.width);
      if (task_.method.has_d()) left.broadcast(panel.pivots, panel.width);
      give_updates(panel, own);
    }
    // The split is collective, so the finished owner joins it before it returns. The root of the
    // rest is the next owner.
    OwnedComm later = left.split(left.root());
    if (left.root()) return;
    left = std::move(later);
  }
}

template <class I, class T>
int LevelSolve<I, T>::solve(const Comm& comm, const Stages& stages) {
  if (!comm.agree_on_success(take_buffers())) return OZR_SOLVER_NO_MEMORY;
  const auto keep_own_rows = [&] {
    for (int64_t j = 0; j < x_.count; ++j) share_.keep_own(x_.x + j * x_.ld);
  };
  // Rows of other ranks collect what this rank owes them. A right side left there would be sent
  // along and added a second time.
  keep_own_rows();
  const auto members = [&](int level) { return Neighbours(comm, share_.distribution.members(share_.rank, level)); };
  active_ = stages.forward;
  for (int level = 0; level < share_.levels() && !active_.empty(); ++level) forward(members(level), level);
  for (int level = 0; level < share_.levels(); ++level) diagonal(level, stages);
  active_ = stages.backward;
  for (int level = share_.levels() - 1; level >= 0 && !active_.empty(); --level) backward(members(level), level);
  // The backward sweep leaves a shared node's solution on all its members; without this the
  // reduction would add up the copies.
  keep_own_rows();
  comm.reduce(x_.x, x_.x, x_.ld * x_.count);
  return comm.agree(file_failed_ ? OZR_SOLVER_FILE_ERROR : OZR_SOLVER_SUCCESS);
}

template <class I, class T>
bool LevelSolve<I, T>::take_buffers() {
  int64_t tallest = 0;
  for (int level = 0; level < share_.levels(); ++level)
    for (int64_t k = share_.run(level).first; k < share_.run(level).end(); ++k)
      tallest = std::max(tallest, share_.view().height(k));
  if (file_ && !chunk_.take(file_->capacity(0.25), sweep_.method.has_u())) return false;
  work_ = WorkArray<T>(solver::solve_work_size<T>(tallest, x_.count));
  message_ = WorkArray<T>(largest_shared(share_, [&](Range run) { return share_.columns(run).count; }) * x_.count);
  sweep_.work = work_.data();
  return work_ && message_;
}

template <class I, class T>
void LevelSolve<I, T>::for_own_panels(int level, bool ascending, Callback<void(const Panel<I, T>&)> body) {
  for (Range rest = overlap(share_.run(level), active_); !rest.empty() && !file_failed_;) {
    const Range some = file_ ? share_.chunk(rest, chunk_.capacity, ascending) : rest;
    rest = {ascending ? some.end() : rest.first, rest.count - some.count};
    // Reads only if the chunk in memory doesn't cover these panels, so repeated passes over a run
    // that fits cost one read, even across stages.
    if (file_ && overlap(in_chunk_, some).count < some.count)
      file_failed_ = !file_->read(chunk_.holding(in_chunk_ = some));
    const auto values = file_ ? chunk_.holding(in_chunk_) : share_.own(level);
    for (int64_t i = 0; i < some.count && !file_failed_; ++i)
      body(share_.panel(values, ascending ? some.first + i : some.end() - 1 - i));
  }
}

// Of the panel's list below its diagonal block, those in the columns of these panels.
template <class I, class T>
Range LevelSolve<I, T>::places(const Panel<I, T>& panel, int64_t first_panel, int64_t end_panel) const {
  const int64_t first = place_of(panel.list, panel.list.own, share_.view().first_block(first_panel));
  return {first, place_of(panel.list, first, share_.view().first_block(end_panel)) - first};
}

template <class I, class T>
Range LevelSolve<I, T>::run_of_member(int member, int level) const {
  return share_.distribution.run(share_.distribution.members(share_.rank, level).first + member, level);
}

// One message has these rows of all right sides.
template <class I, class T>
int64_t LevelSolve<I, T>::pack(Range panels) {
  // Closes the gaps of the leading dimension. With 3 rows and 2 right sides, row 1 of side 1 lands
  // at 1 + 1 * 3 = 4, and the length returned is 6.
  const Range rows = share_.columns(panels);
  for (int64_t j = 0; j < x_.count; ++j)
    std::copy_n(x_.x + rows.first + j * x_.ld, rows.count, message_.data() + j * rows.count);
  return rows.count * x_.count;
}

template <class I, class T>
void LevelSolve<I, T>::unpack(Range panels, bool add) {
  const Range rows = share_.columns(panels);
  for (int64_t j = 0; j < x_.count; ++j)
    for (int64_t i = 0; i < rows.count; ++i) {
      T& x = x_.x[rows.first + i + j * x_.ld];
      x = add ? x + message_[i + j * rows.count] : message_[i + j * rows.count];
    }
}

// On a shared node each member settles its debts from lower levels, solves its own panels, then
// updates and serves the later members nearest first, so that the next one can start while this
// one goes on.
template <class I, class T>
void LevelSolve<I, T>::forward(const Neighbours& members, int level) {
  if (members.size() == 1)
    return for_own_panels(level, true, [&](const Panel<I, T>& panel) { solver::forward(sweep_, panel, x_, x_); });
  OZR_ROAD("cluster.solve.shared");
  const Range own = share_.run(level);
  const auto send_to = [&](int member) {
    members.send(message_.data(), pack(run_of_member(member, level)), member, forward_tag);
  };
  const auto add_from = [&](int member) {
    members.receive(message_.data(), share_.columns(own).count * x_.count, member, forward_tag);
    unpack(own, true);
  };
  const auto subtract = [&](const Panel<I, T>& panel, int64_t first, int64_t end) {
    if (const Range some = places(panel, first, end); !some.empty()) solver::forward_rows(sweep_, panel, some, x_, x_);
  };
  // Later members have all that they owe to the earlier ones ready; these only when they have done their own panels.
  const int me = members.rank();
  // Panels only update later ones, so nothing done on this level can change what is owed to
  // earlier members.
  for (int member = 0; member < me; ++member) send_to(member);
  for (int member = me + 1; member < members.size(); ++member) add_from(member);
  for (int member = 0; member < me; ++member) add_from(member);
  if (own.empty()) return;

  int64_t done = own.end();
  for_own_panels(level, true, [&](const Panel<I, T>& panel) {
    solver::forward_block(sweep_, panel, x_);
    subtract(panel, own.first, done);
  });
  for (int member = me + 1; member < members.size() && !run_of_member(member, level).empty(); ++member) {
    // With runs 0-3, 4-6 and 7-8, member 0 subtracts in 4-6 and sends, then in 7-8 and sends.
    const int64_t first = std::exchange(done, run_of_member(member, level).end());
    for_own_panels(level, true, [&](const Panel<I, T>& panel) { subtract(panel, first, done); });
    send_to(member);
  }
  // What lies beyond the node stays in x until the sweep reaches the higher levels.
  for_own_panels(level, true, [&](const Panel<I, T>& panel) { subtract(panel, done, share_.view().supernode_count); });
}

template <class I, class T>
void LevelSolve<I, T>::diagonal(int level, const Stages& stages) {
  if (!sweep_.method.has_d()) return;
  // The longest stage holds the others, so no panel of any stage is missed. With forward and
  // backward on panels 0-7 and the diagonal on 0-9, panel 9 is visited for the diagonal alone.
  active_ =
      std::max({stages.forward, stages.diagonal, stages.backward}, [](Range a, Range b) { return a.count < b.count; });
  for_own_panels(level, true, [&](const Panel<I, T>& panel) {
    const auto takes = [&](Range stage) { return share_.columns(stage).has(panel.first); };
    const bool divides = takes(stages.diagonal);
    solver::between_stages(sweep_, panel, takes(stages.forward), divides, x_);
    if (divides) solver::diagonal(sweep_, panel, x_);
    solver::between_stages(sweep_, panel, divides, takes(stages.backward), x_);
  });
}

// On a shared node the members solve from last to first. All join each broadcast, even those
// already done, because panels on lower levels subtract the solution of the whole node.
template <class I, class T>
void LevelSolve<I, T>::backward(const Neighbours& members, int level) {
  if (members.size() == 1)
    return for_own_panels(level, false, [&](const Panel<I, T>& panel) { solver::backward(sweep_, panel, x_); });
  const auto subtract = [&](const Panel<I, T>& panel, Range panels) {
    if (const Range some = places(panel, panels.first, panels.end()); !some.empty())
      solver::backward_rows(sweep_, panel, some, x_, x_);
  };
  const int64_t end = share_.distribution.node(share_.rank, level).end();
  for_own_panels(level, false, [&](const Panel<I, T>& panel) {
    subtract(panel, {end, share_.view().supernode_count - end});
  });
  for (int member = members.size() - 1; member >= 0; --member) {
    const Range run = run_of_member(member, level);
    if (member == members.rank()) {
      for_own_panels(level, false, [&](const Panel<I, T>& panel) {
        subtract(panel, run);
        solver::backward_block(sweep_, panel, x_);
      });
      pack(run);
    }
    members.broadcast(message_.data(), share_.columns(run).count * x_.count, member, backward_tag);
    unpack(run, false);
    // A panel depends only on later ones here, so members behind the sender have nothing to
    // subtract.
    if (member > members.rank() && !run.empty())
      for_own_panels(level, false, [&](const Panel<I, T>& panel) { subtract(panel, run); });
  }
}

#define INSTANTIATE(I, T)           \
  template class LevelFactor<I, T>; \
  template class LevelSolve<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::cluster
