// Right sides into the order of a factor, and solutions back.
#include "core/solver/threaded/permute.h"

#include "common/splits.h"
#include "common/team.h"
#include "ozr/solver.h"

namespace ozr::solver {
namespace {

using threaded::GatherArguments;
using threaded::ScatterArguments;

// Moves right sides from the caller's row order into x and solutions back, scaling the values on
// the way. A RowMap finds the caller's row and scale for each row of the factor, and a team shares
// either the rows or the columns. The scatter writes into b, or by way of the work array back into
// x.
constexpr int64_t rows_per_thread = 4096;

// Which row of the caller belongs to a row of the factor, and its scale.
template <class I, class T>
struct RowMap {
  int64_t n;
  Range rows;  // of the factor, that are moved
  const I* perm;
  const I* q = nullptr;
  const real_t<T>* scales = nullptr;
  bool divide = false;

  // The caller's vector meets the rows of a general matrix (Q, and the second set of scales) or its columns.
  template <class Arguments>
  RowMap(const Arguments& a, bool meets_rows, bool may_divide) : n(*a.n), perm(a.perm) {
    // The first row counts from one: row 8 of 10 gives the range from 7 with 3 rows, and a first
    // row past the end gives an empty one.
    rows = {*a.first_row - 1, std::max<int64_t>(0, n - *a.first_row + 1)};
    // Without scaling Q is left out too, and perm alone maps the rows.
    if (*a.scaling < 1) return;
    q = meets_rows ? a.q : nullptr;
    scales = meets_rows ? a.scales + n : a.scales;
    divide = may_divide && *a.divide != 0;
  }

  // Applies perm, then Q, both counted from one: perm[i] = 3 and q[2] = 5 give row 4.
  int64_t outer(int64_t i) const { return q ? q[perm[i] - 1] - 1 : perm[i] - 1; }
  // The scales are indexed by the caller's row, not by that of the factor.
  T scaled(T value, int64_t row) const { return !scales ? value : divide ? value / scales[row] : value * scales[row]; }
  Range share(Team team) const {
    const Range part = block_split(rows.count, team.size, team.rank);
    return {rows.first + part.first, part.count};
  }
  // Keeps small systems from spreading over many threads: 10000 rows allow 2, even if 8 are
  // offered.
  int64_t threads_for_rows(int64_t most) const { return std::min(most, rows.count / rows_per_thread); }
};

// Compares type numbers, and so depends on the order of the constants.
bool has_row_scales(int64_t type) { return type >= OZR_SOLVER_REAL_GENERAL; }

// The team shares the rows of these columns.
template <class I, class T>
void gather(const GatherArguments<I, T>& a, const RowMap<I, T> map, Range columns, Team team) {
  const Range rows = map.share(team);
  for (int64_t c = columns.first; c < columns.end(); ++c) {
    const T* const b = a.b + c * map.n;
    T* const x = a.x + c * map.n;
    for (int64_t i = rows.first; i < rows.end(); ++i) x[i] = map.scaled(b[map.outer(i)], map.outer(i));
  }
}

template <class I, class T>
void scatter(const ScatterArguments<I, T>& a, const RowMap<I, T> map, Range columns, Team team, T* work) {
  const Range rows = map.share(team);
  for (int64_t c = columns.first; c < columns.end(); ++c) {
    T* const x = a.x + c * map.n;
    // In x itself a write could destroy a value that is still to be moved, so the column goes
    // through work.
    T* const to = *a.into_b ? a.b + c * map.n : work;
    for (int64_t i = rows.first; i < rows.end(); ++i) to[map.outer(i)] = map.scaled(x[i], map.outer(i));
    if (*a.into_b) continue;
    // No thread may write to x before all have read their rows of it and filled work.
    team.barrier();
    // If all rows move, work is filled completely and can be copied in plain shares. Otherwise
    // only the rows just written hold values, so each thread takes back its own.
    if (map.rows.first == 0) std::copy_n(work + rows.first, rows.count, x + rows.first);
    else
      for (int64_t i = rows.first; i < rows.end(); ++i) x[map.outer(i)] = work[map.outer(i)];
    // The next column reuses work, so all must have copied this one; after the last there is
    // nothing to protect.
    if (c + 1 < columns.end()) team.barrier();
  }
}

template <bool ByRows, class I, class T>
void gather_all(const GatherArguments<I, T>& a) {
  const int64_t nrhs = *a.nrhs;
  if (nrhs < 1) return;
  const bool general = has_row_scales(*a.type);
  // In a plain solve b belongs to the rows of the matrix. General types do not divide here.
  const RowMap<I, T> map(a, general && *a.transpose == 0, !general);
  run_team(ByRows ? map.threads_for_rows(*a.threads) : std::min<int64_t>(*a.threads, nrhs), [&](Team team) {
    if (ByRows) gather(a, map, {0, nrhs}, team);
    else gather(a, map, block_split(nrhs, team.size, team.rank), Team{});
  });
}

template <bool ByRows, class I, class T>
void scatter_all(const ScatterArguments<I, T>& a) {
  // The caller sees the reduced count, even if the call then returns without moving anything.
  if (!ByRows) *a.threads = std::min({*a.threads, *a.nrhs, *a.most_threads});
  const int64_t nrhs = *a.nrhs;
  if (nrhs < 1 || (*a.into_b != 0 && *a.into_b != 1)) return;
  // The solution belongs to the columns in a plain solve, and to the rows only in a transposed
  // one.
  const RowMap<I, T> map(a, has_row_scales(*a.type) && *a.transpose > 0, true);
  run_team(ByRows ? map.threads_for_rows(*a.threads) : *a.threads, [&](Team team) {
    if (ByRows) scatter(a, map, {0, nrhs}, team, a.work);
    else
      scatter(a, map, block_split(nrhs, team.size, team.rank), Team{},
              *a.into_b ? nullptr : a.work + team.rank * map.n);
  });
}

}  // namespace

// clang-format off
#define EXPORT_FORMS(prefix, I, T) \
  OZR_EXPORT_DRIVER(void, prefix##fwgath_quorbex, gather_all<false>, GatherArguments, OZR_QBX_GATHER, I, T) \
  OZR_EXPORT_DRIVER(void, prefix##fwgath_quorbex_kxn, gather_all<true>, GatherArguments, OZR_QBX_GATHER, I, T) \
  OZR_EXPORT_DRIVER(void, prefix##bwscat_quorbex, scatter_all<false>, ScatterArguments, OZR_QBX_SCATTER, I, T) \
  OZR_EXPORT_DRIVER(void, prefix##bwscat_quorbex_kxn, scatter_all<true>, ScatterArguments, OZR_QBX_SCATTER, I, T)
#define EXPORT_BUILD(b, I, R) \
  EXPORT_FORMS(ozr_qbx_##b##psol_, I, R) EXPORT_FORMS(ozr_qbx_##b##c_psol_, I, std::complex<R>)
OZR_FOR_SOLVER(EXPORT_BUILD)
// clang-format on

}  // namespace ozr::solver
