// Q of a reduction to tridiagonal or bidiagonal form, formed (orgtr, orgbr; ung.. for complex elements) or applied
// (ormtr, ormbr; unm..). It is the Q of a QR, QL or LQ factorization, whose entries run on all threads, or it leaves
// one row alone and is such a Q on the others.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "core/lapack/kernels.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

// Makes room for the row and column that a Q of order n leaves alone, the first or the last ones: its reflectors, in
// columns or rows, move by one place.
enum class Moves { right, left, down };
// Writes the lone row and column as those of the identity, so that forming the Q of order n - 1
// beside them completes the result. Needs n >= 1. The diagonal of the other part keeps its old
// values, as a reflector's leading one is implied and not read.
template <class T>
void make_room(Moves moves, int64_t n, T* a, int64_t lda) {
  const int64_t alone = moves == Moves::left ? n - 1 : 0;
  // Each column is filled before it serves as a source itself, so `left` rises and `right` falls;
  // the other way round, one reflector would be copied over all the others. With n = 4, `right`
  // gives column 2 row 3 of column 1, then column 1 rows 2 and 3 of column 0. `down` shifts within
  // a column, from its end, as the ranges overlap.
  for (int64_t step = 1; step < n; ++step) {
    const int64_t j = moves == Moves::left ? step - 1 : n - step;
    T* const column = a + j * lda;
    if (moves == Moves::right) std::copy(column - lda + j + 1, column - lda + n, column + j + 1);
    else if (moves == Moves::left) std::copy_n(column + lda, j, column);
    else std::copy_backward(column, column + j - 1, column + j);
    column[alone] = T(0);
  }
  // Only now, because the last step of the loop still read a reflector from this column when
  // moving left or right.
  std::fill_n(a + alone * lda, n, T(0));
  a[alone * (lda + 1)] = T(1);
}

// The published drivers answer questions and report wrong arguments.

template <class T>
void orgtr(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, const T* tau, T* work, ozr_in lwork, int64_t* info) {
  const bool upper = is(uplo, 'u');
  const int64_t k = *n - 1;
  // All that the published code must handle is sorted out before make_room, which overwrites `a`:
  // after it, the published driver would find the reflectors in the wrong place. Orders 0 and 1 go
  // there too.
  if (!(upper || is(uplo, 'l')) || k < 1 || *lda < *n || *lwork < k)
    return kernel::orgtr(uplo, n, a, lda, tau, work, lwork, info);
  make_room(upper ? Moves::left : Moves::right, *n, a, *lda);
  if (upper) entry::orgql(&k, &k, &k, a, lda, tau, work, lwork, info);
  else entry::orgqr(&k, &k, &k, a + 1 + *lda, lda, tau, work, lwork, info);
}

template <class T>
void orgbr(ozr_letter vect, ozr_in m, ozr_in n, ozr_in k, T* a, ozr_in lda, const T* tau, T* work, ozr_in lwork,
           int64_t* info) {
  const bool q = is(vect, 'q');
  const int64_t order = q ? *m : *n, vectors = q ? *n : *m, rest = order - 1;
  // With order 5 and k = 5, Q has five reflectors and uses them all, but P has only four, as its
  // first one starts a place further right; hence the strict comparison for P.
  const bool all = q ? order >= *k : order > *k;
  // Without `all`, k is at least the order, so the two bounds on `vectors` leave only `vectors ==
  // order`: the matrix is square, as make_room and the `rest` by `rest` call need.
  const bool sound = (q || is(vect, 'p')) && *k >= 0 && vectors <= order && vectors >= std::min(order, *k) &&
                     *lda >= *m && *lwork >= vectors;
  if (!sound || vectors < 1 || (!all && rest < 1)) return kernel::orgbr(vect, m, n, k, a, lda, tau, work, lwork, info);

  if (!all) make_room(q ? Moves::right : Moves::down, order, a, *lda);
  T* const first = all ? a : a + 1 + *lda;
  const int64_t *const rows = all ? m : &rest, *const columns = all ? n : &rest, *const used = all ? k : &rest;
  if (q) entry::orgqr(rows, columns, used, first, lda, tau, work, lwork, info);
  else entry::orglq(rows, columns, used, first, lda, tau, work, lwork, info);
}

