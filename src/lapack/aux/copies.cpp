// lacpy, laset and lascl: copies, sets and scales a matrix, each thread its own columns. Of the first two also one of
// its triangles.
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

#include "core/lapack/threads.h"
#include "core/service/data_call.h"
#include "core/service/data_rates.h"
#include "core/transpose/kernels.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr double bytes_a_microsecond = 60'000;

// That one thread takes to read and write a matrix.
template <class T>
double time_to_change(int64_t m, int64_t n) {
  return core::time_to_read(2.0 * static_cast<double>(m) * static_cast<double>(n) * sizeof(T));
}

// Calls column(j, rows) for the part of each column that `uplo` selects, the diagonal included.
template <class Column>
void on_columns(ozr_letter uplo, int64_t m, int64_t n, int64_t threads, Column column) {
  const bool upper = is(uplo, 'U'), lower = is(uplo, 'L');
  run_team(threads, [&](Team team) {
    if (upper) {
      on_triangle_columns(n, team, [&](int64_t j) { column(j, Range{0, std::min(j + 1, m)}); });
    } else if (lower) {
      on_triangle_columns(std::min(m, n), team, [&](int64_t j) { column(j, Range{j, m - j}); });
    } else {
      const Range r = block_split(n, team.size, team.rank);
      for (int64_t j = r.first; j < r.end(); ++j) column(j, Range{0, m});
    }
  });
}

// Whether one matrix lies behind the other, or both are blocks of a third that share no element.
template <class T>
bool apart(int64_t m, int64_t n, const T* a, int64_t lda, const T* b, int64_t ldb) {
  const std::less_equal<const T*> before;
  if (before(a + (n - 1) * lda + m, b) || before(b + (n - 1) * ldb + m, a)) return true;
  if (lda != ldb || lda < 2 * m) return false;
  const size_t distance = std::abs(reinterpret_cast<const char*>(b) - reinterpret_cast<const char*>(a));
  const size_t stride = lda * sizeof(T), column = m * sizeof(T), between = distance % stride;
  return between >= column && between + column <= stride;
}

// Between matrices that overlap: first the columns that move down in memory, then the others from the last one back. So
// all are read before anything is written there.
template <class T>
void copy_in_order(ozr_letter uplo, int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
  const bool upper = is(uplo, 'U'), lower = is(uplo, 'L');
  const int64_t columns = lower ? std::min(m, n) : n;
  const auto copy = [=](int64_t j, bool down) {
    const int64_t first = lower ? j : 0, end = upper ? std::min(j + 1, m) : m;
    const T* const from = a + j * lda + first;
    T* const to = b + j * ldb + first;
    if ((to < from) == down) std::memmove(to, from, (end - first) * sizeof(T));
  };
  for (int64_t j = 0; j < columns; ++j) copy(j, true);
  for (int64_t j = columns - 1; j >= 0; --j) copy(j, false);
}

bool is_whole(ozr_letter uplo) { return !is(uplo, 'U') && !is(uplo, 'L'); }

template <class T>
void lacpy(ozr_letter uplo, ozr_in m, ozr_in n, const T* a, ozr_in lda, T* b, ozr_in ldb) {
  if (*m <= 0 || *n <= 0) return;
  const core::DataCall call(threads_for(time_to_change<T>(*m, *n)),
                            {core::Elements::matrix(*m, *n, a, *lda), core::Elements::matrix(*m, *n, b, *ldb)});
  const int64_t threads = call.threads();
  if (!apart(*m, *n, a, *lda, b, *ldb)) return copy_in_order(uplo, *m, *n, a, *lda, b, *ldb);
  if (threads <= 1 && is_whole(uplo) && *lda == *m && *ldb == *m) return void(std::copy_n(a, *m * *n, b));
  if (threads <= 1) return kernel::lacpy(uplo, m, n, a, lda, b, ldb);
  OZR_ROAD("lapack.lacpy.columns");
  on_columns(uplo, *m, *n, threads, [&](int64_t j, Range rows) {
    std::copy_n(a + j * *lda + rows.first, rows.count, b + j * *ldb + rows.first);
  });
}

