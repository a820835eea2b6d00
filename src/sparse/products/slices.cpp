// Measures and fills the sliced layouts. Each slice is filled by the thread that will multiply with it.
#include "sparse/products/slices.h"

#include <atomic>
#include <limits>

namespace ozr::sparse {
namespace {

// Calls f(row in the slice, entry of that row, position) for the entries of a slice. Without an order its rows follow
// each other.
template <class T, class I, class F>
void for_entries(const Rows<T, I> a, const SliceIndex* order, int64_t slice, F f) {
  const int64_t top = slice * slice_height;
  for (int64_t r = 0; r < std::min<int64_t>(slice_height, a.rows - top); ++r) {
    const int64_t row = order ? order[top + r] : top + r;
    for (int64_t first = a.first(row), end = a.end(row), k = first; k < end; ++k) f(r, k - first, k);
  }
}

// The diagonals of one slice. Every thread has a table, which is as large as the fullest slice
// needs.
class Diagonals {
 public:
  template <class T, class I>
  [[nodiscard]] bool take(int64_t threads, const Rows<T, I>& a) {
    int64_t most = 1;
    for (int64_t top = 0; top < a.rows; top += slice_height)
      most = std::max<int64_t>(most, a.end(std::min(a.rows, top + slice_height) - 1) - a.first(top));
    while (size_ < 2 * most) size_ *= 2;
    // One very long row: its slice would be mostly zeros, and the tables larger than the matrix.
    if (constexpr int64_t little = 100'000; threads * size_ > std::max(span(a), little)) return false;
    return cells_.take(threads * size_, Cell{-1, 0, 0});
  }

  // The rows of a slice with an entry on this diagonal, as bits; it has the column of the first row. Calls begin()
  // where it is new.
  template <class Begin>
  uint8_t& rows_on(int64_t thread, int64_t slice, int64_t column, Begin begin) const {
    Cell* const table = cells_.data() + thread * size_;
    uint64_t at = column * 0x9e3779b97f4a7c15u >> 20;
    while (table[at &= size_ - 1].slice == slice && table[at].column != column) ++at;
    if (table[at].slice != slice) table[at] = {slice, column, 0}, begin();
    return table[at].rows;
  }

 private:
  struct Cell {
    int64_t slice, column;
    uint8_t rows;
  };
  int64_t size_ = 16;
  Array<Cell> cells_;
};

// Counts the steps of each slice, and adds them up. A diagonal has no place for repeated entries: their sum could meet
// an infinity where each of them gives another one.
template <class T, class I>
bool count_steps(const Rows<T, I>& a, Slices<T>& of) {
  const int64_t threads = threads_for(a);
  const SliceIndex* const order = of.order.data();
  Diagonals diagonals;
  if (!of.start.take(of.count + 1) || (of.layout == SliceLayout::dia && !diagonals.take(threads, a))) return false;
  std::atomic<bool> repeated{false};
  run_team(threads, [&](Team team) {
    const Range mine = block_split(of.count, team.size, team.rank);
    for (int64_t s = mine.first; s < mine.end(); ++s) {
      int64_t steps = 0;
      if (of.layout == SliceLayout::esb) {
        for (int64_t k = s * slice_height; k < std::min(a.rows, (s + 1) * slice_height); ++k)
          if (const int64_t i = order ? order[k] : k; a.end(i) - a.first(i) > steps) steps = a.end(i) - a.first(i);
      } else {
        for_entries(a, nullptr, s, [&](int64_t r, int64_t, int64_t k) {
          uint8_t& rows = diagonals.rows_on(team.rank, s, a.column(k) - r, [&] { ++steps; });
          if (rows >> r & 1) repeated = true;
          rows |= 1 << r;
        });
      }
      of.start[s + 1] = steps;
    }
  });
  of.start[0] = 0;
  std::partial_sum(of.start.data(), of.start.data() + of.count + 1, of.start.data());
  return !repeated;
}

// Rows of like length come into the same slices, and stay near their old place.
template <class T, class I>
bool sort_by_length(const Rows<T, I>& a, Array<SliceIndex>& order) {
  constexpr int64_t window = 64 * slice_height;
  if (!order.take(a.rows)) return false;
  run_team(threads_for(a), [&](Team team) {
    const Range mine = block_split((a.rows + window - 1) / window, team.size, team.rank);
    for (int64_t w = mine.first; w < mine.end(); ++w) {
      SliceIndex* const first = order.data() + w * window;
      SliceIndex* const end = order.data() + std::min(a.rows, (w + 1) * window);
      std::iota(first, end, static_cast<SliceIndex>(w * window));
      std::stable_sort(first, end,
                       [&](SliceIndex i, SliceIndex j) { return a.end(i) - a.first(i) > a.end(j) - a.first(j); });
    }
  });
  return true;
}

// Padding has column 0.
template <class T, class I>
void fill_esb(const Rows<T, I>& a, int64_t slice, Slices<T>& to) {
  const int64_t first = to.start[slice] * slice_height;
  std::fill(&to.columns[first], to.columns.data() + to.start[slice + 1] * slice_height, SliceIndex(0));
  for_entries(a, to.order.data(), slice, [&](int64_t r, int64_t step, int64_t k) {
    to.columns[first + step * slice_height + r] = static_cast<SliceIndex>(a.column(k));
    to.values[first + step * slice_height + r] = a.values[k];
  });
}

template <class T, class I>
void name_diagonals(const Rows<T, I>& a, int64_t slice, const Diagonals& diagonals, int64_t thread, Slices<T>& to) {
  int64_t end = to.start[slice];
  for_entries(a, nullptr, slice, [&](int64_t r, int64_t, int64_t k) {
    const int64_t column = a.column(k) - r;
    diagonals.rows_on(thread, slice, column, [&] { to.columns[end++] = static_cast<SliceIndex>(column); });
  });
  std::sort(to.columns.data() + to.start[slice], to.columns.data() + end);
}

template <class T, class I>
void fill_dia(const Rows<T, I>& a, int64_t slice, Slices<T>& to) {
  const SliceIndex *const first = to.columns.data() + to.start[slice], *const end =
                                                                           to.columns.data() + to.start[slice + 1];
  const SliceIndex* step = first;
  for_entries(a, nullptr, slice, [&](int64_t r, int64_t, int64_t k) {
    const SliceIndex column = static_cast<SliceIndex>(a.column(k) - r);
    if (step == end || *step != column) step = std::lower_bound(first, end, column);
    to.values[(step - to.columns.data()) * slice_height + r] = a.values[k];
    ++step;  // as a rule it has the next entry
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

template <class T>
template <class I>
auto Slices<T>::measure(const Rows<T, I>& a, SliceLayout layout) -> Owned<Slices> {
  if (std::max(a.rows, a.cols) > std::numeric_limits<SliceIndex>::max()) return nullptr;
  if (layout == SliceLayout::dia && std::min(a.rows, a.cols) < slice_height) return nullptr;
  auto of = make<Slices>();
  if (!of) return nullptr;
  of->layout = layout;
  of->count = (a.rows + slice_height - 1) / slice_height;
  if (!count_steps(a, *of)) return nullptr;
  const int64_t entries = span(a);
  const bool many_zeros = 9 * of->steps() * slice_height > 10 * entries, short_rows = entries < 16 * a.rows;
  if (layout == SliceLayout::esb && many_zeros && short_rows && !(sort_by_length(a, of->order) && count_steps(a, *of)))
    return nullptr;
  return of;
}

template <class T>
template <class I>
auto Slices<T>::choose(const Rows<T, I>& a, bool dia_too) -> Owned<Slices> {
  const int64_t entries = span(a);
  const auto bytes = [](int64_t indices, int64_t values) {
    return double(indices) * sizeof(SliceIndex) + double(values) * sizeof(T);
  };
  const double csr_bytes = bytes(a.rows + 1 + entries, entries);
  if (dia_too)
    if (auto dia = measure(a, SliceLayout::dia);
        dia && bytes(dia->count + 1 + dia->steps(), dia->steps() * slice_height) < 1.05 * csr_bytes)
      return dia;
  auto esb = measure(a, SliceLayout::esb);
  if (!esb) return nullptr;
  const int64_t padded = esb->steps() * slice_height;
  const bool pays = esb->order ? 8 * padded < 10 * entries
                               : bytes(esb->count + 1 + padded, padded) < csr_bytes ||
                                     (entries >= 8 * a.rows && row_cost(a) >= 1.15 * padded);
  return pays ? std::move(esb) : nullptr;
}

template <class T>
template <class I>
bool Slices<T>::fill(const Rows<T, I>& a) {
  const auto threads = shares();
  Diagonals diagonals;
  if (layout == SliceLayout::dia && !diagonals.take(threads.count(), a)) return false;
  if (!columns.take(steps() * columns_of_step(layout)) || !values.take(steps() * slice_height)) return false;
  if (layout == SliceLayout::dia)
    threads.for_each([&](int64_t share, Range mine) {
      for (int64_t s = mine.first; s < mine.end(); ++s) name_diagonals(a, s, diagonals, share, *this);
    });
  renew(a);
  return true;
}

template <class T>
template <class I>
void Slices<T>::renew(const Rows<T, I>& a) {
  shares().for_each([&](int64_t, Range mine) {
    for (int64_t s = mine.first; s < mine.end(); ++s) {
      std::fill_n(values.data() + start[s] * slice_height, (start[s + 1] - start[s]) * slice_height, T(0));
      if (layout == SliceLayout::dia) fill_dia(a, s, *this);
      else fill_esb(a, s, *this);
    }
  });
}

#define INSTANTIATE(w, p, T, I)                                                 \
  template Owned<Slices<T>> Slices<T>::measure(const Rows<T, I>&, SliceLayout); \
  template Owned<Slices<T>> Slices<T>::choose(const Rows<T, I>&, bool);         \
  template bool Slices<T>::fill(const Rows<T, I>&);                             \
  template void Slices<T>::renew(const Rows<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
