// Scaled matrix copies and transpositions: the serial kernels, and the functions that share large ones out to threads.
#include <algorithm>
#include <utility>

#include "common/builds.h"
#include "common/work.h"
#include "core/common/squares.h"
#include "core/service/call_report.h"
#include "core/transpose/kernels.h"
#include "ozr/threaders.h"
#include "ozr/transpose.h"

namespace {

using ozr::transposition::Layout;

constexpr int64_t bytes_worth_threads = 256 * 1024;

// Steps from one row, and from one column, of A to the next.
struct Steps {
  int64_t row, column;
};

// A tile goes through a small buffer, so that both matrices are touched along their neighbours.
template <class T, class Value>
OZR_HOT void copy_in_tiles(int64_t rows, int64_t columns, const T* a, Steps from, T* b, Steps to, Value value) {
  constexpr int64_t tile = 128 / sizeof(T);
  T buffer[tile * tile];
  for (int64_t j0 = 0; j0 < columns; j0 += tile) {
    const int64_t n = std::min(tile, columns - j0);
    for (int64_t i0 = 0; i0 < rows; i0 += tile) {
      const int64_t m = std::min(tile, rows - i0);
      const T* source = a + i0 * from.row + j0 * from.column;
      T* target = b + i0 * to.row + j0 * to.column;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < m; ++i) buffer[i * tile + j] = source[i * from.row + j * from.column];
      for (int64_t i = 0; i < m; ++i)
        for (int64_t j = 0; j < n; ++j) target[i * to.row + j * to.column] = value(buffer[i * tile + j]);
    }
  }
}

template <class T, class Value>
void copy_lines(int64_t rows, int64_t columns, const T* a, Steps from, T* b, Steps to, Value value) {
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) b[i * to.row + j * to.column] = value(a[i * from.row + j * from.column]);
}

template <class T>
void omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t columns, T alpha, const T* a, int64_t lda,
                   int64_t stridea, T* b, int64_t ldb, int64_t strideb) {
  const Layout layout(ordering, trans);
  if (!layout.known) return;
  if (layout.by_rows) std::swap(rows, columns);  // a matrix by rows is its transpose by columns, and so is the result
  const Steps from{stridea, lda}, to = layout.transposed ? Steps{ldb, strideb} : Steps{strideb, ldb};
  const auto with = [&](auto value) {
    if (layout.transposed) copy_in_tiles(rows, columns, a, from, b, to, value);
    else copy_lines(rows, columns, a, from, b, to, value);
  };
  const auto with_alpha = [&](auto operation) {
    if (alpha == T(1)) with(operation);
    else if (std::imag(alpha) == 0)  // which must not turn the infinite part of a number into a NaN in the other one
      with([factor = std::real(alpha), operation](const T& v) { return factor * operation(v); });
    else with([=](const T& v) { return alpha * operation(v); });
  };
  if (layout.conjugated && ozr::is_complex<T>) with_alpha([](const T& v) { return ozr::conjugate(v); });
  else with_alpha([](const T& v) { return v; });
}

// Exchanges two squares that mirror each other, or turns one on the diagonal.
template <int bytes, class T>
[[gnu::always_inline]] inline void exchange_squares(T* above, T* below, int64_t lda) {
  using R = ozr::real_t<T>;
  constexpr int side = bytes / sizeof(T);
  ozr::simd::Vector<R, bytes> first[side], second[side];
  const auto column = [lda](T* square, int j) { return reinterpret_cast<R*>(square + j * lda); };
#pragma GCC unroll 16
  for (int j = 0; j < side; ++j)
    first[j] = ozr::vector_at<bytes>(column(above, j)), second[j] = ozr::vector_at<bytes>(column(below, j));
  ozr::core::transpose_square(first);
  ozr::core::transpose_square(second);
#pragma GCC unroll 16
  for (int j = 0; j < side; ++j)
    ozr::vector_at<bytes>(column(above, j)) = second[j], ozr::vector_at<bytes>(column(below, j)) = first[j];
}

