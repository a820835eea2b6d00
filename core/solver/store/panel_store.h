// The values of a factor in a file: all panels of L in their order, then those of U. Row lists, pivots and D stay in
// memory. Any threads may read and write different panels at once.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

// A place in the buffers of L and U. No panel of U is larger than its panel of L, so one offset serves both.
template <class T>
struct Room {
  T* l = nullptr;
  T* u = nullptr;  // null without U

  Room operator+(int64_t offset) const { return {l + offset, u ? u + offset : nullptr}; }
};

template <class I>
int64_t largest_panel(const Layout<I>& layout) {
  int64_t largest = 0;
  for (int64_t k = 0; k < layout.supernode_count; ++k) largest = std::max(largest, layout.width(k) * layout.height(k));
  return largest;
}

// As many supernodes from `first` on as have at most so many values of L together.
template <class I>
Range run_that_fits(const Layout<I>& layout, int64_t first, int64_t values) {
  int64_t end = first;
  while (end < layout.supernode_count && layout.l_start(end + 1) - layout.l_start(first) <= values) ++end;
  return {first, end - first};
}

// The factor, where the values of these supernodes lie back to back in the room.
template <class I, class T>
FactorView<I, T> view_of_run(FactorView<I, T> factor, int64_t first, Room<T> room) {
  factor.l_values = room.l;
  factor.u_values = room.u;
  factor.l_origin = factor.l_start(first);
  factor.u_origin = factor.u_start(first);
  return factor;
}

// Memory for panels on their way: as much as is wanted, within the user's limit, but at least for two of the largest.
template <class I, class T>
struct PanelBuffers {
  int64_t size = 0;  // values in each of the two
  Array<T> l, u;

  [[nodiscard]] bool take(SolverData<I>& data, int64_t wanted) {
    const int64_t allowed = data.settings.memory_bytes / sizeof(T) / (data.method().has_u() ? 2 : 1);
    size = std::max(std::min(wanted, allowed), 2 * largest_panel(data.layout()));
    return l.take(data, size) && (!data.method().has_u() || u.take(data, size));
  }
  Room<T> room() const { return {l.data(), u.data()}; }
};

template <class I, class T>
class OZR_API PanelStore {
 public:
  PanelStore(RecordFactor& own, Method method, const Layout<I>& layout) : own_(own), method_(method), layout_(layout) {}

  // Begins a new factor. Gives an ozr_solver_error.
  int open(Ledger& ledger) const;

  // Keeps D of a factored panel, where there is one.
  void keep_diagonal(const Panel<I, T>& panel) const;
  // The same panel for the kernel `diagonal`, which reads nothing but D.
  Panel<I, T> diagonal_of(Panel<I, T> panel) const;

  // These give false if the file fails. Runs lie back to back in their room.
  [[nodiscard]] bool write(Range supernodes, Room<T> room) const;
  [[nodiscard]] bool read(Range supernodes, Room<T> room) const;

  // To update others, a panel needs only its last rows. This is the panel, with at least `tail` blocks below its
  // diagonal block, that read_tail() fills: where little would be saved, it is the whole one.
  Panel<I, T> cut_to_tail(Panel<I, T> panel, int64_t tail) const;
  [[nodiscard]] bool read_tail(int64_t k, const Panel<I, T>& cut) const;

 private:
  T* diagonal(int64_t column) const { return own_.diagonals.as<T>() + 2 * column; }
  bool read_values(int64_t position, T* to, int64_t count) const {
    return own_.file.read(position * sizeof(T), to, count * sizeof(T));
  }
  bool write_values(int64_t position, const T* from, int64_t count) const {
    return own_.file.write(position * sizeof(T), from, count * sizeof(T));
  }
  int64_t u_position(int64_t k) const { return layout_.l_start(layout_.supernode_count) + layout_.u_start(k); }

  RecordFactor& own_;
  const Method method_;
  const Layout<I> layout_;
};

}  // namespace ozr::solver
