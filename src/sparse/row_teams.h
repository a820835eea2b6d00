// One pass of a team over the rows of a matrix, for work that grows with their entries.
#pragma once

#include "common/splits.h"
#include "common/team.h"
#include "core/service/regions.h"
#include "core/sparse/matrix.h"
#include "ozr/serv.h"
#include "spblas/line_shares.h"

namespace ozr::sparse {

// While the library may choose, a thread must be worth some thousand elements, and all together what the team costs.
// One thread takes so many microseconds for them.
inline int64_t threads_for(int64_t elements, double microseconds, core::TeamCost cost) {
  const int64_t threads = ozr_serv_get_max_threads();
  if (threads <= 1 || !ozr_serv_get_dynamic()) return threads;
  return core::useful_threads(std::clamp<int64_t>(elements / 8000, 1, threads), microseconds, cost);
}
inline int64_t threads_for(int64_t elements, double an_element = 5e-4) {
  return threads_for(elements, an_element * static_cast<double>(elements), {.late = 4});
}

// The positions from the first entry to the last, gaps included.
template <class T, class I>
int64_t span(const Rows<T, I>& a) {
  return a.rows > 0 ? a.end(a.rows - 1) - a.first(0) : 0;
}

// Most rows are then empty, or have one entry. Each still takes its time.
template <class T, class I>
bool mostly_empty(const Rows<T, I>& a) {
  return span(a) < a.rows;
}

template <class T, class I>
int64_t threads_for(const Rows<T, I>& a, int64_t elements_an_entry) {
  return std::clamp<int64_t>(a.rows, 1, threads_for(a.rows + span(a) * elements_an_entry));
}
template <class T, class I>
int64_t threads_for(const Rows<T, I>& a) {
  return threads_for(a, a.area());
}

using spblas::line_at_share;

// For line_at_share: the entries before each row, gaps included.
template <class T, class I>
auto entries_before(const Rows<T, I>& a) {
  return [a](int64_t row) { return row < a.rows ? a.first(row) - a.first(0) : span(a); };
}

// One of `parts` runs of rows of about equal work.
template <class T, class I>
Range rows_by_work(const Rows<T, I>& a, int64_t parts, int64_t part) {
  const int64_t first = line_at_share(a.rows, part, parts, entries_before(a));
  return {first, line_at_share(a.rows, part + 1, parts, entries_before(a)) - first};
}

// Calls f(row) for every row. Each thread has its own f: what that holds by value stays in registers.
template <class T, class I, class F>
void for_rows(const Rows<T, I>& a, int64_t elements_an_entry, F f) {
  run_team(threads_for(a, elements_an_entry), [&](Team team) {
    const Range mine = rows_by_work(a, team.size, team.rank);
    const F own = f;
    for (int64_t i = mine.first; i < mine.end(); ++i) own(i);
  });
}
template <class T, class I, class F>
void for_rows(const Rows<T, I>& a, F f) {
  for_rows(a, a.area(), f);
}

using spblas::lengths_vary;
template <class T, class I>
bool lengths_vary(const Rows<T, I>& a) {
  return lengths_vary(a.rows, [&](int64_t i) { return a.end(i) - a.first(i); });
}
// Whether short rows have many lengths, and are too many for the processor to learn: it guesses their ends wrong. On
// one thread a product with a transpose is then faster by default, as it goes through the matrix itself.
template <class T, class I>
bool has_uneven_rows(const Rows<T, I>& a) {
  return a.rows > 16000 && span(a) < 16 * a.rows && lengths_vary(a);
}

}  // namespace ozr::sparse
