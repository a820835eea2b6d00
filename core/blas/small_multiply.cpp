// Tiles of C are summed in registers straight from the operands; only a transposed A, and one of few rows, is copied,
// to the stack.
//
// Nothing but the operands is touched: the last vector of a tile is moved back to end with the rows, and fewer
// rows than a vector holds take narrower vectors. Complex numbers are pairs of reals, side by side.
#include "core/blas/small_multiply.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <type_traits>
#include <utility>

#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/engine/engine.h"
#include "core/blas/folded.h"
#include "core/blas/free_cuts.h"
#include "core/service/data_rates.h"
#include "platform/openmp.h"

namespace ozr::core {
namespace {

template <class T>
constexpr int parts = sizeof(T) / sizeof(real_t<T>);

// C := alpha*A*op(B) + beta*C.
template <class T>
struct Product {
  int64_t m, n, k;
  T alpha, beta;
  const T* a;
  int64_t lda;
  const T* b;
  int64_t depth_step, column_step;  // in B
  bool conjugated;                  // B
  T* c;
  int64_t ldc, row_step = 1;  // in C; only woven products and multiply_columns know others
};

template <class T>
Product<T> product_of(const blas::GemmArguments<T>& g) {
  const bool plain_b = is(g.transb, 'N'), empty = g.k == 0 || g.alpha == T(0);
  return {.m = g.m,
          .n = g.n,
          .k = empty ? 0 : g.k,
          .alpha = empty ? T(0) : g.alpha,
          .beta = g.beta,
          .a = g.a,
          .lda = g.lda,
          .b = g.b,
          .depth_step = plain_b ? 1 : g.ldb,
          .column_step = plain_b ? g.ldb : 1,
          .conjugated = is(g.transb, 'C'),
          .c = g.c,
          .ldc = g.ldc};
}

constexpr int64_t long_sum = 128;  // the packed kernel gives longer ones other bits

// The compiler keeps vectors of one lane in memory, so these are numbers.
template <int bytes, class R>
using Lanes = std::conditional_t<bytes == sizeof(R), R, simd::Vector<R, bytes>>;
template <int bytes, class R>
[[gnu::always_inline]] inline Lanes<bytes, R> load(const R* first) {
  if constexpr (bytes == sizeof(R)) return *first;
  else return vector_at<bytes>(first);
}
template <int bytes, class R>
[[gnu::always_inline]] inline void store(const Lanes<bytes, R>& v, R* first) {
  if constexpr (bytes == sizeof(R)) *first = v;
  else vector_at<bytes>(first) = v;
}

// Some rows, which need all of the `vectors`, of columns j .. j+columns-1; those beyond n repeat the last one.
template <int bytes, int vectors, int columns, class T>
[[gnu::always_inline]] inline void multiply_tile(const Product<T>& p, Range rows, int64_t j) {
  using R = real_t<T>;
  using V = Lanes<bytes, R>;
  constexpr int lanes = bytes / sizeof(R);
  const int64_t last = rows.count * parts<T> - lanes;
  const auto place = [last](int i) { return i == vectors - 1 && i > 0 ? last : i * lanes; };

  V sum[columns][parts<T>][vectors] = {};  // complex: the products with the real and the imaginary parts of B
  const R* column[columns];
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s)
    column[s] = reinterpret_cast<const R*>(p.b + std::min(j + s, p.n - 1) * p.column_step);
  const R* a = reinterpret_cast<const R*>(p.a + rows.first);
  const int64_t a_step = p.lda * parts<T>, b_step = p.depth_step * parts<T>;
  for (int64_t left = p.k, l = 0; left > 0; --left, a += a_step, l += b_step) {
    // Without this the compiler makes vectors of single lanes' products, and rounds these before it adds them.
    if constexpr (bytes == sizeof(R)) asm("");
    V x[vectors];
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) x[i] = load<bytes>(a + place(i));
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s)
#pragma GCC unroll 2
      for (int part = 0; part < parts<T>; ++part)
#pragma GCC unroll 4
        for (int i = 0; i < vectors; ++i) sum[s][part][i] += x[i] * column[s][l + part];
  }

  const T alpha = p.alpha, beta = p.beta;
  const int64_t count = p.n - j, c_step = p.ldc * parts<T>;
  const R sign = p.conjugated ? -1 : 1;
  R* c = reinterpret_cast<R*>(p.c + rows.first + j * p.ldc);
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s, c += c_step) {
    if (s >= count) break;
    V x[vectors];  // all are read before any is written, since the last two can overlap
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) {
      x[i] = sum[s][0][i];
      if constexpr (is_complex<T>) x[i] += times_i(sum[s][1][i], sign);
      x[i] = times(x[i], alpha);
    }
    if (beta != T(0))
#pragma GCC unroll 4
      for (int i = 0; i < vectors; ++i) x[i] += times(load<bytes>(c + place(i)), beta);
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) store<bytes>(x[i], c + place(i));
  }
}

// A band of rows that takes at most `vectors`. Flat ones get wider tiles, for enough sums that don't wait for each
// other.
template <int bytes, int vectors, class T>
[[gnu::always_inline]] inline void multiply_band(const Product<T>& p, Range rows) {
  constexpr int64_t each = bytes / sizeof(T);
  if constexpr (vectors > 1)
    if (rows.count <= (vectors - 1) * each) return multiply_band<bytes, vectors - 1>(p, rows);
  constexpr int columns = 4 / parts<T>;
  int64_t j = 0;
  if constexpr (bytes >= 32 && 16 * vectors <= vector_registers<bytes>)
    for (; p.n - j > columns; j += 2 * columns) multiply_tile<bytes, vectors, 2 * columns>(p, rows, j);
  for (; p.n - j > 1; j += columns) multiply_tile<bytes, vectors, columns>(p, rows, j);
  if (j < p.n) multiply_tile<bytes, vectors, 1>(p, rows, j);
}

