// Scaled copies and transpositions of matrices on threads. Matrices of powers of two are cut into panels of both
// dimensions, others into bands along the lines of the result, or across them if they are few.
#include <algorithm>
#include <bit>

#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/transpose/kernels.h"
#include "ozr/serv.h"
#include "ozr/threaders.h"

namespace ozr {
namespace {

struct Panel {
  Range rows, columns;
};

// False when the sizes don't halve evenly down to one panel a thread.
bool panel_of(Team team, int64_t rows, int64_t columns, Panel& panel) {
  const auto power = [](int64_t v) { return v > 0 && std::has_single_bit(static_cast<uint64_t>(v)); };
  if (!power(team.size) || !power(rows) || !power(columns) || team.size / columns > rows) return false;
  int64_t across = 1;
  for (int64_t pieces = team.size; pieces > 1; pieces /= 2) {
    if (rows < columns) columns /= 2, across *= 2;
    else rows /= 2;
  }
  panel = {{team.rank / across * rows, rows}, {team.rank % across * columns, columns}};
  return true;
}

template <class T>
void omatcopy2(char ordering, char trans, int64_t rows, int64_t columns, T alpha, const T* a, int64_t lda,
               int64_t stridea, T* b, int64_t ldb, int64_t strideb) {
  const transposition::Layout layout(ordering, trans);
  if (!layout.known || rows < 1 || columns < 1) return;
  OZR_ROAD("transposition.copy");
  run_visible_team(ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL), [&](Team team) {
    Panel mine{{0, rows}, {0, columns}};
    if (!panel_of(team, rows, columns, mine)) {
      // A line of the result is a column of A exactly where one of order and operation turns it over.
      const bool by_columns = layout.by_rows == layout.transposed;
      Range &lines = by_columns ? mine.columns : mine.rows, &places = by_columns ? mine.rows : mine.columns;
      // A thread that transposes fewer lines reads little of each cache line that it fetches.
      const int64_t least = layout.transposed ? 8 : 1;
      Range& shared = lines.count < std::min(least * team.size, places.count) ? places : lines;
      shared = last_take_more(shared.count, team.size, team.rank);
      if (shared.empty()) return;
    }
    const auto element = [](int64_t i, int64_t j, bool by_rows, int64_t ld, int64_t stride) {
      return by_rows ? i * ld + j * stride : i * stride + j * ld;
    };
    const int64_t i = mine.rows.first, j = mine.columns.first;
    kernel::omatcopy2_seq(
        ordering, trans, mine.rows.count, mine.columns.count, alpha, a + element(i, j, layout.by_rows, lda, stridea),
        lda, stridea, b + element(layout.transposed ? j : i, layout.transposed ? i : j, layout.by_rows, ldb, strideb),
        ldb, strideb);
  });
}

template <class T, class Kernel>
int32_t square_in_place(int64_t n, T* a, int64_t lda, Kernel kernel) {
  constexpr int64_t line = 64, block = line / sizeof(T);
  if (reinterpret_cast<uintptr_t>(a) % line != 0 || n % block != 0 || lda % block != 0) return 0;
  int32_t done = 0;
  run_visible_team(ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL), [&](Team team) {
    if (team.size == 1 || n / block % team.size != 0) return;
    kernel(n, a, lda, team.rank, team.size);
    if (team.master()) done = 1;
  });
  return done;
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  extern "C" OZR_API void ozr_trans_ozr_##p##omatcopy2_par(char ordering, char trans, int64_t rows, int64_t cols,   \
                                                           T alpha, const T* a, int64_t lda, int64_t stridea, T* b, \
                                                           int64_t ldb, int64_t strideb) {                          \
    omatcopy2(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                                \
  }                                                                                                                 \
  extern "C" OZR_API int32_t ozr_trans_ozr_##p##imatcopy_square_t_par(int64_t n, T* a, int64_t lda,                 \
                                                                      ozr_##p##square_kernel kernel) {              \
    return square_in_place(n, a, lda, kernel);                                                                      \
  }
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr
