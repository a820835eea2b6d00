// Checks of the user's matrix, and the copy of its pattern and values.
#include "core/solver/prepare/input.h"

#include <limits>
#include <numeric>

#include "common/team.h"
#include "core/service/service.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// visit(column, number of the value) for the entries of a scalar row that are read.
template <class I, class Visit>
void for_each_entry(const UserPattern<I>& user, int64_t row, Visit&& visit) {
  // A scalar row runs through one line of each block in its block row.
  const int64_t size = user.block_size, block_row = row / size, i = row % size;
  for (int64_t p = user.ia[block_row] - user.base; p < user.ia[block_row + 1] - user.base; ++p)
    for (int64_t j = 0; j < size; ++j) {
      const int64_t column = (user.ja[p] - user.base) * size + j;
      // Blocks on the diagonal come whole, so their part below it is passed over here.
      if (user.upper && column < row) continue;
      visit(column, p * size * size + (user.base == 0 ? i * size + j : j * size + i));
    }
}

}  // namespace

template <class I>
bool UserPattern<I>::is_prepared() const {
  if (block_size > 1) return false;
  // Strictly ascending columns also rule out repeats. An empty row fails, as it lacks its diagonal
  // entry.
  for (int64_t i = 0; i < rows; ++i) {
    bool has_diagonal = false;
    for (int64_t first = ia[i] - base, p = first; p < ia[i + 1] - base; ++p) {
      has_diagonal |= ja[p] == i + base;
      if (p > first && ja[p - 1] >= ja[p]) return false;
    }
    if (!has_diagonal) return false;
  }
  return true;
}

template <class I>
bool UserPattern<I>::fits() const {
  // Reckoned in double, since the product could overflow I. The bound also covers the room that
  // sort_rows() takes, at most (entries + rows) * size * size when the order is rows times the
  // block size.
  const double most_entries = 2.0 * (static_cast<double>(ia[rows] - base) + rows) * block_size * block_size;
  return most_entries < static_cast<double>(std::numeric_limits<I>::max());
}

template <class I>
bool UserPattern<I>::valid(int64_t columns) const {
  // The starts are checked first, because fits() and the loops rely on ia[rows]. A missing ja is
  // accepted if there are no entries.
  if (!starts_ascend() || !fits() || (ia[rows] > base && !ja)) return false;
  for (int64_t i = 0; i < rows; ++i)
    for (int64_t p = ia[i] - base; p < ia[i + 1] - base; ++p)
      if (ja[p] < (upper ? i : 0) + base || ja[p] >= columns + base) return false;
  return true;
}

// Prints the first fault that it meets and returns. Rows and columns are named as the user counts
// them, with the base added back.
template <class I>
void UserPattern<I>::print_fault(int64_t columns) const {
  if (!ia || !ja) return void(ozr_serv_printf_s("Quorbex: ia or ja is missing\n"));
  if (ia[0] != base)
    return void(ozr_serv_printf_s(
        "Quorbex: ia[0] is %ld, not %ld: indices count from 0 with OZR_SOLVER_ZERO_BASED, else from 1\n",
        int64_t{ia[0]}, base));
  for (int64_t i = 0; i < rows; ++i) {
    if (ia[i + 1] < ia[i]) return void(ozr_serv_printf_s("Quorbex: row %ld ends before it begins\n", i + base));
    for (int64_t p = ia[i] - base; p < ia[i + 1] - base; ++p) {
      const int64_t column = ja[p] - base;
      if (column < 0 || column >= columns)
        return void(
            ozr_serv_printf_s("Quorbex: row %ld names column %ld, which is not there\n", i + base, column + base));
      if (upper && column < i)
        return void(
            ozr_serv_printf_s("Quorbex: row %ld has an entry below the diagonal, but only the upper triangle "
                              "belongs in a symmetric matrix\n",
                              i + base));
    }
  }
}