template <int bytes, class T>
[[gnu::always_inline]] inline void multiply_few_rows(const Product<T>& p) {
  if constexpr (bytes == sizeof(T)) multiply_band<bytes, 1>(p, {0, p.m});
  else if (p.m * sizeof(T) < bytes) multiply_few_rows<bytes / 2>(p);
  else multiply_band<bytes, 2>(p, {0, p.m});
}

template <int bytes, class T>
void multiply_rows(const Product<T>& p) {
  constexpr int vectors = vector_registers<bytes> == 32 ? 4 : 3;
  constexpr int64_t each = bytes / sizeof(T), band = vectors * each;
  if constexpr (each > 1)
    if (p.m < each) return multiply_few_rows<bytes / 2>(p);
  for (Range rows; rows.end() < p.m;) {
    const int64_t left = p.m - rows.end();
    rows = {rows.end(), left <= band ? left : left <= band + each ? band - each : band};  // leaves a whole vector
    multiply_band<bytes, vectors>(p, rows);
  }
}

template <class T>
void multiply_plain(const Product<T>& p) {
  constexpr int64_t few = 8, line = 64;
  const int64_t column = p.ldc * sizeof(T);
  if (p.k <= 16 && p.n > 2 * few && column > 2 * line && (column + line) % 4096 <= 2 * line) {
    // Such columns of C drive each other out of the cache, so a few are finished at a time.
    Product<T> piece = p;
    for (int64_t left = p.n; left > 0; left -= few, piece.b += few * p.column_step, piece.c += few * p.ldc) {
      piece.n = std::min(few, left);
      multiply_plain(piece);
    }
    return;
  }
  with_vectors([&]<int bytes> { multiply_rows<bytes>(p); });
}

// Some rows of a C with a single column, whose sums would wait for themselves: odd columns of A have sums of their own.
// So they have for any width, and the results are the same.
template <int bytes, int vectors, class R>
[[gnu::always_inline]] inline void multiply_vector_tile(const Product<R> p, Range rows) {
  using V = Lanes<bytes, R>;
  constexpr int lanes = bytes / sizeof(R), chains = 2;
  const int64_t last = rows.count - lanes;
  const auto place = [last](int i) { return i == vectors - 1 && i > 0 ? last : i * lanes; };
  V sum[chains][vectors] = {};
  const R *a = p.a + rows.first, *b = p.b;
  int64_t l = 0;
  for (; l + chains <= p.k; l += chains)
#pragma GCC unroll 4
    for (int c = 0; c < chains; ++c, a += p.lda, b += p.depth_step)
#pragma GCC unroll 4
      for (int i = 0; i < vectors; ++i) sum[c][i] += load<bytes>(a + place(i)) * *b;
  for (; l < p.k; ++l, a += p.lda, b += p.depth_step)
#pragma GCC unroll 4
    for (int i = 0; i < vectors; ++i) sum[0][i] += load<bytes>(a + place(i)) * *b;
  R* const c = p.c + rows.first;
  V x[vectors];  // all are read before any is written, since the last two can overlap
#pragma GCC unroll 4
  for (int i = 0; i < vectors; ++i) {
    x[i] = p.alpha * (sum[0][i] + sum[1][i]);
    if (p.beta != R(0)) x[i] += load<bytes>(c + place(i)) * p.beta;
  }
#pragma GCC unroll 4
  for (int i = 0; i < vectors; ++i) store<bytes>(x[i], c + place(i));
}

template <int bytes, int vectors, class R>
[[gnu::always_inline]] inline void multiply_vector_band(const Product<R>& p, Range rows) {
  if constexpr (vectors > 1)
    if (rows.count <= (vectors - 1) * static_cast<int64_t>(bytes / sizeof(R)))
      return multiply_vector_band<bytes, vectors - 1>(p, rows);
  multiply_vector_tile<bytes, vectors>(p, rows);
}

template <int bytes, bool widest = true, class R>
[[gnu::always_inline]] inline void multiply_vector_rows(const Product<R>& p) {
  constexpr int vectors = 4;
  constexpr int64_t each = bytes / sizeof(R), band = vectors * each;
  if constexpr (each > 1)
    if (p.m < each) return multiply_vector_rows<bytes / 2, false>(p);
  if constexpr (widest)
    for (Range rows; rows.end() < p.m;) {
      const int64_t left = p.m - rows.end();
      rows = {rows.end(), left <= band ? left : left <= band + each ? band - each : band};  // leaves a whole vector
      multiply_vector_band<bytes, vectors>(p, rows);
    }
  else multiply_vector_band<bytes, each == 1 ? 1 : 2>(p, {0, p.m});
}

template <int first, int count, class V>
[[gnu::always_inline]] inline auto some_lanes(const V& low, const V& high) {  // of both, laid end to end
  return [&]<int... l>(std::integer_sequence<int, l...>) { return __builtin_shufflevector(low, high, first + l...); }
  (std::make_integer_sequence<int, count>{});
}

// The first lanes of a vector, from memory or to it.
template <int bytes, class R>
[[gnu::always_inline]] inline simd::Vector<R, bytes> load_some(const R* from, int64_t count) {
  constexpr int half = bytes / sizeof(R) / 2;
  if (count == 2 * half) return vector_at<bytes>(from);
  if constexpr (half == 1) {
    return simd::Vector<R, bytes>{*from, R(0)};
  } else {
    simd::Vector<R, bytes / 2> low = {}, high = {};
    if (count < half) low = load_some<bytes / 2>(from, count);
    else low = vector_at<bytes / 2>(from);
    if (count > half) high = load_some<bytes / 2>(from + half, count - half);
    return some_lanes<0, 2 * half>(low, high);
  }
}
template <int bytes, class R>
[[gnu::always_inline]] inline void store_some(const simd::Vector<R, bytes>& v, R* to, int64_t count) {
  constexpr int half = bytes / sizeof(R) / 2;
  if (count == 2 * half) {
    vector_at<bytes>(to) = v;
  } else if constexpr (half == 1) {
    *to = v[0];
  } else {
    const simd::Vector<R, bytes / 2> low = some_lanes<0, half>(v, v), high = some_lanes<half, half>(v, v);
    if (count < half) return store_some<bytes / 2, R>(low, to, count);
    vector_at<bytes / 2>(to) = low;
    if (count > half) store_some<bytes / 2, R>(high, to + half, count - half);
  }
}

