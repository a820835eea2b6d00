// Scaled matrix copies and transpositions: the serial kernels, and the functions that share large ones out to threads.
#include <algorithm>
#include <cstddef>
#include <utility>

#include "common/builds.h"
#include "common/caches.h"
#include "common/team.h"
#include "common/vectors.h"
#include "common/work.h"
#include "core/service/call_report.h"
#include "core/service/data_call.h"
#include "core/service/regions.h"
#include "core/transpose/kernels.h"
#include "ozr/threaders.h"
#include "ozr/transpose.h"

namespace {

using ozr::transposition::Layout;

// Microseconds that one thread takes to copy or transpose a matrix.
template <class T>
double time_for(int64_t rows, int64_t columns, bool transposed) {
  constexpr double most_in_cache = 512 * 1024;
  const double bytes = static_cast<double>(rows) * static_cast<double>(columns) * sizeof(T);
  const double transposing = sizeof(T) == 4 ? 32'000 : 35'000;
  return bytes / (transposed ? transposing : bytes <= most_in_cache ? 100'000 : 40'000);
}

// Whether threads are done sooner with one step or two, though they fetch the matrix from the caches of each other. As
// measured: those that sleep between two steps lose a lot.
bool worth_threads(double microseconds, int steps = 1, double fetching = 0) {
  const double late = (steps == 1 ? 8 : 27) + fetching;
  return microseconds > late && ozr::core::worth_a_team(microseconds, ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL),
                                                        {.late = late, .regions = steps == 1 ? 1.0 : 8.0});
}

// Steps from one row, and from one column, of A to the next.
struct Steps {
  int64_t row, column;
};

// What elements become: the parts times a real factor each, or the number times a complex one.
template <class T>
struct ByParts {
  using R = ozr::real_t<T>;
  R even, odd;  // equal ones, but for conjugated numbers
  T operator()(const T& v) const {
    if constexpr (ozr::is_complex<T>) return {v.real() * even, v.imag() * odd};
    else return v * even;
  }
};
template <class T>
struct ByNumber {
  T factor;
  bool conjugated;
  T operator()(const T& v) const { return factor * (conjugated ? ozr::conjugate(v) : v); }
};

// Where they are woven, or taken apart, the compiler makes vectors if it knows the steps.
template <int columns, class T, class Value>
void copy_few_columns(int64_t rows, const T* a, Steps from, T* b, Steps to, Value value) {
  const auto copy = [=](Steps from, Steps to) {
#pragma GCC unroll 4
    for (int64_t i = 0; i < rows; ++i)
#pragma GCC unroll 4
      for (int j = 0; j < columns; ++j) b[i * to.row + j * to.column] = value(a[i * from.row + j * from.column]);
  };
  const auto woven = [](Steps s) { return s.row == columns && s.column == 1; };
  if (from.row == 1 && woven(to)) copy({1, from.column}, {columns, 1});
  else if (woven(from) && to.row == 1) copy({columns, 1}, {1, to.column});
  else copy(from, to);
}

// By whole lines where both matrices have the same neighbours, unless these are few. Else in squares, as neighbours of
// one lie far apart in the other: along those of A, but for lines of B that would drive each other out of the cache.
template <class T, class Value>
void copy_by_elements(int64_t rows, int64_t columns, const T* a, Steps from, T* b, Steps to, Value value) {
  const auto turn = [&] {
    std::swap(rows, columns);
    std::swap(from.row, from.column);
    std::swap(to.row, to.column);
  };
  if (rows < columns) turn();
  switch (columns) {
    case 1: return copy_few_columns<1>(rows, a, from, b, to, value);
    case 2: return copy_few_columns<2>(rows, a, from, b, to, value);
    case 3: return copy_few_columns<3>(rows, a, from, b, to, value);
  }
  constexpr int64_t side = 128 / sizeof(T);
  const bool by_lines = columns > side && (from.row < from.column) == (to.row < to.column),
             crowded = to.row * sizeof(T) % 4096 == 0;
  if (to.row > to.column && (by_lines || crowded)) turn();
  const int64_t height = by_lines ? rows : side;
  for (int64_t j0 = 0; j0 < columns; j0 += side)
    for (int64_t i0 = 0; i0 < rows; i0 += height) {
      const int64_t end = std::min(i0 + height, rows);
      for (int64_t j = j0; j < std::min(j0 + side, columns); ++j)
#pragma GCC unroll 4
        for (int64_t i = i0; i < end; ++i) b[i * to.row + j * to.column] = value(a[i * from.row + j * from.column]);
    }
}

