// A rank's share of a factor out of core. The file holds its L, then its U, laid out as they would be in memory, and
// runs of panels pass through buffers.
#pragma once

#include "common/work.h"
#include "core/cluster/distribution.h"
#include "core/solver/store/file.h"

namespace ozr::cluster {

// Room for a run of panels. No panel has more values in U than in L.
template <class I, class T>
struct PanelBuffer {
  int64_t capacity = 0;
  WorkArray<T> l, u;

  [[nodiscard]] bool take(int64_t values, bool with_u) {
    capacity = values;
    l = WorkArray<T>(values);
    if (with_u) u = WorkArray<T>(values);
    return l && (u || !with_u);
  }
  typename Share<I, T>::Values holding(Range panels, int64_t offset = 0) const {
    return {panels, l.data() + offset, u ? u.data() + offset : nullptr};
  }
};

template <class I, class T>
class ShareFile {
 public:
  using Values = typename Share<I, T>::Values;
  ShareFile(const Share<I, T>& share, const solver::ScratchFile& file, int64_t memory_bytes)
      : share_(share), file_(file), memory_bytes_(memory_bytes) {}

  // Values of L for a buffer that gets this part of the memory, raised to the largest panel.
  int64_t capacity(double part) const {
    int64_t values = std::min<int64_t>(part * memory_bytes_ / sizeof(T) / (share_.u_size() ? 2 : 1), share_.l_size());
    for (int level = 0; level < share_.levels(); ++level)
      for (int64_t k = share_.run(level).first; k < share_.run(level).end(); ++k)
        values = std::max(values, share_.l_size({k, 1}));
    return values;
  }

  // Own panels of one level. False after an error of the file.
  [[nodiscard]] bool read(const Values& values) const { return transfer(&solver::ScratchFile::read, values); }
  [[nodiscard]] bool write(const Values& values) const { return transfer(&solver::ScratchFile::write, values); }

 private:
  template <class Move>
  bool transfer(Move move, const Values& values) const {
    if (values.panels.empty()) return true;
    const auto [l_first, u_first] = share_.offsets(values.panels.first);
    const auto part = [&](int64_t first, T* memory, int64_t count) {
      return count == 0 || (file_.*move)(first * sizeof(T), memory, count * sizeof(T));
    };
    return part(l_first, values.l, share_.l_size(values.panels)) &&
           part(share_.l_size() + u_first, values.u, share_.u_size(values.panels));
  }

  const Share<I, T>& share_;
  const solver::ScratchFile& file_;
  const int64_t memory_bytes_;
};

}  // namespace ozr::cluster