// Eight columns of a flat C from j on, or those that are left; `a` holds A in rows of whole vectors.
template <int bytes, bool last, class R>
[[gnu::always_inline]] inline void multiply_flat_tile(const Product<R> p, const R* a, int64_t j) {
  using V = simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), columns = 8;
  const int64_t count = last ? p.n - j : columns;
  int64_t place[columns];
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s) place[s] = (last ? std::min<int64_t>(s, count - 1) : s) * p.column_step;
  V sum[columns] = {};
  const R* b = p.b + j * p.column_step;
  for (int64_t l = 0; l < p.k; ++l, b += p.depth_step) {
    const V x = vector_at<bytes>(a + l * lanes);
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s) sum[s] += x * b[place[s]];
  }
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s) sum[s] *= p.alpha;

  R* const c = p.c + j * p.ldc;
  if (p.beta != R(0))
#pragma GCC unroll 8
    for (int s = 0; s < columns; ++s) {
      if (last && s >= count) break;
      sum[s] += p.beta * load_some<bytes>(c + s * p.ldc, p.m);
    }
  // Columns without gaps are stored whole: the next one overwrites what is too much.
  const int64_t whole = p.ldc == p.m ? count - (lanes - 1) / p.m : 0;
#pragma GCC unroll 8
  for (int s = 0; s < columns; ++s) {
    if (last && s >= count) break;
    if (s < whole) vector_at<bytes>(c + s * p.ldc) = sum[s];
    else store_some<bytes, R>(sum[s], c + s * p.ldc, p.m);
  }
}

template <int bytes, class R>
[[gnu::always_inline]] inline void multiply_flat_rows(const Product<R> p, bool transposed) {
  if constexpr (bytes > 16)
    if (p.m * sizeof(R) <= bytes / 2) return multiply_flat_rows<bytes / 2>(p, transposed);
  constexpr int64_t lanes = bytes / sizeof(R);
  R a[long_sum * lanes];
  for (int64_t l = 0; l < p.k; ++l) {
    simd::Vector<R, bytes> row = {};
    if (!transposed) row = load_some<bytes>(p.a + l * p.lda, p.m);
    vector_at<bytes>(a + l * lanes) = row;
    if (transposed)
      for (int64_t i = 0; i < p.m; ++i) a[l * lanes + i] = p.a[l + i * p.lda];
  }
  int64_t j = 0;
  for (; j + 8 <= p.n; j += 8) multiply_flat_tile<bytes, false>(p, a, j);
  if (j < p.n) multiply_flat_tile<bytes, true>(p, a, j);
}

template <class R>
[[gnu::noinline]] void multiply_flat(const Product<R>& p, bool transposed) {
  with_vectors<32>([p, transposed]<int bytes> { multiply_flat_rows<bytes>(p, transposed); });
}

// put(to, x) for each element of some columns, whose rows lie in `to` one after the other. A few columns at a time:
// many can drive each other out of the cache.
template <int few, class T, class Put>
[[gnu::always_inline]] inline void transpose(const T* from, int64_t ld, int64_t columns, int64_t rows, T* to,
                                             int64_t to_ld, Put put) {
  for (; columns >= few; columns -= few, from += few * ld, to += few)
    for (int64_t l = 0; l < rows; ++l)
#pragma GCC unroll 8
      for (int s = 0; s < few; ++s) put(to[s + l * to_ld], from[l + s * ld]);
  if constexpr (few > 1)
    if (columns > 0) transpose<few - 1>(from, ld, columns, rows, to, to_ld, put);
}
template <class T>
constexpr int transposed_at_once = std::min<int>(8, 64 / sizeof(T));

template <class T>
[[gnu::always_inline]] inline void copy_conjugated(T& to, const T& x) {
  if constexpr (std::is_same_v<T, cfloat>) {  // in one piece
    constexpr uint64_t sign = uint64_t{1} << 63;
    const uint64_t bits = std::bit_cast<uint64_t>(x) ^ sign;
    std::memcpy(static_cast<void*>(&to), &bits, sizeof bits);
  } else {
    to = conjugate(x);
  }
}

// `p.a` holds the transpose.
template <class T>
[[gnu::noinline]] void multiply_transposed(const Product<T>& p, bool conjugated) {
  constexpr int64_t each = widest_vector / sizeof(T);
  alignas(widest_vector) real_t<T> memory[deepest_small_multiply * each * parts<T>];
  T* const copy = reinterpret_cast<T*>(memory);
  const int64_t most = deepest_small_multiply / std::max<int64_t>(p.k, 1) * each;
  Product<T> band = p;
  band.a = copy;
  for (int64_t first = 0; first < p.m; first += most) {
    const int64_t rows = band.m = band.lda = std::min(most, p.m - first);
    band.c = p.c + first;
    const auto copy_all = [=](auto put) {
      transpose<transposed_at_once<T>>(p.a + first * p.lda, p.lda, rows, p.k, copy, rows, put);
    };
    if (conjugated) copy_all([](T& to, const T& x) { copy_conjugated(to, x); });
    else
      copy_all(
          [](T& to, const T& x) { std::memcpy(static_cast<void*>(&to), &x, sizeof x); });  // complex ones in one piece
    multiply_plain(band);
  }
}

// Long sums for a small C from operands that lie by rows, so that each step multiplies two short ones.