// Lines of reals, which come in pairs if the factors differ. B may be A.
template <class R>
OZR_HOT void scale_lines(int64_t length, int64_t lines, const R* a, int64_t lda, R* b, int64_t ldb, R even, R odd) {
  for (; lines > 0; --lines, a += lda, b += ldb) {
#pragma GCC ivdep
    for (int64_t i = 0; i < length / 2; ++i) {
      b[2 * i] = a[2 * i] * even;
      b[2 * i + 1] = a[2 * i + 1] * odd;
    }
    if (length % 2) b[length - 1] = a[length - 1] * even;
  }
}

// Short ones of 16 bytes and more. The last vector is moved inside, and read first.
template <class R>
OZR_HOT void scale_short_lines(int64_t length, int64_t lines, const R* a, int64_t lda, R* b, int64_t ldb, R even,
                               R odd) {
  constexpr int64_t bytes = 16, lanes = bytes / sizeof(R);
  ozr::simd::Vector<R, bytes> factor;
  for (int64_t l = 0; l < lanes; ++l) factor[l] = l % 2 ? odd : even;
  const int64_t end = length - lanes;
  for (; lines > 0; --lines, a += lda, b += ldb) {
    const ozr::simd::Vector<R, bytes> last = ozr::vector_at<bytes>(a + end) * factor;
    for (int64_t i = 0; i < end; i += lanes) ozr::vector_at<bytes>(b + i) = ozr::vector_at<bytes>(a + i) * factor;
    ozr::vector_at<bytes>(b + end) = last;
  }
}

template <class T>
void copy_lines(int64_t length, int64_t lines, const T* a, int64_t lda, T* b, int64_t ldb, ByParts<T> value) {
  using R = ozr::real_t<T>;
  constexpr int64_t parts = sizeof(T) / sizeof(R), few = 64;
  if (lda == length && ldb == length) length *= std::exchange(lines, 1);
  if (length >= few && value.even == 1 && value.odd == 1) {
    for (; lines > 0; --lines, a += lda, b += ldb) std::copy_n(a, length, b);
    return;
  }
  const auto scale = length < few && length * sizeof(T) >= 16 ? scale_short_lines<R> : scale_lines<R>;
  scale(length * parts, lines, reinterpret_cast<const R*>(a), lda * parts, reinterpret_cast<R*>(b), ldb * parts,
        value.even, value.odd);
}

// Fewer rows or columns are copied element by element, and so is everything on processors without AVX2.
constexpr int64_t few_lines = 4;
bool takes_squares(int64_t rows, int64_t columns) {
  return std::min(rows, columns) >= few_lines && ozr::vector_bytes() >= 32;
}

// B := A^T by squares of whole vectors.
template <int bytes, class T>
void transpose_by_squares(int64_t rows, int64_t columns, const T* a, int64_t lda, T* b, int64_t ldb, ByParts<T> value) {
  using R = ozr::real_t<T>;
  constexpr int side = bytes / sizeof(T);
  if constexpr (side > few_lines)
    if (std::min(rows, columns) < side) return transpose_by_squares<bytes / 2>(rows, columns, a, lda, b, ldb, value);
  ozr::simd::Vector<R, bytes> factor;
  for (size_t l = 0; l < bytes / sizeof(R); ++l) factor[l] = l % 2 ? value.odd : value.even;
  constexpr int64_t together = 512 / bytes * side;  // so many columns stay in the cache, and their pages are known
  for (int64_t first = 0; first < columns; first += together)
    for (int64_t p = 0; p < rows; p += side)
      for (int64_t q = first; q < std::min(first + together, columns); q += side) {
        const int64_t i = std::min(p, rows - side), j = std::min(q, columns - side);  // the last squares share elements
        const T* const from = a + i + j * lda;
        T* const to = b + j + i * ldb;
        ozr::simd::Vector<R, bytes> square[side];
#pragma GCC unroll 16
        for (int x = 0; x < side; ++x) square[x] = ozr::vector_at<bytes>(reinterpret_cast<const R*>(from + x * lda));
        ozr::simd::transpose(square);
#pragma GCC unroll 16
        for (int x = 0; x < side; ++x) ozr::vector_at<bytes>(reinterpret_cast<R*>(to + x * ldb)) = square[x] * factor;
      }
}

