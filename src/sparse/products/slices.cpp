// Measures and fills the sliced layouts. Each slice is filled by the thread that will multiply with it.
#include "sparse/products/slices.h"

namespace ozr::sparse {
namespace {

constexpr int most_esb_parts = 254, most_dia_parts = 126;

int64_t slice_count(int64_t rows) { return (rows + slice_height - 1) / slice_height; }

// Calls f(row in the slice, entry of that row, position) for the entries of a slice.
template <class T, class I, class F>
void for_entries(const Rows<T, I> a, int64_t slice, F f) {
  const int64_t top = slice * slice_height;
  for (int64_t r = 0; r < std::min<int64_t>(slice_height, a.rows - top); ++r)
    for (int64_t first = a.first(top + r), end = a.end(top + r), k = first; k < end; ++k) f(r, k - first, k);
}

// For each thread a number for each diagonal of a slice. The numbers only grow, so that they are cleared just once.
template <class I>
class Marks {
 public:
  [[nodiscard]] bool take(int64_t threads, int64_t columns) {
    length_ = columns + slice_height;
    return marks_.take(threads * length_) && cleared_.take(threads, false);
  }
  // Indexed by the column of the slice's first row; -1 at first.
  I* of(Team team) const {
    I* const mine = marks_.data() + team.rank * length_;
    if (!std::exchange(cleared_[team.rank], true)) std::fill_n(mine, length_, I(-1));
    return mine + slice_height;
  }

 private:
  int64_t length_ = 0;
  Array<I> marks_;
  Array<bool> cleared_;
};

// The first step of each slice, and their number. Null without memory.
template <class T, class I>
Array<int64_t> count_steps(const Rows<T, I>& a, SliceLayout layout) {
  const int64_t slices = slice_count(a.rows), threads = threads_for(a);
  Array<int64_t> start;
  Marks<I> marks;
  if (!start.take(slices + 1) || (layout == SliceLayout::dia && !marks.take(threads, a.cols))) return {};
  run_team(threads, [&](Team team) {
    const Range mine = block_split(slices, team.size, team.rank);
    for (int64_t s = mine.first; s < mine.end(); ++s) {
      int64_t steps = 0;
      if (layout == SliceLayout::esb) {
        for (int64_t i = s * slice_height; i < std::min(a.rows, (s + 1) * slice_height); ++i)
          steps = std::max(steps, a.end(i) - a.first(i));
      } else {
        I* const seen_in = marks.of(team);
        for_entries(a, s,
                    [&](int64_t r, int64_t, int64_t k) { steps += std::exchange(seen_in[a.column(k) - r], s) != s; });
      }
      start[s + 1] = steps;
    }
  });
  start[0] = 0;
  std::partial_sum(start.data(), start.data() + slices + 1, start.data());
  return start;
}

// Padding has column 0.
template <class T, class I>
void fill_esb(const Rows<T, I>& a, int64_t slice, Slices<T, I>& to) {
  const int64_t first = to.start[slice] * slice_height;
  std::fill(&to.columns[first], to.columns.data() + to.start[slice + 1] * slice_height, I(0));
  for_entries(a, slice, [&](int64_t r, int64_t step, int64_t k) {
    to.columns[first + step * slice_height + r] = static_cast<I>(a.column(k));
    to.values[first + step * slice_height + r] = a.values[k];
  });
}

// Repeated entries add up, as they do without a copy.
template <class T, class I>
void fill_dia(const Rows<T, I>& a, int64_t slice, I* step_of, Slices<T, I>& to) {
  const int64_t first = to.start[slice];
  int64_t end = first;
  for_entries(a, slice, [&](int64_t r, int64_t, int64_t k) {
    const int64_t column = a.column(k) - r;
    if (step_of[column] >= first) return;
    step_of[column] = static_cast<I>(first);
    to.columns[end++] = static_cast<I>(column);
  });
  std::sort(to.columns.data() + first, to.columns.data() + end);
  for (int64_t step = first; step < end; ++step) step_of[to.columns[step]] = static_cast<I>(step);
  for_entries(a, slice, [&](int64_t r, int64_t, int64_t k) {
    to.values[int64_t{step_of[a.column(k) - r]} * slice_height + r] += a.values[k];
  });
}

// What a product by rows costs, in entries: each row is rounded up to whole vectors, and one more for its sum.
template <class T, class I>
int64_t row_cost(const Rows<T, I>& a) {
  int64_t cost = 0;
  for (int64_t i = 0; i < a.rows; ++i) {
    const int64_t length = a.end(i) - a.first(i);
    cost += length <= 4 ? (length + 7) / 4 * 4 : (length + 15) / 8 * 8;
  }
  return cost;
}

}  // namespace

template <class T, class I>
std::optional<SliceLayout> Slices<T, I>::inspect(const Rows<T, I>& a) {
  const int64_t slices = slice_count(a.rows), entries = a.nnz();
  const Array<int64_t> esb = count_steps(a, SliceLayout::esb), dia = count_steps(a, SliceLayout::dia);
  if (!esb || !dia) return {};
  const auto bytes = [](int64_t indices, int64_t values) {
    return double(indices) * sizeof(I) + double(values) * sizeof(T);
  };
  const int64_t padded = esb[slices] * slice_height;
  const double csr_bytes = bytes(a.rows + 1 + entries, entries);
  if (bytes(slices + 1 + dia[slices], dia[slices] * slice_height) < 1.05 * csr_bytes) return SliceLayout::dia;
  if (bytes(slices + 1 + padded, padded) < csr_bytes) return SliceLayout::esb;
  if (entries >= 8 * a.rows && row_cost(a) >= 1.15 * padded) return SliceLayout::esb;
  return {};
}

template <class T, class I>
Owned<Slices<T, I>> Slices<T, I>::build(const Rows<T, I>& a, SliceLayout layout) {
  const bool dia = layout == SliceLayout::dia;
  if (dia && std::min(a.rows, a.cols) < slice_height) return nullptr;
  auto copy = make<Slices>();
  if (!copy || !(copy->start = count_steps(a, layout))) return nullptr;
  const int64_t slices = slice_count(a.rows), *const start = copy->start.data(), steps = start[slices];
  const int64_t parts = std::min(ozr_serv_get_max_threads(), dia ? most_dia_parts : most_esb_parts);
  const int64_t weight = dia ? 2 : slice_height;  // of a step, against an entry of a row
  Marks<I> marks;
  if (!copy->columns.take(steps * columns_of_step(layout)) || !copy->values.take(steps * slice_height) ||
      !copy->partition.cut(slices, parts, steps * weight,
                           [&](int64_t s) { return start[s] * columns_of_step(layout); }) ||
      (dia && !marks.take(copy->partition.parts(), a.cols)))
    return nullptr;
  copy->partition.for_parts(1, [&](Team team, int64_t, Range mine) {
    for (int64_t s = mine.first; s < mine.end(); ++s) {
      std::fill_n(copy->values.data() + start[s] * slice_height, (start[s + 1] - start[s]) * slice_height, T(0));
      if (dia) fill_dia(a, s, marks.of(team), *copy);
      else fill_esb(a, s, *copy);
    }
  });
  return copy;
}

#define INSTANTIATE(w, p, T, I) template struct Slices<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