// total[s] += sum[s] after `count` calls of add(a, b, sum), which read one piece of A and B after the other.
template <int bytes, int sums, class R, class Add>
[[gnu::always_inline]] inline void add_woven(int64_t count, const R* a, int64_t a_step, const R* b, int64_t b_step,
                                             simd::Vector<R, bytes> (&total)[sums], Add add) {
  constexpr int chains = sums > 6 ? 1 : std::min((7 + sums) / sums, 4);  // that don't wait for each other
  while (count > 0) {
    simd::Vector<R, bytes> sum[chains][sums] = {};
    int64_t left = std::min<int64_t>(count, 512);  // long single sums would be less accurate
    count -= left;
    for (; left >= chains; left -= chains)
#pragma GCC unroll 4
      for (int c = 0; c < chains; ++c, a += a_step, b += b_step) add(a, b, sum[c]);
    for (; left > 0; --left, a += a_step, b += b_step) add(a, b, sum[0]);
#pragma GCC unroll 16
    for (int s = 0; s < sums; ++s) {
#pragma GCC unroll 4
      for (int c = 1; c < chains; ++c) sum[0][s] += sum[c][s];
      total[s] += sum[0][s];
    }
  }
}

// Columns j and following of C, whose rows fit so many vectors. The conjugated operand may also be A.
template <int bytes, int vectors, int columns, class T>
[[gnu::always_inline]] inline void multiply_woven_tile(const Product<T>& p, int64_t j, int64_t count,
                                                       bool conjugated_a) {
  if constexpr (columns > 1)
    if (count < columns) return multiply_woven_tile<bytes, vectors, columns - 1>(p, j, count, conjugated_a);
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), width = vectors * lanes;
  V total[columns * parts<T> * vectors] = {};
  const auto add = [](const R* a, const R* b, V* sum) {
    V x[vectors];
#pragma GCC unroll 2
    for (int i = 0; i < vectors; ++i) {
      x[i] = vector_at<bytes>(a + i * lanes);
      asm("" : "+v"(x[i]));  // otherwise each product loads it again
    }
#pragma GCC unroll 8
    for (int s = 0; s < columns * parts<T>; ++s)
#pragma GCC unroll 2
      for (int i = 0; i < vectors; ++i) sum[s * vectors + i] += x[i] * b[s];
  };
  // A vector must not reach beyond the last row, so the last ones are copied.
  const int64_t a_step = p.lda * parts<T>, b_step = p.depth_step * parts<T>, row = p.m * parts<T>;
  const int64_t rest = std::min((width - row + a_step - 1) / a_step, p.k), whole = p.k - rest;
  const R* const a = reinterpret_cast<const R*>(p.a);
  const R* const b = reinterpret_cast<const R*>(p.b + j);
  add_woven<bytes>(whole, a, a_step, b, b_step, total, add);
  R last[lanes * width] = {};
  for (int64_t l = 0; l < rest; ++l) std::copy_n(a + (whole + l) * a_step, row, last + l * width);
#pragma GCC unroll 1
  for (int64_t l = 0; l < rest; ++l) add(last + l * width, b + (whole + l) * b_step, total);

  const R sign = p.conjugated ? -1 : 1;
  for (int s = 0; s < columns; ++s) {
    T products[parts<T>][width / parts<T>];
    for (int part = 0; part < parts<T>; ++part)
      for (int i = 0; i < vectors; ++i)
        vector_at<bytes>(reinterpret_cast<R*>(products[part]) + i * lanes) = total[(s * parts<T> + part) * vectors + i];
    for (int64_t i = 0; i < p.m; ++i) {
      T sum = products[0][i];
      if constexpr (is_complex<T>) {
        sum += T(-sign * products[1][i].imag(), sign * products[1][i].real());
        if (conjugated_a) sum = conjugate(sum);
      }
      T& c = p.c[i * p.row_step + (j + s) * p.ldc];
      c = p.beta == T(0) ? p.alpha * sum : p.alpha * sum + p.beta * c;
    }
  }
}

template <int bytes, int vectors, class T>
[[gnu::always_inline]] inline void multiply_woven_band(const Product<T>& p, bool conjugated_a) {
  constexpr int most = (vectors == 2 ? 6 : 8) / parts<T>;
  const int64_t tiles = (p.n + most - 1) / most, columns = (p.n + tiles - 1) / tiles;
  for (int64_t j = 0; j < p.n; j += columns)
    multiply_woven_tile<bytes, vectors, most>(p, j, std::min(columns, p.n - j), conjugated_a);
}

template <int bytes, class T>
[[gnu::always_inline]] inline void multiply_woven_rows(const Product<T>& p, bool conjugated_a) {
  const int64_t row = p.m * sizeof(T);
  if (row > bytes) return multiply_woven_band<bytes, 2>(p, conjugated_a);
  multiply_woven_band<bytes, 1>(p, conjugated_a);
}

// The longer rows fill vectors.
template <class T>
[[gnu::noinline]] void multiply_woven(Product<T> p) {
  const bool turned = p.m < p.n;
  if (turned) {
    std::swap(p.m, p.n);
    std::swap(p.a, p.b);
    std::swap(p.lda, p.depth_step);
    std::swap(p.row_step, p.ldc);
  }
  with_vectors<32>(
      [p, conjugated_a = turned && p.conjugated]<int bytes> { multiply_woven_rows<bytes>(p, conjugated_a); });
}

// The sums of neighbouring lanes, those of v first.
template <class V>
[[gnu::always_inline]] inline V add_neighbours(const V& v, const V& w) {
  return simd::shuffle(v, w, [](int l) { return 2 * l; }) + simd::shuffle(v, w, [](int l) { return 2 * l + 1; });
}

// Lane r of the result is the sum of the lanes of v[r]. Folding comes first: shuffles of wide vectors keep their
// patterns in registers, which the loops over long columns need.
template <int bytes, class R, int rows>
[[gnu::always_inline]] inline simd::Vector<R, rows * sizeof(R)> lane_sums(const simd::Vector<R, bytes> (&v)[rows]) {
  if constexpr (bytes > rows * sizeof(R)) {
    simd::Vector<R, bytes / 2> half[rows];
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) half[r] = folded<bytes, R>(v[r]);
    return lane_sums<bytes / 2, R>(half);
  } else if constexpr (rows == 4) {
    return add_neighbours(add_neighbours(v[0], v[1]), add_neighbours(v[2], v[3]));
  } else {
    return add_neighbours(v[0], v[1]);
  }
}