// Numbers are copied as they lie in memory: the compiler makes vectors of single ones only.
template <class T>
using Cell = std::conditional_t<std::is_same_v<T, cfloat>, double, T>;

template <class T>
OZR_HOT void set_columns(bool upper, bool lower, int64_t m, Range columns, Cell<T> outside, Cell<T> diagonal,
                         Cell<T>* a, int64_t lda) {
  const bool in_one = !upper && !lower && lda == m;
  const int64_t first = columns.first, last = lower ? std::min(m, columns.end()) : columns.end();
  for (int64_t j = first; j < last; ++j) {
    Cell<T>* const column = a + j * lda;
    const int64_t end = in_one ? (j == first ? m * columns.count : 0) : upper ? std::min(j, m) : m;
    for (int64_t i = lower ? j + 1 : 0; i < end; ++i) column[i] = outside;
    if (j < m) column[j] = diagonal;
  }
}

template <class T>
void laset(ozr_letter uplo, ozr_in m, ozr_in n, const T* alpha, const T* beta, T* a, ozr_in lda) {
  if (*m <= 0 || *n <= 0) return;
  const bool upper = is(uplo, 'U'), lower = is(uplo, 'L');
  const double bytes = static_cast<double>(*m) * *n * sizeof(T) / (upper || lower ? 2 : 1);
  const int64_t threads = threads_for(bytes / bytes_a_microsecond, {.late = 3});
  const auto set = [&](Range columns) {
    set_columns<T>(upper, lower, *m, columns, std::bit_cast<Cell<T>>(*alpha), std::bit_cast<Cell<T>>(*beta),
                   reinterpret_cast<Cell<T>*>(a), *lda);
  };
  if (threads <= 1) return set({0, *n});
  OZR_ROAD("lapack.laset.columns");
  run_team(threads, [&](Team team) {
    if (upper || lower) on_triangle_columns(lower ? std::min(*m, *n) : *n, team, [&](int64_t j) { set({j, 1}); });
    else set(block_split(*n, team.size, team.rank));
  });
}

// What all elements are multiplied by. Nothing if it takes several steps, as the factor itself would be too large or
// too small.
template <class R>
std::optional<R> factor_of(const R* from, const R* to) {
  constexpr int64_t zero = 0, one = 1;
  constexpr R most = sizeof(R) == 8 ? 0x1p900 : 0x1p100f;
  R factor = 1;
  int64_t status;
  kernel::lascl("G", &zero, &zero, from, to, &one, &one, &factor, &one, &status);
  const R size = std::abs(factor);
  return status == 0 && size > 1 / most && size < most ? std::optional(factor) : std::nullopt;
}

template <class T>
void lascl(ozr_letter type, ozr_in kl, ozr_in ku, const real_t<T>* from, const real_t<T>* to, ozr_in m, ozr_in n, T* a,
           ozr_in lda, int64_t* info) {
  constexpr int64_t few = 64;  // elements that take no longer than to ask for the factor
  const bool whole = is(type, 'G') && *m > 0 && *n > 0 && *lda >= *m && *m * *n > few;
  const auto factor = whole ? factor_of(from, to) : std::nullopt;
  if (!factor) return kernel::lascl(type, kl, ku, from, to, m, n, a, lda, info);
  *info = 0;
  const core::DataCall call(threads_for(time_to_change<T>(*m, *n), {}, *n), {core::Elements::matrix(*m, *n, a, *lda)});
  if (call.threads() > 1) OZR_ROAD("lapack.lascl.columns");
  run_team(call.threads(), [&](Team team) {
    const Range mine = block_split(*n, team.size, team.rank);
    T* const first = a + mine.first * *lda;
    kernel::omatcopy2_seq('C', 'N', *m, mine.count, *factor, first, *lda, 1, first, *lda, 1);
  });
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##lacpy, lacpy<T>, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in)       \
  OZR_EXPORT(void, ozr_lapack_##p##laset, laset<T>, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*, ozr_in)     \
  OZR_EXPORT(void, ozr_lapack_##p##lascl, lascl<T>, ozr_letter, ozr_in, ozr_in, const real_t<T>*, const real_t<T>*, \
             ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
