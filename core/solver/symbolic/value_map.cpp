// Where the values of B go in a factor.
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

template <class I>
bool copy_from_one(Ledger& ledger, const I* numbers, int64_t count, Array<I>& copy) {
  if (!copy.take(ledger, count)) return false;
  std::transform(numbers, numbers + count, copy.data(), [](I number) { return number + 1; });
  return true;
}

// One triangle whose entries are the blocks of the factor.
template <class I>
bool map_triangle(SolverData<I>& d, Graph<I> stored) {
  const I n = d.block_count, no = 0;
  const int64_t size = stored.size();
  Array<I> starts, columns, full_starts, full_columns, full_sources, work_a, sort_work;
  Array<int64_t> work_b;
  if (!d.map_column_start.take(d, n + 1) || !d.map_input_pos.take(d, size) || !d.map_factor_pos.take(d, size) ||
      !copy_from_one(d, stored.starts, n + 1, starts) || !copy_from_one(d, stored.entries, size, columns) ||
      !full_starts.take(d, n + 1) || !full_columns.take(d, 2 * size - n) || !full_sources.take(d, 2 * size - n) ||
      !work_a.take(d, n) || !work_b.take(d, n) || !sort_work.take(d, n))
    return false;
  threaded::map_triangle(threaded::ValueMapArguments<I>{.n = &n,
                                                        .row_start = starts.data(),
                                                        .col_index = columns.data(),
                                                        .new_to_old = d.new_to_old.data(),
                                                        .old_to_new = d.old_to_new.data(),
                                                        .supernode_count = &d.supernode_count,
                                                        .supernode_first = d.supernode_first.data(),
                                                        .supernode_index_start = d.supernode_index_start.data(),
                                                        .supernode_index = d.supernode_index.data(),
                                                        .factor_column_start = d.factor_column_start.data(),
                                                        .map_input_pos = d.map_input_pos.data(),
                                                        .full_row_start = full_starts.data(),
                                                        .full_col_index = full_columns.data(),
                                                        .full_source = full_sources.data(),
                                                        .work_a = work_a.data(),
                                                        .work_b = work_b.data(),
                                                        .sort_work = sort_work.data(),
                                                        .map_column_start = d.map_column_start.data(),
                                                        .map_factor_pos = d.map_factor_pos.data(),
                                                        .want_input_rows = &no});
  return true;
}

// Both triangles, or scalars inside varying blocks: every entry is looked up, then they are sorted by column.
template <class I>
class EntryMapper {
 public:
  EntryMapper(SolverData<I>& data, Graph<I> stored, const I* whole_rows = nullptr, const bool* wanted_panels = nullptr)
      : d_(data), stored_(stored), whole_rows_(whole_rows), wanted_panels_(wanted_panels), layout_(data.layout()) {
    layout_.block_size = 1;  // blocks of one size are mapped whole
  }

  bool run() {
    if (!lines_.take(d_, whole_rows_ ? d_.order : stored_.count) || !targets_.take(d_, stored_.size())) return false;
    const int64_t* const first = d_.vbsr_input_block_first.data();
    for (I v = 0; v < d_.block_count; ++v)
      for (I offset = 0; offset < (first ? first[v + 1] - first[v] : 1); ++offset)
        lines_[(first ? first[v] - 1 : v) + offset] = {d_.old_to_new[v] - 1, offset};
    for_blocks(threads_for(stored_.size(), d_.nthreads), stored_.count, [&](int64_t row) {
      for (int64_t e = stored_.starts[row]; e < stored_.starts[row + 1]; ++e)
        targets_[e] = whole_rows_ ? wanted_target(whole_rows_[row], stored_.entries[e])
                                  : target(lines_[row], lines_[stored_.entries[e]]);
    });
    return sort_targets();
  }

 private:
  // A row or column of B in the factor.
  struct Line {
    I block, offset;
    auto operator<=>(const Line&) const = default;
  };
  struct Target {
    int64_t position;
    I column;  // a block; -1 for an entry that is left out
    bool in_u, diagonal;
  };