// Elements of C = alpha*A^T*B + beta*C from row i and column j on: dot products of long columns, which fill a vector.
// The imaginary parts of C come from columns of B with exchanged parts.
enum class Conjugated { none, a, b };
template <int bytes, int columns, class T>
[[gnu::always_inline]] inline void multiply_some_columns(const Product<T>& p, int64_t i, int64_t j,
                                                         Conjugated conjugated) {
  if constexpr (columns > 1)
    if (p.n - j < columns) return multiply_some_columns<bytes, columns - 1>(p, i, j, conjugated);
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), rows = std::min(lanes, 4);
  const R *a[rows], *b[columns];
  for (int r = 0; r < rows; ++r)  // those beyond C repeat the last one
    a[r] = reinterpret_cast<const R*>(p.a + std::min(i + r, p.m - 1) * p.lda);
  for (int s = 0; s < columns; ++s) b[s] = reinterpret_cast<const R*>(p.b + (j + s) * p.column_step);
  V sum[columns][parts<T>][rows] = {};
  const auto add = [&](auto piece) __attribute__((always_inline)) {
    V y[columns][parts<T>];
#pragma GCC unroll 4
    for (int s = 0; s < columns; ++s) {
      y[s][0] = piece(b[s]);
      if constexpr (is_complex<T>) y[s][1] = simd::shuffle(y[s][0], y[s][0], [](int l) { return l ^ 1; });
    }
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) {
      V x = piece(a[r]);
      asm("" : "+v"(x));  // otherwise each product loads it again
#pragma GCC unroll 4
      for (int s = 0; s < columns; ++s)
#pragma GCC unroll 2
        for (int part = 0; part < parts<T>; ++part) sum[s][part][r] += x * y[s][part];
    }
  };
  const int64_t length = p.k * parts<T>;
  int64_t l = 0;
  for (; l + lanes <= length; l += lanes) add([l](const R* column) { return vector_at<bytes>(column + l); });
  if (l < length) add([=](const R* column) { return last_lanes<bytes>(column + length, length - l); });
#pragma GCC unroll 4
  for (int s = 0; s < columns; ++s) {
    if constexpr (is_complex<T>) {
      const V all = V{} + 1, less = simd::shuffle(all, -all, [](int l) { return l % 2 ? l + lanes : l; });
      const bool plain = conjugated == Conjugated::none;
      const V signs[] = {plain ? less : all, plain ? all : conjugated == Conjugated::a ? less : -less};
#pragma GCC unroll 4
      for (int r = 0; r < rows; ++r) sum[s][0][r] *= signs[0], sum[s][1][r] *= signs[1];
    }
    const auto real = lane_sums<bytes, R>(sum[s][0]);
    const auto imaginary = lane_sums<bytes, R>(sum[s][parts<T> - 1]);
    for (int r = 0; r < std::min<int64_t>(rows, p.m - i); ++r) {
      T total = real[r];
      if constexpr (is_complex<T>) total = {real[r], imaginary[r]};
      T& c = p.c[(i + r) * p.row_step + (j + s) * p.ldc];
      c = p.beta == T(0) ? p.alpha * total : p.alpha * total + p.beta * c;
    }
  }
}

// All of them. A is mostly the larger one, so it is read once.
template <int bytes, class T>
[[gnu::always_inline]] inline void multiply_columns(const Product<T>& p, Conjugated conjugated) {
  constexpr int rows = std::min<int>(bytes / sizeof(real_t<T>), 4);
  constexpr int columns = (vector_registers<bytes> == 32 ? 4 : 3) / parts<T>;
  for (int64_t i = 0; i < p.m; i += rows)
    for (int64_t j = 0; j < p.n; j += columns) multiply_some_columns<bytes, columns>(p, i, j, conjugated);
}

// Whether it is better done as C^T: the other operand then fills more of its fours, or is the larger one.
constexpr bool better_turned(int64_t m, int64_t n) {
  const auto filled = [](int64_t rows) { return (rows + 3) / 4 * 4; };
  const int64_t work = filled(m) * n, turned = filled(n) * m;
  return work > turned || (work == turned && n > m);
}

template <class T>
[[gnu::noinline]] void multiply_long_columns(Product<T> p, bool conjugated_a) {
  const bool turned = better_turned(p.m, p.n);
  if (turned) {
    std::swap(p.m, p.n);
    std::swap(p.a, p.b);
    std::swap(p.lda, p.column_step);
    std::swap(p.row_step, p.ldc);
  }
  const auto conjugated = !conjugated_a ? Conjugated::none : turned ? Conjugated::b : Conjugated::a;
  with_vectors<32>([p, conjugated]<int bytes> { multiply_columns<bytes>(p, conjugated); });
}

// The same if one operand has few rows and the other one columns of the depth's length: the former is transposed first.
template <class R>
[[gnu::noinline]] void multiply_copied_columns(Product<R> p, bool plain_a) {
  constexpr int64_t each = widest_vector / sizeof(R);
  alignas(widest_vector) R columns[deepest_small_multiply * each];
  const int64_t column = (p.k + each - 1) / each * each;  // whole vectors, which are read at once
  const auto transpose = [&](const R* from, int64_t ld, int64_t count) {
    for (int64_t l = 0; l < p.k; ++l)
      for (int64_t i = 0; i < count; ++i) columns[l + i * column] = from[i + l * ld];
  };
  if (plain_a) {
    transpose(p.a, p.lda, p.m);
    p.a = columns, p.lda = column;
  } else {
    transpose(p.b, p.depth_step, p.n);
    p.b = columns, p.column_step = column;
  }
  multiply_long_columns(p, false);
}

// Elements of C^T that are held at once, and the rows of C that these are.
constexpr int64_t most_turned = 4096, longest_turned = 496;  // whole vectors, and not 4 KB
constexpr int64_t turned_rows(int64_t n) { return most_turned / std::min(n, longest_turned); }