// Edges less rows, with each row taken to have its diagonal entry. A path through 5 rows has 13
// entries, 8 of them beside the diagonal: 4 edges, so the result is -1, as for any tree.
template <class I>
int64_t UserPattern<I>::cycles() const {
  const int64_t beside_diagonal = ia[rows] - base - rows;
  if (upper) return beside_diagonal - rows;
  // With this many entries the result is at least `rows` even if each edge is stored twice, so the
  // test for symmetry is left out.
  if (beside_diagonal >= 4 * rows) return beside_diagonal / 2 - rows;
  uint64_t one_sided = 0;  // the two entries of an edge cancel each other
  for (int64_t i = 0; i < rows; ++i)
    for (int64_t p = ia[i] - base; p < ia[i + 1] - base; ++p) {
      const uint64_t row = i, column = ja[p] - base, low = std::min(row, column), high = std::max(row, column);
      // Both entries of an edge give the same hash, as it is taken of the smaller and the larger
      // index. One is added and the other subtracted, so a symmetric pattern ends at 0. Unsigned
      // numbers may wrap here without harm.
      const uint64_t mixed = (low * 0x9e3779b97f4a7c15 ^ high) * 0xd6e8feb86659fd93, sum = mixed ^ mixed >> 32;
      if (row != column) one_sided += row < column ? sum : -sum;
    }
  // If some entry has no partner, each entry counts as an edge of its own.
  return (one_sided ? beside_diagonal : beside_diagonal / 2) - rows;
}

template <class I>
uint64_t UserPattern<I>::fingerprint() const {
  const auto weighted = [](const I* numbers, int64_t count) {
    uint64_t sum = 0;
    // Weights 1, 3, 5 and so on make the order count: 3, 5 gives 18, but 5, 3 gives 14. As they
    // are odd, a change of a single number always changes the sum, even when it wraps. Different
    // patterns can still share a fingerprint.
    for (int64_t k = 0; k < count; ++k) sum += static_cast<uint64_t>(numbers[k]) * (2 * k + 1);
    return sum;
  };
  return weighted(ia, rows + 1) * 0x9e3779b97f4a7c15 + weighted(ja, ia[rows] - base);
}

namespace {

// Most matrices come as the solver wants them.
template <class I>
bool copy_prepared(const UserPattern<I>& user, SolverData<I>& data, InputMap<I>& map) {
  const int64_t count = map.start[user.rows];
  if (!data.ia.take(data, user.rows + 1) || !data.ja.take(data, count) || !map.place.take(data, count)) return false;
  // With blocks of size 1 the starts of the values are the row starts counted from 0.
  std::copy(map.start.begin(), map.start.end(), data.ia.begin());
  run_team(threads_for_pass(data, count), [&](Team team) {
    const Range mine = block_split(count, team.size, team.rank);
    const I *const from = user.ja, base = user.base;
    I *const to = data.ja.data(), *const place = map.place.data();
    for (I p = mine.first; p < mine.end(); ++p) to[p] = from[p] - base, place[p] = p;
  });
  return true;
}

template <class I>
bool sort_rows(const UserPattern<I>& user, const I* source, bool whole_blocks, SolverData<I>& data, InputMap<I>& map) {
  // `added` is how many columns around the diagonal each row gets even if the user left them out:
  // the width of the whole block, or just the diagonal entry.
  const int64_t n = data.order, size = user.block_size, added = whole_blocks ? size : 1;
  const auto user_row = [&](int64_t i) { return source ? source[i] : i; };
  // Each row is sorted in room for all that it may hold, and moved together afterwards.
  Array<I> room, columns;
  if (!room.take(data, n + 1) || !data.ia.take(data, n + 1)) return false;
  room[0] = data.ia[0] = 0;
  for (int64_t i = 0; i < n; ++i) {
    const int64_t block_row = user_row(i) / size;
    room[i + 1] = room[i] + (user.ia[block_row + 1] - user.ia[block_row]) * size + added;
  }
  const int64_t threads = threads_for_pass(data, room[n]);
  if (!columns.take(data, room[n]) || !map.place.take(data, map.start[user.rows])) return false;
  // Values in the lower part of diagonal blocks are not visited below, so they keep -1 and
  // copy_values() leaves them out.
  if (user.upper && size > 1) std::fill(map.place.begin(), map.place.end(), -1);
  run_team(threads, [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      I* const first = &columns[room[i]];
      I* end = first;
      // For i = 5 and whole blocks of 3 the corner is 3, which adds columns 3, 4 and 5, or only 5
      // for an upper triangle.
      const int64_t corner = i - i % added;
      for (int64_t j = user.upper ? i : corner; j < corner + added; ++j) *end++ = j;
      for_each_entry(user, user_row(i), [&](int64_t column, int64_t) { *end++ = column; });
      std::sort(first, end);
      // For now this is the length of row i, without repeats. The sum after the team's work makes
      // row starts of the lengths.
      data.ia[i + 1] = std::unique(first, end) - first;
    }
  });
  std::partial_sum(data.ia.begin(), data.ia.end(), data.ia.begin());

