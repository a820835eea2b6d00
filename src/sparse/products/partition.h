// Runs of lines (rows, block rows or slices) of about equal work, one for each thread that the analysis was allowed.
#pragma once

#include <numeric>

#include "common/work.h"
#include "core/sparse/request.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {

class Partition : public Record {
 public:
  // A line costs one, and one for each of its entries; before(line) counts the entries of all earlier lines.
  // `multiplications` are those of a product with one vector. False without memory.
  template <class Before>
  [[nodiscard]] bool cut(int64_t lines, int64_t parts, int64_t multiplications, Before before) {
    parts_ = std::clamp<int64_t>(lines, 1, parts);
    multiplications_ = multiplications;
    if (!bounds_.take(parts_ + 1)) return false;
    for (int64_t k = 0; k <= parts_; ++k) bounds_[k] = line_at_share(lines, k, parts_, before);
    return true;
  }

  // Calls f(Team, part, its lines) for every part; a thread gets its parts in rising order.
  template <class F>
  void for_parts(int64_t columns, F f) const {
    const bool small = multiplications_ < least_for_a_team / columns && ozr_serv_get_dynamic();
    run_team(small ? 1 : parts_, [&](Team team) {
      const Range mine = block_split(parts_, team.size, team.rank);
      for (int64_t k = mine.first; k < mine.end(); ++k) f(team, k, Range{bounds_[k], bounds_[k + 1] - bounds_[k]});
    });
  }

  // Runs kernel(lines) for every part. Its results add up to *dot, if that is wanted, in the same order with any team.
  template <class T, class Kernel>
  int run(T* dot, Kernel kernel) const {
    const WorkArray<T> shares = dot ? WorkArray<T>(parts_) : WorkArray<T>();
    if (dot && !shares) return OZR_SPARSE_NO_MEMORY;
    for_parts(1, [&](Team, int64_t k, Range lines) {
      const T share = kernel(lines);
      if (dot) shares[k] = share;
    });
    if (dot) *dot = std::accumulate(shares.data(), shares.data() + parts_, T(0));
    return OZR_SPARSE_SUCCESS;
  }

  int64_t parts() const { return parts_; }

 private:
  static constexpr int64_t least_for_a_team = 8000;
  int64_t parts_ = 0, multiplications_ = 0;
  Array<int64_t> bounds_;
};

}  // namespace ozr::sparse