// The roads of a product on one thread.
enum class Road {
  flat_rows,    // a short depth and a C of a few rows: these stay in one vector
  short_rows,   // A*B^T, both with few rows, and a long depth: each of its steps multiplies two short vectors
  dots,         // A^T*B with a depth that outweighs the sums over lanes: dot products of columns
  copied_dots,  // the same for A*B or A^T*B^T: the one that lies by rows has few, and is soon transposed
  turned,       // C^T = op(B)^T*op(A)^T: B needn't be transposed, and its columns fill vectors better than A's
  plain,        // vectors of A's columns times numbers of B; a transposed A is copied first
  packed        // both operands are copied, and each copy is used many times
};

// Picks the road that takes the least time, or with the bits of the packed kernel. Each estimate counts the steps,
// tiles and copies of its road. The factors are nanoseconds, fitted to times of random products with vectors of 32 and
// 64 bytes; what every road needs is left out.
template <class T, int widest>
class RoadChoice {
 public:
  RoadChoice(const blas::GemmArguments<T>& g, bool in_order) : m_(g.m), n_(g.n), k_(g.k), adds_(g.beta != T(0)) {
    const bool plain_a = is(g.transa, 'N'), plain_b = is(g.transb, 'N');
    const int64_t height = m_ * size, width = n_ * size;
    if (k_ > 12) pace_ += (plain_a ? crowded(g.lda, 0.6) : 0) + (plain_b ? 0 : crowded(g.ldb, 0.4));
    // Bands of the widest vectors are so high that other multiples of 512 bytes slow them too, and the more so where
    // columns begin within a line.
    const bool within = reinterpret_cast<uintptr_t>(g.a) % widest_vector != 0;
    if (widest == 64 && k_ > (within ? 40 : 64) && plain_a && g.lda * size % 4096 != 0 && g.lda * size % 512 == 0)
      pace_ += 0.2;
    least_ = plain(m_, n_, plain_a);
    if (least_ < (plain_a && m_ >= n_ ? 80 : 40)) return;  // the others would hardly save what it takes to compare them
    constexpr bool wide = widest > 16;                     // otherwise few roads are enough
    if (wide && !is_complex<T> && k_ < long_sum && height <= widest)
      consider(Road::flat_rows, flat(m_, n_, !plain_a) + flat_store(m_, n_));
    const bool conjugated = is_complex<T> && (is(g.transa, 'C') || is(g.transb, 'C'));
    // `turned` rounds beta*C before it adds, as the packed kernel doesn't.
    if (!(plain_a && plain_b) && !conjugated && !(in_order && (is_complex<T> || (adds_ && g.beta != T(1)))))
      consider(Road::turned,
               8 + (is_complex<T> ? (adds_ ? 0.71 : 0.38) : (adds_ ? 0.32 : 0.24)) * nanoseconds(m_ * n_) +
                   (n_ * k_ * size >= 1 << 19 ? 1.25 : 1) *  // all of B is read for each piece
                       plain(n_, m_, !plain_b, (m_ + turned_rows(n_) - 1) / turned_rows(n_)));
    if (wide && !in_order && k_ * size >= widest) {  // these read whole vectors
      if (plain_a != plain_b) {
        if (plain_b) consider(Road::dots, dots());
        else if (std::max(height, width) <= 2 * widest && (widest < 64 || woven_tiles() <= 2))
          consider(Road::short_rows, woven());
      } else if (!is_complex<T> && (plain_a ? height : width) <= widest_vector) {
        consider(Road::copied_dots, 12 + dots() + 0.25 * nanoseconds((plain_a ? m_ : n_) * k_));
      }
    }
    // The others soon lose their pace where a large product lies badly, and could gain little. The operands of a team's
    // updates often lie in other threads' caches.
    const bool large = m_ * n_ * k_ * size >= (adds_ && platform::team_size() > 1 ? 1 << 22 : 1 << 28);
    if (least_ > 200 && k_ >= (pace_ > 1 ? 16 : 24)) {
      // A copy of what comes from memory by columns drives out the rest of it.
      const double far = plain_a && plain_b ? 0.4 * fetched(n_ * (m_ + k_) * size) : 0;
      const double time = packed(plain_a) + far;
      if (time < (large ? 1.25 : 1) * least_) least_ = time, road_ = Road::packed;
    }
  }
  Road road() const { return road_; }
  double least() const { return least_; }

 private:
  static constexpr int64_t size = sizeof(T), parts = core::parts<T>;
  static constexpr double cycle = 0.275;  // of two products of vectors

  static double nanoseconds(int64_t events) { return static_cast<double>(events); }
  static int64_t vectors(int64_t elements) { return (elements * size + widest - 1) / widest; }

