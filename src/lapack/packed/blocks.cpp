// tppack, tpunpack: a block of a packed triangle from or to full storage, as it is or transposed.
#include "common/hot_team.h"
#include "core/lapack/threads.h"
#include "lapack/packed/storage.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr int64_t tile = 24;  // its rows and columns stay in the cache while it is transposed
// Turns a block's area into the time that threads_for judges by: 1000 x 1000 elements count as 250
// microseconds.
constexpr double elements_a_microsecond = 4000;

// Zero-based, and in terms of the packed matrix: rows and columns aren't swapped when the full
// array is transposed.
struct Block {
  int64_t i, j, rows, columns;
};

template <class P, class A, class Move>
void each_element(const PackedTriangle<P>& triangle, char trans, const Block& b, A* a, int64_t lda, Move move) {
  const int64_t row_step = trans == 'N' ? 1 : lda, column_step = trans == 'N' ? lda : 1;
  // Untransposed, one pass takes all rows. Fifty columns make 3 strips, the last of 2 columns.
  const int64_t height = trans == 'N' ? b.rows : tile, strips = (b.columns + tile - 1) / tile;
  const int64_t threads = threads_for(static_cast<double>(b.rows * b.columns) / elements_a_microsecond);
  if (threads > 1) OZR_ROAD("lapack.tppack.strips");
  std::atomic<int64_t> next{0};
  run_hot_team(threads, [&](Team) {
    // Strips share no packed column and no element of a, so threads may take them in any order.
    for (int64_t s; (s = next++) < strips;)
      for (int64_t top = 0; top < b.rows; top += height)
        for (int64_t c = s * tile; c < std::min(b.columns, (s + 1) * tile); ++c) {
          // Where a tile misses the triangle the count is negative and the loop below doesn't run:
          // column 10 of an upper triangle, cut to rows 24 .. 47, gives 11 - 24 = -13.
          const Range r = triangle.rows(b.j + c, b.i + top, b.i + std::min(b.rows, top + height));
          P* const packed = triangle.column(b.j + c);
          // Shifted back by b.i rows so that the matrix row i indexes both sides.
          A* const full = a + c * column_step - b.i * row_step;
          for (int64_t i = r.first; i < r.end(); ++i) move(packed[i], full[i * row_step]);
        }
  });
}

// Gives minus the argument's position in tppack and tpunpack, or 0. With n = 0 no i is in range,
// so the result is -5.
int64_t first_wrong(char uplo, char trans, int64_t n, const Block& b, int64_t lda) {
  const bool upper = uplo == 'U';
  if (!upper && uplo != 'L') return -1;
  if (trans != 'N' && trans != 'T' && trans != 'C') return -2;
  if (n < 0) return -3;
  if (b.i < 0 || b.i >= n) return -5;
  // Only the block's first element must lie in the stored triangle; the rest may cross the
  // diagonal and is skipped there.
  if (upper ? b.j < b.i || b.j >= n : b.j > b.i || b.j < 0) return -6;
  if (b.rows < 0 || b.rows > n - b.i) return -7;
  if (b.columns < 0 || b.columns > n - b.j) return -8;
  return lda < std::max<int64_t>(1, trans == 'N' ? b.rows : b.columns) ? -10 : 0;
}

// move(packed element, full element) for all elements of the block that lie in the stored triangle.
template <class P, class A, class Move>
void transfer(ozr_letter uplo, ozr_letter trans, ozr_in n, P* ap, const Block& block, A* a, ozr_in lda, int64_t* info,
              Move move) {
  *info = first_wrong(capital(uplo), capital(trans), *n, block, *lda);
  if (*info == 0) each_element(PackedTriangle<P>{is(uplo, 'U'), *n, ap}, capital(trans), block, a, *lda, move);
}

template <class T>
void tppack(ozr_letter uplo, ozr_letter trans, ozr_in n, T* ap, ozr_in i, ozr_in j, ozr_in rows, ozr_in cols,
            const T* a, ozr_in lda, int64_t* info) {
  // each_element treats 'T' and 'C' alike; the difference is made here, element by element.
  const bool conjugated = is(trans, 'C');
  transfer(uplo, trans, n, ap, {*i - 1, *j - 1, *rows, *cols}, a, lda, info,
           [=](T& packed, const T& full) { packed = conjugated ? conjugate(full) : full; });
}
// Elements of a outside the triangle keep their values: a 4 x 4 block on the diagonal writes 10 of
// 16.
template <class T>
void tpunpack(ozr_letter uplo, ozr_letter trans, ozr_in n, const T* ap, ozr_in i, ozr_in j, ozr_in rows, ozr_in cols,
              T* a, ozr_in lda, int64_t* info) {
  const bool conjugated = is(trans, 'C');
  transfer(uplo, trans, n, ap, {*i - 1, *j - 1, *rows, *cols}, a, lda, info,
           [=](const T& packed, T& full) { full = conjugated ? conjugate(packed) : packed; });
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##tppack, tppack<T>, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, ozr_in, ozr_in,   \
             ozr_in, const T*, ozr_in, int64_t*)                                                                    \
  OZR_EXPORT(void, ozr_lapack_##p##tpunpack, tpunpack<T>, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, ozr_in, \
             ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
