// The neighbours of each row of a symmetric pattern, given whole or as its upper triangle. Takes no memory.
#include "core/solver/symbolic/graph.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

using threaded::AdjacencyArguments;

constexpr int upper_triangle = 1;

template <class I>
void drop_diagonal(const AdjacencyArguments<I>& a, Graph<I> rows) {
  for_blocks(*a.thread_count, rows.count, [&](I i) {
    a.adj_start[i] = a.row_start[i] - i;
    std::ranges::remove_copy(rows[i], a.adj_index + (a.adj_start[i] - 1), i + 1);
  });
  a.adj_start[rows.count] = a.row_start[rows.count] - rows.count;
}

// next[v] is where the list of v goes on, from 1.
template <class I>
void mirror(Graph<I> rows, Range piece, I* next, I* lists) {
  for (I i = piece.first; i < piece.end(); ++i)
    for (const I j : rows[i].subspan(1)) {
      lists[next[i]++ - 1] = j;
      lists[next[j - 1]++ - 1] = i + 1;
    }
}

template <class I>
void make_adjacency(const AdjacencyArguments<I>& a) {
  const int64_t n = *a.n;
  const Graph<I> rows{n, a.row_start, a.col_index, 1};
  if (*a.input_kind != upper_triangle) return drop_diagonal(a, rows);

  I* const starts = a.adj_start;
  starts[0] = 1;
  for (int64_t i = 0; i < n; ++i) starts[i + 1] = std::ssize(rows[i]) - 2;  // the diagonal is counted twice
  for (const I j : std::span(rows.entries, rows.size())) ++starts[j];
  std::partial_sum(starts, starts + n + 1, starts);
  if (*a.serial_flag) {
    mirror(rows, {0, n}, starts, a.adj_index);
    std::copy_backward(starts, starts + n, starts + n + 1);
    starts[0] = 1;
    return;
  }

  // The second piece writes behind what the first one adds to its lists.
  const int64_t split = std::max<int64_t>(1, static_cast<float>(n) * 0.48f) - 1;
  const Range pieces[2] = {{0, split}, {split, n - split}};
  I* const next[2] = {a.adj_cursor, a.adj_cursor + n + 1};
  for (I* const cursors : next) std::copy_n(starts, n + 1, cursors);
  for (const I j : std::span(rows.entries, rows.starts[split] - 1)) ++next[1][j - 1];
  for_blocks(*a.thread_count, 2, [&](int64_t p) { mirror(rows, pieces[p], next[p], a.adj_index); });
}

}  // namespace

#define EXPORT(b, I) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##ladj_mod_quorbex, make_adjacency, AdjacencyArguments, OZR_QBX_ADJACENCY, I)
OZR_FOR_SOLVER_INDICES(EXPORT)

}  // namespace ozr::solver