template <class T>
void omatcopy2_seq(char ordering, char trans, int64_t rows, int64_t columns, T alpha, const T* a, int64_t lda,
                   int64_t stridea, T* b, int64_t ldb, int64_t strideb) {
  const Layout layout(ordering, trans);
  if (!layout.known || rows < 1 || columns < 1) return;
  if (layout.by_rows) std::swap(rows, columns);  // a matrix by rows is its transpose by columns, and so is the result
  const Steps from{stridea, lda}, to = layout.transposed ? Steps{ldb, strideb} : Steps{strideb, ldb};
  // A real factor must not turn the infinite part of a number into a NaN in the other one.
  if (std::imag(alpha) != 0)
    return copy_by_elements(rows, columns, a, from, b, to, ByNumber<T>{alpha, layout.conjugated});
  const ozr::real_t<T> factor = std::real(alpha);
  const ByParts<T> value{factor, layout.conjugated && ozr::is_complex<T> ? -factor : factor};
  if (stridea == 1 && strideb == 1) {
    if (!layout.transposed && (rows >= few_lines || (rows == lda && rows == ldb)))
      return copy_lines(rows, columns, a, lda, b, ldb, value);
    if (layout.transposed && takes_squares(rows, columns))
      return ozr::with_vectors<32, 64>(
          [=]<int bytes> { transpose_by_squares<bytes>(rows, columns, a, lda, b, ldb, value); });
  }
  copy_by_elements(rows, columns, a, from, b, to, value);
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
  ozr::simd::transpose(first);
  ozr::simd::transpose(second);
#pragma GCC unroll 16
  for (int j = 0; j < side; ++j)
    ozr::vector_at<bytes>(column(above, j)) = second[j], ozr::vector_at<bytes>(column(below, j)) = first[j];
}

// Where columns lie whole pages apart, or one element more, squares of vectors would drive each other out of the cache:
// each block is copied column by column first.
template <class T>
[[gnu::noinline]] void transpose_through_copies(int64_t n, T* a, int64_t lda, int32_t thread, int32_t team) {
  constexpr int64_t block = 512 / std::max<int64_t>(sizeof(T), 8);  // 64 KB on the stack
  alignas(64) std::byte rooms[2][block * block * sizeof(T)];
  T *const first = reinterpret_cast<T*>(rooms[0]), *const second = reinterpret_cast<T*>(rooms[1]);
  for (int64_t j = thread * block; j < n; j += team * block) {
    const int64_t columns = std::min(block, n - j);
    for (int64_t i = 0; i <= j; i += block) {
      const int64_t rows = std::min(block, n - i);
      T *const above = a + i + j * lda, *const below = a + j + i * lda;
      copy_lines<T>(rows, columns, above, lda, first, rows, {1, 1});
      if (i < j) copy_lines<T>(columns, rows, below, lda, second, columns, {1, 1});
      omatcopy2_seq('C', 'T', rows, columns, T(1), first, rows, 1, below, lda, 1);
      if (i < j) omatcopy2_seq('C', 'T', columns, rows, T(1), second, columns, 1, above, lda, 1);
    }
  }
}

