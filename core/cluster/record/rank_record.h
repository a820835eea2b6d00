// What a rank keeps beside its SolverData where the drivers take nothing but that.
//
// Every rank has the whole structure of the factors in its SolverData, but the values and the value map of its own
// panels only. B is dealt out twice: in even ranges of rows, as the ordering and the refinement want it, and as "held"
// rows, with both triangles: those of the rank's leaf, then all rows above the leaves, in the order of the factor.
#pragma once

#include "core/cluster/share_file.h"
#include "core/cluster/together.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/symbolic/steps.h"

namespace ozr::cluster {

// The solve phase, for a driver that needs it. Collective: on rank 0 from `record.rhs` into `record.solution`.
struct Solving {
  virtual int solving() = 0;

 protected:
  ~Solving() = default;
};

template <class I>
struct RankRecord {
  Comm comm;
  solver::PatternData<I> pattern;  // the even range: `ia`, `ja`, and all that the ordering makes of them
  solver::Values local_values;     // by `pattern.ja`
  Solving* solver = nullptr;
  void* work = nullptr;  // where the permutations take and leave vectors that came in ranges

  // During the analysis.
  solver::OwnedGraph<I> whole_graph;
  Range tree_columns[2];  // those whose parents are to be found
  solver::Vertices<I> vertices;
  solver::Supernodes<I> supernodes;
  solver::Array<I> first_panel;  // of each of `supernodes`, and one more
  solver::Array<I> full_ja;      // the columns of the held rows

  solver::Array<I> panel_dist, tree_node_ranks;
  solver::Array<I> full_ptr;  // starts of all rows of B with both triangles
  solver::Values a2l_values;  // of the held rows
};

// The rank's even range of scalar rows, or that of another.
template <class I>
Range rows_of_rank(const solver::SolverData<I>& data, int rank) {
  return even_cuts(data.order, data.on_rank->comm.size(), rank);
}

template <class I>
Distribution<I> distribution_of(const solver::SolverData<I>& data) {
  return {data.on_rank->panel_dist.data(), data.on_rank->tree_node_ranks.data(), data.on_rank->comm.size(),
          data.domains};
}

// Without values unless there is a current factor in memory.
template <class T, class I>
Share<I, T> share_of(const solver::SolverData<I>& data) {
  return {data.factor ? data.template view<T>() : solver::FactorView<I, T>{data.layout()}, distribution_of(data),
          data.on_rank->comm.rank(), data.tree_words.data(), nullptr};
}

// The panels whose rows a rank holds for itself, and those whose rows all hold.
template <class I>
Range leaf_panels(const solver::SolverData<I>& data, int rank) {
  return distribution_of(data).node(rank, 0);
}
template <class I>
Range shared_panels(const solver::SolverData<I>& data) {
  const int64_t first = first_shared_panel(data.tree_words.data(), data.domains, data.supernode_count);
  return {first, data.supernode_count - first};
}

// The rows of B that these panels eliminate.
template <class I>
std::span<const I> rows_of_panels(const solver::SolverData<I>& data, Range panels) {
  const solver::Layout<I> layout = data.layout();
  const I* const perm = data.record.perm.data();
  return {perm + layout.first_column(panels.first), perm + layout.first_column(panels.end())};
}

template <class I>
solver::ValueMap<I> value_map_of(const solver::SolverData<I>& data) {
  return {data.block_count,          data.map_column_start.data(),   data.map_factor_pos.data(),
          data.map_input_pos.data(), data.u_map_column_start.data(), data.u_map_factor_pos.data()};
}

// `requests` are an array and its count, and so on. Collective: false on all ranks if any has no memory.
template <class I, class... Requests>
[[nodiscard]] bool take_on_all(solver::SolverData<I>& data, Requests&&... requests) {
  Together all(data);
  const auto take = [&](auto& take, auto& array, int64_t count, auto&&... more) {
    all.take(array, count);
    if constexpr (sizeof...(more) > 0) take(take, more...);
  };
  take(take, requests...);
  return all.agree();
}

}  // namespace ozr::cluster
