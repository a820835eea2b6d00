// Private copies of a matrix's arrays, and sorted rows.
#include <atomic>

#include "core/service/data_rates.h"
#include "sparse/row_teams.h"
#include "sparse/utilities.h"
#include "spblas/sort_row.h"

namespace ozr::sparse {
namespace {

// Sorts in place, so borrowed arrays of the caller are reordered themselves.
template <class T, class I>
int order(Handle<T, I>& h) {
  if (h.format == OZR_SPARSE_COO) return OZR_SPARSE_NOT_SUPPORTED;
  if (!h.inner->col_index) return OZR_SPARSE_SUCCESS;  // no entries, or only counted so far
  sort_rows(*h.inner);
  return OZR_SPARSE_SUCCESS;
}

// After this the handle no longer depends on the caller's arrays. Copies are forgotten first, and
// only while the arrays are still borrowed; a second call finds them owned and changes nothing.
template <class H>
int copy_arrays(H* a) {
  if (!a || a->format == OZR_SPARSE_COO) return OZR_SPARSE_INTERNAL_ERROR;
  return visit(a, [](auto& h) {
    if (!h.inner->owns_arrays()) h.forget_copies();  // they may borrow the caller's arrays, which may go
    return make_private(*h.inner);
  });
}

// Looks at some rows together, without a branch for each entry.
template <class T, class I>
bool rows_are_sorted(const Rows<T, I>& given) {
  // The flag is looked at once in 64 rows, so a thread does at most that much needless work after
  // another has found a fall.
  constexpr int64_t together = 64;
  std::atomic<bool> sorted{true};
  run_team(threads_for(given, 1), [&, a = given](Team team) {
    const Range mine = rows_by_work(a, team.size, team.rank);
    // Relaxed order is enough: the flag only ever goes from true to false, and seeing it late
    // costs time, not the right answer.
    for (int64_t i = mine.first; i < mine.end() && sorted.load(std::memory_order_relaxed);) {
      I falls = 0;
      for (const int64_t stop = std::min(i + together, mine.end()); i < stop; ++i)
        for (int64_t p = a.first(i) + 1, end = a.end(i); p < end; ++p)
          falls |= spblas::is_after(a.col_index[p - 1], a.col_index[p]);
      if (falls) sorted = false;
    }
  });
  return sorted;
}

}  // namespace

// The copy has its rows one after another without gaps, whatever the source looks like. Null means
// no memory.
template <class T, class I>
Owned<Matrix<T, I>> copy_of(const Rows<T, I>& a) {
  auto copy = Matrix<T, I>::shaped(a);
  if (!copy) return nullptr;
  const Rows<T, I>& c = *copy;
  // Rows without gaps keep their starts. Otherwise lengths are added up: rows at 0 to 2 and 5 to 6
  // become 0 to 2 and 2 to 3.
  const bool closed = a.three_array();
  if (closed) std::copy_n(a.row_start, a.rows + 1, c.row_start);
  else
    for (int64_t i = 0; i < a.rows; ++i) c.row_end[i] = c.row_start[i] + (a.row_end[i] - a.row_start[i]);
  // The row starts have to be complete by now, as nnz is read from them.
  if (!copy->take_entries(c.nnz(), a.values)) return nullptr;
  // With double values, 4-byte indices and 2 by 2 blocks this is 4 + 32 = 36 bytes an entry.
  const auto bytes = static_cast<double>(c.nnz()) * static_cast<double>(sizeof(I) + sizeof(T) * a.area());
  const int64_t elements = a.rows + span(a) * a.area();
  run_team(threads_for(elements, core::time_to_read(bytes), {.late = 6}), [&](Team team) {
    const Range mine = rows_by_work(a, team.size, team.rank);
    for (int64_t i = mine.first, next; i < mine.end(); i = next) {
      // Rows that touch are copied in one go. With starts 0, 3, 9 and ends 3, 7, 12, rows 0 and 1
      // form one run and row 2 another. Inside a run the copy has the same distances, so one
      // offset serves for all of it.
      next = closed ? mine.end() : i + 1;
      while (next < mine.end() && a.row_start[next] == a.row_end[next - 1]) ++next;  // up to a gap
      std::copy(a.col_index + a.first(i), a.col_index + a.end(next - 1), c.col_index + c.first(i));
      if (a.values) std::copy(a.block(a.first(i)), a.block(a.end(next - 1)), c.block(c.first(i)));
    }
  });
  return copy;
}

// The matrix changes only after the whole copy exists, so a lack of memory leaves it as it was.
template <class T, class I>
int make_private(Matrix<T, I>& a) {
  if (a.owns_arrays()) return OZR_SPARSE_SUCCESS;
  const auto copy = copy_of(a);
  if (!copy) return OZR_SPARSE_NO_MEMORY;
  a.own_start = std::move(copy->own_start);
  a.own_index = std::move(copy->own_index);
  a.own_values = std::move(copy->own_values);
  // Comes after the moves, since it turns the matrix to the arrays that they brought.
  a.use_own_arrays();
  return OZR_SPARSE_SUCCESS;
}

// Rows with separate ends are closed up by way of a private copy, which has no gaps.
template <class T, class I>
int make_compact(Matrix<T, I>& a) {
  return a.three_array() ? OZR_SPARSE_SUCCESS : make_private(a);
}

// Works on the arrays that the view points to, so whoever calls it must be allowed to change them.
template <class T, class I>
void sort_rows(const Rows<T, I>& given) {
  // To look at a row takes far less than to sort it. A few tell what most need.
  constexpr int64_t samples = 8;
  bool sorted = true;
  for (int64_t s = 0; s < samples && given.rows > 0 && sorted; ++s) {
    // With 81 rows this looks at rows 0, 10, 20 and so on to 70.
    const int64_t i = s * (given.rows - 1) / samples;
    sorted = std::is_sorted(given.col_index + given.first(i), given.col_index + given.end(i));
  }
  // The guess only sets the team size; each row is still handed to sort_row. A scalar entry counts
  // as 1 element if the samples are sorted and as 14 if not, a 2 by 2 block as 3 or 20.
  const int64_t area = given.area(), elements_an_entry = sorted ? std::min<int64_t>(area, 3) : 12 + 2 * area;
  for_rows(given, elements_an_entry, [a = given](int64_t i) {
    const int64_t first = a.first(i);
    spblas::sort_row(a.col_index + first, a.values ? a.block(first) : nullptr, a.end(i) - first, a.area());
  });
}

// The caller's arrays are never reordered: unsorted rows are copied first and sorted in the copy.
// Rows found in order may stay borrowed.
template <class T, class I>
int make_sorted(Matrix<T, I>& a) {
  if (!a.sorted && !rows_are_sorted(a)) {
    if (const int status = make_private(a)) return status;
    sort_rows(a);
  }
  a.sorted = true;
  return make_compact(a);
}

template <class T, class I>
int make_sorted_form(Handle<T, I>& h) {
  if (h.sorted) return OZR_SPARSE_SUCCESS;
  // Starts as a second matrix over the handle's arrays, and gets its own only if make_sorted has
  // to sort or close gaps. The handle takes it only once that has succeeded.
  auto a = make<Matrix<T, I>>(h.arrays());
  if (const int status = a ? make_sorted(*a) : int{OZR_SPARSE_NO_MEMORY}) return status;
  h.sorted = std::move(a);
  return OZR_SPARSE_SUCCESS;
}

// clang-format off
#define INSTANTIATE(w, p, T, I)                                                                   \
  template Owned<Matrix<T, I>> copy_of(const Rows<T, I>&);                                        \
  template int make_private(Matrix<T, I>&);                                                       \
  template int make_compact(Matrix<T, I>&);                                                       \
  template int make_sorted(Matrix<T, I>&);                                                        \
  template int make_sorted_form(Handle<T, I>&);                                                   \
  template void sort_rows(const Rows<T, I>&);
OZR_FOR_SPARSE(INSTANTIATE)

#define EXPORT(w, I)                                                                                         \
  extern "C" OZR_API int32_t ozr_sparse_order_##w(Opaque<I>* a) { return visit(a, [](auto& h) { return order(h); }); } \
  OZR_EXPORT(int32_t, ozr_sparse_copy_sparse_matrix_##w, copy_arrays, Opaque<I>*)
OZR_FOR_WIDTHS(EXPORT)
// clang-format on

}  // namespace ozr::sparse