// Exchanges blocks with their mirror images; the thread takes every team-th column of blocks. Whole vectors, since the
// cache holds only a few columns of a matrix whose leading dimension is a power of two.
template <class T>
void transpose_square(int64_t n, T* a, int64_t lda, int32_t thread, int32_t team) {
  constexpr int64_t block = 64;
  ozr::with_vectors([=]<int bytes> {
    constexpr int64_t side = bytes / sizeof(T);
    const int64_t whole = n / side * side;
    for (int64_t j0 = thread * block; j0 < n; j0 += team * block) {
      for (int64_t i0 = 0; i0 <= j0; i0 += block)
        for (int64_t j = j0; j < std::min(j0 + block, whole); j += side)
          for (int64_t i = i0; i < std::min(i0 + block, j + side); i += side)
            exchange_squares<bytes>(a + i + j * lda, a + j + i * lda, lda);
      for (int64_t j = std::max(j0, whole); j < std::min(j0 + block, n); ++j)
        for (int64_t i = 0; i < j; ++i) std::swap(a[i + j * lda], a[j + i * lda]);
    }
  });
}

template <class T>
int32_t in_place(char ordering, char trans, int64_t rows, int64_t columns, T alpha, T* a, int64_t lda, int64_t ldb,
                 void (*copy)(char, char, int64_t, int64_t, T, const T*, int64_t, int64_t, T*, int64_t, int64_t),
                 int32_t (*square)(int64_t, T*, int64_t, void (*)(int64_t, T*, int64_t, int32_t, int32_t))) {
  const Layout layout(ordering, trans);
  if (!layout.known || rows < 1 || columns < 1) return 0;
  const bool conjugates = layout.conjugated && ozr::is_complex<T>;
  if (layout.transposed && !conjugates && alpha == T(1) && rows == columns && lda == ldb) {
    if (!square(rows, a, lda, transpose_square<T>)) transpose_square(rows, a, lda, 0, 1);
    return 0;
  }
  // The result as a matrix without gaps, then to its place.
  const int64_t result_rows = layout.transposed ? columns : rows, result_columns = layout.transposed ? rows : columns;
  const int64_t ld = layout.by_rows ? result_columns : result_rows;
  const ozr::WorkArray<T> result(rows * columns);
  if (!result) return 1;
  copy(ordering, trans, rows, columns, alpha, a, lda, 1, result.data(), ld, 1);
  copy(ordering, 'N', result_rows, result_columns, T(1), result.data(), ld, 1, a, ldb, 1);
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                                   \
  extern "C" void ozr_trans_ozr_##p##omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t cols, T alpha,     \
                                                   const T* a, int64_t lda, int64_t stridea, T* b, int64_t ldb,        \
                                                   int64_t strideb) {                                                  \
    omatcopy2_seq(ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                               \
  }                                                                                                                    \
  extern "C" void ozr_trans_ozr_##p##omatcopy2(char ordering, char trans, int64_t rows, int64_t cols, T alpha,         \
                                               const T* a, int64_t lda, int64_t stridea, T* b, int64_t ldb,            \
                                               int64_t strideb) {                                                      \
    const ozr::core::CallReport report("ozr_trans_ozr_" #p "omatcopy2");                                               \
    const bool large = rows > 0 && cols > bytes_worth_threads / static_cast<int64_t>(sizeof(T)) / rows;                \
    (large ? ozr_trans_ozr_##p##omatcopy2_par : ozr_trans_ozr_##p##omatcopy2_seq)(ordering, trans, rows, cols, alpha,  \
                                                                                  a, lda, stridea, b, ldb, strideb);   \
  }                                                                                                                    \
  extern "C" void ozr_trans_ozr_##p##omatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha,          \
                                              const T* a, int64_t lda, T* b, int64_t ldb) {                            \
    ozr_trans_ozr_##p##omatcopy2(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);                            \
  }                                                                                                                    \
  extern "C" int32_t ozr_trans_ozr_##p##imatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, T* a, \
                                                 int64_t lda, int64_t ldb) {                                           \
    const ozr::core::CallReport report("ozr_trans_ozr_" #p "imatcopy");                                                \
    return in_place(ordering, trans, rows, cols, alpha, a, lda, ldb, ozr_trans_ozr_##p##omatcopy2,                     \
                    ozr_trans_ozr_##p##imatcopy_square_t_par);                                                         \
  }
OZR_FOR_ELEMENTS(EXPORT)
