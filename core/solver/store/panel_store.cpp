// Panels to and from the file of a factor.
#include "core/solver/store/panel_store.h"

#include "core/solver/threaded.h"

namespace ozr::solver {

template <class I, class T>
int PanelStore<I, T>::open(Ledger& ledger) const {
  // For each column its diagonal entry, and the one to the right of it.
  if (method_.has_d() && !own_.diagonals.at_least<T>(ledger, 2 * layout_.order())) return OZR_SOLVER_NO_MEMORY;
  return own_.file.open(u_position(layout_.supernode_count) * sizeof(T)) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_FILE_ERROR;
}

template <class I, class T>
void PanelStore<I, T>::keep_diagonal(const Panel<I, T>& panel) const {
  if (!method_.has_d()) return;
  T* const d = diagonal(panel.first);
  for (int64_t j = 0; j < panel.width; ++j) {
    d[2 * j] = panel.l[j + j * panel.height];
    d[2 * j + 1] = j + 1 < panel.width ? panel.l[j + (j + 1) * panel.height] : T(0);
  }
}

// With a leading dimension of 1, (j, j) is entry 2j and (j, j + 1) the next.
template <class I, class T>
Panel<I, T> PanelStore<I, T>::diagonal_of(Panel<I, T> panel) const {
  panel.l = diagonal(panel.first);
  panel.height = 1;
  return panel;
}

template <class I, class T>
bool PanelStore<I, T>::write(Range supernodes, Room<T> room) const {
  const int64_t first = supernodes.first, end = supernodes.end();
  return write_values(layout_.l_start(first), room.l, layout_.l_start(end) - layout_.l_start(first)) &&
         (!room.u || write_values(u_position(first), room.u, u_position(end) - u_position(first)));
}

template <class I, class T>
bool PanelStore<I, T>::read(Range supernodes, Room<T> room) const {
  const int64_t first = supernodes.first, end = supernodes.end();
  return read_values(layout_.l_start(first), room.l, layout_.l_start(end) - layout_.l_start(first)) &&
         (!room.u || read_values(u_position(first), room.u, u_position(end) - u_position(first)));
}

template <class I, class T>
Panel<I, T> PanelStore<I, T>::cut_to_tail(Panel<I, T> panel, int64_t tail) const {
  // A tail takes a call for each column, and a call costs as much as copying this.
  constexpr int64_t least_bytes_skipped = 2048;
  if (!panel.list.scalar() || (panel.height - tail) * int64_t{sizeof(T)} < least_bytes_skipped) return panel;
  panel.list.entries += panel.below() - tail;
  panel.list.count = panel.height = panel.width + tail;
  return panel;
}

template <class I, class T>
bool PanelStore<I, T>::read_tail(int64_t k, const Panel<I, T>& cut) const {
  const int64_t height = layout_.height(k), width = cut.width, tail = cut.below();
  if (cut.height == height) return read({k, 1}, {cut.l, cut.u});
  for (int64_t j = 0; j < width; ++j) {
    T* const column = cut.l + j * cut.height;
    if (!read_values(layout_.l_start(k) + (j + 1) * height - tail, column + width, tail)) return false;
    if (cut.u && !read_values(u_position(k) + (j + 1) * (height - width) - tail, cut.u + j * tail, tail)) return false;
    if (!method_.has_d()) continue;
    const T* const d = diagonal(cut.first + j);
    column[j] = d[0];
    if (j > 0) column[j - 1] = d[-1];
  }
  return true;
}

#define INSTANTIATE(I, T) template class PanelStore<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