// Exchanges blocks with their mirror images; the thread takes every team-th column of blocks. Whole vectors, since the
// cache holds only a few columns of a matrix whose leading dimension is a power of two.
template <class T>
void transpose_square(int64_t n, T* a, int64_t lda, int32_t thread, int32_t team) {
  constexpr int64_t block = 64;
  constexpr int64_t page = 4096 / std::max<int64_t>(sizeof(T), 8);  // elements, or half a page of single ones
  if (lda % page <= (sizeof(T) <= 8 ? 1 : 0)) return transpose_through_copies(n, a, lda, thread, team);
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
struct Copies {
  using Function = void (*)(char, char, int64_t, int64_t, T, const T*, int64_t, int64_t, T*, int64_t, int64_t);
  Function on_one_thread, on_threads;

  void run(bool threaded, char ordering, char trans, int64_t rows, int64_t columns, T alpha, const T* a, int64_t lda,
           int64_t stridea, T* b, int64_t ldb, int64_t strideb) const {
    if (!threaded) return on_one_thread(ordering, trans, rows, columns, alpha, a, lda, stridea, b, ldb, strideb);
    const Layout layout(ordering, trans);
    const auto elements = [&](const T* first, int64_t rows, int64_t columns, int64_t ld, int64_t stride) {
      return ozr::core::Elements{
          first, sizeof(T), rows, columns, layout.by_rows ? ld : stride, layout.by_rows ? stride : ld};
    };
    const ozr::core::DataCall call(
        2, {elements(a, rows, columns, lda, stridea),
            elements(b, layout.transposed ? columns : rows, layout.transposed ? rows : columns, ldb, strideb)});
    if (call.threads() == 1)
      return on_one_thread(ordering, trans, rows, columns, alpha, a, lda, stridea, b, ldb, strideb);
    const int64_t line = layout.by_rows ? columns : rows;
    // Without gaps it is one long line, of which each thread gets a whole piece.
    if (layout.known && !layout.transposed && lda == line && ldb == line && stridea == 1 && strideb == 1)
      ordering = 'C', lda = ldb = rows *= std::exchange(columns, 1);
    on_threads(ordering, trans, rows, columns, alpha, a, lda, stridea, b, ldb, strideb);
  }
};

template <class T>
int32_t in_place(char ordering, char trans, int64_t rows, int64_t columns, T alpha, T* a, int64_t lda, int64_t ldb,
                 Copies<T> copies,
                 int32_t (*square)(int64_t, T*, int64_t, void (*)(int64_t, T*, int64_t, int32_t, int32_t))) {
  const Layout layout(ordering, trans);
  if (!layout.known || rows < 1 || columns < 1) return 0;
  const bool conjugates = layout.conjugated && ozr::is_complex<T>;
  if (layout.transposed && !conjugates && alpha == T(1) && rows == columns && lda == ldb) {
    // As measured: the threads share the triangles badly, and need a matrix beyond the caches.
    const int64_t bytes = rows * columns * static_cast<int64_t>(sizeof(T));
    const bool large = bytes >= 1500'000 && ozr::core::worth_a_team(2e-5 * static_cast<double>(bytes),
                                                                    ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL));
    const ozr::core::DataCall call(large ? 2 : 1, {ozr::core::Elements::matrix(rows, columns, a, lda)});
    if (call.threads() == 1) transpose_square(rows, a, lda, 0, 1);
    else if (!square(rows, a, lda, transpose_square<T>))  // for its place or size
      ozr::run_team(ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL),
                    [&](ozr::Team team) { transpose_square(rows, a, lda, team.rank, team.size); });
    return 0;
  }
  if (!layout.transposed && lda == ldb) {
    if (conjugates || alpha != T(1))
      copies.run(worth_threads(time_for<T>(rows, columns, false) / 2), ordering, trans, rows, columns, alpha, a, lda, 1,
                 a, lda, 1);
    return 0;
  }
  // The result as a matrix without gaps, then to its place.
  const int64_t result_rows = layout.transposed ? columns : rows, result_columns = layout.transposed ? rows : columns;
  const int64_t ld = layout.by_rows ? result_columns : result_rows;
  const ozr::WorkArray<T> result(rows * columns);
  if (!result) return 1;
  const double microseconds = time_for<T>(rows, columns, layout.transposed) + time_for<T>(rows, columns, false);
  // Each thread fetches its part of A, nearly all of which the others wrote last time.
  const auto team = static_cast<double>(std::max(ozr_serv_domain_get_max_threads(OZR_DOMAIN_ALL), 1));
  const double fetching = static_cast<double>(rows * columns * sizeof(T)) * (team - 1) / (team * team) / 7000;
  const bool threaded = worth_threads(microseconds, 2, layout.transposed ? fetching : 0);
  const auto copy = threaded ? copies.on_threads : copies.on_one_thread;  // each thread takes back what it wrote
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
  constexpr Copies<T> p##copies{ozr_trans_ozr_##p##omatcopy2_seq, ozr_trans_ozr_##p##omatcopy2_par};                   \
  extern "C" void ozr_trans_ozr_##p##omatcopy2(char ordering, char trans, int64_t rows, int64_t cols, T alpha,         \
                                               const T* a, int64_t lda, int64_t stridea, T* b, int64_t ldb,            \
                                               int64_t strideb) {                                                      \
    const ozr::core::CallReport report("ozr_trans_ozr_" #p "omatcopy2");                                               \
    const bool threaded = worth_threads(time_for<T>(rows, cols, Layout(ordering, trans).transposed));                  \
    p##copies.run(threaded, ordering, trans, rows, cols, alpha, a, lda, stridea, b, ldb, strideb);                     \
  }                                                                                                                    \
  extern "C" void ozr_trans_ozr_##p##omatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha,          \
                                              const T* a, int64_t lda, T* b, int64_t ldb) {                            \
    ozr_trans_ozr_##p##omatcopy2(ordering, trans, rows, cols, alpha, a, lda, 1, b, ldb, 1);                            \
  }                                                                                                                    \
  extern "C" int32_t ozr_trans_ozr_##p##imatcopy(char ordering, char trans, int64_t rows, int64_t cols, T alpha, T* a, \
                                                 int64_t lda, int64_t ldb) {                                           \
    const ozr::core::CallReport report("ozr_trans_ozr_" #p "imatcopy");                                                \
    return in_place(ordering, trans, rows, cols, alpha, a, lda, ldb, p##copies,                                        \
                    ozr_trans_ozr_##p##imatcopy_square_t_par);                                                         \
  }
OZR_FOR_ELEMENTS(EXPORT)