  // Rows about 4 KB apart drive each other out of the nearest cache before the next tile reads them.
  static double crowded(int64_t ld, double pace) {
    const int64_t beyond = ld * size % 4096, off = std::min(beyond, 4096 - beyond);
    return off == 0 ? pace : off <= widest / 4 ? pace / 2 : 0;
  }
  // Tiles of vectors by columns. The sums of a last odd column wait for themselves.
  double plain(int64_t m, int64_t n, bool lies_by_columns, int64_t copies = 1) const {
    constexpr int64_t most = widest == 64 ? 4 : 3, columns = 4 / parts;
    const int64_t bytes = m * size;
    // Fewer bytes than a vector holds take one or two narrower ones.
    const int64_t height = bytes > widest ? vectors(m) : (bytes & (bytes - 1)) == 0 ? 1 : 2;
    const int64_t bands = (height + most - 1) / most, odd = n % columns == 1, tiles = (n + columns - 1 - odd) / columns;
    const int64_t cycles = tiles * (2 * height + (height % most == 1)) + odd * 4 * bands;
    return pace_ * cycle * nanoseconds(cycles * k_) + 0.3 * nanoseconds(height * n * parts) +
           (lies_by_columns ? 0 : 15 + (size > 8 ? 0.42 : 0.16) * nanoseconds(copies * m * k_));
  }
  // Eight columns take a vector of sums each, and those of C several stores where they are no whole vector.
  double flat(int64_t few, int64_t many, bool transposed) const {
    return 8.5 + 0.2 * nanoseconds(many) +
           nanoseconds(k_) * (4.7 * pace_ * cycle * nanoseconds((many + 7) / 8) + 1.06 +
                              (transposed               ? 0.23
                               : (few & (few - 1)) != 0 ? 0.07
                                                        : 0) *
                                  nanoseconds(few));
  }
  double flat_store(int64_t few, int64_t many) const {
    const int more = std::popcount(static_cast<uint32_t>(few)) - 1;
    return nanoseconds(many) * (0.085 + (adds_ ? 0.11 : 0) + (adds_ ? 0.3 : 0.09) * more);
  }
  // From memory, four columns at a time come slowly. All threads share the last cache.
  static double fetched(int64_t bytes) {
    constexpr int64_t cache = 16 << 20, own = 1 << 20;
    return bytes <= own ? 0 : 0.06 * nanoseconds(std::max<int64_t>(0, bytes - cache / platform::team_size()));
  }
  // Tiles of four columns of the one operand and a few of the other one end with sums over lanes.
  double dots() const {
    constexpr int64_t columns = (widest == 64 ? 4 : 3) / parts;
    const bool turned = better_turned(m_, n_);
    const int64_t fours = ((turned ? n_ : m_) + 3) / 4, n = turned ? m_ : n_;
    const int64_t tiles = fours * ((n + columns - 1) / columns);
    // Each four rows read all columns again, which slows only the widest vectors.
    const bool far = fours > 1 && n * std::min(k_, deepest_small_multiply) * size > 1 << 20;
    const double pace = widest == 64 ? (far ? 1.43 : 1.21) : is_complex<T> ? 1.07 : 0.9;
    return 10 + fetched(4 * fours * k_ * size) +
           (widest == 64 ? 17 : 12) * nanoseconds(tiles * (k_ / deepest_small_multiply + 1)) +
           pace * cycle * nanoseconds(fours * 2 * (n + (!is_complex<T> && n % columns != 0)) * parts * vectors(k_));
  }
  // The longer rows fill vectors. Few sums wait for themselves. Each tile reads all of them again, from farther away
  // than the other roads, which go through the depth in slices.
  int64_t woven_tiles() const {
    const int64_t most = vectors(std::max(m_, n_)) > 1 ? 6 : 8;
    return (std::min(m_, n_) * parts + most - 1) / most;
  }
  double woven() const {
    const int64_t cycles = std::max(vectors(std::max(m_, n_)) * std::min(m_, n_) * parts, 4 * woven_tiles());
    return (is_complex<T> ? 28 : 20) + (is_complex<T> ? (widest == 64 ? 4 : 3) : 0.8) * nanoseconds(m_ * n_) +
           1.05 * cycle * nanoseconds(k_ * cycles) / 2;
  }
  // Both operands are copied, and tiles that C has only a part of take longer.
  double packed(bool plain_a) const {
    constexpr int64_t columns = widest == 64 && !is_complex<T> ? 8 : 4, rows = 3 * widest / size;
    const int64_t strips = (n_ + columns - 1) / columns;
    const int64_t pieces = (m_ % rows ? strips : 0) + (n_ % columns ? (m_ + rows - 1) / rows : 0);  // of whole tiles
    const double k = nanoseconds(k_), m = nanoseconds(m_), n = nanoseconds(n_);
    return 9.6 * nanoseconds(pieces) + 0.142 * parts * k * nanoseconds(strips * columns * vectors(m_)) +
           k * (m * (0.0155 * size + (plain_a ? 0 : 0.116 * parts)) + n * 0.0315 * size + 2.4);
  }

  void consider(Road road, double time) {
    if (time < least_) least_ = time, road_ = road;
  }

  int64_t m_, n_, k_;
  bool adds_;
  double pace_ = 1;  // that such rows leave
  Road road_ = Road::plain;
  double least_;
};

struct Chosen {
  Road road;
  double nanoseconds;
};

template <class T>
Chosen choose_road(const blas::GemmArguments<T>& g, bool in_order) {
  const auto chosen = [](const auto& choice) { return Chosen{choice.road(), choice.least()}; };
  const int bytes = vector_bytes();
  return bytes == 64   ? chosen(RoadChoice<T, 64>(g, in_order))
         : bytes == 32 ? chosen(RoadChoice<T, 32>(g, in_order))
                       : chosen(RoadChoice<T, 16>(g, in_order));
}

// Products that are `plain`, and so short that the choice would take a good part of their time.
template <class T>
bool is_clearly_plain(const blas::GemmArguments<T>& g) {
  constexpr int64_t size = sizeof(T);
  const int64_t work = g.m * g.n * g.k * size;
  const bool plain_a = is(g.transa, 'N');
  if (plain_a && g.m * size > widest_vector && g.k <= 20) return work <= 256 << 10;
  if (2 * g.m * size < widest_vector && g.n > 2 * g.m && !(plain_a && is(g.transb, 'N'))) return false;
  return (g.m | g.n | g.k) < 64 && g.k < (plain_a ? 8 + 4 * g.m : 16) && work <= 16 << 10;
}

// In pieces of the depth, so that copies of A fit the stack.
template <class T, class Multiply>
void in_slices(const blas::GemmArguments<T>& g, Multiply multiply, int64_t depth = deepest_small_multiply) {
  if (g.k <= depth || g.alpha == T(0)) return multiply(product_of(g));
  const int64_t pieces = (g.k + depth - 1) / depth;
  depth = (g.k + pieces - 1) / pieces;
  blas::GemmArguments<T> rest = g;
  for (int64_t done = 0; done < g.k; done += depth) {
    multiply(product_of(rest.at_depth({done, std::min(depth, g.k - done)})));
    rest.beta = 1;
  }
}

// Nothing may be written then.
template <class T>
bool leaves_c_as_it_is(const blas::GemmArguments<T>& g) {
  return g.m < 1 || g.n < 1 || ((g.k == 0 || g.alpha == T(0)) && g.beta == T(1));
}

