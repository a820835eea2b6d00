// The values of a factor in a file: all panels of L in their order, then those of U. Row lists, pivots and D stay in
// memory. Any threads may read and write different panels at once.
#pragma once

#include "core/solver/array.h"
#include "core/solver/factor_view.h"
#include "core/solver/store/file.h"

namespace ozr::solver {

// A place in the buffers of L and U. No panel of U is larger than its panel of L, so one offset serves both.
template <class T>
struct Room {
  T* l = nullptr;
  T* u = nullptr;  // null without U

  Room operator+(int64_t offset) const { return {l + offset, u ? u + offset : nullptr}; }
};

// The panel of supernode k, where all from `first` on lie back to back in the room.
template <class I, class T>
Panel<I, T> panel_in_run(const FactorView<I, T>& factor, int64_t first, Room<T> room, int64_t k) {
  return factor.panel_at(k, room.l + (factor.l_start(k) - factor.l_start(first)),
                         room.u ? room.u + (factor.u_start(k) - factor.u_start(first)) : nullptr);
}

// As many supernodes from `first` on as have at most so many values of L together.
template <class I>
Range run_that_fits(const Layout<I>& layout, int64_t first, int64_t values) {
  int64_t end = first;
  while (end < layout.supernode_count && layout.l_start(end + 1) - layout.l_start(first) <= values) ++end;
  return {first, end - first};
}

// Scalar storage only.
template <class I, class T>
class OZR_API PanelStore {
 public:
  // Begins a new factor. Gives an ozr_solver_error.
  int open(Ledger& ledger, Method method, const Layout<I>& layout);
  void close() { file_.close(); }

  // Keeps D of a factored panel, where there is one.
  void keep_diagonal(const Panel<I, T>& panel);
  // The same panel for the kernel `diagonal`, which reads nothing but D.
  Panel<I, T> diagonal_of(Panel<I, T> panel) const;

  // These give false if the file fails. Runs lie back to back in their room.
  [[nodiscard]] bool write(Range supernodes, Room<T> room) const;
  [[nodiscard]] bool read(Range supernodes, Room<T> room) const;

  // To update others, a panel needs only its last rows. This is the panel, with at least `tail` rows below its diagonal
  // block, that read_tail() fills: where little would be saved, it is the whole one.
  Panel<I, T> cut_to_tail(Panel<I, T> panel, int64_t tail) const;
  [[nodiscard]] bool read_tail(int64_t k, const Panel<I, T>& cut) const;

 private:
  bool read_values(int64_t position, T* to, int64_t count) const {
    return file_.read(position * sizeof(T), to, count * sizeof(T));
  }
  bool write_values(int64_t position, const T* from, int64_t count) const {
    return file_.write(position * sizeof(T), from, count * sizeof(T));
  }
  int64_t u_position(int64_t k) const { return layout_.l_start(layout_.supernode_count) + layout_.u_start(k); }

  ScratchFile file_;
  Method method_;
  Layout<I> layout_;
  Array<T> d_;  // for each column its diagonal entry, and the one to the right of it
};

}  // namespace ozr::solver