template <class T>
void ormtr(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_in m, ozr_in n, const T* a, ozr_in lda, const T* tau,
           T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool left = is(side, 'l'), upper = is(uplo, 'u');
  const int64_t order = left ? *m : *n, others = left ? *n : *m, k = order - 1;
  const bool sound = (left || is(side, 'r')) && (upper || is(uplo, 'l')) &&
                     (is(trans, 'n') || is(trans, is_complex<T> ? 'c' : 't')) && *lda >= order && *ldc >= *m &&
                     *lwork >= others;
  if (!sound || k < 1 || others < 1)
    return kernel::ormtr(side, uplo, trans, m, n, a, lda, tau, c, ldc, work, lwork, info);

  // The reflectors are used where the reduction left them, so `a` stays const and the pointers
  // move instead. With side L, m = 5 and n = 3, a Q of order 4 changes 4 by 3 elements: the first
  // four rows of C for upper, the last four for lower.
  const int64_t rows = left ? k : *m, columns = left ? *n : k;
  if (upper) entry::ormql(side, trans, &rows, &columns, &k, a + *lda, lda, tau, c, ldc, work, lwork, info);
  else entry::ormqr(side, trans, &rows, &columns, &k, a + 1, lda, tau, c + (left ? 1 : *ldc), ldc, work, lwork, info);
}

template <class T>
void ormbr(ozr_letter vect, ozr_letter side, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* a, ozr_in lda,
           const T* tau, T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool q = is(vect, 'q'), left = is(side, 'l'), plain = is(trans, 'n');
  const int64_t order = left ? *m : *n, others = left ? *n : *m, reflectors = std::min(order, *k);
  const bool sound = (q || is(vect, 'p')) && (left || is(side, 'r')) &&
                     (plain || is(trans, is_complex<T> ? 'c' : 't')) && *lda >= (q ? order : reflectors) &&
                     *ldc >= *m && *lwork >= others;
  const bool all = q ? order >= *k : order > *k;
  // Below 1 for k <= 0 and for an order of 1 without `all`, where no reflector is left to apply.
  const int64_t used = all ? *k : order - 1;
  if (!sound || used < 1 || others < 1)
    return kernel::ormbr(vect, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info);

  // C loses its first line only on the side where Q or P acts.
  const int64_t alone = all ? 0 : 1, rows = *m - (left ? alone : 0), columns = *n - (left ? 0 : alone);
  T* const changed = c + alone * (left ? 1 : *ldc);
  if (q) return entry::ormqr(side, trans, &rows, &columns, &used, a + alone, lda, tau, changed, ldc, work, lwork, info);
  // ormlq with 'N' applies P^H, so the request is turned round: 'N' becomes 'C' or 'T', and a
  // transposed one becomes 'N'.
  const char other = !plain ? 'N' : is_complex<T> ? 'C' : 'T';  // the rows of P^H are stored
  entry::ormlq(side, &other, &rows, &columns, &used, a + alone * *lda, lda, tau, changed, ldc, work, lwork, info);
}

}  // namespace

// The report lives until the body has returned, so it spans the published fallback as well.
#define EXPORT(name, body, ...)                                        \
  extern "C" OZR_API void ozr_lapack_##name(OZR_PARAMS(__VA_ARGS__)) { \
    const core::CallReport report("ozr_lapack_" #name);                \
    body(OZR_NAMES(__VA_ARGS__));                                      \
  }
#define EXPORT_ALL(form, apply, T)                                                                                    \
  EXPORT(form##tr, orgtr<T>, ozr_letter, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)                          \
  EXPORT(form##br, orgbr<T>, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)          \
  EXPORT(apply##tr, ormtr<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, const T*, T*,     \
         ozr_in, T*, ozr_in, int64_t*)                                                                                \
  EXPORT(apply##br, ormbr<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, \
         T*, ozr_in, T*, ozr_in, int64_t*)
#define EXPORT_REAL(p, T) EXPORT_ALL(p##org, p##orm, T)
#define EXPORT_COMPLEX(p, T) EXPORT_ALL(p##ung, p##unm, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