template <class T>
void multiply_plain_or_copied(const blas::GemmArguments<T>& g, bool in_order) {
  if (!is(g.transa, 'N')) {
    // So deep that the copy holds a whole band of rows.
    const int64_t vectors = std::clamp<int64_t>((g.m * sizeof(T) + widest_vector - 1) / widest_vector, 1, 4);
    return in_slices(
        g, [c = is(g.transa, 'C')](const Product<T>& p) { multiply_transposed(p, c); },
        deepest_small_multiply / vectors);
  }
  // Each few columns of C read a band of A again, which should stay in the nearest cache. But a thread's neighbours may
  // write to the same lines of C, so it finishes short columns at once.
  constexpr int64_t slice = 128, slice_of_far_rows = 16;
  const int64_t column = g.m * sizeof(T);
  const bool large = g.n <= 8 && column * g.k > 128 << 10;
  int64_t depth = deepest_small_multiply;
  if (large && !in_order && g.lda * sizeof(T) % 4096 == 0) depth = slice_of_far_rows;
  else if (g.k > slice && column > widest_vector * (platform::team_size() > 1 ? 16 : large ? 0 : 8)) depth = slice;
  in_slices(
      g, [](const Product<T>& p) { multiply_plain(p); }, depth);
}

// C^T = alpha*op(B)^T*op(A)^T + beta*C^T, a piece at a time: the columns of op(B) fill vectors instead of op(A)'s.
template <class T>
[[gnu::noinline]] void multiply_turned(const blas::GemmArguments<T>& g, bool in_order) {
  real_t<T> memory[most_turned * parts<T>];
  T* const turned = reinterpret_cast<T*>(memory);
  const int64_t width = std::min(g.n, longest_turned);
  const int64_t height = std::min(g.m, turned_rows(g.n));
  for (int64_t i = 0; i < g.m; i += height)
    for (int64_t j = 0; j < g.n; j += width) {
      const blas::GemmArguments<T> piece = g.tile({i, std::min(height, g.m - i)}, {j, std::min(width, g.n - j)});
      const blas::GemmArguments<T> other{is(g.transb, 'N') ? "T" : "N",
                                         is(g.transa, 'N') ? "T" : "N",
                                         piece.n,
                                         piece.m,
                                         g.k,
                                         g.alpha,
                                         piece.b,
                                         g.ldb,
                                         piece.a,
                                         g.lda,
                                         T(0),
                                         turned,
                                         piece.n};
      multiply_plain_or_copied(other, in_order);
      const auto store = [&](auto put) {
        transpose<8 / parts<T>>(turned, piece.n, piece.m, piece.n, piece.c, g.ldc, put);
      };
      if (g.beta == T(0)) store([](T& c, const T& x) { c = x; });
      else store([beta = g.beta](T & c, const T& x) __attribute__((always_inline)) { c = x + beta * c; });
    }
}

template <class T>
void multiply_on(Road road, const blas::GemmArguments<T>& g, bool in_order) {
  if (road == Road::short_rows) return multiply_woven(product_of(g));
  if (road == Road::dots)
    return in_slices(g,
                     [conjugated = is(g.transa, 'C')](const Product<T>& p) { multiply_long_columns(p, conjugated); });
  if constexpr (!is_complex<T>) {
    if (road == Road::flat_rows) return multiply_flat(product_of(g), !is(g.transa, 'N'));
    if (road == Road::copied_dots)
      return in_slices(g, [plain_a = is(g.transa, 'N')](const Product<T>& p) { multiply_copied_columns(p, plain_a); });
  }
  if (road == Road::turned) return multiply_turned(g, in_order);
  multiply_plain_or_copied(g, in_order);
}

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  const blas::GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  if (!blas::gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc) || !multiply_unpacked(g))
    g.run_serially();
}

}  // namespace

template <class T>
double time_of_product(const blas::GemmArguments<T>& g) {
  if (g.k == 0 || g.alpha == T(0)) return 0;
  const int64_t operands = g.a == g.b ? std::max(g.m, g.n) : g.m + g.n;
  const double read = time_to_read(static_cast<double>(operands * g.k * sizeof(T)));
  return std::max(1e-3 * choose_road(g, false).nanoseconds, read);
}

template <class T>
bool multiply_unpacked(const blas::GemmArguments<T>& g, double longest) {
  if (leaves_c_as_it_is(g)) return true;
  if ((g.m | g.n | g.k) < 16 || is_clearly_plain(g)) return multiply_plain_or_copied(g, true), true;
  const bool in_order = FreeCuts::in_use();
  if (in_order && g.k > most_in_order) return false;
  const auto [road, nanoseconds] = choose_road(g, in_order);
  if (road == Road::packed || nanoseconds > 1000 * longest) return false;
  multiply_on(road, g, in_order);
  return true;
}

template <class T>
void multiply_in_order(const blas::GemmArguments<T>& g) {
  if (!leaves_c_as_it_is(g)) multiply_on(choose_road(g, true).road, g, true);
}

template <class R>
void multiply_small_vector(int64_t m, int64_t n, R alpha, const R* a, int64_t lda, const R* x, int64_t incx, R beta,
                           R* y) {
  const Product<R> p{m, 1, alpha == R(0) ? 0 : n, alpha, beta, a, lda, x, incx, 0, false, y, m};
  with_vectors([p]<int bytes> { multiply_vector_rows<bytes>(p); });
}
#define INSTANTIATE(p, R) \
  template void multiply_small_vector(int64_t, int64_t, R, const R*, int64_t, const R*, int64_t, R, R*);
OZR_FOR_REAL(INSTANTIATE)
#undef INSTANTIATE

#define INSTANTIATE(p, T)                                         \
  template void multiply_in_order(const blas::GemmArguments<T>&); \
  template double time_of_product(const blas::GemmArguments<T>&); \
  template bool multiply_unpacked(const blas::GemmArguments<T>&, double);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::core

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_ozr_##p##gemm_jit, ozr::core::gemm<T>, OZR_GEMM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