  Target target(Line row, Line column) const {
    const bool above = row < column, lu = d_.method().has_u();
    const int64_t k = d_.column_supernode[std::min(row.block, column.block)] - 1;
    const bool in_u = lu && above && column.block >= layout_.first_block(k + 1), mirrored = !lu && above;
    if (in_u || mirrored) std::swap(row, column);
    const RowList<I> list = layout_.list(k);
    const int64_t place = std::lower_bound(list.entries, list.entries + list.count, row.block + 1) - list.entries;
    const int64_t skipped = in_u ? layout_.width(k) : 0;
    const int64_t columns_before = list.offset(column.block - layout_.first_block(k)) + column.offset;
    const int64_t position = (in_u ? layout_.u_start(k) : layout_.l_start(k)) +
                             columns_before * (layout_.height(k) - skipped) + list.offset(place) + row.offset -
                             skipped + 1;
    return {mirrored ? -position : position, column.block, in_u, row == column};
  }

  // Of a symmetric entry and its image, the one in the row that is eliminated first counts.
  Target wanted_target(I row, I column) const {
    const bool lu = d_.method().has_u();
    const I panel = d_.column_supernode[std::min(lines_[row].block, lines_[column].block)] - 1;
    if (!wanted_panels_[panel] || (!lu && lines_[column] < lines_[row])) return {0, -1, false, false};
    if (!lu && column < row) std::swap(row, column);
    return target(lines_[row], lines_[column]);
  }

  bool sort_targets() {
    const int64_t n = d_.block_count;
    Array<I> next;  // for the columns of L, then those of U
    if (!next.take(d_, 2 * n + 1, 0)) return false;
    for (const Target& t : targets_) next[t.in_u * n + t.column + 1] += t.column >= 0;
    std::partial_sum(next.begin(), next.end(), next.begin());
    const I in_l = next[n], size = next[2 * n];
    if (!copy_from_one(d_, next.data(), n + 1, d_.map_column_start) || !d_.map_input_pos.take(d_, size) ||
        !d_.map_factor_pos.take(d_, in_l))
      return false;
    if (d_.method().has_u()) {
      if (!d_.u_map_column_start.take(d_, n + 1) || !d_.u_map_factor_pos.take(d_, size - in_l)) return false;
      for (int64_t j = 0; j <= n; ++j) d_.u_map_column_start[j] = next[n + j] - in_l + 1;
    }
    for (const bool diagonal : {true, false})  // a column begins with its diagonal
      for (int64_t e = 0; e < targets_.size(); ++e) {
        const Target& t = targets_[e];
        if (t.diagonal != diagonal || t.column < 0) continue;
        const I place = next[t.in_u * n + t.column]++;
        d_.map_input_pos[place] = e + 1;
        (t.in_u ? d_.u_map_factor_pos[place - in_l] : d_.map_factor_pos[place]) = t.position;
      }
    return true;
  }

  SolverData<I>& d_;
  const Graph<I> stored_;
  const I* const whole_rows_;
  const bool* const wanted_panels_;
  Layout<I> layout_;
  Array<Line> lines_;
  Array<Target> targets_;
};

}  // namespace

template <class I>
bool make_value_map(SolverData<I>& data, Graph<I> stored) {
  if (data.method().has_u() || data.storage == Storage::vbsr) return EntryMapper<I>(data, stored).run();
  return map_triangle(data, stored);
}

template <class I>
bool map_whole_rows(SolverData<I>& data, Graph<I> entries, const I* rows, const bool* wanted_panels) {
  return EntryMapper<I>(data, entries, rows, wanted_panels).run();
}

#define INSTANTIATE(b, I)                                                        \
  template bool map_whole_rows(SolverData<I>&, Graph<I>, const I*, const bool*); \
  template bool make_value_map(SolverData<I>&, Graph<I>);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