  if (!data.ja.take(data, data.ia[n])) return false;
  run_team(threads, [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      I* const first = &data.ja[data.ia[i]];
      I* const end = std::copy_n(&columns[room[i]], data.ia[i + 1] - data.ia[i], first);
      for_each_entry(user, user_row(i), [&](int64_t column, int64_t value) {
        // The column is certain to be found, since the first pass put it into this row. Repeated
        // entries get the same place and are added up there.
        map.place[value] = std::lower_bound(first, end, column) - data.ja.data();
      });
    }
  });
  return true;
}

}  // namespace

template <class I>
bool copy_pattern(const UserPattern<I>& user, const I* source, bool whole_blocks, SolverData<I>& data,
                  InputMap<I>& map) {
  const int64_t n = data.order, size = user.block_size;
  if (!map.start.take(data, user.rows + 1)) return false;
  // Number of the first value in each block row: starts 1 and 3 with base 1 and blocks of 2 become
  // 0 and 8.
  for (int64_t i = 0; i <= user.rows; ++i) map.start[i] = (user.ia[i] - user.base) * size * size;
  // Rows taken from elsewhere by `source` can't use the plain copy, as their diagonal and order
  // are not those of the user's rows.
  const bool copied =
      !source && user.is_prepared() ? copy_prepared(user, data, map) : sort_rows(user, source, whole_blocks, data, map);
  if (!copied) return false;
  data.n = data.nrows_local = n;
  data.last_row = n - 1;
  data.nnz_local = data.ia[n];
  data.full_storage = !user.upper;
  return true;
}

template <class I, class T>
void copy_values(const SolverData<I>& data, const InputMap<I>& map, const T* user, T* values) {
  const int64_t count = data.ja.size(), rows = map.start.size() - 1;
  run_team(threads_for_pass(data, count), [&](Team team) {
    const Range cleared = block_split(count, team.size, team.rank);
    std::fill_n(values + cleared.first, cleared.count, T(0));
    // Clearing is split by entries and adding by rows, so without the barrier one thread could
    // wipe out what another has already added.
    team.barrier();
    const Range mine = block_split(rows, team.size, team.rank);  // repeats of an entry lie in one row
    const I* const place = map.place.data();
    T* const to = values;
    for (int64_t p = map.start[mine.first], end = map.start[mine.end()]; p < end; ++p)
      if (place[p] >= 0) to[place[p]] += user[p];
  });
}

#define INSTANTIATE_PATTERN(b, I) \
  template struct UserPattern<I>; \
  template bool copy_pattern(const UserPattern<I>&, const I*, bool, SolverData<I>&, InputMap<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE_PATTERN)
#define INSTANTIATE_VALUES(I, T) template void copy_values(const SolverData<I>&, const InputMap<I>&, const T*, T*);
OZR_FOR_SOLVER_TYPES(INSTANTIATE_VALUES)

}  // namespace ozr::solver
