// A factor out of core. A chunk is a run of supernodes that fits the buffers; the panels of earlier chunks that update
// it pass through a buffer of their own, in batches. Nothing here waits: the caller puts the barriers.
#pragma once

#include <span>

#include "common/team.h"
#include "solver/record/call.h"

namespace ozr::solver::record {

// The longest run at the beginning of these supernodes with at most so many values of L. A larger panel goes alone.
template <class I>
Range first_chunk(const Layout<I>& layout, int64_t capacity, Range supernodes) {
  int64_t end = supernodes.first + 1;
  while (end < supernodes.end() && layout.l_start(end + 1) - layout.l_start(supernodes.first) <= capacity) ++end;
  return {supernodes.first, end - supernodes.first};
}

template <class I>
Range last_chunk(const Layout<I>& layout, int64_t capacity, Range supernodes) {
  int64_t first = supernodes.end() - 1;
  while (first > supernodes.first && layout.l_start(supernodes.end()) - layout.l_start(first - 1) <= capacity) --first;
  return {first, supernodes.end() - first};
}

template <class I, class T>
class Chunks {
 public:
  explicit Chunks(const SolverData<I>& data)
      : factor_(factor_of<T>(data)),
        ooc_(data.record.ooc),
        file_(data.record.factor->file),
        u_in_file_(data.l_size()),
        has_u_(data.method().has_u()) {}

  // visit(chunk) for all of these supernodes.
  template <class Visit>
  void ascending(Range rest, Visit visit) const {
    for (Range chunk; !rest.empty(); rest = {chunk.end(), rest.count - chunk.count})
      visit(chunk = first_chunk(factor_, ooc_.capacity, rest));
  }
  template <class Visit>
  void descending(Range rest, Visit visit) const {
    for (Range chunk; !rest.empty(); rest.count -= chunk.count) visit(chunk = last_chunk(factor_, ooc_.capacity, rest));
  }

  // The factor with the panels of this chunk in the buffers.
  FactorView<I, T> window(Range chunk) const {
    FactorView<I, T> view = factor_;
    view.l_values = ooc_.l_buffer.as<T>();
    view.u_values = has_u_ ? ooc_.u_buffer.as<T>() : nullptr;
    view.l_origin = view.l_start(chunk.first);
    view.u_origin = view.u_start(chunk.first);
    return view;
  }

  // Each thread moves its share. False after a file error.
  [[nodiscard]] bool read(Team team, Range chunk, bool with_u = true) const {
    return transfer(&ScratchFile::read, team, chunk, ooc_.l_buffer.as<T>(), with_u ? ooc_.u_buffer.as<T>() : nullptr);
  }
  [[nodiscard]] bool write(Team team, Range chunk) const {
    return transfer(&ScratchFile::write, team, chunk, ooc_.l_buffer.as<T>(), ooc_.u_buffer.as<T>());
  }

  // For one thread: ask for the sources, then take batches until none is left, and drop each before the next.
  void want(int64_t source) const { ooc_.supernode_slot[source] = wanted; }
  // Gives slots to as many of the wanted among these supernodes as fit, and lists them in `room`.
  std::span<I> next_batch(Range supernodes, I* room) const {
    size_t count = 0;
    for (int64_t k = supernodes.first, used = 0; k < supernodes.end(); ++k) {
      if (ooc_.supernode_slot[k] != wanted) continue;
      const int64_t size = l_part({k, 1}).count + u_part({k, 1}).count;
      if (count > 0 && used + size > ooc_.source_capacity) break;
      ooc_.supernode_slot[k] = std::exchange(used, used + size);
      room[count++] = k;
    }
    return {room, count};
  }
  void drop(std::span<I> batch) const {
    for (const I k : batch) ooc_.supernode_slot[k] = -1;
  }

  // A supernode of the batch.
  Panel<I, T> source(int64_t k) const {
    T* const l = ooc_.source_buffer.as<T>() + ooc_.supernode_slot[k];
    return factor_.panel_at(k, l, has_u_ ? l + l_part({k, 1}).count : nullptr);
  }
  [[nodiscard]] bool fetch(int64_t k) const {
    const Panel<I, T> panel = source(k);
    return transfer(&ScratchFile::read, Team{}, {k, 1}, panel.l, panel.u);
  }

 private:
  static constexpr int64_t wanted = -2;

  // Values in the file.
  Range l_part(Range run) const {
    return {factor_.l_start(run.first), factor_.l_start(run.end()) - factor_.l_start(run.first)};
  }
  Range u_part(Range run) const {
    return {u_in_file_ + factor_.u_start(run.first), factor_.u_start(run.end()) - factor_.u_start(run.first)};
  }

  template <class Move>
  bool transfer(Move move, Team team, Range run, T* l, T* u) const {
    const auto share = [&](Range part, T* memory) {
      const Range own = block_split(part.count, team.size, team.rank, 4096);
      return (file_.*move)((part.first + own.first) * sizeof(T), memory + own.first, own.count * sizeof(T));
    };
    return share(l_part(run), l) && (!u || share(u_part(run), u));
  }

  const FactorView<I, T> factor_;
  const OutOfCoreBuffers& ooc_;
  const ScratchFile& file_;
  const int64_t u_in_file_;
  const bool has_u_;
};

}  // namespace ozr::solver::record
