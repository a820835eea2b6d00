// Where the values of B go in a factor.
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

// Every entry goes to a column of the factor, in the order of the input. Then each panel finds the places of its rows.
//
// A "line" is a row and a column of the factor: a scalar one, or with blocks of one size, which are mapped whole, a
// block. The threads take parts of the input, whose number stays the same when a team is short.
template <class I>
class EntryMapper {
 public:
  EntryMapper(SolverData<I>& data, Graph<I> stored, const I* whole_rows = nullptr, const bool* wanted_panels = nullptr)
      : d_(data), stored_(stored), whole_rows_(whole_rows), wanted_panels_(wanted_panels), layout_(data.layout()) {
    layout_.block_size = 1;
    lines_ = layout_.order();
    const int64_t worth_their_counts = 4 * stored.size() / std::max<int64_t>(lines_, 1);
    parts_ = std::clamp<int64_t>(worth_their_counts, 1, threads_for(stored.size(), data.nthreads));
  }

  bool run() {
    if (!number_lines() || !counts_.take(d_, parts_ * columns()) || !has_diagonal_.take(d_, lines_, false) ||
        !starts_.take(d_, columns() + 1))
      return false;
    run_team(parts_, [&](Team team) {
      for_parts(team, [&](int64_t part) { count(part); });
      team.barrier();
      const Range mine = even_cuts(columns(), team.size, team.rank);
      for (int64_t c = mine.first; c < mine.end(); ++c) starts_[c + 1] = add_up(c);
    });
    starts_[0] = 0;
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());
    if (!take_map()) return false;
    Chunks panels(d_.supernode_count, 16);
    run_team(parts_, [&](Team team) {
      for_parts(team, [&](int64_t part) { fill(part); });
      team.barrier();
      I* const places = counts_.data() + team.rank * columns();  // the counts have done their work
      panels.share([&](int64_t k) { find_positions(k, places); });
    });
    return true;
  }

 private:
  // A column of L, or of U behind them; -1 for an entry that is left out.
  struct Target {
    I column, row;
    bool mirrored = false, diagonal = false;
  };

  bool lu() const { return d_.method().has_u(); }
  int64_t columns() const { return lu() ? 2 * lines_ : lines_; }

  bool number_lines() {
    const int64_t* const first = d_.vbsr_input_block_first.data();
    if (!line_of_.take(d_, lines_) || (first && !panel_of_.take(d_, lines_)) || (lu() && !panel_end_.take(d_, lines_)))
      return false;
    for_blocks(threads_for(d_.block_count, d_.nthreads), d_.block_count, [&](int64_t v) {
      const I block = d_.old_to_new[v] - 1;
      if (!first) line_of_[v] = block;
      else std::iota(&line_of_[first[v] - 1], line_of_.data() + first[v + 1] - 1, layout_.block_first[block] - 1);
    });
    for (int64_t k = 0; first && k < d_.supernode_count; ++k)
      std::fill_n(panel_of_.data() + layout_.first_column(k), layout_.width(k), k);
    for (int64_t k = 0, line = 0; lu() && k < d_.supernode_count; ++k)
      for (const int64_t end = line + layout_.width(k); line < end; ++line) panel_end_[line] = end;
    return true;
  }
  I panel_of(I line) const { return panel_of_ ? panel_of_[line] : d_.column_supernode[line] - 1; }

  Target target(I row, I column) const {
    if (row == column) return {column, row, false, true};
    if (column < row) return {column, row};
    if (!lu()) return {row, column, true};
    if (column < panel_end_[row]) return {column, row};
    return {static_cast<I>(lines_ + row), column};
  }

  // Of a symmetric entry and its image, the one in the row that is eliminated first counts.
  Target wanted_target(I row, I column) const {
    I row_line = line_of_[row], column_line = line_of_[column];
    if (!wanted_panels_[panel_of(std::min(row_line, column_line))] || (!lu() && column_line < row_line)) return {-1, 0};
    if (!lu() && column < row) std::swap(row_line, column_line);
    return target(row_line, column_line);
  }

  template <class Body>
  void for_parts(Team team, Body body) const {
    for (int64_t part = team.rank; part < parts_; part += team.size) body(part);
  }
  // visit(entry, target)
  template <class Visit>
  void for_entries(int64_t part, Visit visit) const {
    const Range rows = even_cuts(stored_.count, parts_, part);
    for (int64_t row = rows.first; row < rows.end(); ++row)
      for (int64_t e = stored_.starts[row]; e < stored_.starts[row + 1]; ++e) {
        const Target t = whole_rows_ ? wanted_target(whole_rows_[row], stored_.entries[e])
                                     : target(line_of_[row], line_of_[stored_.entries[e]]);
        if (t.column >= 0) visit(e, t);
      }
  }

  void count(int64_t part) {
    I* const counts = counts_.data() + part * columns();
    std::fill_n(counts, columns(), 0);
    for_entries(part, [&](int64_t, const Target& t) {
      if (t.diagonal) has_diagonal_[t.column] = true;
      else ++counts[t.column];
    });
  }
  // The entries of a column. The counts become the places of each part behind its diagonal.
  I add_up(int64_t column) {
    I sum = column < lines_ && has_diagonal_[column];
    for (int64_t part = 0; part < parts_; ++part) sum += std::exchange(counts_[part * columns() + column], sum);
    return sum;
  }

  bool take_map() {
    const I in_l = starts_[lines_], size = starts_[columns()];
    const auto take_starts = [&](Array<I>& to, const I* from) {
      if (!to.take(d_, d_.block_count + 1)) return false;
      for (int64_t b = 0; b <= d_.block_count; ++b)
        to[b] = from[layout_.block_first ? layout_.block_first[b] - 1 : b] - from[0] + 1;
      return true;
    };
    return take_starts(d_.map_column_start, starts_.data()) && d_.map_input_pos.take(d_, size) &&
           d_.map_factor_pos.take(d_, in_l) &&
           (!lu() ||
            (take_starts(d_.u_map_column_start, starts_.data() + lines_) && d_.u_map_factor_pos.take(d_, size - in_l)));
  }
  int64_t& position(int64_t place) const {
    const I in_l = starts_[lines_];
    return place < in_l ? d_.map_factor_pos[place] : d_.u_map_factor_pos[place - in_l];
  }

  // Instead of the positions, the rows.
  void fill(int64_t part) {
    I* const next = counts_.data() + part * columns();
    for_entries(part, [&](int64_t e, const Target& t) {
      const int64_t place = starts_[t.column] + (t.diagonal ? 0 : next[t.column]++);
      d_.map_input_pos[place] = e + 1;
      position(place) = t.mirrored ? -(t.row + int64_t{1}) : t.row + int64_t{1};
    });
  }

  void find_positions(int64_t k, I* places) {
    const int64_t first = layout_.first_column(k), width = layout_.width(k), height = layout_.height(k);
    const RowList<I> list = layout_.list(k);
    list.for_each_row({0, list.count}, [&, place = I{0}](int64_t row) mutable { places[row] = place++; });
    const auto in_column = [&](int64_t column, int64_t top) {
      for (int64_t p = starts_[column]; p < starts_[column + 1]; ++p) {
        int64_t& x = position(p);
        x = x < 0 ? -(top + places[-x - 1]) : top + places[x - 1];
      }
    };
    for (int64_t j = 0; j < width; ++j) {
      in_column(first + j, layout_.l_start(k) + j * height + 1);
      if (lu()) in_column(lines_ + first + j, layout_.u_start(k) + j * (height - width) - width + 1);
    }
  }

  SolverData<I>& d_;
  const Graph<I> stored_;
  const I* const whole_rows_;
  const bool* const wanted_panels_;
  Layout<I> layout_;
  int64_t lines_, parts_;
  Array<I> line_of_;    // of a row of B
  Array<I> panel_of_;   // of a line, with varying blocks
  Array<I> panel_end_;  // for LU: the line behind the panel of each line
  Array<I> counts_, starts_;
  Array<bool> has_diagonal_;
};

}  // namespace

template <class I>
bool make_value_map(SolverData<I>& data, Graph<I> stored) {
  return EntryMapper<I>(data, stored).run();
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
